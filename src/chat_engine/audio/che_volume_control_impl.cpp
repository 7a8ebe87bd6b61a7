// Volumes between the engine's scale (0 to 255) and the device's.
#include "chat_engine/audio/che_volume_control_impl.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kInvalidArgument = 8005;
constexpr int32_t kNoStereoPlayout = 8040;
constexpr int32_t kNoMaximumVolume = 9002;
constexpr int32_t kVolumeNotAccessible = 9006;
constexpr uint32_t kMaxVolume = 255;

uint32_t ToDevice(uint32_t volume, uint32_t max) { return (volume * max + 127) / kMaxVolume; }
uint32_t FromDevice(uint32_t volume, uint32_t max) { return (volume * kMaxVolume + max / 2) / max; }

}  // namespace

ChEVolumeControlImpl::ChEVolumeControlImpl(ChESharedData* shared) : shared_(*shared) {
  Trace::Add(kTraceMemory, kModuleAudioEngine, shared_.instance_id(),
             "ChEVolumeControlImpl::ChEVolumeControlImpl() - ctor");
}

ChEVolumeControlImpl::~ChEVolumeControlImpl() {
  Trace::Add(kTraceMemory, kModuleAudioEngine, shared_.instance_id(),
             "ChEVolumeControlImpl::~ChEVolumeControlImpl() - dtor");
}

bool ChEVolumeControlImpl::Begin(const char* trace, const char* operation) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(), "%s", trace);
  return shared_.statistics().RequireInitialized(operation);
}

int32_t ChEVolumeControlImpl::Fail(int32_t code, const char* message) {
  shared_.statistics().SetLastError(code, kTraceError, message);
  return -1;
}

int32_t ChEVolumeControlImpl::Answer(const char* format_name, uint32_t value) {
  Trace::Add(kTraceInfo, kModuleAudioEngine, shared_.instance_id(), "%s%d", format_name,
             static_cast<int32_t>(value));
  return 0;
}

int32_t ChEVolumeControlImpl::SetSpeakerVolume(uint32_t volume) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetSpeakerVolume(volume=%u)", volume);
  if (!shared_.statistics().RequireInitialized("SetSpeakerVolume")) return -1;
  if (volume > kMaxVolume) return Fail(kInvalidArgument, "SetSpeakerVolume() invalid argument");
  uint32_t max = 0;
  if (shared_.device()->MaxSpeakerVolume(&max) != 0) {
    return Fail(kNoMaximumVolume, "SetSpeakerVolume() failed to get max volume");
  }
  if (shared_.device()->SetSpeakerVolume(ToDevice(volume, max)) != 0) {
    return Fail(kNoMaximumVolume, "SetSpeakerVolume() failed to set speaker volume");
  }
  return 0;
}

int32_t ChEVolumeControlImpl::GetSpeakerVolume(uint32_t* volume) {
  if (!Begin("GetSpeakerVolume()", "GetSpeakerVolume")) return -1;
  uint32_t device_volume = 0, max = 0;
  if (shared_.device()->SpeakerVolume(&device_volume) != 0) {
    return Fail(kVolumeNotAccessible, "GetSpeakerVolume() unable to get speaker volume");
  }
  if (shared_.device()->MaxSpeakerVolume(&max) != 0) {
    return Fail(kVolumeNotAccessible, "GetSpeakerVolume() unable to get max speaker volume");
  }
  *volume = max == 0 ? 0 : FromDevice(device_volume, max);
  return Answer("GetSpeakerVolume() => volume=", *volume);
}

int32_t ChEVolumeControlImpl::SetSystemOutputMute(bool enable) {
  if (!shared_.statistics().RequireInitialized("SetSystemOutputMute")) return -1;
  return shared_.device()->SetSpeakerMute(enable) == 0
             ? 0
             : Fail(kVolumeNotAccessible, "SpeakerMute() unable to Set speaker mute");
}

int32_t ChEVolumeControlImpl::GetSystemOutputMute(bool* enabled) {
  if (!Begin("GetSystemOutputMute(enabled=?)", "GetSystemOutputMute")) return -1;
  if (shared_.device()->SpeakerMute(enabled) != 0) {
    return Fail(kVolumeNotAccessible, "SpeakerMute() unable to get speaker mute state");
  }
  return Answer("GetSystemOutputMute() => ", *enabled);
}

int32_t ChEVolumeControlImpl::SetMicVolume(uint32_t volume) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(), "SetMicVolume(volume=%u)",
             volume);
  if (!shared_.statistics().RequireInitialized("SetMicVolume")) return -1;
  if (volume > kMaxVolume) return Fail(kInvalidArgument, "SetMicVolume() invalid argument");
  uint32_t max = 0, current = 0;
  if (shared_.device()->MaxMicrophoneVolume(&max) != 0) {
    return Fail(kNoMaximumVolume, "SetMicVolume() failed to get max volume");
  }
  if (volume == kMaxVolume) {
    // Some devices go beyond their maximum; full volume must not turn them down.
    if (shared_.device()->MicrophoneVolume(&current) != 0) {
      return Fail(kVolumeNotAccessible, "SetMicVolume() unable to get microphone volume");
    }
    if (current >= max) return 0;
  }
  if (shared_.device()->SetMicrophoneVolume(ToDevice(volume, max)) != 0) {
    return Fail(kNoMaximumVolume, "SetMicVolume() failed to set mic volume");
  }
  return 0;
}

