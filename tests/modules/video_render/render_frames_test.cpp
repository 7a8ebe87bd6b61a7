// When the frames of a stream are drawn, on a clock that the test moves.
#include <gtest/gtest.h>
#include <malloc.h>

#include <atomic>
#include <memory>

#include "modules/video_render/video_render_callback.h"
#include "modules/video_render/video_render_frames.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// Feeds a VideoRenderFrames queue with small frames and checks which one it hands out, and when.
// Add() puts a frame in with a 90 kHz timestamp; Draw() takes one out, gives it back to the queue
// and turns its timestamp into milliseconds again. The clock is this variable, which SetUp()
// installs as the source of TickTime, so for the queue time passes just where a test adds to it.
// The wait that the queue reports goes to retry_ms_, and a test can add that to the clock next.
std::atomic<int64_t> now_ms;

class RenderFramesTest : public testing::Test {
 protected:
  void SetUp() override {
    now_ms = 5000000;
    TickTime::SetSource([] { return now_ms.load(); });
  }
  void TearDown() override { TickTime::SetSource(nullptr); }

  // A picture that was taken so many ms after the first one.
  int32_t Add(int64_t taken_ms, int64_t render_time_ms = 0) {
    I420VideoFrame frame;
    frame.AllocateEmpty(16, 16, 16, 8, 8);
    frame.SetTimestamp(static_cast<uint32_t>(first_timestamp_ + 90 * taken_ms));
    frame.SetRenderTimeMs(render_time_ms ? render_time_ms : now_ms.load());
    return frames_->AddFrame(frame);
  }
  // When the drawn picture was taken; -1 when there is none to draw.
  int64_t Draw() {
    retry_ms_ = 1000;
    std::unique_ptr<I420VideoFrame> frame = frames_->FrameToRender(&retry_ms_);
    if (!frame) return -1;
    const auto taken = static_cast<uint32_t>(frame->Timestamp() - first_timestamp_) / 90;
    frames_->ReturnFrame(std::move(frame));
    return taken;
  }

  // This is 4096 ticks below the end of 32 bits, so pictures taken from 46 ms on have small
  // timestamps again. The unsigned subtraction in Draw() still finds the distance: 66 ms is 5940
  // ticks, stored as 1844.
  uint32_t first_timestamp_ = 0xFFFFF000;  // wraps soon
  std::unique_ptr<VideoRenderFrames> frames_ = std::make_unique<VideoRenderFrames>(7);
  int32_t retry_ms_ = 0;
};

TEST_F(RenderFramesTest, FirstTheNewestThenOneAtItsTime) {
  for (const int taken : {0, 33, 66}) Add(taken);
  EXPECT_EQ(Draw(), 66);
  Add(100);
  Add(133);
  EXPECT_EQ(Draw(), -1);
  now_ms += 20;  // 16 ms before its time
  EXPECT_EQ(Draw(), 100);
  EXPECT_EQ(Draw(), -1);
  EXPECT_GT(retry_ms_, 0);
  now_ms += retry_ms_;
  EXPECT_EQ(Draw(), 133);
  for (const int taken : {166, 200, 400}) Add(taken);
  now_ms += 500;  // everything is late: the newest counts
  EXPECT_EQ(Draw(), 400);
}

TEST_F(RenderFramesTest, ManyWaitingFramesAreNotPaced) {
  Add(0);
  Draw();
  for (int i = 1; i <= 32; ++i) Add(33 * i);
  // No time has passed since the first draw, yet 33, 66 and 99 are skipped and the fourth is
  // drawn, which leaves 28.
  EXPECT_EQ(Draw(), 132) << "the fewer are left, the slower they go";
  for (int i = 33; i <= 64; ++i) Add(33 * i);
  // With those 28, 60 frames wait now, and a single draw jumps past the thirtieth.
  EXPECT_GT(Draw(), 33 * 30);
}

TEST_F(RenderFramesTest, ASenderThatStartsAnewIsSeenAtOnce) {
  Add(1800000);
  EXPECT_EQ(Draw(), 1800000);
  Add(0);
  EXPECT_EQ(Draw(), 0);
  Add(1800000);
  EXPECT_EQ(Draw(), 1800000);
  Add(1804000);  // with another codec, say
  // The timestamps leap by 4 s but only 200 ms pass, so a gap this long is not waited out.
  now_ms += 200;
  EXPECT_EQ(Draw(), 1804000);
}

TEST_F(RenderFramesTest, ARenderDelayHoldsFramesBackWhileTheyCome) {
  EXPECT_EQ(frames_->SetRenderDelay(-1), -1);
  ASSERT_EQ(frames_->SetRenderDelay(200), 0);
  EXPECT_EQ(frames_->RenderDelay(), 200u);
  Add(0);
  EXPECT_EQ(Draw(), 0);
  for (int i = 1; i <= 5; ++i) {
    now_ms += 33;
    Add(33 * i);
    EXPECT_EQ(Draw(), -1) << i;
  }
  EXPECT_GT(retry_ms_, 30) << "nobody needs to ask all the time";
  now_ms += retry_ms_;  // 201 ms after the last release
  EXPECT_EQ(Draw(), 33) << "nothing was drawn for long";

  // The preview has no delay.
  frames_ = std::make_unique<VideoRenderFrames>(kLocalRenderStream);
  frames_->SetRenderDelay(200);
  Add(0);
  Draw();
  now_ms += 33;
  Add(33);
  EXPECT_EQ(Draw(), 33);
}

TEST_F(RenderFramesTest, RefusesWhatIsLateEarlyOrTooMuch) {
  EXPECT_EQ(Add(0, now_ms - 600), 1) << "nothing else waits";
  EXPECT_EQ(Add(33, now_ms - 600), -1);
  EXPECT_EQ(Add(33, now_ms + 10001), -1);
  // AddFrame() answers with the number of waiting frames. The refused ones were not counted, so
  // this goes on from 2 and ends with 101 in the queue.
  for (int i = 2; i <= 101; ++i) EXPECT_EQ(Add(33 * i), i);
  EXPECT_EQ(Add(5000), -1);
  frames_->ReleaseAllFrames();
  EXPECT_EQ(Add(5000), 1);
}

TEST_F(RenderFramesTest, MemoryOfManyFramesGoesBack) {
  const auto megabytes = [] {
    const struct mallinfo2 info = mallinfo2();
    // Malloc may map large blocks outside its heap, where uordblks misses them, hence hblkhd. The
    // 50 frames below need about 69 MB.
    return static_cast<double>(info.uordblks + info.hblkhd) / 1e6;
  };
  const double before = megabytes();
  I420VideoFrame frame;
  for (int i = 0; i < 50; ++i) {
    frame.AllocateEmpty(1280, 720, 1280, 640, 640);
    frame.SetTimestamp(static_cast<uint32_t>(3000 * i));
    frame.SetRenderTimeMs(now_ms);
    frames_->AddFrame(frame);
  }
  while (Draw() != -1) now_ms += 1000;
  EXPECT_LT(megabytes() - before, 10);
}

}  // namespace
}  // namespace OrvanRTC
