// A level meter for sound, from 0 to 9.
#ifndef COMMON_AUDIO_AUDIO_LEVEL_H_
#define COMMON_AUDIO_AUDIO_LEVEL_H_

#include <cstdint>
#include <mutex>

namespace OrvanRTC {

class AudioFrame;

// Fed by one thread, read by any.
class AudioLevel {
 public:
  void ComputeLevel(const AudioFrame& frame);
  int32_t Level() const;  // renewed every 11 blocks
  void Clear();

 private:
  mutable std::mutex lock_;
  int16_t largest_ = 0;  // since the last update
  int16_t blocks_ = 0;
  int8_t level_ = 0;
};

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_AUDIO_LEVEL_H_
