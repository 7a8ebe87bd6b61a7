// Whether the way to this end is too narrow for the large streams of a group. Their senders follow
// the best way of all, so that one who has a worse one must take the small streams: they leave room
// for the voice and for some picture of everybody. Where even those are too much, fewer pictures of
// them are asked for.
#ifndef CHAT_ENGINE_VIDEO_VIEWS_NARROW_WAY_H_
#define CHAT_ENGINE_VIDEO_VIEWS_NARROW_WAY_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <iterator>
#include <optional>
#include <utility>

namespace OrvanRTC {

// Without a lock of its own. Times are in ms.
class NarrowWay {
 public:
  static constexpr int32_t kMissingInQueuePercent = 20;

  // Of the large streams, or of the small ones while the way is narrow or where only they come.
  struct Streams {
    int32_t count = 0;
    bool are_small = false;
    int32_t lost_percent = 0;          // of the packets, for good
    int32_t missing_percent = 0;       // also those that parity replaces; known at once
    bool any_missing = false;          // of any stream
    int32_t lossy = 0;                 // of all streams, large or small: how many lose much
    int32_t mean_missing_percent = 0;  // of all streams
    std::optional<int64_t> queued_ms;  // how long everything waits on the way; none: no picture
    int32_t senders = 1;               // also those whose other stream comes
    int32_t received_kbps = 0;         // of all their pictures
    int64_t longer_by_ms = 0;          // than it was, the way may be: that looks like a queue, too
    bool has_begun = false;            // one of them, lately

    // Of small ones half, if all together do: fewer pictures cost little.
    bool MostLoseMuch() const {
      const bool together = are_small && mean_missing_percent > kMissingInQueuePercent;
      return 2 * lossy + together > senders;
    }
    bool FillTheWay() const {
      return missing_percent > kMissingInQueuePercent && queued_ms.value_or(0) > kQueueMs;
    }
  };
  // Twice a second.
  void Update(const Streams& streams, int64_t now_ms) {
    if (is_narrow_ || wide_since_ms_ == kNever) wide_since_ms_ = now_ms;
    if (is_narrow_) {
      WhileNarrow(streams, now_ms);
    } else {
      WhileWide(streams, now_ms);
    }
  }
  bool IsNarrow() const { return is_narrow_; }
  // The large streams, after a rest.
  bool IsTrying(int64_t now_ms) const {
    return !is_narrow_ && tried_ms_ != kNever && now_ms - tried_ms_ < kAttemptMs;
  }
  // Pictures a second that small streams are asked for; none: all that they have.
  std::optional<int32_t> FrameRate() const {
    if (!is_narrow_ || step_ == std::size(kFrameRates)) return {};
    return kFrameRates[step_];
  }

 private:
  static constexpr int64_t kNever = -1;
  static constexpr int32_t kMostLostPercent = 12;
  static constexpr int32_t kMostMissingPercent = 55;
  static constexpr int64_t kLeastQueueMs = 20;
  static constexpr int64_t kShortQueueMs = 60;
  static constexpr int64_t kQueueMs = 150;
  static constexpr int64_t kLastsMs = 1000;
  static constexpr int64_t kStaysFullMs = 3000;
  static constexpr int64_t kStaysSteadyMs = 5000;
  static constexpr int64_t kLosesEachMs = 7000;  // several key pictures
  static constexpr int32_t kFewLosses = 3;       // half seconds with some
  static constexpr int64_t kMostLoseMs = 4000;
  static constexpr int64_t kShowsChanceMs = 6000;
  static constexpr int32_t kStillMissingPercent = 70;  // by chance, of what was missing before
  static constexpr int32_t kSteadyPercent = 95;        // of the most that comes in half a second
  static constexpr int64_t kDrainsMs = 2000;           // once the small streams come
  static constexpr int32_t kFirstKbps = 130;           // of each sender, at least
  static constexpr int64_t kLikelyLastsMs = 2000;
  static constexpr int64_t kFirstRestMs = 20000;
  static constexpr int64_t kLongestRestMs = 480000;
  static constexpr int64_t kHoldsMs = 10000;   // what the way has room for
  static constexpr int64_t kAttemptMs = 5000;  // until most large streams have come back
  static constexpr int64_t kFailsMs = 60000;   // an attempt; later it is another bad moment

