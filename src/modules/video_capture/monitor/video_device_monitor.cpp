#include "modules/video_capture/monitor/video_device_monitor.h"

#include <algorithm>
#include <condition_variable>
#include <iterator>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "modules/video_capture/device_info.h"
#include "platform/desktop.h"

namespace OrvanRTC {
namespace {

constexpr WCHAR kPropertyName[] = u"OrvanRtcVideoCapture";  // on the window: its monitor

// Held while a window's monitor is looked up, given or taken away. No check runs under it.
std::mutex windows_lock;
std::condition_variable check_ended;

// Calls from outside come one at a time; the checks run on the thread that the window's messages
// come on.
class VideoDeviceMonitorImpl final : public VideoDeviceMonitor {
 public:
  VideoDeviceMonitorImpl(CaptureDeviceList* devices, VideoDeviceChangeCallback* callback)
      : device_list_(devices), callback_(callback) {}
  ~VideoDeviceMonitorImpl() override { UnregisterWindow(); }

  int32_t RegisterWindow(void* window) override;
  int32_t UnregisterWindow() override;
  int32_t RefreshDeviceList() override;

 private:
  static LRESULT WindowProcedure(HWND window, UINT message, WPARAM word, LPARAM data);
  std::set<std::string> ReadDevices();
  void CheckDevices();

  CaptureDeviceList* const device_list_;
  VideoDeviceChangeCallback* const callback_;

  // Guarded by the windows' lock.
  HWND window_ = nullptr;
  WNDPROC previous_procedure_ = nullptr;
  HDEVNOTIFY notification_ = nullptr;
  std::vector<std::thread::id> checking_threads_;

  std::mutex devices_lock_;
  std::set<std::string> devices_;  // unique ids
};

int32_t VideoDeviceMonitorImpl::RegisterWindow(void* window) {
  if (!window) return -1;
  UnregisterWindow();
  RefreshDeviceList();  // later changes are told by what was there at first
  std::lock_guard guard(windows_lock);
  window_ = static_cast<HWND>(window);
  SetPropW(window_, kPropertyName, this);
  previous_procedure_ = reinterpret_cast<WNDPROC>(
      SetWindowLongPtrW(window_, GWL_WNDPROC, reinterpret_cast<intptr_t>(&WindowProcedure)));
  DEV_BROADCAST_DEVICEINTERFACE_W filter = {};
  filter.dbcc_size = sizeof(filter);
  filter.dbcc_devicetype = DBT_DEVTYP_DEVICEINTERFACE;
  filter.dbcc_classguid = GUID_DEVINTERFACE_USB_DEVICE;
  notification_ = RegisterDeviceNotificationW(window_, &filter, DEVICE_NOTIFY_WINDOW_HANDLE);
  return 0;
}

int32_t VideoDeviceMonitorImpl::UnregisterWindow() {
  std::unique_lock guard(windows_lock);
  if (notification_) UnregisterDeviceNotification(std::exchange(notification_, nullptr));
  if (previous_procedure_) {
    SetWindowLongPtrW(window_, GWL_WNDPROC, reinterpret_cast<intptr_t>(previous_procedure_));
    previous_procedure_ = nullptr;
  }
  if (window_) RemovePropW(std::exchange(window_, nullptr), kPropertyName);
  // The callback may call this itself.
  check_ended.wait(guard, [this] {
    return std::all_of(checking_threads_.begin(), checking_threads_.end(),
                       [](std::thread::id id) { return id == std::this_thread::get_id(); });
  });
  return 0;
}

LRESULT VideoDeviceMonitorImpl::WindowProcedure(HWND window, UINT message, WPARAM word,
                                                LPARAM data) {
  std::unique_lock guard(windows_lock);
  auto* const monitor = static_cast<VideoDeviceMonitorImpl*>(GetPropW(window, kPropertyName));
  if (!monitor) {
    RemovePropW(window, kPropertyName);
    return 0;
  }
  const WNDPROC previous = monitor->previous_procedure_;
  const auto* const header = reinterpret_cast<const DEV_BROADCAST_HDR*>(data);
  const bool changes = message == WM_DEVICECHANGE &&
                       (word == DBT_DEVICEARRIVAL || word == DBT_DEVICEREMOVECOMPLETE) && header &&
                       header->dbch_devicetype == DBT_DEVTYP_DEVICEINTERFACE;
  if (changes) {
    monitor->checking_threads_.push_back(std::this_thread::get_id());
    guard.unlock();
    monitor->CheckDevices();
    guard.lock();
    auto& threads = monitor->checking_threads_;
    threads.erase(std::find(threads.begin(), threads.end(), std::this_thread::get_id()));
    check_ended.notify_all();
  }
  guard.unlock();
  return previous ? CallWindowProcW(previous, window, message, word, data) : 0;
}

// Without those that can't be read.
std::set<std::string> VideoDeviceMonitorImpl::ReadDevices() {
  std::set<std::string> devices;
  const int32_t count = device_list_->NumberOfCaptureDevices();
  for (int32_t i = 0; i < count; ++i) {
    char name[kCaptureNameLength] = "";
    char unique_id[kCaptureUniqueIdLength] = "";
    if (device_list_->GetDeviceName(static_cast<uint32_t>(i), name, sizeof(name), unique_id,
                                    sizeof(unique_id)) == 0) {
      devices.emplace(unique_id);
    }
  }
  return devices;
}

int32_t VideoDeviceMonitorImpl::RefreshDeviceList() {
  std::set<std::string> current = ReadDevices();
  std::lock_guard guard(devices_lock_);
  devices_ = std::move(current);
  return 0;
}

// Several may come and go before the first message is here.
void VideoDeviceMonitorImpl::CheckDevices() {
  std::set<std::string> current = ReadDevices();
  std::vector<std::string> removed;
  std::vector<std::string> arrived;
  {
    std::lock_guard guard(devices_lock_);
    std::ranges::set_difference(devices_, current, std::back_inserter(removed));
    std::ranges::set_difference(current, devices_, std::back_inserter(arrived));
    devices_ = std::move(current);
  }
  for (const std::string& id : removed) {
    callback_->OnVideoDeviceChange(id.c_str(), kVideoDeviceRemoved);
  }
  for (const std::string& id : arrived) {
    callback_->OnVideoDeviceChange(id.c_str(), kVideoDeviceArrived);
  }
}

}  // namespace

std::unique_ptr<VideoDeviceMonitor> VideoDeviceMonitor::Create(
    CaptureDeviceList* devices, VideoDeviceChangeCallback* callback) {
  return std::make_unique<VideoDeviceMonitorImpl>(devices, callback);
}

}  // namespace OrvanRTC
