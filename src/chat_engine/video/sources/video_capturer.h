// One local source of pictures (a camera, the screen, a window, or pictures that the engine is fed
// with), which hands them to its observers on a thread of its own.
#ifndef CHAT_ENGINE_VIDEO_SOURCES_VIDEO_CAPTURER_H_
#define CHAT_ENGINE_VIDEO_SOURCES_VIDEO_CAPTURER_H_

#include <chat_engine/video_engine.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "chat_engine/video/engine/frame_provider.h"
#include "chat_engine/video/sources/capture_device.h"
#include "chat_engine/video/sources/capture_overuse_detector.h"
#include "chat_engine/video/sources/picture_crop.h"
#include "modules/desktop_capture/desktop_capturer.h"
#include "modules/video_capture/video_capture.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/process_thread.h"
#include "system_wrappers/thread_wrapper.h"

namespace OrvanRTC {

enum class CaptureSource { kCamera, kEngineFed, kScreen, kWindow };

// Any thread may call any operation; starts and stops come one after the other. The capture thread
// shares the object. Results are 0 or -1 unless stated.
class ViECapturer final : public ViEFrameProviderBase,
                          public VideoCaptureDataCallback,
                          public DesktopCapturerCallback {
 public:
  // Null when the source cannot be made. The device's id counts for cameras only. The process
  // thread is not owned.
  static std::shared_ptr<ViECapturer> Create(int32_t capture_id, int32_t engine_id,
                                             CaptureSource source, const char* device_unique_id,
                                             ProcessThread* process_thread);
  ~ViECapturer() override;

  // The last call but for those to the provider: nothing is captured any more. Waits up to 2000 ms
  // for the thread.
  void Close();

  int32_t Start(const CaptureRequest& request);
  int32_t Stop();
  // What the camera should give for the pictures that are sent, where it may change: soon when it
  // gives less, and when less has been enough for a while, as each change takes it a moment.
  void FollowSize(PictureSize size);
  void AllowOtherSizes();  // until it stops
  void SetTargetSize(int32_t width, int32_t height);
  PictureSize CapturedSize() const;
  PictureSize SourceSize() const;      // of the screen or the window; else unknown
  bool SelectWindow(intptr_t window);  // false for one that shows nothing
  int32_t SetFrameRateCap(bool enable) { return device_->SetFrameRateCap(enable); }

  void OnIncomingCapturedFrame(int32_t id, I420VideoFrame& frame) override;
  void OnCaptureDelayChanged(int32_t id, int32_t delay_ms) override;
  SharedMemory* CreateSharedMemory(size_t) override { return nullptr; }
  void OnCaptureCompleted(DesktopFrame* frame) override;

 private:
  ViECapturer(int32_t capture_id, int32_t engine_id, CaptureSource source,
              ProcessThread* process_thread);

  bool CreateDesktopCapturer();
  void ObserversChanged() override;
  CaptureCapability WantedFormat(const CaptureRequest& request) const;
  DesktopCapturer* Desktop() const;  // or null
  bool CaptureAndDeliver();          // on the capture thread, as those below
  void ChangeSize(int64_t now_ms);
  bool TakeCapturedFrame();
  void FeedBlackPicture();

  const Tracer trace_;
  const CaptureSource source_;
  ProcessThread* const process_thread_;
  std::unique_ptr<CaptureDevice> device_;
  CaptureOveruseDetector detector_;
  std::unique_ptr<ScreenCapturer> screen_;
  std::unique_ptr<WindowCapturer> window_;
  const std::unique_ptr<EventWrapper> capture_event_;
  std::unique_ptr<ThreadWrapper> thread_;
  std::atomic<bool> started_{false};

  // Of the capture thread.
  I420VideoFrame delivered_;
  int64_t last_sign_ms_ = 0;  // when a picture came, or the camera was looked after

  mutable std::mutex lock_;  // guards all that follows; taken alone
  CaptureRequest request_;
  PictureSize wanted_size_;  // unknown: the host has fixed the camera's
  int64_t change_ms_ = 0;    // when the camera gets that size; 0: it has been asked for it
  I420VideoFrame captured_;  // waits for the capture thread; without a size there is none
  PictureSize captured_size_;
  PictureSize target_size_;
  PictureSize crop_size_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_SOURCES_VIDEO_CAPTURER_H_
