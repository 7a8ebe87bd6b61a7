// The render module with a host that draws by itself.
#include <chat_engine/video_renderer.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "modules/video_render/video_render.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// Runs the real render module against a host that supplies its own renderers and records what they
// are asked to draw. The host must be set as the factory before the module is opened, and each
// stream added then gets a renderer from it. Pictures given to a stream come back through
// renderFrame on another thread, where the host notes them under a lock and wakes the waiting
// test. Since drawing is asynchronous, tests wait for a number of pictures before they look at the
// record. At the end every renderer created must have been released.
struct Drawn {
  int64_t time_ms;
  uint32_t timestamp;
  int luma;
  int32_t rotation;
  bool mirror;
};

// Factory, observer and record in one. The record is guarded by lock_; the counters and switches
// are atomics because the module's threads and the test both touch them.
class Host final : public VideoRenderFactory, public VideoRenderObserver {
 public:
  class Renderer final : public ExternalVideoRenderer {
   public:
    Renderer(Host* host, const VideoRendererParameters& parameters)
        : host_(host), parameters_(parameters) {}
    void release() override {
      // Counted first, since host_ is gone with the object after the delete.
      ++host_->released;
      delete this;
    }
    int32_t initialize() override { return host_->initialize_result; }
    int32_t renderFrame(ExternalVideoFrame* frame, int32_t rotation, bool mirror) override {
      // Runs before the picture is noted and without lock_, so the hook may block or restart
      // streams while the test waits. WaitFor sees the picture only once the hook has returned.
      if (host_->on_picture) host_->on_picture();
      host_->Note(frame, rotation, mirror);
      return 0;
    }

   private:
    Host* const host_;
    const VideoRendererParameters parameters_;
  };

  ~Host() {
    if (kept_) kept_->release();
  }
  ExternalVideoRenderer* createRenderer(VideoRendererParameters* parameters) override {
    // Counts requests, even those answered with null, which is why TearDown looks at has_renderers
    // as well.
    ++created;
    callback = parameters->callback;
    return has_renderers ? new Renderer(this, *parameters) : nullptr;
  }
  void OnFirstFrameRendered(uint32_t, int32_t, int32_t) override { ++first_frames; }
  void OnFrameDelay(uint32_t, int32_t, int32_t, int32_t) override { ++delay_reports; }
  void OnViewSizeChanged(uint32_t, int32_t width, int32_t height) override {
    // Packs both sizes into one atomic, so they are read together: 640x480 becomes 6400480.
    view_size = width * 10000 + height;
  }
  void OnFrameRendered(uint32_t, int32_t, int32_t) override {}
  void OnIncomingFrame(uint32_t) override {}
  void OnWindowReleased(void* window) override { released_window = window; }

  // Counts the pictures since the last TakeDrawn, not since the start, and returns false when the
  // time runs out first.
  bool WaitFor(size_t pictures, int timeout_ms = 5000) {
    std::unique_lock<std::mutex> guard(lock_);
    return changed_.wait_for(guard, std::chrono::milliseconds(timeout_ms),
                             [&] { return drawn_.size() >= pictures; });
  }
  std::vector<Drawn> TakeDrawn() {
    std::lock_guard<std::mutex> guard(lock_);
    return std::exchange(drawn_, {});
  }
  // Needs a picture to have been drawn before; kept_ is null until then.
  int KeptLuma() {  // of the last picture
    std::lock_guard<std::mutex> guard(lock_);
    return kept_->buffer(0)[0];
  }

  std::function<void()> on_picture;  // set before the first one
  std::atomic<bool> has_renderers = true;
  std::atomic<int32_t> initialize_result = 0;
  std::atomic<ExternalVideoRendererCallback*> callback = nullptr;
  std::atomic<void*> released_window = nullptr;
  std::atomic<int> created{0}, released{0}, first_frames{0}, delay_reports{0}, view_size{0};

 private:
  void Note(ExternalVideoFrame* frame, int32_t rotation, bool mirror) {
    std::lock_guard<std::mutex> guard(lock_);
    if (kept_) kept_->release();
    // Cleared before the copy, so that the released picture is not left behind if none is written.
    kept_ = nullptr;
    frame->copyFrame(&kept_);
    drawn_.push_back(
        {TickTime::NowMs(), frame->timestamp(), frame->buffer(0)[0], rotation, mirror});
    changed_.notify_all();
  }

  std::mutex lock_;
  std::condition_variable changed_;
  std::vector<Drawn> drawn_;
  ExternalVideoFrame* kept_ = nullptr;
};

