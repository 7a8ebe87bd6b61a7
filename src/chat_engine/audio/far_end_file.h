// A sound file that is heard with the call, or instead of it.
#ifndef CHAT_ENGINE_AUDIO_FAR_END_FILE_H_
#define CHAT_ENGINE_AUDIO_FAR_END_FILE_H_

#include <cstdint>
#include <memory>
#include <mutex>

#include "chat_engine/file/audio_file.h"
#include "common_audio/audio_frame.h"
#include "common_audio/resampler/push_resampler.h"

namespace OrvanRTC {

class AudioProcessing;

// Started by host threads, played by the render thread.
class FarEndFile {
 public:
  explicit FarEndFile(AudioProcessing* near_end) : near_end_(near_end) {}

  // loops: -1 for ever. inject: the others hear it too. The length in ms, 0 when unknown, or
  // -1, and what played goes on.
  int32_t Start(const char* path, int32_t loops, bool inject, bool replace);
  void Stop();
  void Pause(bool pause);
  void SetMode(bool replace);
  void SetVolume(int32_t percent);

  // The next 10 ms take the place of the frame's samples, in its rate and channels. False, and the
  // frame stays as it is, when nothing plays.
  bool Play(AudioFrame* frame);

 private:
  bool PlayBlock(AudioFrame* frame);
  bool ReadBlock();
  void Inject(const AudioFrame& frame, bool adds);

  AudioProcessing* const near_end_;
  std::mutex lock_;
  std::unique_ptr<AudioFileReader> reader_;  // null: no file
  bool playing_ = false;
  int32_t loops_left_ = 0;
  bool loops_for_ever_ = false;
  bool inject_ = false;
  bool inject_adds_ = false;
  float volume_ = 1;
  PushResampler resampler_;
  int16_t block_[960];
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_FAR_END_FILE_H_
