// Intra prediction of 16x16 and 4x4 luma blocks and of chroma.
#include "h264_encoder/kernels/predict.h"

#include <algorithm>
#include <cstring>

#include "h264_encoder/kernels/predict_plain.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// The samples around a block: above(-1) is the corner.
uint8_t Above(const uint8_t* fdec, int x) { return fdec[x - FDEC_STRIDE]; }
// Column -1 lies outside the block, so predicting into the block does not change it.
uint8_t Left(const uint8_t* fdec, int y) { return fdec[y * FDEC_STRIDE - 1]; }

// A nonzero first selects a later part of the row, as for the right half of chroma.
int SumAbove(const uint8_t* fdec, int first, int count) {
  int sum = 0;
  for (int x = first; x < first + count; ++x) sum += Above(fdec, x);
  return sum;
}

int SumLeft(const uint8_t* fdec, int first, int count) {
  int sum = 0;
  for (int y = first; y < first + count; ++y) sum += Left(fdec, y);
  return sum;
}

template <int width, int height>
void Fill(uint8_t* fdec, int value) {
  for (int y = 0; y < height; ++y) std::memset(fdec + y * FDEC_STRIDE, value, width);
}

// Row -1 is not written by the loop, so every row gets the same source.
template <int width, int height>
void Vertical(uint8_t* fdec) {
  for (int y = 0; y < height; ++y) {
    std::memcpy(fdec + y * FDEC_STRIDE, fdec - FDEC_STRIDE, width);
  }
}

template <int width, int height>
void Horizontal(uint8_t* fdec) {
  for (int y = 0; y < height; ++y) std::memset(fdec + y * FDEC_STRIDE, Left(fdec, y), width);
}

template <int width, int height>
void Constant(uint8_t* fdec) {
  Fill<width, height>(fdec, 128);
}

// The added size is half of the 2 * size samples and rounds to nearest: for 4x4, a sum of 804
// gives 808 / 8 = 101.
template <int size>
void Dc(uint8_t* fdec) {
  Fill<size, size>(fdec, (SumAbove(fdec, 0, size) + SumLeft(fdec, 0, size) + size) / (2 * size));
}

template <int size>
void DcLeft(uint8_t* fdec) {
  Fill<size, size>(fdec, (SumLeft(fdec, 0, size) + size / 2) / size);
}

template <int size>
void DcAbove(uint8_t* fdec) {
  Fill<size, size>(fdec, (SumAbove(fdec, 0, size) + size / 2) / size);
}

template <int width, int height>
void Plane(uint8_t* fdec) {
  // The corner value and both slopes are in units of 1/32 of a sample, which the shift by 5 below
  // removes.
  const PredictedPlane plane = FindPlane<width, height>(fdec);
  for (int y = 0; y < height; ++y) {
    const int row = plane.corner + y * plane.dy;
    for (int x = 0; x < width; ++x) {
      const int value = (row + x * plane.dx) >> 5;
      // The plane can leave the sample range at its ends: 8200 >> 5 is 256 and becomes 255, -40 >>
      // 5 is -2 and becomes 0.
      fdec[y * FDEC_STRIDE + x] = static_cast<uint8_t>(std::clamp(value, 0, 255));
    }
  }
}

// Chroma DC is computed for each 4x4 block from the sides that it is closest to.
template <int height>
void ChromaDc(uint8_t* fdec) {
  // The row above has to be summed before the loop. Once fdec moves down, the row above it belongs
  // to the prediction just written.
  const int above0 = SumAbove(fdec, 0, 4);
  const int above1 = SumAbove(fdec, 4, 4);
  for (int y = 0; y < height; y += 4, fdec += 4 * FDEC_STRIDE) {
    const int left = SumLeft(fdec, 0, 4);
    // The top left block averages 8 samples from both sides. Blocks further down on the left use
    // just the 4 beside them.
    const int dc0 = y == 0 ? (above0 + left + 4) >> 3 : (left + 2) >> 2;
    // The top right block uses only the row above, the lower ones add their left samples. With
    // above1 = 400 and left = 200, the first gets 402 >> 2 = 100 and the others 604 >> 3 = 75.
    const int dc1 = y == 0 ? (above1 + 2) >> 2 : (above1 + left + 4) >> 3;
    Fill<4, 4>(fdec, dc0);
    Fill<4, 4>(fdec + 4, dc1);
  }
}

