/*
 * Compares each near-end word with the whole far-end history and keeps, for each delay, a slow
 * mean of the bits that differ; the lowest mean becomes the delay once it stands out from the
 * highest. The far end's word for a block has to be added before the near end's is processed, so
 * that index 0 of the history is the same block. The estimator only reads the far end and keeps
 * means and thresholds of its own, which carry over from block to block until it is initialised
 * again.
 */
#include "modules/audio_processing/utility/delay_estimator.h"

#include <algorithm>
#include <cstdlib>

namespace OrvanRTC {
namespace {

constexpr int32_t kInitialMeanBitCount = 20 << 9;
constexpr int32_t kAllBitsDiffer = 32 << 9;
constexpr int32_t kProbabilityOffset = 2 << 9;
constexpr int32_t kProbabilityLowerLimit = 17 << 9;
constexpr int32_t kProbabilityMinSpread = 11 << 8;  // 5.5 bits
constexpr int32_t kNoDelay = -2;

// Shifts and sums only, so that a loop over the history becomes vector code on every processor.
inline uint32_t CountSetBits(uint32_t word) {
  // Each pair of bits becomes its own count: 11 gives 3 - 1 = 2, 10 gives 2 - 1 = 1. The next
  // lines add neighbours in fields of 4 and then 8 bits.
  word -= word >> 1 & 0x55555555;
  word = (word & 0x33333333) + (word >> 2 & 0x33333333);
  word = (word + (word >> 4)) & 0x0F0F0F0F;
  word += word >> 8;
  // Six bits, because the count can reach 32; the higher bytes still hold partial sums.
  return (word + (word >> 16)) & 0x3F;
}

template <typename T>
void PushFront(std::vector<T>* history, T value) {
  // Runs from the back since the ranges overlap. The oldest value drops out. The history must not
  // be empty; a single element is simply replaced.
  std::copy_backward(history->begin(), history->end() - 1, history->end());
  history->front() = value;
}

}  // namespace

BinaryDelayEstimatorFarend::BinaryDelayEstimatorFarend(int size)
    : history_size(size), far_bit_counts(size), binary_far_history(size) {}

BinaryDelayEstimator::BinaryDelayEstimator(const BinaryDelayEstimatorFarend* far,
                                           int lookahead_blocks)
    : mean_bit_counts(far->history_size),
      bit_counts(far->history_size),
      binary_near_history(lookahead_blocks + 1),
      lookahead(lookahead_blocks),
      farend(far) {
  // Thresholds and last delay get their first values here, not in the list above.
  InitBinaryDelayEstimator(this);
}

void InitBinaryDelayEstimatorFarend(BinaryDelayEstimatorFarend* farend) {
  std::fill(farend->far_bit_counts.begin(), farend->far_bit_counts.end(), 0);
  std::fill(farend->binary_far_history.begin(), farend->binary_far_history.end(), 0);
}

void AddBinaryFarSpectrum(BinaryDelayEstimatorFarend* farend, uint32_t spectrum) {
  PushFront(&farend->binary_far_history, spectrum);
  PushFront(&farend->far_bit_counts, static_cast<int32_t>(CountSetBits(spectrum)));
}

void InitBinaryDelayEstimator(BinaryDelayEstimator* estimator) {
  std::fill(estimator->mean_bit_counts.begin(), estimator->mean_bit_counts.end(),
            kInitialMeanBitCount);
  std::fill(estimator->bit_counts.begin(), estimator->bit_counts.end(), 0);
  std::fill(estimator->binary_near_history.begin(), estimator->binary_near_history.end(), 0);
  estimator->minimum_probability = kAllBitsDiffer;
  estimator->last_delay_probability = kAllBitsDiffer;
  estimator->last_delay = kNoDelay;
}

int ProcessBinarySpectrum(BinaryDelayEstimator* estimator, uint32_t near_spectrum) {
  const BinaryDelayEstimatorFarend& farend = *estimator->farend;
  const int history_size = farend.history_size;
  // Refused before any state changes, as one size indexes the arrays of both sides below.
  if (static_cast<size_t>(history_size) != estimator->mean_bit_counts.size()) return -1;

  PushFront(&estimator->binary_near_history, near_spectrum);
  // The word used is `lookahead` blocks old, or the one just given when that is 0.
  near_spectrum = estimator->binary_near_history.back();

  const uint32_t* far = farend.binary_far_history.data();
  int32_t* bit_counts = estimator->bit_counts.data();
  for (int i = 0; i < history_size; ++i) {
    bit_counts[i] = static_cast<int32_t>(CountSetBits(near_spectrum ^ far[i]));
  }

  int32_t best = kAllBitsDiffer, worst = 0;
  int candidate = kNoDelay;
  for (int i = 0; i < history_size; ++i) {
    int32_t& mean = estimator->mean_bit_counts[i];
    const int32_t far_bits = farend.far_bit_counts[i];
    if (far_bits > 0) {  // silence tells nothing
      const int32_t difference = (bit_counts[i] << 9) - mean;
      // The more bits the far word has, the faster the mean moves: 1/8192 of the difference for 1
      // bit, 1/128 for 32. With 16 far bits, 12 differing bits and a mean of 10240, the difference
      // is -4096, the shift 10 and the new mean 10236.
      const int32_t step = std::abs(difference) >> (13 - (3 * far_bits >> 4));
      mean += difference < 0 ? -step : step;
    }
    // Strictly less, so the shortest delay wins a tie.
    if (mean < best) {
      best = mean;
      candidate = i;
    }
    worst = std::max(worst, mean);
  }
  const int32_t valley = worst - best;

  if (estimator->minimum_probability > kProbabilityLowerLimit && valley > kProbabilityMinSpread) {
    // Only ever falls, and not below 8704: a best of 9000 allows 10024, a best of 7000 stops at
    // 8704.
    estimator->minimum_probability =
        std::min(estimator->minimum_probability,
                 std::max(best + kProbabilityOffset, kProbabilityLowerLimit));
  }
  // An old estimate is trusted less and less. Its quality has long been 0 at this limit.
  estimator->last_delay_probability =
      std::min(estimator->last_delay_probability + 1, 2 * kAllBitsDiffer);
  if (valley > kProbabilityOffset &&
      (best < estimator->minimum_probability || best < estimator->last_delay_probability)) {
    estimator->last_delay = candidate;
    // A delay accepted through minimum_probability alone may have a worse mean than the last one;
    // the lower value stays.
    estimator->last_delay_probability = std::min(estimator->last_delay_probability, best);
  }
  return estimator->last_delay;
}

}  // namespace OrvanRTC
