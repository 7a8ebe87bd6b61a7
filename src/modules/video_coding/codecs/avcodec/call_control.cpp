#include "modules/video_coding/codecs/avcodec/call_control.h"

#include <algorithm>

#include "modules/vbfec/back_channel/bc_manager.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace{kModuleVideoCoding};

constexpr int32_t kLargePicture = 921600;  // pixels
constexpr int64_t kTimeoutMs = 320;
constexpr int64_t kTimeoutOfLargePicturesMs = 450;
constexpr int64_t kTimeoutOnceConfirmedMs = 2000;
// Nothing confirmed is left: the picture stands still, on a link that is probably full.
constexpr int64_t kTimeoutAfterLossMs = 640;
constexpr int32_t kUnconfirmedKbps = 128;
constexpr int32_t kUnconfirmedFecLevel = 2;
constexpr int64_t kPauseMs = 5000;  // of the pictures, without receivers
constexpr double kStartFrameRate = 8;

}  // namespace

void H264CallControl::Start(const Settings& settings) {
  settings_ = settings;
  frame_rate_ = kStartFrameRate;
  main_kbps_ = total_kbps_ = settings.width * settings.height < kLargePicture ? 200 : 400;
  second_kbps_ = settings.second_kbps / 2;
  check_rate_ = false;
  min_round_trip_ms_ = loss_percent_ = adaptive_length_ = fec_level_ = 0;
  reported_pictures_ = good_pictures_ = good_percent_ = 0;
  period_start_ms_.reset();
  last_key_ms_.reset();
  last_key_number_ = -1;
  ForgetConfirmations();
  BeginAnew(true);
}

void H264CallControl::ChangeSize(int32_t width, int32_t height) {
  settings_.width = width;
  settings_.height = height;
  BeginAnew(true);
}

void H264CallControl::BeginAnew(bool force_key_frame) {
  force_key_frame_ = force_key_frame;
  first_key_number_ = -1;
  connected_ = false;
  if (force_key_frame) flow_.BeginAnew();
  confirmation_timeout_ms_ =
      settings_.width * settings_.height < kLargePicture ? kTimeoutMs : kTimeoutOfLargePicturesMs;
}

std::optional<H264CallControl::Decision> H264CallControl::Decide(const CodedPicture& last,
                                                                 int64_t now_ms) {
  bool key_frame = false;
  if (connected_ && receivers_->IsEmpty()) {
    key_frame = true;
    BeginAnew(true);
  }
  ReadReports();
  flow_.Update(receivers_->BestWay());
  if (receivers_->MaxBadFrameCount() > frame_rate_ * 2) {
    receivers_->RequestIntra(1);
    receivers_->ForgetBadFrames();
  }
  key_frame |= KeyFrameAsked(now_ms);
  if (receivers_->AnyNetworkStatistics() || check_rate_) CheckRate();
  UpdateFrameRate(now_ms);

  if (last.key_frame) {
    last_key_number_ = last.number;
    key_frame = false;  // it answers the request, too
  }
  if (force_key_frame_) {
    key_frame = true;
  } else if (!connected_) {
    // Looked at first: a confirmation that takes as long as the timeout would never count.
    if (IsConfirmed(last)) {
      connected_ = true;
      kTrace.Info("H264Encoder : Connection Success");
    } else if (!last_key_ms_ ||
               flow_.IsNextKeyDue(*last_key_ms_, confirmation_timeout_ms_, now_ms)) {
      key_frame = true;
    } else {
      return std::nullopt;
    }
  }

  if (flow_.MustWait(now_ms)) {
    if (key_frame) receivers_->RequestIntra(2);  // later
    return std::nullopt;
  }
  if (key_frame) {
    return Decision{true, std::min(main_kbps_, flow_.LimitKeyRate(kUnconfirmedKbps)), 0,
                    kUnconfirmedFecLevel};
  }
  return Decision{false, flow_.LimitRate(main_kbps_), flow_.LimitTotal(total_kbps_), fec_level_};
}

PacketPlan H264CallControl::OnSending(const CodedPicture& picture, size_t bytes, int64_t now_ms) {
  return flow_.OnPicture(static_cast<uint32_t>(picture.number), picture.key_frame, bytes, now_ms,
                         receivers_);
}

