// A file that the others hear in place of the microphone.
#ifndef CHAT_ENGINE_AUDIO_CAPTURE_TEST_FILE_H_
#define CHAT_ENGINE_AUDIO_CAPTURE_TEST_FILE_H_

#include <cstdint>
#include <memory>
#include <mutex>

#include "chat_engine/file/audio_file.h"
#include "common_audio/resampler/push_resampler.h"

namespace OrvanRTC {

// Set by host threads, played on the capture thread.
class CaptureTestFile {
 public:
  // Null ends it. 0, or 1 when the file cannot be opened; there is none then.
  int32_t Set(const char* file);
  void Rewind();
  // Replaces 10 ms of interleaved samples; the file plays in a loop. 0 without a file, -1 when the
  // block cannot be converted.
  int32_t Mix(int32_t channels, int32_t sample_rate_hz, int16_t* samples);

 private:
  std::mutex lock_;
  std::unique_ptr<AudioFileReader> reader_;
  PushResampler resampler_;
  int16_t block_[960];
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CAPTURE_TEST_FILE_H_
