// Mean and mean square of the last samples, for every sample.
#ifndef MODULES_AUDIO_PROCESSING_TRANSIENT_MOVING_MOMENTS_H_
#define MODULES_AUDIO_PROCESSING_TRANSIENT_MOVING_MOMENTS_H_

#include <cstddef>
#include <vector>

namespace OrvanRTC {

class MovingMoments {
 public:
  explicit MovingMoments(size_t length) : last_(length) {}
  void CalculateMoments(const float* in, size_t count, float* first, float* second);

 private:
  std::vector<double> last_;  // a ring
  size_t oldest_ = 0;
  double sum_ = 0, sum_of_squares_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_TRANSIENT_MOVING_MOMENTS_H_
