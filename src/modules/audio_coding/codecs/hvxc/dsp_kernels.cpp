/*
 * Provides the Fourier transforms, window, rounding and resampling used on speech spectra. The
 * inverse transform and the magnitude and phase routine both run through the forward transform,
 * which takes its angles from a table built on first use. Resampling oversamples its input by 8
 * with a fixed filter, then interpolates linearly between neighbouring points on a rounded integer
 * grid.
 */
#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>

namespace OrvanRTC {
namespace {

// cos and sin of the angles of one butterfly group, for every span 2, 4 ... 2048; those of span L
// start at L / 2. The angles are sums of floats, not products.
struct Twiddles {
  float cosine[1 << kHvxcMaxFftLog2];
  float sine[1 << kHvxcMaxFftLog2];

  Twiddles() {
    // Span 2 fills index 1, span 4 indices 2 and 3, and span 2048 indices 1024 to 2047, so no two
    // spans overlap.
    for (int span = 2; span <= 1 << kHvxcMaxFftLog2; span *= 2) {
      const float step = static_cast<float>(2 * std::numbers::pi) / static_cast<float>(span);
      float angle = 0;
      for (int j = 0; j < span / 2; ++j, angle += step) {
        cosine[span / 2 + j] = static_cast<float>(std::cos(static_cast<double>(angle)));
        sine[span / 2 + j] = static_cast<float>(std::sin(static_cast<double>(angle)));
      }
    }
  }
};

// Puts the transform's output in natural order. j is the bit-reversed i, counted up by adding 1 at
// the top bit and carrying downwards: for size 8 it runs 4, 2, 6, 1.
void ReverseBits(float* real, float* imaginary, int size) {
  for (int i = 1, j = 0; i < size; ++i) {
    int bit = size / 2;
    for (; j & bit; bit /= 2) j ^= bit;
    j |= bit;
    // Swaps each pair once; without the test the second visit would undo the first.
    if (i < j) {
      std::swap(real[i], real[j]);
      std::swap(imaginary[i], imaginary[j]);
    }
  }
}

// Interpolation by 8: a windowed sinc over 8 input values.
constexpr int kPhases = 8;
constexpr int kTaps = 8 * kPhases + 1;

std::array<float, kTaps> MakeInterpolationFilter() {
  std::array<float, kTaps> taps;
  for (int k = 0; k < kTaps; ++k) {
    // The sinc is zero at every eighth tap from the centre, so input points pass through
    // practically unchanged.
    const double x = std::numbers::pi * (k - kTaps / 2) / kPhases;
    const double window = 0.5 * (1 - std::cos(2 * std::numbers::pi * k / (kTaps - 1)));
    // The centre is set directly, since sin(x) / x would be 0 / 0 there.
    taps[k] = static_cast<float>(k == kTaps / 2 ? 1.0 : std::sin(x) / x * window);
  }
  return taps;
}

}  // namespace

void hvxc_fft(float* real, float* imaginary, int log2_size) {
  static const Twiddles twiddles;
  const int size = 1 << log2_size;
  // Goes from the widest span to the narrowest, which leaves the results in bit-reversed order for
  // ReverseBits. log2_size above 11 would read past the tables.
  for (int span = size; span >= 2; span /= 2) {
    const int half = span / 2;
    const float* cosine = twiddles.cosine + half;
    const float* sine = twiddles.sine + half;
    for (int group = 0; group < size; group += span) {
      float* __restrict re = real + group;
      float* __restrict im = imaginary + group;
      for (int j = 0; j < half; ++j) {
        // Both differences must be taken before the sums overwrite the upper inputs.
        const float re_difference = re[j] - re[j + half];
        const float im_difference = im[j] - im[j + half];
        re[j] += re[j + half];
        im[j] += im[j + half];
        re[j + half] = re_difference * cosine[j] + im_difference * sine[j];
        im[j + half] = im_difference * cosine[j] - re_difference * sine[j];
      }
    }
  }
  ReverseBits(real, imaginary, size);
}

void hvxc_ifft(float* real, float* imaginary, int log2_size) {
  const int size = 1 << log2_size;
  // Conjugating before and after a forward transform gives the inverse; the second conjugation is
  // the negative scale below.
  for (int i = 0; i < size; ++i) imaginary[i] = -imaginary[i];
  hvxc_fft(real, imaginary, log2_size);
  const float scale = 1.0f / static_cast<float>(size);  // exact
  for (int i = 0; i < size; ++i) {
    real[i] *= scale;
    imaginary[i] *= -scale;
  }
}

void hvxc_fft256_mag_phase(const float* input, float* magnitude, float* phase, float* real_work,
                           float* imaginary_work) {
  std::copy_n(input, 256, real_work);
  std::fill_n(imaginary_work, 256, 0.0f);
  hvxc_fft(real_work, imaginary_work, 8);
  for (int i = 0; i < 256; ++i) {
    const float re = real_work[i];
    const float im = imaginary_work[i];
    magnitude[i] = std::sqrt(re * re + im * im);
    // Done after the magnitude, so that stays exact. An empty bin gets phase 0 even if its real
    // part is -0, for which atan2 could return pi.
    if (re == 0) real_work[i] = 1e-8f;
    phase[i] = std::atan2(im, real_work[i]);
  }
}

void hvxc_hamming_window(float* window, int length) {
  float energy = 0;
  for (int i = 0; i < length; ++i) {
    // Needs a length of at least 2, or the divisor is 0.
    const double angle = 2 * std::numbers::pi * i / (length - 1);
    window[i] = static_cast<float>(0.54 - 0.46 * std::cos(angle));
    energy += window[i] * window[i];
  }
  const float norm = std::sqrt(energy);
  for (int i = 0; i < length; ++i) window[i] /= norm;
}

int32_t hvxc_round(float value) {
  // Halves go up: 2.5 gives 3 and -2.5 gives -2. In float, the sum for a value just below 0.5
  // could itself round to 1.
  return static_cast<int32_t>(std::floor(static_cast<double>(value) + 0.5));
}

void hvxc_vector_mul(const float* a, const float* b, float* product, int count) {
  for (int i = 0; i < count; ++i) product[i] = a[i] * b[i];
}

void dimension_convert(const float* values, int last, float step_in, float step_out, float* output,
                       int last_output) {
  static const std::array<float, kTaps> filter = MakeInterpolationFilter();
  // The oversampled value at index k / 8; nothing lies before the first value.
  const auto oversampled = [&](int k) {
    const int i = k / kPhases;
    const int phase = k % kPhases;
    float sum = 0;
    // Up to eight inputs around the point are used. For k = 11, i is 1 and phase 3, so t starts at
    // -1 and values 0 to 5 contribute, with indices beyond last repeating the last value.
    for (int t = std::max(-3, -i); t <= 4; ++t) {
      sum += values[std::min(i + t, last)] * filter[kTaps / 2 + kPhases * t - phase];
    }
    return sum;
  };
  // At least 1 when step_in is at least 8, so neighbouring rounded positions differ and length
  // below is not 0.
  const float fine_step = step_in / kPhases;
  const auto position = [&](int k) { return hvxc_round(static_cast<float>(k) * fine_step); };

  // Output points never go back, so k only moves forward and one pass is enough. With step_in 22.1
  // the positions are 0, 3, 6, 8, 11; point 10 lies 2/3 of the way from 8 to 11.
  int k = 0;  // the segment from k to k + 1 holds the output point
  for (int j = 0; j <= last_output; ++j) {
    const int32_t point = hvxc_round(static_cast<float>(j) * step_out);
    while (position(k + 1) <= point && k < kPhases * last + kPhases - 1) ++k;
    const int32_t start = position(k);
    const int32_t length = position(k + 1) - start;
    // Points past the final segment are held at its end instead of being extrapolated.
    const int32_t offset = std::min(point - start, length);
    const float value = oversampled(k);
    const float weight = static_cast<float>(offset) / static_cast<float>(length);
    output[j] = offset == 0 ? value : value + (oversampled(k + 1) - value) * weight;
  }
}

}  // namespace OrvanRTC
