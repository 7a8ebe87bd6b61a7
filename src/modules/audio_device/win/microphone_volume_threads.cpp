#include "modules/audio_device/win/microphone_volume_threads.h"

#include <utility>

#include "modules/audio_device/win/sound_thread.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kReadIntervalMs = 1000;

}  // namespace

MicrophoneVolumeThreads::MicrophoneVolumeThreads(Tracer trace,
                                                 std::shared_ptr<AudioDeviceGeneric> device,
                                                 std::shared_ptr<AudioDeviceBuffer> buffer)
    : trace_(trace), device_(std::move(device)), buffer_(std::move(buffer)) {}

bool MicrophoneVolumeThreads::Start() {
  const auto start = [this](ThreadRunFunction run, const char* name,
                            std::unique_ptr<ThreadWrapper>* thread) {
    *thread = ThreadWrapper::Create(run, shared_from_this(), kNormalPriority, name);
    uint32_t thread_id = 0;
    if ((*thread)->Start(thread_id)) return true;
    thread->reset();
    trace_.Error("  failed to create the %s thread", name);
    return false;
  };
  return start(ReadLevel, "volume getter", &getter_) && start(SetLevel, "volume setter", &setter_);
}

bool MicrophoneVolumeThreads::Stop() {
  stopping_ = true;
  getter_wake_up_->Set();
  setter_wake_up_->Set();
  const auto ended = [this](ThreadWrapper* thread, const char* name) {
    if (!thread || thread->Stop()) return true;
    trace_.Error("  failed to close down %s thread", name);
    return false;
  };
  const bool getter_ended = ended(getter_.get(), "volume getter");
  return ended(setter_.get(), "volume setter") && getter_ended;
}

void MicrophoneVolumeThreads::TakeNewLevel() {
  if (!buffer_ || !device_->AGC()) return;
  const uint32_t level = buffer_->NewMicLevel();
  if (level == 0) return;
  new_level_ = level;
  setter_wake_up_->Set();
}

void MicrophoneVolumeThreads::PassLevelOn() {
  const ComApartment apartment;
  uint32_t level = 0;
  if (buffer_ && device_->AGC() && device_->MicrophoneVolume(&level) == 0) {
    buffer_->SetCurrentMicLevel(level);
  }
}

bool MicrophoneVolumeThreads::ReadLevel(void* threads) {
  return static_cast<MicrophoneVolumeThreads*>(threads)->ReadLevel();
}

bool MicrophoneVolumeThreads::SetLevel(void* threads) {
  return static_cast<MicrophoneVolumeThreads*>(threads)->SetLevel();
}

bool MicrophoneVolumeThreads::ReadLevel() {
  const EventResult result = getter_wake_up_->Wait(kReadIntervalMs);
  if (stopping_) return false;
  if (result == kEventError) {
    trace_.Warning("  unknown wait termination on get volume thread");
    return false;
  }
  PassLevelOn();
  return true;
}

bool MicrophoneVolumeThreads::SetLevel() {
  const EventResult result = setter_wake_up_->Wait(kWaitForever);
  if (stopping_) return false;
  if (result != kEventSignaled) {
    trace_.Warning("  unknown wait termination on set volume thread");
    return false;
  }
  const ComApartment apartment;
  if (device_->SetMicrophoneVolume(new_level_) == -1) {
    trace_.Warning("  the required modification of the microphone volume failed");
  }
  return true;
}

}  // namespace OrvanRTC
