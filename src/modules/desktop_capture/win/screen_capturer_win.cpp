// Takes pictures of the whole screen, all monitors together.
#include <memory>
#include <utility>

#include "modules/desktop_capture/desktop_capturer.h"
#include "modules/desktop_capture/differ.h"
#include "modules/desktop_capture/invalid_region_tracker.h"
#include "modules/desktop_capture/mouse_cursor.h"
#include "modules/desktop_capture/win/cursor.h"
#include "modules/desktop_capture/win/desktop.h"
#include "modules/desktop_capture/win/gdi_objects.h"
#include "system_wrappers/log_message.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// Pictures are taken on one thread, which follows the desktop that has the input.
class ScreenCapturerWin final : public ScreenCapturer {
 public:
  // Windows that are drawn apart make copies of the screen slow.
  explicit ScreenCapturerWin(bool disable_effects) : disable_effects_(disable_effects) {}
  ~ScreenCapturerWin() override {
    if (disable_effects_) DwmEnableComposition(DWM_EC_ENABLECOMPOSITION);
  }

  void Start(DesktopCapturerCallback* callback) override;
  void Capture(const DesktopRegion& region) override;
  int32_t GetWidth() override { return GetSystemMetrics(SM_CXVIRTUALSCREEN); }
  int32_t GetHeight() override { return GetSystemMetrics(SM_CYVIRTUALSCREEN); }
  void SetMouseShapeObserver(MouseShapeObserver* observer) override {
    mouse_shape_observer_ = observer;
  }

 private:
  void KeepAwake();
  bool PrepareCaptureResources();
  void ReleaseContexts();
  bool CaptureImage();
  void FindChanges();
  void CaptureCursor();

  const bool disable_effects_;
  DesktopCapturerCallback* callback_ = nullptr;
  MouseShapeObserver* mouse_shape_observer_ = nullptr;
  InvalidRegionTracker changes_;
  MouseCursorShape last_cursor_;
  ScopedThreadDesktop thread_desktop_;
  WindowContext screen_context_;
  MemoryContextPointer memory_context_;
  DesktopRect screen_;  // that the contexts were made for
  ScreenCaptureFrameQueue queue_;
  std::unique_ptr<Differ> differ_;
  bool keeping_awake_failed_ = false;
};

void ScreenCapturerWin::Start(DesktopCapturerCallback* callback) {
  callback_ = callback;
  if (disable_effects_) DwmEnableComposition(DWM_EC_DISABLECOMPOSITION);
}

void ScreenCapturerWin::Capture(const DesktopRegion&) {
  const int64_t start_ms = TickTime::NowMs();
  queue_.MoveToNextFrame();
  KeepAwake();
  if (!PrepareCaptureResources() || !CaptureImage()) {
    queue_.EmptyCurrentFrame();  // it holds an older picture
    callback_->OnCaptureCompleted(nullptr);
    return;
  }
  FindChanges();
  std::unique_ptr<SharedDesktopFrame> frame = queue_.current_frame()->Share();
  frame->set_dpi({GetDeviceCaps(screen_context_.get(), LOGPIXELSX),
                  GetDeviceCaps(screen_context_.get(), LOGPIXELSY)});
  changes_.TakeInvalidRegion(frame->mutable_updated_region());
  frame->set_capture_time_ms(static_cast<int32_t>(TickTime::NowMs() - start_ms));
  callback_->OnCaptureCompleted(frame.release());
  CaptureCursor();
}

void ScreenCapturerWin::KeepAwake() {
  if (SetThreadExecutionState(ES_SYSTEM_REQUIRED | ES_DISPLAY_REQUIRED) || keeping_awake_failed_) {
    return;
  }
  keeping_awake_failed_ = true;
  ENGINE_LOG(kLogWarning) << "Failed to make system & display power assertion: " << GetLastError();
}

void ScreenCapturerWin::ReleaseContexts() {
  screen_context_ = {};
  memory_context_.reset();
  screen_ = {};
}

