// What a user sees in the window.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "common_video/pixel_formats.h"
#include "modules/video_render/video_render.h"
#include "modules/video_render/win/picture_placement.h"
#include "platform/sim_desktop.h"
#include "platform/sim_surface.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// Checks the geometry of a picture in its window by plain calls, and then the whole way from a
// frame to the pixels of a simulated window. Open() has to come first: it binds a render module to
// the window and starts stream 7. Show() and ShowQuarters() push I420 frames into stream_, and the
// readers look at what has arrived in window_. Drawing does not happen within the push, so the
// tests poll with a time limit or wait for the count of draws to rise. Device losses and failing
// calls are injected in between through the simulation.
TEST(PicturePlacement, FitsFillsAndChooses) {
  // Mode 2 keeps the whole picture inside the window, mode 1 covers the window, and mode 3 comes
  // out as either: 853 by 480 covers it, 666 by 500 lies inside. A quarter turn swaps the sides
  // first, and 450 degrees count as 90, so 480 by 640 then fills 640 by 480 exactly. A frame
  // without a size gets the size of the window.
  const struct {
    RenderSize frame, window;
    int32_t rotation, mode;
    RenderSize fitted;
  } cases[] = {
      {{1280, 720}, {640, 480}, 0, 2, {640, 360}},  {{1280, 720}, {640, 480}, 0, 1, {853, 480}},
      {{1280, 720}, {640, 480}, 0, 3, {853, 480}},  {{640, 480}, {700, 500}, 0, 3, {666, 500}},
      {{640, 480}, {640, 480}, 90, 2, {360, 480}},  {{640, 480}, {640, 480}, 270, 1, {640, 853}},
      {{480, 640}, {640, 480}, 450, 2, {640, 480}}, {{0, 0}, {640, 480}, 0, 2, {640, 480}}};
  for (const auto& c : cases) {
    const RenderSize fitted = FitRenderSize(c.frame, c.window, c.rotation, c.mode);
    EXPECT_NEAR(fitted.width, c.fitted.width, 1);
    EXPECT_NEAR(fitted.height, c.fitted.height, 1);
  }
  // The left edge is 1 and the right one 0, and that order has to survive the centring. A height
  // of 360 in 480 leaves 60 rows above and below, and 60 / 480 is 0.125.
  const PictureEdges mirrored = CentrePicture({640, 360}, {640, 480}, {1, 0, 0, 1}, 0, 2);
  EXPECT_FLOAT_EQ(mirrored.left, 1);
  EXPECT_FLOAT_EQ(mirrored.top, 0.125f);
  EXPECT_FLOAT_EQ(mirrored.bottom, 0.875f);
}

