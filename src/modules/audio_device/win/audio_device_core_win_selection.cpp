// Which endpoints the Core Audio device uses, and which ones come and go.
#include "modules/audio_device/win/audio_device_core_win.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr uint16_t kDefaultCommunicationIndex = 0xFFFF;

}  // namespace

int16_t AudioDeviceWindowsCore::CountDevices(EDataFlow flow) const {
  std::lock_guard guard(*lock_);
  return static_cast<int16_t>(endpoints_.Count(flow));
}

int16_t AudioDeviceWindowsCore::PlayoutDevices() { return CountDevices(eRender); }
int16_t AudioDeviceWindowsCore::RecordingDevices() { return CountDevices(eCapture); }

int32_t AudioDeviceWindowsCore::DeviceName(const Direction& direction, uint16_t index, char* name,
                                           char* guid) const {
  if (!name) return -1;
  std::lock_guard guard(*lock_);
  ComPointer<IMMDevice> device;
  if (index == kDefaultCommunicationIndex) {
    device = endpoints_.Default(direction.flow, eCommunications);
  } else if (index < endpoints_.Count(direction.flow)) {
    device = endpoints_.ByIndex(direction.flow, index);
  }
  if (!device) return -1;
  std::string text;
  endpoints_.ReadName(*device.get(), &text);
  CopyDeviceText(text, name);
  const bool has_id = endpoints_.ReadId(*device.get(), &text);
  if (guid) CopyDeviceText(text, guid);
  return has_id ? 0 : -1;
}

int32_t AudioDeviceWindowsCore::PlayoutDeviceName(uint16_t index, char* name, char* guid) {
  return DeviceName(playout_, index, name, guid);
}

int32_t AudioDeviceWindowsCore::RecordingDeviceName(uint16_t index, char* name, char* guid) {
  return DeviceName(recording_, index, name, guid);
}

int32_t AudioDeviceWindowsCore::ReadText(const std::string& text, char* out) const {
  std::lock_guard guard(*lock_);
  CopyDeviceText(text, out);
  return 0;
}

int32_t AudioDeviceWindowsCore::PlayoutDeviceId(char* id) { return ReadText(playout_.id, id); }
int32_t AudioDeviceWindowsCore::RecordingDeviceId(char* id) { return ReadText(recording_.id, id); }

int32_t AudioDeviceWindowsCore::CurrentPlayoutDeviceName(char* name) {
  return ReadText(playout_.name, name);
}

int32_t AudioDeviceWindowsCore::CurrentRecordingDeviceName(char* name) {
  return ReadText(recording_.name, name);
}

int32_t AudioDeviceWindowsCore::Select(Direction& direction, uint16_t index) {
  std::lock_guard guard(*lock_);
  if (direction.initialized) return -1;
  const int32_t count = endpoints_.Count(direction.flow);
  if (index >= count) {
    trace_.Error("device index is out of range [0,%u]", static_cast<unsigned>(count - 1));
    return -1;
  }
  direction.endpoint = endpoints_.ByIndex(direction.flow, index);
  if (!direction.endpoint) return -1;
  endpoints_.ReadName(*direction.endpoint.get(), &direction.name);
  endpoints_.ReadId(*direction.endpoint.get(), &direction.id);
  direction.is_chosen = true;
  return 0;
}

int32_t AudioDeviceWindowsCore::Select(Direction& direction, const char* id) {
  if (!id) return -1;
  std::lock_guard guard(*lock_);
  if (direction.initialized) return -1;
  direction.id.clear();
  const std::string wanted = WideToDeviceText(Utf8ToWide(id).c_str());
  const ComPointer<IMMDevice> endpoint = endpoints_.ById(direction.flow, wanted);
  if (!endpoint) return -1;
  direction.endpoint = endpoint;
  direction.id = wanted;
  endpoints_.ReadName(*endpoint.get(), &direction.name);
  direction.is_chosen = true;
  return 0;
}

// Keeps the id of the endpoint that has the role now: a later change of the default does not move
// the selection. Needs the lock.
bool AudioDeviceWindowsCore::AcquireDefault(Direction& direction, WindowsDeviceType role) {
  direction.endpoint = endpoints_.Default(direction.flow, EndpointRole(role));
  if (!direction.endpoint) return false;
  endpoints_.ReadName(*direction.endpoint.get(), &direction.name);
  endpoints_.ReadId(*direction.endpoint.get(), &direction.id);
  direction.is_chosen = false;
  return true;
}

