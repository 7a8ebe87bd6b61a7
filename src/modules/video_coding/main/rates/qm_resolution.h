// Chooses a smaller picture or a lower frame rate when the rate is too low for the content, and
// takes the choices back, last first, when it is high enough again.
#ifndef MODULES_VIDEO_CODING_MAIN_RATES_QM_RESOLUTION_H_
#define MODULES_VIDEO_CODING_MAIN_RATES_QM_RESOLUTION_H_

#include <array>
#include <cstdint>
#include <optional>

#include "common_video/video_content_metrics.h"

namespace OrvanRTC {

struct VCMResolutionScale {
  uint16_t codec_width = 640;
  uint16_t codec_height = 480;
  float frame_rate = 30;
  bool change_spatial = false;
  bool change_temporal = false;
};

// Not thread-safe. Rates are in kbit/s.
class VCMQmResolution {
 public:
  // -4 when the frame rate or a side is 0.
  int32_t Initialize(float kbps, float frame_rate, uint16_t width, uint16_t height, int32_t layers);
  void UpdateCodecParameters(float frame_rate, uint16_t width, uint16_t height);
  void UpdateContent(const std::optional<VideoContentMetrics>& metrics) { metrics_ = metrics; }
  void UpdateEncodedSize(uint32_t bytes);
  void UpdateRates(float target_kbps, float sent_kbps, float frame_rate, uint8_t packet_loss);
  // -7 before Initialize.
  int32_t SelectResolution(VCMResolutionScale* scale);
  void ResetRates();
  void ResetQM();
  void Reset();

 private:
  enum Spatial : int32_t { kNoChangeSpatial, kThreeQuarters, kHalf };
  enum Temporal : int32_t { kNoChangeTemporal, kTwoThirds, kHalfRate };
  enum Level : int32_t { kLow, kHigh, kMedium };
  enum EncoderState { kStable, kStressed, kEasy };

  struct Action {
    Spatial spatial = kNoChangeSpatial;
    Temporal temporal = kNoChangeTemporal;
    bool none() const { return spatial == kNoChangeSpatial && temporal == kNoChangeTemporal; }
  };

  // What a change does to each side and to the frame rate; above 1 is fewer.
  struct Factors {
    float width = 1;
    float height = 1;
    float temporal = 1;
  };
  static Factors FactorsOf(const Action& action);

  void ComputeContentClass();
  void ComputeRates();
  void ComputeEncoderState();

  float MaximumRate(float width_factor, float height_factor, float temporal_factor) const;
  float TransitionRate(const Factors& factors, float scale) const;

  bool GoUp(VCMResolutionScale* scale);
  bool MayGoUp(const Factors& factors) const;
  void Undo(const Action& action, VCMResolutionScale* scale);

  void GoDown(VCMResolutionScale* scale);
  Action TableAction(float transition_rate) const;
  void AdjustAction(Action* action) const;
  bool HasOddResult(Spatial spatial) const;
  void ConstrainAction(Action* action) const;
  void JoinThreeQuarters(Action* action);

  void SetCodecResolution(const Factors& factors, VCMResolutionScale* scale);

  std::optional<VideoContentMetrics> metrics_;  // long-term average
  uint16_t width_ = 0;
  uint16_t height_ = 0;
  float user_frame_rate_ = 0;
  uint16_t native_width_ = 0;
  uint16_t native_height_ = 0;
  float native_frame_rate_ = 0;
  int32_t image_type_ = 5;
  int32_t layers_ = 1;
  bool initialized_ = false;

  Level motion_ = kMedium;
  Level texture_ = kMedium;
  int32_t content_class_ = 0;  // 3 * motion + texture

  float target_ = 0;
  float frame_rate_ = 0;
  float kbit_per_frame_ = 0;
  float buffer_level_ = 0;  // kbit

  // Since the last selection.
  struct Sums {
    float target = 0;
    float frame_rate = 0;
    float mismatch = 0;       // of target and sent rate, relative
    float mismatch_sign = 0;  // 1 while less is sent than wanted
    float packet_loss = 0;
  };
  Sums sums_;
  Sums averages_;
  int32_t frames_ = 0;
  int32_t rate_updates_ = 0;
  int32_t low_buffer_frames_ = 0;
  float low_buffer_ratio_ = 0;
  int32_t frame_rate_level_ = 3;
  EncoderState state_ = kStable;

  // Both 1 at the native size and rate.
  float state_dec_factor_spatial_ = 1;
  float state_dec_factor_temporal_ = 1;
  std::array<Spatial, 10> spatial_history_{};  // newest first, like the next one
  std::array<Temporal, 10> temporal_history_{};
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RATES_QM_RESOLUTION_H_
