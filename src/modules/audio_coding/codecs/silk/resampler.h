// Resamples 16-bit mono audio between any two rates from 8000 to 192000 Hz, in fixed point.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_RESAMPLER_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_RESAMPLER_H_

#include <cstdint>

namespace OrvanRTC {

struct SilkResamplerState {
  enum class Stage : int32_t { kCopy, kUp2HighQuality, kInterpolate, kDownFir };

  int32_t iir[6];
  int32_t fir[16];
  int32_t down2[2];
  Stage stage;
  int32_t high_quality_up2;  // inside the interpolating stage
  int32_t batch;             // input samples
  int32_t step_Q16;          // of the output position, in input samples
  int32_t phases;            // of the FIR table
  int32_t doubled;           // input doubled before interpolating, or halved before the FIR
  const int16_t* coefficients;
  int32_t pre_down[2];
  int32_t post_up[2];
  int32_t outer_batch;
  int32_t ratio_Q16;  // output / input
  int32_t pre_stages;
  int32_t post_stages;
  int32_t initialised;
};

// 0, or -1 if a rate is out of range.
int SilkResamplerInit(SilkResamplerState* state, int in_Hz, int out_Hz);
// 0, or -1 if the state was never initialised. Writes length * out_Hz / in_Hz samples.
int SilkResample(SilkResamplerState* state, int16_t* out, const int16_t* in, int length);

// The half-band down-sampler; length is even.
void SilkDownsample2(int32_t state[2], int16_t* out, const int16_t* in, int length);

// Down-samplers of the pitch analysis; each call starts from silence. length is a multiple of 3.
void SilkDownsample12To8(int16_t* out, const int16_t* in, int length);
void SilkDownsample24To8(int16_t* out, const int16_t* in, int length);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_RESAMPLER_H_