  static constexpr int64_t kEqualMs = 10;  // by so much an equal wait may differ
  static constexpr int64_t kEquallyLateMs = 6000;
  static constexpr int64_t kAllComeMs = 8000;  // each with a key picture
  static constexpr int32_t kFrameRates[] = {0, 1, 2, 3, 4, 5};
  static constexpr int32_t kAllPictures = 7;
  static constexpr int32_t kKbpsOfPicture = 12;     // each second, with its headers
  static constexpr int32_t kMissingVoiceKbps = 16;  // of each user, while the way is full
  static constexpr int64_t kQueueLastsMs = 1500;
  static constexpr int32_t kNewLossPercent = 4;
  static constexpr int32_t kStillLostPercent = 20;
  static constexpr int32_t kLittleLoss = 5;  // percent
  static constexpr int64_t kStepWorksMs = 2500;
  static constexpr int64_t kFirstCalmMs = 10000;
  static constexpr int64_t kTriedMs = 20000;

  void WhileWide(const Streams& streams, int64_t now_ms) {
    // Wide ways lose packets, too, but nothing waits there.
    const int64_t queued_ms = streams.queued_ms.value_or(0);
    const bool many_missing = streams.missing_percent > kMissingInQueuePercent;
    FollowLength(streams, now_ms);
    const int64_t waits_ms = queued_ms - longer_by_ms_;
    const bool is_queue = waits_ms > kQueueMs;
    const bool may_be_longer =
        queued_ms <= streams.longer_by_ms && streams.lost_percent <= kMostLostPercent;
    // Since a stream began every picture waits, and less comes than anybody's first pictures have.
    // Until losses show it, too, the voice would have lost seconds.
    const bool is_flooded = streams.has_begun && is_queue && !may_be_longer &&
                            streams.received_kbps < kFirstKbps * streams.senders;
    // A way that is only longer loses packets by chance, too, and of few small ones often many.
    const bool is_short_queue = waits_ms > kShortQueueMs;
    // If what came whole until then gets lost, the large streams are too much.
    const bool is_too_much =
        IsTrying(now_ms) && small_came_whole_ && streams.lossy >= std::min(streams.senders, 2);
    const bool is_sure =
        is_flooded || is_too_much ||
        (is_short_queue && (many_missing || streams.lost_percent > kMostLostPercent));
    // A little too narrow: little of the pictures is missing, but of the voice, too, all the time.
    // Where the queue is short, the rate shows it: that of pictures varies, that of a full way not.
    least_kbps_ = std::min(least_kbps_, streams.received_kbps);
    most_kbps_ = std::max(most_kbps_, streams.received_kbps);
    const bool is_steady = waits_ms > kLeastQueueMs && least_kbps_ >= kFirstKbps * streams.count &&
                           100 * least_kbps_ >= kSteadyPercent * most_kbps_;
    // Where small ones have filled it since the first picture, it seems shorter than it is.
    if (!is_queue && !is_steady && !(streams.are_small && is_short_queue)) {
      queues_since_ms_ = now_ms;
      losses_in_queue_ = 0;
      least_kbps_ = most_kbps_ = streams.received_kbps;
    } else if (streams.any_missing) {
      ++losses_in_queue_;
    }
    // Nothing gets lost while the queue has room, but everything comes late.
    const int64_t queues_for_ms = now_ms - queues_since_ms_;
    const bool stays_full = (queues_for_ms >= kStaysFullMs && losses_in_queue_ >= kFewLosses) ||
                            (queues_for_ms >= kStaysSteadyMs && is_queue && is_steady);
    // Between the large pictures of a page that stands still there is room enough. They get lost
    // each time, so that nothing is seen for good.
    if (streams.lost_percent <= kMostLostPercent) {
      full_moments_ = 0;
    } else if (is_sure && full_moments_++ == 0) {
      loses_since_ms_ = now_ms;
    }
    const bool loses_each = full_moments_ >= kFewLosses && now_ms - loses_since_ms_ >= kLosesEachMs;
    // In a very short queue hardly anything waits, and what doesn't fit gets lost all the time. So
    // it does by chance; then it goes on when fewer pictures come.
    if (streams.lost_percent <= kLittleLoss || !streams.MostLoseMuch()) {
      most_lose_since_ms_ = now_ms;
      longest_queue_ms_ = 0;
      missing_ = {};
    }
    missing_.Add(streams.mean_missing_percent);
    longest_queue_ms_ = std::max(longest_queue_ms_, waits_ms);
    const bool may_be_full = now_ms - most_lose_since_ms_ >= kMostLoseMs &&
                             longest_queue_ms_ > kEqualMs && now_ms >= chance_until_ms_;
    // Where it has been full from the beginning, a queue looks like a long way. Small streams let
    // it drain; if none is seen afterwards, there was none.
    const bool again = tried_ms_ != kNever && now_ms - tried_ms_ < kFailsMs;
    const bool is_likely =
        (!again || (small_came_whole_ && (streams.count > 1 || streams.lossy > 1))) &&
        streams.missing_percent > kMostMissingPercent;
    if (streams.count == 0 || !(is_sure || is_likely || stays_full || loses_each || may_be_full)) {
      lossy_since_ms_ = kNever;
      return;
    }
    if (lossy_since_ms_ == kNever) lossy_since_ms_ = now_ms;
    const bool is_full = is_flooded || stays_full || loses_each || (many_missing && is_queue);
    const bool lasts = now_ms - lossy_since_ms_ >= (is_sure ? kLastsMs : kLikelyLastsMs);
    if (!lasts && !is_full && !may_be_full) return;
    // A bad moment is soon over; on a narrow way each attempt costs most of a second of voice.
    rest_ms_ = again ? std::min(2 * rest_ms_, kLongestRestMs) : kFirstRestMs;
    is_narrow_ = true;
    was_wide_ = now_ms - wide_since_ms_ >= kHoldsMs;
    lossy_since_ms_ = kNever;
    is_in_doubt_ = !is_sure && !is_likely && is_full;
    may_be_chance_ = !is_sure && !is_likely && !is_full;
    missing_before_ = std::exchange(missing_, {});
    waited_ms_ = waits_ms;
    until_ms_ = now_ms + rest_ms_;
    BeginSmallStreams(streams, now_ms);
  }

