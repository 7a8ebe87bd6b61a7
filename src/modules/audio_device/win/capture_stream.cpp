#include "modules/audio_device/win/capture_stream.h"

#include <algorithm>
#include <utility>

#include "modules/audio_device/win/sound_thread.h"

namespace OrvanRTC {

PacketStream::PacketStream(int32_t id, std::shared_ptr<AudioDeviceBuffer> buffer)
    : CoreAudioStream(id), buffer_(std::move(buffer)) {}

bool PacketStream::Open(IMMDevice& endpoint, DWORD flags,
                        const std::array<int, 2>& channel_priority) {
  client_ = OpenCoreAudioClient(id_, endpoint, flags, 0, channel_priority, &format_);
  if (!client_) return false;
  if ((flags & AUDCLNT_STREAMFLAGS_EVENTCALLBACK) &&
      !ComSucceeded(id_, client_->SetEventHandle(wake_up_.get()))) {
    return false;
  }
  return ComSucceeded(id_, client_->GetService(IAudioCaptureClient::kId, service_.ReceiveVoid()));
}

void PacketStream::Run() {
  const ComApartment apartment;
  if (!apartment.joined()) {
    Trace::Add(kTraceError, kModuleAudioDevice, id_, "failed to initialize COM in %s thread",
               Side());
    return;
  }
  const ProAudioTask task(id_, Side(), ShortSide());
  if (Prepare()) Loop();
  wake_up_->StopTimer();
  ComSucceeded(id_, client_->Stop());
  if (stopping()) return;
  ComSucceeded(id_, client_->Reset());
  ReportEnd();
}

bool PacketStream::Prepare() {
  UINT32 buffer_frames = 0;
  REFERENCE_TIME latency = 0;
  if (!ComSucceeded(id_, client_->GetBufferSize(&buffer_frames)) ||
      !ComSucceeded(id_, client_->GetStreamLatency(&latency))) {
    return false;
  }
  cutter_.emplace(2 * buffer_frames, format_.BlockFrames(), format_.FrameBytes());
  if (!Arm() || !ComSucceeded(id_, client_->Start())) return false;
  ReportStarted();
  return true;
}

// Ends after a stop and after a failure.
bool PacketStream::Loop() {
  while (true) {
    const EventResult result = WaitForDevice();
    if (stopping()) return true;
    if (result == kEventTimeout) {
      Trace::Add(kTraceWarning, kModuleAudioDevice, id_, "%s event timed out after 0.5 seconds",
                 Side());
      return false;
    }
    if (result != kEventSignaled) {
      Trace::Add(kTraceWarning, kModuleAudioDevice, id_, "unknown wait termination on %s side",
                 Side());
      return false;
    }
    if (!Drain()) return false;
  }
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
    Trace::Add(kTraceError, kModuleAudioDevice, id_,
               "IAudioCaptureClient::GetBuffer returned AUDCLNT_E_BUFFER_ERROR, hr = 0x%08X",
               static_cast<unsigned>(result));
    return false;
  }
  const bool silent = flags & AUDCLNT_BUFFERFLAGS_SILENT;
  if (silent) {
    Trace::Add(kTraceWarning, kModuleAudioDevice, id_, "AUDCLNT_BUFFERFLAGS_SILENT");
  }
  const bool taken = cutter_->Append(silent ? nullptr : data, frames);
  if (!taken) {
    Trace::Add(kTraceError, kModuleAudioDevice, id_, "%s packet of %u frames is too long", Side(),
               frames);
  }
  if (!ComSucceeded(id_, service_->ReleaseBuffer(frames)) || !taken) return false;
  Measure(counter, *cutter_);
  return true;
}

CaptureStream::CaptureStream(int32_t id, std::shared_ptr<AudioDeviceBuffer> buffer,
                             std::shared_ptr<SoundStatus> status,
                             std::shared_ptr<MicrophoneVolumeThreads> volume)
    : PacketStream(id, std::move(buffer)), status_(std::move(status)), volume_(std::move(volume)) {}

std::shared_ptr<CaptureStream> CaptureStream::Open(
    int32_t id, IMMDevice& endpoint, const std::array<int, 2>& channel_priority,
    std::shared_ptr<AudioDeviceBuffer> buffer, std::shared_ptr<SoundStatus> status,
    std::shared_ptr<MicrophoneVolumeThreads> volume) {
  std::shared_ptr<CaptureStream> stream(
      new CaptureStream(id, std::move(buffer), std::move(status), std::move(volume)));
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
  Trace::Add(kTraceError, kModulePlatform, id_,
             "kRecordingError message posted: capturing thread has ended pre-maturely");
}

std::shared_ptr<LoopbackStream> LoopbackStream::Open(int32_t id, IMMDevice& endpoint,
                                                     const std::array<int, 2>& channel_priority,
                                                     std::shared_ptr<AudioDeviceBuffer> buffer) {
  std::shared_ptr<LoopbackStream> stream(new LoopbackStream(id, std::move(buffer)));
  return stream->PacketStream::Open(endpoint, AUDCLNT_STREAMFLAGS_LOOPBACK, channel_priority)
             ? stream
             : nullptr;
}

// Such a client signals nothing: it is looked at twice in each of its periods.
bool LoopbackStream::Arm() {
  REFERENCE_TIME period = 0;
  return ComSucceeded(id_, client_->GetDevicePeriod(&period, nullptr)) &&
         wake_up_->StartTimer(true, static_cast<uint32_t>(period / 20000));
}

void LoopbackStream::Deliver(const uint8_t* block) {
  buffer_->SetLoopbackBuffer(block, format_.BlockFrames());
  buffer_->DeliverLoopbackData();
}

void LoopbackStream::ReportEnd() {
  Trace::Add(kTraceError, kModulePlatform, id_,
             "kRecordingError message posted: loopback thread has ended pre-maturely");
}

}  // namespace OrvanRTC
