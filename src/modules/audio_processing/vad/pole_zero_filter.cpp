/*
 * Runs 16-bit samples through a recursive filter: each output is a weighted sum of the present and
 * past inputs minus a weighted sum of past outputs. Create checks and scales the coefficients;
 * Filter carries both pasts from call to call, so a stream can arrive in pieces.
 */
#include "modules/audio_processing/vad/pole_zero_filter.h"

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

// Moves the values one place on and puts the new one in front.
void Remember(double value, double* past, int count) {
  // Runs from the far end, since the other direction would copy one value over all the rest.
  for (int i = count - 1; i > 0; --i) past[i] = past[i - 1];
  if (count > 0) past[0] = value;
}

}  // namespace

std::unique_ptr<PoleZeroFilter> PoleZeroFilter::Create(const double* numerator, int numerator_order,
                                                       const double* denominator,
                                                       int denominator_order) {
  if (numerator == nullptr || denominator == nullptr || numerator_order < 0 ||
      denominator_order < 0 || numerator_order > kMaxFilterOrder ||
      denominator_order > kMaxFilterOrder || denominator[0] == 0) {
    return nullptr;
  }
  std::unique_ptr<PoleZeroFilter> filter(new PoleZeroFilter);
  filter->numerator_order_ = numerator_order;
  filter->denominator_order_ = denominator_order;
  for (int i = 0; i <= numerator_order; ++i) {
    // Dividing by the first denominator coefficient makes that one 1, which is why Filter needs no
    // division.
    filter->numerator_[i] = numerator[i] / denominator[0];
  }
  for (int i = 0; i <= denominator_order; ++i) {
    filter->denominator_[i] = denominator[i] / denominator[0];
  }
  return filter;
}

void PoleZeroFilter::Filter(const int16_t* in, int length, float* out) {
  for (int n = 0; n < length; ++n) {
    double sum = numerator_[0] * in[n];
    for (int i = 0; i < numerator_order_; ++i) sum += numerator_[i + 1] * past_inputs_[i];
    for (int i = 0; i < denominator_order_; ++i) sum -= denominator_[i + 1] * past_outputs_[i];
    // Only after both sums, which expect index 0 to hold the sample before this one.
    Remember(in[n], past_inputs_, numerator_order_);
    Remember(sum, past_outputs_, denominator_order_);
    out[n] = static_cast<float>(sum);
  }
  FlushDenormals(past_outputs_, kMaxFilterOrder);
}

}  // namespace OrvanRTC
