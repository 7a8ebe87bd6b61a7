// The way to this end, as the pictures of all others show it.
#ifndef CHAT_ENGINE_VIDEO_VIEWS_INCOMING_WAY_H_
#define CHAT_ENGINE_VIDEO_VIEWS_INCOMING_WAY_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "chat_engine/video/views/narrow_way.h"
#include "chat_engine/video/views/packet_arrival.h"

namespace OrvanRTC {

// Without a lock of its own. Times are in ms.
class IncomingWay {
 public:
  struct Sender {
    uint32_t uid = 0;
    int32_t stream = 0;        // 1: the small one
    int32_t lost_percent = 0;  // for good
  };

  // Answers whether it is time for Judge, some twice a second.
  bool OnPacket(uint32_t uid, const PacketArrival::Packet& packet, size_t bytes, int64_t now_ms) {
    // Who comes while the way is full has waited, too.
    PacketArrival& arrival = arrivals_[uid];
    arrival.OnPacket(packet, now_ms, queued_ms_);
    if (judged_ms_ == 0) {  // what comes from now on counts
      judged_ms_ = last_packet_ms_ = now_ms;
      return false;
    }
    bytes_ += static_cast<int64_t>(bytes);
    const int64_t gap_ms = now_ms - std::exchange(last_packet_ms_, now_ms);
    const int64_t pause_ms = std::min(gap_ms, arrival.LateMs(packet, now_ms));
    next_pause_ms_ = std::max(next_pause_ms_, std::min(pause_ms, pause_ms_));
    pause_ms_ = std::max(pause_ms_, pause_ms);
    // What comes all at once, as after a pause, doesn't tell how full the way is.
    if (packet.index == 0 && first_picture_ms_ < judged_ms_) first_picture_ms_ = now_ms;
    const int64_t passed_ms = now_ms - judged_ms_;
    if (passed_ms < kIntervalMs || now_ms - first_picture_ms_ < kBurstMs) return false;
    judged_ms_ = now_ms;
    const int64_t bits = 8 * std::exchange(bytes_, 0);
    received_kbps_ = static_cast<int32_t>(bits / passed_ms);
    return true;
  }

  // All who send pictures. is_group: several others are here, also without a camera; none: nobody
  // could tell of those.
  void Judge(std::span<const Sender> senders, std::optional<bool> is_group, int64_t now_ms) {
    std::erase_if(arrivals_, [&](const auto& entry) {
      return std::ranges::find(senders, entry.first, &Sender::uid) == senders.end();
    });
    NarrowWay::Streams streams;
    streams.senders = 0;
    streams.received_kbps = received_kbps_;
    std::optional<int64_t> new_queued_ms;  // as those show it who have just come
    Losses large, small;
    for (const Sender& sender : senders) {
      const auto arrival = arrivals_.find(sender.uid);
      if (arrival == arrivals_.end() || arrival->second.IsSilent(now_ms)) continue;
      const PacketArrival::Figures figures = arrival->second.Take(now_ms);
      ++streams.senders;
      if (figures.queued_ms) {
        auto& queued_ms = arrival->second.IsNew(now_ms) ? new_queued_ms : streams.queued_ms;
        queued_ms = std::min(queued_ms.value_or(*figures.queued_ms), *figures.queued_ms);
      }
      streams.has_begun |= figures.has_begun;
      streams.lossy += figures.missing_percent > NarrowWay::kMissingInQueuePercent;
      streams.mean_missing_percent += figures.missing_percent;
      Losses& losses = sender.stream == 1 ? small : large;
      losses.lost_percent.push_back(sender.lost_percent);
      losses.missing_percent.push_back(figures.missing_percent);
    }
    // Their first pictures may have waited for longer than is known; the others know better.
    if (!streams.queued_ms) streams.queued_ms = new_queued_ms;
    streams.senders = std::max(streams.senders, 1);
    streams.mean_missing_percent /= streams.senders;
    const bool are_small = way_.IsNarrow() || large.lost_percent.empty();
    const Losses& losses = are_small ? small : large;
    streams.are_small = are_small;
    streams.count = static_cast<int32_t>(losses.lost_percent.size());
    if (streams.count > 0) {
      streams.lost_percent = Telling(losses.lost_percent, are_small);
      streams.missing_percent = Telling(losses.missing_percent, are_small);
      streams.any_missing = std::ranges::max(losses.missing_percent) > 0;
      // If nothing waits and the small ones come, the only large one's sender has a bad way.
      if (!are_small && streams.count == 1 && !small.missing_percent.empty() &&
          streams.queued_ms.value_or(0) <= kHardlyWaitsMs &&
          std::ranges::max(small.missing_percent) <= kFewMissing) {
        streams.missing_percent = 0;
      }
    }
    queued_ms_ = streams.queued_ms.value_or(queued_ms_);
    FollowLength(streams.queued_ms.has_value());
    streams.longer_by_ms = longer_by_ms_;
    const bool was_group = std::exchange(was_group_, is_group.value_or(false));
    if (is_group == false || (was_group && !was_group_)) way_ = {};
    // A single other user's pictures follow the way, and let it drain. If they don't, there are
    // others who only watch. A tiny way drains slowly, however little leaves.
    const bool follows = 100 * streams.received_kbps <= kTinyWay * (100 - streams.missing_percent);
    const bool is_flooded = streams.lost_percent > kFloodedPercent &&
                            streams.queued_ms.value_or(0) > kHardlyWaitsMs &&
                            streams.received_kbps < kTinyWay;
    const bool has_room = !is_flooded && (!streams.FillTheWay() || follows);
    if (is_group.has_value() || has_room) drained_ms_ = now_ms;
    if (was_group_ || way_.IsNarrow() || way_.IsTrying(now_ms) ||
        now_ms - drained_ms_ >= kDrainsMs) {
      way_.Update(streams, now_ms);
    }
  }

