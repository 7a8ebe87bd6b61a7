// What the way to this end has room for, in a group whose senders follow the best way of all. It is
// full when packets get lost while the others wait: a wait alone is a longer way, and a loss alone
// is chance. When it is full one step less is asked for, and after a rest one more; if that doesn't
// last, the next rest is three times as long.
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
  static constexpr int64_t kIntervalMs = 400;

  // Of all pictures, in the last interval.
  struct Arrivals {
    int32_t expected = 0;  // packets
    int32_t lost = 0;      // of those
    int64_t wait_ms = 0;   // of everything on the way
    int64_t pause_ms = 0;  // the longest in which nothing came
    int32_t kbps = 0;      // of each sender
    bool are_small = false;
    bool may_be_of_one = false;  // sender alone, whose pictures follow the way
  };
  void Update(const Arrivals& arrivals, int64_t now_ms) {
    if (step_ms_ == kNever) step_ms_ = now_ms;
    const int64_t lasts_ms = now_ms - step_ms_;
    if (went_down_ && lasts_ms < kOldStreamsMs) return;
    if (Judge(arrivals, lasts_ms)) {
      StepDown(arrivals, now_ms);
    } else if (IsNarrow() && lasts_ms >= rest_ms_[step_ + 1] && last_.wait_ms < kLongWaitMs) {
      GoTo(step_ + 1, now_ms);
    }
  }
  // After an outage, which isn't a full way.
  void JudgeAnew() { full_ = packets_ = lost_ = 0; }

  bool IsNarrow() const { return step_ < kLarge; }
  // Pictures a second that small streams are asked for; none: all that they have.
  std::optional<int32_t> FrameRate() const {
    if (step_ >= kAll) return {};
    return kFrameRates[step_];
  }

 private:
  static constexpr int64_t kNever = -1;
  // The steps: so many small pictures a second, all of them, the large streams.
  static constexpr int32_t kFrameRates[] = {0, 1, 2, 3, 5};
  static constexpr size_t kAll = std::size(kFrameRates), kLarge = kAll + 1;
  static constexpr int64_t kOldStreamsMs = 2500;  // they still come after a step down
  static constexpr int64_t kRestMs = 3000, kLongestRestMs = 480000;
  // A call begins as if the large streams were tried after such a rest.
  static constexpr int64_t kBeginsMs = 5000;
  static constexpr int64_t kLargeComeMs = 3000;  // until they are as large as they become
  // If they have held for so long from then on, what fills the way is another bad moment.
  static constexpr int64_t kLargeHoldMs = 12000;

  // Percent lost, times ms.
  static constexpr double kLimitOfLarge = 3000, kLimitOfSmall = 1000;
  static constexpr double kLimitOfOne = 5500;
  static constexpr double kMostOfLarge = 1250;  // at once: a new page fills any way for a second
  static constexpr int32_t kLittleKbps = 110;   // less than large streams have where they fit
  static constexpr double kStays = 0.8;         // of each sum, from one interval to the next
  static constexpr double kStrays = 1.5;        // packets that may get lost at any time
  static constexpr double kFewPackets = 8, kManyPackets = 40;
  // What lost packets have waited for at least: in a short queue hardly anything waits. In one that
  // lets as much through all the time, the wait tells nothing.
  static constexpr int64_t kShortQueueMs = 15, kSteadyQueueMs = 100;
  static constexpr double kSteady = 0.03;  // share of the rate that varies
  // In a full short queue, too, some large pictures wait for little longer.
  static constexpr int64_t kSmallHardlyWaitMs = 30, kLargeHardlyWaitMs = 10;
  static constexpr int64_t kLongWaitMs = 60;
  static constexpr int64_t kLargeFitMs = 5000;  // if they have come for so long

  // Answers whether the way is full: whether much gets lost while the rest waits for long.
  bool Judge(const Arrivals& now, int64_t lasts_ms) {
    const Arrivals before = std::exchange(last_, now);
    const bool are_small = IsNarrow() || now.are_small;
    const bool may_be_of_one = now.may_be_of_one && !was_narrow_;

    const double lost = ShareOfLost(now);
    const double late = ShareOfLate(now, before);
    // Old packets that come once more are late, too. And where large streams have fit, it is
    // somebody's download that fills the queue.
    const bool late_counts = now.expected > 0 && (are_small || lasts_ms < kLargeFitMs);
    const bool is_steady = VariesLittle(now, before) && !are_small;
    const int64_t waited_ms = std::max(before.wait_ms, now.wait_ms);  // also what was lost
    const double wait =
        100 * static_cast<double>(waited_ms + (is_steady ? kSteadyQueueMs : kShortQueueMs));
    const double adds = std::max(lost, late_counts ? late : 0) * wait;
    const bool may_fit = !are_small && (now.kbps >= kLittleKbps || may_be_of_one);
    full_ = kStays * full_ + (may_fit ? std::min(adds, kMostOfLarge) : adds);

    const double limit = may_be_of_one ? kLimitOfOne : are_small ? kLimitOfSmall : kLimitOfLarge;
    const bool is_free =
        full_ < limit / 2 && waited_ms <= (are_small ? kSmallHardlyWaitMs : kLargeHardlyWaitMs);
    LearnChance(now, is_free);
    return full_ > limit;
  }

  // Lately, and beyond what gets lost by chance.
  double ShareOfLost(const Arrivals& now) {
    packets_ = kStays * packets_ + now.expected;
    lost_ = std::max(kStays * lost_ + now.lost - chance_ * now.expected, 0.0);
    return std::max(lost_ - kStrays, 0.0) / std::max(packets_, kFewPackets);
  }

  // What waits longer and longer is as good as lost: a long queue loses nothing until it is full,
  // and by then the voices are late. A way that becomes longer does so once, and brings nothing for
  // as long.
  double ShareOfLate(const Arrivals& now, const Arrivals& before) {
    const int64_t growth_ms = now.wait_ms - before.wait_ms;
    const int64_t last_growth_ms = std::exchange(growth_ms_, growth_ms);
    const auto late_ms =
        static_cast<double>(std::max({growth_ms - std::max(before.pause_ms, now.pause_ms),
                                      std::min(growth_ms, last_growth_ms), int64_t{0}}));
    return late_ms / (kIntervalMs + late_ms);
  }

  // Pictures vary, but what comes through a full way is always its width. A short queue that stays
  // full shows only that: its wait soon seems to be the way's own.
  bool VariesLittle(const Arrivals& now, const Arrivals& before) {
    const double changes = std::abs(now.kbps - before.kbps) / std::max<double>(now.kbps, 1);
    varies_ = kStays * varies_ + (1 - kStays) * changes;
    return varies_ < kSteady;
  }

  // What gets lost on a way that isn't full gets lost by chance.
  void LearnChance(const Arrivals& now, bool is_free) {
    const double expected = now.expected;
    const double change = now.expected > 0 ? now.lost / expected - chance_ : 0;
    if (IsNarrow()) {
      // It is soon forgotten, even if few packets come: what a short queue lost may have passed for
      // chance.
      chance_ += std::min(change, 0.0) / 32;
    } else if (is_free) {
      chance_ += change / 8 * std::min(expected / kManyPackets, 1.0);  // few tell little
    }
  }

  void StepDown(const Arrivals& arrivals, int64_t now_ms) {
    full_ = 0;
    if (step_ == 0) return;
    int64_t& rest_ms = rest_ms_[step_];
    // A little too much of the small ones fills a way slowly.
    const int64_t proves_ms =
        step_ == kLarge ? std::min(rest_ms, kLargeHoldMs) + kLargeComeMs : 3 * rest_ms;
    const bool has_failed = !went_down_ && now_ms - step_ms_ < proves_ms;
    rest_ms = has_failed ? std::min(3 * rest_ms, kLongestRestMs) : kRestMs;
    // Where they have held, the rests of the small ones are out of date, too.
    if (step_ == kLarge && !has_failed) std::fill_n(rest_ms_, kLarge, kRestMs);
    was_narrow_ = true;
    if (step_ < kLarge) {
      GoTo(step_ - 1, now_ms);
    } else {
      GoTo(arrivals.are_small ? kAll - 1 : StepFor(arrivals.kbps), now_ms);
    }
  }
  // What comes through a full way is its width.
  static size_t StepFor(int32_t kbps) {
    constexpr int32_t kKbpsOfPicture = 12;  // each second, with its headers
    constexpr int32_t kVoiceKbps = 16;      // of each user: the voices shall come through again
    const int32_t pictures = (kbps - kVoiceKbps) / kKbpsOfPicture;
    if (pictures > kFrameRates[kAll - 1]) return kAll;
    const auto more = std::upper_bound(kFrameRates + 1, std::end(kFrameRates), pictures);
    return static_cast<size_t>(more - kFrameRates - 1);
  }
  void GoTo(size_t step, int64_t now_ms) {
    went_down_ = step < step_;
    step_ = step;
    step_ms_ = now_ms;
    JudgeAnew();
  }

  size_t step_ = kLarge;
  int64_t step_ms_ = kNever;  // since when
  bool went_down_ = false;
  bool was_narrow_ = false;  // at some time in this group
  // Before each step.
  int64_t rest_ms_[kLarge + 1] = {0, kRestMs, kRestMs, kRestMs, kRestMs, kRestMs, kBeginsMs};

  double full_ = 0;                // what got lost, times how long the rest waited, lately
  double packets_ = 0, lost_ = 0;  // lately; of those, more than by chance
  double chance_ = 0;              // share of the packets that gets lost on a way that isn't full
  double varies_ = 1;              // share of the rate, from one interval to the next, lately
  Arrivals last_;
  int64_t growth_ms_ = 0;  // of the wait, in the last interval
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_VIEWS_NARROW_WAY_H_
