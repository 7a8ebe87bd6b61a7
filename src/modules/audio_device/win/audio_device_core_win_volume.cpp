// The Core Audio device's volumes and mutes: those of the selected endpoints.
#include "modules/audio_device/win/audio_device_core_win.h"
#include "modules/audio_device/win/system_volume.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

// The volume of the endpoint's default group of streams.
ComPointer<ISimpleAudioVolume> SimpleVolume(Tracer trace, IMMDevice& endpoint) {
  ComPointer<IAudioSessionManager> manager;
  ComPointer<ISimpleAudioVolume> volume;
  if (!ComSucceeded(trace, endpoint.Activate(IAudioSessionManager::kId, CLSCTX_ALL, nullptr,
                                             manager.ReceiveVoid()))) {
    trace.Error("  failed to initialize the render manager");
  } else if (!ComSucceeded(trace, manager->GetSimpleAudioVolume(nullptr, 0, volume.Receive()))) {
    trace.Error("  failed to initialize the render simple volume");
  }
  return volume;
}

int32_t Answer(bool known, uint32_t value, uint32_t* out) {
  if (!known) return -1;
  *out = value;
  return 0;
}

}  // namespace

int32_t AudioDeviceWindowsCore::InitSpeaker() {
  std::lock_guard guard(*lock_);
  if (playout_.running || !playout_.IsSelected() || !Reacquire(playout_)) return -1;
  if (!SimpleVolume(trace_, *playout_.endpoint.get())) return -1;
  speaker_initialized_ = true;
  return 0;
}

int32_t AudioDeviceWindowsCore::InitMicrophone() {
  std::lock_guard guard(*lock_);
  if (recording_.running || !recording_.IsSelected() || !Reacquire(recording_)) return -1;
  if (!EndpointVolume(recording_)) {
    trace_.Error("  failed to initialize the capture volume");
    return -1;
  }
  microphone_initialized_ = true;
  return 0;
}

int32_t AudioDeviceWindowsCore::SpeakerIsAvailable(bool* available) {
  std::lock_guard guard(*lock_);
  *available = static_cast<bool>(playout_.endpoint);
  return *available ? 0 : -1;
}

int32_t AudioDeviceWindowsCore::MicrophoneIsAvailable(bool* available) {
  std::lock_guard guard(*lock_);
  *available = static_cast<bool>(recording_.endpoint);
  return *available ? 0 : -1;
}

int32_t AudioDeviceWindowsCore::SpeakerVolumeIsAvailable(bool* available) {
  std::lock_guard guard(*lock_);
  *available = false;
  if (!playout_.endpoint) return -1;
  const ComPointer<ISimpleAudioVolume> volume = SimpleVolume(trace_, *playout_.endpoint.get());
  float level = 0;
  *available = volume && ComSucceeded(trace_, volume->GetMasterVolume(&level));
  return 0;
}

int32_t AudioDeviceWindowsCore::MicrophoneVolumeIsAvailable(bool* available) {
  std::lock_guard guard(*lock_);
  *available = false;
  if (!recording_.endpoint) return -1;
  const ComPointer<IAudioEndpointVolume> volume = EndpointVolume(recording_);
  float level = 0;
  *available = volume && ComSucceeded(trace_, volume->GetMasterVolumeLevelScalar(&level));
  return 0;
}

std::string AudioDeviceWindowsCore::EndpointId(const Direction& direction) const {
  std::lock_guard guard(*lock_);
  return direction.id;
}