void H264CallControl::ReadReports() {
  const ReceiverFeedbackSet::Reports reports = receivers_->TakeReports();
  flow_.OnReports(reports);
  reported_pictures_ += static_cast<int32_t>(reports.pictures);
  good_pictures_ += static_cast<int32_t>(reports.good);
  const auto numbers = reports.GoodNumbers();
  check_rate_ = reports.check_rate;
  if (numbers.empty()) return;
  min_round_trip_ms_ = reports.min_round_trip_ms;

  // New ones push out listed ones.
  int& count = confirmations_[0];
  count = std::min(count, kMostConfirmations - static_cast<int>(numbers.size()));
  for (const uint32_t number : numbers) {
    ++count;
    confirmations_[static_cast<size_t>(count)] = static_cast<int>(number);
    confirmations_[static_cast<size_t>(kMostConfirmations + count)] = 1;
  }
}

bool H264CallControl::KeyFrameAsked(int64_t now_ms) {
  int32_t state = receivers_->IntraRequestState();
  if (receivers_->IsEmpty()) {
    // Whoever joins after a pause has nothing to predict from.
    state = now_ms - last_call_ms_.value_or(now_ms) > kPauseMs ? 1 : 0;
    last_call_ms_ = now_ms;
  }
  if (state <= 0) return false;
  kTrace.Info("H264 Encoder : Intra request is received from remote");
  if (state == 1) BeginAnew(true);
  receivers_->RequestIntra(0);
  return true;
}

void H264CallControl::CheckRate() {
  const ReceiverFeedbackSet::Bandwidth bandwidth =
      receivers_->CheckBandwidth(settings_.width * settings_.height);
  const int32_t total_kbps = receivers_->MaxTotalRate();
  receivers_->ClearNetworkStatistics();
  adaptive_length_ = bandwidth.adaptive_length;
  fec_level_ = bandwidth.fec_level;
  loss_percent_ = bandwidth.loss_percent;
  const auto kbps = static_cast<int32_t>(std::min<uint32_t>(bandwidth.encoder_kbps, INT32_MAX));
  if (kbps == 0 || total_kbps <= 0) return;  // the last rate goes on

  total_kbps_ = total_kbps;
  main_kbps_ = kbps;
  if (BcManager::IsDualStreamMode()) {
    const auto share = static_cast<int32_t>(static_cast<float>(kbps) * settings_.second_share);
    second_kbps_ = std::min(settings_.second_kbps, share);
    main_kbps_ -= second_kbps_;
  }
}

void H264CallControl::UpdateFrameRate(int64_t now_ms) {
  if (!period_start_ms_) {
    period_start_ms_ = now_ms;
  } else if (now_ms - *period_start_ms_ > 999 && reported_pictures_ > 9) {
    good_percent_ = good_pictures_ * 100 / reported_pictures_;
    reported_pictures_ = good_pictures_ = 0;
    period_start_ms_ = now_ms;
  }
  const int32_t macroblocks = settings_.width * settings_.height / 256;
  if (good_percent_ == 0 || macroblocks == 0) return;
  const int32_t delay_steps = std::clamp((min_round_trip_ms_ - 50) / 50, 0, 10);
  const int64_t by_rate = int64_t{main_kbps_} * 1000 / ((delay_steps + 18) * macroblocks);
  const int32_t by_loss = 800 / (good_percent_ * 34 / 100 + 66);
  frame_rate_ = std::min<double>(static_cast<double>(std::max<int64_t>(by_rate, by_loss)),
                                 settings_.max_frame_rate);
}

// Any picture since the first key frame shows that the receivers follow.
bool H264CallControl::IsConfirmed(const CodedPicture& last) const {
  const auto first = confirmations_.begin() + 1;
  return std::any_of(first, first + confirmations_[0], [&](int number) {
    return number == last_key_number_ || number == last.number ||
           (first_key_number_ != -1 && number >= first_key_number_ && number < last.number);
  });
}

void H264CallControl::OnCoded(const CodedPicture& picture, int64_t now_ms, bool references_left) {
  if (picture.key_frame) {
    last_key_ms_ = now_ms;
    if (first_key_number_ == -1) first_key_number_ = picture.number;
    force_key_frame_ = false;
  }
  if (!connected_) return;
  connected_ = references_left;
  confirmation_timeout_ms_ = connected_ ? kTimeoutOnceConfirmedMs : kTimeoutAfterLossMs;
}

}  // namespace OrvanRTC
