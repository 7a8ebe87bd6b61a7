// Sound from elsewhere in the engine that is to be heard on the other side: a queue between the
// playout thread, which fills it, and the capture, into which it goes.
#ifndef MODULES_AUDIO_PROCESSING_CAPTURE_INJECTION_H_
#define MODULES_AUDIO_PROCESSING_CAPTURE_INJECTION_H_

#include <cstdint>
#include <deque>

#include "common_audio/audio_frame.h"
#include "common_audio/resampler/push_resampler.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {

// Used under the module's lock.
class CaptureInjection {
 public:
  enum Mode { kReplace = 0, kAdd = 1 };

  // 10 ms of mono sound; -8 when it is not. The mode holds for the whole queue.
  int32_t Push(const int16_t* samples, int32_t count, int32_t sample_rate_hz, int32_t mode);
  // Gives the frame the oldest block. A pause in the supply is bridged by starting late.
  void MixInto(AudioFrame* frame);

 private:
  static constexpr int32_t kMaxBlock = 480;

  struct Block {
    int32_t count;
    int32_t sample_rate_hz;
    int16_t samples[kMaxBlock];
  };

  std::deque<Block> queue_;
  bool started_ = false;
  int64_t last_mix_ms_ = TickTime::NowMs();
  int32_t mode_ = kReplace;
  int16_t resampled_[2 * kMaxBlock];
  PushResampler resampler_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_CAPTURE_INJECTION_H_
