// Rate converter in fixed point for 21 integer ratios, such as those among 8, 16, 22, 32, 44 and
// 48 kHz.
#ifndef COMMON_AUDIO_RESAMPLER_RESAMPLER_H_
#define COMMON_AUDIO_RESAMPLER_RESAMPLER_H_

#include <cstdint>

#include "common_audio/resampler/block_converters.h"

namespace OrvanRTC {

// High nibble: channels; low nibble: 0 synchronous, 1 asynchronous, which is never served.
enum ResamplerType : int32_t {
  kResamplerSynchronous = 0x10,
  kResamplerAsynchronous = 0x11,
  kResamplerSynchronousStereo = 0x20,
  kResamplerAsynchronousStereo = 0x21,
  kResamplerInvalid = 0xFF,
};

class Resampler {
 public:
  Resampler() = default;  // unconfigured: Push fails until Reset
  Resampler(int in_hz, int out_hz, ResamplerType type) { Reset(in_hz, out_hz, type); }

  // 0, or -1 for a ratio that is not served; Push then fails.
  int Reset(int in_hz, int out_hz, ResamplerType type);
  // Keeps state when the type and both rates in kHz are the same as before.
  int ResetIfNeeded(int in_hz, int out_hz, ResamplerType type);

  // Lengths count the samples of all channels. 0, or -1 when the input breaks the ratio's block
  // rule (multiples of 10 ms always pass) or the output would not fit.
  int Push(const int16_t* in, int in_length, int16_t* out, int out_capacity, int* out_length);

 private:
  struct Mode;
  static constexpr int kMaxStages = 3;
  static const Mode kModes[];

  // Converts one chunk of one channel; returns the samples written.
  int Convert(const int16_t* in, int length, int16_t* out, int channel);

  int32_t stage_states_[2][kMaxStages][kMaxConverterState] = {};  // by channel
  int32_t in_khz_ = 0;
  int32_t out_khz_ = 0;
  const Mode* mode_ = nullptr;
  ResamplerType type_ = kResamplerInvalid;
};

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_RESAMPLER_RESAMPLER_H_
