#include "modules/vbfec/decisions/way_meter.h"

#include <cmath>
#include <utility>

namespace OrvanRTC {
namespace {

constexpr int64_t kLongestPauseMs = 400;
constexpr int64_t kLeadMs = 20;  // by which a picture may leave before the end of a pause

// The first picture.
constexpr double kQuietPace = 100;
constexpr int64_t kLongestFirstMs = 230;  // a longer one may have waited in a queue

// How late a report is.
constexpr int64_t kOverdueMs = 100;  // and hasn't come
constexpr double kLeastQueueMs = 20;
constexpr double kShareOfPassed = 0.7;  // reports may bunch
constexpr double kBesideVoice = 40;     // kbit/s; below it the voice alone may keep a queue
constexpr double kLateMs = 60;          // then the way isn't free
constexpr double kSurelyLateMs = 100;
constexpr double kLateAndLostMs = 200;
constexpr int64_t kFirstLatePauseMs = 250;
constexpr int64_t kLaterPauseMs = 150;
constexpr double kLaterMs = 30;          // than the report before: a queue that grows
constexpr int64_t kStandstillMs = 1000;  // longer than usual: no queue grows so much at once
constexpr double kComparableMs = 2000;   // since the report before

// What a receiver sees.
constexpr double kGrownMs = 21;  // at least
constexpr int64_t kNoQueueMs = 15;
constexpr int64_t kWaitsBackMs = 40;    // what he doesn't see of the newest report's delay
constexpr int64_t kWaitedBackMs = 120;  // and of the latest one's: he tells of such a queue at once
constexpr int64_t kWaitsBackForMs = 1200;  // he tells more each second
constexpr double kFreeKbps = 1000;
constexpr double kShareOfLimit = 0.9;
constexpr double kSomeJitterMs = 40;
constexpr double kMuchLoss = 0.1;  // of the pictures, or of the packets
constexpr double kMostLost = 0.5;  // of the packets
constexpr double kLongQueueMs = 150;

// Less leaves for a second.
constexpr double kTriedLoss = 0.3;  // of the packets
constexpr int64_t kTriedAfterMs = 1500;
constexpr int64_t kTrialMs = 900;  // a report comes each second

}  // namespace

void WayMeter::Jitter::Add(int64_t took_ms, bool after_loss) {
  constexpr int64_t kLongestStepMs = 200;  // a single one is no jitter
  const int64_t sooner_ms = std::exchange(last_took_ms_, took_ms) - took_ms;
  const auto step_ms = static_cast<double>(std::clamp(sooner_ms, -kLongestStepMs, kLongestStepMs));
  variance_ += (step_ms * step_ms / 2 - variance_) / 12;
  // A queue makes reports later and later; only jitter, and what follows lost pictures, ends at
  // once.
  if (!after_loss) mean_ms_ += (std::max(step_ms, 0.0) - mean_ms_) / std::min(++steps_, 16);
}
double WayMeter::Jitter::DeviationMs() const { return std::sqrt(variance_); }
bool WayMeter::Jitter::IsLarge() const { return DeviationMs() > 65; }

void WayMeter::DropOldest() {
  oldest_ = (oldest_ + 1) % kMostPictures;
  --count_;
}

void WayMeter::OnSent(const SentPicture& picture) {
  if (count_ > 0 && picture.number <= pictures_[oldest_].number) count_ = 0;  // begins anew
  if (count_ == kMostPictures) DropOldest();
  pictures_[(oldest_ + count_) % kMostPictures] = picture;
  ++count_;
  loss_trial_.sent_bits += picture.Bits();
}

int64_t WayMeter::LateMs(int64_t now_ms) const {
  return WaitsBack(now_ms) ? 0 : last_took_ms_ - length_.LeastMs();
}

bool WayMeter::IsOverdue(int64_t now_ms) const {
  if (count_ == 0 || !length_.IsKnown()) return false;
  const SentPicture& oldest = pictures_[oldest_];
  // Single pictures and reports get lost on any way.
  const size_t fewest = limit_.IsNarrow() ? 2 : 4;
  if (count_ < fewest && !oldest.IsLong()) return false;
  // A long picture may have filled the queue.
  const int64_t margin_ms = oldest.IsLong() ? 3 * kOverdueMs : kOverdueMs;
  return now_ms - oldest.left_ms - length_.UsualMs() > margin_ms;
}

WayState WayMeter::State(int64_t now_ms) const {
  const auto full_kbps = static_cast<int32_t>(limit_.FullKbps());
  // Pictures that leave slower than that don't show it.
  int32_t width_kbps = full_kbps;
  if (!limit_.WasFull()) {
    width_kbps = std::max(full_kbps, width_.Kbps());
  } else if (limit_.MayBeWider(now_ms)) {
    width_kbps = std::max(full_kbps, static_cast<int32_t>(limit_.Kbps()));
  }
  double kbps = limit_.Kbps();
  if (loss_trial_.kbps > 0 && (kbps == 0 || kbps > loss_trial_.kbps)) kbps = loss_trial_.kbps;
  return {static_cast<int32_t>(kbps), IsOverdue(now_ms), std::max(drained_ms_, held_ms_),
          width_kbps, first_kbps_};
}

void WayMeter::OnArrived(const SentPicture& picture, int64_t now_ms) {
  const int64_t took_ms = now_ms - picture.left_ms;
  if (took_ms < 0) return;  // the small stream's picture of this number
  const bool is_first = !length_.IsKnown();
  if (!is_first && took_ms > length_.UsualMs() + kStandstillMs) still_ms_ = now_ms;
  const WayLength::Finding finding = Measure(picture, took_ms, now_ms);
  latest_ms_ = std::max(latest_ms_, took_ms);
  // Against the report before.
  const int64_t later_ms = took_ms - std::exchange(last_took_ms_, took_ms);
  const auto elapsed_ms = static_cast<double>(now_ms - std::exchange(last_report_ms_, now_ms));
  if (is_first) {
    Begin(picture, now_ms);
    jitter_.Begin(last_took_ms_);
    return;
  }
  UpdateAverages(picture, elapsed_ms);

  const bool after_pause = finding == WayLength::Finding::kPauseShowsLonger;
  if (after_pause || finding == WayLength::Finding::kIsLonger) {
    first_in_doubt_ = {};  // it has found no queue
    limit_.Resume(after_pause);
    return;
  }
  if (finding == WayLength::Finding::kIsQueue) OnOldQueue(picture, now_ms);
  HoldWhileLater(later_ms, now_ms);
  Judge(picture, elapsed_ms, now_ms);
  if (!limit_.IsNarrow()) wide_took_ms_ = length_.LeastMs();
  AskForLength(finding, now_ms);
}

// How long the way is and how wide, and which width would explain the reports.
WayLength::Finding WayMeter::Measure(const SentPicture& picture, int64_t took_ms, int64_t now_ms) {
  const WayLength::Finding finding =
      length_.OnReport({.start_ms = picture.start_ms,
                        .took_ms = took_ms,
                        .jitter_ms = jitter_.Ms(),
                        .may_have_waited = picture.start_ms < drained_ms_ - kLeadMs,
                        .may_fill_way = limit_.IsNarrow() && !limit_.HasHalved()},
                       now_ms);
  trials_.OnReport(took_ms);
  const int64_t came_ms = WaitsBack(now_ms) ? picture.left_ms : now_ms - length_.LeastMs();
  width_.OnPassed(picture, static_cast<double>(came_ms - picture.start_ms));
  return finding;
}

void WayMeter::UpdateAverages(const SentPicture& picture, double elapsed_ms) {
  // What a standstill has held up comes at once, and little comes out of a full queue. If that
  // passed for jitter, a narrow way would stay full.
  const bool is_comparable = picture.left_ms >= still_ms_ && elapsed_ms < kComparableMs;
  if (is_comparable || !limit_.IsNarrow()) jitter_.Add(last_took_ms_, lost_before_);
  passed_ms_ += (elapsed_ms - passed_ms_) / 4;
  passed_bits_ += (picture.Bits() - passed_bits_) / 4;
}

// The way is full where its width explains how late the reports are.
void WayMeter::Judge(const SentPicture& picture, double elapsed_ms, int64_t now_ms) {
  const std::optional<WidthTrials::Width> width = trials_.Explanation();
  // Chance may make a narrow way explain some jitter, but not what has just come through.
  is_full_ = width && static_cast<double>(LateMs(now_ms)) > kLeastQueueMs &&
             width->kbps * passed_ms_ > kShareOfPassed * passed_bits_;
  if (is_full_) {
    SetFull(width->kbps, width->free_ms, 1, now_ms);
  } else {
    OnNoWidth(picture, elapsed_ms, now_ms);
  }
}

// What had seemed to be the way's length was a queue.
void WayMeter::OnOldQueue(const SentPicture& picture, int64_t now_ms) {
  double kbps = passed_bits_ / std::max(passed_ms_, 1.0);
  const FirstPicture first = std::exchange(first_in_doubt_, {});
  // Where reports are very late, this one may answer a later question.
  if (const int64_t waited_ms = first.elapsed_ms - last_took_ms_; waited_ms > 0) {
    // The second one took some of that time, and the voice beside them about as much.
    const double bits = std::max(first.bits - 2 * picture.NeededBits(), 0.0);
    kbps = bits / static_cast<double>(waited_ms);
    limit_.Begin(kbps);  // until now there was only a guess
  }
  SetFull(kbps, static_cast<double>(now_ms), 1, now_ms);
}

// Whether the way has become full, longer or stood still, the next reports show. Only a queue makes
// them come later and later.
void WayMeter::HoldWhileLater(int64_t later_ms, int64_t now_ms) {
  const auto late_ms = static_cast<double>(last_took_ms_ - length_.LeastMs());
  const bool was_late = std::exchange(is_late_, late_ms > kSurelyLateMs + 4 * jitter_.Ms());
  const bool grows = static_cast<double>(later_ms) > kLaterMs + jitter_.Ms();
  const bool holds = is_late_ && (!was_late || grows) && !WaitsBack(now_ms) && !limit_.IsNarrow() &&
                     !jitter_.IsLarge();
  held_ms_ = holds ? now_ms + (was_late ? kLaterPauseMs : kFirstLatePauseMs) : 0;
}

// A pause is to show whether reports are late for the way's length.
void WayMeter::AskForLength(WayLength::Finding finding, int64_t now_ms) {
  if (finding == WayLength::Finding::kMayBeLonger) {
    // Beside the voice a queue goes half as fast as it would alone.
    drained_ms_ = now_ms + std::min(2 * (last_took_ms_ - length_.LeastMs()), kLongestPauseMs);
    length_.Ask(last_took_ms_, drained_ms_ - kLeadMs);
  }
  if (length_.SeemsLonger()) {
    drained_ms_ = now_ms + kLongestPauseMs;
    length_.AskAfterPause(drained_ms_ - kLeadMs);
    limit_.ForgetFall();
  }
  if (!limit_.HasHalved() || limit_.Kbps() < kBesideVoice) {
    length_.LeavesEnough();
  } else if (const auto longer_ms = length_.StaysLonger(last_took_ms_, now_ms)) {
    drained_ms_ = now_ms + kLongestPauseMs;
    length_.Ask(*longer_ms, drained_ms_ - kLeadMs);
  }
}

// With the pace that brought the first picture through. When it took long, either the way is long,
// or the picture has filled a queue: the next one tells.
void WayMeter::Begin(const SentPicture& picture, int64_t now_ms) {
  const auto spread_ms = static_cast<double>(picture.left_ms - picture.start_ms);
  if (spread_ms <= 10) return;
  double pace = picture.Bits() / spread_ms;
  if (spread_ms <= 20) {
    if (pace > kFreeKbps) return;  // it left without a limit
    // Of a quiet scene. The next ones are larger, and could fill a narrow way for a second.
    pace = kQuietPace;
  }
  // Where packets get lost, it takes its last parity.
  const auto elapsed_ms = static_cast<double>(now_ms - picture.start_ms);
  const double parity_ms = spread_ms * picture.Bits() / picture.NeededBits();
  const double after_parity_ms = elapsed_ms - parity_ms;
  if (after_parity_ms > kLongestFirstMs) {
    first_in_doubt_ = {picture.NeededBits(), now_ms - picture.start_ms};
    limit_.BeginInDoubt(picture.NeededBits() / elapsed_ms, pace);
    length_.Ask(now_ms - picture.left_ms, now_ms);
    return;
  }
  // Where others got lost before it, the queue was probably full all that time: more doesn't come
  // through, and the way is shorter.
  if (lost_share_ > 0 && now_ms - picture.left_ms > kLongestFirstMs) {
    pace = picture.NeededBits() / elapsed_ms;
    if (after_parity_ms > 0) {
      last_took_ms_ = static_cast<int64_t>(after_parity_ms);
      length_.Shorten(last_took_ms_);
    }
  }
  limit_.Begin(pace);
}

// With their parity pictures may come all the same. A longer way loses nothing, a way that only
// loses isn't late, and jitter makes reports late now and then. They scatter, too, when a way has
// just become full, but then they are late for certain, and when most of what leaves gets lost.
void WayMeter::OnLoss(double share, int32_t kbps, int64_t now_ms) {
  if (!length_.IsKnown()) first_kbps_ = kbps;
  length_.OnLoss(share);
  const bool is_late = std::min(late_ms_, static_cast<double>(LateMs(now_ms))) > kLateMs;
  const bool may_be_jitter =
      jitter_.IsLarge() || (jitter_.DeviationMs() >= kSomeJitterMs && !is_late_);
  const double least_loss = may_be_jitter ? kMostLost : kMuchLoss;
  if (share > least_loss && is_late) {
    limit_.OnFull(kbps, now_ms);
    loss_trial_ = {};
  } else {
    TryLess(share, kbps, now_ms);
  }
}

// A way that has become so narrow that its queue is always full loses much, and as that queue never
// changes nothing seems late. Chance looks the same until less leaves. It is asked once, and not
// where what comes late passes for lost.
void WayMeter::TryLess(double lost, int32_t kbps, int64_t now_ms) {
  if (const LossTrial& trial = loss_trial_; trial.kbps > 0) {
    if (now_ms - trial.from_ms < kTrialMs) return;
    // In a group others set the rate, and after a page's first picture hardly anything leaves.
    const double sent_kbps = trial.sent_bits / static_cast<double>(now_ms - trial.from_ms);
    const bool was_less = sent_kbps > trial.kbps / 2 && sent_kbps < trial.kbps * 1.2;
    if (was_less && lost < trial.lost / 2) limit_.OnFull(trial.kbps / kShareOfLimit, now_ms);
    loss_trial_ = {};
  } else if (lost < kTriedLoss) {
    if (lost < kMuchLoss) may_try_ = true;
    lossy_since_ms_ = 0;
  } else if (lossy_since_ms_ == 0) {
    lossy_since_ms_ = now_ms;  // a single report may tell of a moment when nothing came
  } else if (may_try_ && now_ms - lossy_since_ms_ > kTriedAfterMs && kbps > kBesideVoice &&
             !jitter_.IsLarge()) {
    loss_trial_ = {kShareOfLimit * kbps, lost, now_ms};
    may_try_ = false;
  }
}

// Where he sees none and reports are late all the same, they wait on the way back: behind an
// upload, or behind the other side's pictures.
void WayMeter::OnQueue(int64_t queue_ms, int64_t now_ms) {
  const int64_t free_ms = length_.LeastMs() + queue_ms;
  const int64_t latest_ms = std::exchange(latest_ms_, 0);
  const bool waits_back =
      last_took_ms_ - free_ms > kWaitsBackMs || latest_ms - free_ms > kWaitedBackMs;
  back_until_ms_ = queue_ms < kNoQueueMs && waits_back ? now_ms + kWaitsBackForMs : 0;
}

// The receiver sees this direction alone, and what comes out of a queue is the way's width. Jitter
// looks the same for a moment.
void WayMeter::OnGrowingQueue(int32_t kbps, int64_t grown_ms, int64_t now_ms) {
  if (static_cast<double>(grown_ms) < kGrownMs + 2 * jitter_.Ms()) return;
  // So little comes where much is lost, too; but there is no long queue.
  const bool is_long = static_cast<double>(grown_ms) > kLongQueueMs + 4 * jitter_.Ms();
  if (kbps < kNarrowWay && lost_share_ > kMuchLoss && !is_long) return;
  // Of a page that stands still hardly anything leaves, which fills no way that was wide.
  if (!limit_.IsNarrow() && KbpsUnderWay(now_ms) < kBesideVoice) return;
  if (IsOwnPace(kbps, now_ms)) return;
  const double limit = limit_.Kbps();
  if (count_ == 0 || kbps > (limit > 0 ? kShareOfLimit * limit : kFreeKbps)) return;
  SetFull(kbps, static_cast<double>(pictures_[oldest_].start_ms + grown_ms), 0, now_ms);
}

// A large page that leaves slowly comes later and later, too.
bool WayMeter::IsOwnPace(int32_t kbps, int64_t now_ms) const {
  constexpr double kShareWithoutHeaders = 0.94;
  if (count_ == 0) return false;
  const SentPicture& newest = pictures_[(oldest_ + count_ - 1) % kMostPictures];
  const auto leaving_ms = static_cast<double>(newest.left_ms - newest.start_ms);
  return newest.IsLong() && now_ms < newest.left_ms + length_.UsualMs() &&
         kbps * leaving_ms > kShareWithoutHeaders * newest.NeededBits();
}

double WayMeter::KbpsUnderWay(int64_t now_ms) const {
  double bits = 0;
  for (size_t i = 0; i < count_; ++i) bits += pictures_[(oldest_ + i) % kMostPictures].Bits();
  const int64_t passed_ms = count_ == 0 ? 0 : now_ms - pictures_[oldest_].start_ms;
  return bits / static_cast<double>(std::max<int64_t>(passed_ms, 1));
}

// At free_ms the first `passed` of the pictures under way have come through; the others follow.
void WayMeter::SetFull(double kbps, double free_ms, size_t passed, int64_t now_ms) {
  limit_.OnFull(kbps, now_ms);
  for (size_t i = passed; i < count_; ++i) {
    const SentPicture& picture = pictures_[(oldest_ + i) % kMostPictures];
    free_ms = std::max(free_ms, static_cast<double>(picture.start_ms)) +
              picture.Bits() / limit_.FullKbps();
  }
  drained_ms_ = std::min(static_cast<int64_t>(free_ms), now_ms + kLongestPauseMs);
}

// A narrow way takes a while for the shortest picture. Unless it was wide before, that is part of
// the least time that is known.
bool WayMeter::PassesAtOnce() const {
  constexpr double kShortPictureBits = 8 * 300;
  return limit_.IsNarrow() && wide_took_ms_ > 0 &&
         static_cast<double>(last_took_ms_ - wide_took_ms_) < kShortPictureBits / limit_.Kbps() / 2;
}

// The report may be late all the same.
void WayMeter::OnNoWidth(const SentPicture& picture, double elapsed_ms, int64_t now_ms) {
  // A large page leaves for seconds, and shows for as long what the way carries.
  const double seconds = std::min(elapsed_ms, picture.IsLong() ? 2000.0 : 500.0) / 1000;
  const int64_t late_ms = LateMs(now_ms);
  const auto newest_ms = static_cast<double>(late_ms);
  late_ms_ += (newest_ms - late_ms_) / 3;
  // A longer way loses nothing, a way that only loses isn't late.
  if (lost_before_ && newest_ms > kLateAndLostMs + 4 * jitter_.Ms()) {
    limit_.OnOverflow(now_ms);
    drained_ms_ = now_ms + std::min(late_ms, kLongestPauseMs);
    return;
  }
  const bool may_fall = limit_.Kbps() > 0 && (limit_.IsNarrow() || !limit_.WasFull());
  if (may_fall && !jitter_.IsLarge() && newest_ms > kSurelyLateMs &&
      late_ms_ > kLateMs + 2 * jitter_.DeviationMs()) {
    limit_.OnOtherQueue(seconds, now_ms);
    // Beside the voice a queue that is nearly full hardly drains on a narrow way.
    if (limit_.IsNarrow() && newest_ms > kLateAndLostMs + 2 * jitter_.Ms()) {
      const auto least_ms = static_cast<int64_t>(kSurelyLateMs);
      drained_ms_ = now_ms + std::min(late_ms - least_ms, kLongestPauseMs);
    }
    return;
  }
  if (!jitter_.IsLarge() && newest_ms > kLateMs + 2 * jitter_.Ms()) return;
  // Where reports scatter, the time since the last one says nothing.
  const double used =
      jitter_.IsLarge() ? 1 : picture.Bits() / std::max(limit_.Kbps() * elapsed_ms, 1.0);
  limit_.OnCalm({.seconds = seconds,
                 .used = used,
                 .passes_at_once = PassesAtOnce(),
                 .shows_width = WaitsBack(now_ms) || jitter_.IsLarge()},
                now_ms);
}

}  // namespace OrvanRTC
