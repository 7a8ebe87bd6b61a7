// Cameras from their plug to the pictures that the engine gets.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "../../attempts.h"
#include "common_video/pixel_formats.h"
#include "modules/video_capture/device_info.h"
#include "picture_recorder.h"
#include "platform/sim_camera.h"

namespace OrvanRTC {
namespace {

constexpr char kFirstCamera[] = "\\\\?\\usb#vid_0000&pid_0001&mi_00#1";

CaptureCapability Wanted(int width, int height, int fps, int raw_type = kRawI420) {
  CaptureCapability wanted;
  wanted.width = width;
  wanted.height = height;
  wanted.maxFPS = fps;
  wanted.rawType = raw_type;
  return wanted;
}

class CameraTest : public testing::Test {
 protected:
  CameraTest() { EXPECT_EQ(SimCamera_Reset(), 0); }
  ~CameraTest() override { EXPECT_EQ(SimCamera_Reset(), 0) << "a camera was left open"; }

  static int Plug(const char* id, const std::vector<SimCameraFormat>& formats) {
    return SimCamera_Plug(id, id, id, formats.data(), static_cast<int>(formats.size()));
  }
  static std::unique_ptr<DeviceInfo> Info() {
    return std::unique_ptr<DeviceInfo>(VideoCaptureFactory::CreateDeviceInfo(1));
  }
};

// Each format says the same in its own bytes.
TEST_F(CameraTest, AllFormatsShowTheSameScene) {
  constexpr int kWidth = 640;
  constexpr int kHeight = 480;
  std::vector<uint8_t> scene(kWidth * kHeight * 3 / 2);
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) scene[y * kWidth + x] = 60 + x / 8 + y / 6;
  }
  std::fill_n(scene.begin() + kWidth * kHeight, kWidth * kHeight / 4, 120);
  std::fill_n(scene.begin() + kWidth * kHeight * 5 / 4, kWidth * kHeight / 4, 136);

  for (const char* subtype : {"I420", "YUY2", "UYVY", "HDYC", "RGB24", "MJPG", "dvsd", "dvhd"}) {
    SCOPED_TRACE(subtype);
    const int camera = Plug(subtype, {{subtype, kWidth, kHeight, 30, 0, 1 + (subtype[0] == 'U')}});
    ASSERT_EQ(SimCamera_Show(camera, scene.data(), kWidth, kHeight), 0);
    ModuleHolder module(VideoCaptureFactory::Create(1, subtype));
    ASSERT_TRUE(module);
    ASSERT_EQ(module->StartCapture(Wanted(kWidth, kHeight, 30)), 0);
    ASSERT_TRUE(module.pictures.Await(2));
    EXPECT_TRUE(module->CaptureStarted());
    ASSERT_EQ(module->StopCapture(), 0);
    EXPECT_FALSE(module->CaptureStarted());

    const auto last = module.pictures.Last();
    const I420VideoFrame& picture = *last;
    ASSERT_EQ(picture.Width(), kWidth);
    ASSERT_EQ(picture.Height(), kHeight);
    int greatest = 0;
    double sum = 0;
    for (int i = 0; i < kWidth * kHeight; ++i) {
      const int difference = std::abs(picture.Buffer(kYPlane)[i] - scene[i]);
      greatest = std::max(greatest, difference);
      sum += difference;
    }
    EXPECT_LE(subtype == std::string("MJPG") ? sum / (kWidth * kHeight) : greatest, 3);
    EXPECT_NEAR(picture.Buffer(kUPlane)[5000], 120, 3);
    EXPECT_NEAR(picture.Buffer(kVPlane)[5000], 136, 3);
  }
}

