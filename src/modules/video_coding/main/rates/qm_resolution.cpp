#include "modules/video_coding/main/rates/qm_resolution.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "common/numbers.h"
#include "modules/video_coding/video_codec_interface.h"

namespace OrvanRTC {
namespace {

constexpr float kMaxSpatialDown = 8;
constexpr float kMaxTempDown = 3;
constexpr float kMaxTotalDown = 9;
constexpr int32_t kSmallestPicture = 176 * 144;  // is not made smaller
constexpr float kLowestFrameRate = 8;
constexpr float kUpScale = 1.25f;  // going up takes more than staying

constexpr int32_t kImageTypes = 9;
constexpr int32_t kVga = 5;
constexpr int32_t kPixels[kImageTypes] = {25344,  57024,  76800,  101376, 172800,
                                          307200, 518400, 921600, 2073600};
constexpr float kMaximumRate[kImageTypes] = {0, 50, 125, 200, 280, 400, 700, 1000, 1500};
constexpr float kFrameRateShare[] = {0.5f, 0.7f, 0.85f, 1.0f};
constexpr float kTransitionScale[] = {0.4f, 0.5f, 0.4f, 0.6f, 0.6f, 0.6f, 0.5f, 0.5f, 0.5f};

// By rate class (far below, below, at the transition rate) and content class: 1 no change, then for
// the picture 2 three quarters and 4 one half, for the frame rate 2 one half and 3 two thirds.
constexpr uint8_t kSpatialAction[3][9] = {
    {1, 1, 1, 4, 1, 4, 4, 1, 2}, {1, 1, 1, 2, 1, 2, 2, 1, 2}, {1, 1, 1, 2, 1, 2, 2, 1, 2}};
constexpr uint8_t kTemporalAction[3][9] = {
    {3, 2, 2, 1, 3, 1, 1, 2, 1}, {3, 3, 3, 1, 3, 1, 1, 3, 1}, {1, 3, 3, 1, 3, 1, 1, 3, 1}};

int32_t ImageType(int32_t width, int32_t height) {
  const int32_t pixels = width * height;
  return static_cast<int32_t>(std::min_element(std::begin(kPixels), std::end(kPixels),
                                               [=](int32_t a, int32_t b) {
                                                 return std::abs(a - pixels) < std::abs(b - pixels);
                                               }) -
                              std::begin(kPixels));
}

int32_t FrameRateLevel(float frame_rate) {
  if (frame_rate <= 10) return 0;
  if (frame_rate <= 15) return 1;
  return frame_rate <= 25 ? 2 : 3;
}

template <typename History, typename Entry>
void PushFront(History* history, Entry entry) {
  std::shift_right(history->begin(), history->end(), 1);
  history->front() = entry;
}

template <typename History, typename Iterator>
void Remove(History* history, Iterator entry) {
  std::shift_left(entry, history->end(), 1);
  history->back() = {};
}

}  // namespace

VCMQmResolution::Factors VCMQmResolution::FactorsOf(const Action& action) {
  static constexpr float kSides[] = {1, 4.0f / 3, 2};
  static constexpr float kRates[] = {1, 1.5f, 2};
  return {kSides[action.spatial], kSides[action.spatial], kRates[action.temporal]};
}

int32_t VCMQmResolution::Initialize(float kbps, float frame_rate, uint16_t width, uint16_t height,
                                    int32_t layers) {
  if (frame_rate == 0 || width == 0 || height == 0) return kVcmParameterError;
  Reset();
  target_ = kbps;
  frame_rate_ = frame_rate;
  UpdateCodecParameters(frame_rate, width, height);
  native_width_ = width;
  native_height_ = height;
  native_frame_rate_ = frame_rate;
  layers_ = std::max(layers, 1);
  buffer_level_ = 0.5f * target_;
  kbit_per_frame_ = target_ / frame_rate;
  initialized_ = true;
  return kVcmOk;
}

void VCMQmResolution::UpdateCodecParameters(float frame_rate, uint16_t width, uint16_t height) {
  width_ = width;
  height_ = height;
  user_frame_rate_ = frame_rate;
  image_type_ = ImageType(width, height);
}

void VCMQmResolution::UpdateEncodedSize(uint32_t bytes) {
  ++frames_;
  buffer_level_ += kbit_per_frame_ - static_cast<float>(bytes) * 8 / 1000;
  if (buffer_level_ <= 0.05f * target_) ++low_buffer_frames_;
}

void VCMQmResolution::UpdateRates(float target_kbps, float sent_kbps, float frame_rate,
                                  uint8_t packet_loss) {
  sums_.target += target_;
  ++rate_updates_;
  sums_.packet_loss += static_cast<float>(packet_loss) / 255;
  const float difference = target_ - sent_kbps;
  if (target_ > 0) sums_.mismatch += std::abs(difference) / target_;
  sums_.mismatch_sign += difference > 0 ? 1.0f : difference < 0 ? -1.0f : 0.0f;
  target_ = target_kbps;
  frame_rate_ = frame_rate;
  sums_.frame_rate += frame_rate;
  kbit_per_frame_ = frame_rate > 0 ? target_ / frame_rate : 0;
}

void VCMQmResolution::ResetRates() {
  sums_ = {};
  frames_ = rate_updates_ = low_buffer_frames_ = 0;
  buffer_level_ = 0.5f * target_;
}

void VCMQmResolution::ResetQM() {
  motion_ = texture_ = kMedium;
  content_class_ = 0;
}

void VCMQmResolution::Reset() {
  target_ = frame_rate_ = kbit_per_frame_ = 0;
  averages_ = {};
  low_buffer_ratio_ = 0;
  state_ = kStable;
  layers_ = 1;
  ResetRates();
  state_dec_factor_spatial_ = state_dec_factor_temporal_ = 1;
  spatial_history_.fill(kNoChangeSpatial);
  temporal_history_.fill(kNoChangeTemporal);
  ResetQM();
}

int32_t VCMQmResolution::SelectResolution(VCMResolutionScale* scale) {
  if (!initialized_) return kVcmUninitialized;
  *scale = {.codec_width = width_, .codec_height = height_, .frame_rate = user_frame_rate_};
  if (!metrics_) {
    Reset();
    return kVcmOk;
  }
  ComputeContentClass();
  ComputeRates();
  ComputeEncoderState();
  const bool reduced =
      spatial_history_[0] != kNoChangeSpatial || temporal_history_[0] != kNoChangeTemporal;
  if (!reduced || !GoUp(scale)) GoDown(scale);
  return kVcmOk;
}

void VCMQmResolution::ComputeContentClass() {
  const auto level = [](float value, float low, float high) {
    return value < low ? kLow : value > high ? kHigh : kMedium;
  };
  motion_ = level(metrics_->motion_magnitude, 0.03f, 0.075f);
  const float error =
      (metrics_->spatial_prediction_error + metrics_->spatial_prediction_error_horizontal +
       metrics_->spatial_prediction_error_vertical) /
      3;
  const float scale = image_type_ > kVga ? 0.9f : 1.0f;
  texture_ = level(error, 0.02f * scale, 0.035f * scale);
  content_class_ = 3 * motion_ + texture_;
}

void VCMQmResolution::ComputeRates() {
  averages_ = {};
  low_buffer_ratio_ =
      frames_ > 0 ? static_cast<float>(low_buffer_frames_) / static_cast<float>(frames_) : 0;
  if (rate_updates_ > 0) {
    const auto updates = static_cast<float>(rate_updates_);
    averages_ = {sums_.target / updates, sums_.frame_rate / updates, sums_.mismatch / updates,
                 sums_.mismatch_sign / updates, sums_.packet_loss / updates};
  }
  averages_.target = 0.7f * averages_.target + 0.3f * target_;
  averages_.frame_rate = 0.7f * averages_.frame_rate + 0.3f * frame_rate_;
  frame_rate_level_ =
      FrameRateLevel(averages_.frame_rate / static_cast<float>(1 << std::min(layers_ - 1, 8)));
}

void VCMQmResolution::ComputeEncoderState() {
  state_ = kStable;
  const bool mismatch = averages_.mismatch > 0.5f;
  if (low_buffer_ratio_ > 0.3f || (mismatch && averages_.mismatch_sign < -0.75f)) {
    state_ = kStressed;
  }
  if (mismatch && averages_.mismatch_sign > 0.75f) state_ = kEasy;
}

float VCMQmResolution::MaximumRate(float width_factor, float height_factor,
                                   float temporal_factor) const {
  const int32_t type =
      ImageType(FloatToInt32(width_factor * width_), FloatToInt32(height_factor * height_));
  int32_t level = FrameRateLevel(temporal_factor * averages_.frame_rate);
  if (temporal_factor > 1 && temporal_history_[1] == kNoChangeTemporal) {
    level = FrameRateLevel(native_frame_rate_);
  }
  return kFrameRateShare[level] * kMaximumRate[type];
}

float VCMQmResolution::TransitionRate(const Factors& factors, float scale) const {
  return scale * kTransitionScale[content_class_] *
         MaximumRate(factors.width, factors.height, factors.temporal);
}

// --- Up ---

bool VCMQmResolution::MayGoUp(const Factors& factors) const {
  return state_ == kEasy ||
         (state_ == kStable && averages_.target > TransitionRate(factors, kUpScale));
}

bool VCMQmResolution::GoUp(VCMResolutionScale* scale) {
  const Action newest{spatial_history_[0], temporal_history_[0]};
  Factors factors = FactorsOf(newest);
  // One half is undone in two steps, the first of them by this.
  if (newest.spatial == kHalf) factors.width = factors.height = 1.5f;

  const bool has_spatial = newest.spatial != kNoChangeSpatial;
  const bool has_temporal = newest.temporal != kNoChangeTemporal;
  if (has_spatial && has_temporal && MayGoUp(factors)) {
    Undo(newest, scale);
    return true;
  }
  const bool spatial = has_spatial && MayGoUp({factors.width, factors.height, 1});
  const bool temporal = has_temporal && MayGoUp({1, 1, factors.temporal});
  if (!spatial && !temporal) return false;
  const bool undo_spatial =
      spatial && (!temporal || state_dec_factor_spatial_ > state_dec_factor_temporal_);
  if (undo_spatial) {
    Undo({newest.spatial, kNoChangeTemporal}, scale);
  } else {
    Undo({kNoChangeSpatial, newest.temporal}, scale);
  }
  return true;
}

void VCMQmResolution::Undo(const Action& action, VCMResolutionScale* scale) {
  const Factors down = FactorsOf(action);
  Factors factors{1 / down.width, 1 / down.height, 1 / down.temporal};
  if (action.spatial == kHalf) {
    factors.width = factors.height = 2.0f / 3;
    spatial_history_[0] = kThreeQuarters;
  } else if (action.spatial != kNoChangeSpatial) {
    Remove(&spatial_history_, spatial_history_.begin());
  }
  if (action.temporal != kNoChangeTemporal) {
    Remove(&temporal_history_, temporal_history_.begin());
  }
  SetCodecResolution(factors, scale);
}

// --- Down ---

void VCMQmResolution::GoDown(VCMResolutionScale* scale) {
  const float transition_rate = TransitionRate({}, 1);
  const bool stressed = state_ == kStressed && averages_.target < MaximumRate(1, 1, 1);
  if (averages_.target >= transition_rate && !stressed) return;
  Action action = TableAction(transition_rate);
  AdjustAction(&action);
  if (action.none()) return;
  ConstrainAction(&action);
  JoinThreeQuarters(&action);
  if (action.none()) return;
  if (action.spatial != kNoChangeSpatial) PushFront(&spatial_history_, action.spatial);
  if (action.temporal != kNoChangeTemporal) PushFront(&temporal_history_, action.temporal);
  SetCodecResolution(FactorsOf(action), scale);
}

VCMQmResolution::Action VCMQmResolution::TableAction(float transition_rate) const {
  int32_t rate_class = 1;
  if (averages_.target < 0.5f * transition_rate) rate_class = 0;
  if (averages_.target >= transition_rate) rate_class = 2;
  Action action;
  const int32_t spatial = kSpatialAction[rate_class][content_class_];
  if (spatial != 1) action.spatial = spatial == 4 ? kHalf : kThreeQuarters;
  const int32_t temporal = kTemporalAction[rate_class][content_class_];
  if (temporal != 1) action.temporal = temporal == 2 ? kHalfRate : kTwoThirds;
  return action;
}

void VCMQmResolution::AdjustAction(Action* action) const {
  constexpr Action kFewerPictures{kNoChangeSpatial, kTwoThirds};
  constexpr Action kSmallerPictures{kThreeQuarters, kNoChangeTemporal};
  const auto spatial = [&] { return action->spatial != kNoChangeSpatial; };
  const auto temporal = [&] { return action->temporal != kNoChangeTemporal; };
  if (texture_ == kMedium && motion_ != kHigh && spatial() && frame_rate_level_ == 3) {
    *action = kFewerPictures;
  }
  if (motion_ == kLow && texture_ == kLow && frame_rate_level_ <= 1 && temporal()) {
    *action = kSmallerPictures;
  }
  if (spatial() && spatial_history_[0] == kHalf && frame_rate_level_ != 0) {
    *action = kFewerPictures;
  }
  // Layers have their frame rates already.
  if (layers_ > 2 && temporal()) *action = kSmallerPictures;
  if (HasOddResult(action->spatial)) *action = kFewerPictures;
}

bool VCMQmResolution::HasOddResult(Spatial spatial) const {
  if (spatial == kThreeQuarters) return (width_ * 3 / 4 | height_ * 3 / 4) & 1;
  return spatial == kHalf && ((width_ / 2 | height_ / 2) & 1);
}

void VCMQmResolution::ConstrainAction(Action* action) const {
  const Factors factors = FactorsOf(*action);
  const float spatial = state_dec_factor_spatial_ * factors.width * factors.height;
  const float temporal = state_dec_factor_temporal_ * factors.temporal;
  if (width_ * height_ <= kSmallestPicture || spatial > kMaxSpatialDown) {
    action->spatial = kNoChangeSpatial;
  }
  if (averages_.frame_rate <= kLowestFrameRate || temporal > kMaxTempDown) {
    action->temporal = kNoChangeTemporal;
  }
  if (spatial * temporal > kMaxTotalDown) {
    if (action->spatial != kNoChangeSpatial) {
      action->spatial = kNoChangeSpatial;
    } else {
      action->temporal = kNoChangeTemporal;
    }
  }
}

// Two reductions to three quarters become one to a half, which gives simpler sizes.
void VCMQmResolution::JoinThreeQuarters(Action* action) {
  if (action->spatial != kThreeQuarters) return;
  const auto earlier = std::find(spatial_history_.begin(), spatial_history_.end(), kThreeQuarters);
  if (earlier == spatial_history_.end()) return;
  const float state = state_dec_factor_spatial_;
  state_dec_factor_spatial_ /= 16.0f / 9;
  Action joined = *action;
  joined.spatial = kHalf;
  ConstrainAction(&joined);
  if (joined.spatial != kHalf) {
    state_dec_factor_spatial_ = state;
    return;
  }
  *action = joined;
  Remove(&spatial_history_, earlier);
  // The half starts from the size before the earlier reduction.
  width_ = static_cast<uint16_t>(width_ * 4 / 3);
  height_ = static_cast<uint16_t>(height_ * 4 / 3);
}

void VCMQmResolution::SetCodecResolution(const Factors& factors, VCMResolutionScale* scale) {
  const auto side = [](uint16_t now, float factor, uint16_t native) {
    const int32_t scaled = FloatToInt32(now / factor + 0.5f);
    return static_cast<uint16_t>(std::min<int32_t>(scaled, native) & ~1);
  };
  if (factors.width != 1) {
    scale->change_spatial = true;
    scale->codec_width = side(width_, factors.width, native_width_);
    scale->codec_height = side(height_, factors.height, native_height_);
  }
  if (factors.temporal != 1) {
    scale->change_temporal = true;
    scale->frame_rate = temporal_history_[0] == kNoChangeTemporal
                            ? native_frame_rate_
                            : averages_.frame_rate / factors.temporal + 0.5f;
  }
  state_dec_factor_spatial_ =
      std::clamp(state_dec_factor_spatial_ * factors.width * factors.height, 1.0f, kMaxSpatialDown);
  state_dec_factor_temporal_ =
      std::clamp(state_dec_factor_temporal_ * factors.temporal, 1.0f, kMaxTempDown);
}

}  // namespace OrvanRTC
