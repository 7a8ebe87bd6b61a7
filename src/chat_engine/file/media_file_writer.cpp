// Writes AAC through the system's sink writer.
#include "chat_engine/file/audio_file_writer_base.h"
#include "common/sample_queue.h"
#include "common_audio/resampler/push_resampler.h"
#include "platform/media/media_foundation.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace(kModuleChatEngine);
constexpr int32_t kOutputRate = 44100;
constexpr size_t kSamplesPerFrame = 1024;
constexpr int64_t kFrameDuration = 232199;  // 100 ns
constexpr UINT32 kBytesPerSecond = 12000;

class MediaFileWriter final : public AudioFileWriterBase {
 public:
  ~MediaFileWriter() override { Close(); }

  bool Open(const char* path, int32_t sample_rate_hz, int32_t channels) override {
    Close();
    const HRESULT result = HasRoom(path) ? Begin(path) : E_FAIL;
    if (FAILED(result)) {
      Tell(result);
      writer_.Release();
      return false;
    }
    SetFormat(sample_rate_hz, channels);
    fifo_.Clear();
    next_time_ = 0;
    is_whole_ = true;
    return true;
  }

  int32_t Write(const int16_t* block) override {
    if (!writer_) return -1;
    int16_t converted[kOutputRate / 100 + 5];
    const int count = Resample(block, samples_per_10ms_ / channels_, channels_, sample_rate_,
                               converted, kOutputRate / 100 + 5, 1, kOutputRate, &resampler_);
    if (count < 0) return count;
    fifo_.Append(converted, static_cast<size_t>(count));
    if (fifo_.size() < kSamplesPerFrame) return 0;
    const HRESULT result = WriteFrame();
    if (FAILED(result) && is_whole_) Tell(result);  // once a file
    is_whole_ = is_whole_ && !FAILED(result);
    return FAILED(result) ? -1 : 0;
  }

  // A last piece below one codec frame is dropped.
  bool Close() override {
    if (writer_ && FAILED(writer_->Finalize())) {
      kTrace.Error("Error closing compressed file");
      is_whole_ = false;
    }
    writer_.Release();
    return is_whole_;
  }

 private:
  static void Tell(HRESULT result) {
    kTrace.Error("Failed to initialize the sink writer, error code = %d", result);
  }

  HRESULT Begin(const char* path) {
    MFStartup(MF_VERSION, 0);
    HRESULT result = MFCreateSinkWriterFromURL(path, writer_.Receive());
    if (FAILED(result)) return result;
    ComPointer<IMFMediaType> output, input;
    MFCreateMediaType(output.Receive());
    output->SetFormat({MediaFormat::kAac, 16, kOutputRate, 1, kBytesPerSecond});
    MFCreateMediaType(input.Receive());
    input->SetFormat({MediaFormat::kPcm, 16, kOutputRate, 1, kOutputRate * 2});
    if (FAILED(result = writer_->AddStream(output.get(), &stream_))) return result;
    if (FAILED(result = writer_->SetInputMediaType(stream_, input.get()))) return result;
    return writer_->BeginWriting();
  }

  HRESULT WriteFrame() {
    constexpr DWORD kBytes = kSamplesPerFrame * sizeof(int16_t);
    ComPointer<IMFMediaBuffer> buffer;
    ComPointer<IMFSample> sample;
    HRESULT result = MFCreateMemoryBuffer(kBytes, buffer.Receive());
    if (FAILED(result)) return result;
    BYTE* data = nullptr;
    if (FAILED(result = buffer->Lock(&data, nullptr, nullptr))) return result;
    fifo_.Take(reinterpret_cast<int16_t*>(data), kSamplesPerFrame);
    buffer->Unlock();
    buffer->SetCurrentLength(kBytes);
    if (FAILED(result = MFCreateSample(sample.Receive()))) return result;
    if (FAILED(result = sample->AddBuffer(buffer.get()))) return result;
    sample->SetSampleTime(next_time_);
    sample->SetSampleDuration(kFrameDuration);
    next_time_ += kFrameDuration;
    return writer_->WriteSample(stream_, sample.get());
  }

  ComPointer<IMFSinkWriter> writer_;
  DWORD stream_ = 0;
  int64_t next_time_ = 0;  // 100 ns
  bool is_whole_ = true;
  SampleQueue fifo_;
  PushResampler resampler_;
};

}  // namespace

std::unique_ptr<AudioFileWriter> CreateMediaFileWriter() {
  return std::make_unique<MediaFileWriter>();
}

}  // namespace OrvanRTC
