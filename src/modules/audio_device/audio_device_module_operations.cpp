// The module's operations that the current device answers.
#include "modules/audio_device/audio_device_module_impl.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

using Device = AudioDeviceGeneric;

constexpr uint16_t kMinPlayoutBufferMs = 10;
constexpr uint16_t kMaxPlayoutBufferMs = 250;

}  // namespace

// How most operations reach the device: -1 while the module is not initialised.
template <typename Operation, typename... Arguments>
int32_t AudioDeviceModuleImpl::Forward(Operation operation, Arguments... arguments) const {
  return initialized_ ? (device().*operation)(arguments...) : -1;
}

int32_t AudioDeviceModuleImpl::Run(int32_t (AudioDeviceGeneric::*operation)(),
                                   AudioEventCode failure) {
  if (!initialized_) return -1;
  const int32_t result = (device().*operation)();
  return result == -1 ? failure : result;
}

// Traces what a successful query has answered.
template <typename Value>
int32_t AudioDeviceModuleImpl::Traced(int32_t result, const char* what, const Value* value,
                                      const char* failure) const {
  if (result == 0) {
    trace_.Info("%s=%u", what, static_cast<uint32_t>(*value));
  } else if (failure && initialized_) {
    trace_.Error("%s", failure);
  }
  return result;
}

int16_t AudioDeviceModuleImpl::PlayoutDevices() {
  const int16_t count = device().PlayoutDevices();
  trace_.Info("output: #playout devices=%d", count);
  return count;
}

int16_t AudioDeviceModuleImpl::RecordingDevices() {
  const int16_t count = device().RecordingDevices();
  trace_.Info("output: #recording devices=%d", count);
  return count;
}

int32_t AudioDeviceModuleImpl::DeviceName(int32_t (AudioDeviceGeneric::*query)(uint16_t, char*,
                                                                               char*),
                                          uint16_t index, char* name, char* guid) {
  if (!name) {
    last_error_ = 1;
    return -1;
  }
  if ((device().*query)(index, name, guid) == -1) return -1;
  trace_.Info("output: name=%s", name);
  if (guid) trace_.Info("output: guid=%s", guid);
  return 0;
}

int32_t AudioDeviceModuleImpl::PlayoutDeviceName(uint16_t index, char* name, char* guid) {
  return DeviceName(&Device::PlayoutDeviceName, index, name, guid);
}

int32_t AudioDeviceModuleImpl::RecordingDeviceName(uint16_t index, char* name, char* guid) {
  return DeviceName(&Device::RecordingDeviceName, index, name, guid);
}

int32_t AudioDeviceModuleImpl::DeviceText(int32_t (AudioDeviceGeneric::*query)(char*), char* text) {
  if (text) return (device().*query)(text);
  last_error_ = 1;
  return -1;
}

int32_t AudioDeviceModuleImpl::PlayoutDeviceId(char* id) {
  return DeviceText(&Device::PlayoutDeviceId, id);
}

int32_t AudioDeviceModuleImpl::RecordingDeviceId(char* id) {
  return DeviceText(&Device::RecordingDeviceId, id);
}

int32_t AudioDeviceModuleImpl::CurrentPlayoutDeviceName(char* name) {
  return DeviceText(&Device::CurrentPlayoutDeviceName, name);
}

int32_t AudioDeviceModuleImpl::CurrentRecordingDeviceName(char* name) {
  return DeviceText(&Device::CurrentRecordingDeviceName, name);
}

int32_t AudioDeviceModuleImpl::SetPlayoutDevice(const char* id) {
  return id ? device().SetPlayoutDevice(id) : -1;
}

int32_t AudioDeviceModuleImpl::SetPlayoutDevice(WindowsDeviceType role) {
  return device().SetPlayoutDevice(role);
}

int32_t AudioDeviceModuleImpl::SetPlayoutDevice(uint16_t index) {
  return device().SetPlayoutDevice(index);
}

int32_t AudioDeviceModuleImpl::SetRecordingDevice(const char* id) {
  return id ? device().SetRecordingDevice(id) : -1;
}

int32_t AudioDeviceModuleImpl::SetRecordingDevice(WindowsDeviceType role) {
  return device().SetRecordingDevice(role);
}

int32_t AudioDeviceModuleImpl::SetRecordingDevice(uint16_t index) {
  return device().SetRecordingDevice(index);
}

