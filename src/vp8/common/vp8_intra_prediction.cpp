// Intra prediction of 4x4 blocks, and what stands around a frame for it.
#include <algorithm>
#include <cstring>

#include "vp8/common/vp8_prediction.h"

namespace OrvanRTC {
namespace {

// The samples around a block as one line: from the bottom of the left column (-4) over the corner
// (0) to the far end of the row above (8).
struct Edge {
  // Index 0 is the lowest left sample, 4 the corner and 5 to 12 the row above, so a neighbour
  // along the line is also a neighbour in the picture, even around the corner.
  uint8_t samples[13];

  int e(int k) const { return samples[k + 4]; }
  // Rounded mean of two neighbours, for k from -4 to 7: 10 and 13 give 24 >> 1 = 12.
  uint8_t a(int k) const { return static_cast<uint8_t>((e(k) + e(k + 1) + 1) >> 1); }
  uint8_t b(int k) const {  // its two ends go on with their last sample
    const int before = e(std::max(k - 1, -4));
    const int after = e(std::min(k + 1, 8));
    // Weights 1, 2, 1 with rounding: 10, 20, 31 give 83 >> 2 = 20. At k = 8 the last sample counts
    // three times.
    return static_cast<uint8_t>((before + 2 * e(k) + after + 2) >> 2);
  }
};

using Block = uint8_t[4][4];

// The directional modes: each value is an `a` or `b` of the edge line, repeated along the
// direction of the mode.
void PredictDiagonal(const Edge& edge, vp8_sub_block_mode mode, Block& out) {
  const auto a = [&](int k) { return edge.a(k); };
  const auto b = [&](int k) { return edge.b(k); };
  const auto fill = [&](const Block& rows) { std::memcpy(out, rows, sizeof(out)); };
  switch (mode) {
    case B_LD_PRED:
      for (int row = 0; row < 4; ++row) {
        // Runs from b(2) to b(8), so the far end of the row above is used up to its last sample.
        for (int column = 0; column < 4; ++column) out[row][column] = b(2 + row + column);
      }
      return;
    case B_RD_PRED:
      for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column) out[row][column] = b(column - row);
      }
      return;
    case B_VR_PRED:
      return fill({{a(0), a(1), a(2), a(3)},
                   {b(0), b(1), b(2), b(3)},
                   {b(-1), a(0), a(1), a(2)},
                   {b(-2), b(0), b(1), b(2)}});
    case B_VL_PRED:
      // Two rows down the values move one place to the left, but the last column breaks the
      // pattern: it takes b(6) and b(7) where a(5) and b(6) would follow.
      return fill({{a(1), a(2), a(3), a(4)},
                   {b(2), b(3), b(4), b(5)},
                   {a(2), a(3), a(4), b(6)},
                   {b(3), b(4), b(5), b(7)}});
    case B_HD_PRED:
      return fill({{a(-1), b(0), b(1), b(2)},
                   {a(-2), b(-1), a(-1), b(0)},
                   {a(-3), b(-2), a(-2), b(-1)},
                   {a(-4), b(-3), a(-3), b(-2)}});
    default: {  // B_HU_PRED
      // The direction runs down the left column and leaves it at the bottom, so the rest of the
      // block repeats its lowest sample.
      const uint8_t last = edge.samples[0];
      return fill({{a(-2), b(-2), a(-3), b(-3)},
                   {a(-3), b(-3), a(-4), b(-4)},
                   {a(-4), b(-4), last, last},
                   {last, last, last, last}});
    }
  }
}

}  // namespace

// Eight samples must be readable at `above`, four of them to the right of the block. The edge is
// copied before anything is written, so `above` and `left` may lie in the same frame as `dst`.
void vp8_intra4x4_predict(const uint8_t* above, const uint8_t* left, int left_stride,
                          vp8_sub_block_mode mode, uint8_t* dst, int dst_stride, uint8_t top_left) {
  Edge edge;
  for (int row = 0; row < 4; ++row) edge.samples[3 - row] = left[row * left_stride];
  edge.samples[4] = top_left;
  std::memcpy(edge.samples + 5, above, 8);

  Block out;
  switch (mode) {
    case B_DC_PRED: {
      // Starts with half the divisor to round the mean of 8 samples: four of 10 and four of 21
      // give 128 >> 3 = 16.
      int sum = 4;
      for (int i = 1; i <= 4; ++i) sum += edge.e(i) + edge.e(-i);
      std::memset(out, sum >> 3, sizeof(out));
      break;
    }
    case B_TM_PRED:
      for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column) {
          // Left plus above minus corner can leave the range of a sample: 200 + 100 - 30 = 270
          // becomes 255.
          out[row][column] = static_cast<uint8_t>(
              std::clamp(edge.e(-1 - row) + edge.e(1 + column) - top_left, 0, 255));
        }
      }
      break;
    case B_VE_PRED:
      for (int column = 0; column < 4; ++column) out[0][column] = edge.b(1 + column);
      for (int row = 1; row < 4; ++row) std::memcpy(out[row], out[0], 4);
      break;
    case B_HE_PRED:
      for (int row = 0; row < 4; ++row) std::memset(out[row], edge.b(-1 - row), 4);
      break;
    default:
      PredictDiagonal(edge, mode, out);
  }
  for (int row = 0; row < 4; ++row) std::memcpy(dst + row * dst_stride, out[row], 4);
}

void vp8_setup_intra_recon_top_line(yv12_buffer_config* buf) {
  // Begins at the corner and ends four samples past the width, because the last block in the row
  // also reads above and to its right. The buffer needs a border that holds them.
  std::memset(buf->y_buffer - buf->y_stride - 1, 127, buf->y_width + 5);
  std::memset(buf->u_buffer - buf->uv_stride - 1, 127, buf->uv_width + 5);
  std::memset(buf->v_buffer - buf->uv_stride - 1, 127, buf->uv_width + 5);
}

void vp8_setup_intra_recon(yv12_buffer_config* buf) {
  vp8_setup_intra_recon_top_line(buf);
  // Starts at row 0, so the corner above keeps its 127.
  for (int row = 0; row < buf->y_height; ++row) {
    buf->y_buffer[static_cast<ptrdiff_t>(row) * buf->y_stride - 1] = 129;
  }
  for (int row = 0; row < buf->uv_height; ++row) {
    buf->u_buffer[static_cast<ptrdiff_t>(row) * buf->uv_stride - 1] = 129;
    buf->v_buffer[static_cast<ptrdiff_t>(row) * buf->uv_stride - 1] = 129;
  }
}

}  // namespace OrvanRTC
