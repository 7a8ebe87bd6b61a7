// Regroups samples between 10 ms blocks and whatever a codec takes or gives.
#ifndef CHAT_ENGINE_FILE_AUDIO_FIFO_H_
#define CHAT_ENGINE_FILE_AUDIO_FIFO_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace OrvanRTC {

class AudioFifo {
 public:
  // Room for whatever usually waits, so that the 10 ms paths do not allocate.
  AudioFifo() { samples_.reserve(50000); }

  void Write(const int16_t* samples, size_t count) {
    // What was read goes first, so that the buffer grows no longer than it must.
    samples_.erase(samples_.begin(), samples_.begin() + static_cast<ptrdiff_t>(start_));
    start_ = 0;
    samples_.insert(samples_.end(), samples, samples + count);
  }

  bool HasAtLeast(size_t count) const { return samples_.size() - start_ >= count; }

  // Only after HasAtLeast.
  void Read(int16_t* samples, size_t count) {
    std::copy_n(samples_.begin() + static_cast<ptrdiff_t>(start_), count, samples);
    start_ += count;
  }

  void Reset() {
    samples_.clear();
    start_ = 0;
  }

 private:
  std::vector<int16_t> samples_;
  size_t start_ = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_FILE_AUDIO_FIFO_H_
