/*
 * Runs the screen capturer against a simulated desktop and checks its pictures, the regions it
 * reports as changed and the cursor shapes it passes on. Tests first change the simulated screen,
 * its windows, input desktop or cursor, then take a picture through the fixture, whose
 * PictureTaker receives the frame. A frame is valid until the next picture is taken. Since a
 * change is measured against the picture before, the order and number of pictures matter. The
 * simulation is shared state, which the fixture resets around each test.
 */
#include <gtest/gtest.h>

#include <vector>

#include "modules/desktop_capture/mouse_cursor.h"
#include "picture_taker.h"
#include "platform/sim_desktop.h"

namespace OrvanRTC {
namespace {

using Rectangles = std::vector<DesktopRect>;

class ScreenCapturerTest : public testing::Test {
 protected:
  ScreenCapturerTest() { SimDesktop_Reset(); }
  ~ScreenCapturerTest() override { SimDesktop_Reset(); }

  const DesktopFrame* Take() { return taker_.Take(capturer_.get()); }
  // What changed since the picture before; empty, too, when there is no picture.
  Rectangles Changes() {
    const DesktopFrame* const frame = Take();
    return frame ? Rects(frame->updated_region()) : Rectangles();
  }

  // Declared before the capturer and so destroyed after it, since the capturer holds this object
  // as its callback.
  PictureTaker taker_;
  std::unique_ptr<ScreenCapturer> capturer_ = ScreenCapturer::CreateWithDefaultOptions();
};

TEST_F(ScreenCapturerTest, TellsWhatChanged) {
  EXPECT_EQ(capturer_->GetWidth(), 1280);
  EXPECT_EQ(capturer_->GetHeight(), 720);
  EXPECT_EQ(Changes(), (Rectangles{{0, 0, 1280, 720}}));
  EXPECT_EQ(Changes(), Rectangles());
  const uint32_t red = 0xFF0000;
  SimWindow_Paint(0, 40, 65, 1, 1, &red);
  // The pixel at (40, 65) marks the block of 32 by 32 pixels around it.
  EXPECT_EQ(Changes(), (Rectangles{{32, 64, 64, 96}}));
  EXPECT_EQ(Changes(), Rectangles());

  SimScreen_Set(-100, -50, 800, 600, 120);  // a second monitor at the left
  EXPECT_EQ(capturer_->GetWidth(), 800);
  const int window = SimWindow_Open("Window", -90, -40, 64, 64);
  SimWindow_Paint(window, 3, 2, 1, 1, &red);
  const DesktopFrame* const frame = Take();
  ASSERT_TRUE(frame);
  // The size differs from the last picture, so the whole new one counts as changed.
  EXPECT_EQ(Rects(frame->updated_region()), (Rectangles{{0, 0, 800, 600}}));
  EXPECT_EQ(frame->size(), (DesktopSize{800, 600}));
  EXPECT_EQ(frame->dpi(), (DesktopVector{120, 120}));
  // The window's pixel (3, 2) is at (-87, -38) on the screen. Less the monitor's origin of (-100,
  // -50), that is (13, 12) in the picture.
  EXPECT_EQ(PixelAt(frame, 13, 12), red);
}

TEST_F(ScreenCapturerTest, FollowsTheInputToOtherDesktops) {
  const uint32_t green = 0x00FF00;
  SimWindow_Paint(0, 5, 5, 1, 1, &green);
  ASSERT_TRUE(Take());
  for (int i = 0; i < 3; ++i) {
    SimDesktop_SetInput("Winlogon");
    const DesktopFrame* frame = Take();
    ASSERT_TRUE(frame);
    // The green pixel was painted on the other desktop and must not show here.
    EXPECT_EQ(PixelAt(frame, 5, 5), 0u);
    // Coming here leaves the size as it was, so the switch alone must make the picture new: 1280
    // wide in the first round, then 1216, then 1152.
    EXPECT_EQ(Rects(frame->updated_region()), (Rectangles{{0, 0, 1280 - i * 64, 720}}));
    EXPECT_EQ(Changes(), Rectangles());
    // Narrows the screen while the other desktop has the input, so that the way back combines a
    // switch with a new size.
    SimScreen_Set(0, 0, 1280 - (i + 1) * 64, 720, 96);
    SimDesktop_SetInput("Default");
    frame = Take();
    ASSERT_TRUE(frame);
    EXPECT_EQ(PixelAt(frame, 5, 5), green);
    EXPECT_EQ(Rects(frame->updated_region()), (Rectangles{{0, 0, 1280 - (i + 1) * 64, 720}}));
  }
}

// A call that fails costs its picture at most, and the next one is whole and new.
TEST_F(ScreenCapturerTest, GoesOnAfterEveryFailedCall) {
  const struct {
    const char* call;
    bool costs_picture;
  } kCases[] = {{"BitBlt", true},
                {"SelectObject", true},
                {"GetDC", true},
                {"CreateCompatibleDC", true},
                {"CreateDIBSection", true},
                {"SetThreadExecutionState", false},
                {"GetCursorInfo", false},
                {"GetIconInfo", false},
                {"GetObjectW", false},
                {"GetDIBits", false},
                {"OpenInputDesktop", false}};
  uint32_t colour = 0;
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.call);
    // The colour grows by 3 per case, so the width goes 640, 643, 646 and so on. Without a new
    // size, calls that create bitmaps might not happen and their failure would go untested.
    SimScreen_Set(0, 0, 640 + static_cast<int>(colour), 480, 96);  // everything is made anew
    ASSERT_EQ(SimDesktop_Fail(test.call, 1), 0);
    EXPECT_EQ(Take() == nullptr, test.costs_picture);
    // Takes the failure back, as the next three pictures have to succeed.
    SimDesktop_Fail(test.call, 0);
    for (int i = 0; i < 3; ++i) {
      // A colour not used before, so an old picture cannot pass for a new one.
      ++colour;
      SimWindow_Paint(0, 70, 70, 1, 1, &colour);
      const DesktopFrame* const frame = Take();
      ASSERT_TRUE(frame);
      EXPECT_EQ(PixelAt(frame, 70, 70), colour);
    }
    ASSERT_EQ(SimDesktop_Fail("BitBlt", 1), 0);  // between two pictures
    EXPECT_FALSE(Take());
    // Nothing was painted since the last good picture, yet one rectangle is expected: after a lost
    // picture the next is reported as changed.
    EXPECT_EQ(Changes().size(), 1u);
  }
}

