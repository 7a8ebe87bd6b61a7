#include "chat_engine/audio/sound_direction.h"

#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

void ChoosePlayoutChannels(AudioDeviceModule* device, Reporter& report) {
  bool stereo = false;
  device->StereoPlayoutIsAvailable(&stereo);
  report.WarnIf(device->SetStereoPlayout(stereo) != 0, kDeviceOperationFailed,
                "SetPlayoutDevice() failed to set stereo playout mode");
}

void ChooseRecordingChannels(AudioDeviceModule* device, Reporter& report) {
  bool stereo = false;
  report.WarnIf(device->StereoRecordingIsAvailable(&stereo) != 0, kDeviceOperationFailed,
                "StereoRecordingIsAvailable() failed to query stereo recording");
  report.Info("%s:SetStereoRecording, stereo recording=%d",
              "OrvanRTC::ChEHardwareImpl::SetRecordingDevicePart2", stereo);
  report.WarnIf(device->SetStereoRecording(stereo) != 0, kDeviceOperationFailed,
                "SetRecordingDevice() failed to set mono recording mode");
}

}  // namespace

struct SoundDirection::Kind {
  const char* setter;  // that the host knows
  const char* stream;
  const char* part;  // whose volume is opened with the device
  const char* side;

  bool (AudioDeviceModule::*runs)() const;
  int32_t (AudioDeviceModule::*init)();
  int32_t (AudioDeviceModule::*start)();
  int32_t (AudioDeviceModule::*stop)();
  int32_t (AudioDeviceModule::*get_id)(char* id);
  int32_t (AudioDeviceModule::*select_id)(const char* id);
  int32_t (AudioDeviceModule::*select_index)(uint16_t index);
  int32_t (AudioDeviceModule::*select_role)(WindowsDeviceType role);
  int32_t (AudioDeviceModule::*part_is_available)(bool* available);
  int32_t (AudioDeviceModule::*open_part)();
  void (*choose_channels)(AudioDeviceModule* device, Reporter& report);

  AudioEngineError refused;       // by a change
  AudioEngineError not_selected;  // at the start
  AudioEngineError no_part;
  AudioEventCode not_opened;
};

const SoundDirection::Kind SoundDirection::kPlayout = {
    .setter = "SetPlayoutDevice()",
    .stream = "playout",
    .part = "speaker",
    .side = "output",
    .runs = &AudioDeviceModule::Playing,
    .init = &AudioDeviceModule::InitPlayout,
    .start = &AudioDeviceModule::StartPlayout,
    .stop = &AudioDeviceModule::StopPlayout,
    .get_id = &AudioDeviceModule::PlayoutDeviceId,
    .select_id = &AudioDeviceModule::SetPlayoutDevice,
    .select_index = &AudioDeviceModule::SetPlayoutDevice,
    .select_role = &AudioDeviceModule::SetPlayoutDevice,
    .part_is_available = &AudioDeviceModule::SpeakerIsAvailable,
    .open_part = &AudioDeviceModule::InitSpeaker,
    .choose_channels = ChoosePlayoutChannels,
    .refused = kDeviceOperationFailed,
    .not_selected = kDeviceModuleFailed,
    .no_part = kSpeakerNotAccessible,
    .not_opened = kInitPlayoutFailed,
};

const SoundDirection::Kind SoundDirection::kRecording = {
    .setter = "SetRecordingDevice()",
    .stream = "recording",
    .part = "microphone",
    .side = "input",
    .runs = &AudioDeviceModule::Recording,
    .init = &AudioDeviceModule::InitRecording,
    .start = &AudioDeviceModule::StartRecording,
    .stop = &AudioDeviceModule::StopRecording,
    .get_id = &AudioDeviceModule::RecordingDeviceId,
    .select_id = &AudioDeviceModule::SetRecordingDevice,
    .select_index = &AudioDeviceModule::SetRecordingDevice,
    .select_role = &AudioDeviceModule::SetRecordingDevice,
    .part_is_available = &AudioDeviceModule::MicrophoneIsAvailable,
    .open_part = &AudioDeviceModule::InitMicrophone,
    .choose_channels = ChooseRecordingChannels,
    .refused = kDeviceModuleFailed,
    .not_selected = kDeviceOperationFailed,
    .no_part = kMicrophoneNotAccessible,
    .not_opened = kInitRecordingFailed,
};

bool SoundDirection::Runs() const { return (device_->*kind_.runs)(); }

int32_t SoundDirection::Start() {
  const int32_t error = (device_->*kind_.init)();
  return error != 0 ? error : (device_->*kind_.start)();
}

int32_t SoundDirection::StartUnlocked() {
  const int32_t error = (device_->*kind_.init)();
  if (error != 0) return error;
  device_lock_.Leave();
  const int32_t result = (device_->*kind_.start)();
  device_lock_.Enter();
  return wanted && !Runs() ? result : 0;
}

int32_t SoundDirection::Stop() { return (device_->*kind_.stop)(); }

std::string SoundDirection::DeviceId() const {
  char id[kDeviceTextSize] = {};
  return (device_->*kind_.get_id)(id) == 0 ? id : "";
}

// The host's own device has neither name nor role: with it in use they choose one of the machine's,
// for the time after it.

