// Turns loss, delay and rates into settings for the protection of standard packets.
#ifndef MODULES_VIDEO_CODING_MAIN_RATES_LOSS_PROTECTION_H_
#define MODULES_VIDEO_CODING_MAIN_RATES_LOSS_PROTECTION_H_

#include <cstdint>
#include <memory>

#include "common_video/exponential_filter.h"
#include "modules/video_coding/main/recent_maximum.h"

namespace OrvanRTC {

enum ProtectionMethodType : int32_t { kNackMethod = 0, kFecMethod = 1, kNackFecMethod = 2 };

// What a method decides by.
struct VCMProtectionParameters {
  int32_t round_trip_ms = 0;
  float loss = 0;  // 0..1
  float kbps = 0;
  float packets_per_frame = 0;
  float packets_per_key_frame = 0;
  float frame_rate = 0;
  float key_frame_size = 0;        // bytes; read by no method, like the next one
  float residual_packet_loss = 0;  // 0..255
  uint16_t width = 0;
  uint16_t height = 0;
  int32_t layers = 1;
};

// Resends lost packets only; the base of the others.
class VCMProtectionMethod {
 public:
  explicit VCMProtectionMethod(ProtectionMethodType type) : type_(type) {}
  virtual ~VCMProtectionMethod() = default;
  virtual void UpdateParameters(const VCMProtectionParameters& parameters);

  ProtectionMethodType type() const { return type_; }
  float RequiredBitRate() const { return required_kbps_; }  // the protection's cost in kbit/s
  // Protection packets per media packet, in 1/255.
  uint8_t KeyFactor() const { return static_cast<uint8_t>(key_factor_); }
  uint8_t DeltaFactor() const { return static_cast<uint8_t>(delta_factor_); }
  bool KeyUnequalProtection() const { return false; }
  bool DeltaUnequalProtection() const { return delta_unequal_protection_; }
  int32_t MaxFramesFec() const { return max_frames_; }  // protected together

 protected:
  const ProtectionMethodType type_;
  float required_kbps_ = 0;
  int32_t key_factor_ = 0;
  int32_t delta_factor_ = 0;
  bool delta_unequal_protection_ = true;  // until there is something to protect
  int32_t max_frames_ = 1;
};

// Sends protection packets.
class VCMFecMethod : public VCMProtectionMethod {
 public:
  explicit VCMFecMethod(ProtectionMethodType type = kFecMethod) : VCMProtectionMethod(type) {}
  void UpdateParameters(const VCMProtectionParameters& parameters) override;

 protected:
  void ComputeFactors(const VCMProtectionParameters& parameters);
  float ResidualLoss(const VCMProtectionParameters& parameters) const;  // 0..1
  void ConvertFactors();  // from a share of all packets to one of the media packets

  float cost_correction_ = 1;
};

// Both, as the round trip allows.
class VCMNackFecMethod final : public VCMFecMethod {
 public:
  VCMNackFecMethod() : VCMFecMethod(kNackFecMethod) {}
  void UpdateParameters(const VCMProtectionParameters& parameters) override;
};

// Collects what the methods decide by. Not thread-safe.
class VCMLossProtectionLogic {
 public:
  explicit VCMLossProtectionLogic(int64_t now_ms) { Reset(now_ms); }

  // False when it is the selected one already.
  bool SetMethod(ProtectionMethodType type);
  void RemoveMethod(ProtectionMethodType type);  // nothing when another one is selected
  const VCMProtectionMethod* SelectedMethod() const { return method_.get(); }
  void UpdateMethod();

  void UpdateRtt(uint32_t round_trip_ms) {
    parameters_.round_trip_ms = static_cast<int32_t>(round_trip_ms);
  }
  void UpdateBitRate(float kbps) { parameters_.kbps = kbps; }
  void UpdateFrameRate(float frame_rate) { parameters_.frame_rate = frame_rate; }
  void UpdateFrameSize(uint16_t width, uint16_t height) {
    parameters_.width = width;
    parameters_.height = height;
  }
  void UpdateNumLayers(int32_t layers) { parameters_.layers = layers == 0 ? 1 : layers; }
  void UpdateKeyFrameSize(float bytes) { parameters_.key_frame_size = bytes; }
  void UpdateResidualPacketLoss(float loss) { parameters_.residual_packet_loss = loss; }
  void UpdateFilteredLossPr(uint8_t loss) { parameters_.loss = static_cast<float>(loss) / 255; }
  void UpdatePacketsPerFrame(float packets, int64_t now_ms);
  void UpdatePacketsPerFrameKey(float packets, int64_t now_ms);

  enum LossFilter { kNoFilter, kAverageFilter, kMaximumFilter };
  // The maximum is that of the last 10 s.
  uint8_t FilteredLoss(int64_t now_ms, LossFilter filter, uint8_t loss);

  void Reset(int64_t now_ms);  // the selected method stays

 private:
  std::unique_ptr<VCMProtectionMethod> method_;
  VCMProtectionParameters parameters_;
  int64_t last_loss_update_ms_ = 0;
  int64_t last_packets_update_ms_ = 0;
  int64_t last_key_packets_update_ms_ = 0;
  ExponentialFilter loss_{0.9999f};
  ExponentialFilter packets_per_frame_{0.9999f};
  ExponentialFilter packets_per_key_frame_{0.9999f};
  RecentMaximum recent_losses_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RATES_LOSS_PROTECTION_H_
