#include "modules/audio_processing/aec/echo_finder.h"

#include <algorithm>
#include <cstdlib>

namespace OrvanRTC {
namespace {

constexpr float kMemory = 0.98f;
constexpr float kSilence = 1e3f;  // power of a bin; what is weaker has no phase worth comparing
constexpr int kBlocksBetweenLooks = 5;
constexpr int kSteadyLooks = 4;
constexpr int kNeighbours = 2;  // blocks that an echo is spread over
constexpr float kLeastLikeness = 0.12f;
constexpr float kStandsOut = 2;  // times the best of the other delays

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
  float other = 0;
  for (int i = 0; i < kDelays; ++i) {
    if (std::abs(i - best) > kNeighbours) other = std::max(other, likeness[i]);
  }
  const bool stands_out = likeness[best] > std::max(kLeastLikeness, kStandsOut * other);
  steady_looks_ = stands_out && std::abs(best - best_) <= 1 ? steady_looks_ + 1 : 0;
  best_ = best;
  *blocks_behind = best - kMostAhead;
  return steady_looks_ >= kSteadyLooks;
}

}  // namespace OrvanRTC
