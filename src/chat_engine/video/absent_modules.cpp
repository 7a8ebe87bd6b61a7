// Takes the place of cameras, desktop and pre-processing until they stand: there are no devices,
// and every picture passes unchanged.
#include <atomic>

#include "modules/desktop_capture/desktop_capturer.h"
#include "modules/video_capture/device_info.h"
#include "modules/video_capture/monitor/video_device_monitor.h"
#include "modules/video_capture/video_capture.h"
#include "modules/video_processing/video_processing.h"

namespace OrvanRTC {
namespace {

class IdleDeviceMonitor final : public VideoDeviceMonitor {
 public:
  int32_t RegisterWindow(void* window) override { return window ? 0 : -1; }
  int32_t UnregisterWindow() override { return 0; }
  int32_t RefreshDeviceList() override { return 0; }
};

class PassingVideoProcessing final : public VideoProcessingModule {
 public:
  int32_t ChangeId(int32_t) override { return 0; }
  int32_t TimeUntilNextProcess() override { return -1; }
  int32_t Process() override { return -1; }
  void Reset() override {}
  int32_t Deflickering(I420VideoFrame*, FrameStats*) override { return 0; }
  int32_t Denoising(I420VideoFrame*) override { return 0; }
  int32_t DetectBrightness(const I420VideoFrame&, const FrameStats&) override { return kNoWarning; }
  void EnableTemporalDecimation(bool) override {}
  int32_t SetTargetResolution(uint32_t width, uint32_t height, uint32_t frame_rate) override {
    if (width == 0 || height == 0 || frame_rate == 0) return kVideoProcessingParameterError;
    width_ = width;
    height_ = height;
    frame_rate_ = frame_rate;
    return 0;
  }
  int32_t SetMaxFrameRate(uint32_t) override { return 0; }
  uint32_t DecimatedFrameRate() override { return frame_rate_; }
  uint32_t DecimatedWidth() const override { return width_; }
  uint32_t DecimatedHeight() const override { return height_; }
  void SetResampleMode(int32_t) override {}
  int32_t PreprocessFrame(const I420VideoFrame&, I420VideoFrame** processed) override {
    *processed = nullptr;
    return 0;
  }
  const VideoContentMetrics* ContentMetrics() const override { return nullptr; }
  void EnableContentAnalysis(bool) override {}

 private:
  std::atomic<uint32_t> width_{0};
  std::atomic<uint32_t> height_{0};
  std::atomic<uint32_t> frame_rate_{0};
};

}  // namespace

VideoCaptureModule* VideoCaptureFactory::Create(int32_t, const char*) { return nullptr; }
VideoCaptureModule* VideoCaptureFactory::CreateExternal(int32_t, VideoCaptureInput** input) {
  if (input) *input = nullptr;
  return nullptr;
}
DeviceInfo* VideoCaptureFactory::CreateDeviceInfo(int32_t) { return nullptr; }

std::unique_ptr<VideoDeviceMonitor> VideoDeviceMonitor::Create(CaptureDeviceList*,
                                                               VideoDeviceChangeCallback*) {
  return std::make_unique<IdleDeviceMonitor>();
}

std::unique_ptr<ScreenCapturer> ScreenCapturer::CreateWithDefaultOptions() { return nullptr; }
std::unique_ptr<WindowCapturer> WindowCapturer::CreateWithDefaultOptions() { return nullptr; }

VideoProcessingModule* VideoProcessingModule::Create(int32_t) { return new PassingVideoProcessing; }
void VideoProcessingModule::Destroy(VideoProcessingModule* module) { delete module; }

}  // namespace OrvanRTC
