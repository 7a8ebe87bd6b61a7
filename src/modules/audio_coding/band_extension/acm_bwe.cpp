/*
 * Doubles the sample rate of narrow-band speech and then fills the empty upper band. Upsample
 * stuffs zeros between the samples and low-passes the result. Process takes that result in blocks
 * of 160, analyses it in windows of 320 that overlap by half, predicts a wide envelope from the
 * narrow one, mirrors the residual upwards and shapes it with that envelope. The new band is added
 * to the previous block. Filter memories, coefficients, gain and overlap live on between calls, so
 * blocks must come in order and Init belongs between streams.
 */
#include "modules/audio_coding/band_extension/acm_bwe.h"

#include <algorithm>
#include <cmath>

#include "common/numbers.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

// Passes up to 4 kHz at 16 kHz.
constexpr float kLowPassZeros[] = {0.028845899f, 0.10701666f, 0.24554078f, 0.3826561f,  0.44314703f,
                                   0.3826561f,   0.24554078f, 0.10701666f, 0.028845899f};
// Element 0 is the implied leading 1. FilterPoles starts at index 1 and does not divide by it, so
// a set with another leading value must be normalised first.
constexpr float kLowPassPoles[] = {1,           -1.0923305f, 2.7341287f,   -2.3219602f, 2.568825f,
                                   -1.5574294f, 0.90622568f, -0.31868592f, 0.075318843f};
// Passes from 3.8 kHz on.
constexpr float kHighPassZeros[] = {0.08620213f, -0.23101638f, 0.42652228f, -0.49685594f,
                                    0.42652228f, -0.23101638f, 0.08620213f};
constexpr float kHighPassPoles[] = {1,          0.61579299f, 1.9713942f, 1.1104568f,
                                    1.2396973f, 0.48852503f, 0.23014662f};

constexpr float kTiny = 1e-6f;
constexpr float kSilentResidual = 0.008f;
constexpr int kFirstGainBin = 4;  // 500 to 3200 Hz in steps of 125
constexpr int kLastGainBin = 25;
constexpr float kMaxGain = 8;
constexpr float kMaxHighBand = 0.15f;
constexpr float kMaxSynthesisGain = 20;

// output[n] = sum of zeros[k] * input[n - k]; memory holds the last inputs of the previous call.
template <int kOrder>
void FilterZeros(const float* zeros, const float* input, int count, float* memory, float* output) {
  // History and new samples lie in one row, so input[n - k] reaches into the previous call without
  // a branch. count may be at most kBweNumSamples.
  float line[kOrder + kBweNumSamples];
  std::copy_n(memory, kOrder, line);
  std::copy_n(input, count, line + kOrder);
  std::fill_n(output, count, 0.0f);
  for (int k = 0; k <= kOrder; ++k) {
    for (int n = 0; n < count; ++n) output[n] += zeros[k] * line[kOrder + n - k];
  }
  // This holds for short blocks too: with count 3 and order 8 the memory keeps five old values and
  // takes three new ones.
  std::copy_n(line + count, kOrder, memory);
}

// output[n] = input[n] - sum of poles[k] * output[n - k] for k > 0; in place.
template <int kOrder>
void FilterPoles(const float* poles, float* data, int count, float* memory) {
  float line[kOrder + kBweNumSamples];
  std::copy_n(memory, kOrder, line);
  for (int n = 0; n < count; ++n) {
    float sum = data[n];
    // The feedback reads results that this loop stored in line a moment ago, so the samples have
    // to be computed in order.
    for (int k = kOrder; k > 0; --k) sum -= poles[k] * line[kOrder + n - k];
    line[kOrder + n] = sum;
  }
  std::copy_n(line + kOrder, count, data);
  std::copy_n(line + count, kOrder, memory);
  // In silence the feedback decays towards zero, and denormal values left in the memory would slow
  // down the following calls.
  FlushDenormals(memory, kOrder);
}

