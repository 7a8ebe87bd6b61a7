/*
 * Turns a voiced frame's harmonic magnitudes into codebook indices, judging errors by weights
 * taken from the frame's predictor. harmonic_vq drives the rest: it builds the weights, resamples
 * the magnitudes to a fixed number of points so that all pitches share the same codebooks, then
 * searches shapes and gain. For enhancement it brings the coded envelope back to harmonic spacing
 * and quantises the difference. MeasureRest must follow shape_gain_vq, whose reconstructed points
 * it subtracts.
 */
#include "modules/audio_coding/codecs/hvxc/envelope_quantizer.h"

#include <algorithm>
#include <cmath>

#include "modules/audio_coding/codecs/hvxc/lsp.h"
#include "modules/audio_coding/codecs/hvxc/parameter_decoder.h"

namespace OrvanRTC {
namespace {

constexpr int kPoints = kHvxcEnvelopePoints;

// Sums over 44 values, four side by side.
struct Match {
  float product;  // of the weighted target and the codeword
  float energy;   // of the weighted codeword
};
Match MatchShapes(const float* shape1, const float* shape2, const float* weighted_target,
                  const float* squared_weights) {
  float products[4] = {};
  float energies[4] = {};
  // kPoints must stay a multiple of 4, or the last pass would read past the arrays; 44 makes 11
  // passes.
  for (int i = 0; i < kPoints; i += 4) {
    for (int lane = 0; lane < 4; ++lane) {
      const float value = shape1[i + lane] + shape2[i + lane];
      products[lane] += weighted_target[i + lane] * value;
      energies[lane] += squared_weights[i + lane] * value * value;
    }
  }
  return {(products[0] + products[1]) + (products[2] + products[3]),
          (energies[0] + energies[1]) + (energies[2] + energies[3])};
}

// The table's type sets how many values are compared, so target and weights need at least kWidth
// entries. Equal errors give the lowest row, and a weight of 0 takes its value out of the choice.
template <int kRows, int kWidth>
int32_t Nearest(const float (&rows)[kRows][kWidth], const float* target, const float* weights) {
  float squared_weights[kWidth];
  for (int i = 0; i < kWidth; ++i) squared_weights[i] = weights[i] * weights[i];
  float errors[kRows];
  for (int row = 0; row < kRows; ++row) {
    float error = 0;
    for (int i = 0; i < kWidth; ++i) {
      const float difference = rows[row][i] - target[i];
      error += difference * difference * squared_weights[i];
    }
    errors[row] = error;
  }
  return static_cast<int32_t>(std::min_element(errors, errors + kRows) - errors);
}

}  // namespace

void envelope_weighting(const float* alpha, float* weights) {
  // A(z/0.9) / (A(z) A(z/0.4)) as an impulse response.
  float numerator[kHvxcOrder + 1] = {1};
  float plain[kHvxcOrder + 1] = {1};
  float flat[kHvxcOrder + 1] = {1};
  float wide = 1;
  float narrow = 1;
  for (int k = 1; k <= kHvxcOrder; ++k) {
    wide *= 0.9f;
    narrow *= 0.4f;
    plain[k] = -alpha[k - 1];
    numerator[k] = plain[k] * wide;
    flat[k] = plain[k] * narrow;
  }
  // The product of the two polynomials starts with 1, so the recursion below needs no division.
  float denominator[2 * kHvxcOrder + 1] = {};
  for (int i = 0; i <= kHvxcOrder; ++i) {
    for (int j = 0; j <= kHvxcOrder; ++j) denominator[i + j] += plain[i] * flat[j];
  }
  constexpr int kResponse = 40;
  constexpr int kLog2Size = 7;
  float real[1 << kLog2Size] = {};
  float imaginary[1 << kLog2Size] = {};
  // Each output is the numerator's coefficient less the earlier outputs times the denominator. The
  // response is cut after 40 terms; the other 88 inputs of the transform stay 0.
  for (int n = 0; n < kResponse; ++n) {
    float value = n <= kHvxcOrder ? numerator[n] : 0;
    for (int k = 1; k <= std::min(n, 2 * kHvxcOrder); ++k) value -= denominator[k] * real[n - k];
    real[n] = value;
  }
  hvxc_fft(real, imaginary, kLog2Size);
  float previous = 0;
  // 65 magnitudes become 128 weights: even bins take a magnitude, odd bins the mean of its two
  // neighbours. Bin 1 is the mean of magnitudes 0 and 1, bin 127 that of 63 and 64.
  for (int i = 0; i <= kHvxcBins / 2; ++i) {
    const float magnitude = std::sqrt(real[i] * real[i] + imaginary[i] * imaginary[i]);
    if (i > 0) weights[2 * i - 1] = (previous + magnitude) / 2;
    if (i < kHvxcBins / 2) weights[2 * i] = magnitude;
    previous = magnitude;
  }
}

void MeasureEnvelope(const float* magnitudes, float pitch, const float* bin_weights,
                     HvxcEnvelope* envelope) {
  float amplitudes[kHvxcHarmonics];
  const int harmonics = static_cast<int>(pitch / 2);
  std::copy_n(magnitudes, harmonics + 1, amplitudes);
  amplitudes[0] = 0;
  float points[kPoints + 1];
  dimension_convert(amplitudes, harmonics, HvxcHarmonicStep(pitch), kHvxcEnvelopeStep, points,
                    kPoints);
  float energy = 0;
  for (int i = 0; i < kPoints; ++i) {
    envelope->points[i] = points[i + 1];
    // The position is cut to a whole bin: the first point reads bin 2 (from 2.76), the last bin
    // 121, which is inside the 128 weights.
    envelope->weights[i] = bin_weights[static_cast<int>(static_cast<float>(i + 1) * 121.6f / 44)];
    energy += points[i + 1] * points[i + 1];
  }
  // An almost empty envelope gets equal weights, whatever the predictor says.
  if (std::sqrt(energy / kPoints) <= 1e-5f) std::fill_n(envelope->weights, kPoints, 1.0f);
}

void shape_gain_vq(const HvxcTables& tables, const HvxcEnvelope& envelope, HvxcEnvelopeCode* code) {
  float squared_weights[kPoints];
  float weighted_target[kPoints];
  for (int i = 0; i < kPoints; ++i) {
    squared_weights[i] = envelope.weights[i] * envelope.weights[i];
    weighted_target[i] = squared_weights[i] * envelope.points[i];
  }
  const auto& shapes = tables.envelope_shape_table;
  *code = {};
  Match best = {0, 1};
  float best_score = -1000;
  for (int32_t second = 0; second < 16; ++second) {
    for (int32_t first = 0; first < 16; ++first) {
      const Match match =
          MatchShapes(shapes[0][first], shapes[1][second], weighted_target, squared_weights);
      // With its best gain, a pair leaves less error the larger product squared over energy is, so
      // the highest score wins before the gain is coded. Keeping the sign of the product favours
      // shapes that need a positive gain. If both sums are 0 the score is not a number, fails the
      // comparison and is passed over.
      const float score = match.product / std::sqrt(match.energy);
      if (score > best_score) {
        best_score = score;
        best = match;
        code->shape[0] = first;
        code->shape[1] = second;
      }
    }
  }
  // The least-squares gain for the chosen pair; the table entry nearest to it is taken next.
  code->exact_gain = best.product / best.energy;
  float best_error = 1e30f;
  for (int32_t i = 0; i < 32; ++i) {
    const float difference = tables.envelope_gain_table[i] - code->exact_gain;
    if (difference * difference < best_error) {
      best_error = difference * difference;
      code->gain = i;
    }
  }
  const float gain = tables.envelope_gain_table[code->gain];
  for (int i = 0; i < kPoints; ++i) {
    const float shape = shapes[0][code->shape[0]][i] + shapes[1][code->shape[1]][i];
    // The two shapes may add up to less than 0, which a magnitude cannot be; the search above
    // compared the sums uncut.
    code->points[i] = std::max(0.0f, shape) * gain;
  }
}

void MeasureRest(const float* magnitudes, float pitch, const float* bin_weights,
                 const HvxcEnvelopeCode& code, HvxcEnvelopeRest* rest) {
  *rest = {};
  float points[kPoints + 1];
  points[0] = 0;
  std::copy_n(code.points, kPoints, points + 1);
  // A lag of 20 gives 9 harmonics (9.5 cut), a lag of 60 the full 14 (28 before the limit).
  // Entries beyond that keep the weight 0 from the clearing above, so split_vq ignores them.
  const int coded = std::min(static_cast<int>(0.5f * pitch * 0.95f), kHvxcEnhancedHarmonics);
  float amplitudes[kHvxcEnhancedHarmonics + 1];
  dimension_convert(points, kPoints, kHvxcEnvelopeStep, HvxcHarmonicStep(pitch), amplitudes, coded);
  for (int i = 1; i <= coded; ++i) {
    const int bin = static_cast<int>(static_cast<float>(i * kHvxcWindowSamples) / pitch);
    rest->values[i - 1] = magnitudes[i] - amplitudes[i];
    rest->weights[i - 1] = bin_weights[std::min(bin, kHvxcBins - 1)];
  }
}

void split_vq(const HvxcTables& tables, const HvxcEnvelopeRest& rest, int32_t* indices) {
  const float* values = rest.values;
  const float* weights = rest.weights;
  // Offsets 0, 2, 6 and 10 divide the 14 values among four tables, each searched on its own.
  indices[0] = Nearest(tables.envelope_enhancement_table1, values, weights);
  indices[1] = Nearest(tables.envelope_enhancement_table2, values + 2, weights + 2);
  indices[2] = Nearest(tables.envelope_enhancement_table3, values + 6, weights + 6);
  indices[3] = Nearest(tables.envelope_enhancement_table4, values + 10, weights + 10);
}

void harmonic_vq(const HvxcTables& tables, const float* magnitudes, float pitch, const float* alpha,
                 bool enhancement, HvxcFrameIndices* indices) {
  float bin_weights[kHvxcBins];
  envelope_weighting(alpha, bin_weights);
  HvxcEnvelope envelope;
  MeasureEnvelope(magnitudes, pitch, bin_weights, &envelope);
  HvxcEnvelopeCode code;
  shape_gain_vq(tables, envelope, &code);
  std::copy_n(code.shape, 2, indices->envelope_shape);
  indices->envelope_gain = code.gain;
  // Without enhancement the caller's envelope_enhancement values stay untouched.
  if (!enhancement) return;
  HvxcEnvelopeRest rest;
  MeasureRest(magnitudes, pitch, bin_weights, code, &rest);
  split_vq(tables, rest, indices->envelope_enhancement);
}

}  // namespace OrvanRTC
