// Numeric kernels that the encoder and the decoder share. None keeps state.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_DSP_KERNELS_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_DSP_KERNELS_H_

#include <cstdint>

namespace OrvanRTC {

inline constexpr int kHvxcMaxFftLog2 = 11;

// In-place complex transforms of 2^log2_size points, log2_size from 1 to 11. The forward one is not
// scaled, the inverse one divides by the size.
void hvxc_fft(float* real, float* imaginary, int log2_size);
void hvxc_ifft(float* real, float* imaginary, int log2_size);

// Magnitude and phase of every bin of a real block. All arrays have 256 values; the work arrays
// hold the spectrum afterwards, with real parts of 0 replaced by 1e-8.
void hvxc_fft256_mag_phase(const float* input, float* magnitude, float* phase, float* real_work,
                           float* imaginary_work);

// Symmetric Hamming window of unit energy.
void hvxc_hamming_window(float* window, int length);

int32_t hvxc_round(float value);  // floor(value + 0.5)

void hvxc_vector_mul(const float* a, const float* b, float* product, int count);

// Resamples values[0..last] (last at least 0), which lie step_in apart, to output[0..last_output],
// which lie step_out apart, both from position 0 on in units of 4000 / 1024 Hz; step_in is at least
// 8. Band-limited by an interpolation by 8, linear between its points; the last value goes on
// beyond the end.
void dimension_convert(const float* values, int last, float step_in, float step_out, float* output,
                       int last_output);

// Steps of the two grids between which spectral envelopes are converted.
inline constexpr int kHvxcEnvelopePoints = 44;
inline constexpr float kHvxcEnvelopeStep = 972.8f / kHvxcEnvelopePoints;
constexpr float HvxcHarmonicStep(float pitch) { return 2048.0f / pitch; }

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_DSP_KERNELS_H_
