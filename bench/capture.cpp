// Cameras and the screen on their way into the engine.
//
// Counters: core_percent of a camera with 1280 x 720 at 30 pictures a second, from the sample to
// the data callback, with the allocations of a picture; and of a screen of 1920 x 1080 that does
// not change, ten pictures a second, the simulated desktop included.
#include <benchmark/benchmark.h>

#include <chrono>
#include <condition_variable>
#include <mutex>

#include "allocations.h"
#include "modules/desktop_capture/desktop_capturer.h"
#include "modules/desktop_capture/desktop_frame.h"
#include "modules/video_capture/video_capture.h"
#include "modules/video_capture/win/device_info_ds.h"
#include "modules/video_capture/win/pins.h"
#include "modules/video_capture/win/sink_filter.h"
#include "platform/sim_camera.h"
#include "platform/sim_desktop.h"
#include "tools/cpu_time.h"

namespace OrvanRTC {
namespace {

// Measures what one captured picture costs in processor time and allocations. Camera connects a
// simulated camera to a CaptureSinkFilter in a filter graph; the sink hands each sample to
// TimedInput, which passes it on to the capture module, and that delivers to Listener. The samples
// are timed on the camera's thread while the benchmark's thread waits in Report, so the totals
// between them are kept under a lock. Screen needs no such handover, as it calls the capturer
// itself and times the whole loop.
constexpr int kPicturesPerSecond = 30;
// One second at 30 pictures a second; what is set up on the first samples stays out of the
// averages.
constexpr int kWarmUp = 30;

class Listener final : public VideoCaptureDataCallback {
 public:
  void OnIncomingCapturedFrame(int32_t, I420VideoFrame& frame) override {
    benchmark::DoNotOptimize(frame.Buffer(kYPlane));
  }
  void OnCaptureDelayChanged(int32_t, int32_t) override {}
};

// Stands before a capture module and measures what it does with each sample, on the camera's
// thread.
class TimedInput final : public VideoCaptureInput {
 public:
  // The input is borrowed, not owned, and has to live as long as samples arrive.
  explicit TimedInput(VideoCaptureInput* input) : input_(input) {}

  int32_t IncomingFrame(const uint8_t* frame, int32_t length, const CaptureCapability& info,
                        int64_t capture_time) override {
    const double start = CpuMicroseconds();
    const int64_t allocations_before = allocations;
    const int32_t result = input_->IncomingFrame(frame, length, info, capture_time);
    // Taken only after the module has returned, so the lock is never held during the work being
    // measured.
    std::lock_guard guard(lock_);
    // Pictures 1 to 30 are only counted; picture 31 is the first to enter the totals.
    if (++count_ > kWarmUp) {
      microseconds_ += CpuMicroseconds() - start;
      allocated_ += allocations - allocations_before;
    }
    changed_.notify_all();
    return result;
  }
  int32_t IncomingI420VideoFrame(const I420FrameBuffers&, int64_t) override { return -1; }

  // Waits until enough pictures are measured, or for 20 seconds at most; after a timeout the
  // averages cover what has come so far. With 90 pictures asked for it wakes at a count of 120,
  // about four seconds at full rate.
  void Report(benchmark::State& state, int pictures) {
    std::unique_lock guard(lock_);
    changed_.wait_for(guard, std::chrono::seconds(20),
                      [&] { return count_ >= kWarmUp + pictures; });
    // At least 1, so that a run without measured pictures reports 0 instead of dividing by zero.
    const double measured = std::max(1, count_ - kWarmUp);
    // One percent of a core is 1e4 microseconds a second: 2000 microseconds a picture, times 30,
    // make 60000, which is 6 percent.
    state.counters["core_percent"] = microseconds_ / measured * kPicturesPerSecond / 1e4;
    state.counters["allocations"] = static_cast<double>(allocated_) / measured;
  }

