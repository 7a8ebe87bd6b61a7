/*
 * Predicts each step of 12 samples from the averaged sound one lag earlier and measures how well
 * the prediction fits the input. A lag is split into whole samples and a table row for the
 * remaining eighths; a short low-pass then smooths the delayed sound. The blend of input and
 * prediction becomes the past for later steps, so blocks must be passed in order.
 */
#include "modules/audio_processing/vad/pitch_filter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr int kStepsPerPiece = 5;
constexpr float kDamping[] = {-0.07f, 0.25f, 0.64f, 0.25f, -0.07f};
constexpr int kDampingTaps = 5;
constexpr float kEnergyFloor = 1;

struct FractionTable {
  PitchFractionTable rows = {{-0.022392f, 0.066533f, -0.165159f, 0.607013f, 0.646714f, -0.20249f,
                              0.099265f, -0.047659f, 0.017542f}};

  FractionTable() {
    constexpr double kHalfWindow = 5.5;
    for (int row = 1; row < kPitchFractions; ++row) {
      // Row 4 delays by exactly 4 samples, so x is 0 at tap 4 and needs the guard against 0 / 0
      // below.
      const double delay = 3.5 + row / 8.0;
      double taps[kPitchFractionTaps], sum = 0;
      for (int tap = 0; tap < kPitchFractionTaps; ++tap) {
        const double x = std::numbers::pi * (tap - delay);
        const double window = 0.5 + 0.5 * std::cos(x / kHalfWindow);
        taps[tap] = (x == 0 ? 1 : std::sin(x) / x) * window;
        sum += taps[tap];
      }
      for (int tap = 0; tap < kPitchFractionTaps; ++tap) {
        // Taps that add up to 1 pass a constant level unchanged, whatever the fraction.
        rows[row][tap] = static_cast<float>(taps[tap] / sum);
      }
    }
  }
};

}  // namespace

const PitchFractionTable& PitchFractions() {
  static const FractionTable table;
  return table.rows;
}

// `sound` points at the first sample to predict. The shortest lag is longer than a step, so
// everything that is read has been there before.
void PitchFilter::Predict(const float* sound, float lag, float* predicted) const {
  constexpr int kHalfSampleRow = 28;  // eighths that row 0 delays by
  // Lag 50 gives 400 - 28 = 372 eighths: 46 whole samples and row 4, which delays by another 4.
  const int eighths = FloatToInt32(lag * 8 + 0.5f) - kHalfSampleRow;
  const float* taps = fractions_[eighths & 7];
  const float* source = sound - (eighths >> 3) - kDampingTaps / 2;
  float delayed[kStep + kDampingTaps - 1] = {};
  for (int tap = 0; tap < kPitchFractionTaps; ++tap) {
    for (int i = 0; i < kStep + kDampingTaps - 1; ++i) delayed[i] += taps[tap] * source[i - tap];
  }
  for (int i = 0; i < kStep; ++i) {
    float sum = 0;
    for (int tap = 0; tap < kDampingTaps; ++tap) sum += kDamping[tap] * delayed[i + tap];
    predicted[i] = sum;
  }
}

void PitchFilter::Process(const float* block, const float* lags, const float* gains,
                          float* similarity) {
  float sound[kMemory + kPitchBlockLength];
  std::copy_n(memory_, kMemory, sound);
  float* at = sound + kMemory;
  for (int piece = 0; piece < kPitchPieces; ++piece) {
    // A jump is another sound, not a glide.
    if (lags[piece] > 1.5f * lag_ || lags[piece] < 0.67f * lag_) {
      // From a lag of 50, anything above 75 or below 33.5 counts as a jump; both steps below then
      // come out as 0.
      lag_ = lags[piece];
      gain_ = gains[piece];
    }
    // From 50 to 60 the five steps use lags of 52, 54, 56, 58 and 60.
    const float lag_step = (lags[piece] - lag_) / kStepsPerPiece;
    const float gain_step = (gains[piece] - gain_) / kStepsPerPiece;
    float correlation = 0, energy = kEnergyFloor, predicted_energy = kEnergyFloor;
    for (int step = 0; step < kStepsPerPiece; ++step) {
      lag_ += lag_step;
      gain_ += gain_step;
      float predicted[kStep];
      Predict(at, lag_, predicted);
      for (int i = 0; i < kStep; ++i) {
        correlation += block[i] * predicted[i];
        energy += block[i] * block[i];
        predicted_energy += predicted[i] * predicted[i];
        at[i] = block[i] + gain_ * (predicted[i] - block[i]);
      }
      at += kStep;
      block += kStep;
    }
    // Drops the rounding error of the five additions.
    lag_ = lags[piece];
    gain_ = gains[piece];
    similarity[piece] = correlation / std::sqrt(energy * predicted_energy);
  }
  std::copy_n(at - kMemory, kMemory, memory_);
}

}  // namespace OrvanRTC
