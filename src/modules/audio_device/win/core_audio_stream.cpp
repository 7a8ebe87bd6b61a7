#include "modules/audio_device/win/core_audio_stream.h"

#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kStartTimeoutMs = 3000;  // some headsets have to wake up
constexpr uint32_t kEventTimeoutMs = 500;
constexpr uint32_t kSecondLookMs = 50;
constexpr int kRates[] = {48000, 44100, 16000, 96000, 32000, 8000};

void TraceNoFormat(Tracer trace, const WAVEFORMATEX* closest) {
  trace.Error("IAudioClient::Initialize() failed:");
  if (closest) {
    trace.Error("closest mix format: #channels=%d, samples/sec=%d, bits/sample=%d",
                closest->nChannels, static_cast<int>(closest->nSamplesPerSec),
                closest->wBitsPerSample);
  } else {
    trace.Error("no format suggested");
  }
}

}  // namespace

ComPointer<IAudioClient> OpenCoreAudioClient(Tracer trace, IMMDevice& endpoint, DWORD flags,
                                             REFERENCE_TIME buffer_at_44100_hz,
                                             const std::array<int, 2>& channel_priority,
                                             CoreAudioFormat* format) {
  ComPointer<IAudioClient> client;
  if (!ComSucceeded(
          trace, endpoint.Activate(IAudioClient::kId, CLSCTX_ALL, nullptr, client.ReceiveVoid()))) {
    return {};
  }
  std::unique_ptr<WAVEFORMATEX, decltype(&CoTaskMemFree)> closest(nullptr, CoTaskMemFree);
  for (const int rate : kRates) {
    for (const int channels : channel_priority) {
      const WAVEFORMATEX candidate = Pcm16Format(rate, channels);
      WAVEFORMATEX* suggested = nullptr;
      const HRESULT supported =
          client->IsFormatSupported(AUDCLNT_SHAREMODE_SHARED, &candidate, &suggested);
      if (suggested) closest.reset(suggested);
      if (supported != S_OK) continue;
      const REFERENCE_TIME duration = rate == 44100 ? buffer_at_44100_hz : 0;
      const HRESULT result =
          client->Initialize(AUDCLNT_SHAREMODE_SHARED, flags, duration, 0, &candidate, nullptr);
      if (FAILED(result)) {
        TraceNoFormat(trace, closest.get());
        ComSucceeded(trace, result);
        return {};
      }
      *format = {static_cast<uint32_t>(rate), static_cast<uint32_t>(channels)};
      return client;
    }
  }
  TraceNoFormat(trace, closest.get());
  return {};
}

bool CoreAudioStream::RunOnce(void* stream) {
  auto* self = static_cast<CoreAudioStream*>(stream);
  self->Run();
  self->state_ = kEnded;
  self->started_->Set();  // whoever still waits for the start need not wait any longer
  return false;
}

void CoreAudioStream::ReportStarted() {
  state_ = kRunning;
  started_->Set();
}

EventResult CoreAudioStream::WaitForDevice() {
  EventResult result = wake_up_->Wait(kEventTimeoutMs);
  // If it was the whole process that stood still, the device's event follows at once. Somebody who
  // steps through the program stops it again before that, so only a look in good time counts.
  int64_t waited_ms = INT64_MAX;
  while (result == kEventTimeout && waited_ms > 2 * kSecondLookMs) {
    const int64_t start_ms = TickTime::NowMs();
    result = wake_up_->Wait(kSecondLookMs);
    waited_ms = TickTime::NowMs() - start_ms;
  }
  return result;
}

bool CoreAudioStream::StoppedMeanwhile(const char* side) const {
  if (given_up_) {
    trace_.Fatal("%s state has been modified during unlocked period", side);
  }
  return stopping_;
}

bool CoreAudioStream::Start() {
  {
    std::lock_guard guard(*thread_lock_);
    if (thread_ || stopping_) return false;
    thread_ = ThreadWrapper::Create(RunOnce, shared_from_this(), kRealtimePriority, ThreadName());
    uint32_t thread_id = 0;
    if (!thread_->Start(thread_id)) {
      trace_.Error("failed to create the %s thread", Purpose());
      return false;
    }
  }
  return started_->Wait(kStartTimeoutMs) == kEventSignaled && state_ == kRunning;
}

bool CoreAudioStream::Stop() {
  {
    std::lock_guard guard(*thread_lock_);
    stopping_ = true;
  }
  wake_up_->Set();
  started_->Set();
  return opening() || Join();
}

bool CoreAudioStream::Join(int64_t timeout_ms) {
  ThreadWrapper* thread = nullptr;
  {
    std::lock_guard guard(*thread_lock_);
    thread = thread_.get();
  }
  if (!thread || thread->Stop(timeout_ms)) return true;
  given_up_ = true;
  trace_.Error("failed to close down %s", ThreadName());
  return false;
}

}  // namespace OrvanRTC
