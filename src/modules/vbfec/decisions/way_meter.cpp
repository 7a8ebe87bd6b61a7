#include "modules/vbfec/decisions/way_meter.h"

#include <cmath>
#include <span>
#include <utility>

namespace OrvanRTC {
namespace {

constexpr int64_t kOverdueMs = 100;
constexpr int64_t kMostTookMs = 800;  // beyond the least
constexpr double kNoLimit = 1000;     // above it the way counts as free
constexpr double kLeastLimit = 25;    // the voice has less
constexpr double kFirstLimit = 40;
constexpr double kLongestFirstMs = 230;  // a longer one may have waited in a queue
constexpr int64_t kAsLongMs = 25;        // two pictures that differ by less had no queue
constexpr int64_t kLongestPauseMs = 400;
constexpr double kGrownMs = 21;    // that a receiver's queue has, at least
constexpr double kMuchLoss = 0.1;  // of the pictures
// Each second, as long as the way has never been full: threefold.
constexpr double kFirstRise = 1.1;

// Each width is so much larger than the one before.
constexpr double kWidthStep = 1.2;
constexpr double kLongestWaitMs = 400;  // ways don't hold more
constexpr int kMostCompared = 12;
constexpr int kFewestCompared = 4;
constexpr double kLeastQueueMs = 20;  // less is what the receiver's decoder and threads do
// What a width leaves unexplained of a full way's reports, at most; of a narrow one's more, as they
// wait behind the other side's pictures. Jitter alone leaves more yet.
constexpr double kUnexplained = 0.5;
constexpr double kUnexplainedOnNarrow = 0.65;
constexpr double kShareOfPassed = 0.7;  // reports may bunch
constexpr double kShareOfWidth = 0.9;
constexpr int64_t kLateOnNarrowMs = 100;
constexpr double kLateAndLostMs = 200;
constexpr double kLateMs = 60;  // then the way isn't free
constexpr double kSurelyLateMs = 100;
constexpr int64_t kFirstLatePauseMs = 250;
constexpr int64_t kNoQueueMs = 15;      // that a receiver sees
constexpr int64_t kWaitsBackMs = 40;    // what he doesn't see of the newest report's delay
constexpr int64_t kWaitedBackMs = 120;  // and of the latest one's: he tells of such a queue at once
constexpr int64_t kWaitsBackForMs = 1200;  // he tells more each second
constexpr int64_t kLongerMs = 40;
constexpr double kFallOnNarrow = 0.4;    // each second
constexpr double kJitterMs = 65;         // from one report to the next
constexpr int64_t kLongestStepMs = 200;  // a single one is no jitter

// Rises by this share each second, and faster the longer the way is not full again.
struct Rise {
  double slowest;
  double growth;
};
constexpr Rise kRise = {0.1, 0.15};
constexpr Rise kRiseOnNarrow = {0.05, 0.15};
constexpr double kFastestRise = 1;

double Bits(size_t bytes) { return 8 * static_cast<double>(bytes); }

}  // namespace

bool WayMeter::Range::Add(int64_t value, int64_t now_ms) {
  constexpr int64_t kPartMs = 5000;
  if (since_ms_ < 0) since_ms_ = now_ms;
  const bool forgets = now_ms - since_ms_ > kPartMs;
  if (forgets) {
    before_ = std::exchange(now_, {});
    since_ms_ = now_ms;
  }
  now_.least = std::min(now_.least, value);
  now_.most = std::max(now_.most, value);
  return forgets;
}

WayMeter::WayMeter() {
  double kbps = kLeastLimit;
  for (size_t i = 1; i < trials_.size(); ++i, kbps *= kWidthStep) trials_[i].kbps = kbps;
}

bool WayMeter::IsNarrow() const { return limit_ > 0 && limit_ < kNarrowWay; }
bool WayMeter::HasJitter() const { return step_variance_ > kJitterMs * kJitterMs; }

void WayMeter::DropOldest() {
  oldest_ = (oldest_ + 1) % kMostPictures;
  --count_;
}

void WayMeter::OnSent(const SentPicture& picture) {
  if (count_ > 0 && picture.number <= pictures_[oldest_].number) count_ = 0;  // begins anew
  if (count_ == kMostPictures) DropOldest();
  pictures_[(oldest_ + count_) % kMostPictures] = picture;
  ++count_;
  if (doubt_.took_ms == 0 || doubt_.asked_ms > 0) return;
  doubt_.asked_ms = picture.start_ms;
  drained_ms_ = picture.left_ms + std::min<int64_t>(doubt_.took_ms - 100, kLongestPauseMs);
}

bool WayMeter::IsOverdue(int64_t now_ms) const {
  // Single pictures and reports get lost on any way.
  const size_t usually_lost = lost_share_ > 0.03 ? 1 : 0;
  const size_t fewest = IsNarrow() ? 2 : 4 + usually_lost;
  if (count_ == 0 || took_.IsEmpty()) return false;
  if (count_ < fewest && pictures_[oldest_].bytes < kLongPicture) return false;
  const int64_t usual_ms = std::min(took_.Most(), took_.Least() + kMostTookMs);
  // A long picture may have filled the queue.
  const int64_t margin_ms = pictures_[oldest_].bytes < kLongPicture ? kOverdueMs : 3 * kOverdueMs;
  return now_ms - pictures_[oldest_].left_ms - usual_ms > margin_ms;
}

WayState WayMeter::State(int64_t now_ms) const {
  // Pictures that leave slower than that don't show it.
  const int32_t width_kbps = was_full_ ? full_kbps_ : std::max(full_kbps_, width_.Kbps());
  return {static_cast<int32_t>(limit_), IsOverdue(now_ms), std::max(drained_ms_, held_ms_),
          width_kbps};
}

void WayMeter::PlayThrough(const SentPicture& picture) {
  const auto start_ms = static_cast<double>(picture.start_ms);
  const auto left_ms = static_cast<double>(picture.left_ms);
  for (Trial& way : std::span(trials_).subspan(1)) {
    const double passed_ms =
        std::max(way.free_ms, start_ms) + Bits(picture.needed_bytes) / way.kbps;
    way.waited_ms = std::clamp(passed_ms - left_ms, 0.0, kLongestWaitMs);
    way.free_ms = left_ms + way.waited_ms + Bits(picture.bytes - picture.needed_bytes) / way.kbps;
  }
}

void WayMeter::OnArrived(const SentPicture& picture, int64_t now_ms) {
  const int64_t took_ms = now_ms - picture.left_ms;
  if (took_ms < 0) return;  // the small stream's picture of this number
  const bool first = took_.IsEmpty();
  const bool forgets = took_.Add(took_ms, now_ms);
  if (first || took_ms < least_ms_) least_ms_ = took_ms;
  latest_ms_ = std::max(latest_ms_, took_ms);
  width_.OnPassed(Bits(picture.needed_bytes),
                  static_cast<double>(now_ms - picture.start_ms - least_ms_));
  const int64_t sooner_ms = std::exchange(last_took_ms_, took_ms) - took_ms;
  const auto elapsed_ms = static_cast<double>(now_ms - std::exchange(last_report_ms_, now_ms));
  Compare(took_ms);
  if (first) {
    Begin(picture, now_ms);
    return;
  }
  CheckLeast(picture, took_ms, forgets, now_ms);
  if (IsLong(picture, took_ms)) return;
  const auto step_ms = static_cast<double>(std::clamp(sooner_ms, -kLongestStepMs, kLongestStepMs));
  step_variance_ += (step_ms * step_ms / 2 - step_variance_) / kMostCompared;
  // A queue makes reports later and later; only jitter, and what follows lost pictures, ends at
  // once.
  if (!lost_before_) jitter_ms_ += (std::max(step_ms, 0.0) - jitter_ms_) / std::min(++steps_, 16);
  passed_ms_ += (elapsed_ms - passed_ms_) / 4;
  passed_bits_ += (Bits(picture.bytes) - passed_bits_) / 4;

  // Chance may make a narrow way explain some jitter, but not what has just come through.
  const auto late_ms = static_cast<double>(took_ms - least_ms_);
  const Trial& best = *std::ranges::min_element(trials_, {}, &Trial::variance);
  const double variance = trials_[0].variance;
  const bool waits_back = now_ms < back_until_ms_;
  is_full_ = !waits_back && compared_ >= kFewestCompared && late_ms > kLeastQueueMs &&
             variance > kLeastQueueMs * kLeastQueueMs && best.waited_ms > kLeastQueueMs &&
             &best != &trials_.back() && best.kbps * passed_ms_ > kShareOfPassed * passed_bits_ &&
             best.variance < (IsNarrow() ? kUnexplainedOnNarrow : kUnexplained) * variance;
  // Whether the way has become full, longer or stood still, the next reports show.
  const bool was_late = std::exchange(is_late_, late_ms > kSurelyLateMs + 4 * jitter_ms_);
  const bool waits = !waits_back && is_late_ && !was_late && !IsNarrow() && !HasJitter();
  held_ms_ = waits ? now_ms + kFirstLatePauseMs : 0;
  if (is_full_) {
    SetFull(best.kbps, best.free_ms, 1, now_ms);
  } else {
    OnNotFull(Bits(picture.bytes), elapsed_ms, now_ms);
  }
  if (!IsNarrow()) wide_took_ms_ = least_ms_;
}

// When even the quickest reports take longer than they did, either the way is longer now, or there
// is a queue that stays. What a pause doesn't change is the way itself.
void WayMeter::CheckLeast(const SentPicture& picture, int64_t took_ms, bool forgets,
                          int64_t now_ms) {
  if (longer_ms_ == 0) {
    if (!forgets || doubt_.took_ms > 0 || took_.Least() - least_ms_ <= kLongerMs) return;
    longer_ms_ = took_.Least();
    drained_ms_ = now_ms + kLongestPauseMs;
  } else if (picture.start_ms >= drained_ms_ - 20) {
    const int64_t longer_ms = std::exchange(longer_ms_, 0);
    if (10 * (took_ms - least_ms_) > 7 * (longer_ms - least_ms_)) {
      least_ms_ = std::min(took_ms, longer_ms);
    } else {
      const double passed_kbps = passed_bits_ / std::max(passed_ms_, 1.0);
      SetFull(std::min(limit_ > 0 ? limit_ : kNoLimit, passed_kbps), static_cast<double>(now_ms), 1,
              now_ms);
    }
  }
}

void WayMeter::Compare(int64_t took_ms) {
  compared_ = std::min(compared_ + 1, kMostCompared);
  const double share = 1.0 / compared_;
  for (Trial& way : trials_) {
    const double change_ms = static_cast<double>(took_ms) - way.waited_ms - way.mean_ms;
    way.mean_ms += share * change_ms;
    way.variance = (1 - share) * (way.variance + share * change_ms * change_ms);
  }
}

// With the pace that brought the first picture through. When it took long, either the way is long,
// or the picture has filled a queue: the next one asks, and the others wait for a while.
void WayMeter::Begin(const SentPicture& picture, int64_t now_ms) {
  const auto spread_ms = static_cast<double>(picture.left_ms - picture.start_ms);
  if (spread_ms <= 20) return;
  limit_ = std::max(Bits(picture.bytes) / spread_ms, kFirstLimit);
  // Where packets get lost, it takes its last parity.
  const auto elapsed_ms = static_cast<double>(now_ms - picture.start_ms);
  const double needed_bits = Bits(picture.needed_bytes);
  if (elapsed_ms - spread_ms * Bits(picture.bytes) / needed_bits <= kLongestFirstMs) return;
  doubt_ = {.limit = limit_, .took_ms = now_ms - picture.left_ms};
  limit_ = std::max(needed_bits / elapsed_ms, kFirstLimit);
}

// As late without a queue as the first one.
bool WayMeter::IsLong(const SentPicture& picture, int64_t took_ms) {
  if (doubt_.asked_ms == 0 || picture.start_ms < doubt_.asked_ms) return false;
  const Doubt doubt = std::exchange(doubt_, {});
  if (std::abs(took_ms - doubt.took_ms) > kAsLongMs) {
    was_full_ = true;  // from the first picture on
    calm_since_ms_ = last_report_ms_;
    return false;
  }
  limit_ = doubt.limit;
  drained_ms_ = 0;
  return true;
}

// Where he sees none and reports are late all the same, they wait on the way back: behind an
// upload, or behind the other side's pictures. Those that leave spread for long look like a queue
// to him, and when they leave faster, it seems to have gone.
void WayMeter::OnQueue(int64_t queue_ms, int64_t now_ms) {
  const int64_t free_ms = least_ms_ + queue_ms + (IsNarrow() ? spread_ms_ : 0);
  const int64_t latest_ms = std::exchange(latest_ms_, 0);
  const bool waits_back =
      last_took_ms_ - free_ms > kWaitsBackMs || latest_ms - free_ms > kWaitedBackMs;
  back_until_ms_ = queue_ms < kNoQueueMs && waits_back ? now_ms + kWaitsBackForMs : 0;
}

// The receiver sees this direction alone, and what comes out of a queue is the way's width. Jitter
// looks the same for a moment, and what comes as fast as it left had no queue.
void WayMeter::OnGrowingQueue(int32_t kbps, int64_t grown_ms, int64_t now_ms) {
  if (static_cast<double>(grown_ms) < kGrownMs + 2 * jitter_ms_) return;
  // Growing pictures that leave spread look the same, but take no longer.
  if (now_ms - last_report_ms_ < 150 && last_took_ms_ - least_ms_ < 15) return;
  if (kbps < kNarrowWay && lost_share_ > kMuchLoss) return;  // so little comes where much is lost
  if (count_ == 0 || kbps > (limit_ > 0 ? kShareOfWidth * limit_ : kNoLimit)) return;
  SetFull(kbps, static_cast<double>(pictures_[oldest_].start_ms + grown_ms), 0, now_ms);
}

// free_ms: when the pictures before the first one under way have passed.
void WayMeter::SetFull(double kbps, double free_ms, size_t first, int64_t now_ms) {
  kbps = std::max(kbps, kLeastLimit);  // a receiver may say anything
  const double limit = std::max(kShareOfWidth * kbps, kLeastLimit);
  limit_ = limit_ > 0 ? std::min(limit_, limit) : limit;  // a queue is no reason to send more
  was_full_ = true;
  full_kbps_ = static_cast<int32_t>(kbps);
  calm_since_ms_ = now_ms;
  for (size_t i = first; i < count_; ++i) {
    const SentPicture& picture = pictures_[(oldest_ + i) % kMostPictures];
    free_ms = std::max(free_ms, static_cast<double>(picture.start_ms)) + Bits(picture.bytes) / kbps;
  }
  drained_ms_ = std::min(static_cast<int64_t>(free_ms), now_ms + kLongestPauseMs);
}

// A narrow way takes a while for the shortest picture. Unless it was wide before, that is part of
// the least time that is known.
bool WayMeter::PassesAtOnce() const {
  constexpr double kShortPictureBits = 8 * 300;
  return IsNarrow() && wide_took_ms_ > 0 &&
         static_cast<double>(last_took_ms_ - wide_took_ms_) < kShortPictureBits / limit_ / 2;
}

void WayMeter::OnNotFull(double bits, double elapsed_ms, int64_t now_ms) {
  const double seconds = std::min(elapsed_ms, 500.0) / 1000;
  const bool waits_back = last_report_ms_ < back_until_ms_;
  const int64_t newest_late_ms = waits_back ? 0 : last_took_ms_ - least_ms_;
  late_ms_ += (static_cast<double>(newest_late_ms) - late_ms_) / 3;
  if (lost_before_ && static_cast<double>(newest_late_ms) > kLateAndLostMs + 4 * jitter_ms_) {
    // The queue is full, and what doesn't fit is lost. A longer way loses nothing, a way that only
    // loses isn't late.
    limit_ = std::max((IsNarrow() ? limit_ : kNarrowWay) / 2, kLeastLimit);
    was_full_ = true;
    calm_since_ms_ = now_ms;
    drained_ms_ = now_ms + std::min(newest_late_ms, kLongestPauseMs);
    return;
  }
  if (limit_ > 0 && (IsNarrow() || !was_full_) && !HasJitter() &&
      newest_late_ms > kLateOnNarrowMs && late_ms_ > kLateMs + 2 * std::sqrt(step_variance_)) {
    // No width explains this queue: the other side's pictures are in it, too.
    limit_ = std::max(limit_ * (1 - kFallOnNarrow * seconds), kLeastLimit);
    calm_since_ms_ = now_ms;
    // Beside the voice a queue that is nearly full hardly drains on a narrow way.
    if (IsNarrow() && static_cast<double>(newest_late_ms) > kLateAndLostMs + 2 * jitter_ms_) {
      drained_ms_ = now_ms + std::min(newest_late_ms - kLateOnNarrowMs, kLongestPauseMs);
    }
    return;
  }
  if (!HasJitter() && static_cast<double>(newest_late_ms) > kLateMs + 2 * jitter_ms_) return;
  if (!was_full_ || PassesAtOnce()) {
    limit_ *= 1 + kFirstRise * seconds;
  } else {
    const double calm_s = static_cast<double>(now_ms - calm_since_ms_) / 1000;
    const bool is_narrow = IsNarrow() && !waits_back;
    const Rise& rise = is_narrow ? kRiseOnNarrow : kRise;
    const double share = std::min(rise.slowest + rise.growth * calm_s, kFastestRise);
    // Small pictures don't show that a narrow way carries more.
    const double used = bits / std::max(limit_ * elapsed_ms, 1.0);
    const double shown = is_narrow && !HasJitter() ? std::clamp(5 * used - 2, 0.0, 1.0) : 1;
    limit_ *= 1 + shown * share * seconds;
  }
  if (limit_ > kNoLimit) limit_ = 0;
  was_full_ = was_full_ && limit_ > 0;
}

}  // namespace OrvanRTC