  void WhileNarrow(const Streams& streams, int64_t now_ms) {
    queues_since_ms_ = most_lose_since_ms_ = now_ms;
    losses_in_queue_ = full_moments_ = 0;
    // What gets lost until all small streams have come says nothing of them. One may never come.
    if (streams.count == streams.senders) {
      all_small_ms_ = now_ms;
    } else if (now_ms - all_small_ms_ < kAllComeMs) {
      drained_ms_ = step_ms_ = now_ms;
    }
    if (is_in_doubt_ && now_ms - step_ms_ >= kDrainsMs) {
      is_in_doubt_ = false;
      if (now_ms - drained_ms_ >= kDrainsMs) {  // the way is longer, not full
        longer_by_ms_ = streams.queued_ms.value_or(0);
        is_narrow_ = false;
        return;
      }
    }
    const int64_t narrow_for_ms = now_ms - (until_ms_ - rest_ms_);
    if (may_be_chance_ && narrow_for_ms >= kStepWorksMs) {
      missing_.Add(streams.mean_missing_percent);
    }
    if (may_be_chance_ && narrow_for_ms >= kShowsChanceMs) {
      may_be_chance_ = false;
      const int32_t percent = std::exchange(missing_, {}).Percent();
      if (100 * percent > kStillMissingPercent * missing_before_.Percent()) {
        is_narrow_ = small_came_whole_ = false;
        tried_ms_ = now_ms;
        chance_until_ms_ = now_ms + kFailsMs;
        return;
      }
    }
    WatchSmallStreams(streams, now_ms);
    // Where fewer pictures don't help, it isn't they who fill the way.
    const bool helps = lost_percent_ <= kStillLostPercent;
    // On a way that was never wide all small pictures may already be too much. That shows only with
    // their key pictures.
    const bool is_settled = !FrameRate() && (was_wide_ || now_ms - more_ms_ >= kHoldsMs);
    if (now_ms < until_ms_ || (helps && !is_settled)) return;
    is_narrow_ = false;
    small_came_whole_ = streams.missing_percent <= kLittleLoss;
    tried_ms_ = now_ms;
  }

  // What comes through a full way is its width.
  void BeginSmallStreams(const Streams& streams, int64_t now_ms) {
    const int32_t kbps = streams.received_kbps / streams.senders - kMissingVoiceKbps;
    const int32_t pictures = kbps / kKbpsOfPicture;
    step_ = 0;
    while (step_ + 1 < std::size(kFrameRates) && kFrameRates[step_ + 1] <= pictures) ++step_;
    if (pictures >= kAllPictures) step_ = std::size(kFrameRates);
    last_long_step_ = step_;
    late_since_ms_ = step_ms_ = calm_since_ms_ = drained_ms_ = sinking_ms_ = all_small_ms_ = now_ms;
    // What gets lost behind the large streams isn't an attempt with more small pictures that fails.
    more_ms_ = now_ms - kTriedMs;
    calm_ms_ = kFirstCalmMs;
    lost_percent_ = streams.lost_percent;
  }

  // Where all waits equally long and nothing gets lost, the way has become longer: the wait on a
  // full one varies.
  void FollowLength(const Streams& streams, int64_t now_ms) {
    if (!streams.queued_ms) return;
    const int64_t queued_ms = *streams.queued_ms;
    longer_by_ms_ = std::min(longer_by_ms_, queued_ms);
    if (queued_ms <= kQueueMs || std::abs(queued_ms - late_ms_) > kEqualMs || streams.any_missing) {
      late_ms_ = queued_ms;
      late_since_ms_ = now_ms;
    } else if (now_ms - late_since_ms_ >= kEquallyLateMs) {
      longer_by_ms_ = queued_ms;
    }
  }