int32_t AudioDeviceModuleImpl::PlayoutIsAvailable(bool* available) {
  if (!available) {  // hosts ask this directly
    last_error_ = 1;
    return -1;
  }
  return Traced(Forward(&Device::PlayoutIsAvailable, available),
                "PlayoutIsAvailable(), output: available", available);
}

int32_t AudioDeviceModuleImpl::InitPlayout() {
  if (!initialized_) return -1;
  buffer_->InitPlayout();
  device().ClearPlayoutError();  // of the run before
  return Run(&Device::InitPlayout, kInitPlayoutFailed);
}

bool AudioDeviceModuleImpl::PlayoutIsInitialized() const {
  return initialized_ && device().PlayoutIsInitialized();
}

int32_t AudioDeviceModuleImpl::RecordingIsAvailable(bool* available) {
  if (!available) {  // hosts ask this directly
    last_error_ = 1;
    return -1;
  }
  return Traced(Forward(&Device::RecordingIsAvailable, available),
                "RecordingIsAvailable(), output: available", available);
}

int32_t AudioDeviceModuleImpl::InitRecording() {
  if (!initialized_) return -1;
  buffer_->InitRecording();
  device().ClearRecordingError();
  return Run(&Device::InitRecording, kInitRecordingFailed);
}

bool AudioDeviceModuleImpl::RecordingIsInitialized() const {
  return initialized_ && device().RecordingIsInitialized();
}

int32_t AudioDeviceModuleImpl::ReservedOperation(int32_t value) {
  return initialized_ ? device().ReservedOperation(value) : 0;
}

int32_t AudioDeviceModuleImpl::SetLoopbackFollowsPlayout(bool follows) {
  device().SetLoopbackFollowsPlayout(follows);
  return 0;
}

int32_t AudioDeviceModuleImpl::InitLoopback() {
  return initialized_ ? Run(&Device::InitLoopback, kInitLoopbackFailed) : 0;
}

int32_t AudioDeviceModuleImpl::StartLoopback() {
  return Run(&Device::StartLoopback, kStartLoopbackFailed);
}

int32_t AudioDeviceModuleImpl::StopLoopback() {
  return Run(&Device::StopLoopback, kStopLoopbackFailed);
}

int32_t AudioDeviceModuleImpl::StartPlayout() {
  return Run(&Device::StartPlayout, kStartPlayoutFailed);
}

int32_t AudioDeviceModuleImpl::StopPlayout() {
  return Run(&Device::StopPlayout, kStopPlayoutFailed);
}

bool AudioDeviceModuleImpl::Playing() const { return initialized_ && device().Playing(); }

int32_t AudioDeviceModuleImpl::StartRecording() {
  return Run(&Device::StartRecording, kStartRecordingFailed);
}

int32_t AudioDeviceModuleImpl::StopRecording() {
  return Run(&Device::StopRecording, kStopRecordingFailed);
}

bool AudioDeviceModuleImpl::Recording() const { return initialized_ && device().Recording(); }

int32_t AudioDeviceModuleImpl::SetAGC(bool enable) { return Forward(&Device::SetAGC, enable); }

bool AudioDeviceModuleImpl::AGC() const { return initialized_ && device().AGC(); }

int32_t AudioDeviceModuleImpl::SetWaveOutVolume(uint16_t left, uint16_t right) {
  return Forward(&Device::SetWaveOutVolume, left, right);
}

int32_t AudioDeviceModuleImpl::WaveOutVolume(uint16_t* left, uint16_t* right) const {
  const int32_t result = Forward(&Device::WaveOutVolume, left, right);
  if (result != 0) return result;
  trace_.Info("outputs: volumeLeft=%u, volumeRight=%u", *left, *right);
  return 0;
}

int32_t AudioDeviceModuleImpl::SpeakerIsAvailable(bool* available) {
  const int32_t result = Forward(&Device::SpeakerIsAvailable, available);
  if (result == 0 && !*available) {
    trace_.Error("SpeakerIsAvailable() output: available=%d", 0);
  }
  return result;
}

int32_t AudioDeviceModuleImpl::InitSpeaker() { return Forward(&Device::InitSpeaker); }

bool AudioDeviceModuleImpl::SpeakerIsInitialized() const {
  if (!initialized_) return false;
  const bool is_initialized = device().SpeakerIsInitialized();
  trace_.Info("output: %d", is_initialized);
  return is_initialized;
}

int32_t AudioDeviceModuleImpl::MicrophoneIsAvailable(bool* available) {
  const int32_t result = Forward(&Device::MicrophoneIsAvailable, available);
  if (result == 0 && !*available) {
    trace_.Error("MicrophoneIsAvailable(), output: available=%d", 0);
  }
  return result;
}

