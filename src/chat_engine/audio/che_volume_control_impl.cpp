// Volumes between the engine's scale (0 to 255) and the device's.
#include "chat_engine/audio/che_volume_control_impl.h"

namespace OrvanRTC {
namespace {

// Translates volumes between the engine's fixed scale, whose top is this value, and the device's
// own, whose top is read from the module when a volume is set or asked for. Volume setters go
// through ToDevice and volume getters through FromDevice, while system mutes are passed on as they
// are. Public calls check that the engine is initialised before using the module. Getters with a
// value to give finish in Answer, which logs it and returns 0.
constexpr uint32_t kMaxVolume = 255;

// Adding 127, about half of 255, rounds to the nearest step instead of down. With max 100, a
// volume of 128 gives (12800 + 127) / 255 = 50. The arithmetic is 32-bit, so volume * max must
// stay below 2^32; a max of 65535 leaves ample room.
uint32_t ToDevice(uint32_t volume, uint32_t max) { return (volume * max + 127) / kMaxVolume; }
// The inverse, rounded by half of max: 50 of 100 gives (12750 + 50) / 100 = 128, the value that
// ToDevice started from. max must not be 0, which the callers rule out before the division.
uint32_t FromDevice(uint32_t volume, uint32_t max) { return (volume * kMaxVolume + max / 2) / max; }

}  // namespace

ChEVolumeControlImpl::ChEVolumeControlImpl(ChESharedData* shared)
    : shared_(*shared), report_(shared->report()) {
  report_.Memory("ChEVolumeControlImpl::ChEVolumeControlImpl() - ctor");
}

ChEVolumeControlImpl::~ChEVolumeControlImpl() {
  report_.Memory("ChEVolumeControlImpl::~ChEVolumeControlImpl() - dtor");
}

// The text goes in as an argument, not as the format, so a percent sign in it has no effect.
// Values print as signed, and a bool shows as 0 or 1.
int32_t ChEVolumeControlImpl::Answer(const char* format_name, uint32_t value) {
  report_.Info("%s%d", format_name, static_cast<int32_t>(value));
  return 0;
}

int32_t ChEVolumeControlImpl::SetSpeakerVolume(uint32_t volume) {
  report_.ApiCall("SetSpeakerVolume(volume=%u)", volume);
  if (!report_.RequireInitialized("SetSpeakerVolume")) return -1;
  // Checked before the module is asked, and refused rather than cut to 255.
  if (volume > kMaxVolume) {
    return report_.Fail(kInvalidArgument, "SetSpeakerVolume() invalid argument");
  }
  uint32_t max = 0;
  if (shared_.device()->MaxSpeakerVolume(&max) != 0) {
    return report_.Fail(kNoMaximumVolume, "SetSpeakerVolume() failed to get max volume");
  }
  if (shared_.device()->SetSpeakerVolume(ToDevice(volume, max)) != 0) {
    return report_.Fail(kNoMaximumVolume, "SetSpeakerVolume() failed to set speaker volume");
  }
  return 0;
}

int32_t ChEVolumeControlImpl::GetSpeakerVolume(uint32_t* volume) {
  if (!report_.Begin("GetSpeakerVolume()", "GetSpeakerVolume")) return -1;
  uint32_t device_volume = 0, max = 0;
  if (shared_.device()->SpeakerVolume(&device_volume) != 0) {
    return report_.Fail(kVolumeNotAccessible, "GetSpeakerVolume() unable to get speaker volume");
  }
  // A maximum of 0 would divide by zero in FromDevice, so the volume is then given as 0.
  if (shared_.device()->MaxSpeakerVolume(&max) != 0) {
    return report_.Fail(kVolumeNotAccessible,
                        "GetSpeakerVolume() unable to get max speaker volume");
  }
  *volume = max == 0 ? 0 : FromDevice(device_volume, max);
  return Answer("GetSpeakerVolume() => volume=", *volume);
}

int32_t ChEVolumeControlImpl::SetSystemOutputMute(bool enable) {
  if (!report_.RequireInitialized("SetSystemOutputMute")) return -1;
  return shared_.device()->SetSpeakerMute(enable) == 0
             ? 0
             : report_.Fail(kVolumeNotAccessible, "SpeakerMute() unable to Set speaker mute");
}

int32_t ChEVolumeControlImpl::GetSystemOutputMute(bool* enabled) {
  if (!report_.Begin("GetSystemOutputMute(enabled=?)", "GetSystemOutputMute")) return -1;
  if (shared_.device()->SpeakerMute(enabled) != 0) {
    return report_.Fail(kVolumeNotAccessible, "SpeakerMute() unable to get speaker mute state");
  }
  return Answer("GetSystemOutputMute() => ", *enabled);
}

int32_t ChEVolumeControlImpl::SetMicVolume(uint32_t volume) {
  report_.ApiCall("SetMicVolume(volume=%u)", volume);
  if (!report_.RequireInitialized("SetMicVolume")) return -1;
  if (volume > kMaxVolume) return report_.Fail(kInvalidArgument, "SetMicVolume() invalid argument");
  uint32_t max = 0, current = 0;
  if (shared_.device()->MaxMicrophoneVolume(&max) != 0) {
    return report_.Fail(kNoMaximumVolume, "SetMicVolume() failed to get max volume");
  }
  // Only the top value needs the current setting, so lower volumes cost no extra query. With a
  // maximum of 100 and a device at 120, the call succeeds and leaves the 120 alone.
  if (volume == kMaxVolume) {
    // Some devices go beyond their maximum; full volume must not turn them down.
    if (shared_.device()->MicrophoneVolume(&current) != 0) {
      return report_.Fail(kVolumeNotAccessible, "SetMicVolume() unable to get microphone volume");
    }
    if (current >= max) return 0;
  }
  if (shared_.device()->SetMicrophoneVolume(ToDevice(volume, max)) != 0) {
    return report_.Fail(kNoMaximumVolume, "SetMicVolume() failed to set mic volume");
  }
  return 0;
}

int32_t ChEVolumeControlImpl::GetMicVolume(uint32_t* volume) {
  if (!report_.Begin("GetMicVolume()", "GetMicVolume")) return -1;
  uint32_t device_volume = 0, max = 0;
  if (shared_.device()->MicrophoneVolume(&device_volume) != 0) {
    return report_.Fail(kVolumeNotAccessible, "GetMicVolume() unable to get microphone volume");
  }
  // A device volume at or beyond the maximum is given as 255: 120 of 100 would otherwise come out
  // as 306. The same test keeps a maximum of 0 away from the division.
  if (shared_.device()->MaxMicrophoneVolume(&max) != 0) {
    return report_.Fail(kVolumeNotAccessible, "GetMicVolume() unable to get max microphone volume");
  }
  *volume = device_volume < max ? FromDevice(device_volume, max) : kMaxVolume;
  return Answer("GetMicVolume() => volume=", *volume);
}

int32_t ChEVolumeControlImpl::SetInputMute(bool enable) {
  report_.ApiCall("SetInputMute(enable=%d)", enable);
  // No mute is stored or sent to the device; 0 means just that the engine is initialised.
  return report_.RequireInitialized("SetInputMute") ? 0 : -1;
}

int32_t ChEVolumeControlImpl::GetInputMute(bool* enabled) {
  if (!report_.Begin("GetInputMute()", "GetInputMute")) return -1;
  return Answer("GetInputMute() => enabled = ", *enabled);
}

int32_t ChEVolumeControlImpl::SetSystemInputMute(bool enable) {
  report_.ApiCall("SetSystemInputMute(enabled=%d)", enable);
  if (!report_.RequireInitialized("SetSystemInputMute")) return -1;
  return shared_.device()->SetMicrophoneMute(enable) == 0
             ? 0
             : report_.Fail(kVolumeNotAccessible,
                            "MicrophoneMute() unable to set microphone mute state");
}

int32_t ChEVolumeControlImpl::GetSystemInputMute(bool* enabled) {
  if (!report_.Begin("GetSystemInputMute(enabled=?)", "GetSystemInputMute")) return -1;
  if (shared_.device()->MicrophoneMute(enabled) != 0) {
    return report_.Fail(kVolumeNotAccessible,
                        "MicrophoneMute() unable to get microphone mute state");
  }
  return Answer("GetSystemInputMute() => ", *enabled);
}

// The engine measures levels elsewhere; these queries have fixed answers.

int32_t ChEVolumeControlImpl::GetSpeechInputLevel(uint32_t* level) {
  if (!report_.Begin("GetSpeechInputLevel()", "GetSpeechInputLevel")) return -1;
  // The assignment inside the call both fills the caller's level and logs it as 0.
  return Answer("GetSpeechInputLevel() => ", *level = 0);
}

int32_t ChEVolumeControlImpl::GetSpeechOutputLevel(uint32_t*) {
  // The caller's level is left as it was, even when the answer is 0.
  return report_.Begin("GetSpeechOutputLevel(level=?)", "GetSpeechOutputLevel") ? 0 : -1;
}

int32_t ChEVolumeControlImpl::GetSpeechInputLevelFullRange(uint32_t* level) {
  if (!report_.Begin("GetSpeechInputLevelFullRange(level=?)", "GetSpeechInputLevelFullRange")) {
    return -1;
  }
  return Answer("GetSpeechInputLevelFullRange() => ", *level = 0);
}

int32_t ChEVolumeControlImpl::GetSpeechOutputLevelFullRange(uint32_t*) {
  // Called for its trace and error report; the result is -1 in both cases.
  report_.Begin("GetSpeechOutputLevelFullRange(level=?)", "GetSpeechOutputLevelFullRange");
  return -1;
}

int32_t ChEVolumeControlImpl::SetChannelOutputVolumeScaling(float scaling) {
  report_.ApiCall("SetChannelOutputVolumeScaling(scaling=%3.2f)", static_cast<double>(scaling));
  // Negating the range test, rather than testing for < 0 or > 10, also catches NaN, which fails
  // both comparisons. The result is -1 for values in range too; only the reported error tells them
  // apart.
  if (report_.RequireInitialized("SetChannelOutputVolumeScaling") &&
      !(scaling >= 0 && scaling <= 10)) {
    report_.Fail(kInvalidArgument, "SetChannelOutputVolumeScaling() invalid parameter");
  }
  return -1;
}

int32_t ChEVolumeControlImpl::GetChannelOutputVolumeScaling(float*) {
  report_.Begin("GetChannelOutputVolumeScaling(scaling=?)", "GetChannelOutputVolumeScaling");
  return -1;
}

bool ChEVolumeControlImpl::StereoPlayoutIsAvailable() {
  // Starts as false so that stereo counts as missing if the module leaves it unwritten.
  bool available = false;
  shared_.device()->StereoPlayoutIsAvailable(&available);
  return available;
}

int32_t ChEVolumeControlImpl::SetOutputVolumePan(float left, float right) {
  report_.ApiCall("SetOutputVolumePan(left=%2.1f, right=%2.1f)", static_cast<double>(left),
                  static_cast<double>(right));
  if (!report_.RequireInitialized("SetOutputVolumePan")) return -1;
  // Stereo is tested before the values, so without it even bad values are reported as
  // kNoStereoPlayout.
  if (!StereoPlayoutIsAvailable()) {
    return report_.Fail(kNoStereoPlayout, "SetOutputVolumePan() stereo playout not supported");
  }
  // Both sides must lie in 0 to 1, ends included; NaN is caught here too.
  if (!(left >= 0 && left <= 1 && right >= 0 && right <= 1)) {
    report_.Fail(kInvalidArgument, "SetOutputVolumePan() invalid parameter");
  }
  return -1;
}

int32_t ChEVolumeControlImpl::GetOutputVolumePan(float*, float*) {
  // && keeps the module from being asked before initialisation. Neither output is written, and the
  // answer is -1 in each case.
  if (report_.Begin("GetOutputVolumePan(left=?, right=?)", "GetOutputVolumePan") &&
      !StereoPlayoutIsAvailable()) {
    report_.Fail(kNoStereoPlayout, "GetOutputVolumePan() stereo playout not supported");
  }
  return -1;
}

}  // namespace OrvanRTC
