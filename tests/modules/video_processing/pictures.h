// Pictures whose rows are longer than the picture, as decoders hand them out.
#ifndef TESTS_MODULES_VIDEO_PROCESSING_PICTURES_H_
#define TESTS_MODULES_VIDEO_PROCESSING_PICTURES_H_

#include <cstdint>
#include <vector>

#include "common_video/i420_video_frame.h"

namespace OrvanRTC {

constexpr uint8_t kPadding = 0xEE;

// luma(x, y) for each visible sample; padding and colour are constant.
template <typename Luma>
void Draw(I420VideoFrame* frame, int width, int height, const Luma& luma) {
  const int stride = width + 48;
  const int chroma_stride = (width + 1) / 2 + 24;
  ASSERT_EQ(frame->AllocateEmpty(width, height, stride, chroma_stride, chroma_stride), 0);
  std::fill_n(frame->Buffer(kYPlane), stride * height, kPadding);
  std::fill_n(frame->Buffer(kUPlane), chroma_stride * ((height + 1) / 2), 100);
  std::fill_n(frame->Buffer(kVPlane), chroma_stride * ((height + 1) / 2), 150);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      frame->Buffer(kYPlane)[y * stride + x] = static_cast<uint8_t>(luma(x, y));
    }
  }
}

inline std::vector<uint8_t> Luma(const I420VideoFrame& frame) {
  const uint8_t* const begin = frame.Buffer(kYPlane);
  return {begin, begin + frame.Stride(kYPlane) * frame.Height()};
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_PROCESSING_PICTURES_H_
