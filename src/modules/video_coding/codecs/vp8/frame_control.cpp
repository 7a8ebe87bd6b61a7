#include "modules/video_coding/codecs/vp8/frame_control.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "common_video/video_packet.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace{kModuleVideoCoding};

constexpr int32_t kLargePicture = 921600;  // pixels
constexpr int64_t kTimeoutMs = 320;
constexpr int64_t kTimeoutOfLargePicturesMs = 450;
constexpr int64_t kTimeoutOnceConfirmedMs = 2000;
constexpr int32_t kUnconfirmedKbps = 128;
constexpr int32_t kUnconfirmedFecLevel = 2;
constexpr float kMainShare = 0.85f;  // of the rate, beside a second stream

constexpr double kStartFrameRate = 12;
constexpr int32_t kLargestWithLadder = 230400;  // pixels
constexpr int32_t kFasterThanAnyCall = 60;      // frames a second
constexpr int32_t kSlowestWithLadder = 10;
constexpr double kLadderStep = 0.7071067812;  // halves the area
constexpr double kLowestLadderRate = 9;
constexpr float kLowestShareOfRate = 0.6f;
constexpr float kLowestRate = 6;  // without a ladder

int32_t EvenSide(int32_t side, double scale) { return static_cast<int32_t>(side * scale + 1) & ~1; }

// Sizes and frame rates among which the encoder may move.
void FillLadder(const VideoCodec& codec, vid_codec_extra_t* record) {
  const double frame_rate = codec.max_frame_rate;
  record->ladder_enabled =
      codec.width * codec.height <= kLargestWithLadder && codec.max_frame_rate > kSlowestWithLadder;
  record->ladder_frame_rates[0] = static_cast<float>(frame_rate);
  record->ladder_min_frame_rates[0] = std::min(static_cast<float>(frame_rate), kLowestRate);
  record->ladder_widths[0] = codec.width;
  record->ladder_heights[0] = codec.height;
  if (!record->ladder_enabled) return;
  double scale = 1;
  for (int step = 0; step < 4; ++step, scale *= kLadderStep) {
    if (step > 0) {
      record->ladder_frame_rates[step] =
          static_cast<float>(std::max(frame_rate * scale, kLowestLadderRate));
      record->ladder_widths[step] = EvenSide(codec.width, scale);
      record->ladder_heights[step] = EvenSide(codec.height, scale);
    }
    record->ladder_min_frame_rates[step] = record->ladder_frame_rates[step] * kLowestShareOfRate;
  }
}

}  // namespace

void VP8FrameControl::Start(VideoCodec* codec) {
  if (codec->max_frame_rate > kFasterThanAnyCall) {
    codec->max_frame_rate = codec->width > 640 ? 30 : 15;
  }
  record_ = {};
  record_.frame_type = record_.saved_frame_type = -1;
  record_.frame_width = codec->width;
  record_.frame_height = codec->height;
  record_.frame_rate = kStartFrameRate;
  record_.target_bitrate = static_cast<int32_t>(codec->start_bitrate);
  record_.reported_frames = record_.stats_period_start = -1;
  record_.frame_rate_adaptation = 1;
  FillLadder(*codec, &record_);

  max_frame_rate_ = codec->max_frame_rate;
  last_total_kbps_ = kUnconfirmedKbps;
  check_rate_ = any_key_frame_ = false;
  SetSize(codec->width, codec->height);
  BeginAnew(true);
}

void VP8FrameControl::BeginAnew(bool force_key_frame) {
  force_key_frame_ = force_key_frame;
  first_key_frame_id_ = -1;
  record_.connected = 0;
  if (force_key_frame) flow_.BeginAnew();
  confirmation_timeout_ms_ = pixels_ < kLargePicture ? kTimeoutMs : kTimeoutOfLargePicturesMs;
}