TEST_F(CameraTest, TheFormatThatFitsBestIsChosen) {
  const struct {
    const char* id;
    std::vector<SimCameraFormat> formats;
    CaptureCapability wanted;
    int chosen;
  } kCases[] = {
      {"first at that size and rate",
       {{"YUY2", 1280, 720, 30, 1, 1},
        {"YUY2", 640, 480, 15, 1, 1},
        {"YUY2", 640, 480, 30, 1, 1},
        {"MJPG", 640, 480, 30, 1, 1}},
       Wanted(640, 480, 30),
       2},
      {"nearest above",
       {{"YUY2", 640, 480, 30, 1, 1}, {"YUY2", 1280, 720, 30, 1, 1}},
       Wanted(800, 600, 30),
       1},
      {"greatest below",
       {{"YUY2", 640, 480, 30, 0, 1}, {"YUY2", 1280, 720, 30, 0, 1}},
       Wanted(1920, 1080, 30),
       1},
      {"cheaper kind",
       {{"MJPG", 640, 480, 30, 0, 1}, {"YUY2", 640, 480, 30, 0, 1}},
       Wanted(640, 480, 30),
       1},
      {"wanted kind",
       {{"YUY2", 640, 480, 30, 0, 1}, {"MJPG", 640, 480, 30, 0, 1}},
       Wanted(640, 480, 30, kRawMJPEG),
       1},
      {"kinds that are never taken",
       {{"RGB565", 640, 480, 30, 1, 1}, {"IYUV", 640, 480, 30, 1, 1}, {"MJPG", 640, 480, 30, 1, 1}},
       Wanted(640, 480, 30),
       2},
      {"unknown kinds are no formats",
       {{"H265", 640, 480, 30, 0, 1}, {"UYVY", 320, 240, 30, 0, 1}},
       Wanted(640, 480, 30),
       0},
      {"long blocks of an interlaced camera only",
       {{"YUY2", 640, 480, 30, 0, 1}, {"YUY2", 720, 576, 25, 0, 3}},
       Wanted(640, 480, 30),
       0},
  };
  const auto info = Info();
  ASSERT_TRUE(info);
  for (const auto& test : kCases) ASSERT_GT(Plug(test.id, test.formats), 0);
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.id);
    CaptureCapability chosen;
    EXPECT_EQ(info->GetBestMatchedCapability(test.id, test.wanted, chosen), test.chosen);
    // Another camera that can't be read leaves no trace.
    ASSERT_EQ(SimCamera_Fail("IAMStreamConfig::GetStreamCaps", 100), 0);
    EXPECT_EQ(info->NumberOfCapabilities(kFirstCamera), -1);
    ASSERT_EQ(SimCamera_Fail("IAMStreamConfig::GetStreamCaps", 0), 0);
    CaptureCapability again;
    EXPECT_EQ(info->GetBestMatchedCapability(test.id, test.wanted, again), test.chosen);
    EXPECT_EQ(again.width, chosen.width);
    EXPECT_EQ(again.maxFPS, chosen.maxFPS);
  }
  EXPECT_EQ(info->NumberOfCapabilities(kFirstCamera), 4);
}

TEST_F(CameraTest, ListsWhatIsACamera) {
  const std::string long_id = "\\\\?\\" + std::string(900, 'x');
  const SimCameraFormat format = {"YUY2", 1280, 720, 30, 1, 1};
  SimCamera_Plug("a", "Old Driver (VFW)", nullptr, &format, 1);
  SimCamera_Plug("b", "GOOGLE camera ADAPTER 3", nullptr, &format, 1);
  SimCamera_Plug("c", nullptr, nullptr, &format, 1);
  SimCamera_Plug(nullptr, nullptr, "Kamera \xC3\xA4", &format, 1);
  SimCamera_Plug(long_id.c_str(), "Long", nullptr, &format, 1);
  SimCamera_Plug("\\\\?\\usb#vid_045e&pid_075d&mi_00#7&2", "Cinema", "Friend", &format, 1);
  const auto info = Info();
  ASSERT_EQ(info->NumberOfDevices(), 4u);
  const struct {
    const char* name;
    std::string id;
    const char* product_id;
    int delay_ms;
  } kExpected[] = {
      {"Camera", kFirstCamera, "usb#vid_0000&pid_0001", 120},
      {"Kamera \xC3\xA4", "Kamera \xC3\xA4", "", 120},
      {"Long", long_id, "", 120},
      {"Cinema", "\\\\?\\usb#vid_045e&pid_075d&mi_00#7&2", "usb#vid_045e&pid_075d", 166}};
  for (uint32_t i = 0; i < 4; ++i) {
    char name[kCaptureNameLength];
    char id[kCaptureUniqueIdLength];
    char product_id[128] = "";
    ASSERT_EQ(
        info->GetDeviceName(i, name, sizeof(name), id, sizeof(id), product_id, sizeof(product_id)),
        0);
    EXPECT_STREQ(name, kExpected[i].name);
    EXPECT_EQ(id, kExpected[i].id);
    EXPECT_STREQ(product_id, kExpected[i].product_id);
    CaptureCapability format_found;
    ASSERT_GE(info->GetBestMatchedCapability(id, Wanted(1280, 720, 30), format_found), 0);
    EXPECT_EQ(format_found.expectedCaptureDelay, kExpected[i].delay_ms);
  }
  char name[8];
  EXPECT_EQ(info->GetDeviceName(4, name, sizeof(name), nullptr, 0), -1);
  EXPECT_EQ(info->GetDeviceName(1, name, sizeof(name), nullptr, 0), 0);
  EXPECT_STREQ(name, "Kamera ") << "cut between two characters";
  EXPECT_EQ(info->DisplayCaptureSettingsDialogBox(kFirstCamera, "Title", nullptr, 0, 0), -1);
}

