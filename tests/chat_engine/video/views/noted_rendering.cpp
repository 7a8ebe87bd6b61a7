/*
 * Stands in for the real video renderer with a module that draws nothing and keeps a record for
 * each window. VideoRender::CreateVideoRender hands the engine a NotedRender, whose calls and
 * frames end up in the NotedWindow of its window; tests read copies of it through WindowState. The
 * record is one global object behind one mutex, as the engine may draw on other threads. A test
 * resets it first, then sets failures or a hook before the engine makes the module they are meant
 * for.
 */
#include "tests/chat_engine/video/views/noted_rendering.h"

#include <atomic>
#include <map>
#include <mutex>

namespace OrvanRTC {
namespace {

// The mutex is not recursive: code that holds it must not call Fails, Note or TellOfModule, which
// lock it themselves.
struct {
  std::mutex lock;  // guards the following
  RenderFailure failure = RenderFailure::kNone;
  int modules_made = 0;
  std::function<void()> on_module;
  std::map<void*, NotedWindow> windows;  // that have a module
  // Not owned. It is the one that was set last and stays here after its module is gone.
  VideoRenderObserver* observer = nullptr;
} rendering;

bool Fails(RenderFailure failure) {
  std::lock_guard<std::mutex> guard(rendering.lock);
  return rendering.failure == failure;
}

// Swapping leaves on_module empty, so an act runs once. It runs after the lock is released,
// because it may call into the engine or ask for WindowState, which would otherwise deadlock.
void TellOfModule() {
  std::function<void()> act;
  {
    std::lock_guard<std::mutex> guard(rendering.lock);
    act.swap(rendering.on_module);
  }
  if (act) act();
}

class NotedRender final : public VideoRender, private VideoRenderCallback {
 public:
  explicit NotedRender(void* window) : window_(window) {
    // The first module of a window creates its entry here, with streams going from 0 to 1.
    Note([](NotedWindow& noted) { ++noted.streams; });
  }
  ~NotedRender() override {
    std::lock_guard<std::mutex> guard(rendering.lock);
    // With two modules in one window the first to go leaves streams at 1 and the entry stays; the
    // second brings it to 0 and erases it, so the window reads as new.
    if (--rendering.windows[window_].streams == 0) rendering.windows.erase(window_);
  }

  void SetRenderObserver(VideoRenderObserver* observer) override {
    std::lock_guard<std::mutex> guard(rendering.lock);
    rendering.observer = observer;
  }
  VideoRenderCallback* AddIncomingRenderStream(uint32_t stream_id, uint32_t, float left, float,
                                               float right, float, int32_t mode) override {
    Note([&](NotedWindow& window) {
      window.stream_id = stream_id;
      // A mirrored picture comes with its edges exchanged: left 1 and right 0 give true, left 0
      // and right 1 give false.
      window.mirrored = left > right;
      window.mode = mode;
    });
    // The window is noted before the refusal, so a refused stream's id stays readable until its
    // module is destroyed.
    return Fails(RenderFailure::kNoStream) ? nullptr : this;
  }
  int32_t StartRender(uint32_t) override {
    // Set even if -1 is returned below. After a failed start it reads false again only when the
    // window's entry is erased.
    Note([](NotedWindow& window) { window.started = true; });
    return Fails(RenderFailure::kNoStart) ? -1 : 0;
  }
  int32_t SetStartImage(uint32_t, const I420VideoFrame& frame) override {
    // One byte is enough to tell pictures apart, as the tests fill each with a single luma.
    Note([&](NotedWindow& window) { window.start_image_luma = frame.Buffer(kYPlane)[0]; });
    return 0;
  }
  int32_t GetLastRenderedFrame(uint32_t, I420VideoFrame& frame) override {
    std::lock_guard<std::mutex> guard(rendering.lock);
    // Before the first picture this returns 0 and leaves the caller's frame untouched.
    return last_frame_.IsZeroSize() ? 0 : frame.CopyFrom(last_frame_);
  }
  int32_t SetRenderOverflowMode(uint32_t, int32_t mode) override {
    Note([&](NotedWindow& window) { window.mode = mode; });
    return 0;
  }
  int32_t SetRotateInfo(int32_t video, int32_t render) override {
    Note([&](NotedWindow& window) { window.rotations.emplace_back(video, render); });
    return 0;
  }
  int32_t SetExpectedRenderDelay(uint32_t, int32_t delay_ms) override {
    delay_ms_ = delay_ms;
    return 0;
  }
  int32_t GetExpectedRenderDelay(uint32_t) override { return delay_ms_; }

