#include "modules/video_render/video_render_frames.h"

#include <algorithm>
#include <utility>

#include "common_video/texture_video_frame.h"
#include "modules/video_render/video_render_callback.h"
#include "system_wrappers/tick_time.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTracer{kModuleVideoRender};
constexpr int64_t kOldestMs = 500;
constexpr int64_t kFarthestMs = 10000;
constexpr size_t kMaxFrames = 100;
constexpr size_t kSpareFrames = 2;  // kept for the next pictures; more go back to the system
constexpr int32_t kDueMs = 16;      // a frame is drawn up to so much before its time
constexpr int32_t kLongWaitMs = 100;
constexpr int64_t kIdleMs = 200;
constexpr size_t kFramesAtFullSpeed = 32;  // that many waiting frames are not paced any more
constexpr size_t kMostDelayedFrames = 40;
constexpr uint32_t kTicksPerMs = 90;
constexpr int32_t kLongestStepMs = 10000;  // beyond it the sender has started anew
constexpr int64_t kLongestPaceMs = 200;    // timestamps may jump in mid-call

}  // namespace

int32_t VideoRenderFrames::AddFrame(I420VideoFrame& frame) {
  const int64_t now_ms = TickTime::NowMs();
  if (!incoming_.empty() && frame.RenderTimeMs() + kOldestMs < now_ms) {
    kTracer.Warning("%s: too old frame, timestamp=%u.", "OrvanRTC::VideoRenderFrames::AddFrame",
                    frame.Timestamp());
    return -1;
  }
  if (frame.RenderTimeMs() > now_ms + kFarthestMs) {
    kTracer.Warning("%s: frame too long into the future, timestamp=%u.",
                    "OrvanRTC::VideoRenderFrames::AddFrame", frame.Timestamp());
    return -1;
  }
  if (NativeHandle* const handle = frame.NativeHandle()) {
    incoming_.push_back(std::make_unique<TextureVideoFrame>(
        handle, frame.Width(), frame.Height(), frame.Timestamp(), frame.RenderTimeMs()));
    return static_cast<int32_t>(incoming_.size());
  }

  std::unique_ptr<I420VideoFrame> queued;
  if (!free_.empty()) {
    queued = std::move(free_.back());
    free_.pop_back();
  } else if (incoming_.size() > kMaxFrames) {
    kTracer.Warning("%s: too many frames, timestamp=%u, limit=%d",
                    "OrvanRTC::VideoRenderFrames::AddFrame", frame.Timestamp(),
                    static_cast<int>(kMaxFrames));
    return -1;
  } else {
    kTracer.Memory("%s: allocating buffer %d", "OrvanRTC::VideoRenderFrames::AddFrame",
                   static_cast<int>(incoming_.size()));
    queued = std::make_unique<I420VideoFrame>();
  }
  if (queued->AllocateEmpty(frame.Width(), frame.Height(), frame.Stride(kYPlane),
                            frame.Stride(kUPlane), frame.Stride(kVPlane)) != 0) {
    free_.push_back(std::move(queued));
    return -1;
  }
  queued->Swap(&frame);
  incoming_.push_back(std::move(queued));
  return static_cast<int32_t>(incoming_.size());
}

std::unique_ptr<I420VideoFrame> VideoRenderFrames::FrameToRender(int32_t* retry_ms) {
  const int64_t now_ms = TickTime::NowMs();
  std::unique_ptr<I420VideoFrame> candidate;
  while (!incoming_.empty()) {
    const I420VideoFrame& oldest = *incoming_.front();
    if (last_timestamp_ != 0) {
      const int32_t wait_ms = ReleaseWaitMs(oldest, candidate != nullptr, now_ms);
      if (wait_ms > kDueMs) {
        *retry_ms = std::min(*retry_ms, wait_ms - kDueMs);
        break;
      }
    }
    if (candidate) ReturnFrame(std::move(candidate));
    candidate = std::move(incoming_.front());
    incoming_.erase(incoming_.begin());
    base_ms_ = now_ms;
    base_timestamp_ = candidate->Timestamp();
  }
  if (candidate) {
    last_release_ms_ = now_ms;
    last_timestamp_ = candidate->Timestamp();
  }
  return candidate;
}

int32_t VideoRenderFrames::ReleaseWaitMs(const I420VideoFrame& frame, bool has_candidate,
                                         int64_t now_ms) const {
  const size_t waiting = incoming_.size();
  if (stream_id_ != kLocalRenderStream && waiting <= kMostDelayedFrames) {
    const uint32_t span = incoming_.back()->Timestamp() - base_timestamp_;
    if (span < delay_ticks_) {
      const int64_t idle_ms = now_ms - base_ms_;
      return idle_ms <= kIdleMs ? static_cast<int32_t>(kIdleMs + 1 - idle_ms) + kDueMs : 0;
    }
    if (has_candidate && span < delay_ticks_ + kLongWaitMs * kTicksPerMs) return kLongWaitMs;
  }
  const auto step = static_cast<int32_t>(frame.Timestamp() - last_timestamp_);
  if (step < 0 || step > kLongestStepMs * static_cast<int32_t>(kTicksPerMs)) return 0;
  // The more frames wait, the faster they go.
  const float speed = std::max(0.0f, 1 - static_cast<float>(waiting) / kFramesAtFullSpeed);
  const auto wait_ms = std::min(
      static_cast<int64_t>(static_cast<float>(step) * speed / kTicksPerMs), kLongestPaceMs);
  const int64_t elapsed_ms = now_ms - last_release_ms_;
  if (elapsed_ms >= wait_ms) return 0;
  return static_cast<int32_t>(std::min<int64_t>(wait_ms - elapsed_ms, kLongWaitMs));
}

void VideoRenderFrames::ReturnFrame(std::unique_ptr<I420VideoFrame> frame) {
  if (frame->NativeHandle() || free_.size() >= kSpareFrames) return;
  frame->ResetSize();
  frame->SetTimestamp(0);
  frame->SetRenderTimeMs(0);
  frame->SetRenderQueueTimeMs(0);
  free_.push_back(std::move(frame));
}

void VideoRenderFrames::ReleaseAllFrames() {
  incoming_.clear();
  free_.clear();
}

int32_t VideoRenderFrames::SetRenderDelay(int32_t delay_ms) {
  if (delay_ms < 0) return -1;
  delay_ticks_ = static_cast<uint32_t>(delay_ms) * kTicksPerMs;
  return 0;
}

}  // namespace OrvanRTC
