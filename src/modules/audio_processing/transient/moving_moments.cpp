#include "modules/audio_processing/transient/moving_moments.h"

#include "common/numbers.h"

namespace OrvanRTC {

void MovingMoments::CalculateMoments(const float* in, size_t count, float* first, float* second) {
  // In steps of a small part of a 16-bit sample the sums are exact. Any error would stay in them
  // for the rest of the call and look like a click whenever the sound falls silent.
  constexpr double kStep = 1.0 / (1 << 20);
  const double length = static_cast<double>(last_.size());
  for (size_t i = 0; i < count; ++i) {
    const double value = FloatToInt32(in[i] / kStep) * kStep;
    const double leaving = last_[oldest_];
    last_[oldest_] = value;
    if (++oldest_ == last_.size()) oldest_ = 0;
    sum_ += value - leaving;
    sum_of_squares_ += value * value - leaving * leaving;
    first[i] = static_cast<float>(sum_ / length);
    second[i] = static_cast<float>(sum_of_squares_ / length);
  }
}

}  // namespace OrvanRTC
