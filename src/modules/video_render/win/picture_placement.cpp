/*
 * Computes where a picture goes and how it is turned, with no state of its own. FitRenderSize
 * finds the size on the screen, CentrePicture makes it into edges in fractions of the window, and
 * QuadOf makes those into vertices; RotationMatrix gives the turn applied to them afterwards.
 */
#include "modules/video_render/win/picture_placement.h"

#include <utility>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

bool LiesOnItsSide(int32_t rotation) {
  const int32_t turn = rotation % 360;
  return turn == 90 || turn == 270;
}

float Ratio(int32_t a, int32_t b) { return static_cast<float>(a) / static_cast<float>(b); }

}  // namespace

PictureQuad QuadOf(const PictureEdges& edges) {
  const auto vertex = [](float x, float y, float u, float v) {
    // Fractions run from 0 to 1 with y downwards, the target from -1 to 1 with y upwards: the top
    // left (0, 0) becomes (-1, 1). White leaves the texture's colours as they are.
    return PictureVertex{2 * x - 1, 1 - 2 * y, 0, 0xFFFFFFFF, u, v};
  };
  return {{vertex(edges.left, edges.bottom, 0, 1), vertex(edges.left, edges.top, 0, 0),
           vertex(edges.right, edges.bottom, 1, 1), vertex(edges.right, edges.top, 1, 0)}};
}

RenderSize FitRenderSize(const RenderSize& frame, const RenderSize& window, int32_t rotation,
                         int32_t mode) {
  if (frame.width <= 0 || frame.height <= 0 || window.width <= 0 || window.height <= 0) {
    return window;
  }
  const float picture =
      LiesOnItsSide(rotation) ? Ratio(frame.height, frame.width) : Ratio(frame.width, frame.height);
  const float space = Ratio(window.width, window.height);
  if (mode == 3) {
    const float ratio = picture / space;
    // Shapes within about a tenth of each other are fitted with thin bars; others cover the
    // window.
    mode = ratio > 0.9f && ratio < 1.1f ? 2 : 1;
  }
  RenderSize fitted = window;
  const bool fits_inside = mode == 2;
  // A 1200x600 frame in a 900x600 window compares 2 with 1.5: mode 2 gives 900x450, mode 1 gives
  // 1200x600, whose sides are cut off.
  if ((picture > space) == fits_inside) {
    fitted.height = FloatToInt32(static_cast<float>(window.height) * space / picture);
  } else {
    fitted.width = FloatToInt32(static_cast<float>(window.width) * picture / space);
  }
  return fitted;
}

PictureEdges CentrePicture(const RenderSize& frame, const RenderSize& window,
                           const PictureEdges& edges, int32_t rotation, int32_t mode) {
  if (window.width <= 0 || window.height <= 0) return edges;
  const RenderSize fitted = FitRenderSize(frame, window, rotation, mode);
  float width = Ratio(fitted.width, window.width);
  float height = Ratio(fitted.height, window.height);
  // The size is meant for the turned picture, but the quad is turned later, so its sides are
  // exchanged beforehand.
  if (LiesOnItsSide(rotation)) std::swap(width, height);
  PictureEdges centred = {(1 - width) / 2, (1 - height) / 2, (1 + width) / 2, (1 + height) / 2};
  if (edges.right <= edges.left) std::swap(centred.left, centred.right);
  if (edges.bottom <= edges.top) std::swap(centred.top, centred.bottom);
  return centred;
}

D3DMATRIX RotationMatrix(int32_t degrees) {
  D3DMATRIX matrix = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
  const auto turn = [&](float xx, float xy, float yx, float yy) {
    matrix.m[0][0] = xx;
    matrix.m[0][1] = xy;
    matrix.m[1][0] = yx;
    matrix.m[1][1] = yy;
  };
  if (degrees == 0) return matrix;
  if (degrees == 180) {
    turn(-1, 0, 0, -1);
  } else if (degrees == 270) {
    turn(0, 1, -1, 0);
  } else {
    // Direct3D multiplies row vectors, so (x, y) becomes (y, -x): the top moves to the right, a
    // clockwise quarter turn.
    turn(0, -1, 1, 0);
  }
  return matrix;
}

}  // namespace OrvanRTC
