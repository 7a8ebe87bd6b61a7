// A filter without feedback that goes on from one block to the next.
#ifndef MODULES_AUDIO_PROCESSING_TRANSIENT_FIR_FILTER_H_
#define MODULES_AUDIO_PROCESSING_TRANSIENT_FIR_FILTER_H_

#include <cstddef>
#include <memory>
#include <vector>

namespace OrvanRTC {

class FIRFilter {
 public:
  // Null without coefficients or with a length of 0.
  static std::unique_ptr<FIRFilter> Create(const float* coefficients, size_t count,
                                           size_t max_input_length);
  // Up to max_input_length samples; out is not in.
  void Filter(const float* in, size_t length, float* out);

 private:
  FIRFilter(const float* coefficients, size_t count, size_t max_input_length);

  std::vector<float> coefficients_;
  std::vector<float> samples_;  // those before the block, then the block
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_TRANSIENT_FIR_FILTER_H_
