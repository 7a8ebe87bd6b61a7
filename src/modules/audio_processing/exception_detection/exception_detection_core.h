// Cuts both ends into blocks of 64 samples, transforms them and hands them to what looks at them.
// It works on one band of 8000 or 16000 Hz.
#ifndef MODULES_AUDIO_PROCESSING_EXCEPTION_DETECTION_EXCEPTION_DETECTION_CORE_H_
#define MODULES_AUDIO_PROCESSING_EXCEPTION_DETECTION_EXCEPTION_DETECTION_CORE_H_

#include <cstdint>
#include <memory>

#include "common_audio/ring_buffer.h"
#include "modules/audio_processing/exception_detection/howling_control.h"
#include "modules/audio_processing/exception_detection/loudness_overlap.h"

namespace OrvanRTC {

class ExceptionDetectionCore {
 public:
  static constexpr int kBlock = 64;
  static constexpr int kPiece = 80;  // samples that go through at once
  static constexpr int kOverlapMode = 3;

  ExceptionDetectionCore();
  bool is_complete() const { return near_buffer_ && far_samples_ && far_powers_; }
  // Howling control and mode stay as they are set.
  void Initialize(int rate_hz);

  void set_mode(int mode) { mode_ = mode; }
  HowlingControl& howling() { return howling_; }
  int loudness_overlap_percent() const { return overlap_.percent(); }

  void BufferFarend(const int16_t* far, int count);
  // known_delay: samples that the far end is to be held back. high_band may be null.
  void ProcessPiece(int16_t* low_band, int16_t* high_band, int known_delay,
                    float voice_probability);

  // Far-end samples that wait to be used, without those that are held back.
  int far_level() const { return far_level_; }
  // Skips blocks of the far end, or takes them back with a negative count; how many it moved.
  int MoveFarReadPtr(int blocks);

 private:
  struct Free {
    void operator()(RingBuffer* buffer) const { RingBuffer_Free(buffer); }
  };
  using Ring = std::unique_ptr<RingBuffer, Free>;

  float BandPower(const float spectrum[2 * kBlock]) const;
  void ProcessBlock(float voice_probability);

  Ring near_buffer_;
  Ring far_samples_;             // until they make up a block, half of which is the block before
  Ring far_powers_;              // of the blocks that wait
  float near_[2 * kBlock] = {};  // the previous and the current block

  int rate_factor_ = 2;  // 1 at 8000 Hz
  int far_level_ = 0;
  int known_delay_ = 0;  // samples
  int mode_ = 1;

  HowlingControl howling_;
  LoudnessOverlap overlap_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_EXCEPTION_DETECTION_EXCEPTION_DETECTION_CORE_H_