class WindowTest : public testing::Test {
 protected:
  void Open(int width, int height) {
    window_ = SimWindow_Open("call", 0, 0, width, height);
    module_.reset(VideoRender::CreateVideoRender(
        1, reinterpret_cast<void*>(static_cast<intptr_t>(window_)), false, kRenderWindows));
    stream_ = module_->AddIncomingRenderStream(7, 0, 0, 0, 1, 1, 2);
    ASSERT_NE(stream_, nullptr);
    ASSERT_EQ(module_->StartRender(7), 0);
  }
  void TearDown() override {
    // The module was given the window, so it has to be gone before the desktop is reset.
    module_.reset();
    SimDesktop_Reset();
    EXPECT_EQ(SimSurface_Reset(), 0);
  }
  void Show(int width, int height, int luma) {
    I420VideoFrame frame;
    // Rows are 62 bytes longer than the picture is wide, so code that takes them as packed shows a
    // skewed picture.
    const int stride = width + 62;
    frame.AllocateEmpty(width, height, stride, stride / 2, stride / 2);
    for (int y = 0; y < height; ++y) {
      // A negative luma asks for a slanted gradient, which wraps at 256 through the cast. Its
      // neighbouring pixels differ, so a shift by one pixel shows.
      for (int x = 0; x < width; ++x) {
        frame.Buffer(kYPlane)[y * stride + x] = static_cast<uint8_t>(luma < 0 ? x + y : luma);
      }
    }
    std::fill_n(frame.Buffer(kUPlane), stride / 2 * ((height + 1) / 2), uint8_t{110});
    std::fill_n(frame.Buffer(kVPlane), stride / 2 * ((height + 1) / 2), uint8_t{140});
    if (luma < 0) shown_.CopyFrom(frame);
    frame.SetTimestamp(static_cast<uint32_t>(TickTime::NowMs() * 90));
    frame.SetRenderTimeMs(TickTime::NowMs());
    stream_->RenderFrame(7, frame);
  }
  std::vector<uint32_t> Read(int width, int height) const {
    std::vector<uint32_t> pixels(static_cast<size_t>(width * height));
    SimWindow_Read(window_, 0, 0, width, height, pixels.data());
    return pixels;
  }
  // 1 2
  // 3 4
  void ShowQuarters(int width, int height) {
    I420VideoFrame frame;
    frame.AllocateEmpty(width, height, width, width / 2, width / 2);
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        const int quarter = 1 + (x >= width / 2) + 2 * (y >= height / 2);
        frame.Buffer(kYPlane)[y * width + x] = static_cast<uint8_t>(16 + 50 * quarter);
      }
    }
    std::fill_n(frame.Buffer(kUPlane), width * height / 4, uint8_t{128});
    std::fill_n(frame.Buffer(kVPlane), width * height / 4, uint8_t{128});
    frame.SetTimestamp(static_cast<uint32_t>(TickTime::NowMs() * 90));
    frame.SetRenderTimeMs(TickTime::NowMs());
    stream_->RenderFrame(7, frame);
  }
  char QuarterAt(int x, int y) const {  // 0 where there is no picture
    uint32_t pixel = 0;
    SimWindow_Read(window_, x, y, 1, 1, &pixel);
    // The chroma is neutral, so blue alone tells the brightness. Quarter 3 has luma 166, which
    // becomes about 150 * 255 / 219 = 174, and (174 + 29) / 58 gives 3; black gives 29 / 58 = 0.
    return static_cast<char>('0' + (static_cast<int>(pixel & 255) + 29) / 58);
  }
  // Without a further picture.
  bool ComesBack(int luma, int width, int height) const {
    for (int i = 0; i < 500; ++i) {
      if (IsSeen(luma, width, height)) return true;
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return false;
  }
  bool IsSeen(int luma, int width, int height) const {  // in the middle of the window
    uint32_t pixel = 0;
    SimWindow_Read(window_, width / 2, height / 2, 1, 1, &pixel);
    // Compares green with the luma stretched from 16..235 to 0..255: 150 becomes 156. The chroma
    // that Show() sets moves green by only about 3, which the tolerance absorbs.
    return std::abs(static_cast<int>(pixel >> 8 & 255) - (luma - 16) * 255 / 219) < 12;
  }
  // Until the middle of the window has this brightness; in ms, or -1.
  int64_t ShowUntilSeen(int luma, int width, int height) {
    const int64_t begin_ms = TickTime::NowMs();
    while (TickTime::NowMs() - begin_ms < 5000) {
      Show(64, 48, luma);
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      // The old picture counts as well as a new one, so a caller who wants proof of a new one must
      // pass a luma that the window does not show yet.
      if (IsSeen(luma, width, height)) return TickTime::NowMs() - begin_ms;
    }
    return -1;
  }

  int window_ = 0;
  std::unique_ptr<VideoRender, void (*)(VideoRender*)> module_{nullptr,
                                                               VideoRender::DestroyVideoRender};
  VideoRenderCallback* stream_ = nullptr;
  I420VideoFrame shown_;
};

TEST_F(WindowTest, ShowsEveryPixelOfAPictureOfItsSize) {
  Open(322, 242);
  Show(322, 242, -1);
  std::vector<uint8_t> expected(322 * 242 * 4);
  ConvertFromI420Frame(shown_, kVideoARGB, 0, expected.data());
  size_t equal = 0;
  for (int i = 0; i < 200 && equal < expected.size() / 4; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    const std::vector<uint32_t> pixels = Read(322, 242);
    // Counts the pixels up to the first that differs by more than 1 in blue, green or red; the
    // fourth byte is not compared. After a mismatch the window is read again, for up to 4 s in
    // all, because the picture may not have been drawn yet.
    for (equal = 0; equal < pixels.size(); ++equal) {
      const auto differs = [&](int k) {
        const int value = static_cast<int>(pixels[equal] >> 8 * k & 255);
        return std::abs(value - expected[4 * equal + static_cast<size_t>(k)]) > 1;
      };
      if (differs(0) || differs(1) || differs(2)) break;
    }
  }
  EXPECT_EQ(equal, expected.size() / 4) << "pixels before the first that differs";
}

TEST_F(WindowTest, PicturesComeBackAfterLossesAndNewSizes) {
  Open(320, 240);
  for (int i = 0; i < 10; ++i) {
    const int width = i % 2 ? 200 + 10 * i : 320;
    if (i % 2) {
      ASSERT_EQ(SimWindow_Place(window_, 5, 5, width, 240), 0);
    } else {
      SimSurface_Lose(50);
    }
    // Each round is 15 brighter than the last, about 17 after the stretch in IsSeen(). That is
    // more than its tolerance of 12, so the picture of the round before cannot pass.
    EXPECT_GE(ShowUntilSeen(60 + 15 * i, width, 240), 0) << i;
    // The narrow size of an odd round stays through the loss in the next one and is undone only
    // here. Until then the middle is looked for at x = 160, which still lies inside the narrowest
    // window of 210.
    if (i % 2 == 0) {
      SimWindow_Place(window_, 5, 5, 320, 240);
    }
  }
}

