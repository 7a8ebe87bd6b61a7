#include "chat_engine/video/sources/input_manager.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace OrvanRTC {
namespace {

constexpr int32_t kFirstCaptureId = 4097;

#define INPUT_MANAGER "OrvanRTC::ViEInputManager::"

}  // namespace

ViEInputManager::ViEInputManager(int32_t engine_id, ProcessThread* process_thread)
    : engine_id_(engine_id),
      trace_(kModuleVideoEngine, (engine_id << 16) + 0xFFFF),
      process_thread_(process_thread) {
  trace_.Memory("%s", INPUT_MANAGER "ViEInputManager");
}

ViEInputManager::~ViEInputManager() {
  trace_.Memory("%s", INPUT_MANAGER "~ViEInputManager");
  for (const Source& source : sources_) {
    if (source.capturer) source.capturer->Close();
  }
}

// With the information made at the first question; -1 when there is none.
template <typename Question>
int32_t ViEInputManager::AskDevices(Question question) {
  std::lock_guard<std::mutex> guard(device_info_lock_);
  if (!device_info_) {
    device_info_.reset(VideoCaptureFactory::CreateDeviceInfo((engine_id_ << 16) + 0xFFFF));
  }
  return device_info_ ? question(*device_info_) : -1;
}

int32_t ViEInputManager::NumberOfCaptureDevices() {
  trace_.DebugInfo("%s", INPUT_MANAGER "NumberOfCaptureDevices");
  const int32_t count =
      AskDevices([](DeviceInfo& info) { return static_cast<int32_t>(info.NumberOfDevices()); });
  return std::max(count, 0);
}

int32_t ViEInputManager::GetDeviceName(uint32_t device_number, char* name, uint32_t name_length,
                                       char* unique_id, uint32_t unique_id_length) {
  trace_.DebugInfo("%s(device_number: %d)", INPUT_MANAGER "GetDeviceName",
                   static_cast<int32_t>(device_number));
  return AskDevices([&](DeviceInfo& info) {
    return info.GetDeviceName(device_number, name, name_length, unique_id, unique_id_length);
  });
}

int32_t ViEInputManager::GetOrientation(const char* unique_id, int32_t* degrees) {
  trace_.DebugInfo("%s(device_unique_idUTF8: %s,)", INPUT_MANAGER "GetOrientation", unique_id);
  CaptureRotation rotation = CaptureRotation::k0;
  const int32_t result =
      AskDevices([&](DeviceInfo& info) { return info.GetOrientation(unique_id, rotation); });
  if (result == 0) *degrees = static_cast<int32_t>(rotation) * 18;  // 5 stands for 90
  return result;
}

// 0 with the camera's whole id. The given one may be its beginning, unless another camera has just
// that id.
int32_t ViEInputManager::FindCamera(const std::string& unique_id, std::string* found) {
  if (unique_id.size() > kCaptureUniqueIdLength) return -1;
  const int32_t result = AskDevices([&](DeviceInfo& info) -> int32_t {
    if (info.DevicesAvailable() == 0) return kNoCaptureDevicesAvailable;
    for (uint32_t i = 0; i < info.NumberOfDevices(); ++i) {
      char name[kCaptureNameLength] = "";
      char id[kCaptureUniqueIdLength] = "";
      if (info.GetDeviceName(i, name, sizeof(name), id, sizeof(id)) != 0) continue;
      if (unique_id == id || (found->empty() && std::string_view(id).starts_with(unique_id))) {
        *found = id;
      }
      if (unique_id == id) break;
    }
    return found->empty() ? kCaptureDeviceNotFound : 0;
  });
  if (result == 0) {
    trace_.Debug("%s:%d Capture device was found by unique ID: %s. Returning",
                 INPUT_MANAGER "CreateCaptureDevice", 254, unique_id.c_str());
  } else if (result != kNoCaptureDevicesAvailable) {
    trace_.Debug("%s:%d Capture device NOT found by unique ID: %s. Returning",
                 INPUT_MANAGER "CreateCaptureDevice", 262, unique_id.c_str());
    return kCaptureDeviceNotFound;
  }
  return result;
}

int32_t ViEInputManager::CreateCaptureDevice(const std::string& unique_id, int32_t* capture_id) {
  trace_.DebugInfo("%s(device_unique_id: %s)", INPUT_MANAGER "CreateCaptureDevice",
                   unique_id.c_str());
  std::string device;
  const int32_t result = FindCamera(unique_id, &device);
  return result == 0 ? Create(CaptureSource::kCamera, device, 0, capture_id) : result;
}

