/*
 * Checks that a window can be captured whole from a simulated desktop, and which windows are
 * offered for sharing. The tests open, paint and cover windows through the SimDesktop and
 * SimWindow calls, select one on the capturer, and compare single pixels of the frame that the
 * picture taker returns. The desktop is global state, so it is reset before and after each test. A
 * picture is expected once a window has been selected and while it is shown.
 */
#include <gtest/gtest.h>

#include <vector>

#include "picture_taker.h"
#include "platform/sim_desktop.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kBorder = 0x262626;

class WindowCapturerTest : public testing::Test {
 protected:
  // The members are initialised before this body runs, so the capturer exists already when the
  // desktop is reset; the destructor's reset likewise runs before the capturer is destroyed.
  WindowCapturerTest() { SimDesktop_Reset(); }
  ~WindowCapturerTest() override { SimDesktop_Reset(); }

  static int Open(const char* title, uint32_t colour, int left, int top, int width, int height) {
    const int window = SimWindow_Open(title, left, top, width, height);
    Fill(window, colour, width, height);
    return window;
  }
  static void Fill(int window, uint32_t colour, int width, int height) {
    const std::vector<uint32_t> pixels(static_cast<size_t>(width) * height, colour);
    EXPECT_EQ(SimWindow_Paint(window, 0, 0, width, height, pixels.data()), 0);
  }
  // Whether the picture has this size and colour, within its border.
  void ExpectPicture(int width, int height, uint32_t colour) {
    const DesktopFrame* const frame = taker_.Take(capturer_.get());
    ASSERT_TRUE(frame);
    ASSERT_EQ(frame->size(), (DesktopSize{width, height}));
    int others = 0;
    // The border is sampled 0 and 4 pixels from the edges and the inside starts at 6, so pixel 5
    // is left unjudged. Of a 64 by 64 picture, 52 by 52 pixels are compared.
    for (int y = 6; y < height - 6; ++y) {
      for (int x = 6; x < width - 6; ++x) others += PixelAt(frame, x, y) != colour;
    }
    EXPECT_EQ(others, 0);
    for (const int i : {0, 4}) {
      EXPECT_EQ(PixelAt(frame, i, height / 2), kBorder);
      EXPECT_EQ(PixelAt(frame, width - 1 - i, height / 2), kBorder);
      EXPECT_EQ(PixelAt(frame, width / 2, i), kBorder);
      EXPECT_EQ(PixelAt(frame, width / 2, height - 1 - i), kBorder);
    }
  }

  PictureTaker taker_;
  std::unique_ptr<WindowCapturer> capturer_ = WindowCapturer::CreateWithDefaultOptions();
};

TEST_F(WindowCapturerTest, AWindowIsWholeWhateverCoversIt) {
  for (const int composition : {0, 1, -1}) {
    SCOPED_TRACE(composition);
    SimDesktop_SetComposition(composition);
    const int window = Open("Below", 0x112233, 10, 10, 320, 240);
    // Covers the lower right of the first window, which spans 10 to 329 across and 10 to 249 down:
    // a copy of the screen would show this colour from 100, 100 on.
    Open("Above", 0x445566, 100, 100, 640, 480);
    ASSERT_TRUE(capturer_->SelectWindow(window));
    ExpectPicture(320, 240, 0x112233);
    EXPECT_EQ(capturer_->GetWidth(), 320);
    EXPECT_EQ(capturer_->GetHeight(), 240);

    // It has just grown, and nobody has painted it yet.
    SimWindow_Place(window, 10, 10, 400, 300);
    const DesktopFrame* const grown = taker_.Take(capturer_.get());
    ASSERT_TRUE(grown);
    ASSERT_EQ(grown->size(), (DesktopSize{400, 300}));
    // This pixel lies within the old 320 by 240 and keeps its colour, though the other window
    // covers it on the desktop. The one at 380, 280 is new and unpainted: its colour is left open,
    // but it must not be 0.
    EXPECT_EQ(PixelAt(grown, 100, 100), 0x112233u);
    EXPECT_NE(PixelAt(grown, 380, 280), 0u);
    Fill(window, 0x778899, 400, 300);
    ExpectPicture(400, 300, 0x778899);
  }
}

