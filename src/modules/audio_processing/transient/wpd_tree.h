// Wavelet packet decomposition: every level halves each band of the one above it.
#ifndef MODULES_AUDIO_PROCESSING_TRANSIENT_WPD_TREE_H_
#define MODULES_AUDIO_PROCESSING_TRANSIENT_WPD_TREE_H_

#include <cstddef>
#include <memory>
#include <vector>

#include "modules/audio_processing/transient/fir_filter.h"

namespace OrvanRTC {

// Keeps every second sample, from the second one on when odd. Returns their number, 0 when `out` is
// too small.
size_t DyadicDecimate(const float* in, size_t in_length, bool odd, float* out, size_t out_capacity);

// One band: magnitudes at half the rate of its parent.
class WPDNode {
 public:
  WPDNode(size_t length, const float* coefficients, size_t coefficient_count);
  // 0, or -1 when the parent does not have twice the length.
  int Update(const float* parent_data, size_t parent_length);
  int set_data(const float* data, size_t length);
  const float* data() const { return data_.data(); }
  size_t length() const { return data_.size(); }

 private:
  std::vector<float> data_;
  std::vector<float> filtered_;
  std::unique_ptr<FIRFilter> filter_;
};

class WPDTree {
 public:
  // The length is a multiple of 2^levels.
  WPDTree(size_t data_length, int levels);
  int Update(const float* data, size_t length);  // 0 or -1
  // Null outside levels 0 .. levels and indices 0 .. 2^level - 1. Level 0 holds the data itself.
  const WPDNode* NodeAt(int level, int index) const;

 private:
  const size_t data_length_;
  const int levels_;
  std::vector<WPDNode> nodes_;  // from 1; the bands of node k are 2k and 2k + 1
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_TRANSIENT_WPD_TREE_H_
