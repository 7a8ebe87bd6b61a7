// Draws textured triangles in software.
#ifndef PLATFORM_SURFACE_RASTERISER_H_
#define PLATFORM_SURFACE_RASTERISER_H_

#include <cstddef>
#include <cstdint>
#include <vector>

namespace OrvanRTC {

// 32-bit pixels, blue in the lowest byte. Rows are longer than the picture: whoever ignores the
// pitch sees a skewed one.
struct PixelBuffer {
  PixelBuffer(int w, int h) : width(w), height(h), pitch((w * 4 + 63) / 64 * 64 + 64) {
    bytes.resize(static_cast<size_t>(pitch) * static_cast<size_t>(height));
  }
  uint32_t* Row(int y) { return reinterpret_cast<uint32_t*>(bytes.data() + ptrdiff_t{y} * pitch); }
  const uint32_t* Row(int y) const {
    return reinterpret_cast<const uint32_t*>(bytes.data() + ptrdiff_t{y} * pitch);
  }

  int width;
  int height;
  int pitch;  // bytes
  std::vector<uint8_t> bytes;
};

// x and y in pixels of the target, u and v in fractions of the texture.
struct DrawnVertex {
  double x;
  double y;
  double u;
  double v;
};

// Two triangles that share an edge: 0 1 2 and 1 2 3. Without a texture the colour alone is drawn.
void DrawStrip(PixelBuffer* target, const PixelBuffer* texture, const DrawnVertex (&vertices)[4],
               uint32_t colour);

}  // namespace OrvanRTC

#endif  // PLATFORM_SURFACE_RASTERISER_H_