  bool IsNarrow() const { return way_.IsNarrow(); }
  std::optional<int32_t> FrameRate() const { return way_.FrameRate(); }

 private:
  static constexpr int64_t kIntervalMs = 400;
  static constexpr int64_t kBurstMs = 50;
  static constexpr int64_t kDrainsMs = 3000;     // by then, if the sender follows the way
  static constexpr int64_t kStoodStillMs = 140;  // more than there is between two pictures
  static constexpr int64_t kJitterMs = 40;       // by so much a pause may seem shorter
  static constexpr int64_t kHardlyWaitsMs = 60;
  static constexpr int32_t kFewMissing = 10;      // percent
  static constexpr int32_t kFloodedPercent = 30;  // lost for good
  static constexpr int32_t kTinyWay = 150;        // kbit/s of pictures that leave for one

  // In percent, of each stream.
  struct Losses {
    std::vector<int32_t> lost_percent, missing_percent;
  };
  // One of them may have its sender's way to blame, so the one in the middle tells; of two small
  // ones the worse, as fewer pictures cost little. While the way is narrow, the best one tells
  // whether it has room.
  int32_t Telling(std::vector<int32_t> percent, bool are_small) const {
    std::ranges::sort(percent);
    return percent[way_.IsNarrow() ? 0 : (percent.size() - !are_small) / 2];
  }

  // A way that becomes longer first brings nothing for as long; a queue grows as packets come.
  // Where less waits than that, it only stood still, and a tiny one pauses before each packet.
  void FollowLength(bool has_pictures) {
    if (has_pictures && queued_ms_ + kStoodStillMs < longer_by_ms_) longer_by_ms_ = 0;
    if (pause_ms_ > 2 * next_pause_ms_) {
      longer_by_ms_ = std::max(longer_by_ms_, pause_ms_ + kJitterMs);
    }
    pause_ms_ = next_pause_ms_ = 0;
  }

  std::map<uint32_t, PacketArrival> arrivals_;  // by sender
  int64_t queued_ms_ = 0;                       // how long everything waits just now
  int64_t judged_ms_ = 0;
  int64_t first_picture_ms_ = 0;  // since then
  int64_t bytes_ = 0;             // since then
  int32_t received_kbps_ = 0;     // before
  int64_t last_packet_ms_ = 0;
  int64_t pause_ms_ = 0;       // the longest since then in which what was sent didn't come
  int64_t next_pause_ms_ = 0;  // the next longest
  int64_t longer_by_ms_ = 0;   // than it was, the way may be
  int64_t drained_ms_ = 0;     // when the pictures last didn't fill it
  bool was_group_ = false;
  NarrowWay way_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_VIEWS_INCOMING_WAY_H_
