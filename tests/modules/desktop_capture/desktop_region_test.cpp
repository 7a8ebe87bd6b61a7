// Regions against a plain bitmap, and changes between two pictures.
#include "modules/desktop_capture/desktop_region.h"

#include <gtest/gtest.h>

#include <bitset>
#include <memory>
#include <random>
#include <vector>

#include "modules/desktop_capture/desktop_frame.h"
#include "modules/desktop_capture/differ.h"

namespace OrvanRTC {
namespace {

constexpr int kSide = 64;
using Bitmap = std::bitset<kSide * kSide>;

std::vector<DesktopRect> Rects(const DesktopRegion& region) {
  std::vector<DesktopRect> rects;
  for (DesktopRegion::Iterator it(region); !it.IsAtEnd(); it.Advance()) rects.push_back(it.rect());
  return rects;
}

// Right and bottom edges are exclusive. A pixel met twice fails the test, so drawing a region's
// rectangles also proves that they do not overlap.
Bitmap Draw(const std::vector<DesktopRect>& rects) {
  Bitmap bitmap;
  for (const DesktopRect& rect : rects) {
    for (int y = rect.top; y < rect.bottom; ++y) {
      for (int x = rect.left; x < rect.right; ++x) {
        EXPECT_FALSE(bitmap[y * kSide + x]) << "twice";
        bitmap.set(y * kSide + x);
      }
    }
  }
  return bitmap;
}

std::vector<DesktopRect> Union(std::initializer_list<DesktopRect> rects) {
  DesktopRegion region;
  for (const DesktopRect& rect : rects) region.AddRect(rect);
  return Rects(region);
}

TEST(DesktopRegion, RectanglesThatTouchAreOne) {
  using List = std::vector<DesktopRect>;
  EXPECT_EQ(Union({{0, 0, 10, 10}, {10, 0, 20, 10}}), List({{0, 0, 20, 10}}));
  EXPECT_EQ(Union({{0, 0, 10, 10}, {0, 10, 10, 20}}), List({{0, 0, 10, 20}}));
  // Overlapping squares split into bands by rows: 0 to 5 has the first square alone, 5 to 10 spans
  // both, and 10 to 15 has the second alone.
  EXPECT_EQ(Union({{0, 0, 10, 10}, {5, 5, 15, 15}}),
            List({{0, 0, 10, 5}, {0, 5, 15, 10}, {5, 10, 15, 15}}));
  // One rectangle has no width and the other has its right edge left of its left edge; neither may
  // add anything.
  EXPECT_EQ(Union({{5, 5, 5, 9}, {9, 9, 1, 20}}), List());
}

TEST(DesktopRegion, AgreesWithABitmap) {
  std::minstd_rand random(3);
  const auto number = [&](int below) {
    return static_cast<int>(random() % static_cast<uint32_t>(below));
  };
  DesktopRegion region;
  Bitmap bitmap;
  for (int i = 0; i < 10000; ++i) {
    DesktopRegion other;
    Bitmap other_bitmap;
    for (int rects = 1 + number(4); rects > 0; --rects) {
      // Left and top lie in 0 to 63, right and bottom in 1 to 64, so many rectangles come out
      // empty or inverted and are tried as well.
      const DesktopRect rect{number(kSide), number(kSide), number(kSide) + 1, number(kSide) + 1};
      other.AddRect(rect);
      if (!rect.IsEmpty()) other_bitmap |= Draw({rect});
    }
    // A third of the steps intersect and the rest add, so the region keeps shrinking and growing
    // instead of staying empty or full.
    if (number(3) == 0) {
      region.IntersectWith(other);
      bitmap &= other_bitmap;
    } else {
      region.AddRegion(other);
      bitmap |= other_bitmap;
    }
    ASSERT_EQ(Draw(Rects(region)), bitmap) << i;
    // A region is held in one way only, however it came about.
    DesktopRegion again;
    // Every hundredth step rebuilds the region pixel by pixel from the bottom row up, an order
    // unlike the one that produced it, and expects the same list of rectangles.
    for (int y = kSide - 1; i % 100 == 0 && y >= 0; --y) {
      for (int x = 0; x < kSide; ++x) {
        if (bitmap[y * kSide + x]) again.AddRect({x, y, x + 1, y + 1});
      }
    }
    if (i % 100 == 0) {
      ASSERT_EQ(Rects(again), Rects(region)) << i;
    }
  }
}

// Changes are reported in blocks of 32 by 32 pixels, clipped to the 100 by 70 picture: pixel (40,
// 65) marks columns 32 to 64 and rows 64 to 70. Neighbouring blocks join, so (31, 0) and (32, 31)
// give one rectangle 64 wide.
TEST(Differ, NamesTheBlocksThatChanged) {
  const struct {
    std::vector<DesktopVector> changed;
    std::vector<DesktopRect> dirty;
  } cases[] = {{{}, {}},
               {{{40, 65}}, {{32, 64, 64, 70}}},
               {{{99, 69}}, {{96, 64, 100, 70}}},
               {{{31, 0}, {32, 31}}, {{0, 0, 64, 32}}},
               {{{0, 0}, {33, 10}, {5, 40}, {60, 63}, {5, 64}}, {{0, 0, 64, 64}, {0, 64, 32, 70}}}};
  constexpr int kStride = 100 * 4 + 52;  // longer than a row
  Differ differ(100, 70, 4, kStride);
  std::vector<uint8_t> before(kStride * 70, 9);
  for (const auto& c : cases) {
    std::vector<uint8_t> after = before;
    // Byte 400 is the first after the 100 pixels of a row. Differences in this padding must not
    // count as changes.
    for (size_t y = 0; y < 70; ++y) after[y * kStride + 400] = static_cast<uint8_t>(y);
    for (const DesktopVector& pixel : c.changed) {
      // Flips a single bit in the last byte of the pixel, the smallest change there is.
      after[static_cast<size_t>(pixel.y * kStride + pixel.x * 4 + 3)] ^= 1;
    }
    DesktopRegion dirty;
    differ.CalcDirtyRegion(before.data(), after.data(), &dirty);
    EXPECT_EQ(Rects(dirty), c.dirty);
  }
}

TEST(SharedDesktopFrame, PixelsLiveAsLongAsAnybodyLooks) {
  ScreenCaptureFrameQueue queue;
  queue.ReplaceCurrentFrame(std::make_unique<BasicDesktopFrame>(DesktopSize{4, 3}));
  queue.current_frame()->data()[5] = 77;
  queue.current_frame()->mutable_updated_region()->AddRect({0, 0, 4, 3});
  // The shared frame has to keep the pixels alive by itself: after Reset the queue no longer holds
  // its frame, and the byte written above is still read.
  std::unique_ptr<DesktopFrame> seen = queue.current_frame()->Share();
  EXPECT_TRUE(queue.current_frame()->IsShared());
  queue.MoveToNextFrame();
  // The queue has moved on to a slot for which no frame was made yet.
  EXPECT_EQ(queue.current_frame(), nullptr);
  EXPECT_NE(queue.previous_frame(), nullptr);
  queue.Reset();
  EXPECT_EQ(seen->data()[5], 77);
  EXPECT_EQ(Rects(seen->updated_region()).size(), 1u);
}

}  // namespace
}  // namespace OrvanRTC
