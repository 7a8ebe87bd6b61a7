// A digital filter given by the coefficients of its transfer function.
#ifndef MODULES_AUDIO_PROCESSING_VAD_POLE_ZERO_FILTER_H_
#define MODULES_AUDIO_PROCESSING_VAD_POLE_ZERO_FILTER_H_

#include <cstdint>
#include <memory>

namespace OrvanRTC {

class PoleZeroFilter {
 public:
  static constexpr int kMaxFilterOrder = 24;

  // Each polynomial has order + 1 coefficients. Null for an order above kMaxFilterOrder, a missing
  // array or a denominator that begins with 0.
  static std::unique_ptr<PoleZeroFilter> Create(const double* numerator, int numerator_order,
                                                const double* denominator, int denominator_order);

  void Filter(const int16_t* in, int length, float* out);

 private:
  PoleZeroFilter() = default;

  double numerator_[kMaxFilterOrder + 1] = {};
  double denominator_[kMaxFilterOrder + 1] = {};  // the first one is 1
  int numerator_order_ = 0;
  int denominator_order_ = 0;
  double past_inputs_[kMaxFilterOrder] = {};  // the newest first
  double past_outputs_[kMaxFilterOrder] = {};
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_VAD_POLE_ZERO_FILTER_H_
