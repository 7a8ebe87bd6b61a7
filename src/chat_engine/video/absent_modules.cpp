// Takes the place of cameras and desktop until they stand: there are no devices.
#include "modules/desktop_capture/desktop_capturer.h"
#include "modules/video_capture/device_info.h"
#include "modules/video_capture/monitor/video_device_monitor.h"
#include "modules/video_capture/video_capture.h"

namespace OrvanRTC {
namespace {

// Holds no state and reports no change, so one instance is like another.
class IdleDeviceMonitor final : public VideoDeviceMonitor {
 public:
  // The window is checked for null but not kept, which leaves UnregisterWindow nothing to undo.
  int32_t RegisterWindow(void* window) override { return window ? 0 : -1; }
  int32_t UnregisterWindow() override { return 0; }
  int32_t RefreshDeviceList() override { return 0; }
};

}  // namespace

// Null whatever the arguments are, so callers have to test the result before they use it.
VideoCaptureModule* VideoCaptureFactory::Create(int32_t, const char*) { return nullptr; }
DeviceInfo* VideoCaptureFactory::CreateDeviceInfo(int32_t) { return nullptr; }

// Unlike the factories here this gives a real object, so its methods can be called without a null
// test. List and callback are dropped.
std::unique_ptr<VideoDeviceMonitor> VideoDeviceMonitor::Create(CaptureDeviceList*,
                                                               VideoDeviceChangeCallback*) {
  return std::make_unique<IdleDeviceMonitor>();
}

std::unique_ptr<ScreenCapturer> ScreenCapturer::CreateWithDefaultOptions() { return nullptr; }
std::unique_ptr<WindowCapturer> WindowCapturer::CreateWithDefaultOptions() { return nullptr; }

}  // namespace OrvanRTC
