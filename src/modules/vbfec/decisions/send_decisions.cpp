#include "modules/vbfec/decisions/send_decisions.h"

#include <algorithm>
#include <span>
#include <utility>

#include "common/numbers.h"
#include "common/wrapping.h"
#include "modules/vbfec/encoder/fec_rtp_encoder.h"
#include "modules/vbfec/reports.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kHighestRate = INT32_MAX / kVideoShare;
constexpr int32_t kLeastFreeRate = 300;  // kbit/s

// Small pictures need no more than this, however wide the link.
struct SizeLimit {
  int32_t cap;
  int32_t threshold;   // below it the rate recovers from a bad phase
  int32_t first_free;  // the least as soon as the way is known to be wide
};

constexpr size_t kFewestReports = 4;  // until they show a queue for certain
constexpr int32_t kGrowsPercent = 5;  // in a second; far more in shorter windows
constexpr int32_t kSurelyGrowsPercent = 40;

constexpr SizeLimit LimitFor(int32_t pixels) {
  if (pixels > 307200) return {1000, 400, 500};
  if (pixels >= 230400) return {600, 200, 0};
  if (pixels >= 76800) return {600, 50, 0};
  return {400, 50, 0};
}

}  // namespace

void SendDecisions::Reset() {
  SendDecisions fresh;
  fresh.max_bitrate_ = max_bitrate_;
  fresh.forced_fec_level_ = forced_fec_level_;
  fresh.fec_mode_ = fec_mode_;
  fresh.reference_kind_ = reference_kind_;
  *this = fresh;
}

void SendDecisions::OnNetworkReport(const NetworkReport& report, int64_t now_ms) {
  bandwidth_ =
      SaturateToInt32(std::max<int64_t>(int64_t{report.bandwidth_kbps} + reserved_bps_ / 1000, 0));
  smoothed_loss_ = report.loss >= smoothed_loss_ ? (5 * smoothed_loss_ + 3 * report.loss) / 8
                                                 : (7 * smoothed_loss_ + report.loss) / 8;
  shorter_ms_[reports_++ % shorter_ms_.size()] = report.shorter_ms;
  const auto known = std::span(shorter_ms_).first(std::min(reports_, shorter_ms_.size()));
  const int64_t queue_ms = int64_t{std::ranges::max(known)} - report.shorter_ms;
  // The first reports of a narrow way that is full from the beginning know of no empty one.
  if (reports_ >= kFewestReports) way_.OnQueue(queue_ms, now_ms);
  const int32_t kbps = SaturateToInt32(int64_t{report.bandwidth_kbps});
  way_.OnLoss(report.loss, kbps, now_ms);
  // On a way that loses much little arrives, too; a queue there shows more clearly.
  const int32_t grows_percent =
      report.bandwidth_kbps < kNarrowWay ? kSurelyGrowsPercent : kGrowsPercent;
  if (report.faster_percent < -grows_percent) {
    way_.OnGrowingQueue(kbps, queue_ms, now_ms);
  }
}

void SendDecisions::OnFrameEncoded(uint32_t frame_number, int64_t now_ms) {
  encode_times_ms_[frame_number % encode_times_ms_.size()] =
      std::max<uint32_t>(static_cast<uint32_t>(now_ms), 1);
}

void SendDecisions::UpdateRoundTrip(uint32_t last_good_frame, uint32_t reported_ms,
                                    bool& check_needed, int32_t& average_ms) {
  const uint32_t encoded_ms = encode_times_ms_[last_good_frame % encode_times_ms_.size()];
  if (encoded_ms == 0) return;
  const auto verdict =
      round_trip_.Add(std::max(TimestampDifference(reported_ms, encoded_ms), int32_t{0}));
  check_needed = verdict == RoundTripDelay::Verdict::kGrownMuch;
  if (verdict != RoundTripDelay::Verdict::kUnknown) average_ms = round_trip_.Average();
}

