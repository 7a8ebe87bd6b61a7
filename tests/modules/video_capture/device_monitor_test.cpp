#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "modules/video_capture/device_info.h"
#include "modules/video_capture/monitor/video_device_monitor.h"
#include "platform/desktop.h"
#include "platform/sim_camera.h"
#include "platform/sim_desktop.h"

namespace OrvanRTC {
namespace {

using Change = std::pair<std::string, int32_t>;

class DeviceMonitorTest : public testing::Test,
                          public CaptureDeviceList,
                          public VideoDeviceChangeCallback {
 protected:
  DeviceMonitorTest() {
    SimCamera_Reset();
    SimDesktop_Reset();
    window_ = SimWindow_Open("Host", 0, 0, 320, 240);
  }
  void TearDown() override {
    monitor_.reset();
    SimCamera_Reset();
    SimDesktop_Reset();
  }

  int32_t NumberOfCaptureDevices() override {
    return static_cast<int32_t>(info_->NumberOfDevices());
  }
  int32_t GetDeviceName(uint32_t number, char* name, uint32_t name_length, char* unique_id,
                        uint32_t unique_id_length) override {
    return info_->GetDeviceName(number, name, name_length, unique_id, unique_id_length);
  }
  void OnVideoDeviceChange(const char* unique_id, int32_t state) override {
    if (on_change_) on_change_();
    std::lock_guard guard(lock_);
    changes_.emplace_back(unique_id, state);
    changed_.notify_all();
  }

  static int Plug(const std::string& id) {
    const SimCameraFormat format = {"YUY2", 640, 480, 30, 1, 1};
    return SimCamera_Plug(id.c_str(), "Camera", nullptr, &format, 1);
  }
  // The next change; empty when none comes.
  Change Await() {
    std::unique_lock guard(lock_);
    if (!changed_.wait_for(guard, std::chrono::seconds(20), [&] { return !changes_.empty(); })) {
      return {};
    }
    const Change change = changes_.front();
    changes_.erase(changes_.begin());
    return change;
  }
  void* Handle() const { return reinterpret_cast<void*>(static_cast<intptr_t>(window_)); }

  const std::unique_ptr<DeviceInfo> info_{VideoCaptureFactory::CreateDeviceInfo(1)};
  std::unique_ptr<VideoDeviceMonitor> monitor_ = VideoDeviceMonitor::Create(this, this);
  int window_;
  std::function<void()> on_change_;

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  std::vector<Change> changes_;
};

TEST_F(DeviceMonitorTest, NamesWhatCameAndWent) {
  const std::string long_id = "long" + std::string(600, 'x');
  const int first = Plug("a");
  EXPECT_EQ(monitor_->RegisterWindow(nullptr), -1);
  ASSERT_EQ(monitor_->RegisterWindow(Handle()), 0);
  ASSERT_EQ(SimCamera_Unplug(first), 0);  // in use, and known from the registration on
  EXPECT_EQ(Await(), Change("a", 8));
  Plug("a");
  EXPECT_EQ(Await(), Change("a", 1));
  const int last = Plug(long_id);
  EXPECT_EQ(Await(), Change(long_id, 1));
  SimCamera_Unplug(last);
  EXPECT_EQ(Await(), Change(long_id, 8));
}

// A hub with two cameras: the system's first message comes when both are there, or gone.
TEST_F(DeviceMonitorTest, NamesEachOfThoseThatComeTogether) {
  ASSERT_EQ(monitor_->RegisterWindow(Handle()), 0);
  int held_up = 0;
  on_change_ = [&] {
    if (held_up++ == 0) std::this_thread::sleep_for(std::chrono::milliseconds(200));
  };
  Plug("first");  // in whose report the others come
  const int cameras[] = {Plug("a"), Plug("b")};
  std::vector<Change> changes = {Await(), Await(), Await()};
  std::sort(changes.begin(), changes.end());
  EXPECT_EQ(changes, (std::vector<Change>{{"a", 1}, {"b", 1}, {"first", 1}}));
  held_up = 0;
  SimCamera_Unplug(cameras[0]);
  SimCamera_Unplug(cameras[1]);
  changes = {Await(), Await()};
  std::sort(changes.begin(), changes.end());
  EXPECT_EQ(changes, (std::vector<Change>{{"a", 8}, {"b", 8}}));
}

TEST_F(DeviceMonitorTest, HandsEveryMessageToTheWindow) {
  EXPECT_EQ(SimWindow_Send(window_, 0x10, 0, nullptr), 1);
  ASSERT_EQ(monitor_->RegisterWindow(Handle()), 0);
  EXPECT_EQ(SimWindow_Send(window_, 0x10, 0, nullptr), 1);
  DEV_BROADCAST_HDR other = {sizeof(other), 2, 0};
  EXPECT_EQ(SimWindow_Send(window_, WM_DEVICECHANGE, DBT_DEVICEARRIVAL, &other), 1);
  EXPECT_EQ(SimWindow_Send(window_, WM_DEVICECHANGE, 7, nullptr), 1);
  RemovePropW(static_cast<HWND>(Handle()), u"OrvanRtcVideoCapture");
  EXPECT_EQ(SimWindow_Send(window_, 0x10, 0, nullptr), 0);
  monitor_->UnregisterWindow();
  EXPECT_EQ(SimWindow_Send(window_, 0x10, 0, nullptr), 1);
}

// The report runs on the window's thread while the engine takes its monitor away.
TEST_F(DeviceMonitorTest, EndsOnlyAfterAReport) {
  std::atomic<bool> reporting{false};
  std::atomic<bool> reported{false};
  on_change_ = [&] {
    reporting = true;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    reported = true;
  };
  monitor_->RegisterWindow(Handle());
  Plug("new");
  while (!reporting) std::this_thread::yield();
  monitor_.reset();
  EXPECT_TRUE(reported);
}

TEST_F(DeviceMonitorTest, CanBeEndedByItsOwnReport) {
  on_change_ = [&] { monitor_->UnregisterWindow(); };
  monitor_->RegisterWindow(Handle());
  Plug("new");
  EXPECT_EQ(Await(), Change("new", 1));
  on_change_ = nullptr;
}

}  // namespace
}  // namespace OrvanRTC
