#include "modules/audio_processing/aec/aec_resampler.h"

#include <algorithm>
#include <cstdlib>

#include "common/numbers.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {

bool AecResampler::GetSkew(int raw_skew, float* skew) {
  bool is_good = true;
  if (count_ < kSkewBlocks) {
    raw_skews_[count_++] = raw_skew;
  } else if (!is_estimated_) {
    is_estimated_ = true;
    is_good = EstimateSkew();
  }
  *skew = skew_;
  return is_good;
}

// The slope of the drift, without the blocks in which the device only stuttered.
bool AecResampler::EstimateSkew() {
  const int outer_limit = static_cast<int>(0.04f * static_cast<float>(device_rate_hz_));
  const int inner_limit = static_cast<int>(0.0025f * static_cast<float>(device_rate_hz_));
  double sum = 0, distance = 0;
  int count = 0;
  const auto is_plausible = [=](int value) { return value > -outer_limit && value < outer_limit; };
  for (int value : raw_skews_) {
    if (!is_plausible(value)) continue;
    ++count;
    sum += value;
  }
  if (count == 0) return false;
  const double mean = sum / count;
  for (int value : raw_skews_) {
    if (is_plausible(value)) distance += std::abs(value - mean);
  }
  const double deviation = distance / count;
  const int lower_limit = FloatToInt32(mean - 5 * deviation - 1);
  const int upper_limit = FloatToInt32(mean + 5 * deviation + 1);

  double n = 0, drift = 0, sum_x = 0, sum_xx = 0, sum_y = 0, sum_xy = 0;
  for (int value : raw_skews_) {
    const bool is_small = value > -inner_limit && value < inner_limit;
    if (!is_small && (value <= lower_limit || value >= upper_limit)) continue;
    drift += value;
    n += 1;
    sum_x += n;
    sum_xx += n * n;
    sum_y += drift;
    sum_xy += n * drift;
  }
  if (n == 0) return false;
  const double denominator = n * sum_xx - sum_x * sum_x;
  skew_ = denominator == 0 ? 0 : static_cast<float>((n * sum_xy - sum_x * sum_y) / denominator);
  return true;
}

int AecResampler::ResampleLinear(const int16_t* in, int count, float skew,
                                 int16_t out[kMaxOutput]) {
  ENGINE_CHECK(count > 0 && count <= kMaxInput);
  int16_t samples[kMaxInput + 1];
  samples[0] = last_sample_;
  std::copy_n(in, count, samples + 1);

  const float step = 1 + skew;
  int written = 0;
  float at = position_;
  while (at < static_cast<float>(count) && written < kMaxOutput) {
    const int whole = static_cast<int>(at);
    const float left = samples[whole], right = samples[whole + 1];
    out[written++] = FloatToInt16(left + (at - static_cast<float>(whole)) * (right - left));
    at = step * static_cast<float>(written) + position_;
  }
  position_ = std::max(at - static_cast<float>(count), 0.f);
  last_sample_ = samples[count];
  return written;
}

}  // namespace OrvanRTC