VP8FrameControl::Decision VP8FrameControl::Decide(int64_t now_ms, bool key_frame_wanted,
                                                  uint32_t* target_kbps) {
  Decision decision;
  if (record_.reported_frames < 0) {  // the first one after a start
    record_.reported_frames = 0;
    return decision;
  }
  ReadReports();
  flow_.Update(receivers_.BestWay());
  if (receivers_.MaxBadFrameCount() > record_.frame_rate * 2) {
    receivers_.RequestIntra(1);
    receivers_.ForgetBadFrames();
  }
  bool key_frame = KeyFrameAsked() || key_frame_wanted;
  if ((receivers_.AnyNetworkStatistics() || check_rate_) && CheckRate(target_kbps)) {
    decision.total_kbps = last_total_kbps_;
  }
  UpdateGoodPercent(now_ms);
  if (record_.good_percent != 0) {
    record_.frame_rate = std::min(record_.frame_rate, max_frame_rate_);
    if (!key_frame && !IsDue(now_ms)) return decision;
  }

  const bool after_key_frame = record_.frame_type == 0;
  if (after_key_frame) {
    record_.key_frame_id = record_.frame_id;
    key_frame = false;  // that one answers the request, too
  }
  if (force_key_frame_) {
    key_frame = true;
  } else if (!IsConnected()) {
    // Looked at first: a confirmation that takes as long as the timeout would never count.
    if (IsConfirmed()) {
      record_.connected = 1;
      kTrace.Info("VP8Encoder : Connection Success");
    } else if (!any_key_frame_ ||
               flow_.IsNextKeyDue(last_key_frame_ms_, confirmation_timeout_ms_, now_ms)) {
      key_frame = true;
    } else {
      return decision;
    }
  }

  if (flow_.MustWait(now_ms)) {
    if (key_frame) receivers_.RequestIntra(2);  // later
    return decision;
  }

  record_.adaptive_length = flow_.LimitChain(adaptive_length_);
  record_.target_bitrate = flow_.LimitRate(static_cast<int32_t>(*target_kbps));
  record_.fec_level = record_.saved_fec_level;
  decision.total_kbps = flow_.LimitTotal(last_total_kbps_);
  if (key_frame) {
    record_.target_bitrate = std::min(record_.target_bitrate, flow_.LimitKeyRate(kUnconfirmedKbps));
    record_.fec_level = kUnconfirmedFecLevel;
    decision.total_kbps = 0;
  }
  record_.skip_second_stream = BcManager::IsDualStreamMode() && !key_frame && !after_key_frame &&
                               (record_.frame_id - record_.ref2_frame_id) % 2 == 0;
  record_.saved_frame_type = record_.frame_type;
  decision.withheld = false;
  decision.key_frame = key_frame;
  return decision;
}

void VP8FrameControl::ReadReports() {
  const ReceiverFeedbackSet::Reports reports = receivers_.TakeReports();
  flow_.OnReports(reports);
  record_.reported_frames += static_cast<int32_t>(reports.pictures);
  record_.good_frames += static_cast<int32_t>(reports.good);
  check_rate_ = reports.check_rate;
  // All that follows is predicted from it, whatever came through before.
  if (reports.IsLost(static_cast<uint32_t>(record_.key_frame_id))) receivers_.RequestIntra(2);
  auto numbers = reports.GoodNumbers();
  if (numbers.empty()) return;
  record_.min_round_trip_delay = reports.min_round_trip_ms;

  // New ones push out listed ones.
  constexpr size_t kMostIds = std::size(decltype(record_.acked_frame_ids){});
  numbers = numbers.last(std::min(numbers.size(), kMostIds));
  int32_t& count = record_.ack_count;
  count = std::min(count, static_cast<int32_t>(kMostIds - numbers.size()));
  for (const uint32_t number : numbers) {
    record_.acked_frame_ids[count++] = static_cast<int32_t>(number);
  }
}

bool VP8FrameControl::KeyFrameAsked() {
  const int32_t state = receivers_.IntraRequestState();
  if (state <= 0) return false;
  kTrace.Info("VP8 Encoder : Intra request is received from remote");
  if (state == 1) BeginAnew(true);
  receivers_.RequestIntra(0);
  return true;
}

