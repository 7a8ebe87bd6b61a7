// Takes steady noise out of one channel, in fixed point: the noise of every frequency is followed
// through the lower quantile of its magnitude, and what does not stand out from it is damped.
#ifndef MODULES_AUDIO_PROCESSING_NS_NOISE_SUPPRESSOR_CORE_H_
#define MODULES_AUDIO_PROCESSING_NS_NOISE_SUPPRESSOR_CORE_H_

#include <cstdint>

namespace OrvanRTC {

struct NoiseSuppressorCore;

// Frequencies of the noise estimate at every rate; at 8000 Hz the upper ones are 0.
constexpr int32_t num_freq() { return 129; }

// All return 0 or -1, unless stated.
int32_t NoiseSuppressorCore_Create(NoiseSuppressorCore** instance);
int32_t NoiseSuppressorCore_Free(NoiseSuppressorCore* instance);
// At 8000, 16000 or 32000 Hz; starts afresh at level 0.
int32_t NoiseSuppressorCore_Init(NoiseSuppressorCore* instance, int32_t rate_hz);
// 0 damps noise by 6 dB at most, 1 by 12, 2 by 24 and 3 by 26.
int32_t NoiseSuppressorCore_SetPolicy(NoiseSuppressorCore* instance, int32_t level);

// One block of 10 ms, 160 samples (80 at 8000 Hz), which comes out 96 (48) samples later. The upper
// bands are needed at 32000 Hz only. All pointers may be the same.
int32_t NoiseSuppressorCore_Process(NoiseSuppressorCore* instance, const int16_t* band,
                                    const int16_t* upper_band, int16_t* out_band,
                                    int16_t* out_upper_band);

// The noise magnitudes of the last block in Q(*q), or null.
const uint32_t* NoiseSuppressorCore_NoiseEstimate(const NoiseSuppressorCore* instance, int32_t* q);
// Energy left over in relation to that of the noise, 0..64.
float NoiseSuppressorCore_SnrStatistic(const NoiseSuppressorCore* instance);
// Energy of the noise that is left over while nobody speaks.
float NoiseSuppressorCore_NoiseStatistic(const NoiseSuppressorCore* instance);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_NS_NOISE_SUPPRESSOR_CORE_H_
