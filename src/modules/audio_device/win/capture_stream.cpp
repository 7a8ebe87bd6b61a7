#include "modules/audio_device/win/capture_stream.h"

#include <algorithm>
#include <array>
#include <memory>
#include <utility>

#include "modules/audio_device/win/sound_thread.h"

namespace OrvanRTC {

PacketStream::PacketStream(Tracer trace, std::shared_ptr<AudioDeviceBuffer> buffer)
    : CoreAudioStream(trace), buffer_(std::move(buffer)) {}

bool PacketStream::Open(IMMDevice& endpoint, DWORD flags,
                        const std::array<int, 2>& channel_priority) {
  client_ = OpenCoreAudioClient(trace_, endpoint, flags, 0, channel_priority, &format_);
  if (!client_) return false;
  if ((flags & AUDCLNT_STREAMFLAGS_EVENTCALLBACK) &&
      !ComSucceeded(trace_, client_->SetEventHandle(wake_up_.get()))) {
    return false;
  }
  return ComSucceeded(trace_,
                      client_->GetService(IAudioCaptureClient::kId, service_.ReceiveVoid()));
}

void PacketStream::Run() {
  const ComApartment apartment;
  if (!apartment.joined()) {
    trace_.Error("failed to initialize COM in %s thread", Side());
    return;
  }
  const ProAudioTask task(trace_, Side(), ShortSide());
  if (Prepare()) Loop();
  wake_up_->StopTimer();
  ComSucceeded(trace_, client_->Stop());
  if (stopping()) return;
  ComSucceeded(trace_, client_->Reset());
  ReportEnd();
}

bool PacketStream::Prepare() {
  UINT32 buffer_frames = 0;
  REFERENCE_TIME latency = 0;
  if (!ComSucceeded(trace_, client_->GetBufferSize(&buffer_frames)) ||
      !ComSucceeded(trace_, client_->GetStreamLatency(&latency))) {
    return false;
  }
  cutter_.emplace(2 * buffer_frames, format_.BlockFrames(), format_.FrameBytes());
  if (!Arm() || !ComSucceeded(trace_, client_->Start())) return false;
  ReportStarted();
  return true;
}

// Ends after a stop and after a failure.
void PacketStream::Loop() {
  do {
    const EventResult result = WaitForDevice();
    if (stopping()) return;
    if (result == kEventTimeout) {
      trace_.Warning("%s event timed out after 0.5 seconds", Side());
      return;
    }
    if (result != kEventSignaled) {
      trace_.Warning("unknown wait termination on %s side", Side());
      return;
    }
  } while (Drain());
}

bool PacketStream::Drain() {
  while (true) {
    bool empty = false;
    if (!TakePacket(&empty)) return false;
    if (empty) return true;
    while (cutter_->HasBlock()) {
      if (buffer_) Deliver(cutter_->block());
      if (StoppedMeanwhile("input")) return false;
      cutter_->DropBlock();
    }
    AfterPacket();
  }
}

bool PacketStream::TakePacket(bool* empty) {
  BYTE* data = nullptr;
  UINT32 frames = 0;
  DWORD flags = 0;
  UINT64 counter = 0;
  const HRESULT result = service_->GetBuffer(&data, &frames, &flags, nullptr, &counter);
  *empty = result == AUDCLNT_S_BUFFER_EMPTY;
  if (*empty) return true;
  if (FAILED(result)) {
    trace_.Error("IAudioCaptureClient::GetBuffer returned AUDCLNT_E_BUFFER_ERROR, hr = 0x%08X",
                 static_cast<unsigned>(result));
    return false;
  }
  const bool silent = flags & AUDCLNT_BUFFERFLAGS_SILENT;
  if (silent) {
    trace_.Warning("AUDCLNT_BUFFERFLAGS_SILENT");
  }
  const bool taken = cutter_->Append(silent ? nullptr : data, frames);
  if (!taken) {
    trace_.Error("%s packet of %u frames is too long", Side(), frames);
  }
  if (!ComSucceeded(trace_, service_->ReleaseBuffer(frames)) || !taken) return false;
  Measure(counter, *cutter_);
  return true;
}

CaptureStream::CaptureStream(Tracer trace, std::shared_ptr<AudioDeviceBuffer> buffer,
                             std::shared_ptr<SoundStatus> status,
                             std::shared_ptr<MicrophoneVolumeThreads> volume)
    : PacketStream(trace, std::move(buffer)),
      status_(std::move(status)),
      volume_(std::move(volume)) {}

std::shared_ptr<CaptureStream> CaptureStream::Open(
    Tracer trace, IMMDevice& endpoint, const std::array<int, 2>& channel_priority,
    std::shared_ptr<AudioDeviceBuffer> buffer, std::shared_ptr<SoundStatus> status,
    std::shared_ptr<MicrophoneVolumeThreads> volume) {
  std::shared_ptr<CaptureStream> stream(
      new CaptureStream(trace, std::move(buffer), std::move(status), std::move(volume)));
  const DWORD flags = AUDCLNT_STREAMFLAGS_EVENTCALLBACK | AUDCLNT_STREAMFLAGS_NOPERSIST;
  return stream->PacketStream::Open(endpoint, flags, channel_priority) ? stream : nullptr;
}

// The age of the oldest sample that waits.
void CaptureStream::Measure(UINT64 counter, const BlockCutter& cutter) {
  int64_t now = 0;
  QueryPerformanceCounter(&now);
  const auto packet_age_ms = static_cast<int32_t>((now - static_cast<int64_t>(counter)) / 10000);
  delay_ms_ =
      packet_age_ms + static_cast<int32_t>(10 * cutter.frames() / format_.BlockFrames()) - 10;
}

void CaptureStream::Deliver(const uint8_t* block) {
  const int32_t delay_ms = std::max(delay_ms_, 0);
  delay_ms_ -= 10;
  status_->recording_delay_ms = delay_ms;
  buffer_->SetRecordedBuffer(block, format_.BlockFrames());
  buffer_->SetVQEData(status_->playout_delay_ms, delay_ms, 0);
  buffer_->SetTypingStatus(false);
  int64_t start = 0;
  int64_t end = 0;
  QueryPerformanceCounter(&start);
  buffer_->DeliverRecordedData();
  QueryPerformanceCounter(&end);
  status_->AddRecordingTime(end - start);
}

void CaptureStream::ReportEnd() {
  status_->recording_error = true;
  trace_.Error("kRecordingError message posted: capturing thread has ended pre-maturely");
}

std::shared_ptr<LoopbackStream> LoopbackStream::Open(Tracer trace, IMMDevice& endpoint,
                                                     const std::array<int, 2>& channel_priority,
                                                     std::shared_ptr<AudioDeviceBuffer> buffer) {
  std::shared_ptr<LoopbackStream> stream(new LoopbackStream(trace, std::move(buffer)));
  return stream->PacketStream::Open(endpoint, AUDCLNT_STREAMFLAGS_LOOPBACK, channel_priority)
             ? stream
             : nullptr;
}

// Such a client signals nothing: it is looked at twice in each of its periods.
bool LoopbackStream::Arm() {
  REFERENCE_TIME period = 0;
  return ComSucceeded(trace_, client_->GetDevicePeriod(&period, nullptr)) &&
         wake_up_->StartTimer(true, static_cast<uint32_t>(period / 20000));
}

void LoopbackStream::Deliver(const uint8_t* block) {
  buffer_->SetLoopbackBuffer(block, format_.BlockFrames());
  buffer_->DeliverLoopbackData();
}

void LoopbackStream::ReportEnd() {
  trace_.Error("kRecordingError message posted: loopback thread has ended pre-maturely");
}

}  // namespace OrvanRTC
