#include "modules/video_render/incoming_video_stream.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "common_video/pixel_formats.h"
#include "common_video/video_stats.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kSubstituteMs = 250;  // for a device that has forgotten the image
constexpr int64_t kRateWindowMs = 1000;
constexpr int64_t kSuspiciousDelayMs = 5000;
constexpr int64_t kLargestDelayMs = 65535;

// Of the current thread. Two such threads that stopped each other's streams would wait in vain.
thread_local bool draws_stream = false;

#define INCOMING_STREAM "OrvanRTC::IncomingVideoStream::"

}  // namespace

IncomingVideoStream::IncomingVideoStream(int32_t module_id, uint32_t stream_id)
    : trace_(kModuleVideoRender, module_id), stream_id_(stream_id), frames_(stream_id) {
  trace_.Memory("%s created for stream %d", INCOMING_STREAM "IncomingVideoStream",
                static_cast<int32_t>(stream_id_));
}

IncomingVideoStream::~IncomingVideoStream() {
  Stop();
  trace_.Memory("%s deleted for stream %d", INCOMING_STREAM "~IncomingVideoStream",
                static_cast<int32_t>(stream_id_));
}

int32_t IncomingVideoStream::RenderFrame(uint32_t stream_id, I420VideoFrame& frame) {
  trace_.Stream("%s for stream %d, render time: %u", INCOMING_STREAM "RenderFrame",
                static_cast<int32_t>(stream_id_), static_cast<uint32_t>(frame.RenderTimeMs()));
  if (stream_id != kLocalRenderStream) {
    observer_.Tell([&](VideoRenderObserver& observer) { observer.OnIncomingFrame(stream_id); });
  }
  std::lock_guard<std::mutex> guard(lock_);
  if (!running_) {
    trace_.Stream("%s: Not running", INCOMING_STREAM "RenderFrame");
    return -1;
  }
  if (mirrors_ && !frame.NativeHandle()) Mirror(&frame);

  const int64_t now_ms = TickTime::NowMs();
  ++frames_in_window_;
  if (now_ms - rate_window_ms_ >= kRateWindowMs) {
    incoming_rate_ = static_cast<uint32_t>(frames_in_window_ * 1000 / (now_ms - rate_window_ms_));
    frames_in_window_ = 0;
    rate_window_ms_ = now_ms;
  }
  frames_.AddFrame(frame);
  changed_.notify_one();
  return 0;
}

void IncomingVideoStream::Mirror(I420VideoFrame* frame) {
  const auto apply = [&](int (*turn)(const I420VideoFrame&, I420VideoFrame*)) {
    const uint32_t timestamp = frame->Timestamp();
    const int64_t render_time_ms = frame->RenderTimeMs();
    const int64_t queue_time_ms = frame->RenderQueueTimeMs();
    if (mirrored_.AllocateEmpty(frame->Width(), frame->Height(), frame->Stride(kYPlane),
                                frame->Stride(kUPlane), frame->Stride(kVPlane)) != 0 ||
        turn(*frame, &mirrored_) != 0) {
      return;
    }
    frame->Swap(&mirrored_);
    frame->SetTimestamp(timestamp);
    frame->SetRenderTimeMs(render_time_ms);
    frame->SetRenderQueueTimeMs(queue_time_ms);
  };
  if (mirrors_x_axis_) apply(FlipI420Vertically);
  if (mirrors_y_axis_) apply(MirrorI420Horizontally);
}

void IncomingVideoStream::SetRenderCallback(std::shared_ptr<VideoRenderCallback> channel) {
  trace_.DebugInfo("%s(%p) for stream %d", INCOMING_STREAM "SetRenderCallback",
                   static_cast<void*>(channel.get()), static_cast<int32_t>(stream_id_));
  std::lock_guard<std::mutex> guard(lock_);
  channel_.swap(channel);  // the former one ends after the lock is released
  next_substitute_ms_ = 0;
  changed_.notify_one();
}

int32_t IncomingVideoStream::SetExternalCallback(VideoRenderCallback* callback) {
  trace_.DebugInfo("%s(%p) for stream %d", INCOMING_STREAM "SetExternalCallback",
                   static_cast<void*>(callback), static_cast<int32_t>(stream_id_));
  external_callback_.Set(callback);
  return 0;
}

