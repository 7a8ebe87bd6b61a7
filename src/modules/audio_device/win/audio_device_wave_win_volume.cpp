// The wave device's volumes, through the system's volume controls and the mixers.
#include "modules/audio_device/win/audio_device_wave_win.h"
#include "modules/audio_device/win/system_volume.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

int32_t AudioDeviceWindowsWave::InitSpeaker() {
  std::lock_guard guard(*lock_);
  if (playout_.running) return -1;
  return mixers_.EnumerateSpeakers() == 0 && mixers_.OpenSpeaker(playout_.selection) == 0 ? 0 : -1;
}

int32_t AudioDeviceWindowsWave::InitMicrophone() {
  std::lock_guard guard(*lock_);
  if (recording_.running) return -1;
  if (mixers_.EnumerateMicrophones() != 0 || mixers_.OpenMicrophone(recording_.selection) != 0) {
    return -1;
  }
  uint32_t maximum = 0;
  uint32_t minimum = 0;
  if (mixers_.MaxMicrophoneVolume(&maximum) != 0) {
    trace_.Warning("  unable to retrieve max microphone volume");
  }
  if (mixers_.MinMicrophoneVolume(&minimum) != 0) {
    trace_.Warning("  unable to retrieve min microphone volume");
  }
  max_microphone_volume_ = maximum;
  min_microphone_volume_ = minimum;
  return 0;
}

// Opens the mixer for one question.
template <typename Query>
int32_t AudioDeviceWindowsWave::AskMixer(int32_t (AudioDeviceWindowsWave::*init)(), Query query,
                                         int32_t (AudioMixerManager::*close)(), bool* available) {
  std::lock_guard guard(*lock_);
  *available = false;
  if ((this->*init)() == -1) return 0;
  query(available);
  (mixers_.*close)();
  return 0;
}

int32_t AudioDeviceWindowsWave::SpeakerIsAvailable(bool* available) {
  return AskMixer(
      &AudioDeviceWindowsWave::InitSpeaker, [](bool* answer) { *answer = true; },
      &AudioMixerManager::CloseSpeaker, available);
}
int32_t AudioDeviceWindowsWave::SpeakerVolumeIsAvailable(bool* available) {
  return AskMixer(
      &AudioDeviceWindowsWave::InitSpeaker,
      [this](bool* answer) { mixers_.SpeakerVolumeIsAvailable(answer); },
      &AudioMixerManager::CloseSpeaker, available);
}
int32_t AudioDeviceWindowsWave::SpeakerMuteIsAvailable(bool* available) {
  return AskMixer(
      &AudioDeviceWindowsWave::InitSpeaker,
      [this](bool* answer) { mixers_.SpeakerMuteIsAvailable(answer); },
      &AudioMixerManager::CloseSpeaker, available);
}
int32_t AudioDeviceWindowsWave::MicrophoneIsAvailable(bool* available) {
  return AskMixer(
      &AudioDeviceWindowsWave::InitMicrophone, [](bool* answer) { *answer = true; },
      &AudioMixerManager::CloseMicrophone, available);
}
int32_t AudioDeviceWindowsWave::MicrophoneVolumeIsAvailable(bool* available) {
  return AskMixer(
      &AudioDeviceWindowsWave::InitMicrophone,
      [this](bool* answer) { mixers_.MicrophoneVolumeIsAvailable(answer); },
      &AudioMixerManager::CloseMicrophone, available);
}
int32_t AudioDeviceWindowsWave::MicrophoneMuteIsAvailable(bool* available) {
  return AskMixer(
      &AudioDeviceWindowsWave::InitMicrophone,
      [this](bool* answer) { mixers_.MicrophoneMuteIsAvailable(answer); },
      &AudioMixerManager::CloseMicrophone, available);
}
int32_t AudioDeviceWindowsWave::MicrophoneBoostIsAvailable(bool* available) {
  return AskMixer(
      &AudioDeviceWindowsWave::InitMicrophone,
      [this](bool* answer) { mixers_.MicrophoneBoostIsAvailable(answer); },
      &AudioMixerManager::CloseMicrophone, available);
}

