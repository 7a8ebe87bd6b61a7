// Resizes I420 frames.
#ifndef COMMON_VIDEO_SCALER_H_
#define COMMON_VIDEO_SCALER_H_

#include "common_video/i420_video_frame.h"
#include "common_video/pixel_formats.h"

namespace OrvanRTC {

enum ScaleMethod : int32_t {
  kScaleNone = 0,
  kScaleLinear = 1,
  kScaleBilinear = 2,
  kScaleBox = 3,
};

class Scaler {
 public:
  // 0, or -1 and the scaler is not configured. Both types must be the same planar 4:2:0 type.
  int Set(int source_width, int source_height, int destination_width, int destination_height,
          VideoType source_type, VideoType destination_type, ScaleMethod method);

  // Sizes the destination itself. 0, -1 for a source without pixels or smaller than configured, -2
  // when not configured.
  int Scale(const I420VideoFrame& source, I420VideoFrame* destination) const;

 private:
  ScaleMethod method_ = kScaleBilinear;
  int32_t source_width_ = 0;
  int32_t source_height_ = 0;
  int32_t destination_width_ = 0;
  int32_t destination_height_ = 0;
  bool configured_ = false;
};

}  // namespace OrvanRTC

#endif  // COMMON_VIDEO_SCALER_H_
