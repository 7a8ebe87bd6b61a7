#include "common_audio/vad/vad_features.h"

#include <algorithm>
#include <bit>

#include "common_audio/signal_processing/signal_processing.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

constexpr int16_t kLogEnergyOffsets[kVadChannels] = {368, 368, 272, 176, 176, 176};

// A first-order all-pass filter over every second sample, with half the gain.
void AllPass(const int16_t* in, int out_length, int16_t coefficient, int16_t* state, int16_t* out) {
  int32_t memory = *state * 65536;
  for (int i = 0; i < out_length; ++i) {
    const int32_t input = in[2 * i];
    const int16_t output = static_cast<int16_t>((memory + coefficient * input) >> 16);
    out[i] = output;
    memory = (input * 16384 - coefficient * output) * 2;
  }
  *state = static_cast<int16_t>(memory >> 16);
}

// Splits a band in two at half the rate.
void Split(const int16_t* in, int length, int16_t* upper_state, int16_t* lower_state, int16_t* high,
           int16_t* low) {
  constexpr int16_t kUpperCoefficient = 20972;  // Q15
  constexpr int16_t kLowerCoefficient = 5571;
  const int half = length / 2;
  AllPass(in, half, kUpperCoefficient, upper_state, high);
  AllPass(in + 1, half, kLowerCoefficient, lower_state, low);
  for (int i = 0; i < half; ++i) {
    const int upper = high[i];
    high[i] = static_cast<int16_t>(upper - low[i]);
    low[i] = static_cast<int16_t>(upper + low[i]);
  }
}

// Removes what is below 80 Hz from the band of 0 to 250 Hz.
void HighPass(const int16_t* in, int length, int16_t* state, int16_t* out) {
  constexpr int32_t kZeros[3] = {6631, -13262, 6631};  // Q14
  constexpr int32_t kPoles[3] = {16384, -7756, 5620};
  for (int i = 0; i < length; ++i) {
    const int32_t sum = kZeros[0] * in[i] + kZeros[1] * state[0] + kZeros[2] * state[1] -
                        kPoles[1] * state[2] - kPoles[2] * state[3];
    state[1] = state[0];
    state[0] = in[i];
    state[3] = state[2];
    state[2] = static_cast<int16_t>(sum >> 14);
    out[i] = state[2];
  }
}

int16_t LogEnergy(const int16_t* band, int length, int16_t offset, int32_t* total_power) {
  constexpr int32_t kLogConstant = 24660;  // 160 log10(2) in Q9
  int shift = 0;
  uint32_t energy = static_cast<uint32_t>(SplEnergy(band, length, &shift));
  if (energy == 0) return offset;

  const int normalise = 17 - std::countl_zero(energy);  // to 15 bits
  energy = normalise < 0 ? energy << -normalise : energy >> normalise;
  shift += normalise;
  const int32_t log2 = 14336 + static_cast<int32_t>((energy & 0x3FFF) >> 4);  // Q10
  const int32_t value = ((kLogConstant * log2) >> 19) + ((shift * kLogConstant) >> 9);

  if (*total_power <= kVadMinTotalPower) {
    *total_power += shift >= 0 ? kVadMinTotalPower + 1 : static_cast<int32_t>(energy >> -shift);
  }
  return static_cast<int16_t>(std::max(value, 0) + offset);
}

}  // namespace

int32_t CalculateVadFeatures(const int16_t* frame, int length, VadFilterStates* states,
                             int16_t* features) {
  const int data_length = length;
  ENGINE_CHECK(data_length >= 0);
  ENGINE_CHECK(data_length <= kVadMaxFrame);
  int16_t high[kVadMaxFrame / 2];
  int16_t low[kVadMaxFrame / 2];
  int16_t high_part[kVadMaxFrame / 4];
  int16_t low_part[kVadMaxFrame / 4];
  int32_t total_power = 0;

  const auto split = [&](int index, const int16_t* in, int in_length, int16_t* upper,
                         int16_t* lower) {
    Split(in, in_length, &states->split_upper[index], &states->split_lower[index], upper, lower);
  };
  const auto measure = [&](int channel, const int16_t* band, int band_length) {
    features[channel] = LogEnergy(band, band_length, kLogEnergyOffsets[channel], &total_power);
  };

  split(0, frame, length, high, low);  // at 2000 Hz
  int part = length / 4;
  split(1, high, 2 * part, high_part, low_part);  // at 3000 Hz
  measure(5, high_part, part);
  measure(4, low_part, part);
  // Each further split halves what is left below.
  for (int channel = 3; channel > 0; --channel) {
    split(5 - channel, low, 2 * part, high_part, low_part);
    measure(channel, high_part, part);
    std::copy_n(low_part, part, low);
    part /= 2;
  }
  const int lowest = length / 16;
  HighPass(low, lowest, states->high_pass, high_part);
  measure(0, high_part, lowest);
  return total_power;
}

void VadDownsampleBy2(const int16_t* in, int length, int16_t* out, int32_t* state) {
  constexpr int32_t kCoefficients[2] = {5243, 1392};  // Q13
  for (int i = 0; i < length / 2; ++i) {
    int32_t sum = 0;
    for (int branch = 0; branch < 2; ++branch) {
      const int32_t input = in[2 * i + branch];
      const int16_t output =
          static_cast<int16_t>((state[branch] >> 1) + ((kCoefficients[branch] * input) >> 14));
      state[branch] = input - ((kCoefficients[branch] * output) >> 12);
      sum += output;
    }
    out[i] = static_cast<int16_t>(sum);
  }
}

}  // namespace OrvanRTC