int32_t ViEInputManager::CreateExternalCaptureDevice(int32_t* capture_id) {
  trace_.DebugInfo("%s", INPUT_MANAGER "CreateExternalCaptureDevice");
  return Create(CaptureSource::kEngineFed, "", 0, capture_id);
}

int32_t ViEInputManager::CreateScreenCaptureDevice(int32_t* capture_id) {
  trace_.DebugInfo("%s", INPUT_MANAGER "CreateScreenCaptureDevice");
  return Create(CaptureSource::kScreen, "", 0, capture_id);
}

int32_t ViEInputManager::CreateWindowCaptureDevice(int32_t* capture_id, intptr_t window) {
  trace_.DebugInfo("%s", INPUT_MANAGER "CreateWindowCaptureDevice");
  return Create(CaptureSource::kWindow, "", window, capture_id);
}

int32_t ViEInputManager::Create(CaptureSource kind, const std::string& device, intptr_t window,
                                int32_t* capture_id) {
  size_t index;
  {
    std::lock_guard<std::mutex> guard(lock_);
    for (const Source& source : sources_) {
      if (source.taken && !device.empty() && source.device == device) return kCaptureDeviceInUse;
    }
    const auto free = std::find_if(sources_.begin(), sources_.end(),
                                   [](const Source& source) { return !source.taken; });
    if (free == sources_.end()) {
      trace_.Error("%s: Maximum supported number of capture devices already in use",
                   INPUT_MANAGER "CreateCaptureDevice");
      return kTooManyCaptureDevices;
    }
    index = static_cast<size_t>(free - sources_.begin());
    *free = {true, device, nullptr};
  }
  const int32_t id = kFirstCaptureId + static_cast<int32_t>(index);
  trace_.DebugInfo("%s: new id: %d", INPUT_MANAGER "GetFreeCaptureId", id);

  const std::shared_ptr<ViECapturer> capturer =
      ViECapturer::Create(id, engine_id_, kind, device.c_str(), process_thread_);
  const bool usable =
      capturer && (kind != CaptureSource::kWindow || capturer->SelectWindow(window));
  if (!usable) {
    if (capturer) capturer->Close();
    ReturnCaptureId(index);
    const char* const source = kind == CaptureSource::kCamera      ? device.c_str()
                               : kind == CaptureSource::kEngineFed ? "external capture."
                               : kind == CaptureSource::kScreen    ? "screen capture."
                                                                   : "window capture.";
    trace_.Error("%s: Could not create capture module for %s", INPUT_MANAGER "CreateCaptureDevice",
                 source);
    return kCaptureDeviceNotMade;
  }
  std::lock_guard<std::mutex> guard(lock_);
  sources_[index].capturer = capturer;
  *capture_id = id;
  return 0;
}

int32_t ViEInputManager::DestroyCaptureDevice(int32_t capture_id) {
  constexpr char kName[] = INPUT_MANAGER "DestroyCaptureDevice";
  trace_.DebugInfo("%s(capture_id: %d)", kName, capture_id);
  const std::shared_ptr<ViECapturer> capturer = Capture(capture_id);
  if (!capturer) {
    trace_.Error("%s(capture_id: %d) - No such capture device id", kName, capture_id);
    return -1;
  }
  const int32_t observers = capturer->NumberOfRegisteredFrameCallbacks();
  if (observers > 0) {
    trace_.Warning("%s(capture_id: %d) - %u registered callbacks when destroying capture device",
                   kName, capture_id, static_cast<uint32_t>(observers));
  }
  capturer->Close();
  ReturnCaptureId(static_cast<size_t>(capture_id - kFirstCaptureId));
  return 0;
}

void ViEInputManager::ReturnCaptureId(size_t index) {
  trace_.DebugInfo("%s(%d)", INPUT_MANAGER "ReturnCaptureId",
                   kFirstCaptureId + static_cast<int32_t>(index));
  Source source;  // ends after the lock is released
  std::lock_guard<std::mutex> guard(lock_);
  std::swap(source, sources_[index]);
}

std::shared_ptr<ViECapturer> ViEInputManager::Capture(int32_t capture_id) const {
  const int32_t index = capture_id - kFirstCaptureId;
  std::lock_guard<std::mutex> guard(lock_);
  return index >= 0 && index < static_cast<int32_t>(sources_.size())
             ? sources_[static_cast<size_t>(index)].capturer
             : nullptr;
}

}  // namespace OrvanRTC
