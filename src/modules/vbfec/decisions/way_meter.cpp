#include "modules/vbfec/decisions/way_meter.h"

#include <cmath>
#include <span>
#include <utility>

namespace OrvanRTC {
namespace {

constexpr int64_t kOverdueMs = 100;
constexpr int64_t kMostTookMs = 800;  // beyond the least
constexpr double kNoLimit = 1000;     // above it the way counts as free
constexpr double kNarrow = 150;
constexpr double kLeastLimit = 25;  // the voice has less
constexpr double kFirstLimit = 40;
constexpr int64_t kLongestFirstMs = 300;  // then it must have been a queue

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
constexpr double kShareOfWidth = 0.9;
constexpr double kShareWhileLost = 0.8;  // of the limit before
constexpr double kUsualLoss = 0.05;      // of the pictures
constexpr int64_t kLateOnNarrowMs = 100;
constexpr double kFallOnNarrow = 0.4;  // each second
constexpr double kJitterMs = 80;       // from one report to the next

// Rises by this share each second, and faster the longer the way is not full again.
struct Rise {
  double slowest;
  double growth;
};
constexpr Rise kRise = {0.1, 0.15};
constexpr Rise kRiseOnNarrow = {0.05, 0.05};
constexpr double kFastestRise = 1;

double Bits(size_t bytes) { return 8 * static_cast<double>(bytes); }

}  // namespace

void WayMeter::Range::Add(int64_t value, int64_t now_ms) {
  constexpr int64_t kPartMs = 5000;
  if (since_ms_ < 0) since_ms_ = now_ms;
  if (now_ms - since_ms_ > kPartMs) {
    before_ = std::exchange(now_, {});
    since_ms_ = now_ms;
  }
  now_.least = std::min(now_.least, value);
  now_.most = std::max(now_.most, value);
}

WayMeter::WayMeter() {
  double kbps = kLeastLimit;
  for (size_t i = 1; i < trials_.size(); ++i, kbps *= kWidthStep) trials_[i].kbps = kbps;
}

bool WayMeter::IsNarrow() const { return limit_ > 0 && limit_ < kNarrow; }
bool WayMeter::HasJitter() const { return step_variance_ > kJitterMs * kJitterMs; }

void WayMeter::DropOldest() {
  oldest_ = (oldest_ + 1) % kMostPictures;
  --count_;
}

void WayMeter::OnSent(const SentPicture& picture) {
  if (count_ > 0 && picture.number <= pictures_[oldest_].number) count_ = 0;  // begins anew
  if (count_ == kMostPictures) DropOldest();
  if (IsOverdue(picture.start_ms)) {
    if (!IsNarrow()) only_silent_ = true;
    calm_since_ms_ = picture.start_ms;
    if (!limit_before_overdue_) {
      limit_before_overdue_ = limit_;
      lost_since_overdue_ = false;
      compared_ = 0;  // the way has changed
    }
    const double now = limit_ == 0 ? 2 * 2 * kNarrow : limit_;
    limit_ = std::max(now / 2, std::min(now, kFirstLimit));
  }
  pictures_[(oldest_ + count_) % kMostPictures] = picture;
  ++count_;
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
  return {static_cast<int32_t>(limit_), IsOverdue(now_ms), drained_ms_, width_kbps};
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

// newest: of those that a report tells of. The others may only be there because the report before
// was lost.
void WayMeter::OnArrived(const SentPicture& picture, bool newest, int64_t now_ms) {
  const bool first = took_.IsEmpty();
  if (!newest && !first) return;
  const int64_t took_ms = now_ms - picture.left_ms;
  took_.Add(took_ms, now_ms);
  width_.OnPassed(Bits(picture.needed_bytes),
                  static_cast<double>(now_ms - picture.start_ms - took_.Least()));
  if (!first) {
    const auto step_ms = static_cast<double>(took_ms - last_took_ms_);
    step_variance_ += (step_ms * step_ms / 2 - step_variance_) / kMostCompared;
  }
  last_took_ms_ = took_ms;
  compared_ = std::min(compared_ + 1, kMostCompared);
  const double share = 1.0 / compared_;
  for (Trial& way : trials_) {
    const double change_ms = static_cast<double>(took_ms) - way.waited_ms - way.mean_ms;
    way.mean_ms += share * change_ms;
    way.variance = (1 - share) * (way.variance + share * change_ms * change_ms);
  }
  const auto elapsed_ms = static_cast<double>(now_ms - std::exchange(last_report_ms_, now_ms));
  if (first) {
    Begin(picture, now_ms);
    return;
  }
  const Trial& best = *std::ranges::min_element(trials_, {}, &Trial::variance);
  const double variance = trials_[0].variance;
  is_full_ = compared_ >= kFewestCompared && variance > kLeastQueueMs * kLeastQueueMs &&
             best.waited_ms > kLeastQueueMs && &best != &trials_.back() &&
             best.variance < (IsNarrow() ? kUnexplainedOnNarrow : kUnexplained) * variance;
  if (is_full_) {
    OnFull(best, now_ms);
  } else {
    OnNotFull(Bits(picture.bytes), elapsed_ms, now_ms);
  }
}

// With the pace that brought the first picture through.
void WayMeter::Begin(const SentPicture& picture, int64_t now_ms) {
  const auto spread_ms = static_cast<double>(picture.left_ms - picture.start_ms);
  limit_ = spread_ms > 20 ? std::max(Bits(picture.bytes) / spread_ms, kFirstLimit) : 0;
  calm_since_ms_ = now_ms - 10000;
  const int64_t took_ms = now_ms - picture.left_ms;
  if (limit_ > 0 && took_ms > kLongestFirstMs) {
    const auto all_ms = static_cast<double>(now_ms - picture.start_ms);
    limit_ = std::max(Bits(picture.bytes) / all_ms, kFirstLimit);
    calm_since_ms_ = now_ms;
    drained_ms_ = now_ms + std::min<int64_t>(took_ms - 100, 400);
  }
}

void WayMeter::OnFull(const Trial& way, int64_t now_ms) {
  limit_before_overdue_.reset();
  calm_since_ms_ = now_ms;
  only_silent_ = false;
  full_kbps_ = static_cast<int32_t>(way.kbps);
  limit_ = std::max(kShareOfWidth * way.kbps, kLeastLimit);
  was_full_ = true;
  double free_ms = way.free_ms;
  for (size_t i = 1; i < count_; ++i) {
    const SentPicture& picture = pictures_[(oldest_ + i) % kMostPictures];
    free_ms =
        std::max(free_ms, static_cast<double>(picture.start_ms)) + Bits(picture.bytes) / way.kbps;
  }
  drained_ms_ = std::min(static_cast<int64_t>(free_ms), now_ms + 400);
}

void WayMeter::OnNotFull(double bits, double elapsed_ms, int64_t now_ms) {
  const Trial& free = trials_[0];
  const double late_ms = free.mean_ms - static_cast<double>(took_.Least());
  if (limit_ > 0 && lost_since_overdue_ && late_ms > 60 + 3 * std::sqrt(free.variance)) {
    // All are late by as much: the queue is always full, and what doesn't fit is lost.
    limit_ = std::max(kShareWhileLost * limit_, kLeastLimit);
    calm_since_ms_ = now_ms;
  } else if (IsNarrow() && !HasJitter() && last_took_ms_ - took_.Least() > kLateOnNarrowMs &&
             late_ms > 60 + 2 * std::sqrt(step_variance_)) {
    // No width explains this queue: the other side's pictures are in it, too.
    only_silent_ = false;
    limit_ *= 1 - kFallOnNarrow * std::min(elapsed_ms, 500.0) / 1000;
    limit_ = std::max(limit_, kLeastLimit);
    calm_since_ms_ = now_ms;
  } else {
    // Then only reports had been lost, or pictures as before.
    const bool usually_loses = lost_share_ > kUsualLoss;
    if (limit_before_overdue_ && (usually_loses || !lost_since_overdue_)) {
      limit_ = *limit_before_overdue_;
    }
    const double calm_s = static_cast<double>(now_ms - calm_since_ms_) / 1000;
    const Rise& rise = IsNarrow() ? kRiseOnNarrow : kRise;
    const double share = std::min(rise.slowest + rise.growth * calm_s, kFastestRise);
    // Small pictures don't show that a narrow way carries more.
    const double used = bits / std::max(limit_ * elapsed_ms, 1.0);
    const double shown = IsNarrow() && !HasJitter() ? std::clamp(5 * used - 2, 0.0, 1.0) : 1;
    limit_ *= 1 + shown * share * std::min(elapsed_ms, 500.0) / 1000;
    if (limit_ > kNoLimit) limit_ = 0;
    was_full_ = was_full_ && limit_ > 0;
  }
  limit_before_overdue_.reset();
}

}  // namespace OrvanRTC