float SumOfMagnitudes(const float* values, int count) {
  float sum = 0;
  for (int i = 0; i < count; ++i) sum += std::fabs(values[i]);
  return sum;
}

}  // namespace

int AcmBwe::Upsample(const int16_t* input, int count, int16_t* output) {
  ENGINE_CHECK(2 * count <= kBweNumSamples);
  float stuffed[kBweNumSamples] = {};
  // Full scale becomes 2 rather than 1, because the stuffed zeros halve the level that the low
  // pass lets through.
  for (int i = 0; i < count; ++i) stuffed[2 * i] = input[i] / 16384.0f;
  float filtered[kBweNumSamples];
  FilterZeros<kLowPassOrder>(kLowPassZeros, stuffed, 2 * count, low_pass_inputs_, filtered);
  FilterPoles<kLowPassOrder>(kLowPassPoles, filtered, 2 * count, low_pass_outputs_);
  for (int i = 0; i < 2 * count; ++i) output[i] = BweToInt16(filtered[i]);
  return 2 * count;
}

int AcmBwe::Process(const int16_t* input, int in_len, int16_t* output) {
  ENGINE_CHECK(in_len == kBweNumSamples / 2);

  const float* window = BweWindow();
  float frame[kBweNumSamples];
  for (int n = 0; n < kHalf; ++n) {
    frame[n] = window[n] * BweToFloat(previous_input_[n]);
    frame[kHalf + n] = window[kHalf + n] * BweToFloat(input[n]);
  }
  // The window is nowhere zero, so this holds only when both halves are silent. previous_input_
  // then already equals input and needs no update.
  if (std::all_of(frame, frame + kBweNumSamples, [](float value) { return value == 0; })) {
    std::fill_n(output, kHalf, int16_t{0});
    return 0;
  }

  float lpc[kBweNarrowOrder + 1];
  BweLpc(frame, kBweNarrowOrder, lpc);
  // Coefficients that fail the test give way to the last good ones, which start as a single 1, a
  // flat envelope.
  if (!BwePlausible(lpc, kBweNarrowOrder)) std::copy_n(previous_lpc_, kBweNarrowOrder + 1, lpc);
  std::copy_n(lpc, kBweNarrowOrder + 1, previous_lpc_);

  float residual[kBweNumSamples];
  // Run as a zeros-only filter, the prediction coefficients take the narrow envelope out of the
  // frame and leave the residual that excites the new band.
  FilterZeros<kBweNarrowOrder>(lpc, frame, kBweNumSamples, residual_memory_, residual);

  float narrow_cepstrum[kBweNarrowOrder];
  float wide_cepstrum[kBweWideOrder];
  float wide_lpc[kBweWideOrder + 1];
  BweLpcToCepstrum(lpc, kBweNarrowOrder, narrow_cepstrum);
  BwePredictEnvelope(narrow_cepstrum, wide_cepstrum);
  BweWideCepstrumToLpc(wide_cepstrum, &transforms_, wide_lpc);
  float expansion = 1;
  // Coefficient k is scaled by 0.98 to the power k, 0.98 for the first and about 0.67 for the
  // twentieth. This draws the poles inwards, which flattens sharp peaks and keeps the synthesis
  // filter further from instability.
  for (int k = 1; k <= kBweWideOrder; ++k) wide_lpc[k] *= expansion *= 0.98f;

  float energy = 0;
  for (float value : residual) energy += value * value;
  const float gain = std::sqrt(energy) > kSilentResidual ? MatchLevel(lpc, wide_lpc) : 0;
  smoothed_gain_ = 0.5f * smoothed_gain_ + 0.5f * gain;
  // Each quiet frame halves the gain. From 1 it drops below kTiny after 20 of them and becomes
  // exactly zero instead of shrinking into denormals.
  if (smoothed_gain_ < kTiny) smoothed_gain_ = 0;

  // Turning every second sample around mirrors the lower half of the spectrum into the upper one.
  for (int n = 1; n < kBweNumSamples; n += 2) residual[n] = -residual[n];
  float excitation[kBweNumSamples];
  FilterZeros<kHighPassOrder>(kHighPassZeros, residual, kBweNumSamples, high_pass_inputs_,
                              excitation);
  FilterPoles<kHighPassOrder>(kHighPassPoles, excitation, kBweNumSamples, high_pass_outputs_);
  for (float& value : excitation) value *= smoothed_gain_;

  float high_band[kBweNumSamples];
  Synthesise(excitation, wide_lpc, high_band);
  LimitLevel(excitation, high_band);
  // The root window was already applied before the analysis. Twice applied it makes a Hamming
  // window, whose halves add up to about 1.08 when overlapped by 160.
  for (int n = 0; n < kBweNumSamples; ++n) high_band[n] *= window[n];

  for (int n = 0; n < kHalf; ++n) {
    // The first half of the window covers the previous block, so the band is added to that block
    // and not to the current input.
    output[n] = SaturateToInt16(previous_input_[n] + BweToInt16(high_band[n] + overlap_[n]));
  }
  // The input is saved after the output has been written, so the two buffers must not overlap.
  std::copy_n(input, kHalf, previous_input_);
  std::copy_n(high_band + kHalf, kHalf, overlap_);
  return 0;
}

