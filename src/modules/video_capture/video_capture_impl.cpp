#include "modules/video_capture/video_capture_impl.h"

#include <algorithm>
#include <cstdlib>

#include "common_video/pixel_formats.h"
#include "common_video/video_stats.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kProcessIntervalMs = 300;
constexpr int64_t kRateReportIntervalMs = 1000;
constexpr int64_t kRateHistoryMs = 2000;
constexpr int64_t kLongProcessingMs = 10;

// What the conversion reads of a frame. Packed rows hold an even number of pixels.
int64_t BytesOfFrame(VideoType type, int32_t width, int32_t rows) {
  const bool in_pairs = type == kVideoYUY2 || type == kVideoUYVY;
  return VideoFrameBufferSize(type, in_pairs ? width + width % 2 : width, rows);
}

}  // namespace

VideoCaptureImpl::VideoCaptureImpl(int32_t id)
    : trace_(kModuleVideoCapture, id),
      id_(id),
      last_process_ms_(TickTime::NowMs()),
      last_rate_report_ms_(last_process_ms_),
      last_seen_frame_ms_(last_process_ms_),
      last_capture_ms_(last_process_ms_),
      ntp_offset_ms_(Clock::SystemClock()->NowNtpMs() - last_process_ms_) {
  requested_.width = 640;
  requested_.height = 480;
  requested_.maxFPS = 30;
  requested_.rawType = kRawI420;
  decimator_.EnableTemporalDecimation(false);
}

int32_t VideoCaptureImpl::ChangeId(int32_t id) {
  id_ = id;
  return 0;
}

int32_t VideoCaptureImpl::Release() {
  const int32_t left = --references_;
  if (left == 0) delete this;
  return left;
}

void VideoCaptureImpl::RegisterCaptureDataCallback(VideoCaptureDataCallback& callback) {
  std::scoped_lock guard(api_lock_, callback_lock_);
  data_callback_ = &callback;
}

void VideoCaptureImpl::DeRegisterCaptureDataCallback() {
  std::scoped_lock guard(api_lock_, callback_lock_);
  data_callback_ = nullptr;
}

void VideoCaptureImpl::RegisterFeedbackCallback(VideoCaptureFeedback& callback) {
  std::scoped_lock guard(api_lock_, callback_lock_);
  feedback_callback_ = &callback;
}

void VideoCaptureImpl::DeRegisterFeedbackCallback() {
  std::scoped_lock guard(api_lock_, callback_lock_);
  feedback_callback_ = nullptr;
}

void VideoCaptureImpl::SetRequested(const CaptureCapability& capability) {
  std::scoped_lock guard(api_lock_, callback_lock_);
  requested_ = capability;
}

int32_t VideoCaptureImpl::StartCapture(const CaptureCapability& capability) {
  SetRequested(capability);
  started_ = true;
  return 0;
}

int32_t VideoCaptureImpl::StopCapture() {
  started_ = false;
  return 0;
}

void VideoCaptureImpl::EnableFrameRateCallback(bool enable) {
  std::scoped_lock guard(api_lock_, callback_lock_);
  report_frame_rate_ = enable;
  if (enable) last_rate_report_ms_ = TickTime::NowMs();
}

void VideoCaptureImpl::EnableNoPictureAlarm(bool enable) {
  std::scoped_lock guard(api_lock_, callback_lock_);
  report_no_picture_ = enable;
}

int32_t VideoCaptureImpl::EnableFrameDecimation(bool enable) {
  std::scoped_lock guard(api_lock_, callback_lock_);
  decimator_.EnableTemporalDecimation(enable);
  return 0;
}

int32_t VideoCaptureImpl::IncomingFrame(const uint8_t* frame, int32_t length,
                                        const CaptureCapability& info, int64_t capture_time) {
  std::lock_guard guard(callback_lock_);
  trace_.Stream("IncomingFrame width %d, height %d", info.width, info.height);
  VideoStatsIncrement(kStatsCamOutFrames);
  const int64_t start_ms = TickTime::NowMs();
  VideoStatsSet(kStatsCameraSize, info.width << 16 | std::abs(info.height));

  if (requested_.maxFPS > 0) {
    // A higher maximum alone would not raise a target that was lowered once.
    decimator_.SetMaxFrameRate(static_cast<uint32_t>(requested_.maxFPS));
    decimator_.SetTargetFrameRate(static_cast<uint32_t>(requested_.maxFPS));
  }
  decimator_.UpdateIncomingFrameRate();
  if (decimator_.DropFrame()) return 0;

  if (info.codecType != kCodecTypeUncompressed || ConvertFrame(frame, length, info) != 0) return -1;
  Deliver(capture_time);

  const int64_t duration_ms = TickTime::NowMs() - start_ms;
  if (duration_ms > kLongProcessingMs) {
    trace_.Debug("Too long processing time of Incoming frame: %ums",
                 static_cast<unsigned>(duration_ms));
  }
  return 0;
}