int32_t AudioDeviceModuleImpl::InitMicrophone() { return Forward(&Device::InitMicrophone); }

bool AudioDeviceModuleImpl::MicrophoneIsInitialized() const {
  if (!initialized_) return false;
  const bool is_initialized = device().MicrophoneIsInitialized();
  trace_.Info("output: %d", is_initialized);
  return is_initialized;
}

int32_t AudioDeviceModuleImpl::SpeakerVolumeIsAvailable(bool* available) {
  return Traced(Forward(&Device::SpeakerVolumeIsAvailable, available),
                "SpeakerVolumeIsAvailable(), output: available", available);
}

int32_t AudioDeviceModuleImpl::SetSpeakerVolume(uint32_t volume) {
  return device().SetSpeakerVolume(volume);
}

int32_t AudioDeviceModuleImpl::SpeakerVolume(uint32_t* volume) const {
  return Traced(device().SpeakerVolume(volume), "output: volume", volume);
}

int32_t AudioDeviceModuleImpl::MaxSpeakerVolume(uint32_t* volume) const {
  const int32_t result = Forward(&Device::MaxSpeakerVolume, volume);
  if (result == 0) {
    trace_.DebugInfo("output: maxVolume=%u", *volume);
  }
  return result;
}

int32_t AudioDeviceModuleImpl::MinSpeakerVolume(uint32_t* volume) const {
  return Traced(Forward(&Device::MinSpeakerVolume, volume), "output: minVolume", volume);
}

int32_t AudioDeviceModuleImpl::SpeakerVolumeStepSize(uint16_t* step) const {
  return Traced(Forward(&Device::SpeakerVolumeStepSize, step), "output: stepSize", step,
                "failed to retrieve the speaker-volume step size");
}

int32_t AudioDeviceModuleImpl::MicrophoneVolumeIsAvailable(bool* available) {
  return Traced(Forward(&Device::MicrophoneVolumeIsAvailable, available),
                "MicrophoneVolumeIsAvailable(), output: available", available);
}

int32_t AudioDeviceModuleImpl::SetMicrophoneVolume(uint32_t volume) {
  return device().SetMicrophoneVolume(volume);
}

int32_t AudioDeviceModuleImpl::MicrophoneVolume(uint32_t* volume) const {
  return device().MicrophoneVolume(volume);
}

int32_t AudioDeviceModuleImpl::MaxMicrophoneVolume(uint32_t* volume) const {
  return Forward(&Device::MaxMicrophoneVolume, volume);
}

int32_t AudioDeviceModuleImpl::MinMicrophoneVolume(uint32_t* volume) const {
  return Traced(Forward(&Device::MinMicrophoneVolume, volume), "output: minVolume", volume);
}

int32_t AudioDeviceModuleImpl::MicrophoneVolumeStepSize(uint16_t* step) const {
  return Traced(Forward(&Device::MicrophoneVolumeStepSize, step), "output: stepSize", step);
}

int32_t AudioDeviceModuleImpl::SpeakerMuteIsAvailable(bool* available) {
  return Traced(Forward(&Device::SpeakerMuteIsAvailable, available),
                "SpeakerMuteIsAvailable(), output: available", available);
}

int32_t AudioDeviceModuleImpl::SetSpeakerMute(bool enable) {
  return Forward(&Device::SetSpeakerMute, enable);
}

int32_t AudioDeviceModuleImpl::SpeakerMute(bool* enabled) const {
  return Traced(Forward(&Device::SpeakerMute, enabled), "output: enabled", enabled);
}

int32_t AudioDeviceModuleImpl::MicrophoneMuteIsAvailable(bool* available) {
  return Traced(Forward(&Device::MicrophoneMuteIsAvailable, available),
                "MicrophoneMuteIsAvailable(), output: available", available);
}

int32_t AudioDeviceModuleImpl::SetMicrophoneMute(bool enable) {
  return Forward(&Device::SetMicrophoneMute, enable);
}

int32_t AudioDeviceModuleImpl::MicrophoneMute(bool* enabled) const {
  return Traced(Forward(&Device::MicrophoneMute, enabled), "output: enabled", enabled);
}

int32_t AudioDeviceModuleImpl::MicrophoneBoostIsAvailable(bool* available) {
  return Traced(Forward(&Device::MicrophoneBoostIsAvailable, available),
                "MicrophoneBoostIsAvailable(), output: available", available);
}

