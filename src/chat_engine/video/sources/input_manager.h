// The table of local sources, and the cameras of this machine.
#ifndef CHAT_ENGINE_VIDEO_SOURCES_INPUT_MANAGER_H_
#define CHAT_ENGINE_VIDEO_SOURCES_INPUT_MANAGER_H_

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "chat_engine/video/sources/video_capturer.h"
#include "modules/video_capture/device_info.h"
#include "modules/video_capture/monitor/video_device_monitor.h"
#include "system_wrappers/process_thread.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

enum CaptureDeviceResult : int32_t {
  kCaptureDeviceNotFound = 12301,
  kCaptureDeviceInUse = 12306,
  kTooManyCaptureDevices = 12307,
  kCaptureDeviceNotMade = 12310,
  kNoCaptureDevicesAvailable = 12312,
};

// Any thread may call any operation. Sources are made and closed with no lock held. The operations
// that create one answer 0 with its id, or one of the results above.
class ViEInputManager final : public CaptureDeviceList {
 public:
  ViEInputManager(int32_t engine_id, ProcessThread* process_thread);
  ~ViEInputManager();

  int32_t NumberOfCaptureDevices() override;
  int32_t GetDeviceName(uint32_t device_number, char* name, uint32_t name_length, char* unique_id,
                        uint32_t unique_id_length) override;
  int32_t GetOrientation(const char* unique_id, int32_t* degrees);

  int32_t CreateCaptureDevice(const std::string& unique_id, int32_t* capture_id);
  int32_t CreateExternalCaptureDevice(int32_t* capture_id);
  int32_t CreateScreenCaptureDevice(int32_t* capture_id);
  int32_t CreateWindowCaptureDevice(int32_t* capture_id, intptr_t window);
  int32_t DestroyCaptureDevice(int32_t capture_id);  // 0 or -1

  std::shared_ptr<ViECapturer> Capture(int32_t capture_id) const;  // or null

 private:
  struct Source {
    bool taken = false;
    std::string device;                     // a camera's id
    std::shared_ptr<ViECapturer> capturer;  // null while it is being made
  };

  template <typename Question>
  int32_t AskDevices(Question question);
  int32_t FindCamera(const std::string& unique_id, std::string* found);
  int32_t Create(CaptureSource kind, const std::string& device, intptr_t window,
                 int32_t* capture_id);
  void ReturnCaptureId(size_t index);

  const int32_t engine_id_;
  const Tracer trace_;
  ProcessThread* const process_thread_;

  mutable std::mutex lock_;          // taken alone
  std::array<Source, 256> sources_;  // ids count from 4097

  std::mutex device_info_lock_;  // taken alone
  std::unique_ptr<DeviceInfo> device_info_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_SOURCES_INPUT_MANAGER_H_
