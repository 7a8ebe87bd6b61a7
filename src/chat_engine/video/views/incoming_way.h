// The way to this end, as the pictures of all others show it.
#ifndef CHAT_ENGINE_VIDEO_VIEWS_INCOMING_WAY_H_
#define CHAT_ENGINE_VIDEO_VIEWS_INCOMING_WAY_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <utility>

#include "chat_engine/video/views/narrow_way.h"
#include "chat_engine/video/views/packet_arrival.h"

namespace OrvanRTC {

// Without a lock of its own. Times are in ms.
class IncomingWay {
 public:
  // Answers whether it is time for Judge.
  bool OnPacket(uint32_t uid, const PacketArrival::Packet& packet, size_t bytes, int64_t now_ms) {
    if (judged_ms_ == 0) judged_ms_ = last_packet_ms_ = now_ms;  // what comes from now on counts
    const int64_t gap_ms = now_ms - std::exchange(last_packet_ms_, now_ms);
    pause_ms_ = std::max(pause_ms_, gap_ms);
    if (gap_ms > kOutageMs) {
      for (auto& [unused, arrival] : arrivals_) arrival.CountAnew();
      way_.JudgeAnew();
    }
    arrivals_[uid].OnPacket(packet, now_ms, wait_ms_);
    bits_ += 8 * static_cast<int64_t>(bytes);
    return now_ms - judged_ms_ >= NarrowWay::kIntervalMs;
  }

  // is_group: several others are here, also without a camera; none: nobody could tell of those.
  void Judge(std::optional<bool> is_group, int64_t now_ms) {
    std::erase_if(arrivals_, [&](const auto& entry) { return entry.second.IsSilent(now_ms); });
    NarrowWay::Arrivals all = {.are_small = true, .may_be_of_one = !is_group.has_value()};
    int64_t least_ms = 0, sum_ms = 0;
    int32_t waiting = 0;
    for (auto& [unused, arrival] : arrivals_) {
      const PacketArrival::Count count = arrival.TakeCount();
      all.expected += count.expected;
      all.lost += count.expected - count.arrived;
      all.are_small &= arrival.IsSmall();
      const std::optional<int64_t> wait_ms = arrival.TakeWaitMs();
      if (!wait_ms) continue;
      least_ms = waiting++ == 0 ? *wait_ms : std::min(least_ms, *wait_ms);
      sum_ms += *wait_ms;
    }
    // Jitter lets most pictures of a page wait that stands still. Of small streams, who has come
    // while the way was full must not hide that.
    if (waiting > 0) wait_ms_ = all.are_small || way_.IsNarrow() ? sum_ms / waiting : least_ms;
    all.wait_ms = wait_ms_;
    all.pause_ms = std::exchange(pause_ms_, 0);
    const auto senders = std::max<int64_t>(std::ssize(arrivals_), 1);
    const int64_t passed_ms = now_ms - std::exchange(judged_ms_, now_ms);
    all.kbps =
        static_cast<int32_t>(std::exchange(bits_, 0) / std::max<int64_t>(passed_ms, 1) / senders);
    // The pictures of a single other user follow the way.
    const bool was_group = std::exchange(was_group_, is_group.value_or(false));
    if (is_group == false || (was_group && !was_group_)) way_ = {};
    if (is_group != false) way_.Update(all, now_ms);
  }

  bool IsNarrow() const { return way_.IsNarrow(); }
  std::optional<int32_t> FrameRate() const { return way_.FrameRate(); }

 private:
  static constexpr int64_t kOutageMs = 2000;

  std::map<uint32_t, PacketArrival> arrivals_;  // by sender
  int64_t last_packet_ms_ = 0;
  int64_t judged_ms_ = 0;
  int64_t bits_ = 0;      // since then
  int64_t pause_ms_ = 0;  // the longest since then
  int64_t wait_ms_ = 0;   // of everything, just now
  bool was_group_ = false;
  NarrowWay way_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_VIEWS_INCOMING_WAY_H_