int32_t AudioDeviceModuleImpl::SetMicrophoneBoost(bool enable) {
  return Forward(&Device::SetMicrophoneBoost, enable);
}

int32_t AudioDeviceModuleImpl::MicrophoneBoost(bool* enabled) const {
  return Traced(Forward(&Device::MicrophoneBoost, enabled), "output: enabled", enabled);
}

int32_t AudioDeviceModuleImpl::StereoPlayoutIsAvailable(bool* available) const {
  return Traced(Forward(&Device::StereoPlayoutIsAvailable, available),
                "StereoPlayoutIsAvailable(), output: available", available);
}

int32_t AudioDeviceModuleImpl::SetStereoPlayout(bool enable) {
  if (!initialized_) return -1;
  if (device().PlayoutIsInitialized()) {
    trace_.Error("unable to set stereo mode while playing side is initialized");
    return -1;
  }
  switch (device().SetStereoPlayout(enable)) {
    case -1:
      trace_.Error("failed to enable stereo playout");
      return -1;
    case -2:
      trace_.Info("stereo playout not supported on this platform");
      return 0;
    default:
      return buffer_->SetPlayoutChannels(enable ? 2 : 1);
  }
}

int32_t AudioDeviceModuleImpl::StereoPlayout(bool* enabled) const {
  return Traced(Forward(&Device::StereoPlayout, enabled), "output: enabled", enabled);
}

int32_t AudioDeviceModuleImpl::StereoRecordingIsAvailable(bool* available) const {
  return Traced(Forward(&Device::StereoRecordingIsAvailable, available),
                "StereoRecordingIsAvailable(), output: available", available);
}

int32_t AudioDeviceModuleImpl::SetStereoRecording(bool enable) {
  if (!initialized_) return -1;
  if (device().RecordingIsInitialized()) {
    trace_.Error("recording in stereo is not supported");
    return -1;
  }
  switch (device().SetStereoRecording(enable)) {
    case -1:
      trace_.Error("failed to enable stereo recording");
      return -1;
    case -2:
      trace_.Info("stereo recording not supported on this platform");
      return 0;
    default:
      return buffer_->SetRecordingChannels(enable ? 2 : 1);
  }
}

int32_t AudioDeviceModuleImpl::StereoRecording(bool* enabled) const {
  return Traced(Forward(&Device::StereoRecording, enabled), "output: enabled", enabled);
}

int32_t AudioDeviceModuleImpl::SetRecordingChannel(ChannelType channel) {
  if (!initialized_) return -1;
  bool stereo = false;
  if (device().StereoRecording(&stereo) == -1) {
    trace_.Error("recording in stereo is not supported");
    return -1;
  }
  return buffer_->SetRecordingChannel(channel);
}

int32_t AudioDeviceModuleImpl::RecordingChannel(ChannelType* channel) const {
  return initialized_ ? buffer_->RecordingChannel(channel) : -1;
}

int32_t AudioDeviceModuleImpl::SetPlayoutBuffer(BufferType type, uint16_t size_ms) {
  if (!initialized_) return -1;
  if (device().PlayoutIsInitialized()) {
    trace_.Error("unable to modify the playout buffer while playing side is initialized");
    return -1;
  }
  if (type == kFixedBufferSize &&
      (size_ms < kMinPlayoutBufferMs || size_ms > kMaxPlayoutBufferMs)) {
    trace_.Error("size parameter is out of range");
    return -1;
  }
  const int32_t result = device().SetPlayoutBuffer(type, size_ms);
  if (result == -1) {
    trace_.Error("failed to set the playout buffer (error: %d)", LastError());
  }
  return result;
}

int32_t AudioDeviceModuleImpl::PlayoutBuffer(BufferType* type, uint16_t* size_ms) const {
  if (!initialized_) return -1;
  if (device().PlayoutBuffer(type, size_ms) == -1) {
    trace_.Error("failed to retrieve the buffer type and size");
    return -1;
  }
  trace_.Info("output: type=%d, sizeMS=%u", *type, *size_ms);
  return 0;
}

int32_t AudioDeviceModuleImpl::PlayoutDelay(uint16_t* delay_ms) const {
  if (!initialized_) return -1;
  if (device().PlayoutDelay(delay_ms) != -1) return 0;
  trace_.Error("failed to retrieve the playout delay");
  return -1;
}

int32_t AudioDeviceModuleImpl::RecordingDelay(uint16_t* delay_ms) const {
  if (!initialized_) return -1;
  if (device().RecordingDelay(delay_ms) != -1) return 0;
  trace_.Error("failed to retrieve the recording delay");
  return -1;
}