int32_t IncomingVideoStream::Start() {
  constexpr char kName[] = INCOMING_STREAM "Start";
  trace_.DebugInfo("%s for stream %d", kName, static_cast<int32_t>(stream_id_));
  std::lock_guard<std::mutex> start_guard(start_lock_);
  if (thread_) {
    trace_.Warning("%s: Already running", kName);
    return 0;
  }
  thread_ = ThreadWrapper::Create(
      [](void* stream) {
        return static_cast<IncomingVideoStream*>(stream)->IncomingVideoStreamProcess();
      },
      std::shared_ptr<void>(shared_from_this()), kRealtimePriority, "IncomingVideoStreamThread");
  if (!thread_) {
    trace_.Error("%s: No thread", kName);
    return -1;
  }
  {
    std::lock_guard<std::mutex> guard(lock_);
    running_ = true;
  }
  uint32_t thread_id = 0;
  if (thread_->Start(thread_id)) {
    trace_.DebugInfo("%s: thread started: %u", kName, thread_id);
    return 0;
  }
  trace_.Error("%s: Could not start send thread", kName);
  thread_.reset();
  std::lock_guard<std::mutex> guard(lock_);
  running_ = false;
  return -1;
}

int32_t IncomingVideoStream::Stop() {
  constexpr char kName[] = INCOMING_STREAM "Stop";
  trace_.DebugInfo("%s for stream %d", kName, static_cast<int32_t>(stream_id_));
  std::lock_guard<std::mutex> start_guard(start_lock_);
  if (!thread_) {
    trace_.Warning("%s: Not running", kName);
    return 0;
  }
  {
    std::lock_guard<std::mutex> guard(lock_);
    running_ = false;
    changed_.notify_one();
  }
  if (draws_stream) {
    thread_->SetNotAlive();  // it ends with what it draws now
  } else if (!thread_->Stop()) {
    trace_.Warning("%s: Not able to stop thread, leaking", kName);
  }
  thread_.reset();
  return 0;
}

int32_t IncomingVideoStream::Reset() {
  std::lock_guard<std::mutex> guard(lock_);
  frames_.ReleaseAllFrames();
  return 0;
}

bool IncomingVideoStream::IncomingVideoStreamProcess() {
  draws_stream = true;
  std::unique_ptr<I420VideoFrame> frame;
  std::shared_ptr<VideoRenderCallback> channel;
  bool shows_substitute = false;
  {
    std::unique_lock<std::mutex> guard(lock_);
    if (!running_) return false;
    int32_t retry_ms = kSubstituteMs;
    frame = frames_.FrameToRender(&retry_ms);
    channel = channel_;
    if (!frame) {
      const int64_t now_ms = TickTime::NowMs();
      const int64_t pause_ms = next_substitute_ms_ - now_ms;
      const I420VideoFrame* const image = channel && pause_ms <= 0 ? Substitute(now_ms) : nullptr;
      shows_substitute = image && substitute_.CopyFrom(*image) == 0;
      if (shows_substitute) {
        next_substitute_ms_ = now_ms + kSubstituteMs;
      } else if (!frames_.IsEmpty()) {
        changed_.wait_for(guard, std::chrono::milliseconds(retry_ms));
      } else if (start_image_.IsZeroSize() && timeout_image_.IsZeroSize()) {
        changed_.wait(guard);
      } else {
        changed_.wait_for(guard,
                          std::chrono::milliseconds(pause_ms > 0 ? pause_ms : kSubstituteMs));
      }
    }
  }
  if (shows_substitute) channel->RenderFrame(stream_id_, substitute_);
  if (!frame) return true;
  const int64_t render_time_ms = Deliver(*frame, channel.get());
  std::lock_guard<std::mutex> guard(lock_);
  if (!frame->NativeHandle() && !frame->IsZeroSize()) {
    last_frame_.Swap(frame.get());
    last_frame_.SetRenderTimeMs(render_time_ms);
  }
  frames_.ReturnFrame(std::move(frame));
  return true;
}

const I420VideoFrame* IncomingVideoStream::Substitute(int64_t now_ms) const {
  if (last_frame_.RenderTimeMs() == 0 && !start_image_.IsZeroSize()) return &start_image_;
  const bool timed_out = last_frame_.RenderTimeMs() + timeout_ms_ < now_ms;
  return timed_out && !timeout_image_.IsZeroSize() ? &timeout_image_ : nullptr;
}

