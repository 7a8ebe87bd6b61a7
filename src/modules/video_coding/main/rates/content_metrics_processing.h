// Averages of what the picture analysis says about the content.
#ifndef MODULES_VIDEO_CODING_MAIN_RATES_CONTENT_METRICS_PROCESSING_H_
#define MODULES_VIDEO_CODING_MAIN_RATES_CONTENT_METRICS_PROCESSING_H_

#include <cstdint>

#include "common_video/video_content_metrics.h"

namespace OrvanRTC {

// Not thread-safe.
class VCMContentMetricsProcessing {
 public:
  // Of about ten seconds. A rate of 0 changes nothing.
  void SetFrameRate(uint32_t frame_rate) {
    // The weight of one update is one over the frames in ten seconds: a rate of 30 gives 1000 /
    // 300000, or 1/300.
    if (frame_rate > 0) factor_ = 1000 / static_cast<float>(frame_rate * 10000);
  }

  // Expects one call per frame, as the weight is derived from the frame rate. Each value moves a
  // small part of the way to the new one: at 1/300, an average of 0 and a value of 3 give 0.01.
  void Update(const VideoContentMetrics& metrics) {
    const auto smooth = [this](float& average, float value) {
      average = (1 - factor_) * average + factor_ * value;
    };
    smooth(average_.motion_magnitude, metrics.motion_magnitude);
    smooth(average_.spatial_prediction_error, metrics.spatial_prediction_error);
    smooth(average_.spatial_prediction_error_horizontal,
           metrics.spatial_prediction_error_horizontal);
    smooth(average_.spatial_prediction_error_vertical, metrics.spatial_prediction_error_vertical);
  }

  // The weight stays, so the frame rate need not be set again.
  void Reset() { average_ = {}; }
  const VideoContentMetrics& LongTermAverage() const { return average_; }

 private:
  VideoContentMetrics average_;
  // Matches 15 frames a second until a rate is set.
  float factor_ = 1 / 150.0f;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RATES_CONTENT_METRICS_PROCESSING_H_