TEST_F(WindowCapturerTest, HasNoPictureOfWhatShowsNothing) {
  EXPECT_FALSE(taker_.Take(capturer_.get()));
  EXPECT_FALSE(capturer_->SelectWindow(0));
  const int window = Open("Window", 0x112233, 0, 0, 64, 64);
  ASSERT_TRUE(capturer_->SelectWindow(window));
  for (const int state : {SIM_MINIMISED, SIM_HIDDEN}) {
    SimWindow_Show(window, state);
    EXPECT_FALSE(taker_.Take(capturer_.get()));
    // The refusal must not lose the earlier selection: once the window is shown again, the picture
    // is expected without another SelectWindow.
    EXPECT_FALSE(capturer_->SelectWindow(window));
    SimWindow_Show(window, SIM_SHOWN);
    ExpectPicture(64, 64, 0x112233);
  }
  for (const char* call : {"GetWindowRect", "GetWindowDC", "CreateDIBSection", "CreateCompatibleDC",
                           "SelectObject", "BitBlt"}) {
    // One call fails at a time. The picture taken right afterwards has to be complete, so a
    // failure halfway must leave nothing behind that spoils the next attempt.
    SimDesktop_Fail(call, 1);
    EXPECT_FALSE(taker_.Take(capturer_.get())) << call;
    ExpectPicture(64, 64, 0x112233);
  }
  SimWindow_Close(window);
  EXPECT_FALSE(taker_.Take(capturer_.get()));
  EXPECT_EQ(capturer_->GetWidth(), 0);
}

TEST_F(WindowCapturerTest, ListsWindowsThatCanBeShared) {
  // The literal is split because a hex escape takes in all hex digits that follow: the "e" would
  // otherwise become part of \x9F.
  const int plain = Open(
      "Gr\xC3\xBC\xC3\x9F"
      "e",
      0, 0, 0, 64, 64);
  Open("", 0, 0, 0, 64, 64);
  SimWindow_Show(Open("Minimised", 0, 0, 0, 64, 64), SIM_MINIMISED);
  SimWindow_Show(Open("Hidden", 0, 0, 0, 64, 64), SIM_HIDDEN);
  SimWindow_Dress(Open("Desktop", 0, 0, 0, 64, 64), "Progman", 0, 0);
  SimWindow_Dress(Open("Start", 0, 0, 0, 64, 64), "Button", 0, 0);
  SimWindow_Dress(Open("Tool", 0, 0, 0, 64, 64), "Tools", plain, 0);
  const int application = Open("Application", 0, 0, 0, 64, 64);
  // Dressed like "Tool" except for the last argument, which therefore decides that an owned window
  // is listed after all.
  SimWindow_Dress(application, "Tools", plain, 1);

  WindowCapturer::WindowList windows;
  ASSERT_TRUE(capturer_->GetWindowList(&windows));
  ASSERT_EQ(windows.size(), 2u);
  // Opened last but listed first, so the order of the list is not the order of opening.
  EXPECT_EQ(windows[0].id, application);
  EXPECT_EQ(windows[0].title, "Application");
  EXPECT_EQ(windows[1].id, plain);
  EXPECT_EQ(windows[1].title,
            "Gr\xC3\xBC\xC3\x9F"
            "e");

  SimDesktop_Fail("EnumWindows", 1);
  // On failure the caller's list keeps its two entries rather than being emptied.
  EXPECT_FALSE(capturer_->GetWindowList(&windows));
  EXPECT_EQ(windows.size(), 2u);
}

}  // namespace
}  // namespace OrvanRTC
