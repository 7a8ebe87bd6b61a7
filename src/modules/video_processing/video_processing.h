// The processing module: thins pictures out, scales them and measures them before they are encoded.
#ifndef MODULES_VIDEO_PROCESSING_VIDEO_PROCESSING_H_
#define MODULES_VIDEO_PROCESSING_VIDEO_PROCESSING_H_

#include <cstdint>

#include "common_video/i420_video_frame.h"
#include "common_video/video_content_metrics.h"
#include "system_wrappers/module.h"

namespace OrvanRTC {

enum VideoProcessingResult : int32_t {
  kVideoProcessingOk = 0,
  kVideoProcessingFrameDropped = 1,  // by PreprocessFrame, for the wanted rate
  kVideoProcessingGeneralError = -1,
  kVideoProcessingParameterError = -3,
};

enum BrightnessWarning : int32_t { kNoWarning = 0, kDarkWarning = 1, kBrightWarning = 2 };

// Luma statistics of the sampled pixels of a frame; valid when num_pixels is not 0.
struct FrameStats {
  uint32_t hist[256] = {};
  uint32_t mean = 0;
  uint32_t sum = 0;
  uint32_t num_pixels = 0;
  uint8_t subsampling_width = 0;  // every 2^n-th pixel
  uint8_t subsampling_height = 0;
};

// Driven by no process thread: both operations of Module answer -1. Results are those above unless
// stated.
class VideoProcessingModule : public Module {
 public:
  static VideoProcessingModule* Create(int32_t id);
  static void Destroy(VideoProcessingModule* module);  // null is allowed
  static int32_t GetFrameStats(FrameStats* stats, const I420VideoFrame& frame);
  static void ClearFrameStats(FrameStats* stats) { *stats = {}; }
  static bool ValidFrameStats(const FrameStats& stats) { return stats.num_pixels != 0; }

  virtual void Reset() = 0;
  virtual int32_t Deflickering(I420VideoFrame* frame, FrameStats* stats) = 0;
  virtual int32_t Denoising(I420VideoFrame* frame) = 0;  // pixels replaced, or -1
  virtual int32_t DetectBrightness(const I420VideoFrame& frame, const FrameStats& stats) = 0;
  virtual void EnableTemporalDecimation(bool enable) = 0;
  virtual int32_t SetTargetResolution(uint32_t width, uint32_t height, uint32_t frame_rate) = 0;
  virtual int32_t SetTargetFrameRate(uint32_t frame_rate) = 0;  // leaves the size as it is
  virtual int32_t SetMaxFrameRate(uint32_t frame_rate) = 0;
  virtual uint32_t DecimatedFrameRate() = 0;
  virtual uint32_t DecimatedWidth() const = 0;
  virtual uint32_t DecimatedHeight() const = 0;
  virtual void SetResampleMode(int32_t mode) = 0;  // 0: no scaling
  // *processed is set to a frame of the module's when a new one was made, else to null; it is valid
  // until the next call.
  virtual int32_t PreprocessFrame(const I420VideoFrame& frame, I420VideoFrame** processed) = 0;
  virtual const VideoContentMetrics* ContentMetrics() const = 0;  // null before the first analysis
  virtual void EnableContentAnalysis(bool enable) = 0;
};

struct VideoProcessing {
  static int32_t ColorEnhancement(I420VideoFrame* frame);
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_PROCESSING_VIDEO_PROCESSING_H_