// 30 pictures a second come, 15 are wanted. A busy machine may spoil some of the seconds.
TEST_F(CameraTest, KeepsTheWantedRate) {
  using Clock = std::chrono::steady_clock;
  Plug("with rates", {{"YUY2", 640, 480, 30, 1, 1}});
  const int fixed = Plug("without", {{"YUY2", 640, 480, 30, 0, 1}});
  ModuleHolder modules[] = {ModuleHolder(VideoCaptureFactory::Create(1, "with rates")),
                            ModuleHolder(VideoCaptureFactory::Create(2, "without"))};
  for (auto& module : modules) {
    ASSERT_TRUE(module);
    ASSERT_EQ(module->StartCapture(Wanted(640, 480, 15)), 0);
    CaptureCapability settings;
    ASSERT_EQ(module->CaptureSettings(settings), 0);
    EXPECT_EQ(settings.maxFPS, 15);
  }
  std::this_thread::sleep_for(std::chrono::seconds(1));
  const char* const long_run = std::getenv("CAMERA_TEST_SECONDS");
  for (auto& module : modules) {
    const int wanted = long_run ? std::atoi(long_run) : 1;
    int good = 0;
    for (int second = 0; second < wanted + 20 && good < wanted; ++second) {
      const auto begin = Clock::now();
      const int before = module.pictures.Count();
      std::this_thread::sleep_for(std::chrono::seconds(1));
      const int count = module.pictures.Count() - before;
      const double rate = count / std::chrono::duration<double>(Clock::now() - begin).count();
      good += rate > 13.5 && rate < 16.5;
      if (long_run) printf("%.1f ", rate);
    }
    EXPECT_EQ(good, wanted);
  }

  ASSERT_EQ(SimCamera_Fault(fixed, SIM_CAMERA_SHORT, 1), 0);
  EXPECT_TRUE(SucceedsOnce([&] { return !modules[1].pictures.Await(1, 300); }, 3))
      << "but for one that was under way";
  ASSERT_EQ(SimCamera_Fault(fixed, SIM_CAMERA_SHORT, 0), 0);
  EXPECT_TRUE(modules[1].pictures.Await(2));
}

TEST_F(CameraTest, AWholeIdGoesBeforeABeginning) {
  Plug("Virtual Camera 2", {{"YUY2", 320, 240, 30, 1, 1}});
  Plug("Virtual Camera", {{"YUY2", 640, 480, 30, 1, 1}});
  for (const auto& [id, height] : {std::pair{"Virtual Camera", 480}, {"Virtual Cam", 240}}) {
    ModuleHolder module(VideoCaptureFactory::Create(1, id));
    ASSERT_TRUE(module);
    ASSERT_EQ(module->StartCapture(Wanted(640, 480, 30)), 0);
    ASSERT_TRUE(module.pictures.Await(1));
    EXPECT_EQ(module.pictures.Last()->Height(), height);
  }
}

TEST_F(CameraTest, BelongsToOneModuleAtATime) {
  Plug("dv", {{"dvsl", 720, 576, 25, 0, 1}});
  for (const char* id : {kFirstCamera, "dv"}) {
    SCOPED_TRACE(id);
    {
      ModuleHolder first(VideoCaptureFactory::Create(1, id));
      ASSERT_TRUE(first);
      EXPECT_STREQ(first->CurrentDeviceName(), id);
      EXPECT_FALSE(ModuleHolder(VideoCaptureFactory::Create(2, id)));
      ASSERT_EQ(first->StartCapture(Wanted(640, 480, 30)), 0);
      EXPECT_TRUE(first.pictures.Await(1));
      EXPECT_EQ(first.pictures.DelayMs(), 120);
    }
    EXPECT_TRUE(ModuleHolder(VideoCaptureFactory::Create(2, id)));
  }
}

// Whatever call fails, the next start brings pictures.
TEST_F(CameraTest, RecoversFromEveryFailedCall) {
  const char* const kCalls[] = {"IAMStreamConfig::GetStreamCaps",
                                "IAMStreamConfig::SetFormat",
                                "IGraphBuilder::ConnectDirect",
                                "IGraphBuilder::Disconnect",
                                "IMediaControl::Run",
                                "IMediaControl::Stop",
                                "IMediaSample::GetPointer"};
  ModuleHolder module(VideoCaptureFactory::Create(1, kFirstCamera));
  ASSERT_TRUE(module);
  int height = 240;
  for (const char* call : kCalls) {
    SCOPED_TRACE(call);
    height = 720 - height;  // always another format
    ASSERT_EQ(SimCamera_Fail(call, 1), 0);
    module->StartCapture(Wanted(height * 4 / 3, height, 30));
    module->StopCapture();
    SimCamera_Fail(call, 0);
    ASSERT_EQ(module->StartCapture(Wanted(height * 4 / 3, height, 30)), 0);
    ASSERT_TRUE(module.pictures.Await(2));
    module->StopCapture();
    EXPECT_EQ(module.pictures.Last()->Height(), height);
  }
}