// False when the reports add up to no rate: then the last one stays.
bool VP8FrameControl::CheckRate(uint32_t* target_kbps) {
  const ReceiverFeedbackSet::Bandwidth bandwidth =
      receivers_.CheckBandwidth(record_.frame_width * record_.frame_height);
  const int32_t total_kbps = receivers_.MaxTotalRate();
  receivers_.ClearNetworkStatistics();
  adaptive_length_ = bandwidth.adaptive_length;
  record_.saved_fec_level = bandwidth.fec_level;
  record_.loss_percent = bandwidth.loss_percent;
  uint32_t kbps = bandwidth.encoder_kbps;
  if (BcManager::IsDualStreamMode()) {
    kbps = static_cast<uint32_t>(static_cast<float>(kbps) * kMainShare);
  }
  if (kbps == 0 || total_kbps <= 0) return false;
  last_total_kbps_ = total_kbps;
  *target_kbps = kbps;
  return true;
}

void VP8FrameControl::UpdateGoodPercent(uint32_t now_ms) {
  constexpr uint32_t kPeriodMs = 1000;
  constexpr int32_t kFewestReports = 10;
  if (record_.stats_period_start == -1) {
    record_.stats_period_start = static_cast<int32_t>(now_ms);
    return;
  }
  if (record_.reported_frames < kFewestReports ||
      now_ms - static_cast<uint32_t>(record_.stats_period_start) < kPeriodMs) {
    return;
  }
  record_.good_percent = record_.good_frames * 100 / record_.reported_frames;
  record_.good_frames = record_.reported_frames = 0;
  record_.stats_period_start = static_cast<int32_t>(now_ms);
}

// Any frame since the first key frame shows that the receivers follow.
bool VP8FrameControl::IsConfirmed() const {
  return std::any_of(
      record_.acked_frame_ids, record_.acked_frame_ids + record_.ack_count, [this](int32_t id) {
        return id == record_.key_frame_id || id == record_.frame_id ||
               (first_key_frame_id_ != -1 && id >= first_key_frame_id_ && id < record_.frame_id);
      });
}

// --- Frames in a second ---

uint32_t VP8FrameControl::FrameIntervalMs() const {
  return static_cast<uint32_t>(1000 / std::max(record_.frame_rate, 1.0));
}

bool VP8FrameControl::IsDue(uint32_t now_ms) const {
  constexpr uint32_t kWindowMs = 1000;
  const uint32_t interval_ms = FrameIntervalMs();
  const uint32_t tolerance_ms = interval_ms / 8;
  const auto& history = record_.rate_history;
  if (history[0][0] != 0) {
    const uint32_t age_ms = now_ms - static_cast<uint32_t>(history[0][0]);
    if (age_ms < interval_ms / 2) return false;
    if (age_ms > interval_ms) return true;
  }
  // Each frame has used up the interval of its time.
  uint32_t used_ms = 0;
  for (const auto& [time_ms, credit_ms] : history) {
    if (credit_ms == 0) return true;
    if (now_ms - static_cast<uint32_t>(time_ms) > kWindowMs - tolerance_ms) {
      return used_ms == 0 || used_ms + interval_ms <= kWindowMs + tolerance_ms;
    }
    used_ms += static_cast<uint32_t>(credit_ms);
  }
  return true;
}

void VP8FrameControl::OnEncodeAttempt(uint32_t now_ms) {
  auto& history = record_.rate_history;
  std::memmove(history[1], history[0], sizeof(history) - sizeof(history[0]));
  history[0][0] = static_cast<int32_t>(now_ms);
  history[0][1] = static_cast<int32_t>(FrameIntervalMs());
}

bool VP8FrameControl::OnEncoded(int64_t now_ms) {
  record_.ack_count = 0;
  if (record_.frame_type == 0) {
    last_key_frame_ms_ = now_ms;
    any_key_frame_ = true;
    if (first_key_frame_id_ == -1) first_key_frame_id_ = record_.frame_id;
    force_key_frame_ = false;
  }
  if (IsConnected()) confirmation_timeout_ms_ = kTimeoutOnceConfirmedMs;
  if (record_.frame_dropped < 1) return true;
  record_.frame_type = record_.saved_frame_type;
  return false;
}

PacketPlan VP8FrameControl::OnSending(size_t bytes, int64_t now_ms) {
  return flow_.OnPicture(static_cast<uint32_t>(record_.frame_id), record_.frame_type == 0, bytes,
                         now_ms, &receivers_);
}

}  // namespace OrvanRTC
