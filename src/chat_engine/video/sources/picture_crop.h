// Cuts a picture to the shape that is wanted of it.
#ifndef CHAT_ENGINE_VIDEO_SOURCES_PICTURE_CROP_H_
#define CHAT_ENGINE_VIDEO_SOURCES_PICTURE_CROP_H_

#include <cstdint>

#include "common_video/i420_video_frame.h"

namespace OrvanRTC {

struct PictureSize {
  int32_t width = -1;  // -1: not known
  int32_t height = -1;
  bool IsKnown() const { return width > 0 && height > 0; }
  friend bool operator==(const PictureSize&, const PictureSize&) = default;
};

// The largest part of the captured size with the target's shape, to multiples of 4.
PictureSize CropSize(const PictureSize& captured, const PictureSize& target);

// The middle of the source, with its times. False when the destination has no memory.
bool CropCenter(const I420VideoFrame& source, const PictureSize& size, I420VideoFrame* destination);

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_SOURCES_PICTURE_CROP_H_
