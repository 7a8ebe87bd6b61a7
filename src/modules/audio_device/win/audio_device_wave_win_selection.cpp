// Which wave devices are used, and what they are called.
#include <string>
#include <utility>
#include <vector>

#include "modules/audio_device/win/audio_device_wave_win.h"
#include "modules/audio_device/win/core_audio_endpoints.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr uint16_t kFirstDevice = 0xFFFF;

// The id of the endpoint behind an open wave device or an index, or its product name where the
// driver knows none.
template <typename Handle>
std::string EndpointId(MMRESULT (*message)(Handle, UINT, DWORD_PTR, DWORD_PTR), Handle device,
                       const WCHAR* product_name) {
  DWORD size = 0;
  if (message(device, DRV_QUERYFUNCTIONINSTANCEIDSIZE, reinterpret_cast<DWORD_PTR>(&size), 0) ==
      MMSYSERR_NOERROR) {
    std::vector<WCHAR> id(size / sizeof(WCHAR) + 1);
    if (message(device, DRV_QUERYFUNCTIONINSTANCEID, reinterpret_cast<DWORD_PTR>(id.data()),
                size) == MMSYSERR_NOERROR) {
      return WideToDeviceText(id.data());
    }
  }
  return WideToDeviceText(product_name);
}

}  // namespace

int16_t AudioDeviceWindowsWave::PlayoutDevices() {
  return static_cast<int16_t>(waveOutGetNumDevs());
}

int16_t AudioDeviceWindowsWave::RecordingDevices() {
  return static_cast<int16_t>(waveInGetNumDevs());
}

template <typename Capabilities, typename Handle>
int32_t AudioDeviceWindowsWave::DeviceName(const char* call,
                                           MMRESULT (*get_capabilities)(DWORD_PTR, Capabilities*,
                                                                        UINT),
                                           MMRESULT (*message)(Handle, UINT, DWORD_PTR, DWORD_PTR),
                                           uint16_t index, char* name, char* guid) const {
  Capabilities capabilities = {};
  if (!name || !CheckCall(call, get_capabilities(index, &capabilities, sizeof(capabilities)))) {
    return -1;
  }
  CopyDeviceText(WideToDeviceText(capabilities.szPname), name);
  const auto device = reinterpret_cast<Handle>(static_cast<DWORD_PTR>(index));
  if (guid) CopyDeviceText(EndpointId(message, device, capabilities.szPname), guid);
  return 0;
}

int32_t AudioDeviceWindowsWave::PlayoutDeviceName(uint16_t index, char* name, char* guid) {
  if (index == kFirstDevice) index = 0;
  if (index >= waveOutGetNumDevs()) return -1;
  return DeviceName("waveOutGetDevCapsW()", waveOutGetDevCapsW, waveOutMessage, index, name, guid);
}

int32_t AudioDeviceWindowsWave::RecordingDeviceName(uint16_t index, char* name, char* guid) {
  if (index == kFirstDevice) index = 0;
  if (index >= waveInGetNumDevs()) return -1;
  return DeviceName("waveInGetDevCapsW()", waveInGetDevCapsW, waveInMessage, index, name, guid);
}

int32_t AudioDeviceWindowsWave::PlayoutDeviceId(char* id) {
  std::lock_guard guard(*lock_);
  CopyDeviceText(FindChosen(playout_) ? playout_.id : "", id);
  return 0;
}

int32_t AudioDeviceWindowsWave::RecordingDeviceId(char* id) {
  std::lock_guard guard(*lock_);
  CopyDeviceText(FindChosen(recording_) ? recording_.id : "", id);
  return 0;
}

// This device keeps no names.
int32_t AudioDeviceWindowsWave::CurrentPlayoutDeviceName(char* name) {
  CopyDeviceText("", name);
  return 0;
}

int32_t AudioDeviceWindowsWave::CurrentRecordingDeviceName(char* name) {
  CopyDeviceText("", name);
  return 0;
}

