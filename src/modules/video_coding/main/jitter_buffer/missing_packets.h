// The sequence numbers that have not arrived although newer ones have.
#ifndef MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_MISSING_PACKETS_H_
#define MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_MISSING_PACKETS_H_

#include <cstddef>
#include <cstdint>
#include <deque>

namespace OrvanRTC {

class MissingPackets {
 public:
  // Those between two packets, without them.
  void AddBetween(uint16_t previous, uint16_t next);
  bool Contains(uint16_t number) const;
  void Remove(uint16_t number);
  void RemoveUpTo(uint16_t number);  // with it
  void Clear() { numbers_.clear(); }

  bool empty() const { return numbers_.empty(); }
  size_t size() const { return numbers_.size(); }
  uint16_t Oldest() const { return numbers_.front(); }
  auto begin() const { return numbers_.begin(); }
  auto end() const { return numbers_.end(); }

 private:
  std::deque<uint16_t> numbers_;  // oldest first
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_MISSING_PACKETS_H_