class ExternalRendererTest : public testing::Test {
 protected:
  void SetUp() override { SetVideoRenderFactory(&host_); }
  void TearDown() override {
    // The module goes first, while the host and the factory are still there to take back its
    // renderers; only then can the counts agree.
    module_.reset();
    SetVideoRenderFactory(nullptr);
    EXPECT_EQ(host_.released, host_.has_renderers ? host_.created.load() : 0);
  }
  void Open() {
    module_.reset(VideoRender::CreateVideoRender(1, &host_, false, kRenderWindows));
    module_->SetRenderObserver(&host_);
  }
  // Left greater than right asks for a mirrored picture. A refused stream comes back as null and
  // is not started.
  VideoRenderCallback* Stream(uint32_t id, float left = 0, float right = 1) {
    VideoRenderCallback* stream = module_->AddIncomingRenderStream(id, 0, left, 0, right, 1, 2);
    if (stream) {
      EXPECT_EQ(module_->StartRender(id), 0);
    }
    return stream;
  }
  static void Show(VideoRenderCallback* stream, uint32_t timestamp, uint8_t luma) {
    I420VideoFrame frame;
    frame.AllocateEmpty(32, 16, 32, 16, 16);
    std::fill_n(frame.Buffer(kYPlane), 32 * 16, luma);
    frame.SetTimestamp(timestamp);
    // Due at once, so any further waiting is the module's own smoothing.
    frame.SetRenderTimeMs(TickTime::NowMs());
    stream->RenderFrame(7, frame);
  }

  // Declared before module_ and so destroyed after it, as the module calls into the host.
  Host host_;
  std::unique_ptr<VideoRender, void (*)(VideoRender*)> module_{nullptr,
                                                               VideoRender::DestroyVideoRender};
};

TEST_F(ExternalRendererTest, HostGetsPicturesInTime) {
  Open();
  VideoRenderCallback* const stream = Stream(7);
  // 30 a second, three at a time.
  constexpr int kPictures = 90;
  const int64_t begin_ms = TickTime::NowMs();
  for (int i = 0; i < kPictures; ++i) {
    if (i % 3 == 0) {
      // Three pictures come together every 100 ms, though their timestamps are 33 ms apart.
      std::this_thread::sleep_for(
          std::chrono::milliseconds(begin_ms + i * 100 / 3 - TickTime::NowMs()));
    }
    Show(stream, 90000 + 3000 * static_cast<uint32_t>(i), 50);
  }
  // The result is ignored because pictures may be skipped; this only gives the last ones time to
  // appear.
  host_.WaitFor(kPictures, 300);
  const std::vector<Drawn> drawn = host_.TakeDrawn();
  EXPECT_GE(drawn.size(), kPictures * 8u / 10);  // a busy machine draws the newest only
  int close = 0;
  // Drawn as they came, about 60 of the 89 gaps would be close to 0, two for each group of three.
  // At most 9 under 10 ms shows that the groups were spread out.
  for (size_t i = 1; i < drawn.size(); ++i) close += drawn[i].time_ms - drawn[i - 1].time_ms < 10;
  EXPECT_LE(close, 9);
  // The timestamp falls far below the last one. The picture must be drawn all the same, and it is
  // not reported as a first frame again.
  Show(stream, 5, 60);  // the sender starts anew
  EXPECT_TRUE(host_.WaitFor(1));
  EXPECT_EQ(host_.first_frames, 1);
  EXPECT_GT(host_.delay_reports, 0);
}

TEST_F(ExternalRendererTest, MirrorsTurnsAndTellsViewSizes) {
  Open();
  VideoRenderCallback* const stream = Stream(7, 1, 0);
  module_->SetRotateInfo(90, 270);
  Show(stream, 3000, 50);
  ASSERT_TRUE(host_.WaitFor(1));
  const Drawn first = host_.TakeDrawn()[0];
  // The difference of the two angles, 90 - 270.
  EXPECT_EQ(first.rotation, -180);
  EXPECT_TRUE(first.mirror);
  // The size assumed until the host tells its own, which the next picture then reports.
  EXPECT_EQ(host_.view_size, 6400480);
  host_.callback.load()->onViewSizeChanged(320, 200);
  Show(stream, 9000, 51);
  ASSERT_TRUE(host_.WaitFor(1));
  EXPECT_EQ(host_.view_size, 3200200);

  EXPECT_EQ(module_->DeleteIncomingRenderStream(7), 0);
  EXPECT_EQ(host_.released, 1);
  EXPECT_EQ(host_.KeptLuma(), 51) << "the host's copy outlives the stream";
}

