/*
 * Takes pictures from one source and hands them to the observers on a capture thread. A picture
 * arrives in captured_, a single place guarded by lock_, from the device's callback, from a
 * desktop capture or as a black picture. The capture thread, woken by capture_event_, moves it to
 * delivered_, cropped if need be, and then processes and delivers it without the lock. Start and
 * Stop set the request and the timer, while a change of the camera's size is only noted and later
 * made on the capture thread. Close has to end the thread and the device.
 */
#include "chat_engine/video/sources/video_capturer.h"

#include <algorithm>

#include "chat_engine/video/host/video_registrations.h"
#include "common_video/video_stats.h"
#include "engine_profile/engine_profile.h"
#include "modules/desktop_capture/desktop_frame.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// The thread wakes at least this often, so that a silent camera and a size change that has come
// due are noticed without any picture.
constexpr uint32_t kWaitMs = 100;
constexpr uint32_t kDesktopIntervalMs = 100;
constexpr int64_t kSilenceMs = 1000;  // after which a camera may be gone
constexpr int64_t kLessIsEnoughMs = 10000;
constexpr uint8_t kBlackLuma = 16;
constexpr uint8_t kNoColour = 128;

// One zero is enough to leave the whole format open.
bool IsFixed(const CaptureRequest& request) {
  return request.width != 0 && request.height != 0 && request.max_frame_rate != 0;
}

}  // namespace

std::shared_ptr<ViECapturer> ViECapturer::Create(int32_t capture_id, int32_t engine_id,
                                                 CaptureSource source, const char* device_unique_id,
                                                 ProcessThread* process_thread) {
  std::shared_ptr<ViECapturer> capturer(
      new ViECapturer(capture_id, engine_id, source, process_thread));
  if (!capturer->CreateDesktopCapturer()) return nullptr;
  // The engine is in the upper 16 bits and the capturer in the lower: engine 2 and capturer 5 give
  // 131077.
  capturer->device_ = CaptureDevice::Create(
      (engine_id << 16) + capture_id, source == CaptureSource::kCamera ? device_unique_id : "",
      capturer.get(), process_thread);
  if (!capturer->device_) return nullptr;
  capturer->thread_ = ThreadWrapper::Create(
      [](void* object) { return static_cast<ViECapturer*>(object)->CaptureAndDeliver(); },
      std::shared_ptr<void>(capturer), kHighPriority, "ViECaptureThread");
  uint32_t thread_id = 0;
  if (!capturer->thread_ || !capturer->thread_->Start(thread_id)) {
    capturer->Close();
    return nullptr;
  }
  // Comes last, when nothing can fail any more. The process thread gets a plain pointer to a
  // member, which Close takes back.
  process_thread->RegisterModule(&capturer->detector_);
  return capturer;
}

ViECapturer::ViECapturer(int32_t capture_id, int32_t engine_id, CaptureSource source,
                         ProcessThread* process_thread)
    : ViEFrameProviderBase(capture_id, engine_id),
      trace_(kModuleVideoEngine, (engine_id << 16) + capture_id),
      source_(source),
      process_thread_(process_thread),
      detector_(Clock::SystemClock()),
      capture_event_(EventWrapper::Create()) {}

ViECapturer::~ViECapturer() {
  trace_.Memory("ViECapturer::~ViECapturer() - capture_id: %d, engine_id: %d", provider_id_,
                engine_id_);
}

// Cameras and fed sources need no desktop capturer, so for them this succeeds with none made.
bool ViECapturer::CreateDesktopCapturer() {
  if (source_ == CaptureSource::kScreen) screen_ = ScreenCapturer::CreateWithDefaultOptions();
  if (source_ == CaptureSource::kWindow) window_ = WindowCapturer::CreateWithDefaultOptions();
  const bool wants_desktop = source_ == CaptureSource::kScreen || source_ == CaptureSource::kWindow;
  return !wants_desktop || Desktop();
}

