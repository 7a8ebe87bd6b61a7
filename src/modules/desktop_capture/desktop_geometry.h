// Points, sizes and rectangles of the desktop, in pixels.
#ifndef MODULES_DESKTOP_CAPTURE_DESKTOP_GEOMETRY_H_
#define MODULES_DESKTOP_CAPTURE_DESKTOP_GEOMETRY_H_

#include <cstdint>

namespace OrvanRTC {

struct DesktopVector {
  int32_t x = 0;
  int32_t y = 0;
  friend bool operator==(const DesktopVector&, const DesktopVector&) = default;
};

struct DesktopSize {
  int32_t width = 0;
  int32_t height = 0;
  friend bool operator==(const DesktopSize&, const DesktopSize&) = default;
};

struct DesktopRect {
  int32_t left = 0;
  int32_t top = 0;
  int32_t right = 0;  // exclusive, as bottom
  int32_t bottom = 0;

  bool IsEmpty() const { return left >= right || top >= bottom; }
  int32_t Width() const { return right - left; }
  int32_t Height() const { return bottom - top; }
  friend bool operator==(const DesktopRect&, const DesktopRect&) = default;
};

}  // namespace OrvanRTC

#endif  // MODULES_DESKTOP_CAPTURE_DESKTOP_GEOMETRY_H_