// The sender has paused: its last picture stays in the window, whatever happens to that.
TEST_F(WindowTest, ThePictureOutlivesLossesSizesAndOtherPaint) {
  Open(320, 240);
  ASSERT_GE(ShowUntilSeen(150, 320, 240), 0);
  SimSurface_Lose(50);
  EXPECT_TRUE(ComesBack(150, 320, 240));
  for (int width = 330; width < 400; width += 10) {
    SimWindow_Place(window_, 5, 5, width, 240);
    EXPECT_TRUE(ComesBack(150, width, 240)) << width;
  }
  const std::vector<uint32_t> white(400 * 240, 0xFFFFFF);
  SimWindow_Paint(window_, 0, 0, 390, 240, white.data());
  EXPECT_TRUE(ComesBack(150, 390, 240));
  // The next three attempts to create a texture fail, so the picture has to return through
  // repeated tries, with no new frame to prompt them.
  ASSERT_EQ(SimSurface_Fail("IDirect3DDevice9::CreateTexture", 3), 0);
  SimSurface_Lose(20);
  EXPECT_TRUE(ComesBack(150, 390, 240));

  // What comes while there is no device is seen as soon as there is one.
  SimSurface_SetHardware(-1);
  SimSurface_Lose(0);
  // Only the last of the three may be seen afterwards: 200 becomes 214 on screen, far from the 109
  // of luma 110.
  for (const int luma : {60, 110, 200}) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    Show(64, 48, luma);
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  SimSurface_SetHardware(2);
  EXPECT_TRUE(ComesBack(200, 390, 240));
}

// What other streams show comes to light; the last one leaves its picture.
TEST_F(WindowTest, AStreamThatEndsUncoversOthersAndLeavesNoBlackWindow) {
  Open(320, 240);
  VideoRenderCallback* const front = stream_;
  // The new stream lies behind the first. Show() sends through stream_, so the pointer is switched
  // for one picture and then put back; that picture stays covered until stream 7 is deleted.
  stream_ = module_->AddIncomingRenderStream(8, 1, 0, 0, 1, 1, 2);
  ASSERT_EQ(module_->StartRender(8), 0);
  Show(64, 48, 200);
  stream_ = front;
  ASSERT_GE(ShowUntilSeen(150, 320, 240), 0);
  ASSERT_EQ(module_->DeleteIncomingRenderStream(7), 0);
  EXPECT_TRUE(ComesBack(200, 320, 240));

  // Waiting for zero draws returns the present count at once.
  const int drawn = SimSurface_Await(window_, 0, 0);
  ASSERT_EQ(module_->DeleteIncomingRenderStream(8), 0);
  // Two further draws are awaited, since the first might have begun before the stream was deleted.
  // Only then do the pixels tell what is drawn without any stream.
  ASSERT_GE(SimSurface_Await(window_, drawn + 2, 10000), drawn + 2);
  EXPECT_TRUE(IsSeen(200, 320, 240));
  module_.reset();
  EXPECT_TRUE(IsSeen(200, 320, 240));
}

TEST_F(WindowTest, IsDrawnWhenThereIsSomethingNew) {
  Open(320, 240);
  ASSERT_GE(ShowUntilSeen(150, 320, 240), 0);
  // A picture is drawn as soon as what the host changes, not when the window is looked after next.
  const auto time_to_draw = [&](const auto& change) {
    const int drawn = SimSurface_Await(window_, 0, 0);
    const int64_t begin_ms = TickTime::NowMs();
    change();
    EXPECT_GT(SimSurface_Await(window_, drawn + 1, 10000), drawn);
    return TickTime::NowMs() - begin_ms;
  };
  std::vector<int64_t> changes_ms, pictures_ms;
  for (int i = 0; i < 21; ++i) {
    // Mode 2 is what Open() has already set, so the picture looks the same and just the time to
    // the next draw is measured.
    changes_ms.push_back(time_to_draw([&] { module_->SetRenderOverflowMode(7, 2); }));
    pictures_ms.push_back(time_to_draw([&] { Show(64, 48, 150); }));
  }
  // After sorting, index 10 of 21 is the median, which a few stalls of the machine do not move.
  // Comparing two medians also avoids a fixed limit in milliseconds.
  for (auto* times : {&changes_ms, &pictures_ms}) std::ranges::sort(*times);
  EXPECT_LT(pictures_ms[10], 3 * changes_ms[10]);

  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  const int before = SimSurface_Await(window_, 0, 0);
  const int64_t begin_ms = TickTime::NowMs();
  std::this_thread::sleep_for(std::chrono::milliseconds(600));
  const int64_t passed_ms = TickTime::NowMs() - begin_ms;
  // An idle window may be drawn about every 200 ms: 600 ms allow 600 / 200 + 3 = 6 draws. The time
  // is measured because the sleep can last longer than asked.
  EXPECT_LE(SimSurface_Await(window_, 0, 0) - before, passed_ms / 200 + 3);
}

