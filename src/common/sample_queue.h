// Interleaved 16-bit samples, first in, first out. Its memory follows the longest queue.
#ifndef COMMON_SAMPLE_QUEUE_H_
#define COMMON_SAMPLE_QUEUE_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace OrvanRTC {

class SampleQueue {
 public:
  size_t size() const { return samples_.size() - begin_; }

  void Append(const int16_t* samples, size_t count) {
    if (begin_ >= size()) {
      samples_.erase(samples_.begin(), samples_.begin() + static_cast<ptrdiff_t>(begin_));
      begin_ = 0;
    }
    samples_.insert(samples_.end(), samples, samples + count);
  }

  // Without a destination the samples are dropped. Answers how many there were.
  size_t Take(int16_t* samples, size_t count) {
    count = std::min(count, size());
    if (samples) std::copy_n(samples_.begin() + static_cast<ptrdiff_t>(begin_), count, samples);
    begin_ += count;
    return count;
  }

  void Clear() {
    samples_.clear();
    begin_ = 0;
  }

 private:
  std::vector<int16_t> samples_;
  size_t begin_ = 0;
};

}  // namespace OrvanRTC

#endif  // COMMON_SAMPLE_QUEUE_H_
