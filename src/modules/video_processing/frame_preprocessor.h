// Brings camera pictures to the rate and size that the encoder wants.
#ifndef MODULES_VIDEO_PROCESSING_FRAME_PREPROCESSOR_H_
#define MODULES_VIDEO_PROCESSING_FRAME_PREPROCESSOR_H_

#include <cstdint>

#include "common_video/i420_video_frame.h"
#include "common_video/scaler.h"
#include "common_video/video_decimator.h"
#include "modules/video_processing/content_analysis.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Holds the target size and scales a picture when its size differs from it, while
// FramePreprocessor combines this with rate control and content analysis. Until a target is set,
// both of its sides are 0 and pictures pass unscaled. Settings may come in any order before
// frames, but a size given while the mode is 0 is not stored.
class SpatialResampler {
 public:
  // Also brings back the mode 1 and forgets the target.
  void Reset() { *this = SpatialResampler(); }
  void SetResampleMode(int32_t mode) { mode_ = mode; }          // 0: never scales
  int32_t SetTargetFrameSize(uint32_t width, uint32_t height);  // 0, or -3
  int32_t TargetWidth() const { return target_width_; }
  int32_t TargetHeight() const { return target_height_; }
  bool ApplyResample(int32_t width, int32_t height) const;
  int32_t ResampleFrame(const I420VideoFrame& source, I420VideoFrame* scaled);  // 0, or an error

 private:
  int32_t mode_ = 1;
  int32_t target_width_ = 0;
  int32_t target_height_ = 0;
  Scaler scaler_;
};

// Operations and results are those of VideoProcessingModule, under whose lock it works.
class FramePreprocessor {
 public:
  void Reset();
  void EnableTemporalDecimation(bool enable) { decimator_.EnableTemporalDecimation(enable); }
  int32_t SetTargetFrameRate(uint32_t rate) { return decimator_.SetTargetFrameRate(rate); }
  int32_t SetMaxFrameRate(uint32_t frame_rate) { return decimator_.SetMaxFrameRate(frame_rate); }
  int32_t SetTargetResolution(uint32_t width, uint32_t height, uint32_t frame_rate);
  uint32_t DecimatedFrameRate() { return decimator_.DecimatedFrameRate(); }
  // The target, not the size of the last frame; 0 until one is set.
  int32_t DecimatedWidth() const { return resampler_.TargetWidth(); }
  int32_t DecimatedHeight() const { return resampler_.TargetHeight(); }
  void SetResampleMode(int32_t mode) { resampler_.SetResampleMode(mode); }
  int32_t PreprocessFrame(const Tracer& tracer, const I420VideoFrame& frame,
                          I420VideoFrame** processed);
  const VideoContentMetrics* ContentMetrics() const { return content_metrics_; }
  // Switching off keeps the last metrics readable; they just stop changing.
  void EnableContentAnalysis(bool enable) { analyses_content_ = enable; }

 private:
  VideoDecimator decimator_;
  SpatialResampler resampler_;
  // Reused for each scaled picture, so a pointer handed out earlier sees the new contents.
  I420VideoFrame resampled_;
  ContentAnalysis content_analysis_;
  // Points into content_analysis_, so a copy of this object would still refer to the metrics of
  // the first.
  const VideoContentMetrics* content_metrics_ = nullptr;
  bool analyses_content_ = false;
  bool skips_analysis_ = false;  // every second frame
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_PROCESSING_FRAME_PREPROCESSOR_H_
