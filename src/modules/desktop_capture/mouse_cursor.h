// The mouse cursor as a picture.
#ifndef MODULES_DESKTOP_CAPTURE_MOUSE_CURSOR_H_
#define MODULES_DESKTOP_CAPTURE_MOUSE_CURSOR_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/desktop_capture/desktop_frame.h"

namespace OrvanRTC {

struct MouseCursorShape {
  DesktopSize size;
  DesktopVector hotspot;
  std::vector<uint8_t> data;  // as in a desktop frame; colours are multiplied by alpha

  friend bool operator==(const MouseCursorShape&, const MouseCursorShape&) = default;
};

struct MouseCursor {
  std::unique_ptr<DesktopFrame> image;
  DesktopVector hotspot;
};

}  // namespace OrvanRTC

#endif  // MODULES_DESKTOP_CAPTURE_MOUSE_CURSOR_H_