bool ScreenCapturerWin::PrepareCaptureResources() {
  std::unique_ptr<Desktop> input = Desktop::GetInputDesktop();
  if (input && !thread_desktop_.IsSame(*input)) {
    ReleaseContexts();
    thread_desktop_.SetThreadDesktop(std::move(input));
    if (disable_effects_) DwmEnableComposition(DWM_EC_DISABLECOMPOSITION);
  }

  const int32_t left = GetSystemMetrics(SM_XVIRTUALSCREEN);
  const int32_t top = GetSystemMetrics(SM_YVIRTUALSCREEN);
  const DesktopRect screen = {left, top, left + GetSystemMetrics(SM_CXVIRTUALSCREEN),
                              top + GetSystemMetrics(SM_CYVIRTUALSCREEN)};
  if (screen != screen_) ReleaseContexts();
  if (screen_context_) return true;

  screen_context_ = WindowContext(nullptr, GetDC(nullptr));
  if (screen_context_) memory_context_.reset(CreateCompatibleDC(screen_context_.get()));
  if (!memory_context_) {
    ReleaseContexts();  // the next picture tries again
    return false;
  }
  screen_ = screen;
  queue_.Reset();
  changes_.ClearInvalidRegion();
  return true;
}

bool ScreenCapturerWin::CaptureImage() {
  if (!queue_.current_frame()) {
    auto frame =
        DesktopFrameWin::Create({screen_.Width(), screen_.Height()}, screen_context_.get());
    if (!frame) return false;
    queue_.ReplaceCurrentFrame(std::move(frame));
  }
  const auto* const frame =
      static_cast<DesktopFrameWin*>(queue_.current_frame()->GetUnderlyingFrame());
  const ScopedSelection selection(memory_context_.get(), frame->bitmap());
  return selection &&
         BitBlt(memory_context_.get(), 0, 0, screen_.Width(), screen_.Height(),
                screen_context_.get(), screen_.left, screen_.top, SRCCOPY | CAPTUREBLT);
}

void ScreenCapturerWin::FindChanges() {
  const DesktopFrame* const current = queue_.current_frame();
  const DesktopFrame* const previous = queue_.previous_frame();
  const DesktopSize size = current->size();
  changes_.set_size_most_recent(size);
  if (!previous) {
    changes_.InvalidateScreen(size);
    return;
  }
  if (!differ_ || differ_->width() != size.width || differ_->height() != size.height ||
      differ_->stride() != current->stride()) {
    differ_ = std::make_unique<Differ>(size.width, size.height, 4, current->stride());
  }
  DesktopRegion dirty;
  differ_->CalcDirtyRegion(previous->data(), current->data(), &dirty);
  changes_.InvalidateRegion(dirty);
}

void ScreenCapturerWin::CaptureCursor() {
  CURSORINFO info = {};
  info.cbSize = sizeof(info);
  if (!GetCursorInfo(&info)) {
    ENGINE_LOG(kLogError) << "Unable to get cursor info. Error = " << GetLastError();
    return;
  }
  const auto cursor = CreateMouseCursorFromHCursor(screen_context_.get(), info.hCursor);
  if (!cursor) return;
  const DesktopFrame& image = *cursor->image;
  const MouseCursorShape shape = {
      image.size(), cursor->hotspot,
      std::vector<uint8_t>(image.data(), image.data() + image.stride() * image.size().height)};
  if (shape == last_cursor_) return;
  ENGINE_LOG(kLogVerbose) << "Sending updated cursor: " << shape.size.width << "x"
                          << shape.size.height;
  last_cursor_ = shape;
  if (mouse_shape_observer_) {
    mouse_shape_observer_->OnCursorShapeChanged(std::make_unique<MouseCursorShape>(shape));
  }
}

}  // namespace

std::unique_ptr<ScreenCapturer> ScreenCapturer::CreateWithDefaultOptions() {
  return std::make_unique<ScreenCapturerWin>(true);
}

}  // namespace OrvanRTC
