// What the picture analysis tells the rate decisions about a frame's content.
#ifndef COMMON_VIDEO_VIDEO_CONTENT_METRICS_H_
#define COMMON_VIDEO_VIDEO_CONTENT_METRICS_H_

namespace OrvanRTC {

struct VideoContentMetrics {
  float motion_magnitude = 0;
  float spatial_prediction_error = 0;
  float spatial_prediction_error_horizontal = 0;
  float spatial_prediction_error_vertical = 0;
};

}  // namespace OrvanRTC

#endif  // COMMON_VIDEO_VIDEO_CONTENT_METRICS_H_