int32_t AudioDeviceWindowsWave::SetSpeakerVolume(uint32_t volume) {
  return SetSystemVolume(trace_, eRender, SelectedEndpoint(eRender), volume);
}
int32_t AudioDeviceWindowsWave::SpeakerVolume(uint32_t* volume) const {
  return GetSystemVolume(trace_, eRender, SelectedEndpoint(eRender), volume);
}
int32_t AudioDeviceWindowsWave::MaxSpeakerVolume(uint32_t* volume) const {
  *volume = kMaxSystemVolume;
  return 0;
}
int32_t AudioDeviceWindowsWave::MinSpeakerVolume(uint32_t* volume) const {
  *volume = 0;
  return 0;
}
int32_t AudioDeviceWindowsWave::SpeakerVolumeStepSize(uint16_t* step) const {
  *step = 1;
  return 0;
}

// Without endpoint volumes the microphone has the scale of its mixer.
int32_t AudioDeviceWindowsWave::SetMicrophoneVolume(uint32_t volume) {
  return has_endpoint_volumes_
             ? SetSystemVolume(trace_, eCapture, SelectedEndpoint(eCapture), volume)
             : mixers_.SetMicrophoneVolume(volume);
}

int32_t AudioDeviceWindowsWave::MicrophoneVolume(uint32_t* volume) const {
  if (has_endpoint_volumes_)
    return GetSystemVolume(trace_, eCapture, SelectedEndpoint(eCapture), volume);
  if (mixers_.MicrophoneVolume(volume) == 0) return 0;
  trace_.Warning("failed to retrive current microphone level");
  return -1;
}

int32_t AudioDeviceWindowsWave::MaxMicrophoneVolume(uint32_t* volume) const {
  const uint32_t maximum = has_endpoint_volumes_ ? kMaxSystemVolume : max_microphone_volume_.load();
  if (maximum == 0) return -1;
  *volume = maximum;
  return 0;
}

int32_t AudioDeviceWindowsWave::MinMicrophoneVolume(uint32_t* volume) const {
  *volume = has_endpoint_volumes_ ? 0 : min_microphone_volume_.load();
  return 0;
}

int32_t AudioDeviceWindowsWave::MicrophoneVolumeStepSize(uint16_t* step) const {
  if (!has_endpoint_volumes_) return mixers_.MicrophoneVolumeStepSize(step);
  *step = 1;
  return 0;
}

// Of the open device, or of the first one. Needs the lock.
bool AudioDeviceWindowsWave::HasWaveVolume() const {
  UINT device = 0;
  if (!playout_.handle) {
    trace_.Warning("no open playout device exists => using default");
  } else {
    CheckCall("waveOutGetID()", waveOutGetID(playout_.handle, &device));
  }
  WAVEOUTCAPSW capabilities = {};
  CheckCall("waveOutGetDevCaps()", waveOutGetDevCapsW(device, &capabilities, sizeof(capabilities)));
  if (!(capabilities.dwSupport & WAVECAPS_VOLUME)) {
    trace_.Error("device does not support volume control using the Wave API");
    return false;
  }
  if (!(capabilities.dwSupport & WAVECAPS_LRVOLUME)) {
    trace_.Warning("device does not support volume control on both channels");
  }
  return true;
}

int32_t AudioDeviceWindowsWave::SetWaveOutVolume(uint16_t left, uint16_t right) {
  std::lock_guard guard(*lock_);
  if (!HasWaveVolume()) return -1;
  const DWORD volume = static_cast<DWORD>(right) << 16 | left;
  const MMRESULT result = waveOutSetVolume(playout_.handle, volume);
  if (result == MMSYSERR_NOERROR) return 0;
  trace_.Error("waveOutSetVolume() failed (err=%d)", static_cast<int>(result));
  return -1;
}

int32_t AudioDeviceWindowsWave::WaveOutVolume(uint16_t* left, uint16_t* right) const {
  std::lock_guard guard(*lock_);
  if (!HasWaveVolume()) return -1;
  DWORD volume = 0;
  const MMRESULT result = waveOutGetVolume(playout_.handle, &volume);
  if (result != MMSYSERR_NOERROR) {
    trace_.Error("waveOutGetVolume() failed (err=%d)", static_cast<int>(result));
    return -1;
  }
  *left = static_cast<uint16_t>(volume & 0xFFFF);
  *right = static_cast<uint16_t>(volume >> 16);
  return 0;
}

}  // namespace OrvanRTC
