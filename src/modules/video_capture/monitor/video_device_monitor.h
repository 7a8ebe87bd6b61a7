// Tells when a camera is plugged in or pulled out.
#ifndef MODULES_VIDEO_CAPTURE_MONITOR_VIDEO_DEVICE_MONITOR_H_
#define MODULES_VIDEO_CAPTURE_MONITOR_VIDEO_DEVICE_MONITOR_H_

#include <cstdint>
#include <memory>

namespace OrvanRTC {

enum VideoDeviceState : int32_t { kVideoDeviceArrived = 1, kVideoDeviceRemoved = 8 };

class VideoDeviceChangeCallback {
 public:
  virtual void OnVideoDeviceChange(const char* device_unique_id_utf8, int32_t state) = 0;

 protected:
  ~VideoDeviceChangeCallback() = default;
};

// Where the monitor asks for the cameras; the engine's table of sources.
class CaptureDeviceList {
 public:
  virtual int32_t NumberOfCaptureDevices() = 0;
  virtual int32_t GetDeviceName(uint32_t device_number, char* name, uint32_t name_length,
                                char* unique_id, uint32_t unique_id_length) = 0;

 protected:
  ~CaptureDeviceList() = default;
};

// Results are 0 or -1. Nobody calls it with a lock held that the list or the callback takes.
class VideoDeviceMonitor {
 public:
  // Neither is owned; both outlive the monitor.
  static std::unique_ptr<VideoDeviceMonitor> Create(CaptureDeviceList* devices,
                                                    VideoDeviceChangeCallback* callback);

  // Waits for a report on another thread.
  virtual ~VideoDeviceMonitor() = default;
  // The window through which the system announces devices.
  virtual int32_t RegisterWindow(void* window) = 0;
  virtual int32_t UnregisterWindow() = 0;
  virtual int32_t RefreshDeviceList() = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CAPTURE_MONITOR_VIDEO_DEVICE_MONITOR_H_
