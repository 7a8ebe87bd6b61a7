// From a camera to the encode queue: what local pictures cost while nobody codes them, and what an
// engine with views costs that shows nothing.
#include <chat_engine/video_renderer.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <initializer_list>
#include <memory>
#include <string>
#include <thread>

#include "chat_engine/engine_parts.h"
#include "chat_engine/video/host/video_registrations.h"
#include "engine_profile/engine_profile.h"
#include "modules/video_render/video_render.h"
#include "platform/sim_camera.h"
#include "tools/cpu_time.h"

namespace OrvanRTC {
namespace {

// Draws nothing, so that only the engine's part counts.
class Host final : public VideoRenderFactory, public HostEventHandler {
 public:
  ExternalVideoRenderer* createRenderer(VideoRendererParameters*) override { return &renderer_; }
  int Shown() const { return renderer_.shown; }

 private:
  class Renderer final : public ExternalVideoRenderer {
    void release() override {}
    int32_t initialize() override { return 0; }
    int32_t renderFrame(ExternalVideoFrame*, int32_t, bool) override {
      ++shown;
      return 0;
    }

   public:
    std::atomic<int> shown{0};
  };
  Renderer renderer_;
};

// What the threads with these beginnings of a name have used, in nanoseconds; without one: all.
double UsedBy(std::initializer_list<const char*> names) {
  if (names.size() == 0) return 1e3 * ProcessCpuMicroseconds();
  double used = 0;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string name;
    double nanoseconds = 0;
    std::ifstream(thread.path() / "comm") >> name;
    std::ifstream(thread.path() / "schedstat") >> nanoseconds;
    for (const char* wanted : names) used += name.starts_with(wanted) ? nanoseconds : 0;
  }
  return used;
}

void Measure(const char* what, std::initializer_list<const char*> threads) {
  constexpr int kSeconds = 5;
  std::this_thread::sleep_for(std::chrono::seconds(1));
  const double before = UsedBy(threads);
  std::this_thread::sleep_for(std::chrono::seconds(kSeconds));
  printf("%s: %.1f %% of a core\n", what, 1e-7 * (UsedBy(threads) - before) / kSeconds);
}

void Run() {
  Host host;
  SetVideoRenderFactory(&host);
  SetChatEngineProfile(R"({"audioEngine": {"maxVideoFrameRate": 30}})");
  const std::unique_ptr<VideoEngineControl> engine(CreateVideoEngine(&host, nullptr));
  engine->init();
  char windows[8];
  for (uint32_t uid = 0; uid < 8; ++uid) {
    PendingUserView(&windows[uid], uid);
    BindUserView(uid, &windows[uid], 2, 0);
  }
  engine->startRemoteRender(0);
  Measure("eight views without pictures", {});

  // A camera that delivers I420, so that nothing is decoded.
  const SimCameraFormat format = {"I420", 1280, 720, 30, 1, 1};
  const int camera = SimCamera_Plug("wide", "wide", "wide", &format, 1);
  engine->setCodecResolution(1280, 720);
  engine->setCaptureDeviceById("wide");
  engine->startCapture(nullptr);
  engine->enableLocalVideoRender(true);
  Measure(
      "pictures of 1280 x 720 at 30 a second, from the camera's callback to encoder and preview",
      {"ViECapture", "IncomingVideo"});
  printf("the preview showed %d pictures\n", host.Shown());
  engine->stopCapture();
  engine->terminate();
  SimCamera_Unplug(camera);
}

}  // namespace
}  // namespace OrvanRTC

int main() { OrvanRTC::Run(); }
