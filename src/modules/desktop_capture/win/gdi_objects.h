// Owners of the drawing system's objects, and a frame in a bitmap.
#ifndef MODULES_DESKTOP_CAPTURE_WIN_GDI_OBJECTS_H_
#define MODULES_DESKTOP_CAPTURE_WIN_GDI_OBJECTS_H_

#include <memory>
#include <utility>

#include "modules/desktop_capture/desktop_frame.h"
#include "platform/gdi.h"

namespace OrvanRTC {

struct GdiObjectDeleter {
  void operator()(GdiObject* object) const { DeleteObject(object); }
};
using GdiObjectPointer = std::unique_ptr<GdiObject, GdiObjectDeleter>;

struct MemoryContextDeleter {
  void operator()(DeviceContext* context) const { DeleteDC(context); }
};
using MemoryContextPointer = std::unique_ptr<DeviceContext, MemoryContextDeleter>;

// A context of a window, or of the screen for none.
class WindowContext {
 public:
  WindowContext() = default;
  WindowContext(HWND window, HDC context) : window_(window), context_(context) {}
  WindowContext(WindowContext&& other) noexcept
      : window_(other.window_), context_(std::exchange(other.context_, nullptr)) {}
  WindowContext& operator=(WindowContext other) noexcept {
    std::swap(window_, other.window_);
    std::swap(context_, other.context_);
    return *this;
  }
  ~WindowContext() {
    if (context_) ReleaseDC(window_, context_);
  }

  HDC get() const { return context_; }
  explicit operator bool() const { return context_ != nullptr; }

 private:
  HWND window_ = nullptr;
  HDC context_ = nullptr;
};

// Selects an object and afterwards the one before it.
class ScopedSelection {
 public:
  ScopedSelection(HDC context, HGDIOBJ object)
      : context_(context), previous_(object ? SelectObject(context, object) : nullptr) {}
  ~ScopedSelection() {
    if (previous_) SelectObject(context_, previous_);
  }
  ScopedSelection(const ScopedSelection&) = delete;
  ScopedSelection& operator=(const ScopedSelection&) = delete;

  explicit operator bool() const { return previous_ != nullptr; }

 private:
  const HDC context_;
  const HGDIOBJ previous_;
};

class DesktopFrameWin final : public DesktopFrame {
 public:
  // Null, with the reason logged, when there is no memory for it.
  static std::unique_ptr<DesktopFrameWin> Create(DesktopSize size, HDC context);

  HBITMAP bitmap() const { return bitmap_.get(); }

 private:
  DesktopFrameWin(DesktopSize size, uint8_t* data, GdiObjectPointer bitmap)
      : DesktopFrame(size, size.width * 4, data), bitmap_(std::move(bitmap)) {}

  const GdiObjectPointer bitmap_;
};

}  // namespace OrvanRTC

#endif  // MODULES_DESKTOP_CAPTURE_WIN_GDI_OBJECTS_H_
