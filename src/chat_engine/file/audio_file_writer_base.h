// The settings that all writers of sound files keep.
#ifndef CHAT_ENGINE_FILE_AUDIO_FILE_WRITER_BASE_H_
#define CHAT_ENGINE_FILE_AUDIO_FILE_WRITER_BASE_H_

#include <cstdint>

#include "chat_engine/file/audio_file.h"

namespace OrvanRTC {

class AudioFileWriterBase : public AudioFileWriter {
 public:
  void SetChannels(int32_t channels) override { channels_ = channels; }
  void SetSampleRate(int32_t rate) override { sample_rate_ = rate; }
  void SetSamplesPer10Ms(int32_t samples) override { samples_per_10ms_ = samples; }
  void SetBitRate(int32_t) override {}
  const uint8_t* EncodedData() const override { return nullptr; }
  int32_t EncodedLength() const override { return 0; }

 protected:
  void SetFormat(int32_t rate, int32_t channels) {
    sample_rate_ = rate;
    channels_ = channels;
    samples_per_10ms_ = channels * (rate / 100);
  }

  // Whether something can be written there; a file that exists stays as it is.
  static bool HasRoom(const char* path);

  int32_t channels_ = 1;
  int32_t sample_rate_ = 0;
  int32_t samples_per_10ms_ = 0;  // all channels
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_FILE_AUDIO_FILE_WRITER_BASE_H_
