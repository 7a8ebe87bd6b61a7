// Sound files: WAV, coded (G.722.1 Annex C) and whatever the platform's media functions know.
#ifndef CHAT_ENGINE_FILE_AUDIO_FILE_H_
#define CHAT_ENGINE_FILE_AUDIO_FILE_H_

#include <cstdint>
#include <memory>

#include "modules/audio_processing/audio_processing.h"

namespace OrvanRTC {

class AudioFileReader {
 public:
  virtual ~AudioFileReader() = default;
  virtual bool Open(const char* path) = 0;
  // Coded files: the next frame; false at the end.
  virtual bool ReadFrame(int16_t* samples, int32_t* count) = 0;
  // Media files: the next 10 ms, at most 960 samples of all channels; false at the end.
  virtual bool Read10Ms(int16_t* samples) = 0;
  virtual bool Close() = 0;
  virtual bool Rewind() = 0;
  virtual int32_t Channels() const = 0;
  virtual int32_t SampleRate() const = 0;
  virtual int32_t SamplesPer10Ms() const = 0;  // all channels
  virtual int32_t LengthMs() const = 0;        // 0 when unknown
  virtual void SetBitRate(int32_t bits_per_second) = 0;
};

std::unique_ptr<AudioFileReader> CreateMediaFileReader();
std::unique_ptr<AudioFileReader> CreateCodedFileReader();

std::unique_ptr<AudioFileWriter> CreateWavFileWriter();
std::unique_ptr<AudioFileWriter> CreateMediaFileWriter();  // AAC, raw or in MP4 by the name
std::unique_ptr<AudioFileWriter> CreateCodedFileWriter();

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_FILE_AUDIO_FILE_H_
