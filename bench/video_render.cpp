// Drawing into windows: how much of a core one stream takes, and what a picture costs its sender.
#include <chrono>
#include <cstdio>
#include <memory>
#include <thread>

#include "modules/video_render/video_render.h"
#include "platform/sim_desktop.h"
#include "system_wrappers/tick_time.h"
#include "tools/cpu_time.h"

namespace OrvanRTC {
namespace {

using Clock = std::chrono::steady_clock;

// The members are built in the order of their declaration, and each needs the one before: the
// module takes the window's number as its handle, and the stream comes from the module. The 7
// names the stream here and in RenderFrame.
struct Window {
  Window(int width, int height)
      : number(SimWindow_Open("bench", 0, 0, width, height)),
        module(
            VideoRender::CreateVideoRender(
                1, reinterpret_cast<void*>(static_cast<intptr_t>(number)), false, kRenderWindows),
            VideoRender::DestroyVideoRender),
        stream(module->AddIncomingRenderStream(7, 0, 0, 0, 1, 1, 2)) {
    module->StartRender(7);
  }
  ~Window() {
    // The module draws into the window, so it has to go first.
    module.reset();
    SimWindow_Close(number);
  }
  const int number;
  std::unique_ptr<VideoRender, void (*)(VideoRender*)> module;
  VideoRenderCallback* const stream;
};

// The sender's part, in microseconds a picture of processor time.
double Show(VideoRenderCallback* stream, int width, int height, int pictures, int interval_ms) {
  I420VideoFrame frame;
  double used = 0;
  const auto begin = Clock::now();
  for (int i = 0; i < pictures; ++i) {
    // Allocating and stamping happen before the clock is read, so only RenderFrame is counted.
    frame.AllocateEmpty(width, height, width, width / 2, width / 2);
    frame.Buffer(kYPlane)[0] = static_cast<uint8_t>(i);
    // RTP video time runs at 90 ticks a millisecond.
    frame.SetTimestamp(static_cast<uint32_t>(TickTime::NowMs() * 90));
    frame.SetRenderTimeMs(TickTime::NowMs());
    const double start = CpuMicroseconds();
    stream->RenderFrame(7, frame);
    // The first half only warms up. Of 60 pictures the last 30 count, and the division below uses
    // the same number, also when pictures is odd.
    if (i >= pictures / 2) used += CpuMicroseconds() - start;
    // Due times count from the beginning, so one late picture does not delay the rest.
    std::this_thread::sleep_until(begin + std::chrono::milliseconds((i + 1) * interval_ms));
  }
  return used / (pictures - pictures / 2);
}

void Run() {
  {
    Window window(1280, 720);
    // Ten pictures whose cost is thrown away, so that first-time work stays out of the share.
    Show(window.stream, 640, 360, 10, 33);
    const double before = ProcessCpuMicroseconds();
    const auto begin = Clock::now();
    Show(window.stream, 640, 360, 150, 33);
    const double elapsed = std::chrono::duration<double>(Clock::now() - begin).count();
    // Microseconds of the whole process over seconds elapsed: 1,000,000 in one second times 1e-4
    // is 100 percent.
    printf("640 x 360 at 30 a second, drawn in 1280 x 720: %.1f %% of a core\n",
           1e-4 * (ProcessCpuMicroseconds() - before) / elapsed);
  }
  Window window(64, 48);
  const double small = Show(window.stream, 320, 180, 60, 20);
  const double large = Show(window.stream, 1920, 1080, 60, 20);
  printf("handing over a picture of 320 x 180: %.1f us, of 1920 x 1080: %.1f us\n", small, large);
}

}  // namespace
}  // namespace OrvanRTC

int main() { OrvanRTC::Run(); }