void ViECapturer::Close() {
  started_ = false;
  process_thread_->DeRegisterModule(&detector_);
  device_->Close();
  if (!thread_) return;
  // Before the event is set: the thread that it wakes must find that it has to end, and not wait
  // again.
  thread_->SetNotAlive();
  capture_event_->StopTimer();
  capture_event_->Set();
  if (!thread_->Stop()) {
    trace_.Memory("%s: Not able to stop capture thread for device %d, leaking",
                  "OrvanRTC::ViECapturer::~ViECapturer", provider_id_);
  }
}

// At most one of the two exists, as source_ never changes. Null also tells the other methods that
// this is no desktop source.
DesktopCapturer* ViECapturer::Desktop() const {
  if (screen_) return screen_.get();
  return window_.get();
}

CaptureCapability ViECapturer::WantedFormat(const CaptureRequest& request) const {
  CaptureCapability format;
  if (IsFixed(request)) {
    format.width = request.width;
    format.height = request.height;
    format.maxFPS = request.max_frame_rate;
    format.rawType = request.raw_type;
    format.interlaced = request.interlaced;
    return format;
  }
  // Each zero is filled in by itself: a preferred 640x0 at 0 fps becomes 640x288 at 30.
  PreferredFormat(&format.width, &format.height, &format.maxFPS);
  if (format.width == 0) format.width = 352;
  if (format.height == 0) format.height = 288;
  if (format.maxFPS == 0) format.maxFPS = 30;
  format.rawType = kRawI420;
  return format;
}

// Leaves wanted_size_ alone, so a camera that was restarted in another size may still change
// again. The lock is released before the device starts, because incoming pictures take it too.
int32_t ViECapturer::Start(const CaptureRequest& request) {
  trace_.DebugInfo("%s", "OrvanRTC::ViECapturer::Start");
  {
    std::lock_guard<std::mutex> guard(lock_);
    request_ = request;
  }
  const CaptureCapability format = WantedFormat(request);
  if (DesktopCapturer* const desktop = Desktop()) desktop->Start(this);
  started_ = true;
  if (source_ != CaptureSource::kCamera) {  // which wakes the thread with each picture
    const int32_t frame_rate = ProfileInt("maxVideoFrameRate", 15);
    const bool feeds_itself = source_ == CaptureSource::kEngineFed && frame_rate > 0;
    // 15 fps give 1000 / 15 = 66 ms. Rates above 1000 would give 0, hence at least 1; a rate of 0
    // or less never gets to the division and has the desktop's interval.
    capture_event_->StartTimer(true, feeds_itself
                                         ? std::max(1u, 1000u / static_cast<uint32_t>(frame_rate))
                                         : kDesktopIntervalMs);
  }
  // Width in the upper 16 bits, height in the lower: 640x480 is 41943520.
  VideoStatsSet(kStatsReqCameraSize,
                static_cast<int32_t>(static_cast<uint32_t>(format.width) << 16 |
                                     static_cast<uint16_t>(format.height)));
  VideoStatsSet(kStatsReqCameraFps, format.maxFPS);
  return device_->Start(format);
}

int32_t ViECapturer::Stop() {
  trace_.DebugInfo("%s", "OrvanRTC::ViECapturer::Stop");
  {
    std::lock_guard<std::mutex> guard(lock_);
    request_ = {};
    wanted_size_ = {};
    // A change that still waits must not start the source again.
    change_ms_ = 0;
  }
  started_ = false;
  if (source_ != CaptureSource::kCamera) capture_event_->StopTimer();
  return device_->Stop();
}

// Only after Start, whose request it copies. A known wanted_size_ is what lets FollowSize act.
void ViECapturer::AllowOtherSizes() {
  std::lock_guard<std::mutex> guard(lock_);
  wanted_size_ = {request_.width, request_.height};
}

