// Signal functions that concealment, merging and time stretching share. Gains are Q14 (16384 is
// unity), slopes Q20 per sample, fs_mult is the sample rate / 8000.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_DSP_UTILS_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_DSP_UTILS_H_

#include <cstdint>

namespace OrvanRTC {
namespace DspUtils {

// Mixes a (share *mix_factor, falling by step a sample) with b.
void CrossFade(const int16_t* a, const int16_t* b, int length, int16_t* mix_factor, int16_t step,
               int16_t* output);

void MuteSignal(int16_t* signal, int slope, int length);

// Both return or leave the factor reached. Output may be the input.
int ApplyGainRamp(const int16_t* input, int length, int factor, int step, int16_t* output);
void UnmuteSignal(const int16_t* input, int length, int16_t* factor, int step, int16_t* output);

// Samples that DownsampleTo4k filters before the one that its first output stands for.
int DownsampleHistory(int sample_rate_hz);
// -1 for a rate that is none of the four.
int DownsampleTo4k(const int16_t* input, int input_length, int output_length, int sample_rate_hz,
                   bool compensate_delay, int16_t* output);

// Sum of squares, each shifted right before it is added; stays at the largest value when it would
// overflow.
int32_t ScaledEnergy(const int16_t* signal, int length, int shift);

// (input * gain) >> shift, rounded and saturated.
void ScaleSaturated(const int16_t* input, int length, int gain, int shift, int16_t* output);

// Fades the end of what was played into the beginning of what follows.
void FadeInto(const int16_t* next, int length, int16_t* played);

// Reads max_lag samples before signal. -1 when there is no lag to try.
int LagOfMinDistortion(const int16_t* signal, int min_lag, int max_lag, int length,
                       int32_t* distortion);

// Finds the highest peaks of a correlation at 4 kHz; their indices are refined to the full rate.
// For one peak the value behind the last one is read as well. Changes data.
void FindPeaks(int16_t* data, int length, int num_peaks, int fs_mult, int* peak_indices,
               int16_t* peak_values);

// Refines a peak at *index (4 kHz) to the full rate.
void ParabolicFit(const int16_t* points, int fs_mult, int* index, int16_t* value);

}  // namespace DspUtils
}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_DSP_UTILS_H_
