// Records a call, or one side of it, as 32000 Hz mono files while it runs.
#ifndef MODULES_AUDIO_PROCESSING_RECORDINGS_H_
#define MODULES_AUDIO_PROCESSING_RECORDINGS_H_

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "common_audio/resampler/push_resampler.h"
#include "modules/audio_processing/audio_processing.h"

namespace OrvanRTC {

// Safe from any thread. Files open and close without holding up the sound. The capture thread
// writes them; while it stands still, as for somebody who only listens, the playout thread does.
class Recordings {
 public:
  enum Kind { kCall, kNearEnd, kFarEnd, kKinds };
  enum Side { kNear, kFar, kSides };

  explicit Recordings(AudioFileWriterFactory writer_factory);
  ~Recordings();

  // The name ends with "aac". 0 also when the recording runs already; -1 when it cannot be made.
  int32_t Start(Kind kind, const char* path);
  int32_t Stop(Kind kind);  // 0, or -1 when the file is not whole
  bool IsRunning(Kind kind) const { return recorders_[kind].is_running; }
  bool IsAnyRunning() const;

  // 10 ms of mono sound at any rate up to 48000 Hz. Returns the samples taken, at 32000 Hz, or a
  // negative value for a block that cannot be used.
  int32_t Push(Side side, const int16_t* samples, int32_t count);
  // Hands the recorders what their sides have, unless another thread is doing so.
  void Write();
  bool IsCaptureStill() const { return far_blocks_without_near_ >= kRingBlocks; }

 private:
  static constexpr int32_t kSampleRateHz = 32000;
  static constexpr int32_t kBlock = kSampleRateHz / 100;
  static constexpr int32_t kRingBlocks = 20;

  struct Recorder {
    std::unique_ptr<AudioFileWriter> writer;
    std::string name;  // under switch_lock_
    std::atomic<bool> is_running = false;
  };

  // Blocks that wait for the recorders, or for the other side of a call.
  struct Ring {
    int16_t blocks[kRingBlocks][kBlock];
    int32_t first = 0;
    int32_t count = 0;
    PushResampler resampler;
  };

  // What both sides have for the same 10 ms, or silence. False: nothing can be written yet.
  bool TakeMoment(int16_t (*moment)[kBlock]);

  const AudioFileWriterFactory writer_factory_;
  const bool is_old_system_;  // it cannot write coded files

  std::mutex switch_lock_;  // one start or stop at a time; taken before writer_lock_
  std::mutex writer_lock_;  // guards recorders_; taken before ring_lock_
  Recorder recorders_[kKinds];

  std::mutex ring_lock_;  // guards the following
  Ring rings_[kSides];
  bool far_side_is_silent_ = false;  // nobody else is in the call
  std::atomic<int32_t> far_blocks_without_near_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_RECORDINGS_H_