void ViECapturer::FollowSize(PictureSize size) {
  std::lock_guard<std::mutex> guard(lock_);
  // The same wish again must not put off a change that already waits.
  if (!wanted_size_.IsKnown() || size == wanted_size_) return;
  wanted_size_ = size;
  // Only widths are compared. With 1280 requested, 1920 is due at once and 640 after 10 seconds; a
  // wish for 1280 in the meantime cancels the change.
  const int64_t wait_ms = size.width < request_.width ? kLessIsEnoughMs : 0;
  change_ms_ = size.width == request_.width ? 0 : TickTime::NowMs() + wait_ms;
}

// Starts anew without Stop, which would forget the request and wanted_size_. The time is cleared
// first, so each change is tried once.
void ViECapturer::ChangeSize(int64_t now_ms) {
  CaptureRequest before, request;
  {
    std::lock_guard<std::mutex> guard(lock_);
    if (change_ms_ == 0 || now_ms < change_ms_) return;
    change_ms_ = 0;
    before = request = request_;
    request.width = wanted_size_.width;
    request.height = wanted_size_.height;
  }
  trace_.Info("Wanted %dx%d @%d fps", request.width, request.height, request.max_frame_rate);
  // The second start also puts the former request back. wanted_size_ keeps the refused size, so
  // asking for that one again does nothing.
  if (Start(request) != 0) Start(before);
}

void ViECapturer::ObserversChanged() {
  trace_.DebugInfo("%s", "OrvanRTC::ViECapturer::Started");
  CaptureRequest request;
  {
    std::lock_guard<std::mutex> guard(lock_);
    // A copy, as Stop below clears request_ before Start needs it.
    request = request_;
  }
  CaptureCapability current;
  if (IsFixed(request) || !device_->Settings(&current)) return;
  int32_t width, height, frame_rate;
  PreferredFormat(&width, &height, &frame_rate);
  const bool differs =
      width != 0 && height != 0 && frame_rate != 0 &&
      (width != current.width || height != current.height || frame_rate != current.maxFPS);
  // A camera that gives compressed pictures is started anew even if size and rate already fit.
  if (!differs && current.codecType == kCodecTypeUncompressed) return;
  Stop();
  Start(request);
}

void ViECapturer::SetTargetSize(int32_t width, int32_t height) {
  if (Desktop()) return;  // which is shown whole
  std::lock_guard<std::mutex> guard(lock_);
  target_size_ = {width, height};
  crop_size_ = CropSize(captured_size_, target_size_);
}

PictureSize ViECapturer::CapturedSize() const {
  std::lock_guard<std::mutex> guard(lock_);
  return captured_size_;
}

PictureSize ViECapturer::SourceSize() const {
  DesktopCapturer* const desktop = Desktop();
  return desktop ? PictureSize{desktop->GetWidth(), desktop->GetHeight()} : PictureSize{};
}

bool ViECapturer::SelectWindow(intptr_t window) { return window_ && window_->SelectWindow(window); }

void ViECapturer::OnIncomingCapturedFrame(int32_t, I420VideoFrame& frame) {
  trace_.Stream("%s(capture_id: %d)", "OrvanRTC::ViECapturer::OnIncomingCapturedFrame",
                provider_id_);
  // Read before the swap, after which the frame holds whatever was in captured_.
  const int32_t width = frame.Width();
  const int32_t height = frame.Height();
  frame.SetRenderTimeMs(frame.RenderTimeMs() - FrameDelay());
  {
    std::lock_guard<std::mutex> guard(lock_);
    // Nothing is copied. A picture that the thread has not yet taken is replaced, so a slow
    // observer gets the newest one and no queue grows.
    captured_.Swap(&frame);
  }
  capture_event_->Set();
  detector_.FrameCaptured(width, height);
}

void ViECapturer::OnCaptureDelayChanged(int32_t, int32_t delay_ms) {
  trace_.Stream("%s(capture_id: %d) delay %d", "OrvanRTC::ViECapturer::OnCaptureDelayChanged",
                provider_id_, delay_ms);
  SetFrameDelay(delay_ms);
}

