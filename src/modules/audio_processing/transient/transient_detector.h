// Tells how much a block is like a click: energy that stands out, in some band, from the last 30
// ms.
#ifndef MODULES_AUDIO_PROCESSING_TRANSIENT_TRANSIENT_DETECTOR_H_
#define MODULES_AUDIO_PROCESSING_TRANSIENT_TRANSIENT_DETECTOR_H_

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "modules/audio_processing/transient/moving_moments.h"
#include "modules/audio_processing/transient/wpd_tree.h"

namespace OrvanRTC {

class TransientDetector {
 public:
  explicit TransientDetector(int32_t sample_rate_hz);

  // 0..1, or -1 for data that is not one block. The reference, another microphone near the
  // keyboard, is optional.
  float Detect(const float* data, size_t length, const float* reference, size_t reference_length);
  bool using_reference() const { return using_reference_; }

 private:
  static constexpr int kLevels = 3;
  static constexpr int kLeaves = 1 << kLevels;

  float ReferenceValue(const float* reference, size_t length);

  const size_t samples_per_chunk_;
  WPDTree tree_;
  std::vector<MovingMoments> moments_;  // one a leaf
  std::vector<float> first_moments_, second_moments_;
  std::array<float, kLeaves> last_first_moment_ = {}, last_second_moment_ = {};
  std::array<float, 3> last_results_ = {};  // a ring
  size_t oldest_result_ = 0;
  int32_t chunks_to_ignore_ = 3;  // the statistics are empty at first
  float reference_energy_ = 1;
  bool using_reference_ = false;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_TRANSIENT_TRANSIENT_DETECTOR_H_