// How much stronger the narrow envelope is than the wide one, over the band that both describe.
float AcmBwe::MatchLevel(const float* narrow_lpc, const float* wide_lpc) {
  // Transforms the zero-padded coefficients and sums the inverse magnitudes, which are the heights
  // of the envelope, over the chosen bins. Flat coefficients give 1 for each of the 22 bins. A
  // narrow sum of 22 against a wide one of 11 makes the ratio 2.
  const auto level = [this](const float* lpc, int order) {
    float data[128] = {};
    std::copy_n(lpc, order + 1, data);
    transforms_.Forward128(data);
    float sum = 0;
    for (int k = kFirstGainBin; k <= kLastGainBin; ++k) {
      const float real = data[2 * k];
      const float imaginary = data[2 * k + 1];
      sum += 1 / (std::sqrt(real * real + imaginary * imaginary) + kTiny);
    }
    return sum;
  };
  const float ratio = level(narrow_lpc, kBweNarrowOrder) / (level(wide_lpc, kBweWideOrder) + kTiny);
  // Process averages this result with smoothed_gain_, so returning the old value leaves the gain
  // where it was.
  return ratio <= kMaxGain ? ratio : smoothed_gain_;  // also when it is not a number
}

void AcmBwe::Synthesise(const float* excitation, const float* wide_lpc, float* high_band) {
  std::copy_n(excitation, kBweNumSamples, high_band);
  FilterPoles<kBweWideOrder>(wide_lpc, high_band, kBweNumSamples, synthesis_memory_);
  // The comparison is also false for what is not a number, so such a frame fails the test as well.
  const bool sound = std::all_of(high_band, high_band + kBweNumSamples,
                                 [](float value) { return std::fabs(value) < kMaxHighBand; });
  if (sound) return;
  std::fill_n(high_band, kBweNumSamples, 0.0f);
  // Without this the bad values would feed back into the following frames.
  std::fill_n(synthesis_memory_, kBweWideOrder, 0.0f);
}

void AcmBwe::LimitLevel(const float* excitation, float* high_band) {
  const float in = SumOfMagnitudes(excitation, kBweNumSamples) + kTiny;
  const float out = SumOfMagnitudes(high_band, kBweNumSamples);
  if (out / in <= kMaxSynthesisGain) return;
  // Above the limit the level falls to twice the input, not to the limit itself: with in 1 and out
  // 30 the factor is 2 / 30 and the new sum 2.
  for (int n = 0; n < kBweNumSamples; ++n) high_band[n] *= 2 * in / out;
  std::fill_n(synthesis_memory_, kBweWideOrder, 0.0f);
}

}  // namespace OrvanRTC
