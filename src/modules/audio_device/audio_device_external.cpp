#include "modules/audio_device/audio_device_external.h"

#include <algorithm>
#include <cstring>

#include "engine_profile/engine_profile.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kTickMs = 10;
constexpr int64_t kMaxBlocksPerTick = 5;  // of time that the system did not give to the thread
constexpr uint32_t kStartTimeoutMs = 10000;
constexpr uint32_t kDefaultSampleRate = 48000;
constexpr uint32_t kMaxSampleRate = kMaxDeviceBlockBytes / 2 * 100;  // 10 ms mono fill a block

uint32_t ConfiguredSampleRate() {
  const int32_t rate = ProfileAudioSampleRate();
  if (rate < 1 || static_cast<uint32_t>(rate) > kMaxSampleRate) return kDefaultSampleRate;
  return static_cast<uint32_t>(rate);
}

void CopyName(const char* text, char* name, char* guid) {
  std::strncpy(name, text, kDeviceTextSize);
  if (guid) std::memset(guid, 0, kDeviceTextSize);
}

}  // namespace

std::shared_ptr<AudioDeviceExternal> AudioDeviceExternal::Create(Tracer trace) {
  return std::shared_ptr<AudioDeviceExternal>(new AudioDeviceExternal(trace));
}

AudioDeviceExternal::AudioDeviceExternal(Tracer trace) : trace_(trace) {
  trace_.Memory("OrvanRTC::AudioDeviceExternal::AudioDeviceExternal created");
}

AudioDeviceExternal::~AudioDeviceExternal() {
  trace_.Memory("OrvanRTC::AudioDeviceExternal::~AudioDeviceExternal destroyed");
}

int32_t AudioDeviceExternal::ActiveAudioLayer(AudioLayer* layer) const {
  *layer = kDummyAudio;
  return 0;
}

int32_t AudioDeviceExternal::PlayoutDeviceName(uint16_t, char* name, char* guid) {
  CopyName("External Audio Output Device", name, guid);
  return 0;
}

int32_t AudioDeviceExternal::RecordingDeviceName(uint16_t, char* name, char* guid) {
  CopyName("External Audio Input Device", name, guid);
  return 0;
}

int32_t AudioDeviceExternal::PlayoutDeviceId(char* id) {
  std::memset(id, 0, kDeviceTextSize);
  return 0;
}

int32_t AudioDeviceExternal::RecordingDeviceId(char* id) { return PlayoutDeviceId(id); }

void AudioDeviceExternal::AttachAudioBuffer(const std::shared_ptr<AudioDeviceBuffer>& buffer) {
  std::lock_guard guard(*lock_);
  buffer_ = buffer;
}

int32_t AudioDeviceExternal::Init() {
  std::lock_guard guard(*lock_);
  if (initialized_) return 0;
  if (!thread_) {
    thread_ = ThreadWrapper::Create(Tick, shared_from_this(), kRealtimePriority,
                                    "external_audio_module_thread");
  }
  // Refused while the last run, which did not stop in time, still goes on.
  uint32_t thread_id = 0;
  if (!thread_->Start(thread_id)) {
    trace_.Fatal("failed to start the audio thread");
    return -1;
  }
  if (StartTimer() != 0) {
    trace_.Fatal("failed to start the timer event");
    if (!thread_->Stop()) {
      trace_.Warning("unable to stop the activated thread");
    }
    return -1;
  }
  const uint32_t rate = ConfiguredSampleRate();
  buffer_->SetRecordingSampleRate(rate);
  buffer_->SetPlayoutSampleRate(rate);
  buffer_->SetRecordingChannels(1);
  buffer_->SetPlayoutChannels(1);
  initialized_ = true;
  return 0;
}

int32_t AudioDeviceExternal::StartTimer() {
  last_block_ms_ = TickTime::NowMs();
  return timer_->StartTimer(true, kTickMs) ? 0 : -1;
}

int32_t AudioDeviceExternal::Terminate() {
  StopPlayout();
  StopRecording();
  {
    std::lock_guard guard(*lock_);
    if (!initialized_) return 0;
    initialized_ = false;
  }
  thread_->SetNotAlive();
  timer_->Set();
  const bool ended = thread_->Stop();
  timer_->StopTimer();
  if (ended) return 0;
  trace_.Warning("failed to close down the audio thread");
  return -1;
}

int32_t AudioDeviceExternal::Select(Direction& direction, uint16_t index) {
  if (direction.initialized) return -1;
  direction.index = index;
  return 0;
}

int32_t AudioDeviceExternal::InitDirection(Direction& direction) {
  std::lock_guard guard(*lock_);
  if (direction.running) return -1;
  direction.initialized = true;
  return 0;
}

int32_t AudioDeviceExternal::StartPlayout() {
  return StartDirection(playout_, "failed to activate playout", "failed to activate playing");
}

int32_t AudioDeviceExternal::StartRecording() {
  return StartDirection(recording_, "failed to activate recording", "failed to activate recording");
}

int32_t AudioDeviceExternal::StartDirection(Direction& direction, const char* timeout_text,
                                            const char* failure_text) {
  if (!direction.initialized) return -1;
  if (direction.running) return 0;
  direction.started->Reset();  // a tick may have answered an earlier request too late
  direction.start_requested = true;
  if (direction.started->Wait(kStartTimeoutMs) == kEventTimeout) {
    direction.start_requested = false;
    StopDirection(direction);
    trace_.Error("%s", timeout_text);
    return -1;
  }
  if (!direction.running) {
    trace_.Error("%s", failure_text);
    return -1;
  }
  return 0;
}

int32_t AudioDeviceExternal::StopDirection(Direction& direction) {
  std::lock_guard guard(*lock_);
  if (direction.initialized) {
    direction.initialized = false;
    direction.running = false;
  }
  return 0;
}

void AudioDeviceExternal::Direction::ConfirmStart() {
  if (!start_requested.exchange(false)) return;
  running = true;
  started->Set();
}

bool AudioDeviceExternal::Tick(void* device) {
  static_cast<AudioDeviceExternal*>(device)->Tick();
  return true;
}

void AudioDeviceExternal::Tick() {
  const EventResult result = timer_->Wait(1000);
  if (result == kEventTimeout) return;
  if (result == kEventError) {
    trace_.Warning("EventWrapper::Wait() failed => restarting timer");
    timer_->StopTimer();
    StartTimer();
    return;
  }
  playout_.ConfirmStart();
  recording_.ConfirmStart();
  // Ticks are lost while the thread is held up; the clock tells how many blocks are due.
  const int64_t periods = (TickTime::NowMs() - last_block_ms_) / kTickMs;
  last_block_ms_ += periods * kTickMs;
  for (int64_t i = std::min(periods, kMaxBlocksPerTick); i > 0; --i) MoveBlocks();
}

void AudioDeviceExternal::MoveBlocks() {
  if (playout_.running) {
    buffer_->RequestPlayoutData(buffer_->PlayoutSampleRate() / 100);
    buffer_->GetPlayoutData(playout_block_);
  }
  if (recording_.running) {
    buffer_->SetRecordedBuffer(recording_block_, buffer_->RecordingSampleRate() / 100);
    buffer_->DeliverRecordedData();
  }
}

}  // namespace OrvanRTC
