/*
 * Splits each block into eight bands with the tree and sums, over all bands, how far each value
 * lies from the running moments of its band. The mean of that over the block is weighted by the
 * reference, if there is one, and bent into 0..1. Moments, tree filters and the ring of results
 * carry over between calls, so blocks have to arrive in order and without gaps.
 */
#include "modules/audio_processing/transient/transient_detector.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numbers>

namespace OrvanRTC {
namespace {

constexpr float kCertain = 16;  // mean of squared deviations in relation to the energy

// The square by which a value stands out from what came before it.
float Deviation(float value, float first_moment, float second_moment) {
  const float distance = value - first_moment;
  // FLT_MIN avoids 0 / 0 after silence, when both moments are 0.
  return distance * distance / (second_moment + FLT_MIN);
}

}  // namespace

// At 16000 Hz a block has 160 samples and a leaf 20 values; its moments span 16000 * 3 / 100 / 8 =
// 60 values, three blocks.
TransientDetector::TransientDetector(int32_t sample_rate_hz)
    : samples_per_chunk_(sample_rate_hz / 100 / kLeaves * kLeaves),
      tree_(samples_per_chunk_, kLevels),
      moments_(kLeaves, MovingMoments(sample_rate_hz * 3 / 100 / kLeaves)),
      first_moments_(samples_per_chunk_ / kLeaves),
      second_moments_(samples_per_chunk_ / kLeaves) {}

float TransientDetector::Detect(const float* data, size_t length, const float* reference,
                                size_t reference_length) {
  if (tree_.Update(data, length) != 0) return -1;
  float result = 0;
  for (int leaf = 0; leaf < kLeaves; ++leaf) {
    const WPDNode* node = tree_.NodeAt(kLevels, leaf);
    const float* values = node->data();
    moments_[leaf].CalculateMoments(values, node->length(), first_moments_.data(),
                                    second_moments_.data());
    // A value is held against the moments that end just before it, as its own share in them would
    // hide it. For the first value they come from the previous block.
    result += Deviation(values[0], last_first_moment_[leaf], last_second_moment_[leaf]);
    for (size_t i = 1; i < node->length(); ++i) {
      result += Deviation(values[i], first_moments_[i - 1], second_moments_[i - 1]);
    }
    last_first_moment_[leaf] = first_moments_.back();
    last_second_moment_[leaf] = second_moments_.back();
  }
  result /= static_cast<float>(first_moments_.size());
  result *= ReferenceValue(reference, reference_length);

  if (chunks_to_ignore_ > 0) {
    --chunks_to_ignore_;
    result = 0;
  }
  if (result >= kCertain) {
    result = 1;
  } else {
    const float pi = std::numbers::pi_v<float>;
    // Half a cosine, squared to press small values down: 8 gives a rise of 0.5 and a result of
    // 0.25, 4 gives about 0.02.
    const float rise = (std::cos(result * pi / kCertain + pi) + 1) * 0.5f;
    result = rise * rise;
  }
  last_results_[oldest_result_] = result;
  oldest_result_ = (oldest_result_ + 1) % last_results_.size();
  // A click thus keeps its result for two more blocks.
  return *std::max_element(last_results_.begin(), last_results_.end());
}

// How much louder than usual the reference is, 0..1.
float TransientDetector::ReferenceValue(const float* reference, size_t length) {
  using_reference_ = false;
  if (reference == nullptr) return 1;
  float energy = 0;
  for (size_t i = 1; i < length; ++i) energy += reference[i] * reference[i];
  if (energy == 0) return 1;
  using_reference_ = true;
  // A soft step at a fifth of the running energy: a ratio of 0.2 gives 0.5, 0 gives about 0.02 and
  // 1 nearly 1. The average takes in this block only afterwards.
  const float value = 1 / (1 + std::exp(20 * (0.2f - energy / reference_energy_)));
  reference_energy_ = 0.99f * reference_energy_ + 0.01f * energy;
  return value;
}

}  // namespace OrvanRTC
