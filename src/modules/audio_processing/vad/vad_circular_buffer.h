// The mean of the latest values, without short bursts.
#ifndef MODULES_AUDIO_PROCESSING_VAD_VAD_CIRCULAR_BUFFER_H_
#define MODULES_AUDIO_PROCESSING_VAD_VAD_CIRCULAR_BUFFER_H_

#include <vector>

namespace OrvanRTC {

class VadCircularBuffer {
 public:
  explicit VadCircularBuffer(int size) : buffer_(size) {}

  void Insert(double value);
  double Mean() const;  // 0 when empty
  // Call it after each insertion: when the newest value lies below the threshold and at most
  // `width` values above it stand between two that do not, these were no speech and become 0.
  void RemoveTransient(int width, double threshold);

 private:
  int Count() const { return is_full_ ? static_cast<int>(buffer_.size()) : index_; }
  double& At(int age);  // 0 is the newest
  void Set(int age, double value);

  std::vector<double> buffer_;
  bool is_full_ = false;
  int index_ = 0;  // of the next value
  double sum_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_VAD_VAD_CIRCULAR_BUFFER_H_
