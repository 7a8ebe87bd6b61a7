// Reading and converting the test file.
#include "chat_engine/audio/capture_test_file.h"

#include <algorithm>
#include <utility>

#include "common_audio/audio_frame.h"

namespace OrvanRTC {

int32_t CaptureTestFile::Set(const char* file) {
  // Opened before the lock, for which the capture thread waits.
  std::unique_ptr<AudioFileReader> reader = file ? CreateMediaFileReader() : nullptr;
  if (reader && !reader->Open(file)) reader.reset();
  std::lock_guard<std::mutex> guard(lock_);
  std::swap(reader_, reader);
  return file && !reader_ ? 1 : 0;
}

void CaptureTestFile::Rewind() {
  std::lock_guard<std::mutex> guard(lock_);
  if (reader_) reader_->Rewind();
}

int32_t CaptureTestFile::Mix(int32_t channels, int32_t sample_rate_hz, int16_t* samples) {
  std::lock_guard<std::mutex> guard(lock_);
  if (!reader_) return 0;
  // One attempt a block: a file that gives nothing is silence.
  if (!reader_->Read10Ms(block_) && (!reader_->Rewind() || !reader_->Read10Ms(block_))) {
    std::fill(std::begin(block_), std::end(block_), int16_t{0});
  }
  const int32_t file_channels = reader_->Channels();
  const int result = Resample(block_, reader_->SamplesPer10Ms() / file_channels, file_channels,
                              reader_->SampleRate(), samples, kMaxDataSizeSamples, channels,
                              sample_rate_hz, &resampler_);
  return result < 0 ? -1 : 0;
}

}  // namespace OrvanRTC
