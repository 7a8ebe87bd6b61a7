// Opens and drives the mixer of the wave device in use. What it found before stands in
// audio_mixer_manager_win_lines.cpp.
#include "modules/audio_device/win/audio_mixer_manager_win.h"

namespace OrvanRTC {
namespace {

constexpr char kNoSpeakerMute[] = "it is not possible to mute this speaker line";
constexpr char kNoMicrophoneVolume[] = "no volume control exists for this wave-in line";
constexpr char kNoMicrophoneMute[] = "it is not possible to mute this microphone line";
constexpr char kNoMicrophoneBoost[] = "no boost control exists for this wave-in line";

DWORD Maximum(const MIXERCONTROLW& control) { return control.Bounds.dwMaximum; }
DWORD Minimum(const MIXERCONTROLW& control) { return control.Bounds.dwMinimum; }
DWORD Steps(const MIXERCONTROLW& control) { return control.Metrics.cSteps; }

}  // namespace

AudioMixerManager::AudioMixerManager(Tracer trace) : trace_(trace) {
  trace_.Memory("%s constructed", "OrvanRTC::AudioMixerManager::AudioMixerManager");
}

AudioMixerManager::~AudioMixerManager() {
  trace_.Memory("%s destructed", "OrvanRTC::AudioMixerManager::~AudioMixerManager");
  Close();
}

// A wave device is opened for a moment to learn which mixer belongs to it.
template <typename Handle>
UINT AudioMixerManager::FindMixer(const char* direction, WaveOpenFunction<Handle> open,
                                  MMRESULT (*close)(Handle), DWORD object_kind, int channels,
                                  const WaveSelection& device) const {
  Handle wave = nullptr;
  MMRESULT result = OpenWave(open, device, channels, &wave);
  if (result != MMSYSERR_NOERROR && device.by_index) {
    trace_.Warning("wave%sOpen(deviceID=%u) failed (err=%d)", direction, device.index,
                   static_cast<int>(result));
  } else if (result != MMSYSERR_NOERROR) {
    trace_.Warning("wave%sOpen() failed (err=%d)", direction, static_cast<int>(result));
  }
  UINT mixer = 0;
  result = mixerGetID(reinterpret_cast<HMIXEROBJ>(wave), &mixer, object_kind);
  if (wave) close(wave);
  if (result == MMSYSERR_NOERROR) return mixer;
  trace_.Warning("mixerGetID(MIXER_OBJECTF_HWAVE%s) failed (err=%d)",
                 object_kind == MIXER_OBJECTF_HWAVEIN ? "IN" : "OUT", static_cast<int>(result));
  return 0;
}

int32_t AudioMixerManager::OpenSpeaker(const WaveSelection& device) {
  std::lock_guard guard(*lock_);
  CloseMixer(speaker_);
  return Open(speaker_,
              FindMixer("Out", waveOutOpen, waveOutClose, MIXER_OBJECTF_HWAVEOUT, 2, device),
              "speaker");
}

int32_t AudioMixerManager::OpenMicrophone(const WaveSelection& device) {
  std::lock_guard guard(*lock_);
  CloseMixer(microphone_);
  return Open(microphone_,
              FindMixer("In", waveInOpen, waveInClose, MIXER_OBJECTF_HWAVEIN, 1, device),
              "microphone");
}

int32_t AudioMixerManager::Open(Side& side, UINT mixer_index, const char* what) {
  if (mixer_index >= kMaxMixers || !side.lines[mixer_index].valid) {
    trace_.Warning("it is not possible to control the %s volume for this mixer device", what);
    return -1;
  }
  const MMRESULT result = mixerOpen(&side.mixer, mixer_index, 0, 0, MIXER_OBJECTF_MIXER);
  if (result != MMSYSERR_NOERROR) {
    trace_.Warning("mixerOpen() failed (err=%d)", static_cast<int>(result));
    side.mixer = nullptr;
    return -1;
  }
  side.mixer_index = mixer_index;
  return 0;
}

void AudioMixerManager::CloseMixer(Side& side) {
  if (side.mixer) mixerClose(side.mixer);
  side.mixer = nullptr;
}

int32_t AudioMixerManager::Close(Side& side) {
  std::lock_guard guard(*lock_);
  if (!side.mixer) return -1;
  side.lines[side.mixer_index] = Line();
  CloseMixer(side);
  return 0;
}

int32_t AudioMixerManager::CloseSpeaker() { return Close(speaker_); }
int32_t AudioMixerManager::CloseMicrophone() { return Close(microphone_); }

int32_t AudioMixerManager::Close() {
  Close(speaker_);
  Close(microphone_);
  return 0;
}

bool AudioMixerManager::SpeakerIsInitialized() const {
  trace_.Memory("OrvanRTC::AudioMixerManager::SpeakerIsInitialized");
  std::lock_guard guard(*lock_);
  return speaker_.mixer != nullptr;
}

bool AudioMixerManager::MicrophoneIsInitialized() const {
  trace_.Memory("OrvanRTC::AudioMixerManager::MicrophoneIsInitialized");
  std::lock_guard guard(*lock_);
  return microphone_.mixer != nullptr;
}

// The following need the lock.

bool AudioMixerManager::IsOpen(const Side& side) const {
  if (side.mixer) return true;
  trace_.Warning("no avaliable %s mixer exists", side.missing);
  return false;
}

int32_t AudioMixerManager::IsAvailable(const Side& side, const std::optional<DWORD> Line::*control,
                                       bool* available) const {
  std::lock_guard guard(*lock_);
  if (!IsOpen(side)) return -1;
  *available = (side.open_line().*control).has_value();
  return 0;
}

int32_t AudioMixerManager::DescribeVolume(const Side& side, MIXERCONTROLW* control) const {
  std::lock_guard guard(*lock_);
  if (!IsOpen(side)) return -1;
  MIXERLINECONTROLSW controls = {};
  controls.cbStruct = sizeof(controls);
  controls.dwControlID = side.open_line().volume.value_or(~DWORD{0});
  controls.cControls = 1;
  controls.cbmxctrl = sizeof(*control);
  controls.pamxctrl = control;
  const MMRESULT result =
      mixerGetLineControlsW(reinterpret_cast<HMIXEROBJ>(side.mixer), &controls,
                            MIXER_OBJECTF_HMIXER | MIXER_GETLINECONTROLSF_ONEBYID);
  if (result == MMSYSERR_NOERROR) return 0;
  trace_.Warning("mixerGetLineControls(MIXER_GETLINECONTROLSF_ONEBYID) failed (err=%d)",
                 static_cast<int>(result));
  return -1;
}

// Of the open mixer; none is traced.
std::optional<DWORD> AudioMixerManager::FindControl(const Side& side,
                                                    const std::optional<DWORD> Line::*control,
                                                    const char* missing) const {
  if (!IsOpen(side)) return std::nullopt;
  const std::optional<DWORD> control_id = side.open_line().*control;
  if (!control_id) trace_.Warning("%s", missing);
  return control_id;
}

int32_t AudioMixerManager::GetValue(const Side& side, const std::optional<DWORD> Line::*control,
                                    const char* missing, uint32_t* value) const {
  std::lock_guard guard(*lock_);
  const std::optional<DWORD> control_id = FindControl(side, control, missing);
  if (!control_id) return -1;
  MIXERCONTROLW one = {};
  one.dwControlID = *control_id;
  MIXERCONTROLDETAILS_UNSIGNED details = {};
  if (GetValue(reinterpret_cast<HMIXEROBJ>(side.mixer), MIXER_OBJECTF_HMIXER, one, &details) != 0) {
    return -1;
  }
  *value = details.dwValue;
  return 0;
}

int32_t AudioMixerManager::SetValue(const Side& side, const std::optional<DWORD> Line::*control,
                                    const char* missing, uint32_t value) const {
  std::lock_guard guard(*lock_);
  const std::optional<DWORD> control_id = FindControl(side, control, missing);
  if (!control_id) return -1;
  MIXERCONTROLDETAILS_UNSIGNED one = {value};
  MIXERCONTROLDETAILS details = {sizeof(details), *control_id, 1, 0, sizeof(one), &one};
  const MMRESULT result =
      mixerSetControlDetails(reinterpret_cast<HMIXEROBJ>(side.mixer), &details,
                             MIXER_OBJECTF_HMIXER | MIXER_SETCONTROLDETAILSF_VALUE);
  if (result == MMSYSERR_NOERROR) return 0;
  trace_.Warning("mixerSetControlDetails(MIXER_GETCONTROLDETAILSF_VALUE) failed (err=%d)",
                 static_cast<int>(result));
  return -1;
}

int32_t AudioMixerManager::GetSwitch(const Side& side, const std::optional<DWORD> Line::*control,
                                     const char* missing, bool* on) const {
  uint32_t value = 0;
  if (GetValue(side, control, missing, &value) != 0) return -1;
  *on = value != 0;
  return 0;
}

int32_t AudioMixerManager::SpeakerVolumeIsAvailable(bool* available) const {
  return IsAvailable(speaker_, &Line::volume, available);
}
int32_t AudioMixerManager::SpeakerMuteIsAvailable(bool* available) const {
  return IsAvailable(speaker_, &Line::mute, available);
}
int32_t AudioMixerManager::MicrophoneVolumeIsAvailable(bool* available) const {
  return IsAvailable(microphone_, &Line::volume, available);
}
int32_t AudioMixerManager::MicrophoneMuteIsAvailable(bool* available) const {
  return IsAvailable(microphone_, &Line::mute, available);
}
int32_t AudioMixerManager::MicrophoneBoostIsAvailable(bool* available) const {
  return IsAvailable(microphone_, &Line::boost, available);
}

template <typename Value>
int32_t AudioMixerManager::ReadVolumeRange(const Side& side, DWORD (*read)(const MIXERCONTROLW&),
                                           Value* value) const {
  MIXERCONTROLW control;
  if (DescribeVolume(side, &control) != 0) return -1;
  *value = static_cast<Value>(read(control));
  return 0;
}

int32_t AudioMixerManager::MaxSpeakerVolume(uint32_t* volume) const {
  return ReadVolumeRange(speaker_, Maximum, volume);
}
int32_t AudioMixerManager::MinSpeakerVolume(uint32_t* volume) const {
  return ReadVolumeRange(speaker_, Minimum, volume);
}
int32_t AudioMixerManager::SpeakerVolumeStepSize(uint16_t* step) const {
  return ReadVolumeRange(speaker_, Steps, step);
}
int32_t AudioMixerManager::MaxMicrophoneVolume(uint32_t* volume) const {
  return ReadVolumeRange(microphone_, Maximum, volume);
}
int32_t AudioMixerManager::MinMicrophoneVolume(uint32_t* volume) const {
  return ReadVolumeRange(microphone_, Minimum, volume);
}
int32_t AudioMixerManager::MicrophoneVolumeStepSize(uint16_t* step) const {
  return ReadVolumeRange(microphone_, Steps, step);
}

int32_t AudioMixerManager::SetSpeakerMute(bool enable) {
  return SetValue(speaker_, &Line::mute, kNoSpeakerMute, enable);
}
int32_t AudioMixerManager::SpeakerMute(bool* enabled) const {
  return GetSwitch(speaker_, &Line::mute, kNoSpeakerMute, enabled);
}

int32_t AudioMixerManager::SetMicrophoneVolume(uint32_t volume) {
  return SetValue(microphone_, &Line::volume, kNoMicrophoneVolume, volume);
}
int32_t AudioMixerManager::MicrophoneVolume(uint32_t* volume) const {
  return GetValue(microphone_, &Line::volume, kNoMicrophoneVolume, volume);
}
int32_t AudioMixerManager::SetMicrophoneMute(bool enable) {
  return SetValue(microphone_, &Line::mute, kNoMicrophoneMute, enable);
}
int32_t AudioMixerManager::MicrophoneMute(bool* enabled) const {
  return GetSwitch(microphone_, &Line::mute, kNoMicrophoneMute, enabled);
}
int32_t AudioMixerManager::SetMicrophoneBoost(bool enable) {
  return SetValue(microphone_, &Line::boost, kNoMicrophoneBoost, enable);
}
int32_t AudioMixerManager::MicrophoneBoost(bool* enabled) const {
  return GetSwitch(microphone_, &Line::boost, kNoMicrophoneBoost, enabled);
}

}  // namespace OrvanRTC