  void WatchSmallStreams(const Streams& streams, int64_t now_ms) {
    FollowLength(streams, now_ms);
    const int64_t queued_ms = streams.queued_ms.value_or(0) - longer_by_ms_;
    // The first picture may have waited, too.
    const int64_t most_ms = is_in_doubt_ && waited_ms_ <= kQueueMs ? waited_ms_ / 2
                            : streams.any_missing                  ? kShortQueueMs
                                                                   : kQueueMs;
    const bool waits = queued_ms > most_ms;
    if (streams.queued_ms && !waits) drained_ms_ = now_ms;
    bool loses = false;
    if (streams.count > 0) {
      // The figure sinks slowly once nothing is lost.
      const bool sinks =
          streams.lost_percent < lost_percent_ || streams.lost_percent <= kLittleLoss;
      if (sinks) sinking_ms_ = now_ms;
      loses = streams.any_missing && (streams.lost_percent >= lost_percent_ + kNewLossPercent ||
                                      now_ms - sinking_ms_ >= kStepWorksMs);
      lost_percent_ = streams.lost_percent;
    }
    if (loses || (waits && now_ms - drained_ms_ >= kQueueLastsMs)) {
      calm_since_ms_ = now_ms;
      if (now_ms - step_ms_ < kStepWorksMs || step_ == 0) return;
      --step_;
      step_ms_ = now_ms;
      // Only an attempt that fails tells what fits; another bad moment is soon over.
      const bool fails = now_ms - more_ms_ < kTriedMs;
      if (fails) step_ = std::min(step_, last_long_step_);
      calm_ms_ = std::min((fails ? 4 : 1) * std::max(calm_ms_, kFirstCalmMs), kLongestRestMs);
    } else if (!waits && now_ms - calm_since_ms_ >= calm_ms_ && step_ < std::size(kFrameRates)) {
      if (now_ms - step_ms_ >= kStepWorksMs) last_long_step_ = step_;
      ++step_;
      step_ms_ = calm_since_ms_ = more_ms_ = now_ms;
      calm_ms_ /= 2;
    }
  }

  class Mean {
   public:
    void Add(int32_t percent) {
      sum_ += percent;
      ++count_;
    }
    int32_t Percent() const { return sum_ / std::max(count_, 1); }

   private:
    int32_t sum_ = 0, count_ = 0;
  };

  bool is_narrow_ = false;
  int64_t wide_since_ms_ = kNever;
  bool was_wide_ = false;  // for long, before it became narrow
  int64_t lossy_since_ms_ = kNever;
  int64_t queues_since_ms_ = 0;
  int32_t losses_in_queue_ = 0;
  int32_t full_moments_ = 0;  // half seconds, while much gets lost for good
  int64_t loses_since_ms_ = 0;
  int64_t most_lose_since_ms_ = 0;          // of the streams, much and for good
  int64_t longest_queue_ms_ = 0;            // since then
  int32_t least_kbps_ = 0, most_kbps_ = 0;  // since then
  int64_t longer_by_ms_ = 0;                // than at first, as small streams have shown
  bool is_in_doubt_ = false;                // until small streams have let the queue drain
  int64_t waited_ms_ = 0;                   // everything with the large ones
  bool may_be_chance_ = false;              // what got lost, until fewer pictures have come
  Mean missing_;                            // since then; before, since most have lost much
  Mean missing_before_;                     // fewer pictures came
  int64_t chance_until_ms_ = 0;             // it passes for that
  int64_t tried_ms_ = kNever;               // the large streams after a rest
  bool small_came_whole_ = false;           // before that: what large ones lose is not by chance
  int64_t until_ms_ = 0;
  int64_t rest_ms_ = kFirstRestMs;

  // While it is narrow.
  size_t step_ = 0;            // in kFrameRates; behind them: all pictures
  size_t last_long_step_ = 0;  // the others on the way up were too short to show whether they fit
  int64_t step_ms_ = 0;
  int64_t drained_ms_ = 0;  // when nothing waited on the way
  int64_t late_ms_ = 0;     // everything has come
  int64_t late_since_ms_ = 0;
  int64_t all_small_ms_ = 0;  // when no large stream came
  int32_t lost_percent_ = 0;
  int64_t sinking_ms_ = 0;  // when that sank, or was small
  int64_t calm_since_ms_ = 0;
  int64_t more_ms_ = -kTriedMs;     // when more pictures were last tried
  int64_t calm_ms_ = kFirstCalmMs;  // before more pictures are tried
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_VIEWS_NARROW_WAY_H_
