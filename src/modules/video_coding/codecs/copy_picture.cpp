/*
 * Copies three I420 planes into a frame that it allocates with rows as long as the picture is
 * wide, dropping the source's padding.
 */
#include "modules/video_coding/codecs/copy_picture.h"

#include <libyuv.h>

#include "common_video/i420_video_frame.h"

namespace OrvanRTC {

bool CopyPicture(const uint8_t* const planes[3], const int32_t strides[3], int width, int height,
                 I420VideoFrame* to) {
  // Rounded up, so a width of 5 keeps 3 chroma samples.
  const int chroma_width = (width + 1) / 2;
  if (to->AllocateEmpty(width, height, width, chroma_width, chroma_width) != 0) return false;
  return libyuv::I420Copy(planes[0], strides[0], planes[1], strides[1], planes[2], strides[2],
                          to->Buffer(kYPlane), width, to->Buffer(kUPlane), chroma_width,
                          to->Buffer(kVPlane), chroma_width, width, height) == 0;
}

}  // namespace OrvanRTC
