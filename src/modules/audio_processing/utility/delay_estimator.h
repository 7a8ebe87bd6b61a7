// Finds by how many blocks one signal follows another. A block is one word of 32 bits, each telling
// whether a frequency bin is louder than usual; the delay is where the fewest bits differ.
#ifndef MODULES_AUDIO_PROCESSING_UTILITY_DELAY_ESTIMATOR_H_
#define MODULES_AUDIO_PROCESSING_UTILITY_DELAY_ESTIMATOR_H_

#include <cstdint>
#include <vector>

namespace OrvanRTC {

// What was played, newest first. Several estimators may read one far end.
struct BinaryDelayEstimatorFarend {
  explicit BinaryDelayEstimatorFarend(int size);

  int history_size;
  std::vector<int32_t> far_bit_counts;  // set bits of each word
  std::vector<uint32_t> binary_far_history;
};

// Counts of differing bits are in Q9: 32 bits are 16384.
struct BinaryDelayEstimator {
  BinaryDelayEstimator(const BinaryDelayEstimatorFarend* far, int lookahead_blocks);

  std::vector<int32_t> mean_bit_counts;  // one for each word of the far end
  std::vector<int32_t> bit_counts;       // of the block at hand, whole bits
  std::vector<uint32_t> binary_near_history;
  int32_t minimum_probability;
  int32_t last_delay_probability;
  int32_t last_delay;  // blocks; -2 until the first valid estimate
  int lookahead;       // blocks by which the near end may lead
  const BinaryDelayEstimatorFarend* farend;
};

void InitBinaryDelayEstimatorFarend(BinaryDelayEstimatorFarend* farend);
void AddBinaryFarSpectrum(BinaryDelayEstimatorFarend* farend, uint32_t spectrum);

void InitBinaryDelayEstimator(BinaryDelayEstimator* estimator);
// The delay after this block, lookahead included: 0 is a near end that leads by all of it. -1 when
// the far end's history is of another size.
int ProcessBinarySpectrum(BinaryDelayEstimator* estimator, uint32_t near_spectrum);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_UTILITY_DELAY_ESTIMATOR_H_