TEST_F(CameraTest, CreationThatFailsLeavesNothingOpen) {
  for (const char* call :
       {"CoCreateInstance", "ICreateDevEnum::CreateClassEnumerator", "IMoniker::BindToStorage",
        "IMoniker::BindToObject", "IBaseFilter::EnumPins", "IKsPropertySet::Get",
        "IAMStreamConfig::GetNumberOfCapabilities", "IAMStreamConfig::GetStreamCaps",
        "IAMStreamConfig::SetFormat", "IGraphBuilder::AddFilter", "IGraphBuilder::ConnectDirect",
        "IMediaControl::Pause"}) {
    ASSERT_EQ(SimCamera_Fail(call, 1000), 0) << call;
    EXPECT_FALSE(ModuleHolder(VideoCaptureFactory::Create(1, kFirstCamera))) << call;
    EXPECT_EQ(SimCamera_Reset(), 0) << call;
  }
  EXPECT_EQ(SimCamera_Fail("IMediaControl::Dance", 1), -1);
  EXPECT_EQ(VideoCaptureFactory::Create(1, nullptr), nullptr);
  EXPECT_EQ(VideoCaptureFactory::Create(1, "no such camera"), nullptr);
}

TEST_F(CameraTest, APulledPlugEndsThePictures) {
  const int camera = Plug("second", {{"UYVY", 320, 240, 30, 1, 1}});
  const auto info = Info();
  ModuleHolder module(VideoCaptureFactory::Create(1, "second"));
  ASSERT_TRUE(module);
  ASSERT_EQ(module->StartCapture(Wanted(320, 240, 30)), 0);
  ASSERT_TRUE(module.pictures.Await(1));
  EXPECT_EQ(SimCamera_Reset(), -1);
  ASSERT_EQ(SimCamera_Unplug(camera), 0);
  EXPECT_EQ(SimCamera_Unplug(camera), -1);
  EXPECT_EQ(info->NumberOfDevices(), 1u);
  EXPECT_TRUE(SucceedsOnce([&] { return !module.pictures.Await(1, 200); }, 3))
      << "but for one that was under way";
  EXPECT_EQ(module->StartCapture(Wanted(320, 240, 15)), -1);
  EXPECT_EQ(VideoCaptureFactory::Create(1, "second"), nullptr);
}

// Finds the white square of the test scene.
class SlowHost final : public VideoCaptureDataCallback {
 public:
  void OnIncomingCapturedFrame(int32_t, I420VideoFrame& frame) override {
    const uint8_t* const row = frame.Buffer(kYPlane) + frame.Height() / 2 * frame.Stride(kYPlane);
    const auto* const square =
        std::find_if(row, row + frame.Width(), [](uint8_t luma) { return luma > 225; });
    {
      std::lock_guard guard(lock_);
      places_.push_back(static_cast<int>(square - row));
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(110));
  }
  void OnCaptureDelayChanged(int32_t, int32_t) override {}

  std::vector<int> Places() {
    std::lock_guard guard(lock_);
    return places_;
  }

 private:
  std::mutex lock_;
  std::vector<int> places_;
};

// What comes while a picture is in work is lost, not late.
TEST_F(CameraTest, ASlowHostMissesPictures) {
  SlowHost host;
  ModuleHolder module(VideoCaptureFactory::Create(1, kFirstCamera));
  ASSERT_TRUE(module);
  module->EnableFrameDecimation(false);
  module->RegisterCaptureDataCallback(host);
  ASSERT_EQ(module->StartCapture(Wanted(640, 480, 30)), 0);
  for (int i = 0; i < 100 && host.Places().size() < 6; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  ASSERT_EQ(module->StopCapture(), 0);
  const std::vector<int> places = host.Places();
  ASSERT_GE(places.size(), 6u);
  for (size_t i = 1; i < places.size(); ++i) {
    const int moved = places[i] - places[i - 1];
    if (moved < 0) continue;  // it begins anew at the left
    EXPECT_EQ(moved % 8, 0);
    EXPECT_GE(moved, 3 * 8) << "110 ms are more than three pictures";
  }
}

}  // namespace
}  // namespace OrvanRTC
