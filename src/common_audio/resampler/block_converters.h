// 10 ms blocks between two rates, in fixed point. States are zeroed before the first block.
#ifndef COMMON_AUDIO_RESAMPLER_BLOCK_CONVERTERS_H_
#define COMMON_AUDIO_RESAMPLER_BLOCK_CONVERTERS_H_

#include <cstdint>

namespace OrvanRTC {

// Set by Convert48To8: 8 words for the first halving, 16 for the low-pass, 8 for the fraction's
// history and 8 for the last halving.
constexpr int kMaxConverterState = 40;

using BlockConverter = void (*)(const int16_t* in, int16_t* out, int32_t* state);

// The converters divide the state differently, so a state filled by one must be zeroed before
// another uses it.
void Convert16To48(const int16_t* in, int16_t* out, int32_t* state);  // 160 -> 480
void Convert48To16(const int16_t* in, int16_t* out, int32_t* state);  // 480 -> 160
void Convert48To8(const int16_t* in, int16_t* out, int32_t* state);   // 480 -> 80
// 220 samples in 10 ms make this rate 22000 Hz.
void Convert16To22(const int16_t* in, int16_t* out, int32_t* state);  // 160 -> 220
void Convert22To16(const int16_t* in, int16_t* out, int32_t* state);  // 220 -> 160
void Convert22To8(const int16_t* in, int16_t* out, int32_t* state);   // 220 -> 80
void Convert8To22(const int16_t* in, int16_t* out, int32_t* state);   // 80 -> 220

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_RESAMPLER_BLOCK_CONVERTERS_H_