int32_t AudioDeviceWindowsCore::SetSpeakerVolume(uint32_t volume) {
  return SetSystemVolume(trace_, eRender, EndpointId(playout_), volume);
}
int32_t AudioDeviceWindowsCore::SpeakerVolume(uint32_t* volume) const {
  return GetSystemVolume(trace_, eRender, EndpointId(playout_), volume);
}
int32_t AudioDeviceWindowsCore::MaxSpeakerVolume(uint32_t* volume) const {
  return Answer(speaker_initialized_, kMaxSystemVolume, volume);
}
int32_t AudioDeviceWindowsCore::MinSpeakerVolume(uint32_t* volume) const {
  return Answer(speaker_initialized_, 0, volume);
}
int32_t AudioDeviceWindowsCore::SpeakerVolumeStepSize(uint16_t* step) const {
  if (!speaker_initialized_) return -1;
  *step = 1;
  return 0;
}

int32_t AudioDeviceWindowsCore::SetMicrophoneVolume(uint32_t volume) {
  return SetSystemVolume(trace_, eCapture, EndpointId(recording_), volume);
}
int32_t AudioDeviceWindowsCore::MicrophoneVolume(uint32_t* volume) const {
  return GetSystemVolume(trace_, eCapture, EndpointId(recording_), volume);
}
int32_t AudioDeviceWindowsCore::MaxMicrophoneVolume(uint32_t* volume) const {
  return Answer(microphone_initialized_, kMaxSystemVolume, volume);
}
int32_t AudioDeviceWindowsCore::MinMicrophoneVolume(uint32_t* volume) const {
  return Answer(microphone_initialized_, 0, volume);
}
int32_t AudioDeviceWindowsCore::MicrophoneVolumeStepSize(uint16_t* step) const {
  if (!microphone_initialized_) return -1;
  *step = 1;
  return 0;
}

ComPointer<IAudioEndpointVolume> AudioDeviceWindowsCore::EndpointVolume(
    const Direction& direction) const {
  ComPointer<IAudioEndpointVolume> volume;
  if (direction.endpoint) {
    ComSucceeded(trace_, direction.endpoint->Activate(IAudioEndpointVolume::kId, CLSCTX_ALL,
                                                      nullptr, volume.ReceiveVoid()));
  }
  return volume;
}

int32_t AudioDeviceWindowsCore::GetMute(const Direction& direction, bool* muted) const {
  std::lock_guard guard(*lock_);
  const ComPointer<IAudioEndpointVolume> volume = EndpointVolume(direction);
  BOOL state = 0;
  if (!volume || !ComSucceeded(trace_, volume->GetMute(&state))) return -1;
  *muted = state != 0;
  return 0;
}

int32_t AudioDeviceWindowsCore::SetMute(const Direction& direction, bool mute) {
  std::lock_guard guard(*lock_);
  const ComPointer<IAudioEndpointVolume> volume = EndpointVolume(direction);
  return volume && ComSucceeded(trace_, volume->SetMute(mute, nullptr)) ? 0 : -1;
}

int32_t AudioDeviceWindowsCore::SpeakerMuteIsAvailable(bool* available) {
  bool muted = false;
  const int32_t result = GetMute(playout_, &muted);
  *available = result == 0;
  return result;
}
int32_t AudioDeviceWindowsCore::SetSpeakerMute(bool enable) {
  return speaker_initialized_ ? SetMute(playout_, enable) : -1;
}
int32_t AudioDeviceWindowsCore::SpeakerMute(bool* enabled) const {
  return speaker_initialized_ ? GetMute(playout_, enabled) : -1;
}

int32_t AudioDeviceWindowsCore::MicrophoneMuteIsAvailable(bool* available) {
  bool muted = false;
  const int32_t result = GetMute(recording_, &muted);
  *available = result == 0;
  return result;
}
int32_t AudioDeviceWindowsCore::SetMicrophoneMute(bool enable) {
  return microphone_initialized_ ? SetMute(recording_, enable) : -1;
}
int32_t AudioDeviceWindowsCore::MicrophoneMute(bool* enabled) const {
  return microphone_initialized_ ? GetMute(recording_, enabled) : -1;
}

int32_t AudioDeviceWindowsCore::MicrophoneBoostIsAvailable(bool* available) {
  *available = false;
  return 0;
}

}  // namespace OrvanRTC