TEST_F(ScreenCapturerTest, SwitchesCompositionOffWhileItExists) {
  EXPECT_EQ(SimDesktop_Composition(), 1);
  ASSERT_TRUE(Take());
  EXPECT_EQ(SimDesktop_Composition(), 0);
  // Destroyed by hand, because the fixture would do it only after the last check.
  capturer_.reset();
  EXPECT_EQ(SimDesktop_Composition(), 1);
}

class ShapeRecorder final : public MouseShapeObserver {
 public:
  // Moves the contents out of the shape, which is freed on return. The count shows whether a shape
  // was reported again.
  void OnCursorShapeChanged(std::unique_ptr<MouseCursorShape> shape) override {
    last = std::move(*shape);
    ++count;
  }
  uint32_t Pixel(int index) const {
    return reinterpret_cast<const uint32_t*>(last.data.data())[index];
  }

  MouseCursorShape last;
  int count = 0;
};

TEST_F(ScreenCapturerTest, ReportsTheCursorOncePerShape) {
  constexpr uint32_t kShines = 0xFFFFFF;  // of the mask: the screen shines through
  const struct {
    const char* kind;
    int width, height;
    // Without colours the mask is twice as high as the cursor: the upper half says where the
    // screen shows through, the lower half what is combined with it. Set in both, a pixel inverts
    // the screen; the shape makes it opaque black and puts white on clear neighbours to its left
    // and right.
    std::vector<uint32_t> mask, colour, shape;
  } kCases[] = {
      {"with alpha",
       3,
       1,
       {0, 0, 0},
       {0x80FF4000, 0xFF010203, 0x00FFFFFF},
       {0x80802000, 0xFF010203, 0}},
      {"without alpha", 3, 1, {0, kShines, kShines}, {0x102030, 0, 0}, {0xFF102030, 0, 0}},
      // A column that inverts, and one opaque white pixel.
      {"inverting",
       5,
       2,
       {kShines, kShines, kShines, kShines, 0,
        kShines, kShines, kShines, kShines, kShines,  //
        0,       0,       kShines, 0,       kShines,
        0,       0,       kShines, 0,       0},
       {},
       {0, 0xFFFFFFFF, 0xFF000000, 0xFFFFFFFF, 0xFFFFFFFF,  //
        0, 0xFFFFFFFF, 0xFF000000, 0xFFFFFFFF, 0}},
  };
  ShapeRecorder recorder;
  capturer_->SetMouseShapeObserver(&recorder);
  ASSERT_TRUE(Take());
  // The first picture already reports the cursor that was there from the start.
  EXPECT_EQ(recorder.last.size, (DesktopSize{32, 32}));
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.kind);
    ASSERT_EQ(SimCursor_Set(test.width, test.height, 1, 0, test.mask.data(),
                            test.colour.empty() ? nullptr : test.colour.data()),
              0);
    const int before = recorder.count;
    Take();
    Take();
    // Two pictures with the same cursor may bring one report between them.
    EXPECT_EQ(recorder.count, before + 1);
    EXPECT_EQ(recorder.last.size, (DesktopSize{test.width, test.height}));
    EXPECT_EQ(recorder.last.hotspot, (DesktopVector{1, 0}));
    for (size_t i = 0; i < test.shape.size(); ++i) {
      EXPECT_EQ(recorder.Pixel(static_cast<int>(i)), test.shape[i]) << i;
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
