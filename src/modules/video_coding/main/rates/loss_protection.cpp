/*
 * Works out how much of the bit rate goes to protection and how strongly each kind of frame is
 * protected. VCMLossProtectionLogic gathers loss, delay, rates and packet counts, and UpdateMethod
 * hands them to the selected method, whose results stand still until then. The methods that send
 * protection packets first compute factors as a share of all packets in 1/255, take cost and
 * residual loss from that form, and only then convert it to a share of the media packets.
 */
#include "modules/video_coding/main/rates/loss_protection.h"

#include <algorithm>
#include <cmath>

#include "common/numbers.h"
#include "modules/video_coding/main/rates/protection_tables.h"

namespace OrvanRTC {
namespace {

constexpr float kPayloadBits = 8 * 1460;
constexpr int32_t kMostProtection = 128;
constexpr int32_t kLeastProtection = 51;  // of a frame in several packets
constexpr float kKeyFrameBoost = 2;
constexpr int32_t kLowRoundTripMs = 20;
constexpr int32_t kHighRoundTripMs = 200;
constexpr int32_t kMaxFramesFec = 6;

int32_t LayersOf(const VCMProtectionParameters& parameters) {
  return std::clamp(parameters.layers, 1, 4);
}

// kbit of the lowest layer's frame; 0 without a frame rate.
int32_t BitsPerFrame(const VCMProtectionParameters& parameters) {
  // Indexed by layers - 1; the lowest of n layers runs at the frame rate divided by 2^(n-1). At
  // 600 kbit/s, 30 frames/s and two layers that is 600 * 0.6 / 15 = 24 kbit a frame.
  static constexpr float kLowestLayerShare[] = {1.0f, 0.6f, 0.4f, 0.25f};
  if (parameters.frame_rate <= 0) return 0;
  const int32_t layers = LayersOf(parameters);
  const float frame_rate = parameters.frame_rate / static_cast<float>(1 << (layers - 1));
  return FloatToInt32(parameters.kbps * kLowestLayerShare[layers - 1] / frame_rate);
}

float PacketsOf(int32_t kbit) { return static_cast<float>(kbit) * 1000 / kPayloadBits; }

uint8_t Rounded(float value) { return FloatTo<uint8_t>(value + 0.5f); }

int32_t LossOf(const VCMProtectionParameters& parameters) {
  return FloatTo<uint8_t>(255 * parameters.loss);
}

int32_t RateIndex(int32_t rate) { return std::clamp((rate - 5) / 5, 0, kProtectionRates - 1); }

// Resends have to fit into the same rate: at 1000 kbit/s and a loss of 0.25, 800 go to media and
// 200, a quarter of that, to resends.
float NackCost(float kbps, float loss) { return kbps * loss / (1 + loss); }

// A factor of 51 is one packet in five, so one per four media packets: 255 * 51 / 204 gives 64.
// Factors come in capped at 128, which keeps the divisor above zero; the result is held to 255
// because KeyFactor and DeltaFactor return a byte.
int32_t ShareOfMedia(int32_t factor) {
  const auto share = static_cast<float>(factor);
  return std::min(255, FloatToInt32(255 * share / (255 - share) + 0.5f));
}

}  // namespace

void VCMProtectionMethod::UpdateParameters(const VCMProtectionParameters& parameters) {
  required_kbps_ = NackCost(parameters.kbps, parameters.loss);
}

void VCMFecMethod::ComputeFactors(const VCMProtectionParameters& parameters) {
  key_factor_ = delta_factor_ = 0;
  const int32_t loss = LossOf(parameters);
  const int32_t pixels = parameters.width * parameters.height;
  if (loss == 0 || pixels == 0 || parameters.frame_rate <= 0) return;

  const int32_t kbit_per_frame = BitsPerFrame(parameters);
  const float size = static_cast<float>(pixels) / (704 * 576);
  // The table is entered with a rate adjusted to the picture size: 24 kbit counts as about 36 at
  // 352x288, and as less than 24 above 704x576.
  const int32_t rate = FloatTo<uint16_t>(static_cast<float>(kbit_per_frame) / std::pow(size, 0.3f));
  const int32_t column = std::min(loss, kMaxProtectionLoss);
  const float packets = PacketsOf(kbit_per_frame);

  int32_t delta = ProtectionFactor(RateIndex(rate), column);
  if (Rounded(packets) > 0) delta = std::max(delta, kLeastProtection);
  delta_factor_ = std::min(delta, kMostProtection);

  const int32_t frame_packets = Rounded(parameters.packets_per_frame);
  const int32_t key_packets = Rounded(parameters.packets_per_key_frame);
  // A whole number and at least 2, even before a key frame was measured. With a rate of 24, a
  // boost of 2 gives index 1 + 43 / 5 = 9 for key frames, against 3 for delta frames.
  const int32_t boost = std::max(2, frame_packets > 0 ? key_packets / frame_packets : 1);
  const int32_t key_rate_index = std::clamp(1 + (boost * rate - 5) / 5, 0, kProtectionRates - 1);
  const int32_t boosted_delta = FloatToInt32(kKeyFrameBoost * static_cast<float>(delta_factor_));
  key_factor_ = std::min(
      std::max({column, boosted_delta, ProtectionFactor(key_rate_index, column)}), kMostProtection);

  // Of few packets a small share is none at all.
  const float parity = 0.5f + static_cast<float>(delta_factor_) * (1 + packets + 0.5f) / 255;
  cost_correction_ = 1;
  // The cost counts in full, by half or not at all: factor 51 with 0.6 packets gives 0.5 + 51 *
  // 2.1 / 255 = 0.92, hence half.
  if (delta_factor_ < 85) cost_correction_ = parity < 0.9f ? 0 : parity < 1.1f ? 0.5f : 1;
  delta_unequal_protection_ = false;
}

float VCMFecMethod::ResidualLoss(const VCMProtectionParameters& parameters) const {
  int32_t recovery = 0;
  if (parameters.frame_rate > 0) {
    const int32_t kbit = FloatTo<uint16_t>(parameters.kbps / parameters.frame_rate);
    const int32_t total = std::min(255, 1 + Rounded(PacketsOf(kbit)));
    // Whole packets only: of five, factor 51 makes one parity packet and leaves four source
    // packets; of four it makes none, and nothing is recovered.
    const int32_t parity = delta_factor_ * total / 255;
    const int32_t source = total - parity;
    if (parity > 0 && source > 0) {
      recovery = AverageRecovery(
          std::min(parity, kMaxProtectedPackets), std::min(source, kMaxProtectedPackets),
          std::min(FloatToInt32(255 * parameters.loss + 0.5f), kMaxProtectionLoss));
    }
  }
  return static_cast<float>(LossOf(parameters) - recovery) / 255;
}

void VCMFecMethod::ConvertFactors() {
  key_factor_ = ShareOfMedia(key_factor_);
  delta_factor_ = ShareOfMedia(delta_factor_);
}

void VCMFecMethod::UpdateParameters(const VCMProtectionParameters& parameters) {
  ComputeFactors(parameters);
  // Has to precede ConvertFactors, since the cost is a share of the total rate.
  required_kbps_ = parameters.kbps * static_cast<float>(delta_factor_) / 255 * cost_correction_;
  ConvertFactors();
}

void VCMNackFecMethod::UpdateParameters(const VCMProtectionParameters& parameters) {
  ComputeFactors(parameters);
  // Lost packets are back sooner than protection would help.
  if (parameters.round_trip_ms < kLowRoundTripMs) delta_factor_ = 0;
  const float residual_loss = ResidualLoss(parameters);

  const int32_t layers = LayersOf(parameters);
  if (layers > 2) {
    max_frames_ = 1;
  } else {
    // Frames of the lowest layer that pass in two round trips: 30 frames/s in one layer and 50 ms
    // give 3.
    const float frames = 2 * parameters.frame_rate / static_cast<float>(1 << (layers - 1)) *
                         static_cast<float>(parameters.round_trip_ms) / 1000;
    max_frames_ = std::clamp(FloatToInt32(frames + 0.5f), 1, kMaxFramesFec);
  }

  // Small frames are cheaper to send again.
  const int32_t pixels = parameters.width * parameters.height;
  const int32_t smallest_frame = pixels <= 352 * 288 ? 400 : pixels > 640 * 480 ? 1000 : 700;
  const int64_t frame_bytes = int64_t{BitsPerFrame(parameters)} * 1000 / 8;
  if (frame_bytes < smallest_frame && layers < 3 && parameters.round_trip_ms < kHighRoundTripMs) {
    key_factor_ = delta_factor_ = 0;
  }

  required_kbps_ = parameters.kbps * static_cast<float>(delta_factor_) / 255 * cost_correction_ +
                   NackCost(parameters.kbps, residual_loss);
  ConvertFactors();
}

bool VCMLossProtectionLogic::SetMethod(ProtectionMethodType type) {
  if (method_ && method_->type() == type) return false;
  switch (type) {
    case kNackMethod:
      method_ = std::make_unique<VCMProtectionMethod>(kNackMethod);
      break;
    case kFecMethod:
      method_ = std::make_unique<VCMFecMethod>();
      break;
    case kNackFecMethod:
      method_ = std::make_unique<VCMNackFecMethod>();
      break;
  }
  // The new method has factors of 0 until UpdateMethod runs, so true tells the caller to run it.
  return true;
}

void VCMLossProtectionLogic::RemoveMethod(ProtectionMethodType type) {
  if (method_ && method_->type() == type) method_.reset();
}

void VCMLossProtectionLogic::UpdateMethod() {
  if (!method_) return;
  parameters_.packets_per_frame = packets_per_frame_.Value();
  parameters_.packets_per_key_frame = packets_per_key_frame_.Value();
  method_->UpdateParameters(parameters_);
}

void VCMLossProtectionLogic::UpdatePacketsPerFrame(float packets, int64_t now_ms) {
  // The filter gets the time since the last sample, so the timestamp has to move on afterwards, or
  // the next call would count that time twice.
  packets_per_frame_.Apply(static_cast<float>(now_ms - last_packets_update_ms_), packets);
  last_packets_update_ms_ = now_ms;
}

void VCMLossProtectionLogic::UpdatePacketsPerFrameKey(float packets, int64_t now_ms) {
  packets_per_key_frame_.Apply(static_cast<float>(now_ms - last_key_packets_update_ms_), packets);
  last_key_packets_update_ms_ = now_ms;
}

uint8_t VCMLossProtectionLogic::FilteredLoss(int64_t now_ms, LossFilter filter, uint8_t loss) {
  // Both filters take in each loss whichever one is asked for, so a change of filter finds its
  // history complete.
  recent_losses_.Add(loss, now_ms);
  loss_.Apply(static_cast<float>(now_ms - last_loss_update_ms_), loss);
  last_loss_update_ms_ = now_ms;
  if (filter == kAverageFilter) return Rounded(loss_.Value());
  return filter == kMaximumFilter ? static_cast<uint8_t>(recent_losses_.Get(now_ms)) : loss;
}

void VCMLossProtectionLogic::Reset(int64_t now_ms) {
  last_loss_update_ms_ = last_packets_update_ms_ = last_key_packets_update_ms_ = now_ms;
  loss_.Reset(0.9999f);
  packets_per_frame_.Reset(0.9999f);
  recent_losses_ = {};
}

}  // namespace OrvanRTC