// Indices move when a device is unplugged. Of several that bear the same name, the old place
// counts.
template <typename Handle>
bool AudioDeviceWindowsWave::FindChosen(Direction<Handle>& direction) {
  constexpr bool kPlays = std::is_same_v<Handle, HWAVEOUT>;
  if (direction.id.empty()) return false;
  const int count = kPlays ? PlayoutDevices() : RecordingDevices();
  for (int i = 0; i < count; ++i) {
    const auto index = static_cast<uint16_t>((direction.selection.index + i) % count);
    char name[kDeviceTextSize], id[kDeviceTextSize];
    if ((kPlays ? PlayoutDeviceName(index, name, id) : RecordingDeviceName(index, name, id)) == 0 &&
        direction.id == id) {
      direction.selection.index = index;
      return true;
    }
  }
  return false;
}

template <typename Handle, typename Value>
int32_t AudioDeviceWindowsWave::Select(Direction<Handle>& direction, Value value,
                                       UINT device_count) {
  std::lock_guard guard(*lock_);
  if (direction.initialized) return -1;
  if constexpr (std::is_same_v<Value, uint16_t>) {
    if (value >= device_count) {
      trace_.Error("device index is out of range [0,%u]", device_count - 1);
      return -1;
    }
    char name[kDeviceTextSize], id[kDeviceTextSize];
    if ((std::is_same_v<Handle, HWAVEOUT> ? PlayoutDeviceName(value, name, id)
                                          : RecordingDeviceName(value, name, id)) != 0) {
      return -1;
    }
    direction.selection.index = value;
    direction.id = id;
  } else if constexpr (std::is_same_v<Value, WindowsDeviceType>) {
    direction.selection.role = value;
    direction.id.clear();
  } else {
    if (!value) return -1;
    const std::string old_id = std::exchange(direction.id, value);
    if (!FindChosen(direction)) {
      direction.id = old_id;
      return -1;
    }
  }
  direction.selection.by_index = !std::is_same_v<Value, WindowsDeviceType>;
  direction.specified = true;
  return 0;
}

int32_t AudioDeviceWindowsWave::SetPlayoutDevice(WindowsDeviceType role) {
  return Select(playout_, role, 0);
}
int32_t AudioDeviceWindowsWave::SetPlayoutDevice(const char* id) { return Select(playout_, id, 0); }
int32_t AudioDeviceWindowsWave::SetPlayoutDevice(uint16_t index) {
  return Select(playout_, index, waveOutGetNumDevs());
}

int32_t AudioDeviceWindowsWave::SetRecordingDevice(WindowsDeviceType role) {
  return Select(recording_, role, 0);
}
int32_t AudioDeviceWindowsWave::SetRecordingDevice(const char* id) {
  return Select(recording_, id, 0);
}
int32_t AudioDeviceWindowsWave::SetRecordingDevice(uint16_t index) {
  return Select(recording_, index, waveInGetNumDevs());
}

// A chosen device by its id, as its index moves when another one is unplugged; else the open one by
// its handle, as another one may have the role by now.
std::string AudioDeviceWindowsWave::SelectedEndpoint(EDataFlow flow) const {
  std::lock_guard guard(*lock_);
  constexpr WCHAR kNoName[] = {0};
  const bool plays = flow == eRender;
  const std::string& chosen = plays ? playout_.id : recording_.id;
  if (!chosen.empty()) return chosen;
  if (plays && playout_.handle) return EndpointId(waveOutMessage, playout_.handle, kNoName);
  if (!plays && recording_.handle) return EndpointId(waveInMessage, recording_.handle, kNoName);
  const WindowsDeviceType role = plays ? playout_.selection.role : recording_.selection.role;
  const CoreAudioEndpoints endpoints(trace_);
  const ComPointer<IMMDevice> device = endpoints.Default(flow, EndpointRole(role));
  std::string id;
  return device && endpoints.ReadId(*device.get(), &id) ? id : "";
}

}  // namespace OrvanRTC
