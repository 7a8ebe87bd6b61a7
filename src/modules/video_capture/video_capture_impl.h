// What all capture modules have in common, and the module without a device.
#ifndef MODULES_VIDEO_CAPTURE_VIDEO_CAPTURE_IMPL_H_
#define MODULES_VIDEO_CAPTURE_VIDEO_CAPTURE_IMPL_H_

#include <array>
#include <atomic>
#include <mutex>

#include "common_video/i420_video_frame.h"
#include "common_video/video_decimator.h"
#include "modules/video_capture/video_capture.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// The API lock guards settings and is taken before the callback lock, which guards everything that
// a frame touches and is held while a callback runs.
class VideoCaptureImpl : public VideoCaptureModule, public VideoCaptureInput {
 public:
  explicit VideoCaptureImpl(int32_t id);
  VideoCaptureImpl(const VideoCaptureImpl&) = delete;
  VideoCaptureImpl& operator=(const VideoCaptureImpl&) = delete;

  int32_t ChangeId(int32_t id) override;
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

  int32_t AddRef() override { return ++references_; }
  int32_t Release() override;
  void RegisterCaptureDataCallback(VideoCaptureDataCallback& callback) override;
  void DeRegisterCaptureDataCallback() override;
  void RegisterFeedbackCallback(VideoCaptureFeedback& callback) override;
  void DeRegisterFeedbackCallback() override;
  int32_t StartCapture(const CaptureCapability& capability) override;
  int32_t StopCapture() override;
  const char* CurrentDeviceName() const override { return nullptr; }
  bool CaptureStarted() override { return started_; }
  int32_t CaptureSettings(CaptureCapability&) override { return -1; }
  void SetCaptureDelay(int32_t delay_ms) override { capture_delay_ms_ = delay_ms; }
  int32_t CaptureDelay() override { return reported_delay_ms_; }
  int32_t SetCaptureRotation(CaptureRotation) override { return 0; }  // the engine rotates
  void* GetEncodeInterface(const VideoCodec&) override { return nullptr; }
  void EnableFrameRateCallback(bool enable) override;
  void EnableNoPictureAlarm(bool enable) override;
  int32_t EnableFrameDecimation(bool enable) override;

  int32_t IncomingFrame(const uint8_t* frame, int32_t length, const CaptureCapability& info,
                        int64_t capture_time) override;
  int32_t IncomingI420VideoFrame(const I420FrameBuffers& frame, int64_t capture_time) override;

 protected:
  ~VideoCaptureImpl() override = default;

  // What the source was last asked for. Written under both locks.
  void SetRequested(const CaptureCapability& capability);

  Tracer trace_;
  std::recursive_mutex api_lock_;
  CaptureCapability requested_;

 private:
  int32_t ConvertFrame(const uint8_t* frame, int32_t length, const CaptureCapability& info);
  int32_t Deliver(int64_t capture_time);
  uint32_t MeasureFrameRate(int64_t now_ms) const;

  std::atomic<int32_t> references_{0};
  std::atomic<int32_t> id_;
  std::atomic<bool> started_{false};
  std::atomic<int32_t> capture_delay_ms_{0};
  std::atomic<int32_t> reported_delay_ms_{0};

  std::recursive_mutex callback_lock_;  // guards all below
  VideoCaptureDataCallback* data_callback_ = nullptr;
  VideoCaptureFeedback* feedback_callback_ = nullptr;
  bool report_frame_rate_ = false;
  bool report_no_picture_ = false;
  CaptureAlarm alarm_ = CaptureAlarm::kCleared;
  // Ticks.
  int64_t last_process_ms_;
  int64_t last_rate_report_ms_;
  int64_t last_seen_frame_ms_;
  int64_t last_capture_ms_;
  const int64_t ntp_offset_ms_;
  std::array<int64_t, 90> incoming_times_ms_ = {};  // newest first; 0: none
  VideoDecimator decimator_;
  I420VideoFrame frame_;  // used again and again
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CAPTURE_VIDEO_CAPTURE_IMPL_H_