TEST_F(WindowTest, TurnsAndMirrorsPictures) {
  // The digits are read row by row, so a clockwise quarter turn makes 1234 into 3142. A mirrored
  // binding acts before the turn: 1234 becomes 2143 and then 4231, while the other order would
  // give 1324. Two mirrorings around the same axis cancel out, as in the last case. Neighbouring
  // cases expect different digits, so a picture left from the case before does not pass.
  const struct {
    int32_t rotation;
    bool mirrored, flips, mirrors;  // as the window is bound; by the stream, around each axis
    const char* quarters;           // as they are read
  } cases[] = {{0, false, false, false, "1234"},   {90, false, false, false, "3142"},
               {180, false, false, false, "4321"}, {270, false, false, false, "2413"},
               {0, true, false, false, "2143"},    {90, true, false, false, "4231"},
               {0, false, true, false, "3412"},    {0, false, false, true, "2143"},
               {0, false, true, true, "4321"},     {0, true, false, true, "1234"}};
  Open(64, 64);
  for (const auto& c : cases) {
    ASSERT_EQ(module_->DeleteIncomingRenderStream(7), 0);
    // Swapped left and right edges are what mirrors the picture. They are given when a stream is
    // added, hence the new stream in each case.
    const float left = c.mirrored ? 1 : 0;
    stream_ = module_->AddIncomingRenderStream(7, 0, left, 0, 1 - left, 1, 2);
    module_->MirrorRenderStream(7, true, c.flips, c.mirrors);
    module_->SetRotateInfo(c.rotation, 0);
    module_->StartRender(7);
    const bool is_upright = c.rotation % 180 == 0;
    // A 64 by 32 picture covers rows 16 to 47 of the window, or columns 16 to 47 once turned. So
    // 26 and 38 hit all four quarters either way, while a 4 falls outside in one direction only.
    const std::string expected = std::string(c.quarters) + (is_upright ? "0+" : "+0");
    std::string seen;
    for (int i = 0; i < 200 && seen != expected; ++i) {
      ShowQuarters(64, 32);
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      seen = {QuarterAt(26, 26), QuarterAt(38, 26), QuarterAt(26, 38), QuarterAt(38, 38)};
      seen += QuarterAt(26, 4) == '0' ? '0' : '+';  // above and beside the picture
      seen += QuarterAt(4, 26) == '0' ? '0' : '+';
    }
    EXPECT_EQ(seen, expected) << c.rotation << c.mirrored << c.flips << c.mirrors;
  }
}

// Whatever call fails once costs pictures and nothing else.
TEST_F(WindowTest, AFailedCallCostsPicturesOnly) {
  Open(320, 240);
  int luma = 60;
  for (const char* call :
       {"Direct3DCreate9", "IDirect3D9::CreateDevice", "IDirect3D9::GetAdapterDisplayMode",
        "IDirect3D9::GetDeviceCaps", "IDirect3DDevice9::BeginScene", "IDirect3DDevice9::Clear",
        "IDirect3DDevice9::CreateTexture", "IDirect3DDevice9::CreateVertexBuffer",
        "IDirect3DDevice9::DrawPrimitive", "IDirect3DDevice9::GetBackBuffer",
        "IDirect3DDevice9::SetRenderState", "IDirect3DDevice9::SetTexture",
        "IDirect3DDevice9::TestCooperativeLevel", "IDirect3DSurface9::GetDesc",
        "IDirect3DSurface9::LockRect", "IDirect3DTexture9::LockRect",
        "IDirect3DTexture9::UnlockRect", "IDirect3DVertexBuffer9::Lock"}) {
    ASSERT_EQ(SimSurface_Fail(call, 1), 0) << call;
    // Without a loss, the calls that create the device and its resources would not run again, and
    // the injected failure would wait unused.
    SimSurface_Lose(0);  // everything is made anew
    // Switching between 60 and 160 makes sure that ShowUntilSeen() waits for a picture sent after
    // the failure was set up.
    luma = luma == 60 ? 160 : 60;
    EXPECT_GE(ShowUntilSeen(luma, 320, 240), 0) << call;
  }
  for (const char* call : {"GetDCEx", "SetDIBitsToDevice", "GetClientRect"}) {
    ASSERT_EQ(SimDesktop_Fail(call, 1), 0) << call;
    luma = luma == 60 ? 160 : 60;
    EXPECT_GE(ShowUntilSeen(luma, 320, 240), 0) << call;
  }
}

}  // namespace
}  // namespace OrvanRTC
