// Changing a sound device: the direction stops, moves, and starts again if it ran.
#include "chat_engine/audio/che_hardware_impl.h"

namespace OrvanRTC {
namespace {

// By role for the two negative numbers. An index that the module's 16 bits cannot hold names no
// device.
template <typename ByRole, typename ByIndex>
int32_t SelectByNumber(int32_t index, ByRole by_role, ByIndex by_index) {
  if (index == kDefaultCommunicationDevice || index == kDefaultDevice) {
    return by_role(static_cast<WindowsDeviceType>(index));
  }
  return index < 0 || index > UINT16_MAX ? -1 : by_index(static_cast<uint16_t>(index));
}

}  // namespace

template <typename Select>
int32_t ChEHardwareImpl::ChangePlayoutDevice(Select select) {
  AudioDeviceModule* device = shared_.device();
  const bool was_playing = device->Playing();
  if (was_playing) {
    report_.DebugInfo("SetPlayoutDevice() device is modified while playout is active...");
    if (device->StopPlayout() == -1) {
      return report_.Fail(kDeviceModuleFailed, "SetPlayoutDevice() unable to stop playout");
    }
  }
  if (select() != 0) {
    return report_.Fail(kDeviceOperationFailed,
                        "SetPlayoutDevice() unable to set the playout device");
  }
  report_.WarnIf(device->InitSpeaker() != 0, kSpeakerNotAccessible,
                 "SetPlayoutDevice() cannot access speaker");
  bool stereo = false;
  device->StereoPlayoutIsAvailable(&stereo);
  report_.WarnIf(device->SetStereoPlayout(stereo) != 0, kDeviceOperationFailed,
                 "SetPlayoutDevice() failed to set stereo playout mode");
  if (!was_playing) return 0;

  report_.DebugInfo("SetPlayoutDevice() playout is now being restored...");
  if (device->InitPlayout() != 0) {
    report_.Error("SetPlayoutDevice() failed to initialize playout");
    return -1;
  }
  if (device->StartPlayout() != 0) {
    report_.Error("SetPlayoutDevice() failed to start playout");
    return -1;
  }
  return 0;
}

int32_t ChEHardwareImpl::SetPlayoutDevice(const char* id) {
  if (!id) return report_.Fail(kInvalidArgument, "SetPlayoutDevice() invalid argument");
  report_.ApiCall("SetPlayoutDevice('%s')", id);
  std::lock_guard<CriticalSectionWrapper> guard(shared_.api_lock());
  std::lock_guard<CriticalSectionWrapper> device_guard(shared_.device_lock());
  return ChangePlayoutDevice([this, id] { return shared_.device()->SetPlayoutDevice(id); });
}

int32_t ChEHardwareImpl::SetPlayoutDevice(int32_t index) {
  report_.ApiCall("SetPlayoutDevice(index=%d)", index);
  std::lock_guard<CriticalSectionWrapper> guard(shared_.api_lock());
  std::lock_guard<CriticalSectionWrapper> device_guard(shared_.device_lock());
  AudioDeviceModule* device = shared_.device();
  return ChangePlayoutDevice([device, index] {
    return SelectByNumber(
        index, [device](WindowsDeviceType role) { return device->SetPlayoutDevice(role); },
        [device](uint16_t number) { return device->SetPlayoutDevice(number); });
  });
}

template <typename Select>
int32_t ChEHardwareImpl::ChangeRecordingDevice(int32_t channel, Select select) {
  AudioDeviceModule* device = shared_.device();
  const bool was_recording = device->Recording();
  if (was_recording) {
    report_.DebugInfo("SetRecordingDevice() device is modified while recording is active...");
    if (device->StopRecording() == -1) {
      return report_.Fail(kDeviceModuleFailed, "SetRecordingDevice() unable to stop recording");
    }
  }
  const ChannelType side =
      channel == 0 || channel == 1 ? static_cast<ChannelType>(channel) : kChannelBoth;
  report_.WarnIf(device->SetRecordingChannel(side) != 0, kDeviceModuleFailed,
                 "SetRecordingChannel() unable to set the recording channel");
  if (select() != 0) {
    return report_.Fail(kDeviceModuleFailed,
                        "SetRecordingDevice() unable to set the recording device");
  }
  PrepareMicrophone();
  if (!was_recording) return 0;

  report_.DebugInfo("SetRecordingDevice() recording is now being restored...");
  if (device->InitRecording() != 0) {
    report_.Error("SetRecordingDevice() failed to initialize recording");
    return -1;
  }
  if (device->StartRecording() != 0) {
    report_.Error("SetRecordingDevice() failed to start recording");
    return -1;
  }
  return 0;
}

void ChEHardwareImpl::PrepareMicrophone() {
  AudioDeviceModule* device = shared_.device();
  report_.WarnIf(device->InitMicrophone() != 0, kMicrophoneNotAccessible,
                 "SetRecordingDevice() cannot access microphone");
  bool stereo = false;
  report_.WarnIf(device->StereoRecordingIsAvailable(&stereo) != 0, kDeviceOperationFailed,
                 "StereoRecordingIsAvailable() failed to query stereo recording");
  report_.Info("%s:SetStereoRecording, stereo recording=%d",
               "OrvanRTC::ChEHardwareImpl::SetRecordingDevicePart2", stereo);
  report_.WarnIf(device->SetStereoRecording(stereo) != 0, kDeviceOperationFailed,
                 "SetRecordingDevice() failed to set mono recording mode");
}

int32_t ChEHardwareImpl::SetRecordingDevice(const char* id, int32_t channel, bool) {
  if (!id) return report_.Fail(kInvalidArgument, "SetRecordingDevice() invalid argument");
  report_.ApiCall("SetRecordingDevice('%s', recordingChannel=%d)", id, channel);
  std::lock_guard<CriticalSectionWrapper> guard(shared_.api_lock());
  std::lock_guard<CriticalSectionWrapper> device_guard(shared_.device_lock());
  return ChangeRecordingDevice(channel,
                               [this, id] { return shared_.device()->SetRecordingDevice(id); });
}

int32_t ChEHardwareImpl::SetRecordingDevice(int32_t index, int32_t channel, bool) {
  report_.ApiCall("SetRecordingDevice(index=%d, recordingChannel=%d)", index, channel);
  std::lock_guard<CriticalSectionWrapper> guard(shared_.api_lock());
  std::lock_guard<CriticalSectionWrapper> device_guard(shared_.device_lock());
  AudioDeviceModule* device = shared_.device();
  return ChangeRecordingDevice(channel, [device, index] {
    return SelectByNumber(
        index, [device](WindowsDeviceType role) { return device->SetRecordingDevice(role); },
        [device](uint16_t number) { return device->SetRecordingDevice(number); });
  });
}

}  // namespace OrvanRTC
