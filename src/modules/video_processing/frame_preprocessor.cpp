/*
 * Takes a frame through three steps: the decimator may drop it, the resampler may scale it, and
 * every second remaining frame is measured when analysis is on. Dropped frames leave before
 * scaling and analysis, so these cost nothing for them. The caller's frame is not changed; a
 * scaled picture goes to a member that is handed out by pointer.
 */
#include "modules/video_processing/frame_preprocessor.h"

#include <limits>

#include "modules/video_processing/video_processing.h"

namespace OrvanRTC {

int32_t SpatialResampler::SetTargetFrameSize(uint32_t width, uint32_t height) {
  // With scaling off, the size is ignored and not even checked, yet the call succeeds.
  if (mode_ == 0) return kVideoProcessingOk;
  constexpr uint32_t kMost = std::numeric_limits<int32_t>::max();
  if (width == 0 || height == 0 || width > kMost || height > kMost) {
    return kVideoProcessingParameterError;
  }
  target_width_ = static_cast<int32_t>(width);
  target_height_ = static_cast<int32_t>(height);
  return kVideoProcessingOk;
}

// Without a target nothing is scaled.
bool SpatialResampler::ApplyResample(int32_t width, int32_t height) const {
  return mode_ != 0 && target_width_ > 0 && (width != target_width_ || height != target_height_);
}

int32_t SpatialResampler::ResampleFrame(const I420VideoFrame& source, I420VideoFrame* scaled) {
  constexpr int32_t kScalingError = -4;
  if (!ApplyResample(source.Width(), source.Height())) return kVideoProcessingOk;
  const int configured = scaler_.Set(source.Width(), source.Height(), target_width_, target_height_,
                                     kVideoI420, kVideoI420, kScaleBilinear);
  if (configured < 0) return configured;
  if (scaler_.Scale(source, scaled) != 0) return kScalingError;
  // The timestamps are carried over by hand, so that the scaled picture keeps its place in the
  // stream.
  scaled->SetTimestamp(source.Timestamp());
  scaled->SetRenderTimeMs(source.RenderTimeMs());
  return kVideoProcessingOk;
}

void FramePreprocessor::Reset() {
  decimator_.Reset();
  resampler_.Reset();
  content_analysis_.Release();
  // Release has cleared the metrics this pointed to; null tells callers that there are none yet.
  content_metrics_ = nullptr;
  analyses_content_ = skips_analysis_ = false;
}

int32_t FramePreprocessor::SetTargetResolution(uint32_t width, uint32_t height,
                                               uint32_t frame_rate) {
  if (frame_rate == 0) return kVideoProcessingParameterError;  // before the size changes
  const int32_t result = resampler_.SetTargetFrameSize(width, height);
  return result < 0 ? result : decimator_.SetTargetFrameRate(frame_rate);
}

int32_t FramePreprocessor::PreprocessFrame(const Tracer& tracer, const I420VideoFrame& frame,
                                           I420VideoFrame** processed) {
  *processed = nullptr;
  if (frame.IsZeroSize()) return kVideoProcessingParameterError;
  // Comes before the decision to drop, so that dropped frames count towards the incoming rate too.
  decimator_.UpdateIncomingFrameRate();
  if (decimator_.DropFrame()) {
    tracer.Stream("Drop frame due to frame rate");
    return kVideoProcessingFrameDropped;
  }
  if (resampler_.ApplyResample(frame.Width(), frame.Height())) {
    const int32_t result = resampler_.ResampleFrame(frame, &resampled_);
    if (result != kVideoProcessingOk) return result;
    *processed = &resampled_;
  }
  if (analyses_content_) {
    if (!skips_analysis_) {
      // Measures what the encoder will get: the scaled picture if there is one. A picture that is
      // too small sets the metrics back to null.
      content_metrics_ = content_analysis_.ComputeContentMetrics(*processed ? **processed : frame);
    }
    skips_analysis_ = !skips_analysis_;
  }
  return kVideoProcessingOk;
}

}  // namespace OrvanRTC