  int32_t ChangeId(int32_t) override { return 0; }
  int32_t TimeUntilNextProcess() override { return 50; }
  int32_t Process() override { return 0; }
  int32_t SetViewOrientation(uint32_t, int32_t) override { return 0; }
  int32_t SetCameraOrientation(int32_t, int32_t) override { return 0; }
  void* Window() override { return window_; }
  int32_t ChangeWindow(void*) override { return -1; }
  int32_t DeleteIncomingRenderStream(uint32_t) override { return 0; }
  int32_t AddExternalRenderCallback(uint32_t, VideoRenderCallback*) override { return -1; }
  int32_t GetIncomingRenderStreamProperties(uint32_t, uint32_t&, float&, float&, float&,
                                            float&) override {
    return -1;
  }
  uint32_t GetIncomingFrameRate(uint32_t) override { return 0; }
  uint32_t GetNumIncomingRenderStreams() override { return 1; }
  bool HasIncomingRenderStream(uint32_t) override { return true; }
  int32_t StopRender(uint32_t) override { return 0; }
  int32_t ResetRender() override { return 0; }
  int32_t PreferredVideoType() override { return 0; }
  bool IsFullScreen() override { return false; }
  int32_t GetScreenResolution(uint32_t&, uint32_t&) override { return -1; }
  uint32_t RenderFrameRate(uint32_t) override { return 0; }
  int32_t SetStreamCropping(uint32_t, float, float, float, float) override { return 0; }
  int32_t ConfigureRenderer(uint32_t, uint32_t, float, float, float, float) override { return 0; }
  int32_t SetTransparentBackground(bool) override { return 0; }
  int32_t SetBitmap(const void*, uint8_t, const void*, float, float, float, float) override {
    return -1;
  }
  int32_t SetText(uint8_t, const uint8_t*, int32_t, uint32_t, uint32_t, float, float, float,
                  float) override {
    return -1;
  }
  int32_t SetTimeoutImage(uint32_t, const I420VideoFrame&, uint32_t) override { return 0; }
  int32_t MirrorRenderStream(uint32_t, bool, bool, bool) override { return 0; }

 private:
  template <typename Function>
  void Note(Function function) {
    // The function runs under the lock, so it must be short and must not lock again. RenderFrame
    // relies on this to guard last_frame_ too, which GetLastRenderedFrame reads under the same
    // lock.
    std::lock_guard<std::mutex> guard(rendering.lock);
    function(rendering.windows[window_]);
  }

  // Private here, but reached through the VideoRenderCallback that AddIncomingRenderStream
  // returns.
  int32_t RenderFrame(uint32_t, I420VideoFrame& frame) override {
    Note([&](NotedWindow& window) {
      last_frame_.CopyFrom(frame);
      window.last_luma = frame.Buffer(kYPlane)[0];
      ++window.pictures;
    });
    return 0;
  }
  bool ViewSizeChanged(int32_t*, int32_t*) override { return false; }

  void* const window_;
  I420VideoFrame last_frame_;
  // Read and written without the lock, hence atomic.
  std::atomic<int32_t> delay_ms_{0};
};

}  // namespace

void ResetRendering() {
  // Windows are not cleared: a module that still lives would later count its new entry from 0 to
  // -1, and that entry would never be erased.
  std::lock_guard<std::mutex> guard(rendering.lock);
  rendering.failure = RenderFailure::kNone;
  rendering.modules_made = 0;
}

void FailRendering(RenderFailure failure) {
  std::lock_guard<std::mutex> guard(rendering.lock);
  rendering.failure = failure;
}

void OnNextRenderModule(std::function<void()> act) {
  std::lock_guard<std::mutex> guard(rendering.lock);
  rendering.on_module = std::move(act);
}

int RenderModulesMade() {
  std::lock_guard<std::mutex> guard(rendering.lock);
  return rendering.modules_made;
}

size_t RenderModulesLeft() {
  std::lock_guard<std::mutex> guard(rendering.lock);
  // Counts windows, not modules: two streams in one window make 1.
  return rendering.windows.size();
}

VideoRenderObserver& RenderObserver() {
  std::lock_guard<std::mutex> guard(rendering.lock);
  return *rendering.observer;
}

NotedWindow WindowState(intptr_t window) {
  std::lock_guard<std::mutex> guard(rendering.lock);
  // Looks up with find, since operator[] would add an entry that RenderModulesLeft then counts.
  const auto found = rendering.windows.find(reinterpret_cast<void*>(window));
  return found == rendering.windows.end() ? NotedWindow() : found->second;
}

void SetVideoRenderFactory(VideoRenderFactory*) {}
VideoRenderFactory* GetVideoRenderFactory() { return nullptr; }
bool AwaitHostRenderers() { return true; }

VideoRender* VideoRender::CreateVideoRender(int32_t, void* window, bool, VideoRenderType) {
  {
    std::lock_guard<std::mutex> guard(rendering.lock);
    // Counted before the refusal, so attempts that end in kNoModule count as well.
    ++rendering.modules_made;
    if (rendering.failure == RenderFailure::kNoModule) return nullptr;
  }
  // The lock is released by now, and the new module is not noted yet: an act that runs here sees
  // just the older streams.
  TellOfModule();
  return new NotedRender(window);
}
void VideoRender::DestroyVideoRender(VideoRender* module) {
  // The act runs while the module is still noted in its window.
  TellOfModule();
  delete module;
}

}  // namespace OrvanRTC
