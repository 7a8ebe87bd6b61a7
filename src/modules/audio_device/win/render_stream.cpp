#include "modules/audio_device/win/render_stream.h"

#include <array>
#include <cmath>
#include <memory>
#include <utility>

#include "modules/audio_device/win/sound_thread.h"
#include "system_wrappers/sleep.h"

namespace OrvanRTC {
namespace {

constexpr REFERENCE_TIME kBufferAt44100Hz = 300000;  // 30 ms; elsewhere the system's least

}  // namespace

RenderStream::RenderStream(Tracer trace, std::shared_ptr<AudioDeviceBuffer> buffer,
                           std::shared_ptr<SoundStatus> status)
    : CoreAudioStream(trace), buffer_(std::move(buffer)), status_(std::move(status)) {}

std::shared_ptr<RenderStream> RenderStream::Open(Tracer trace, IMMDevice& endpoint,
                                                 const std::array<int, 2>& channel_priority,
                                                 std::shared_ptr<AudioDeviceBuffer> buffer,
                                                 std::shared_ptr<SoundStatus> status) {
  std::shared_ptr<RenderStream> stream(
      new RenderStream(trace, std::move(buffer), std::move(status)));
  stream->client_ = OpenCoreAudioClient(trace, endpoint, AUDCLNT_STREAMFLAGS_EVENTCALLBACK,
                                        kBufferAt44100Hz, channel_priority, &stream->format_);
  if (!stream->client_ ||
      !ComSucceeded(trace, stream->client_->SetEventHandle(stream->wake_up_.get())) ||
      !ComSucceeded(trace, stream->client_->GetService(IAudioRenderClient::kId,
                                                       stream->service_.ReceiveVoid()))) {
    return nullptr;
  }
  return stream;
}

void RenderStream::Run() {
  const ComApartment apartment;
  if (!apartment.joined()) {
    trace_.Error("failed to initialize COM in render thread");
    return;
  }
  const ProAudioTask task(trace_, "render", "play");
  if (!buffer_) return;
  const bool ended_well = Prepare() && Loop();
  if (ended_well) {  // what is queued shall still be heard
    SleepMs((buffer_frames_ * 1000 + format_.rate / 2) / format_.rate);
  }
  ComSucceeded(trace_, client_->Stop());
  if (stopping()) return;
  ComSucceeded(trace_, client_->Reset());
  status_->playout_error = true;
  trace_.Error("kPlayoutError message posted: rendering thread has ended pre-maturely");
}

// Fills the buffer with silence, so that the first events ask for whole blocks.
bool RenderStream::Prepare() {
  REFERENCE_TIME latency = 0;
  REFERENCE_TIME period = 0;
  BYTE* data = nullptr;
  if (!ComSucceeded(trace_, client_->GetBufferSize(&buffer_frames_)) ||
      !ComSucceeded(trace_, client_->GetStreamLatency(&latency)) ||
      !ComSucceeded(trace_, client_->GetDevicePeriod(&period, nullptr)) ||
      !ComSucceeded(trace_, service_->GetBuffer(buffer_frames_, &data)) ||
      !ComSucceeded(trace_, service_->ReleaseBuffer(buffer_frames_, AUDCLNT_BUFFERFLAGS_SILENT))) {
    return false;
  }
  written_ = buffer_frames_;
  status_->playout_delay_ms = static_cast<int32_t>(10 * (buffer_frames_ / format_.BlockFrames()) +
                                                   (latency + period) / 10000);
  if (FAILED(client_->GetService(IAudioClock::kId, clock_.ReceiveVoid()))) {
    trace_.Warning("failed to get IAudioClock interface from the IAudioClient");
  }
  if (!ComSucceeded(trace_, client_->Start())) return false;
  ReportStarted();
  return true;
}

// True after a stop, false after a failure.
bool RenderStream::Loop() {
  while (true) {
    const EventResult result = WaitForDevice();
    if (stopping()) return true;
    if (result != kEventSignaled) {
      trace_.Warning("%s", result == kEventTimeout ? "render event timed out after 0.5 seconds"
                                                   : "unknown wait termination on render side");
      return false;
    }
    if (!Fill()) return stopping();
  }
}

bool RenderStream::Fill() {
  while (true) {
    UINT32 queued = 0;
    if (!ComSucceeded(trace_, client_->GetCurrentPadding(&queued))) return false;
    const UINT32 blocks = (buffer_frames_ - queued) / format_.BlockFrames();
    if (blocks == 0) return true;
    for (UINT32 i = 0; i < blocks; ++i) {
      if (!PlayBlock()) return false;
    }
    MeasureDelay();
  }
}

bool RenderStream::PlayBlock() {
  const UINT32 frames = format_.BlockFrames();
  BYTE* data = nullptr;
  if (!ComSucceeded(trace_, service_->GetBuffer(frames, &data))) return false;
  int64_t start = 0;
  int64_t end = 0;
  QueryPerformanceCounter(&start);
  const int32_t received = buffer_->RequestPlayoutData(frames);
  if (StoppedMeanwhile("output")) {
    service_->ReleaseBuffer(0, 0);
    return false;
  }
  if (received == -1) {
    trace_.Fatal("failed to read data from render client");
    service_->ReleaseBuffer(0, 0);
    return false;
  }
  buffer_->GetPlayoutData(data);
  QueryPerformanceCounter(&end);
  status_->playout_time += end - start;
  if (!ComSucceeded(trace_, service_->ReleaseBuffer(frames, 0))) return false;
  written_ += frames;
  return true;
}

void RenderStream::MeasureDelay() {
  UINT64 position = 0;
  UINT64 frequency = 0;
  if (!clock_ || FAILED(clock_->GetPosition(&position, nullptr)) ||
      FAILED(clock_->GetFrequency(&frequency)) || frequency == 0) {
    return;
  }
  const double written_s = static_cast<double>(written_) / format_.rate;
  const double played_s = static_cast<double>(position) / static_cast<double>(frequency);
  status_->playout_delay_ms = static_cast<int32_t>(std::lround((written_s - played_s) * 1000));
}

}  // namespace OrvanRTC
