#include "modules/vbfec/decisions/way_meter.h"

#include <cmath>
#include <cstdlib>
#include <utility>

namespace OrvanRTC {
namespace {

constexpr int64_t kLateMs = 60;         // more than what the receiver's decoder and threads do
constexpr int64_t kLateOnWideMs = 100;  // on average
constexpr int64_t kOverdueMs = 100;
constexpr int64_t kMostTookMs = 800;  // beyond the least
constexpr double kNoLimit = 1000;     // above it the way counts as free
constexpr double kNarrow = 150;
constexpr double kWide = 240;
constexpr double kFast = 320;
constexpr double kLeastLimit = 25;  // the voice has less
constexpr double kFirstLimit = 40;
constexpr int64_t kLongestFirstMs = 300;  // then it must have been a queue
constexpr double kShareOfWidth = 0.85;    // the rest drains the queue

// Rises by this share each second, and faster the longer the way is not full again.
constexpr double kSlowRise = 0.1;
constexpr double kRiseGrowth = 0.15;
constexpr double kFastestRise = 1;

// After so many in a row that didn't help, it was no queue.
constexpr int kMostCuts = 3;
constexpr double kJointPicture = 8000;  // bits; small ones come together on any way
constexpr double kJointRate = 1000;
constexpr double kLeastJointShare = 0.1;
constexpr int64_t kJumpMs = 180;
constexpr double kJumpTimeMs = 800;
constexpr int64_t kJitterLastsMs = 5000;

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

void WayMeter::DropOldest() {
  oldest_ = (oldest_ + 1) % kMostPictures;
  --count_;
}

void WayMeter::OnSent(const SentPicture& picture) {
  if (count_ > 0 && picture.number <= pictures_[oldest_].number) count_ = 0;  // begins anew
  if (count_ == kMostPictures) DropOldest();
  if (IsOverdue(picture.start_ms)) {
    calm_since_ms_ = picture.start_ms;
    has_jitter_ = false;  // that would have been among the usual
    joint_share_ = 0;
    jitter_until_ms_ = 0;
    if (!limit_before_overdue_) limit_before_overdue_ = limit_;
    const double now = limit_ == 0 ? 2 * 2 * kNarrow : limit_;
    limit_ = std::max(now / 2, std::min(now, kNarrow));
  }
  pictures_[(oldest_ + count_) % kMostPictures] = picture;
  ++count_;
}

bool WayMeter::IsOverdue(int64_t now_ms) const {
  // Single pictures and reports get lost on any way.
  const size_t usually_lost = lost_share_ > 0.03 ? 1 : 0;
  const size_t fewest = limit_ > 0 && limit_ < kNarrow ? 2 : 4 + usually_lost;
  if (count_ == 0 || took_.IsEmpty()) return false;
  if (count_ < fewest && pictures_[oldest_].bytes < kLongPicture) return false;
  const int64_t usual_ms = std::min(took_.Most(), took_.Least() + kMostTookMs);
  // A long picture may have filled the queue.
  const int64_t margin_ms = pictures_[oldest_].bytes < kLongPicture ? kOverdueMs : 3 * kOverdueMs;
  return now_ms - pictures_[oldest_].left_ms - usual_ms > margin_ms;
}

WayState WayMeter::State(int64_t now_ms) const {
  return {static_cast<int32_t>(limit_), IsOverdue(now_ms), drained_ms_, width_.Kbps()};
}

// newest: of those that a report tells of. The others may only be there because the report before
// was lost.
void WayMeter::OnArrived(const SentPicture& picture, bool newest, int64_t now_ms) {
  const bool first = took_.IsEmpty();
  const int64_t took_ms = now_ms - picture.left_ms;
  if (newest || first) {
    took_.Add(took_ms, now_ms);
    const auto took = static_cast<double>(took_ms);
    smooth_took_ = first ? took : smooth_took_ + (took - smooth_took_) / 4;
    smooth_range_.Add(static_cast<int64_t>(smooth_took_), now_ms);
  }
  const int64_t queued_ms = took_ms - took_.Least();
  if (newest || first) {
    width_.OnPassed(8.0 * static_cast<double>(picture.needed_bytes),
                    static_cast<double>(picture.left_ms - picture.start_ms + queued_ms));
  }
  // A full way is at work from one picture's end to the next one's.
  const int64_t began_ms = std::max(last_report_ms_, picture.start_ms + took_.Least());
  const auto elapsed_ms = static_cast<double>(now_ms - std::exchange(last_report_ms_, now_ms));
  const double bits = 8.0 * static_cast<double>(picture.bytes);
  const auto ms = static_cast<double>(std::max<int64_t>(now_ms - began_ms, 1));

  const bool joint = was_late_ && !limit_before_overdue_ && (limit_ == 0 || limit_ >= 100) &&
                     bits > kJointPicture && bits / ms > kJointRate;
  joint_share_ += ((joint ? 1 : 0) - joint_share_) / 16;
  if (newest && !first) FollowJumps(queued_ms, elapsed_ms, now_ms);
  has_jitter_ = joint_share_ > kLeastJointShare || now_ms < jitter_until_ms_;
  was_late_ = queued_ms > kLateMs;
  if (first) {
    // It begins with the pace that brought the first picture through.
    const auto spread_ms = static_cast<double>(picture.left_ms - picture.start_ms);
    limit_ = spread_ms > 20 ? std::max(bits / spread_ms, kFirstLimit) : 0;
    calm_since_ms_ = now_ms - 10000;
    if (limit_ > 0 && took_ms > kLongestFirstMs) {
      limit_ = std::max(bits / static_cast<double>(now_ms - picture.start_ms), kFirstLimit);
      calm_since_ms_ = now_ms;
      drained_ms_ = now_ms + std::min<int64_t>(took_ms - 100, 400);
    }
  } else if (newest) {
    const int64_t jitter_ms = has_jitter_ ? took_.Most() - took_.Least() : 0;
    // On a narrow way each picture counts; on others jitter is more likely than a queue.
    const bool is_wide = limit_ == 0 || limit_ > kWide;
    const int64_t late_ms =
        is_wide ? static_cast<int64_t>(smooth_took_) - smooth_range_.Least() : queued_ms;
    if (late_ms <= (is_wide ? kLateOnWideMs : kLateMs) + jitter_ms) {
      OnInTime(was_late_ || bits / ms < 0.8 * limit_, elapsed_ms, now_ms);
    } else {
      OnLate(bits, ms, queued_ms, now_ms);
    }
  }
}

// No queue grows that much from one picture to the next, again and again.
void WayMeter::FollowJumps(int64_t queued_ms, double elapsed_ms, int64_t now_ms) {
  const int64_t grown_ms = queued_ms - std::exchange(last_queued_ms_, queued_ms);
  const bool is_limited = limit_ > 0 && limit_ < kNarrow;
  if (!is_limited || limit_before_overdue_ || grown_ms <= kJumpMs || elapsed_ms >= kJumpTimeMs) {
    return;
  }
  if (now_ms - std::exchange(jumped_ms_, now_ms) < kJitterLastsMs) {
    jitter_until_ms_ = now_ms + kJitterLastsMs;
  }
}

void WayMeter::OnInTime(bool shows_limit, double elapsed_ms, int64_t now_ms) {
  // Then only reports had been lost.
  if (limit_before_overdue_ && !shows_limit) limit_ = *limit_before_overdue_;
  limit_before_overdue_.reset();
  late_ = {};
  const double calm_s = static_cast<double>(now_ms - calm_since_ms_) / 1000;
  const double rise = std::min(kSlowRise + kRiseGrowth * calm_s, kFastestRise);
  limit_ *= 1 + rise * std::min(elapsed_ms, 500.0) / 1000;
  if (limit_ > kNoLimit) limit_ = 0;
  was_full_ = was_full_ && limit_ > 0;
}

void WayMeter::OnLate(double bits, double ms, int64_t queued_ms, int64_t now_ms) {
  limit_before_overdue_.reset();
  calm_since_ms_ = now_ms;
  if (late_.cut_ms > 0 || (limit_ > 0 && limit_ < kFast)) {
    drained_ms_ = now_ms + std::min<int64_t>(queued_ms, 400);
  }
  // The first one tells nothing of the width: who knows since when the way has been full?
  if (late_.reports > 0) {
    late_.all_ms += ms;
    if (late_.reports > 1) {
      late_.width = std::max(late_.width, (bits + late_.bits) / (ms + late_.ms));
    }
    late_.bits = bits;
    late_.ms = ms;
  }
  ++late_.reports;
  if (late_.reports > 4 || (late_.reports > 2 && late_.all_ms > 300)) Judge(queued_ms, now_ms);
}

void WayMeter::Judge(int64_t queued_ms, int64_t now_ms) {
  const double share = kShareOfWidth * late_.width;
  const int64_t since_cut_ms = now_ms - late_.cut_ms;
  const int64_t change_ms = queued_ms - late_.cut_queue_ms;
  if (limit_ > 0 && share > limit_) {
    // Pictures that catch up with those before them: so narrow it isn't.
    limit_ = std::min(share, 2 * limit_);
    if (limit_ > kNoLimit) limit_ = 0;
  } else if (late_.cut_ms > 0 && since_cut_ms > 400 && late_.width > 0.95 * limit_ &&
             std::abs(change_ms) < since_cut_ms / 20) {
    // Less is sent, and reports are as late as before: the way has become longer.
    const int64_t took_ms = took_.Least() + queued_ms;
    took_ = {};
    took_.Add(took_ms, now_ms);
    limit_ = late_.limit_before;
    late_ = {};
    drained_ms_ = now_ms;
    return;
  } else if (late_.cut_ms == 0 || change_ms > 20 || late_.width < 0.95 * limit_) {
    if (late_.cut_ms == 0) late_.limit_before = limit_;
    const bool helped = late_.cut_ms > 0 && change_ms < -20;
    if (!helped) ++late_.cuts;
    if (late_.cuts > kMostCuts) {
      // Should it be a narrow way all the same, little is lost.
      jitter_until_ms_ = now_ms + kJitterLastsMs;
      limit_ = late_.limit_before == 0 ? 2 * limit_ : std::min(2 * limit_, late_.limit_before);
    } else if (limit_ == 0 || share < limit_) {
      limit_ = std::max(share, kLeastLimit);
      was_full_ = true;
    }
    late_.cut_ms = now_ms;
    late_.cut_queue_ms = queued_ms;
  }
  late_.reports = 1;
  late_.all_ms = late_.bits = late_.ms = late_.width = 0;
}

}  // namespace OrvanRTC