TEST_F(ExternalRendererTest, RefusalsLeaveNothingBehind) {
  Open();
  host_.initialize_result = 1;
  // Each attempt creates a renderer that fails to initialize. It must be released at once and
  // leave no stream, or the id could not be used again below.
  for (int i = 0; i < 50; ++i) ASSERT_EQ(Stream(7), nullptr);
  EXPECT_EQ(host_.released, 50);
  EXPECT_EQ(module_->GetNumIncomingRenderStreams(), 0u);
  host_.initialize_result = 0;
  VideoRenderCallback* const stream = Stream(7);
  ASSERT_NE(stream, nullptr);
  EXPECT_EQ(Stream(7), nullptr) << "twice";
  Show(stream, 3000, 50);
  EXPECT_TRUE(host_.WaitFor(1));
  host_.callback.load()->onWindowReleased();
  // The window given to the module in Open.
  EXPECT_EQ(host_.released_window, &host_);
  EXPECT_EQ(Stream(8), nullptr);
  Show(stream, 9000, 50);
  // Nothing has been taken from the record, so 2 means the earlier picture and this one.
  EXPECT_TRUE(host_.WaitFor(2)) << "the other one goes on";
}

TEST_F(ExternalRendererTest, StartImageUntilThePictureAndTheLastOneAfter) {
  Open();
  I420VideoFrame image;
  image.AllocateEmpty(32, 16, 32, 16, 16);
  std::fill_n(image.Buffer(kYPlane), 32 * 16, uint8_t{9});
  // Not through Stream, which would start it before the image is set.
  VideoRenderCallback* const stream = module_->AddIncomingRenderStream(7, 0, 0, 0, 1, 1, 2);
  module_->SetStartImage(7, image);
  module_->StartRender(7);
  ASSERT_TRUE(host_.WaitFor(3)) << "for a host that has forgotten it";
  const std::vector<Drawn> starts = host_.TakeDrawn();
  EXPECT_EQ(starts[0].luma, 9);
  // Three drawings span two pauses, so each is about 200 ms or more.
  EXPECT_GE(starts[2].time_ms - starts[0].time_ms, 400) << "at little cost";
  Show(stream, 3000, 50);
  // WaitFor would not do here, as repeated start images count as drawn too. This waits up to 5 s
  // for the first real picture.
  for (int i = 0; i < 500 && host_.first_frames == 0; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  module_->StopRender(7);
  I420VideoFrame last;
  EXPECT_EQ(module_->GetLastRenderedFrame(7, last), 0);
  ASSERT_FALSE(last.IsZeroSize());
  // The picture's 50, not the 9 of the start image, and still there after the stop.
  EXPECT_EQ(last.Buffer(kYPlane)[0], 50);
}

// Each picture begins the stream twice anew: still one at a time is drawn, and all ends.
TEST_F(ExternalRendererTest, AStreamMayBeStartedAnewWhileItIsDrawn) {
  Open();
  I420VideoFrame image;
  image.AllocateEmpty(32, 16, 32, 16, 16);
  const auto start = [&] {
    module_->AddIncomingRenderStream(7, 0, 0, 0, 1, 1, 2);
    module_->SetStartImage(7, image);
    module_->StartRender(7);
  };
  std::atomic<int> draws{0}, together{0};
  std::atomic<bool> restarts{true};
  // The hook runs inside renderFrame of the very stream it deletes, so a deletion that waited for
  // the drawing to end would never return. A count above 1 on entry means that a new renderer
  // draws while an old one is still at it.
  host_.on_picture = [&] {
    if (++draws > 1) ++together;
    for (int i = 0; i < 2 && restarts; ++i) {
      module_->DeleteIncomingRenderStream(7);
      start();
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    --draws;
  };
  start();
  EXPECT_TRUE(host_.WaitFor(10));
  EXPECT_EQ(together, 0);
  // Lets hooks that are under way finish without another restart. The hook refers to this module
  // and to locals of the test, so the drawing has to be over before either goes.
  restarts = false;
  EXPECT_TRUE(AwaitHostRenderers());
  module_.reset();
  EXPECT_TRUE(AwaitHostRenderers());
}

// Or two whose renderers stop each other's would wait in vain.
TEST_F(ExternalRendererTest, AStreamStopsAnotherWithoutWaitingForItsPicture) {
  Open();
  std::atomic<bool> is_drawn = false;
  std::promise<void> stopped;
  int64_t took_ms = -1;
  host_.on_picture = [&] {
    // The first picture, of stream 7, is held here until the second, of stream 8, has stopped
    // stream 7. If StopRender waited for the held picture, neither could go on.
    if (!is_drawn.exchange(true)) {
      stopped.get_future().wait();
      return;
    }
    const int64_t begin_ms = TickTime::NowMs();
    module_->StopRender(7);
    took_ms = TickTime::NowMs() - begin_ms;
    stopped.set_value();
  };
  Show(Stream(7), 3000, 50);
  while (!is_drawn) std::this_thread::yield();
  // Shown only once stream 7 is inside the hook; otherwise this picture might be the one that is
  // held.
  Show(Stream(8), 3000, 50);
  EXPECT_TRUE(host_.WaitFor(2));
  EXPECT_LT(took_ms, 1500);
}

// Each operation has its own answer when there is no renderer or no such stream.
TEST_F(ExternalRendererTest, AnswersWithoutRendererOrStream) {
  Open();
  // Moved into a local, so both modules end with the test. This one can make renderers but has no
  // stream 9, the id asked for below.
  const std::unique_ptr<VideoRender, void (*)(VideoRender*)> with = std::move(module_);
  // Without a factory at its creation the second module gets no renderer, and it stays so when the
  // factory is set again afterwards.
  SetVideoRenderFactory(nullptr);
  const std::unique_ptr<VideoRender, void (*)(VideoRender*)> without(
      VideoRender::CreateVideoRender(1, &host_, false, static_cast<VideoRenderType>(3)),
      VideoRender::DestroyVideoRender);
  SetVideoRenderFactory(&host_);
  I420VideoFrame frame;
  uint32_t number;
  float edge;
  const struct {
    const char* name;
    int64_t no_renderer, no_stream;
    // Widens the differing return types to one, so that all answers fit the same table.
    std::function<int64_t(VideoRender&)> call;
  } operations[] = {
      {"SetRenderOverflowMode", -2, -3, [](auto& m) { return m.SetRenderOverflowMode(9, 1); }},
      {"SetViewOrientation", -2, -3, [](auto& m) { return m.SetViewOrientation(9, 1); }},
      {"SetRotateInfo", -1, -1, [](auto& m) { return m.SetRotateInfo(0, 0); }},
      {"SetCameraOrientation", -1, 0, [](auto& m) { return m.SetCameraOrientation(0, 0); }},
      {"ChangeWindow", -1, 0, [&](auto& m) { return m.ChangeWindow(&host_); }},
      {"Delete", -1, -1, [](auto& m) { return m.DeleteIncomingRenderStream(9); }},
      {"AddExternal", -1, -1, [](auto& m) { return m.AddExternalRenderCallback(9, nullptr); }},
      {"Properties", -1, -1,
       [&](auto& m) {
         // All four edges go to the same variable, as only the return value matters.
         return m.GetIncomingRenderStreamProperties(9, number, edge, edge, edge, edge);
       }},
      {"GetIncomingFrameRate", 0, 0, [](auto& m) { return m.GetIncomingFrameRate(9); }},
      {"GetLastRenderedFrame", -1, 0, [&](auto& m) { return m.GetLastRenderedFrame(9, frame); }},
      {"StartRender", -1, -1, [](auto& m) { return m.StartRender(9); }},
      {"StopRender", -1, -1, [](auto& m) { return m.StopRender(9); }},
      {"ResetRender", 0, 0, [](auto& m) { return m.ResetRender(); }},
      {"PreferredVideoType", 0, 0, [](auto& m) { return m.PreferredVideoType(); }},
      {"GetScreenResolution", -1, -1,
       [&](auto& m) { return m.GetScreenResolution(number, number); }},
      {"SetStreamCropping", 0, -1, [](auto& m) { return m.SetStreamCropping(9, 0, 0, 1, 1); }},
      {"SetExpectedRenderDelay", 0, -1, [](auto& m) { return m.SetExpectedRenderDelay(9, 5); }},
      {"GetExpectedRenderDelay", 0, -1, [](auto& m) { return m.GetExpectedRenderDelay(9); }},
      {"ConfigureRenderer", 0, -1, [](auto& m) { return m.ConfigureRenderer(9, 0, 0, 0, 1, 1); }},
      {"SetTransparentBackground", 0, -1, [](auto& m) { return m.SetTransparentBackground(true); }},
      {"SetBitmap", -1, -1, [](auto& m) { return m.SetBitmap(nullptr, 0, nullptr, 0, 0, 1, 1); }},
      {"SetText", -1, -1, [](auto& m) { return m.SetText(0, nullptr, 0, 0, 0, 0, 0, 1, 1); }},
      {"SetStartImage", -1, -1, [&](auto& m) { return m.SetStartImage(9, frame); }},
      {"SetTimeoutImage", -1, -1, [&](auto& m) { return m.SetTimeoutImage(9, frame, 5); }},
      {"MirrorRenderStream", -1, -1,
       [](auto& m) { return m.MirrorRenderStream(9, true, true, true); }},
  };
  for (const auto& operation : operations) {
    EXPECT_EQ(operation.call(*without), operation.no_renderer) << operation.name;
    EXPECT_EQ(operation.call(*with), operation.no_stream) << operation.name;
  }
}

}  // namespace
}  // namespace OrvanRTC
