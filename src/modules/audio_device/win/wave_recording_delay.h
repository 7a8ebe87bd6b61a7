// How much sound a wave device has recorded that nobody has collected yet, and how its two
// directions drift apart.
#ifndef MODULES_AUDIO_DEVICE_WIN_WAVE_RECORDING_DELAY_H_
#define MODULES_AUDIO_DEVICE_WIN_WAVE_RECORDING_DELAY_H_

#include <cstdint>
#include <functional>

#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Sample counts are 32 bits wide and wrap.
class WaveRecordingDelay {
 public:
  explicit WaveRecordingDelay(Tracer trace) : trace_(trace) {}

  // position: the card's counter as recording begins.
  void Start(uint32_t position);
  void AddCollected(uint32_t samples) { read_ += samples; }

  // Milliseconds. The card's counter, which may wrap at any power of two from 2^16 on, is read
  // once, and once more when the result cannot be true.
  uint32_t GetRecordingBufferDelay(const std::function<uint32_t()>& read_position);

 private:
  const Tracer trace_;
  uint32_t read_ = 0;
  uint32_t last_position_ = 0;
  int wraps_ = 0;  // in a row
};

// Samples that were played beyond those recorded since the last call.
class WaveClockDrift {
 public:
  int32_t GetClockDrift(uint32_t played, uint32_t recorded);

 private:
  uint32_t last_played_ = 0;
  uint32_t last_recorded_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_WAVE_RECORDING_DELAY_H_