int32_t AudioDeviceModuleImpl::ReservedControl1(int32_t value) {
  return device().ReservedControl1(value);
}

int32_t AudioDeviceModuleImpl::ReservedControl2(int32_t value) {
  return device().ReservedControl2(value);
}

int32_t AudioDeviceModuleImpl::CPULoad(uint16_t* load) const {
  return Traced(Forward(&Device::CPULoad, load), "output: load", load,
                "failed to retrieve the CPU load");
}

int32_t AudioDeviceModuleImpl::StartOutputFileRecording(const char* name_utf8) {
  return initialized_ && name_utf8 ? buffer_->StartOutputFileRecording(name_utf8) : -1;
}

int32_t AudioDeviceModuleImpl::StopOutputFileRecording() {
  return initialized_ ? buffer_->StopOutputFileRecording() : -1;
}

int32_t AudioDeviceModuleImpl::StartInputFileRecording(const char* name_utf8) {
  return initialized_ && name_utf8 ? buffer_->StartInputFileRecording(name_utf8) : -1;
}

int32_t AudioDeviceModuleImpl::StopInputFileRecording() {
  return initialized_ ? buffer_->StopInputFileRecording() : -1;
}

int32_t AudioDeviceModuleImpl::SetRecordingSampleRate(uint32_t hz) {
  return Forward(&Device::SetRecordingSampleRate, hz) == 0 ? 0 : -1;
}

int32_t AudioDeviceModuleImpl::RecordingSampleRate(uint32_t* hz) const {
  if (!initialized_) return -1;
  *hz = buffer_->RecordingSampleRate();
  return Traced(0, "output: samplesPerSec", hz);
}

int32_t AudioDeviceModuleImpl::SetPlayoutSampleRate(uint32_t hz) {
  return Forward(&Device::SetPlayoutSampleRate, hz) == 0 ? 0 : -1;
}

int32_t AudioDeviceModuleImpl::PlayoutSampleRate(uint32_t* hz) const {
  if (!initialized_) return -1;
  *hz = buffer_->PlayoutSampleRate();
  return Traced(0, "output: samplesPerSec", hz);
}

int32_t AudioDeviceModuleImpl::ResetAudioDevice() {
  return Forward(&Device::ResetAudioDevice) == -1 ? -1 : 0;
}

int32_t AudioDeviceModuleImpl::ReservedControl3(int32_t value) {
  return Forward(&Device::ReservedControl3, value) == 0 ? 0 : -1;
}

int32_t AudioDeviceModuleImpl::SetLoudspeakerStatus(bool enable) {
  return Forward(&Device::SetLoudspeakerStatus, enable) == 0 ? 0 : -1;
}

int32_t AudioDeviceModuleImpl::GetLoudspeakerStatus(bool* enabled) const {
  return Forward(&Device::GetLoudspeakerStatus, enabled) == 0 ? 0 : -1;
}

int32_t AudioDeviceModuleImpl::QueryLoudspeakerStatus(int32_t* route) {
  return Forward(&Device::QueryLoudspeakerStatus, route);
}

int32_t AudioDeviceModuleImpl::SoundDeviceControl(int32_t type, const void* in, uint32_t in_length,
                                                  void* out, uint32_t* out_length) {
  return Forward(&Device::SoundDeviceControl, type, in, in_length, out, out_length);
}

bool AudioDeviceModuleImpl::BuiltInAECIsAvailable() const {
  return initialized_ && device().BuiltInAECIsAvailable();
}

int32_t AudioDeviceModuleImpl::EnableBuiltInAEC(bool enable) {
  return Forward(&Device::EnableBuiltInAEC, enable);
}

bool AudioDeviceModuleImpl::BuiltInAECIsEnabled() const {
  return initialized_ && device().BuiltInAECIsEnabled();
}

int32_t AudioDeviceModuleImpl::SetAudioMode(int32_t mode) {
  if (!initialized_) return 0;
  trace_.DebugInfo("SetAudioMode = %d", mode);
  return device().SetAudioMode(mode);
}

int32_t AudioDeviceModuleImpl::GetAudioMode() const {
  return initialized_ ? device().GetAudioMode() : 0;
}

int32_t AudioDeviceModuleImpl::RecordedBlockCount() const { return buffer_->RecordedBlockCount(); }

int32_t AudioDeviceModuleImpl::PlayoutRequestCount() const {
  return buffer_->PlayoutRequestCount();
}

}  // namespace OrvanRTC