SendDecisions::Outcome SendDecisions::CheckBandwidth(int32_t picture_pixels) {
  if (first_check_) {
    first_check_ = false;
    bandwidth_ = std::clamp(bandwidth_, 300, 600);
    max_video_bandwidth_ = bandwidth_ - 100;
  } else {
    FollowWay(LimitFor(picture_pixels).first_free);
    max_video_bandwidth_ = std::max(max_video_bandwidth_, bandwidth_);
    if (smoothed_loss_ > 0.2 && bandwidth_ > 150) {
      max_video_bandwidth_ =
          static_cast<int32_t>(std::min<int64_t>(max_video_bandwidth_, int64_t{2} * bandwidth_));
    }
    if (max_video_bandwidth_ < 50) max_video_bandwidth_ = 49;
  }
  LimitByPictureSize(picture_pixels);
  total_rate_bps_ = SaturateToInt32(
      std::max<int64_t>(int64_t{max_video_bandwidth_} * kVideoShare - reserved_bps_, 0));
  send_rate_ = total_rate_bps_ / 1000;

  int32_t adaptive_length = 0;
  if (smoothed_loss_ <= 0.03) {
    fec_level_ = 0;
    adaptive_length = smoothed_loss_ <= 0.001 ? 5 : 1;
  } else {
    fec_level_ = smoothed_loss_ <= 0.15 ? 3 : smoothed_loss_ <= 0.25 ? 2 : 1;
  }
  const int32_t way_kbps = way_.State(0).limit_kbps;
  const bool is_narrow = way_kbps > 0 && way_kbps < kNarrowWay;
  if (max_video_bandwidth_ < 150 || is_narrow) fec_level_ = 0;
  if (forced_fec_level_ != 0) fec_level_ = forced_fec_level_;
  if (fec_mode_ == 1) fec_level_ = 0;

  // Level n sends one parity packet for n data packets.
  const int64_t data_rate_bps =
      fec_level_ > 0 ? int64_t{total_rate_bps_} * fec_level_ / (fec_level_ + 1) : total_rate_bps_;
  encoder_rate_ = static_cast<int32_t>(data_rate_bps / 1000);

  FecLog(FecLogCategory::kBcMessage, FecLogLevel::kInfo,
         "%s In the end,bandwidth_send_ %d, max_video_bandwidth %d, total_rate %d, bitrate %d, "
         "packet_loss_ratex100 %f, fec_ratio_level_ %d, adaptive_length %d.",
         "BcManager::check_bandwidth", bandwidth_, max_video_bandwidth_, total_rate_bps_,
         encoder_rate_, smoothed_loss_ * 100, fec_level_, adaptive_length);
  return {fec_level_, adaptive_length, static_cast<int32_t>(smoothed_loss_ * 100)};
}

// Rises until there is a queue. How much to send then is the meter's to say.
void SendDecisions::FollowWay(int32_t first_free_kbps) {
  if (const int32_t way_kbps = way_.State(0).limit_kbps; way_kbps > 0) {
    // Once it is free again, the rate goes on from what it carried when it was full.
    if (way_.WasFull()) {
      max_video_bandwidth_ = std::min(max_video_bandwidth_, std::max(way_kbps, kLeastFreeRate));
    }
    return;
  }
  int64_t rate = max_video_bandwidth_;
  // The first pictures left spread, so the receiver could not see how much the way carries.
  if (!std::exchange(way_was_free_, true)) rate = std::max<int64_t>(rate, first_free_kbps);
  rate += rate / 8 + 15;
  max_video_bandwidth_ = SaturateToInt32(rate);
}

void SendDecisions::LimitByPictureSize(int32_t picture_pixels) {
  const SizeLimit limit = LimitFor(picture_pixels);
  if (max_video_bandwidth_ >= limit.threshold) {
    const int64_t cap =
        int64_t{reserved_bps_} / kVideoShare + (max_bitrate_ > 0 ? max_bitrate_ : limit.cap);
    max_video_bandwidth_ = SaturateToInt32(std::min<int64_t>(max_video_bandwidth_, cap));
  }
  if (max_bitrate_ > 0) max_video_bandwidth_ = std::min(max_video_bandwidth_, max_bitrate_);
}

void SendDecisions::SetFrameFecLevel(int32_t level, bool connected, int32_t interval_ms,
                                     int64_t now_ms) {
  fec_level_ = level;
  if (fec_mode_ == 0 || !connected) return;
  fec_level_ = 0;
  if (reference_kind_ != 0 && reference_kind_ != 2) return;
  if (last_protected_ms_ != -1 && now_ms - last_protected_ms_ < interval_ms) return;
  last_protected_ms_ = now_ms;
  fec_level_ = 1;
}

void SendDecisions::SetMaxBitrate(uint32_t kbps) {
  const auto cap = static_cast<int32_t>(std::min<uint32_t>(kbps, kHighestRate));
  const int32_t before = std::exchange(max_bitrate_, cap);
  // What a cap has held low says nothing of the way.
  const bool rises = before > 0 && (cap == 0 || cap > before);
  if (rises) max_video_bandwidth_ = std::max(max_video_bandwidth_, kLeastFreeRate);
}

void SendDecisions::ForceFecLevel(int32_t level) {
  forced_fec_level_ = std::clamp(level, 0, kMaxFecLevel);
}

void SendDecisions::SetFecMode(int32_t mode) {
  if (mode == fec_mode_) return;
  fec_mode_ = mode;
  last_protected_ms_ = -1;
}

}  // namespace OrvanRTC
