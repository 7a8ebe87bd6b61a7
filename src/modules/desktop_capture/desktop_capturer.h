// Capturers of the screen and of one window.
#ifndef MODULES_DESKTOP_CAPTURE_DESKTOP_CAPTURER_H_
#define MODULES_DESKTOP_CAPTURE_DESKTOP_CAPTURER_H_

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace OrvanRTC {

class DesktopFrame;
class DesktopRegion;
class SharedMemory;
struct MouseCursorShape;

class DesktopCapturerCallback {
 public:
  // Null: frames use memory of their own.
  virtual SharedMemory* CreateSharedMemory(size_t size) = 0;
  // The receiver owns the frame. Null when there is no picture.
  virtual void OnCaptureCompleted(DesktopFrame* frame) = 0;

 protected:
  ~DesktopCapturerCallback() = default;
};

class DesktopCapturer {
 public:
  virtual ~DesktopCapturer() = default;
  // The callback is not owned; it may be given again at each start.
  virtual void Start(DesktopCapturerCallback* callback) = 0;
  // Takes one picture and calls the callback once before it returns. The region is not used.
  virtual void Capture(const DesktopRegion& region) = 0;
  virtual int32_t GetWidth() = 0;
  virtual int32_t GetHeight() = 0;
};

class MouseShapeObserver {
 public:
  virtual void OnCursorShapeChanged(std::unique_ptr<MouseCursorShape> shape) = 0;

 protected:
  ~MouseShapeObserver() = default;
};

class ScreenCapturer : public DesktopCapturer {
 public:
  static std::unique_ptr<ScreenCapturer> CreateWithDefaultOptions();  // null: not possible here
  virtual void SetMouseShapeObserver(MouseShapeObserver* observer) = 0;
};

class WindowCapturer : public DesktopCapturer {
 public:
  struct Window {
    intptr_t id;  // the window's handle as a number
    std::string title;
  };
  using WindowList = std::vector<Window>;

  static std::unique_ptr<WindowCapturer> CreateWithDefaultOptions();  // null: not possible here
  virtual bool GetWindowList(WindowList* windows) = 0;
  virtual bool SelectWindow(intptr_t window) = 0;  // false for one that shows nothing
};

}  // namespace OrvanRTC

#endif  // MODULES_DESKTOP_CAPTURE_DESKTOP_CAPTURER_H_
