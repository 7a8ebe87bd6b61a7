// Stretches the far end when the sound card plays and records with clocks that differ slightly.
#ifndef MODULES_AUDIO_PROCESSING_AEC_AEC_RESAMPLER_H_
#define MODULES_AUDIO_PROCESSING_AEC_AEC_RESAMPLER_H_

#include <cstdint>

namespace OrvanRTC {

class AecResampler {
 public:
  static constexpr int kMaxInput = 160;
  static constexpr int kMaxOutput = 2 * kMaxInput + 1;  // at a skew of -0.5

  explicit AecResampler(int device_rate_hz = 48000) : device_rate_hz_(device_rate_hz) {}

  // raw_skew: samples by which the clocks drifted apart in this block, at the device's rate. The
  // skew is estimated once, from the first 400 blocks, and is 0 until then. False when the
  // estimate fails.
  bool GetSkew(int raw_skew, float* skew);
  // skew is relative and above -1; returns the number of samples written.
  int ResampleLinear(const int16_t* in, int count, float skew, int16_t out[kMaxOutput]);

 private:
  static constexpr int kSkewBlocks = 400;

  bool EstimateSkew();

  int device_rate_hz_;
  int raw_skews_[kSkewBlocks] = {};
  int count_ = 0;
  bool is_estimated_ = false;
  float skew_ = 0;

  int16_t last_sample_ = 0;
  float position_ = 0;  // of the next output sample, counted from last_sample_
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_AEC_RESAMPLER_H_