int32_t AudioDeviceWindowsCore::Select(Direction& direction, WindowsDeviceType role) {
  std::lock_guard guard(*lock_);
  if (direction.initialized || !AcquireDefault(direction, role)) return -1;
  direction.role = role;
  if (&direction != &playout_ || !loopback_follows_playout_) return 0;
  // Only says that there is one: InitLoopback takes the endpoint for communication.
  loopback_.endpoint = endpoints_.Default(eRender, EndpointRole(role));
  return loopback_.endpoint ? 0 : -1;
}

int32_t AudioDeviceWindowsCore::SetPlayoutDevice(WindowsDeviceType role) {
  return Select(playout_, role);
}
int32_t AudioDeviceWindowsCore::SetPlayoutDevice(const char* id) { return Select(playout_, id); }
int32_t AudioDeviceWindowsCore::SetPlayoutDevice(uint16_t index) { return Select(playout_, index); }

int32_t AudioDeviceWindowsCore::SetRecordingDevice(WindowsDeviceType role) {
  return Select(recording_, role);
}
int32_t AudioDeviceWindowsCore::SetRecordingDevice(const char* id) {
  return Select(recording_, id);
}
int32_t AudioDeviceWindowsCore::SetRecordingDevice(uint16_t index) {
  return Select(recording_, index);
}

// Takes the selected endpoint anew, as it may have gone and come back. One that is gone gives way
// to the default, of which the host hears. It would not hear that a chosen one gave way which only
// could not be looked at. Needs the lock.
bool AudioDeviceWindowsCore::Reacquire(Direction& direction) {
  direction.endpoint.Release();
  const int32_t index = direction.id.empty()
                            ? -1
                            : endpoints_.IndexOf(direction.flow, direction.id, &direction.endpoint);
  if (index >= 0) return true;
  const bool may_be_there = direction.is_chosen && index == CoreAudioEndpoints::kLookFailed;
  const std::string missing = direction.id;
  if (!may_be_there && AcquireDefault(direction, direction.role)) {
    direction.missing_id = missing;
    return true;
  }
  trace_.Error("failed to initialize the %s enpoint device",
               direction.flow == eRender ? "rendering" : "capturing");
  return false;
}

void AudioDeviceWindowsCore::OnDeviceStateChanged(const WCHAR* endpoint_id, DWORD new_state) {
  const std::string id = WideToDeviceText(endpoint_id);
  const char* text = nullptr;
  switch (new_state) {
    case DEVICE_STATE_ACTIVE:
      text = "active";
      break;
    case DEVICE_STATE_DISABLED:
      text = "disabled";
      break;
    case DEVICE_STATE_NOTPRESENT:
      text = "not present";
      break;
    case DEVICE_STATE_UNPLUGGED:
      text = "unplugged";
      break;
    default:
      trace_.Info("audio device state changed %d: '%s'", static_cast<int>(new_state), id.c_str());
      return;
  }
  trace_.Info("audio device %s: '%s'", text, id.c_str());

  std::lock_guard guard(*lock_);
  const int32_t kind = FindChangedKind(id, new_state);
  if (kind < 0) return;
  DeviceChangeRecord record = {kind, static_cast<int32_t>(new_state), {}};
  CopyDeviceText(id, record.id);
  changes_.Add(record);
  device_changed_ = true;
}

// Of the selected endpoints every change counts, also when a start was faster and took another one;
// of others only that they became active.
int32_t AudioDeviceWindowsCore::FindChangedKind(const std::string& endpoint_id, DWORD new_state) {
  for (Direction* direction : {&recording_, &playout_}) {
    if (endpoint_id != direction->id && endpoint_id != direction->missing_id) continue;
    direction->missing_id.clear();
    return direction == &recording_ ? 1 : 0;
  }
  if (new_state != DEVICE_STATE_ACTIVE) return -1;
  if (endpoints_.ById(eCapture, endpoint_id)) return 1;
  return endpoints_.ById(eRender, endpoint_id) ? 0 : -1;
}

int32_t AudioDeviceWindowsCore::SoundDeviceControl(int32_t type, const void* in, uint32_t in_length,
                                                   void* out, uint32_t* out_length) {
  std::lock_guard guard(*lock_);
  return changes_.Control(type, in, in_length, out, out_length);
}

}  // namespace OrvanRTC