int64_t IncomingVideoStream::Deliver(I420VideoFrame& frame, VideoRenderCallback* channel) {
  const bool external = external_callback_.Call(false, [&](VideoRenderCallback& callback) {
    trace_.Stream("%s: executing external renderer callback to deliver frame",
                  INCOMING_STREAM "IncomingVideoStreamProcess");
    callback.RenderFrame(stream_id_, frame);
    return true;
  });
  if (external || !channel) return 0;

  const int32_t width = frame.Width();
  const int32_t height = frame.Height();
  const int64_t render_time_ms = frame.RenderTimeMs();
  const int64_t queue_time_ms = frame.RenderQueueTimeMs();
  const bool is_local = stream_id_ == kLocalRenderStream;
  const uint32_t uid = is_local ? 0 : stream_id_;
  trace_.Stream("%s: Render frame %d * %d, time: %d", INCOMING_STREAM "IncomingVideoStreamProcess",
                width, height, static_cast<int32_t>(render_time_ms));
  int32_t view_width = -2;
  int32_t view_height = -2;
  const bool view_changed = channel->ViewSizeChanged(&view_width, &view_height);
  if (view_changed) {
    Tracer(kModuleVideoRender)
        .Info("User %u's view size is changed to %d * %d", uid, view_width, view_height);
  }
  const bool reports_delay = !is_local && !std::exchange(skips_delay_report_, false);
  observer_.Tell([&](VideoRenderObserver& observer) {
    if (view_changed) observer.OnViewSizeChanged(uid, view_width, view_height);
    observer.OnFrameRendered(uid, width, height);
    if (reports_delay) observer.OnFrameDelay(stream_id_, width, height, last_delay_ms_);
  });
  channel->RenderFrame(stream_id_, frame);
  CalcFrameDelay(queue_time_ms);
  if (!std::exchange(first_frame_reported_, true)) {
    observer_.Tell([&](VideoRenderObserver& observer) {
      observer.OnFirstFrameRendered(stream_id_, width, height);
    });
  }
  VideoStatsCountRenderedFrame(stream_id_, width, height);
  return render_time_ms;
}

void IncomingVideoStream::CalcFrameDelay(int64_t queue_time_ms) {
  if (queue_time_ms == 0) return;
  const int64_t now_ms = TickTime::NowMs();
  const int64_t delay_ms = now_ms - queue_time_ms;
  if (delay_ms < 0) {
    trace_.Error("%s: Render stream %d frame delayed %d", INCOMING_STREAM "CalcFrameDelay",
                 static_cast<int32_t>(stream_id_), static_cast<int32_t>(delay_ms));
  } else if (delay_ms > kSuspiciousDelayMs) {
    trace_.Error("%s: Render stream %d frame delayed %d too long ts %lld now %lld",
                 INCOMING_STREAM "CalcFrameDelay", static_cast<int32_t>(stream_id_),
                 static_cast<int32_t>(delay_ms), static_cast<long long>(queue_time_ms),
                 static_cast<long long>(now_ms));
  }
  last_delay_ms_ = static_cast<int32_t>(std::clamp<int64_t>(delay_ms, INT32_MIN, kLargestDelayMs));
}

int32_t IncomingVideoStream::SetStartImage(const I420VideoFrame& frame) {
  std::lock_guard<std::mutex> guard(lock_);
  next_substitute_ms_ = 0;
  changed_.notify_one();
  return start_image_.CopyFrom(frame);
}

int32_t IncomingVideoStream::SetTimeoutImage(const I420VideoFrame& frame, uint32_t timeout_ms) {
  std::lock_guard<std::mutex> guard(lock_);
  timeout_ms_ = timeout_ms;
  next_substitute_ms_ = 0;
  changed_.notify_one();
  return timeout_image_.CopyFrom(frame);
}

int32_t IncomingVideoStream::EnableMirroring(bool enable, bool mirror_x_axis, bool mirror_y_axis) {
  std::lock_guard<std::mutex> guard(lock_);
  mirrors_ = enable;
  mirrors_x_axis_ = mirror_x_axis;
  mirrors_y_axis_ = mirror_y_axis;
  return 0;
}

int32_t IncomingVideoStream::SetExpectedRenderDelay(int32_t delay_ms) {
  std::lock_guard<std::mutex> guard(lock_);
  changed_.notify_one();
  return frames_.SetRenderDelay(delay_ms);
}

int32_t IncomingVideoStream::GetExpectedRenderDelay() const {
  std::lock_guard<std::mutex> guard(lock_);
  return static_cast<int32_t>(frames_.RenderDelay());
}

int32_t IncomingVideoStream::GetLastRenderedFrame(I420VideoFrame& frame) const {
  std::lock_guard<std::mutex> guard(lock_);
  return last_frame_.IsZeroSize() ? 0 : frame.CopyFrom(last_frame_);
}

uint32_t IncomingVideoStream::IncomingRate() const {
  std::lock_guard<std::mutex> guard(lock_);
  return incoming_rate_;
}

}  // namespace OrvanRTC