 private:
  VideoCaptureInput* const input_;
  // Guards the three totals below, written on the camera's thread and read in Report.
  std::mutex lock_;
  std::condition_variable changed_;
  // Includes the warm-up, which is why both uses compare it with kWarmUp.
  int count_ = 0;
  double microseconds_ = 0;
  int64_t allocated_ = 0;
};

void Camera(benchmark::State& state, const char* subtype) {
  SimCamera_Reset();
  const SimCameraFormat format = {subtype, 1280, 720, kPicturesPerSecond, 0, 1};
  SimCamera_Plug("bench", "bench", nullptr, &format, 1);

  VideoCaptureInput* module_input = nullptr;
  VideoCaptureModule* const module = VideoCaptureFactory::CreateExternal(1, &module_input);
  module->AddRef();
  Listener listener;
  module->RegisterCaptureDataCallback(listener);
  // Declared outside the block below, together with the listener, so that both outlive the graph
  // that calls them.
  TimedInput input(module_input);
  {
    DeviceInfoDS cameras(1);
    cameras.Init();
    const auto camera = cameras.GetDeviceFilter("bench");
    // The sink is given the timer, not the module, which is what puts the measurement into the
    // path.
    const ComPointer<CaptureSinkFilter> sink(new CaptureSinkFilter(input, 1));
    ComPointer<IGraphBuilder> graph;
    CoCreateInstance(CLSID_FilterGraph, nullptr, CLSCTX_ALL, IGraphBuilder::kId,
                     graph.ReceiveVoid());
    graph->AddFilter(camera.get(), u"camera");
    graph->AddFilter(sink.get(), u"sink");
    // No media type is given, so the two pins agree on one themselves.
    if (graph->ConnectDirect(GetOutputPin(camera.get(), GUID_NULL).get(),
                             GetInputPin(sink.get()).get(), nullptr) != S_OK) {
      // After this the loop below runs no round, so no counters are reported for a camera that
      // delivers nothing.
      state.SkipWithError("the camera can't be connected");
    }
    const auto control = Query<IMediaControl>(graph);
    control->Run();
    for (auto _ : state) input.Report(state, 3 * kPicturesPerSecond);
    // Stopped while the filters and the input still exist; the module goes last, after the graph
    // has been released at the end of the block.
    control->Stop();
  }
  module->DeRegisterCaptureDataCallback();
  module->Release();
  SimCamera_Reset();
}
// A single round already waits for all the pictures. The count is never set back, so in further
// rounds Report would return at once.
BENCHMARK_CAPTURE(Camera, YUY2, "YUY2")->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Camera, MJPG, "MJPG")->Iterations(1)->Unit(benchmark::kMillisecond);

class FrameEater final : public DesktopCapturerCallback {
 public:
  SharedMemory* CreateSharedMemory(size_t) override { return nullptr; }
  // The frame belongs to the callback from here on, so it has to be deleted or every capture would
  // leak one.
  void OnCaptureCompleted(DesktopFrame* frame) override { delete frame; }
};

void Screen(benchmark::State& state) {
  SimDesktop_Reset();
  SimScreen_Set(0, 0, 1920, 1080, 96);
  const auto capturer = ScreenCapturer::CreateWithDefaultOptions();
  FrameEater eater;
  capturer->Start(&eater);
  const DesktopRegion region;
  // The first captures are left out of the time, so that the loop sees only a screen that stays as
  // it was.
  for (int i = 0; i < 3; ++i) capturer->Capture(region);
  const double start = CpuMicroseconds();
  for (auto _ : state) capturer->Capture(region);
  // For example, 500 microseconds a capture, ten times a second, are 5000 microseconds or 0.5
  // percent of a core.
  state.counters["core_percent"] =
      (CpuMicroseconds() - start) / static_cast<double>(state.iterations()) * 10 / 1e4;
  SimDesktop_Reset();
}
BENCHMARK(Screen)->Iterations(100)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
