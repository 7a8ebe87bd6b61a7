/*
 * Predicts the echo in the frequency domain and learns from what the prediction missed. PushFar
 * puts the played block into a ring, EstimateEcho multiplies each stored block with the weights of
 * its age and sums the products, and Adapt corrects those weights from the remaining error. Adapt
 * has to follow before the next PushFar, since it pairs the error with the same blocks that made
 * the estimate. Move and Forget change the weights only and leave the ring of played blocks alone.
 */
#include "modules/audio_processing/aec/echo_filter.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace OrvanRTC {
namespace {

// A bin of the far end below this power is too weak to learn from.
constexpr float kMinFarPower = 107374.18f;
// The error of a loud tone also lies in bins where the far end has next to nothing. Divided by that
// alone it would make the filter swing up, so a bin counts with a share of its neighbour's power.
constexpr float kShareBeside = 1.f / 8;
constexpr float kShareWhileNearTalks = 0.3f;  // of the step

// Each pass hands on the spread value, so a share reaches further than one bin: a lone 64 in bin
// 10 gives 8 in bins 9 and 11 and 1 in bins 8 and 12. No bin ends below its own power.
void SpreadPower(const float power[kEchoBins], float spread[kEchoBins]) {
  std::copy_n(power, kEchoBins, spread);
  for (int i = 1; i < kEchoBins; ++i) {
    spread[i] = std::max(spread[i], kShareBeside * spread[i - 1]);
  }
  for (int i = kEchoBins - 2; i >= 0; --i) {
    spread[i] = std::max(spread[i], kShareBeside * spread[i + 1]);
  }
}

}  // namespace

EchoFilter::EchoFilter(int rate_hz)
    : step_(rate_hz == 8000 ? 0.6f : 0.5f), error_limit_(rate_hz == 8000 ? 2e-6f : 1.5e-6f) {}

void EchoFilter::PushFar(const EchoSpectrum& far, const EchoSpectrum& windowed_far) {
  // Runs backwards and overwrites the oldest block. From 0 it goes to 11, and Slot(1) is then slot
  // 0, the block before.
  newest_ = newest_ == 0 ? kFilterPartitions - 1 : newest_ - 1;
  far_[newest_] = far;
  windowed_far_[newest_] = windowed_far;
}

void EchoFilter::EstimateEcho(EchoSpectrum* echo) const {
  *echo = {};
  for (int partition = 0; partition < kFilterPartitions; ++partition) {
    const EchoSpectrum& far = far_[Slot(partition)];
    const EchoSpectrum& weights = weights_[partition];
    for (int i = 0; i < kEchoBins; ++i) {
      echo->re[i] += far.re[i] * weights.re[i] - far.im[i] * weights.im[i];
      echo->im[i] += far.re[i] * weights.im[i] + far.im[i] * weights.re[i];
    }
  }
}

void EchoFilter::Adapt(const EchoSpectrum& error, const float far_power[kEchoBins],
                       bool near_talks) {
  const float full_step = near_talks ? kShareWhileNearTalks * step_ : step_;
  float spread_power[kEchoBins];
  SpreadPower(far_power, spread_power);
  // Bins skipped below are never written, so this has to start out as zeros.
  EchoSpectrum scaled;
  bool learns = false;
  for (int i = 0; i < kEchoBins; ++i) {
    if (far_power[i] < kMinFarPower) continue;
    learns = true;
    const float re = error.re[i] / (spread_power[i] + 1e-7f);
    const float im = error.im[i] / (spread_power[i] + 1e-7f);
    const float size = std::sqrt(re * re + im * im);
    // Limits the correction, not the error: at 16000 Hz a size of 3e-6 is twice the limit, and the
    // step falls from 0.5 to about 0.24.
    const float step = size > error_limit_ ? full_step * error_limit_ / (size + 1e-7f) : full_step;
    scaled.re[i] = re * step;
    scaled.im[i] = im * step;
  }
  if (!learns) return;

  for (int partition = 0; partition < kFilterPartitions; ++partition) {
    const EchoSpectrum& far = far_[Slot(partition)];
    EchoSpectrum change;
    for (int i = 0; i < kEchoBins; ++i) {
      // The conjugate of the far end times the error: their correlation, which points to the
      // weights that would have lowered the error.
      change.re[i] = far.re[i] * scaled.re[i] + far.im[i] * scaled.im[i];
      change.im[i] = far.re[i] * scaled.im[i] - far.im[i] * scaled.re[i];
    }
    // The second half is where the blocks of a circular convolution overlap.
    float time[kEchoSpan];
    FrequencyToTime(change, time);
    std::fill_n(time + kEchoBlock, kEchoBlock, 0.f);
    TimeToFrequency(time, Window::kNone, &change);
    EchoSpectrum& weights = weights_[partition];
    for (int i = 0; i < kEchoBins; ++i) {
      weights.re[i] += change.re[i];
      weights.im[i] += change.im[i];
    }
  }
}

void EchoFilter::Forget() {
  for (EchoSpectrum& partition : weights_) partition = {};
}

void EchoFilter::Move(int samples) {
  constexpr int kSamples = kFilterPartitions * kEchoBlock;
  if (std::abs(samples) >= kSamples) return Forget();
  // One block longer than the response, because FrequencyToTime writes two blocks. The empty
  // second half of each partition is overwritten by the next.
  float response[kSamples + kEchoBlock], moved[kSamples + kEchoBlock] = {};
  for (int partition = 0; partition < kFilterPartitions; ++partition) {
    FrequencyToTime(weights_[partition], response + partition * kEchoBlock);
  }
  // With 100, taps 0 to 667 land on 100 to 767 and the last 100 are lost; with -100 the first 100
  // are lost. The gap stays zero.
  std::copy_n(response + std::max(-samples, 0), kSamples - std::abs(samples),
              moved + std::max(samples, 0));
  for (int partition = 0; partition < kFilterPartitions; ++partition) {
    float time[kEchoSpan] = {};
    std::copy_n(moved + partition * kEchoBlock, kEchoBlock, time);
    TimeToFrequency(time, Window::kNone, &weights_[partition]);
  }
  FindLoudestPartition();
}

void EchoFilter::FindLoudestPartition() {
  // Below any energy, so with empty weights partition 0 is chosen. On a tie the earlier partition
  // stays.
  float most = -1;
  for (int partition = 0; partition < kFilterPartitions; ++partition) {
    float energy = 0;
    for (int i = 0; i < kEchoBins; ++i) energy += weights_[partition].Power(i);
    if (energy > most) {
      most = energy;
      loudest_partition_ = partition;
    }
  }
}

}  // namespace OrvanRTC
