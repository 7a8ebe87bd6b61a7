// The quadrature-mirror filter bank that parts a frame into its lower and its upper half band, and
// joins them again. Both together delay by 63 samples.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_FILTER_BANK_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_FILTER_BANK_H_

#include <cstdint>

namespace OrvanRTC {

inline constexpr int kZelkMaxApiFrame = 640;  // 20 ms at 32 kHz
inline constexpr int kZelkMaxBandFrame = kZelkMaxApiFrame / 2;
inline constexpr int kZelkQmfTaps = 64;

struct ZelkQmfSplitState {
  int16_t memory[kZelkQmfTaps - 1];  // the last input samples, halved
};

struct ZelkQmfMergeState {
  int16_t low[kZelkQmfTaps / 2];  // the last samples of each band
  int16_t high[kZelkQmfTaps / 2];
};

// length is even, at most kZelkMaxApiFrame; each band has half as many samples. `low` may be the
// input.
void ZelkQmfSplit(ZelkQmfSplitState* state, const int16_t* in, int length, int16_t* low,
                  int16_t* high);

// `out` may be the lower band.
void ZelkQmfMerge(ZelkQmfMergeState* state, const int16_t* low, const int16_t* high, int length,
                  int16_t* out);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_FILTER_BANK_H_
