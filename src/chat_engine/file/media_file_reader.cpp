// Reads any format that the system decodes, in blocks of 10 ms.
#include "chat_engine/file/audio_file.h"
#include "common/sample_queue.h"
#include "platform/media/media_foundation.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace(kModuleChatEngine);
constexpr DWORD kStream = MF_SOURCE_READER_FIRST_AUDIO_STREAM;

// Blocks have room for 10 ms of 48 kHz stereo and must hold whole samples.
bool FitsBlocks(const MediaFormat& format) {
  return format.channels >= 1 && format.channels <= 2 && format.samples_per_second >= 8000 &&
         format.samples_per_second <= 48000 && format.samples_per_second % 100 == 0;
}

class MediaFileReader final : public AudioFileReader {
 public:
  bool Open(const char* path) override {
    Close();
    MFStartup(MF_VERSION, 0);
    if (FAILED(MFCreateSourceReaderFromURL(path, reader_.Receive())) || !ChooseFormat()) {
      kTrace.Error("Error opening input file: %s", path ? path : "");
      reader_.Release();
      return false;
    }
    is_at_end_ = false;
    return true;
  }

  bool ReadFrame(int16_t*, int32_t*) override { return false; }

  bool Read10Ms(int16_t* samples) override {
    const size_t block = static_cast<size_t>(SamplesPer10Ms());
    while (reader_ && !is_at_end_ && fifo_.size() < block) ReadSample();
    if (!reader_ || fifo_.size() < block) return false;
    fifo_.Take(samples, block);
    return true;
  }

  bool Close() override {
    reader_.Release();
    fifo_.Clear();
    return true;
  }

  bool Rewind() override {
    if (!reader_ || FAILED(reader_->SetCurrentPosition(0))) {
      kTrace.Error("Fail to rewind the audio file");
      return false;
    }
    fifo_.Clear();
    is_at_end_ = false;
    return true;
  }

  int32_t Channels() const override { return static_cast<int32_t>(format_.channels); }
  int32_t SampleRate() const override { return static_cast<int32_t>(format_.samples_per_second); }
  int32_t SamplesPer10Ms() const override { return SampleRate() / 100 * Channels(); }
  int32_t LengthMs() const override {
    int64_t duration = 0;
    if (!reader_ || FAILED(reader_->GetDuration(&duration))) return 0;
    const int64_t ms = duration / 10000;
    return ms > INT32_MAX ? INT32_MAX : static_cast<int32_t>(ms);
  }
  void SetBitRate(int32_t) override {}

 private:
  bool ChooseFormat() {
    reader_->SetStreamSelection(MF_SOURCE_READER_ALL_STREAMS, false);
    reader_->SetStreamSelection(kStream, true);
    MediaFormat wanted;
    if (!TakeFormat(wanted)) return false;
    if (FitsBlocks(format_)) return true;
    wanted.samples_per_second = 48000;
    wanted.channels = 2;
    return TakeFormat(wanted) && FitsBlocks(format_);
  }

  bool TakeFormat(const MediaFormat& wanted) {
    ComPointer<IMFMediaType> type, current;
    if (FAILED(MFCreateMediaType(type.Receive()))) return false;
    type->SetFormat(wanted);
    return SUCCEEDED(reader_->SetCurrentMediaType(kStream, type.get())) &&
           SUCCEEDED(reader_->GetCurrentMediaType(kStream, current.Receive())) &&
           SUCCEEDED(current->GetFormat(&format_)) && format_.bits_per_sample == 16;
  }

  void ReadSample() {
    DWORD flags = 0;
    ComPointer<IMFSample> sample;
    const HRESULT result = reader_->ReadSample(kStream, &flags, sample.Receive());
    if (FAILED(result) || (flags & (MF_SOURCE_READERF_ENDOFSTREAM | MF_SOURCE_READERF_ERROR))) {
      is_at_end_ = true;
    }
    ComPointer<IMFMediaBuffer> buffer;
    BYTE* data = nullptr;
    DWORD length = 0;
    if (!sample || FAILED(sample->ConvertToContiguousBuffer(buffer.Receive())) ||
        FAILED(buffer->Lock(&data, nullptr, &length))) {
      return;
    }
    fifo_.Append(reinterpret_cast<const int16_t*>(data), length / sizeof(int16_t));
    buffer->Unlock();
  }

  ComPointer<IMFSourceReader> reader_;
  MediaFormat format_;
  SampleQueue fifo_;
  bool is_at_end_ = false;
};

}  // namespace

std::unique_ptr<AudioFileReader> CreateMediaFileReader() {
  return std::make_unique<MediaFileReader>();
}

}  // namespace OrvanRTC
