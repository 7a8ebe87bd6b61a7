// The thread of the wave device: it confirms starts, and looks after both directions.
#include "modules/audio_device/win/audio_device_wave_win.h"
#include "system_wrappers/tick_time.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kTimerMs = 2;
constexpr uint32_t kStartTimeoutMs = 10000;
constexpr uint32_t kLatePlayoutMs = 12;
constexpr uint32_t kRecordingIntervalMs = 4;
constexpr uint32_t kTimerFaultMs = 8;
constexpr uint32_t kStoodStillMs = 500;

}  // namespace

int32_t AudioDeviceWindowsWave::StartPlayout() {
  return Start(playout_, "failed to activate playout", "failed to activate playing");
}

int32_t AudioDeviceWindowsWave::StartRecording() {
  std::shared_ptr<MicrophoneVolumeThreads> volume_threads;
  {
    std::lock_guard guard(*lock_);
    volume_threads = volume_threads_;
  }
  if (volume_threads && !recording_.running) volume_threads->PassLevelOn();
  return Start(recording_, "failed to activate recording", "failed to activate recording");
}

template <typename Handle>
int32_t AudioDeviceWindowsWave::Start(Direction<Handle>& direction, const char* timeout_text,
                                      const char* failure_text) {
  std::lock_guard start_guard(direction.start_lock);
  {
    std::lock_guard guard(*lock_);
    if (!direction.initialized || !thread_) return -1;
    if (direction.running) return 0;
    direction.started->Reset();
    direction.start_requested = true;
  }
  const bool timed_out = direction.started->Wait(kStartTimeoutMs) == kEventTimeout;
  if (timed_out) {
    // Once a driver that is late lets go of the lock: it may have started then, or somebody else
    // may have stopped it, and opened the next device.
    std::lock_guard guard(*lock_);
    if (direction.start_requested) {
      if constexpr (std::is_same_v<Handle, HWAVEOUT>) {
        StopPlayout();
      } else {
        StopRecording();
      }
    }
  }
  if (direction.running) return 0;
  trace_.Error("%s", timed_out ? timeout_text : failure_text);
  return -1;
}

bool AudioDeviceWindowsWave::ThreadProcess(void* device) {
  static_cast<AudioDeviceWindowsWave*>(device)->ThreadProcess();
  return true;
}

template <typename Handle>
void AudioDeviceWindowsWave::ConfirmStart(Direction<Handle>& direction,
                                          bool (AudioDeviceWindowsWave::*prepare)(),
                                          uint32_t now_ms) {
  if (!direction.start_requested) return;
  std::lock_guard guard(*lock_);
  if (!direction.start_requested || !(this->*prepare)()) return;
  last_wake_up_ms_ = now_ms;
  direction.last_ms = now_ms;
  direction.start_requested = false;
  direction.running = true;
  direction.started->Set();
}

void AudioDeviceWindowsWave::ThreadProcess() {
  const EventResult result = timer_->Wait(1000);
  if (result == kEventError) {
    trace_.Warning("EventWrapper::Wait() failed => restarting timer");
    timer_->StopTimer();
    timer_->StartTimer(true, kTimerMs);
  }
  if (result != kEventSignaled) return;

  const auto now_ms = static_cast<uint32_t>(TickTime::NowMs());
  ConfirmStart(playout_, &AudioDeviceWindowsWave::PrepareStartPlayout, now_ms);
  ConfirmStart(recording_, &AudioDeviceWindowsWave::PrepareStartRecording, now_ms);
  const uint32_t playout_ms = playout_.running ? now_ms - playout_.last_ms : 0;
  const uint32_t recording_ms = recording_.running ? now_ms - recording_.last_ms : 0;
  if (playout_.running || recording_.running) RestartTimerIfNeeded(now_ms);

  const auto play = [this, now_ms] {
    LockGuard guard(*lock_);
    if (!playout_.running) return;
    if (!PlayProc(guard)) {
      trace_.Error("PlayProc() failed");
    }
    playout_.last_ms = now_ms;
  };
  if (playout_.running && playout_ms >= pacer_.check_interval_ms()) play();
  if (playout_.running && playout_ms > kLatePlayoutMs) play();
  if (recording_.running && recording_ms > kRecordingIntervalMs) RecordBlocks(now_ms);
  if (!recording_.running) {
    last_pace_check_ms_ = now_ms;
    status_->cpu_load = 0;
  }
}

void AudioDeviceWindowsWave::RestartTimerIfNeeded(uint32_t now_ms) {
  const uint32_t gap_ms = now_ms - last_wake_up_ms_;
  last_wake_up_ms_ = now_ms;
  // The thread stood still, perhaps with the whole process: no fault of the card.
  if (gap_ms > kStoodStillMs) last_pace_check_ms_ += gap_ms;
  if (gap_ms < kTimerFaultMs) {
    timer_faults_ = 0;
    timer_restarts_ = 0;
    return;
  }
  if (++timer_faults_ <= 5 || timer_restarts_ >= 2) return;
  trace_.Warning(" timer issue detected => timer is restarted");
  timer_->StopTimer();
  timer_->StartTimer(true, kTimerMs);
  ++timer_restarts_;
  timer_faults_ = -20;
}

}  // namespace OrvanRTC
