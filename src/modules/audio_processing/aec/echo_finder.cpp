#include "modules/audio_processing/aec/echo_finder.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace OrvanRTC {
namespace {

constexpr float kMemory = 0.98f;
constexpr float kSilence = 1e3f;  // power of a bin; what is weaker has no phase worth comparing
constexpr int kBlocksBetweenLooks = 5;
constexpr int kSteadyLooks = 4;
constexpr float kLeastLikeness = 0.12f;
constexpr float kStandsOut = 2;  // times the best of the other delays
constexpr float kLeastFit = 0.7f;
constexpr int kBlocksAround = 3;  // the loudest block of an echo isn't always the same

}  // namespace

void EchoFinder::Begin() { *this = {}; }

void EchoFinder::AddNear(const EchoSpectrum& near) {
  for (int i = 0; i < kBins; ++i) {
    near_re_[i] = near.re[kFirstBin + i];
    near_im_[i] = near.im[kFirstBin + i];
    near_power_[i] = kMemory * near_power_[i] + near.Power(kFirstBin + i);
  }
  ++blocks_;
}

void EchoFinder::AddFar(int blocks_behind, const EchoSpectrum* far) {
  Comparison* sum = &comparisons_[kMostAhead + blocks_behind];
  if (far == nullptr) {
    *sum = {};  // with a gap it would seem more alike than it is
    return;
  }
  const float *re = far->re + kFirstBin, *im = far->im + kFirstBin;
  for (int i = 0; i < kBins; ++i) {
    sum->re[i] = kMemory * sum->re[i] + (near_re_[i] * re[i] + near_im_[i] * im[i]);
    sum->im[i] = kMemory * sum->im[i] + (near_im_[i] * re[i] - near_re_[i] * im[i]);
    sum->far_power[i] = kMemory * sum->far_power[i] + (re[i] * re[i] + im[i] * im[i]);
  }
}

float EchoFinder::Likeness(const Comparison& comparison) const {
  float likeness = 0;
  for (int i = 0; i < kBins; ++i) {
    const float re = comparison.re[i], im = comparison.im[i];
    likeness +=
        (re * re + im * im) / ((comparison.far_power[i] + kSilence) * (near_power_[i] + kSilence));
  }
  return likeness / kBins;
}

bool EchoFinder::Find(int* blocks_behind) {
  if (blocks_ % kBlocksBetweenLooks != 0) return false;
  float likeness[kDelays];
  std::transform(comparisons_, comparisons_ + kDelays, likeness,
                 [this](const Comparison& comparison) { return Likeness(comparison); });
  const int best = static_cast<int>(std::max_element(likeness, likeness + kDelays) - likeness);
  // Its reflections, or what they follow, are the same echo. The filter has room for all of it.
  float other = 0;
  for (int i = 0; i < kDelays; ++i) {
    if (std::abs(i - best) >= kFilterPartitions) other = std::max(other, likeness[i]);
  }
  const bool stands_out = likeness[best] > std::max(kLeastLikeness, kStandsOut * other);
  steady_looks_ = stands_out && std::abs(best - best_) <= 1 ? steady_looks_ + 1 : 0;
  best_ = best;
  *blocks_behind = best - kMostAhead;
  return steady_looks_ >= kSteadyLooks;
}

// How well the microphone keeps step with what the filter expects, if its echo comes so many blocks
// and samples later: up to 1, for 0..63 samples, then for -64..-1.
void EchoFinder::Fit(const EchoFilter& filter, int blocks_later, float fit[kEchoSpan]) const {
  EchoSpectrum cross;
  for (int partition = 0; partition < kFilterPartitions; ++partition) {
    const int delay = kMostAhead + blocks_later + partition;
    if (delay < 0 || delay >= kDelays) continue;
    const EchoSpectrum& weights = filter.weights(partition);
    const Comparison& sum = comparisons_[delay];
    for (int i = 0; i < kBins; ++i) {
      const float re = weights.re[kFirstBin + i], im = weights.im[kFirstBin + i];
      cross.re[kFirstBin + i] += re * sum.re[i] + im * sum.im[i];
      cross.im[kFirstBin + i] += re * sum.im[i] - im * sum.re[i];
    }
  }
  // Every bin counts the same: the loud ones alone are alike one period of the voice later.
  for (int i = kFirstBin; i < kFirstBin + kBins; ++i) {
    const float scale = float{kEchoBlock} / kBins / (std::sqrt(cross.Power(i)) + 1e-10f);
    cross.re[i] *= scale;
    cross.im[i] *= scale;
  }
  FrequencyToTime(cross, fit);
}

bool EchoFinder::IsKnown(const EchoFilter& filter, int blocks_behind, int* samples_later) const {
  *samples_later = 0;
  float fit[kEchoSpan];
  const int later = blocks_behind - filter.loudest_partition();
  float best_fit = 0;
  int best = 0;
  for (int blocks = later - kBlocksAround; blocks <= later + kBlocksAround; ++blocks) {
    Fit(filter, blocks, fit);
    const int i = static_cast<int>(std::max_element(fit, fit + kEchoSpan) - fit);
    if (fit[i] <= best_fit) continue;
    best_fit = fit[i];
    best = blocks * kEchoBlock + (i < kEchoBlock ? i : i - kEchoSpan);
  }
  if (best_fit < kLeastFit) return false;
  if (std::abs(best) > 1) *samples_later = best;
  return true;
}

}  // namespace OrvanRTC
