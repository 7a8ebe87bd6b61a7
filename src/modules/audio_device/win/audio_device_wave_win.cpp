// The wave device's life and settings.
#include "modules/audio_device/win/audio_device_wave_win.h"

#include "modules/audio_device/win/core_audio_endpoints.h"
#include "modules/audio_device/win/system_volume.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kTimerMs = 2;

}  // namespace

std::shared_ptr<AudioDeviceWindowsWave> AudioDeviceWindowsWave::Create(Tracer trace) {
  return std::shared_ptr<AudioDeviceWindowsWave>(new AudioDeviceWindowsWave(trace));
}

AudioDeviceWindowsWave::AudioDeviceWindowsWave(Tracer trace)
    : WindowsSoundDevice(trace),
      mixers_(trace),
      pacer_(trace),
      recording_delay_(trace),
      has_endpoint_volumes_(SystemHasEndpointVolumes()) {
  trace_.Memory("OrvanRTC::AudioDeviceWindowsWave::AudioDeviceWindowsWave created");
}

AudioDeviceWindowsWave::~AudioDeviceWindowsWave() {
  trace_.Memory("OrvanRTC::AudioDeviceWindowsWave::~AudioDeviceWindowsWave destroyed");
  Terminate();
}

bool AudioDeviceWindowsWave::CheckCall(const char* call, MMRESULT result) const {
  if (result == MMSYSERR_NOERROR) return true;
  trace_.Warning("%s failed (err=%d)", call, static_cast<int>(result));
  return false;
}

void AudioDeviceWindowsWave::CheckHeaderCall(const char* call, uint16_t header,
                                             MMRESULT result) const {
  if (result == MMSYSERR_NOERROR) return;
  trace_.Warning("%s(%d) failed (err=%d)", call, header, static_cast<int>(result));
}

void AudioDeviceWindowsWave::TraceMissingFormats(DWORD formats) const {
  if (!(formats & WAVE_FORMAT_48S16)) {
    trace_.Warning(" 48kHz,stereo,16bit  : *NOT* SUPPORTED");
  }
  if (!(formats & WAVE_FORMAT_48M16)) {
    trace_.Warning(" 48kHz,mono,16bit    : *NOT* SUPPORTED");
  }
}

int32_t AudioDeviceWindowsWave::ActiveAudioLayer(AudioLayer* layer) const {
  *layer = kWindowsWaveAudio;
  return 0;
}

int32_t AudioDeviceWindowsWave::Init() {
  {
    std::lock_guard guard(*lock_);
    if (initialized_) return 0;
    const auto now_ms = static_cast<uint32_t>(TickTime::NowMs());
    last_pace_check_ms_ = now_ms;
    last_wake_up_ms_ = now_ms;
    recording_.last_ms = now_ms;
    playout_.last_ms = now_ms;
    recorded_bytes_ = 0;
    pacer_.ClearWarning();
    status_->playout_error = false;
    recording_warning_ = false;
    status_->recording_error = false;
    mixers_.EnumerateAll();

    if (!thread_) {
      thread_ = ThreadWrapper::Create(ThreadProcess, shared_from_this(), kRealtimePriority,
                                      "rtc_audio_module_thread");
    }
    // Refused while the last run, which did not stop in time, still goes on.
    uint32_t thread_id = 0;
    if (!thread_->Start(thread_id)) {
      trace_.Fatal("failed to start the audio thread");
      return -1;
    }
    volume_threads_ =
        std::make_shared<MicrophoneVolumeThreads>(trace_, shared_from_this(), buffer_);
    const bool timer_runs = timer_->StartTimer(true, kTimerMs);
    if (!timer_runs) {
      trace_.Fatal("failed to start the timer event");
    }
    if (timer_runs && volume_threads_->Start()) {
      initialized_ = true;
      return 0;
    }
  }
  if (StopThreads() != 0) {
    trace_.Warning("unable to stop the activated thread");
  }
  return -1;
}

// The threads need the lock to end, so it must be free. An audio thread that does not end in time
// stays, and the next Init waits for its end.
int32_t AudioDeviceWindowsWave::StopThreads() {
  ThreadWrapper* thread = nullptr;
  std::shared_ptr<MicrophoneVolumeThreads> volume_threads;
  {
    std::lock_guard guard(*lock_);
    thread = thread_.get();
    volume_threads = std::move(volume_threads_);
  }
  bool thread_ended = true;
  if (thread) {
    thread->SetNotAlive();
    timer_->Set();
    thread_ended = thread->Stop();
    if (!thread_ended) {
      trace_.Warning("failed to close down the audio thread");
    }
  }
  timer_->StopTimer();
  const bool volume_threads_ended = !volume_threads || volume_threads->Stop();
  std::lock_guard guard(*lock_);
  if (thread_ended) thread_.reset();
  return thread_ended && volume_threads_ended ? 0 : -1;
}

int32_t AudioDeviceWindowsWave::Terminate() {
  StopRecording();
  StopPlayout();
  if (!initialized_) return 0;
  mixers_.Close();
  const int32_t result = StopThreads();
  std::lock_guard guard(*lock_);
  initialized_ = false;
  playout_.specified = false;
  recording_.specified = false;
  return result;
}

void AudioDeviceWindowsWave::AttachAudioBuffer(const std::shared_ptr<AudioDeviceBuffer>& buffer) {
  std::lock_guard guard(*lock_);
  buffer_ = buffer;
  if (!buffer_) return;
  buffer_->SetRecordingSampleRate(kWaveRate);
  buffer_->SetPlayoutSampleRate(kWaveRate);
  buffer_->SetRecordingChannels(1);
  buffer_->SetPlayoutChannels(2);
}

int32_t AudioDeviceWindowsWave::SetStereoPlayout(bool enable) {
  playout_.channels = enable ? 2 : 1;
  return 0;
}

int32_t AudioDeviceWindowsWave::StereoPlayout(bool* enabled) const {
  *enabled = playout_.channels == 2;
  return 0;
}

int32_t AudioDeviceWindowsWave::SetStereoRecording(bool enable) {
  recording_.channels = enable ? 2 : 1;
  return 0;
}

int32_t AudioDeviceWindowsWave::StereoRecording(bool* enabled) const {
  *enabled = recording_.channels == 2;
  return 0;
}

uint16_t AudioDeviceWindowsWave::AdaptedBufferMs() const {
  std::lock_guard guard(*lock_);
  return pacer_.threshold_ms();
}

}  // namespace OrvanRTC
