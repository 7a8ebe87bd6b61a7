#include "modules/video_coding/codecs/picture_control.h"

#include <algorithm>

#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace{kModuleVideoCoding};

constexpr int64_t kTimeoutMs = 320;
constexpr int64_t kTimeoutOfLargePicturesMs = 450;
constexpr int64_t kTimeoutOnceConfirmedMs = 2000;
// Nothing confirmed is left: the picture stands still, on a link that is probably full.
constexpr int64_t kTimeoutAfterLossMs = 640;
constexpr int64_t kAnswersRequestsMs = 1000;
constexpr int32_t kUnconfirmedKbps = 128;
constexpr int64_t kMayFollowMs = 400;       // one who fell behind, from a key picture on
constexpr int64_t kFirstKeyPassesMs = 500;  // a narrow way
constexpr int64_t kPauseMs = 5000;          // of the pictures, without receivers

}  // namespace

void PictureControl::Start(int32_t pixels, int32_t total_kbps) {
  pixels_ = pixels;
  total_kbps_ = total_kbps;
  check_rate_ = false;
  min_round_trip_ms_ = loss_percent_ = adaptive_length_ = fec_level_ = 0;
  reported_pictures_ = good_pictures_ = good_percent_ = 0;
  period_start_ms_.reset();
  last_key_ms_.reset();
  last_key_number_ = -1;
  ForgetConfirmations();
  BeginAnew(true);
}

void PictureControl::BeginAnew(bool force_key_frame) {
  force_key_frame_ = force_key_frame;
  first_key_number_ = -1;
  connected_ = false;
  if (force_key_frame) flow_.BeginAnew();
  confirmation_timeout_ms_ = pixels_ < kLargePicture ? kTimeoutMs : kTimeoutOfLargePicturesMs;
}

PictureControl::News PictureControl::ReadReports(int32_t pixels, double frame_rate,
                                                 int64_t now_ms) {
  if (traits_.begins_anew_alone && connected_ && receivers_.IsEmpty()) BeginAnew(true);
  somebody_may_follow_ = last_key_ms_ &&
                         now_ms - std::max(*last_key_ms_, small_key_left_ms_) < kMayFollowMs &&
                         receivers_.IsAnybodyBehind();
  TakeReports();
  flow_.Update(receivers_.BestWay());
  if (receivers_.AllTakeSmallStream()) flow_.OnEverybodyTakesSmallStream();
  // Two seconds of bad ones are too many.
  if (receivers_.MaxBadFrameCount() > frame_rate * 2) {
    receivers_.RequestIntra(1);
    receivers_.ForgetBadFrames();
  }
  News news;
  news.key_frame = KeyFrameAsked(now_ms);
  if (receivers_.AnyNetworkStatistics() || check_rate_) news.encoder_kbps = CheckRate(pixels);
  UpdateGoodPercent(now_ms);
  return news;
}

void PictureControl::TakeReports() {
  const ReceiverFeedbackSet::Reports reports = receivers_.TakeReports();
  flow_.OnReports(reports);
  reported_pictures_ += static_cast<int32_t>(reports.pictures);
  good_pictures_ += static_cast<int32_t>(reports.good);
  check_rate_ = reports.check_rate;
  if (traits_.needs_last_key && reports.IsLost(static_cast<uint32_t>(last_key_number_))) {
    receivers_.RequestIntra(2);
  }
  auto numbers = reports.GoodNumbers();
  if (numbers.empty()) return;
  min_round_trip_ms_ = reports.min_round_trip_ms;

  if (somebody_may_follow_) {
    const auto key = static_cast<uint32_t>(last_key_number_);
    if (std::ranges::find(numbers, key) == numbers.end()) return;
    ForgetConfirmations();
    confirmations_[confirmation_count_++] = last_key_number_;
    return;
  }
  // New ones push out listed ones.
  const size_t most = traits_.most_confirmations;
  numbers = numbers.last(std::min(numbers.size(), most));
  confirmation_count_ = std::min(confirmation_count_, most - numbers.size());
  for (const uint32_t number : numbers) {
    confirmations_[confirmation_count_++] = static_cast<int32_t>(number);
  }
}

bool PictureControl::KeyFrameAsked(int64_t now_ms) {
  int32_t state;
  if (traits_.begins_anew_alone && receivers_.IsEmpty()) {
    // Whoever joins after a pause has nothing to predict from.
    state = now_ms - last_alone_ms_.value_or(now_ms) > kPauseMs ? 1 : 0;
    last_alone_ms_ = now_ms;
  } else {
    state = receivers_.IntraRequestState();
  }
  if (state <= 0) return false;
  kTrace.Info("%s Encoder : Intra request is received from remote", traits_.name);
  if (state == 1) BeginAnew(true);
  receivers_.RequestIntra(0);
  return true;
}

