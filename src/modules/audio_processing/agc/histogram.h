// How often each loudness occurred in speech.
#ifndef MODULES_AUDIO_PROCESSING_AGC_HISTOGRAM_H_
#define MODULES_AUDIO_PROCESSING_AGC_HISTOGRAM_H_

#include <cstdint>
#include <vector>

namespace OrvanRTC {

class Histogram {
 public:
  // The number of updates that count; with 0 all of them do.
  explicit Histogram(int32_t window_size)
      : probabilities_(window_size), bins_(window_size), len_circular_buffer_(window_size) {}

  // The RMS value of 10 ms of 16-bit samples, and how likely they were speech.
  void Update(double rms, double activity_probability);
  void Reset();

  double CurrentRms() const;    // the mean of speech
  double AudioContent() const;  // sum of probabilities
  int32_t num_updates() const { return num_updates_; }

 private:
  static constexpr int kNumBins = 77;

  void RemoveOldestEntry();
  void RemoveTransient();

  int32_t num_updates_ = 0;
  int64_t audio_content_ = 0;           // Q10
  int64_t bin_counts_[kNumBins] = {};   // Q10
  std::vector<int32_t> probabilities_;  // Q10
  std::vector<int32_t> bins_;
  int32_t buffer_index_ = 0;
  bool buffer_is_full_ = false;
  const int32_t len_circular_buffer_;
  int32_t len_high_activity_ = 0;  // updates that were speech without a pause
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AGC_HISTOGRAM_H_
