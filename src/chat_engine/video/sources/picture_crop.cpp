#include "chat_engine/video/sources/picture_crop.h"

#include <algorithm>
#include <cstddef>

#include "common/numbers.h"

namespace OrvanRTC {

PictureSize CropSize(const PictureSize& captured, const PictureSize& target) {
  if (!captured.IsKnown() || !target.IsKnown()) return {};
  PictureSize crop = captured;
  const auto shape = [](const PictureSize& size) {
    return static_cast<float>(size.width) / static_cast<float>(size.height);
  };
  const auto in_fours = [](float length) { return 4 * FloatToInt32(length * 0.25f + 0.5f); };
  if (shape(target) > shape(captured)) {
    crop.height = in_fours(static_cast<float>(captured.width) / shape(target));
  } else if (shape(target) < shape(captured)) {
    crop.width = in_fours(static_cast<float>(captured.height) * shape(target));
  }
  return crop;
}

bool CropCenter(const I420VideoFrame& source, const PictureSize& size,
                I420VideoFrame* destination) {
  const int32_t chroma_width = (size.width + 1) / 2;
  if (destination->AllocateEmpty(size.width, size.height, size.width, chroma_width, chroma_width) !=
      0) {
    return false;
  }
  const auto copy = [&](PlaneType plane, int32_t from_width, int32_t from_height, int32_t width,
                        int32_t height) {
    const ptrdiff_t stride = source.Stride(plane);
    const uint8_t* from =
        source.Buffer(plane) + (from_height - height) / 2 * stride + (from_width - width) / 2;
    uint8_t* to = destination->Buffer(plane);
    for (int32_t y = 0; y < height; ++y, from += stride, to += destination->Stride(plane)) {
      std::copy_n(from, width, to);
    }
  };
  copy(kYPlane, source.Width(), source.Height(), size.width, size.height);
  for (const PlaneType plane : {kUPlane, kVPlane}) {
    copy(plane, (source.Width() + 1) / 2, (source.Height() + 1) / 2, chroma_width,
         (size.height + 1) / 2);
  }
  destination->SetTimestamp(source.Timestamp());
  destination->SetRenderTimeMs(source.RenderTimeMs());
  destination->SetRenderQueueTimeMs(source.RenderQueueTimeMs());
  return true;
}

}  // namespace OrvanRTC
