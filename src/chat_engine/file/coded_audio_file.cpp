// Files of G.722.1 Annex C frames, back to back and without a header: one channel at 32 kHz. Reader
// and writer must be set to the same bit rate.
#include <cstdio>
#include <memory>

#include "chat_engine/file/audio_file_writer_base.h"
#include "g7221c/g7221c.h"
#include "system_wrappers/check.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace(kModuleChatEngine);
constexpr int32_t kSampleRate = 32000;
constexpr int32_t kFrameMs = 20;

struct Deleter {
  void operator()(FILE* file) const { fclose(file); }
  void operator()(G7221CEncoderInstance* encoder) const { G7221C_FreeEncoder(encoder); }
  void operator()(G7221CDecoderInstance* decoder) const { G7221C_FreeDecoder(decoder); }
};

class CodedFileWriter final : public AudioFileWriterBase {
 public:
  // False also for a bit rate that the codec does not have.
  bool Open(const char* path, int32_t sample_rate, int32_t channels) override {
    ENGINE_CHECK(sample_rate == 32000);
    Close();
    G7221CEncoderInstance* encoder = nullptr;
    G7221C_CreateEncoder(&encoder);
    encoder_.reset(encoder);
    if (path && channels == 1 && encoder && G7221C_EncoderInit(encoder, bit_rate_) == 0) {
      file_.reset(fopen(path, "wb"));
    }
    if (!file_) {
      kTrace.Error("Error opening output file: %s", path ? path : "");
      encoder_.reset();
    }
    SetFormat(sample_rate, channels);
    return file_ != nullptr;
  }

  // The bytes written: a frame with every second block, else 0.
  int32_t Write(const int16_t* block) override {
    if (!file_) return -1;
    encoded_length_ = G7221C_Encode(encoder_.get(), block, samples_per_10ms_, frame_);
    if (encoded_length_ <= 0) return encoded_length_;
    return static_cast<int32_t>(
        fwrite(frame_, 1, static_cast<size_t>(encoded_length_), file_.get()));
  }

  bool Close() override {
    encoder_.reset();
    encoded_length_ = 0;
    if (!file_) return true;
    const bool is_whole = !ferror(file_.get());
    return fclose(file_.release()) == 0 && is_whole;
  }

  void SetBitRate(int32_t bits_per_second) override { bit_rate_ = bits_per_second; }
  const uint8_t* EncodedData() const override { return frame_; }
  int32_t EncodedLength() const override { return encoded_length_; }

 private:
  std::unique_ptr<FILE, Deleter> file_;
  std::unique_ptr<G7221CEncoderInstance, Deleter> encoder_;
  int32_t bit_rate_ = 48000;  // from the next Open on
  uint8_t frame_[kG7221CMaxFrameBytes] = {};
  int32_t encoded_length_ = 0;  // from the last Write
};

class CodedFileReader final : public AudioFileReader {
 public:
  bool Open(const char* path) override {
    Close();
    G7221CDecoderInstance* decoder = nullptr;
    G7221C_CreateDecoder(&decoder);
    decoder_.reset(decoder);
    const int words = decoder ? G7221C_DecoderInit(decoder, bit_rate_) : -1;
    if (path && words > 0) file_.reset(fopen(path, "rb"));
    if (!file_) {
      kTrace.Error("Error opening input file: %s", path ? path : "");
      decoder_.reset();
      return false;
    }
    frame_bytes_ = static_cast<size_t>(2 * words);
    return true;
  }

  // What is left of a frame at the end is not decoded.
  bool ReadFrame(int16_t* samples, int32_t* count) override {
    uint8_t frame[kG7221CMaxFrameBytes];
    if (!file_ || fread(frame, 1, frame_bytes_, file_.get()) != frame_bytes_) return false;
    *count = G7221C_Decode(decoder_.get(), frame, static_cast<int>(frame_bytes_), samples);
    return true;
  }

  bool Read10Ms(int16_t*) override { return false; }

  bool Close() override {
    decoder_.reset();
    file_.reset();
    return true;
  }

  bool Rewind() override {
    if (file_) rewind(file_.get());
    return true;
  }

  int32_t Channels() const override { return 1; }
  int32_t SampleRate() const override { return kSampleRate; }
  int32_t SamplesPer10Ms() const override { return kSampleRate / 100; }

  int32_t LengthMs() const override {
    if (!file_) return 0;
    const long position = ftell(file_.get());
    fseek(file_.get(), 0, SEEK_END);
    const long size = ftell(file_.get());
    fseek(file_.get(), position, SEEK_SET);
    const int64_t ms = size / static_cast<int64_t>(frame_bytes_) * kFrameMs;
    return ms > INT32_MAX ? 0 : static_cast<int32_t>(ms);
  }

  void SetBitRate(int32_t bits_per_second) override { bit_rate_ = bits_per_second; }

 private:
  std::unique_ptr<FILE, Deleter> file_;
  std::unique_ptr<G7221CDecoderInstance, Deleter> decoder_;
  int32_t bit_rate_ = 48000;  // from the next Open on
  size_t frame_bytes_ = 0;
};

}  // namespace

std::unique_ptr<AudioFileWriter> CreateCodedFileWriter() {
  return std::make_unique<CodedFileWriter>();
}
std::unique_ptr<AudioFileReader> CreateCodedFileReader() {
  return std::make_unique<CodedFileReader>();
}

}  // namespace OrvanRTC
