// A value smoothed over its samples; the newer weigh more.
#ifndef COMMON_VIDEO_EXPONENTIAL_FILTER_H_
#define COMMON_VIDEO_EXPONENTIAL_FILTER_H_

#include <cmath>

namespace OrvanRTC {

class ExponentialFilter {
 public:
  static constexpr float kNone = -1;

  explicit ExponentialFilter(float alpha, float maximum = kNone)
      : alpha_(alpha), maximum_(maximum) {}

  // The exponent says for how many steps the sample stands. Returns the new value.
  float Apply(float exponent, float sample) {
    if (value_ == kNone) {
      value_ = sample;
    } else {
      const float kept = exponent == 1 ? alpha_ : std::pow(alpha_, exponent);
      value_ = kept * value_ + (1 - kept) * sample;
    }
    if (maximum_ != kNone && value_ > maximum_) value_ = maximum_;
    return value_;
  }

  void Reset(float alpha) {
    alpha_ = alpha;
    value_ = kNone;
  }

  void UpdateBase(float alpha) { alpha_ = alpha; }
  float Value() const { return value_; }  // kNone before the first sample

 private:
  float alpha_;
  float value_ = kNone;
  float maximum_;
};

}  // namespace OrvanRTC

#endif  // COMMON_VIDEO_EXPONENTIAL_FILTER_H_
