// Where a picture stands in its window.
#ifndef MODULES_VIDEO_RENDER_WIN_PICTURE_PLACEMENT_H_
#define MODULES_VIDEO_RENDER_WIN_PICTURE_PLACEMENT_H_

#include <cstdint>

#include "platform/direct3d9.h"

namespace OrvanRTC {

// Fractions of the window.
struct PictureEdges {
  float left = 0;
  float top = 0;
  float right = 1;
  float bottom = 1;
};

struct PictureVertex {
  float x, y, z;
  uint32_t colour;  // opaque white
  float u, v;
};
static_assert(sizeof(PictureVertex) == 24);

struct PictureQuad {
  PictureVertex vertices[4];  // a strip: left bottom, left top, right bottom, right top
};

PictureQuad QuadOf(const PictureEdges& edges);

struct RenderSize {
  int32_t width = 0;
  int32_t height = 0;
  friend bool operator==(const RenderSize&, const RenderSize&) = default;
};

// The size in which the frame covers the window (mode 1) or fits into it (mode 2); mode 3 chooses.
RenderSize FitRenderSize(const RenderSize& frame, const RenderSize& window, int32_t rotation,
                         int32_t mode);

// In the middle of the window. Of the given edges only the order counts: it mirrors.
PictureEdges CentrePicture(const RenderSize& frame, const RenderSize& window,
                           const PictureEdges& edges, int32_t rotation, int32_t mode);

D3DMATRIX RotationMatrix(int32_t degrees);

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_RENDER_WIN_PICTURE_PLACEMENT_H_
