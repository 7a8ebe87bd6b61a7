// The stages that the fixed-point rate converter is chained from. Each carries on where its state
// stands; a state is zeroed before the first block. Inputs of a by-two stage in int32 are in Q15,
// those of a fractional stage in Q0.
#ifndef COMMON_AUDIO_RESAMPLER_RATE_STAGES_H_
#define COMMON_AUDIO_RESAMPLER_RATE_STAGES_H_

#include <cstdint>

namespace OrvanRTC {

// By two, with all-pass branches. length counts input samples; state has 8 numbers, 16 for LowPass.
void DownBy2(const int16_t* in, int length, int32_t* out, int32_t* state);  // to Q15
void DownBy2(const int32_t* in, int length, int16_t* out, int32_t* state);  // to Q0
void LowPass(const int16_t* in, int length, int32_t* out, int32_t* state);  // to Q0, same rate
void LowPass(const int32_t* in, int length, int32_t* out, int32_t* state);  // to Q0, same rate
void UpBy2(const int16_t* in, int length, int32_t* out, int32_t* state);    // to Q0
void UpBy2(const int32_t* in, int length, int16_t* out, int32_t* state);    // to Q0

// By a fraction, with short filters. `in` begins with the last eight samples of the block before;
// blocks counts groups of 3, 4, 11 or 16 new ones.
constexpr int kFractionHistory = 8;
void From48To32(const int32_t* in, int blocks, int32_t* out);  // to Q15
void From32To24(const int32_t* in, int blocks, int32_t* out);  // to Q15
void From44To32(const int32_t* in, int blocks, int32_t* out);  // to Q15
void From32To22(const int32_t* in, int blocks, int32_t* out);  // to Q15
void From32To22(const int32_t* in, int blocks, int16_t* out);  // to Q0

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_RESAMPLER_RATE_STAGES_H_
