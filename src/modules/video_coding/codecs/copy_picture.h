// Takes a picture out of a decoder.
#ifndef MODULES_VIDEO_CODING_CODECS_COPY_PICTURE_H_
#define MODULES_VIDEO_CODING_CODECS_COPY_PICTURE_H_

#include <cstdint>

namespace OrvanRTC {

class I420VideoFrame;

// The visible part of three I420 planes. False when there is none or memory is short.
bool CopyPicture(const uint8_t* const planes[3], const int32_t strides[3], int width, int height,
                 I420VideoFrame* to);

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_COPY_PICTURE_H_