// Within Capture, on the capture thread.
void ViECapturer::OnCaptureCompleted(DesktopFrame* frame) {
  // The frame is ours to free, on each way out.
  const std::unique_ptr<DesktopFrame> owned(frame);
  if (!owned) return;
  const DesktopSize size = owned->size();
  {
    std::lock_guard<std::mutex> guard(lock_);
    // Rounded up, so that an odd last column has colour too: 1365 gives 683.
    const int32_t chroma_width = (size.width + 1) / 2;
    if (captured_.AllocateEmpty(size.width, size.height, size.width, chroma_width, chroma_width) !=
        0) {
      return;
    }
    // Rows are packed in all frames of the capturers.
    ConvertToI420Frame(kVideoARGB, owned->data(), 0, 0, size.width, size.height,
                       owned->stride() * size.height, 0, &captured_);
    captured_.SetRenderTimeMs(TickTime::NowMs());
  }
  // No event is set here, as CaptureAndDeliver takes the picture as soon as Capture returns.
  detector_.FrameCaptured(size.width, size.height);
}

bool ViECapturer::CaptureAndDeliver() {
  const bool woken = capture_event_->Wait(kWaitMs) == kEventSignaled;
  const int64_t now_ms = TickTime::NowMs();
  // Time while stopped doesn't count as silence. Once started, a camera without pictures is
  // recovered after a second, and again after each further one.
  if (woken || !started_) {
    last_sign_ms_ = now_ms;
  } else if (now_ms - last_sign_ms_ >= kSilenceMs) {
    last_sign_ms_ = now_ms;
    device_->Recover();
  }
  if (started_) ChangeSize(now_ms);
  if (!woken || !started_) return true;
  if (DesktopCapturer* const desktop = Desktop()) desktop->Capture(DesktopRegion());
  if (!TakeCapturedFrame()) return true;
  // delivered_ belongs to this thread alone, so lock_ isn't held while observers work and the next
  // picture can come in.
  PreProcessVideoFrame(&delivered_);
  DeliverFrame(delivered_, kEveryObserver, {});
  return true;
}

bool ViECapturer::TakeCapturedFrame() {
  std::lock_guard<std::mutex> guard(lock_);
  if (source_ == CaptureSource::kEngineFed && captured_.IsZeroSize()) FeedBlackPicture();
  if (captured_.IsZeroSize()) return false;
  const PictureSize size = {captured_.Width(), captured_.Height()};
  // The crop depends on both sizes: a new captured size is dealt with here, a new target in
  // SetTargetSize.
  if (size != captured_size_) {
    captured_size_ = size;
    crop_size_ = CropSize(captured_size_, target_size_);
  }
  // Pictures are only ever cut, never enlarged. For a 1280x720 target, 640x480 is cut to 640x360.
  const bool crops = crop_size_.IsKnown() && crop_size_ != size && crop_size_.width <= size.width &&
                     crop_size_.height <= size.height;
  if (!crops) {
    captured_.Swap(&delivered_);
  } else if (!CropCenter(captured_, crop_size_, &delivered_)) {
    // The picture stays in captured_, so the next wake tries it again unless a newer one has
    // replaced it.
    return false;
  }
  // After a swap this holds the picture delivered before. Without a reset it would count as a new
  // one and be sent again.
  captured_.ResetSize();
  return true;
}

// Nobody has fed the source since the last picture.
void ViECapturer::FeedBlackPicture() {
  // The caller holds lock_, so taking it here would block the thread for good.
  const int32_t chroma_width = (target_size_.width + 1) / 2;
  if (captured_.AllocateEmpty(target_size_.width, target_size_.height, target_size_.width,
                              chroma_width, chroma_width) != 0) {
    return;
  }
  // Black needs all three planes: chroma left at 0 would show as green.
  std::fill_n(captured_.Buffer(kYPlane), captured_.AllocatedSize(kYPlane), kBlackLuma);
  std::fill_n(captured_.Buffer(kUPlane), captured_.AllocatedSize(kUPlane), kNoColour);
  std::fill_n(captured_.Buffer(kVPlane), captured_.AllocatedSize(kVPlane), kNoColour);
  captured_.SetRenderTimeMs(TickTime::NowMs());
}

}  // namespace OrvanRTC
