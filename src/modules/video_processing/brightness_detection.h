// Notices pictures that are too dark or too bright for three frames in a row.
#ifndef MODULES_VIDEO_PROCESSING_BRIGHTNESS_DETECTION_H_
#define MODULES_VIDEO_PROCESSING_BRIGHTNESS_DETECTION_H_

#include <cstdint>

#include "modules/video_processing/video_processing.h"

namespace OrvanRTC {

class BrightnessDetection {
 public:
  void Reset() { *this = BrightnessDetection(); }
  // The frame has pixels, the statistics are valid and the frame's own.
  BrightnessWarning ProcessFrame(const I420VideoFrame& frame, const FrameStats& stats);

 private:
  uint32_t bright_frames_ = 0;  // in a row
  uint32_t dark_frames_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_PROCESSING_BRIGHTNESS_DETECTION_H_
