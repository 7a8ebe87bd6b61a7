/*
 * Maps 12 narrow cepstral values to 20 wide ones with a network of one hidden layer. Inputs are
 * scaled by their ranges, weighted into the hidden units, bent by tanh, weighted again and scaled
 * back to cepstral values. Nothing is kept between calls.
 */
#include <array>
#include <cmath>

#include "modules/audio_coding/band_extension/bwe_envelope.h"
#include "modules/audio_coding/band_extension/bwe_network_weights.h"

namespace OrvanRTC {
namespace {

// One row for each input instead of each output, so that the inner loops work on neighbours.
template <int kRows, int kColumns>
constexpr auto Transposed(const float (&matrix)[kRows][kColumns]) {
  std::array<std::array<float, kRows>, kColumns> result{};
  for (int row = 0; row < kRows; ++row) {
    for (int column = 0; column < kColumns; ++column) result[column][row] = matrix[row][column];
  }
  return result;
}
// Indexed by input, then hidden unit; the turning is done at compile time.
constexpr auto kFirst = Transposed(kBweFirstWeights);
constexpr auto kSecond = Transposed(kBweSecondWeights);

constexpr float kTiny = 1e-6f;

}  // namespace

void BwePredictEnvelope(const float* narrow_cepstrum, float* wide_cepstrum) {
  float hidden[kBweHiddenUnits];
  for (int j = 0; j < kBweHiddenUnits; ++j) hidden[j] = kBweFirstBiases[j];
  for (int i = 0; i < kBweNarrowOrder; ++i) {
    const float range = kBweInputMaxima[i] - kBweInputMinima[i] + kTiny;
    // The minimum maps to -1 and the maximum to nearly 1. Values outside the range are not clamped
    // and go beyond these.
    const float input = 2 * (narrow_cepstrum[i] - kBweInputMinima[i]) / range - 1;
    for (int j = 0; j < kBweHiddenUnits; ++j) hidden[j] += kFirst[i][j] * input;
  }

  float output[kBweWideOrder];
  for (int l = 0; l < kBweWideOrder; ++l) output[l] = kBweSecondBiases[l];
  for (int j = 0; j < kBweHiddenUnits; ++j) {
    const float active = 2 / (std::exp(-2 * hidden[j]) + 1) - 1;  // tanh
    for (int l = 0; l < kBweWideOrder; ++l) output[l] += kSecond[j][l] * active;
  }
  for (int l = 0; l < kBweWideOrder; ++l) {
    const float range = kBweOutputMaxima[l] - kBweOutputMinima[l] + kTiny;
    // Undoes the scaling: an output of 0 lands in the middle of the range, about 0.73 for the
    // first coefficient.
    wide_cepstrum[l] = range * (output[l] + 1) * 0.5f + kBweOutputMinima[l];
  }
}

}  // namespace OrvanRTC