int32_t ChEVolumeControlImpl::GetMicVolume(uint32_t* volume) {
  if (!Begin("GetMicVolume()", "GetMicVolume")) return -1;
  uint32_t device_volume = 0, max = 0;
  if (shared_.device()->MicrophoneVolume(&device_volume) != 0) {
    return Fail(kVolumeNotAccessible, "GetMicVolume() unable to get microphone volume");
  }
  if (shared_.device()->MaxMicrophoneVolume(&max) != 0) {
    return Fail(kVolumeNotAccessible, "GetMicVolume() unable to get max microphone volume");
  }
  *volume = device_volume < max ? FromDevice(device_volume, max) : kMaxVolume;
  return Answer("GetMicVolume() => volume=", *volume);
}

int32_t ChEVolumeControlImpl::SetInputMute(bool enable) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(), "SetInputMute(enable=%d)",
             enable);
  return shared_.statistics().RequireInitialized("SetInputMute") ? 0 : -1;
}

int32_t ChEVolumeControlImpl::GetInputMute(bool* enabled) {
  if (!Begin("GetInputMute()", "GetInputMute")) return -1;
  return Answer("GetInputMute() => enabled = ", *enabled);
}

int32_t ChEVolumeControlImpl::SetSystemInputMute(bool enable) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetSystemInputMute(enabled=%d)", enable);
  if (!shared_.statistics().RequireInitialized("SetSystemInputMute")) return -1;
  return shared_.device()->SetMicrophoneMute(enable) == 0
             ? 0
             : Fail(kVolumeNotAccessible, "MicrophoneMute() unable to set microphone mute state");
}

int32_t ChEVolumeControlImpl::GetSystemInputMute(bool* enabled) {
  if (!Begin("GetSystemInputMute(enabled=?)", "GetSystemInputMute")) return -1;
  if (shared_.device()->MicrophoneMute(enabled) != 0) {
    return Fail(kVolumeNotAccessible, "MicrophoneMute() unable to get microphone mute state");
  }
  return Answer("GetSystemInputMute() => ", *enabled);
}

// The engine measures levels elsewhere; these queries have fixed answers.

int32_t ChEVolumeControlImpl::GetSpeechInputLevel(uint32_t* level) {
  if (!Begin("GetSpeechInputLevel()", "GetSpeechInputLevel")) return -1;
  return Answer("GetSpeechInputLevel() => ", *level = 0);
}

int32_t ChEVolumeControlImpl::GetSpeechOutputLevel(uint32_t*) {
  return Begin("GetSpeechOutputLevel(level=?)", "GetSpeechOutputLevel") ? 0 : -1;
}

int32_t ChEVolumeControlImpl::GetSpeechInputLevelFullRange(uint32_t* level) {
  if (!Begin("GetSpeechInputLevelFullRange(level=?)", "GetSpeechInputLevelFullRange")) return -1;
  return Answer("GetSpeechInputLevelFullRange() => ", *level = 0);
}

int32_t ChEVolumeControlImpl::GetSpeechOutputLevelFullRange(uint32_t*) {
  Begin("GetSpeechOutputLevelFullRange(level=?)", "GetSpeechOutputLevelFullRange");
  return -1;
}

int32_t ChEVolumeControlImpl::SetChannelOutputVolumeScaling(float scaling) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetChannelOutputVolumeScaling(scaling=%3.2f)", static_cast<double>(scaling));
  if (shared_.statistics().RequireInitialized("SetChannelOutputVolumeScaling") &&
      !(scaling >= 0 && scaling <= 10)) {
    Fail(kInvalidArgument, "SetChannelOutputVolumeScaling() invalid parameter");
  }
  return -1;
}

int32_t ChEVolumeControlImpl::GetChannelOutputVolumeScaling(float*) {
  Begin("GetChannelOutputVolumeScaling(scaling=?)", "GetChannelOutputVolumeScaling");
  return -1;
}

bool ChEVolumeControlImpl::StereoPlayoutIsAvailable() {
  bool available = false;
  shared_.device()->StereoPlayoutIsAvailable(&available);
  return available;
}

int32_t ChEVolumeControlImpl::SetOutputVolumePan(float left, float right) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetOutputVolumePan(left=%2.1f, right=%2.1f)", static_cast<double>(left),
             static_cast<double>(right));
  if (!shared_.statistics().RequireInitialized("SetOutputVolumePan")) return -1;
  if (!StereoPlayoutIsAvailable()) {
    return Fail(kNoStereoPlayout, "SetOutputVolumePan() stereo playout not supported");
  }
  if (!(left >= 0 && left <= 1 && right >= 0 && right <= 1)) {
    Fail(kInvalidArgument, "SetOutputVolumePan() invalid parameter");
  }
  return -1;
}

int32_t ChEVolumeControlImpl::GetOutputVolumePan(float*, float*) {
  if (Begin("GetOutputVolumePan(left=?, right=?)", "GetOutputVolumePan") &&
      !StereoPlayoutIsAvailable()) {
    Fail(kNoStereoPlayout, "GetOutputVolumePan() stereo playout not supported");
  }
  return -1;
}

}  // namespace OrvanRTC