// Each band of four rows gets its own mean across all 8 columns.
template <int height>
void ChromaDcLeft(uint8_t* fdec) {
  for (int y = 0; y < height; y += 4, fdec += 4 * FDEC_STRIDE) {
    Fill<8, 4>(fdec, (SumLeft(fdec, 0, 4) + 2) >> 2);
  }
}

// Without a left column the two means hold for the full height, since nothing tells lower blocks
// apart.
template <int height>
void ChromaDcAbove(uint8_t* fdec) {
  const int dc0 = (SumAbove(fdec, 0, 4) + 2) >> 2;
  const int dc1 = (SumAbove(fdec, 4, 4) + 2) >> 2;
  Fill<4, height>(fdec, dc0);
  Fill<4, height>(fdec + 4, dc1);
}

template <int height>
void InitChroma(h264_predict_t table[7]) {
  table[I_PRED_CHROMA_DC] = ChromaDc<height>;
  table[I_PRED_CHROMA_H] = Horizontal<8, height>;
  table[I_PRED_CHROMA_V] = Vertical<8, height>;
  table[I_PRED_CHROMA_P] = Plane<8, height>;
  table[I_PRED_CHROMA_DC_LEFT] = ChromaDcLeft<height>;
  table[I_PRED_CHROMA_DC_TOP] = ChromaDcAbove<height>;
  table[I_PRED_CHROMA_DC_128] = Constant<8, height>;
}

}  // namespace

// These named functions make templates of the unnamed namespace callable from other files.
// h264_predict_4x4_init, for one, takes the three 4x4 functions from here.
void h264_predict_16x16_v(uint8_t* fdec) { Vertical<16, 16>(fdec); }
void h264_predict_16x16_h(uint8_t* fdec) { Horizontal<16, 16>(fdec); }
void h264_predict_16x16_dc(uint8_t* fdec) { Dc<16>(fdec); }
void h264_predict_4x4_v(uint8_t* fdec) { Vertical<4, 4>(fdec); }
void h264_predict_4x4_h(uint8_t* fdec) { Horizontal<4, 4>(fdec); }
void h264_predict_4x4_dc(uint8_t* fdec) { Dc<4>(fdec); }
void h264_predict_8x8c_dc(uint8_t* fdec) { ChromaDc<8>(fdec); }
void h264_predict_8x8c_h(uint8_t* fdec) { Horizontal<8, 8>(fdec); }
void h264_predict_8x8c_v(uint8_t* fdec) { Vertical<8, 8>(fdec); }
void h264_predict_8x16c_dc(uint8_t* fdec) { ChromaDc<16>(fdec); }
void h264_predict_8x16c_h(uint8_t* fdec) { Horizontal<8, 16>(fdec); }
void h264_predict_8x16c_v(uint8_t* fdec) { Vertical<8, 16>(fdec); }

void h264_predict_16x16_init(h264_predict_t table[7], CpuFeatures features) {
  table[I_PRED_16x16_V] = h264_predict_16x16_v;
  table[I_PRED_16x16_H] = h264_predict_16x16_h;
  table[I_PRED_16x16_DC] = h264_predict_16x16_dc;
  table[I_PRED_16x16_P] = Plane<16, 16>;
  table[I_PRED_16x16_DC_LEFT] = DcLeft<16>;
  table[I_PRED_16x16_DC_TOP] = DcAbove<16>;
  table[I_PRED_16x16_DC_128] = Constant<16, 16>;
  // Replaces the plain plane prediction, so it must follow the assignment above.
  if (features & kCpuSse2) table[I_PRED_16x16_P] = h264_predict_16x16_p_sse2;
}

void h264_predict_8x8c_init(h264_predict_t table[7], CpuFeatures features) {
  InitChroma<8>(table);
  if (features & kCpuSse2) table[I_PRED_CHROMA_P] = h264_predict_8x8c_p_sse2;
}

// The features stay unnamed because plain functions fill the whole table whatever the CPU offers.
void h264_predict_8x16c_init(h264_predict_t table[7], CpuFeatures) { InitChroma<16>(table); }

}  // namespace OrvanRTC
