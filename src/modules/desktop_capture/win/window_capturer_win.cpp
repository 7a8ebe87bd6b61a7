// Takes pictures of one window, whatever covers it.
#include <mutex>
#include <utility>

#include "modules/desktop_capture/desktop_capturer.h"
#include "modules/desktop_capture/win/gdi_objects.h"
#include "platform/com.h"
#include "platform/desktop.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr int kBorderWidth = 10;  // of which half lies inside
constexpr COLORREF kBorderColour = 0x262626;
constexpr int kLongestClassName = 256;
constexpr int kLongestTitle = 500;

bool IsCompositionEnabled() {
  BOOL enabled = 0;
  return SUCCEEDED(DwmIsCompositionEnabled(&enabled)) && enabled;
}

bool ShowsNothing(HWND window) { return IsIconic(window) || !IsWindowVisible(window); }

BOOL AddWindow(HWND window, LPARAM list) {
  if (GetWindowTextLengthW(window) == 0 || ShowsNothing(window)) return 1;
  if (GetWindow(window, GW_OWNER) && !(GetWindowLongW(window, GWL_EXSTYLE) & WS_EX_APPWINDOW)) {
    return 1;
  }
  WCHAR class_name[kLongestClassName];
  const int class_length = GetClassNameW(window, class_name, kLongestClassName);
  const std::u16string_view name(class_name, static_cast<size_t>(class_length));
  if (name == u"Progman" || name == u"Button") return 1;  // the desktop, the start button

  WCHAR title[kLongestTitle];
  char utf8[3 * kLongestTitle];
  if (GetWindowTextW(window, title, kLongestTitle) == 0) return 1;
  const size_t length = WideToUtf8(title, utf8, sizeof(utf8));
  if (length > 0) {
    reinterpret_cast<WindowCapturer::WindowList*>(list)->push_back(
        {reinterpret_cast<intptr_t>(window), std::string(utf8, length)});
  }
  return 1;
}

// Pictures are taken on one thread, windows listed and selected on any.
class WindowCapturerWin final : public WindowCapturer {
 public:
  void Start(DesktopCapturerCallback* callback) override { callback_ = callback; }
  void Capture(const DesktopRegion&) override {
    callback_->OnCaptureCompleted(TakePicture().release());
  }
  int32_t GetWidth() override { return Size().width; }
  int32_t GetHeight() override { return Size().height; }
  bool GetWindowList(WindowList* windows) override;
  bool SelectWindow(intptr_t window) override;

 private:
  DesktopSize Size();
  std::unique_ptr<DesktopFrame> TakePicture();

  DesktopCapturerCallback* callback_ = nullptr;
  std::mutex lock_;  // guards the next two
  HWND window_ = nullptr;
  DesktopSize previous_size_;  // 0 x 0: no picture of this window yet
};

DesktopSize WindowCapturerWin::Size() {
  RECT rect = {};
  std::lock_guard guard(lock_);
  if (!GetWindowRect(window_, &rect)) return {};
  return {rect.right - rect.left, rect.bottom - rect.top};
}

bool WindowCapturerWin::GetWindowList(WindowList* windows) {
  WindowList found;
  if (!EnumWindows(&AddWindow, reinterpret_cast<LPARAM>(&found))) return false;
  *windows = std::move(found);
  return true;
}

bool WindowCapturerWin::SelectWindow(intptr_t window) {
  const HWND selected = reinterpret_cast<HWND>(window);
  if (!IsWindow(selected) || ShowsNothing(selected)) return false;
  std::lock_guard guard(lock_);
  window_ = selected;
  previous_size_ = {};
  return true;
}

std::unique_ptr<DesktopFrame> WindowCapturerWin::TakePicture() {
  HWND window;
  DesktopSize previous_size;
  {
    std::lock_guard guard(lock_);
    window = window_;
    previous_size = previous_size_;
  }
  if (!IsWindow(window)) {
    ENGINE_LOG(kLogError) << "Window hasn't been selected: " << GetLastError();
    return nullptr;
  }
  if (ShowsNothing(window)) return nullptr;
  RECT rect;
  if (!GetWindowRect(window, &rect)) {
    ENGINE_LOG(kLogWarning) << "Failed to get window size: " << GetLastError();
    return nullptr;
  }
  const WindowContext window_context(window, GetWindowDC(window));
  if (!window_context) {
    ENGINE_LOG(kLogWarning) << "Failed to get window DC: " << GetLastError();
    return nullptr;
  }
  const DesktopSize size = {rect.right - rect.left, rect.bottom - rect.top};
  std::unique_ptr<DesktopFrameWin> frame = DesktopFrameWin::Create(size, window_context.get());
  if (!frame) return nullptr;
  const MemoryContextPointer memory_context(CreateCompatibleDC(window_context.get()));
  if (!memory_context) return nullptr;

  bool taken = false;
  {
    const HDC context = memory_context.get();
    const ScopedSelection selection(context, frame->bitmap());
    if (!selection) return nullptr;
    // A composed window keeps its picture; only after a change of size it may not have a whole one.
    const bool resized = previous_size != DesktopSize{} && previous_size != size;
    if (!IsCompositionEnabled() || resized) taken = PrintWindow(window, context, 0);
    if (!taken) {
      taken = BitBlt(context, 0, 0, size.width, size.height, window_context.get(), 0, 0, SRCCOPY);
    }
    const GdiObjectPointer pen(CreatePen(PS_SOLID, kBorderWidth, kBorderColour));
    const ScopedSelection pen_selection(context, pen.get());
    const ScopedSelection brush_selection(context, GetStockObject(NULL_BRUSH));
    if (pen_selection) Rectangle(context, 0, 0, size.width, size.height);
  }
  {
    std::lock_guard guard(lock_);
    if (window_ == window) previous_size_ = size;
  }
  if (taken) return frame;
  ENGINE_LOG(kLogError) << "Both PrintWindow() and BitBlt() failed.";
  return nullptr;
}

}  // namespace

std::unique_ptr<WindowCapturer> WindowCapturer::CreateWithDefaultOptions() {
  return std::make_unique<WindowCapturerWin>();
}

}  // namespace OrvanRTC