int32_t SoundDirection::Select(const std::string& id) {
  if (device_->UsesExternalDevice()) {
    chosen_device = id;
    return 0;
  }
  const int32_t result = (device_->*kind_.select_id)(id.c_str());
  if (result == 0) chosen_device = DeviceId();
  return result;
}

int32_t SoundDirection::Select(int32_t number) {
  if (number == kDefaultCommunicationDevice || number == kDefaultDevice) {
    chosen_device.clear();
    const auto role = static_cast<WindowsDeviceType>(number);
    if (!device_->UsesExternalDevice() && (device_->*kind_.select_role)(role) != 0) return -1;
    role_ = role;
    return 0;
  }
  // An index that the module's 16 bits cannot hold names no device.
  if (number < 0 || number > UINT16_MAX ||
      (device_->*kind_.select_index)(static_cast<uint16_t>(number)) != 0) {
    return -1;
  }
  if (!device_->UsesExternalDevice()) chosen_device = DeviceId();
  return 0;
}

int32_t SoundDirection::SelectDefault() { return Select(role_); }

int32_t SoundDirection::SelectTested() {
  return tested_device.empty() ? SelectDefault() : Select(tested_device);
}

void SoundDirection::Prepare(int32_t selected, const char* caller, const char* choice,
                             TraceLevel missing) {
  const std::string part = kind_.part;
  const auto warn = [&](AudioEngineError error, const std::string& what, TraceLevel level) {
    report_.Warn(error, std::string(caller) + " " + what, level);
  };
  if (selected != 0) {
    warn(kind_.not_selected,
         std::string("failed to set the ") + choice + " " + kind_.side + " device",
         kTraceDebugInfo);
  }
  const std::string anyway = ", trying to initialize " + part + " anyway";
  bool available = false;
  if ((device_->*kind_.part_is_available)(&available) != 0) {
    warn(kind_.no_part, "failed to check " + part + " availability" + anyway, kTraceDebugInfo);
  } else if (!available) {
    warn(kind_.no_part, part + " not available" + anyway, missing);
  }
  if ((device_->*kind_.open_part)() != 0) {
    warn(kind_.no_part, "failed to initialize the " + part, missing);
  }
}

int32_t SoundDirection::Resume(bool chosen_is_there) {
  const std::string chosen = chosen_device;
  int32_t error = 0;
  if (!chosen.empty()) {
    if (Select(chosen) != 0) {
      error = chosen_is_there ? kind_.not_opened : 0;
    } else if (!wanted || (error = StartUnlocked()) == 0) {
      return 0;
    }
  }
  SelectDefault();
  chosen_device = chosen;
  const int32_t default_error = wanted ? StartUnlocked() : 0;
  return error != 0 ? error : default_error;
}

bool SoundDirection::TakeFailure() {
  if (!wanted) return true;
  Stop();
  return next_try_ms == 0;
}

void SoundDirection::KeepRunning(int64_t now_ms) {
  constexpr int64_t kTryIntervalMs = 2000;
  if (!wanted || now_ms < next_try_ms) return;
  if (Runs()) {
    next_try_ms = 0;
    return;
  }
  next_try_ms = now_ms + kTryIntervalMs;
  // When a chosen device came back, it may have failed, and the default one as well.
  chosen_device.empty() || DeviceId() == chosen_device ? StartUnlocked() : Resume(false);
  if (next_try_ms != 0) next_try_ms = TickTime::NowMs() + kTryIntervalMs;
}

int32_t SoundDirection::Change(const std::function<int32_t()>& select) {
  const bool start = Runs() || wanted;
  const std::string old_device = DeviceId(), old_choice = chosen_device;
  next_try_ms = 0;
  if (start) {
    report_.DebugInfo("%s device is modified while %s is active...", kind_.setter, kind_.stream);
    if (Stop() == -1) {
      return report_.Fail(kDeviceModuleFailed,
                          std::string(kind_.setter) + " unable to stop " + kind_.stream);
    }
  }
  if (Move(select, start) == 0) return 0;
  const auto select_old = [&] { return old_device.empty() ? SelectDefault() : Select(old_device); };
  if (start) {
    Move(select_old, start);
  } else {
    select_old();
  }
  chosen_device = old_choice;
  return -1;
}

int32_t SoundDirection::Move(const std::function<int32_t()>& select, bool start) {
  const std::string setter = kind_.setter;
  if (select() != 0) {
    return report_.Fail(kind_.refused, setter + " unable to set the " + kind_.stream + " device");
  }
  report_.WarnIf((device_->*kind_.open_part)() != 0, kind_.no_part,
                 setter + " cannot access " + kind_.part);
  kind_.choose_channels(device_, report_);
  if (!start) return 0;

  report_.DebugInfo("%s %s is now being restored...", kind_.setter, kind_.stream);
  if ((device_->*kind_.init)() != 0) {
    report_.Error("%s failed to initialize %s", kind_.setter, kind_.stream);
    return -1;
  }
  if ((device_->*kind_.start)() != 0) {
    report_.Error("%s failed to start %s", kind_.setter, kind_.stream);
    return -1;
  }
  return 0;
}

}  // namespace OrvanRTC
