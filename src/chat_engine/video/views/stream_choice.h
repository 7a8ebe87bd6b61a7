// Which of the others' two streams this end wants, and how many pictures of the small ones.
#ifndef CHAT_ENGINE_VIDEO_VIEWS_STREAM_CHOICE_H_
#define CHAT_ENGINE_VIDEO_VIEWS_STREAM_CHOICE_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "chat_engine/video/views/incoming_way.h"
#include "chat_engine/video/views/unseen_senders.h"

namespace OrvanRTC {

// Without a lock of its own. Times are in ms.
class StreamChoice {
 public:
  struct Sender {
    uint32_t uid = 0;
    int32_t stream = 0;      // 1: the small one
    int32_t view_width = 0;  // of the window with his pictures; 0: not known yet
    int32_t view_height = 0;
    int64_t decoded_ms = 0;  // when his last picture was; 0: none yet
  };
  struct Wish {
    uint32_t uid = 0;
    std::optional<int32_t> stream = {};
    std::optional<int32_t> frame_rate = {};  // of the small stream
  };

  // The host chooses where many send pictures.
  void LeaveToHost(bool leave) { is_left_to_host_ = leave; }
  // The rules for large groups choose in its place, every few seconds. They don't know the way.
  void LeaveToRules(bool leave) { is_left_to_host_ = is_left_to_rules_ = leave; }
  int32_t StreamFor(int32_t chosen) const { return OverrulesRules() ? 1 : chosen; }

  // senders: all who send pictures. layout: see setLayoutType.
  std::vector<Wish> Choose(std::span<const Sender> senders, int32_t layout) {
    std::vector<Wish> wishes;
    if (is_left_to_host_ && senders.size() >= kAlwaysChoosesBelow && !OverrulesRules()) {
      return wishes;
    }
    chosen_for_ = senders.size();
    size_t large_streams = 0;
    for (const Sender& sender : senders) {
      const int32_t shorter_side = std::min(sender.view_width, sender.view_height);
      int32_t stream = 1;
      if (senders.size() == 1) {
        stream = 0;
      } else if (layout == 2) {
        stream = 2;
      } else if ((layout == 0 || layout == 1) && shorter_side > 0) {
        stream = shorter_side < kSmallView;
      } else if (layout != 3) {
        // Without a window the host's choice holds, and what the way has changed is taken back.
        const bool is_too_much = way_.IsNarrow() || unseen_.TakesSmall(sender.uid);
        if (is_too_much && sender.stream != 1) spared_.insert(sender.uid);
        if (!spared_.contains(sender.uid)) continue;
        stream = 0;
      }
      if (stream != 1 && unseen_.TakesSmall(sender.uid)) stream = 1;
      if (stream != 1 && ++large_streams > most_large_streams_) stream = 1;
      if (stream != 1) spared_.erase(sender.uid);
      wishes.push_back({sender.uid, stream});
    }
    return wishes;
  }

  // See IncomingWay.
  bool OnPacket(uint32_t uid, const PacketArrival::Packet& packet, size_t bytes, int64_t now_ms) {
    return way_.OnPacket(uid, packet, bytes, now_ms);
  }
  std::vector<Wish> Judge(std::span<const Sender> senders, int32_t layout,
                          std::optional<bool> is_group, int64_t now_ms) {
    const bool any_other = is_group == false ? unseen_.Forget() : FollowUnseen(senders, now_ms);
    // Pictures that never come whole follow the way of somebody else.
    others_watch_ = is_group != false && (others_watch_ || any_other);
    if (others_watch_) is_group = true;
    way_.Judge(is_group, now_ms);
    const size_t before = std::exchange(
        most_large_streams_, way_.IsNarrow() ? 0 : MoreLargeStreams(senders.size(), now_ms));
    std::vector<Wish> wishes;
    // Also of those who come while it is narrow, whether they have a window or not. Whoever starts
    // anew comes back with the large one.
    std::set<std::pair<uint32_t, int32_t>> streams;
    for (const Sender& sender : senders) streams.emplace(sender.uid, sender.stream);
    const bool any_begins = !std::ranges::includes(streams_, streams);
    // Than at the last look, or when others had the streams chosen in between.
    const bool other_number = streams.size() != streams_.size() || senders.size() != chosen_for_;
    streams_ = std::move(streams);
    if (any_other || most_large_streams_ != before || (other_number && !is_left_to_host_) ||
        (way_.IsNarrow() && any_begins)) {
      wishes = Choose(senders, layout);
    }
    // Already the first picture of a small stream is to leave room for the voice.
    if (const std::optional<int32_t> frame_rate = way_.FrameRate()) {
      for (const Sender& sender : senders) wishes.push_back({sender.uid, {}, frame_rate});
    }
    return wishes;
  }
  // Of a call that is over.
  void ForgetWay() {
    way_ = {};
    unseen_ = {};
    spared_.clear();
    others_watch_ = false;
    most_large_streams_ = kAll;
  }

 private:
  static constexpr size_t kAlwaysChoosesBelow = 4;  // users who send video
  static constexpr int32_t kSmallView = 280;        // pixels of its shorter side
  static constexpr size_t kAll = std::numeric_limits<size_t>::max();
  static constexpr int64_t kKeyPassesMs = 1000;

  bool FollowUnseen(std::span<const Sender> senders, int64_t now_ms) {
    unseen_.Keep([&](uint32_t uid) {
      return std::ranges::find(senders, uid, &Sender::uid) != senders.end();
    });
    bool any_other = false;
    for (const Sender& sender : senders) {
      any_other |= unseen_.Update(sender.uid, sender.stream != 1, sender.decoded_ms, now_ms);
    }
    return any_other;
  }
  bool OverrulesRules() const { return is_left_to_rules_ && way_.IsNarrow(); }
  // After the small ones they come back one by one: all their key pictures together would fill a
  // way that has room for what follows.
  size_t MoreLargeStreams(size_t senders, int64_t now_ms) {
    if (most_large_streams_ == kAll || now_ms - more_ms_ < kKeyPassesMs) return most_large_streams_;
    more_ms_ = now_ms;
    return most_large_streams_ + 1 < senders ? most_large_streams_ + 1 : kAll;
  }

  bool is_left_to_host_ = false;
  bool is_left_to_rules_ = false;
  std::set<std::pair<uint32_t, int32_t>> streams_;  // by sender, when the way was last judged
  size_t chosen_for_ = 0;                           // senders, when streams were last chosen
  size_t most_large_streams_ = kAll;                // as many as may come
  int64_t more_ms_ = 0;                             // when that last grew
  std::set<uint32_t> spared_;                       // who has no window, but takes the small one
  IncomingWay way_;
  UnseenSenders unseen_;
  bool others_watch_ = false;  // only one sends, and this end nothing, but it is a group
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_VIEWS_STREAM_CHOICE_H_
