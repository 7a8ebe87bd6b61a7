// Turns the system's mouse cursor into a picture.
#ifndef MODULES_DESKTOP_CAPTURE_WIN_CURSOR_H_
#define MODULES_DESKTOP_CAPTURE_WIN_CURSOR_H_

#include <optional>

#include "modules/desktop_capture/mouse_cursor.h"
#include "platform/desktop.h"

namespace OrvanRTC {

// Nothing, with the reason logged, when it can't be read.
std::optional<MouseCursor> CreateMouseCursorFromHCursor(HDC context, HCURSOR cursor);

}  // namespace OrvanRTC

#endif  // MODULES_DESKTOP_CAPTURE_WIN_CURSOR_H_
