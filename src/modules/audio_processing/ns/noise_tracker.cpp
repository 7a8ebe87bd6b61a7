/*
 * Estimates the noise magnitude of every frequency in two ways. QuantileNoise lets three staggered
 * estimates follow a low quantile of the log magnitude, each over a window of 200 blocks, and
 * publishes one whenever its window is full. StartupNoise averages a flat or falling spectrum over
 * the first blocks and then stays as it is. Both have to be updated once per block, with an index
 * that counts up from 0.
 */
#include "modules/audio_processing/ns/noise_tracker.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace OrvanRTC {
namespace {

constexpr int32_t kWindowBlocks = 200;
// The staggered counters make the windows end at blocks 67, 134 and 200, and then again 200 blocks
// later each, so that a fresh estimate is ready every 66 or 67 blocks.
constexpr int32_t kFirstCounters[3] = {66, 133, 200};

// Steps in Q7, to be divided by the blocks learnt; the larger the density, the smaller the step.
constexpr int32_t kStepQ16 = 40 << 16;
constexpr int32_t kSmallestStartStep = 8 << 7;
constexpr int32_t kSmallestStep = 40 << 7;
constexpr int32_t kDensityOne = 512;
constexpr int32_t kNearQuantile = 3;         // Q8
constexpr int32_t kDensityOfOneHit = 21845;  // 1 / (2 kNearQuantile), Q9

int32_t RoundQ15(int32_t product) { return (product + 16384) >> 15; }

}  // namespace

QuantileNoise::QuantileNoise() {
  for (int i = 0; i < 3; ++i) {
    std::fill_n(estimates_[i].log_quantile, kMaxNsBins, 8 << 8);
    std::fill_n(estimates_[i].density, kMaxNsBins, int16_t{153});  // 0.3
    estimates_[i].counter = kFirstCounters[i];
  }
}

void QuantileNoise::Update(const NsSpectrum& spectrum, int32_t block_index) {
  const bool starting = block_index < kWindowBlocks;
  for (Estimate& estimate : estimates_) {
    if (estimate.counter >= kWindowBlocks) {
      if (!starting) {
        // The previous result has to be saved before Publish overwrites latest_; the noise is then
        // the lower of the last two, which keeps a long sound in one window from raising it.
        std::copy_n(latest_, kMaxNsBins, noise_);
        Publish(estimate, spectrum.bins);
        for (int i = 0; i < kMaxNsBins; ++i) noise_[i] = std::min(noise_[i], latest_[i]);
      }
      estimate.counter = 0;
    }
    Learn(spectrum, starting ? kSmallestStartStep : kSmallestStep, &estimate);
    ++estimate.counter;
  }
  // The third estimate restarts at block 0, so it has seen just the blocks so far and can be
  // published after each of them.
  if (starting) {
    Publish(estimates_[2], spectrum.bins);
    std::copy_n(latest_, kMaxNsBins, noise_);
  }
}

void QuantileNoise::Learn(const NsSpectrum& spectrum, int32_t least_step, Estimate* estimate) {
  const int32_t part = std::min(32768 / (estimate->counter + 1), 32767);  // of this block, Q15
  const int32_t rest = part * estimate->counter;
  for (int32_t i = 0; i < spectrum.bins; ++i) {
    const int32_t magnitude = spectrum.log_magnitude[i];
    const int32_t density = estimate->density[i];
    int32_t quantile = estimate->log_quantile[i];

    int32_t step = least_step;
    if (density > kDensityOne) {
      // The step halves each time the density doubles: 600 has six leading zeros in 16 bits, which
      // gives norm 5 and a step of 5120, while 1200 gives 2560.
      const int norm = std::countl_zero(static_cast<uint16_t>(density)) - 1;
      step = kStepQ16 >> (14 - norm);
    }
    step = (step * part) >> 14;  // Q8
    if (magnitude > quantile) {
      // Up goes a quarter of the step, down about three quarters, so the value settles where a
      // quarter of the blocks lie below it. In the first block a step of 2047 means 512 up or 1536
      // down.
      quantile += (step + 2) >> 2;
    } else {
      quantile = std::max(quantile - ((((step + 1) >> 1) * 3) >> 1), spectrum.lowest_log);
    }
    estimate->log_quantile[i] = quantile;
    if (std::abs(magnitude - quantile) <= kNearQuantile) {
      estimate->density[i] =
          static_cast<int16_t>(RoundQ15(density * rest) + RoundQ15(kDensityOfOneHit * part));
    }
  }
}

void QuantileNoise::Publish(const Estimate& estimate, int32_t bins) {
  for (int32_t i = 0; i < bins; ++i) {
    latest_[i] = NsPower2((estimate.log_quantile[i] * kLog2OfEQ12 >> 8) + kMagnitudeQ * 4096);
  }
}

StartupNoise::StartupNoise(int32_t bins) {
  int32_t mean = 0;
  for (int32_t i = kFirstBin; i < bins; ++i) mean += NsLog2(i);
  mean /= bins - kFirstBin;
  for (int32_t i = 0; i < bins; ++i) {
    // With the mean taken out, the line fit in Update needs only a product sum for its slope, and
    // its value at the centre is the mean level.
    log_bin_[i] = NsLog2(std::max(i, kFirstBin)) - mean;
    if (i >= kFirstBin) log_bin_energy_ += int64_t{log_bin_[i]} * log_bin_[i];
  }
}

void StartupNoise::Update(const NsSpectrum& spectrum, int32_t block_index) {
  if (block_index >= kStartupBlocks) return;
  // The mean of noise lies above the mean of its logarithm.
  constexpr int32_t kBias = 992;  // log2, Q12
  const int32_t fitted = spectrum.bins - kFirstBin;
  int64_t sum = 0, product = 0;
  for (int32_t i = kFirstBin; i < spectrum.bins; ++i) {
    const int32_t magnitude = spectrum.log_magnitude[i] * kLog2OfEQ12 >> 8;
    sum += magnitude;
    product += int64_t{magnitude} * log_bin_[i];
  }
  ++blocks_;
  white_sum_ += spectrum.mean_magnitude;
  pink_numerator_sum_ += sum / fitted + kBias;
  // The sign is turned and the slope held between 0 and 1 in Q12, so the fitted noise is flat or
  // falls, at most in proportion to 1 / frequency.
  pink_slope_sum_ += std::clamp<int64_t>(-product * 4096 / log_bin_energy_, 0, 4096);

  const int32_t numerator = static_cast<int32_t>(pink_numerator_sum_ / blocks_);
  const int32_t slope = static_cast<int32_t>(pink_slope_sum_ / blocks_);
  for (int32_t i = 0; i < spectrum.bins; ++i) {
    magnitude_sum_[i] += spectrum.magnitude[i];
    noise_[i] = slope == 0 ? static_cast<uint32_t>(white_sum_ / blocks_)
                           : NsPower2(numerator - (slope * log_bin_[i] >> 12) + kMagnitudeQ * 4096);
  }
}

int32_t StartupNoise::gain(int32_t bin) const {
  const uint64_t noise = uint64_t{noise_[bin]} * blocks_;
  // Also catches a sum of 0, which would otherwise be the divisor. A sum of 4000 over 10 blocks
  // with noise 100 gives 3000 / 4000, or 12288 in Q14.
  if (noise >= magnitude_sum_[bin]) return 0;
  return static_cast<int32_t>(((magnitude_sum_[bin] - noise) << 14) / magnitude_sum_[bin]);
}

}  // namespace OrvanRTC
