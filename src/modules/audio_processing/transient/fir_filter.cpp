/*
 * Convolves a stream with fixed coefficients block by block, keeping the last count - 1 inputs in
 * front of the buffer so that the output has no seam between calls.
 */
#include "modules/audio_processing/transient/fir_filter.h"

#include <algorithm>

namespace OrvanRTC {

std::unique_ptr<FIRFilter> FIRFilter::Create(const float* coefficients, size_t count,
                                             size_t max_input_length) {
  if (coefficients == nullptr || count == 0 || max_input_length == 0) return nullptr;
  return std::unique_ptr<FIRFilter>(new FIRFilter(coefficients, count, max_input_length));
}

FIRFilter::FIRFilter(const float* coefficients, size_t count, size_t max_input_length)
    : coefficients_(coefficients, coefficients + count), samples_(count - 1 + max_input_length) {}

void FIRFilter::Filter(const float* in, size_t length, float* out) {
  const size_t history = coefficients_.size() - 1;
  std::copy_n(in, length, samples_.begin() + history);
  std::fill_n(out, length, 0.0f);
  for (size_t tap = 0; tap <= history; ++tap) {
    const float coefficient = coefficients_[tap];
    // With 16 coefficients history is 15: tap 0 starts at samples_[15], the block's first sample,
    // and tap 15 at samples_[0], 15 samples earlier.
    const float* __restrict delayed = samples_.data() + history - tap;
    float* __restrict sum = out;
    for (size_t i = 0; i < length; ++i) sum[i] += coefficient * delayed[i];
  }
  // The newest inputs move to the front as history for the next call.
  std::copy_n(samples_.begin() + length, history, samples_.begin());
}

}  // namespace OrvanRTC
