// Measures how much detail and how much motion a stream of pictures has.
#ifndef MODULES_VIDEO_PROCESSING_CONTENT_ANALYSIS_H_
#define MODULES_VIDEO_PROCESSING_CONTENT_ANALYSIS_H_

#include <cstdint>
#include <vector>

#include "common_video/i420_video_frame.h"
#include "common_video/video_content_metrics.h"
#include "modules/video_processing/content_metrics_kernels.h"

namespace OrvanRTC {

class ContentAnalysis {
 public:
  ContentAnalysis() { InitContentMetrics(&kernels_, CpuInfo::Features()); }

  // Null for pictures without pixels or with a side below 33. Valid until the next call.
  const VideoContentMetrics* ComputeContentMetrics(const I420VideoFrame& frame);
  void Release();

 private:
  void MeasureDetail(const I420VideoFrame& frame);
  void MeasureMotion(const I420VideoFrame& frame);
  void KeepLuma(const I420VideoFrame& frame);

  ContentMetricsTable kernels_;
  std::vector<uint8_t> previous_;  // luma, width_ x height_
  int width_ = 0;
  int height_ = 0;
  int row_step_ = 1;
  bool first_frame_ = true;
  VideoContentMetrics metrics_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_PROCESSING_CONTENT_ANALYSIS_H_