int32_t VideoCaptureImpl::ConvertFrame(const uint8_t* frame, int32_t length,
                                       const CaptureCapability& info) {
  const VideoType type = RawVideoTypeToVideoType(static_cast<RawVideoType>(info.rawType));
  const int32_t source_width = info.sourceWidth != 0 ? info.sourceWidth : info.width;
  const int32_t source_height = info.sourceHeight != 0 ? info.sourceHeight : info.height;
  if (type != kVideoMJPEG && length < BytesOfFrame(type, source_width, std::abs(source_height))) {
    return -1;
  }
  const int32_t half_width = (info.width + 1) / 2;
  if (frame_.AllocateEmpty(info.width, std::abs(info.height), info.width, half_width, half_width) !=
      0) {
    trace_.Error("Failed to allocate I420 frame.");
    return -1;
  }
  // A broken JPEG answers above 0 and leaves the last picture as it was.
  if (ConvertToI420Frame(type, frame, 0, 0, source_width, source_height, length, 0, &frame_) != 0) {
    trace_.Error("Failed to convert capture frame from type %d to I420", info.rawType);
    return -1;
  }
  return 0;
}

int32_t VideoCaptureImpl::IncomingI420VideoFrame(const I420FrameBuffers& frame,
                                                 int64_t capture_time) {
  std::lock_guard guard(callback_lock_);
  const int32_t half_height = (frame.height + 1) / 2;
  if (frame_.AssignPlanes(frame.y_stride * frame.height, frame.y, frame.u_stride * half_height,
                          frame.u, frame.v_stride * half_height, frame.v, frame.width, frame.height,
                          frame.y_stride, frame.u_stride, frame.v_stride) != 0) {
    trace_.Error("Failed to create I420VideoFrame");
    return -1;
  }
  Deliver(capture_time);
  return 0;
}

// Needs the callback lock.
int32_t VideoCaptureImpl::Deliver(int64_t capture_time) {
  const int64_t now_ms = TickTime::NowMs();
  std::copy_backward(incoming_times_ms_.begin(), incoming_times_ms_.end() - 1,
                     incoming_times_ms_.end());
  incoming_times_ms_[0] = now_ms;

  const int32_t delay_ms = capture_delay_ms_;
  const bool delay_changed = reported_delay_ms_.exchange(delay_ms) != delay_ms;

  const int64_t capture_ms = capture_time != 0 ? capture_time - ntp_offset_ms_ : now_ms;
  frame_.SetRenderTimeMs(capture_ms);
  if (capture_ms == last_capture_ms_) return -1;  // no two frames share a time
  last_capture_ms_ = capture_ms;

  if (data_callback_) {
    if (delay_changed) data_callback_->OnCaptureDelayChanged(id_, delay_ms);
    data_callback_->OnIncomingCapturedFrame(id_, frame_);
  }
  return 0;
}

uint32_t VideoCaptureImpl::MeasureFrameRate(int64_t now_ms) const {
  int32_t count = 0;
  int64_t oldest_ms = now_ms;
  for (size_t i = 1; i + 1 < incoming_times_ms_.size(); ++i) {  // the newest one is not counted
    if (incoming_times_ms_[i] <= 0 || now_ms - incoming_times_ms_[i] > kRateHistoryMs) break;
    oldest_ms = incoming_times_ms_[i];
    ++count;
  }
  const int64_t span_ms = now_ms - oldest_ms;
  if (span_ms <= 0) return static_cast<uint32_t>(count);
  return static_cast<uint32_t>(static_cast<float>(count) * 1000.0f / static_cast<float>(span_ms) +
                               0.5f);
}

int32_t VideoCaptureImpl::Process() {
  std::lock_guard guard(callback_lock_);
  const int64_t now_ms = TickTime::NowMs();
  last_process_ms_ = now_ms;

  const CaptureAlarm alarm =
      incoming_times_ms_[0] == last_seen_frame_ms_ ? CaptureAlarm::kRaised : CaptureAlarm::kCleared;
  if (alarm != alarm_ && report_no_picture_ && feedback_callback_) {
    alarm_ = alarm;
    feedback_callback_->OnNoPictureAlarm(id_, alarm);
  }
  if (now_ms - last_rate_report_ms_ > kRateReportIntervalMs) {
    if (report_frame_rate_ && feedback_callback_) {
      feedback_callback_->OnCaptureFrameRate(id_, MeasureFrameRate(now_ms));
    }
    last_rate_report_ms_ = now_ms;
  }
  last_seen_frame_ms_ = incoming_times_ms_[0];
  return 0;
}

int32_t VideoCaptureImpl::TimeUntilNextProcess() {
  std::lock_guard guard(callback_lock_);
  return static_cast<int32_t>(last_process_ms_ + kProcessIntervalMs - TickTime::NowMs());
}

VideoCaptureModule* VideoCaptureFactory::CreateExternal(int32_t id, VideoCaptureInput** input) {
  auto* const module = new VideoCaptureImpl(id);
  if (input) *input = module;
  return module;
}

}  // namespace OrvanRTC
