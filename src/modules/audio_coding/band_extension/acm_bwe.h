// Widens 8 kHz speech to 16 kHz: guesses what the band above 4 kHz looked like from the band below,
// and fills it with the folded sound of the lower one.
#ifndef MODULES_AUDIO_CODING_BAND_EXTENSION_ACM_BWE_H_
#define MODULES_AUDIO_CODING_BAND_EXTENSION_ACM_BWE_H_

#include <cstdint>

#include "modules/audio_coding/band_extension/bwe_envelope.h"

namespace OrvanRTC {

// One mono stream, used by one thread at a time.
class AcmBwe {
 public:
  // Forgets all sound.
  void Init() { *this = AcmBwe(); }

  // Twice the samples at twice the rate; answers their number.
  int Upsample(const int16_t* input, int count, int16_t* output);

  // 160 upsampled samples in, 160 wide ones out, 10 ms later.
  int Process(const int16_t* input, int in_len, int16_t* output);

 private:
  static constexpr int kHalf = kBweNumSamples / 2;
  static constexpr int kLowPassOrder = 8;
  static constexpr int kHighPassOrder = 6;

  float MatchLevel(const float* narrow_lpc, const float* wide_lpc);
  void Synthesise(const float* excitation, const float* wide_lpc, float* high_band);
  void LimitLevel(const float* excitation, float* high_band);

  float low_pass_outputs_[kLowPassOrder] = {};  // this and the others: newest last
  float low_pass_inputs_[kLowPassOrder] = {};
  float high_pass_outputs_[kHighPassOrder] = {};
  float high_pass_inputs_[kHighPassOrder] = {};
  float residual_memory_[kBweNarrowOrder] = {};
  float synthesis_memory_[kBweWideOrder] = {};

  int16_t previous_input_[kHalf] = {};  // also the sound that the new band is added to
  float overlap_[kHalf] = {};           // second half of the last frame's high band
  float previous_lpc_[kBweNarrowOrder + 1] = {1};
  float smoothed_gain_ = 0;
  BweTransforms transforms_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_BAND_EXTENSION_ACM_BWE_H_