// None when the reports add up to no rate: then the last one stays.
std::optional<int32_t> PictureControl::CheckRate(int32_t pixels) {
  const ReceiverFeedbackSet::Bandwidth bandwidth = receivers_.CheckBandwidth(pixels);
  const int32_t total_kbps = receivers_.MaxTotalRate();
  receivers_.ClearNetworkStatistics();
  adaptive_length_ = bandwidth.adaptive_length;
  fec_level_ = bandwidth.fec_level;
  loss_percent_ = bandwidth.loss_percent;
  if (bandwidth.encoder_kbps == 0 || total_kbps <= 0) return {};
  total_kbps_ = total_kbps;
  return static_cast<int32_t>(std::min<uint32_t>(bandwidth.encoder_kbps, INT32_MAX));
}

void PictureControl::UpdateGoodPercent(int64_t now_ms) {
  constexpr int64_t kPeriodMs = 1000;
  constexpr int32_t kFewestReports = 10;
  if (!period_start_ms_) period_start_ms_ = now_ms;
  if (reported_pictures_ < kFewestReports || now_ms - *period_start_ms_ < kPeriodMs) return;
  good_percent_ = good_pictures_ * 100 / reported_pictures_;
  reported_pictures_ = good_pictures_ = 0;
  period_start_ms_ = now_ms;
}

std::optional<PictureControl::Decision> PictureControl::Decide(const CodedPicture& last,
                                                               bool key_frame, int32_t encoder_kbps,
                                                               int64_t now_ms) {
  // Whoever has changed to this stream since can't begin with the last one. Otherwise that answers
  // the request, too.
  const bool is_too_old = last_key_ms_ && *last_key_ms_ < receivers_.MainStreamBeganMs();
  if (last.key_frame && last_key_ms_ &&
      now_ms - std::max(*last_key_ms_, flow_.LeftMs()) < kAnswersRequestsMs && !is_too_old) {
    key_frame = false;
  }
  if (force_key_frame_) {
    key_frame = true;
  } else if (!connected_) {
    // Looked at first: a confirmation that takes as long as the timeout would never count.
    if (IsConfirmed(last)) {
      connected_ = true;
      kTrace.Info("%sEncoder : Connection Success", traits_.name);
    } else if (!last_key_ms_ ||
               flow_.IsNextKeyDue(*last_key_ms_, confirmation_timeout_ms_, now_ms)) {
      key_frame = true;
    } else {
      if (key_frame && is_too_old) receivers_.RequestIntra(2);  // later
      return std::nullopt;
    }
  }

  if (flow_.MustWait(now_ms)) {
    if (key_frame) receivers_.RequestIntra(2);  // later
    return std::nullopt;
  }
  const int32_t adaptive_length = somebody_may_follow_ ? 0 : flow_.LimitChain(adaptive_length_);
  if (!key_frame || traits_.limits_key_pictures) encoder_kbps = flow_.LimitRate(encoder_kbps);
  if (key_frame) {
    return Decision{true, std::min(encoder_kbps, flow_.LimitKeyRate(kUnconfirmedKbps)), 0,
                    flow_.KeyFecLevel(fec_level_), adaptive_length};
  }
  return Decision{false, encoder_kbps, flow_.LimitTotal(total_kbps_), fec_level_, adaptive_length};
}

// Any picture since the first key picture shows that the receivers follow.
bool PictureControl::IsConfirmed(const CodedPicture& last) const {
  return std::ranges::any_of(Confirmations(), [&](int32_t number) {
    return number == last_key_number_ || number == last.number ||
           (first_key_number_ != -1 && number >= first_key_number_ && number < last.number);
  });
}

// Who is heard of so soon after the first one was there when it left.
bool PictureControl::IsKeyUnderWay(int64_t now_ms) const {
  return flow_.IsKeyLeaving(now_ms) ||
         (!connected_ && first_key_number_ != -1 && now_ms - first_key_ms_ < kFirstKeyPassesMs);
}

void PictureControl::OnCoded(const CodedPicture& picture, int64_t now_ms, bool references_left) {
  if (picture.key_frame) {
    last_key_number_ = picture.number;
    last_key_ms_ = now_ms;
    if (first_key_number_ == -1) {
      first_key_number_ = picture.number;
      first_key_ms_ = now_ms;
    }
    force_key_frame_ = false;
  }
  if (!connected_) return;
  connected_ = references_left;
  confirmation_timeout_ms_ = connected_ ? kTimeoutOnceConfirmedMs : kTimeoutAfterLossMs;
}

PacketPlan PictureControl::OnSending(const CodedPicture& picture, size_t bytes, int64_t now_ms) {
  const bool was_too_large = flow_.WasTooLarge();
  const PacketPlan plan = flow_.OnPicture(static_cast<uint32_t>(picture.number), picture.key_frame,
                                          bytes, now_ms, &receivers_);
  // Nothing can build on a key picture that doesn't leave. After another one the next may fit.
  if (plan.data_packets == 0 && (picture.key_frame || was_too_large)) force_key_frame_ = true;
  return plan;
}

void PictureControl::OnSendingSmallKey(const PacketPlan& plan, int32_t number, int64_t now_ms) {
  flow_.OnSmallKey(plan, now_ms);
  if (number == last_key_number_) small_key_left_ms_ = flow_.SmallKeyLeftMs();
}

}  // namespace OrvanRTC
