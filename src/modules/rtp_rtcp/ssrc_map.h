// Keeps something for each SSRC that a peer names, without growing for ever.
#ifndef MODULES_RTP_RTCP_SSRC_MAP_H_
#define MODULES_RTP_RTCP_SSRC_MAP_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <map>

namespace OrvanRTC {

// In the order of the SSRCs. When it is full the oldest entry makes room.
template <typename Value>
class SsrcMap {
 public:
  static constexpr size_t kCapacity = 256;

  struct Entry {
    uint64_t age_order;
    Value value;
  };

  Value* Find(uint32_t ssrc) {
    const auto found = entries_.find(ssrc);
    return found == entries_.end() ? nullptr : &found->second.value;
  }
  const Value* Find(uint32_t ssrc) const { return const_cast<SsrcMap*>(this)->Find(ssrc); }

  Value& FindOrMake(uint32_t ssrc) {
    if (Value* known = Find(ssrc)) return *known;
    if (entries_.size() >= kCapacity) {
      entries_.erase(std::min_element(entries_.begin(), entries_.end(), [](auto& a, auto& b) {
        return a.second.age_order < b.second.age_order;
      }));
    }
    return entries_.emplace(ssrc, Entry{next_order_++, Value()}).first->second.value;
  }

  void Erase(uint32_t ssrc) { entries_.erase(ssrc); }
  bool Empty() const { return entries_.empty(); }
  std::map<uint32_t, Entry>& Entries() { return entries_; }
  const std::map<uint32_t, Entry>& Entries() const { return entries_; }

 private:
  std::map<uint32_t, Entry> entries_;
  uint64_t next_order_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_SSRC_MAP_H_
