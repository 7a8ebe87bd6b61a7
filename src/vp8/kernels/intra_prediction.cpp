// Plain forms of intra prediction for whole macroblocks.
#include <algorithm>
#include <cstring>

#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// The mean of the sides that are there.
template <int size>
int Mean(const vp8_macroblockd* xd, const uint8_t* above, const uint8_t* left, int left_stride) {
  // The flags are added as numbers, so each must be exactly 0 or 1 for the shift below to fit the
  // sum.
  const int sides = xd->up_available + xd->left_available;
  // With no neighbour to go by, the block gets the middle of the sample range.
  if (sides == 0) return 128;
  int sum = 0;
  for (int i = 0; i < size; ++i) {
    if (xd->up_available) sum += above[i];
    if (xd->left_available) sum += left[i * left_stride];
  }
  // This is log2 of the number of samples added: 4 or 5 for size 16 with one or two sides, 3 or 4
  // for size 8. With one side of 16 and a sum of 1608, the mean is (1608 + 8) >> 4 = 101.
  const int shift = (size == 16 ? 3 : 2) + sides;
  return (sum + (1 << (shift - 1))) >> shift;
}

template <int size>
void Predict(const vp8_macroblockd* xd, vp8_prediction_mode mode, const uint8_t* above,
             const uint8_t* left, int left_stride, uint8_t* dst, int dst_stride) {
  // Read first: `left` may stand in the rows that are written.
  const int mean = mode == DC_PRED ? Mean<size>(xd, above, left, left_stride) : 0;
  // Read in every mode, so the sample before `above` must be readable even where only TM_PRED uses
  // it.
  const int corner = above[-1];
  for (int row = 0; row < size; ++row, dst += dst_stride) {
    const int side = left[row * left_stride];
    switch (mode) {
      case DC_PRED:
        std::memset(dst, mean, size);
        break;
      case V_PRED:
        std::memcpy(dst, above, size);
        break;
      case H_PRED:
        std::memset(dst, side, size);
        break;
      case TM_PRED:
        for (int column = 0; column < size; ++column) {
          // With side 200, above 120 and corner 50 the sum is 270, which is stored as 255.
          dst[column] = static_cast<uint8_t>(std::clamp(side + above[column] - corner, 0, 255));
        }
        break;
      default:
        // Other modes leave dst untouched.
        return;
    }
  }
}

void PredictLuma(const vp8_macroblockd* xd, const uint8_t* above, const uint8_t* left,
                 int left_stride, uint8_t* dst, int dst_stride) {
  Predict<16>(xd, xd->mode_info_context->mode, above, left, left_stride, dst, dst_stride);
}

void PredictChroma(const vp8_macroblockd* xd, const uint8_t* u_above, const uint8_t* v_above,
                   const uint8_t* u_left, const uint8_t* v_left, int left_stride, uint8_t* u_dst,
                   uint8_t* v_dst, int dst_stride) {
  const vp8_prediction_mode mode = xd->mode_info_context->uv_mode;
  // Both planes share one mode, but each takes its mean and corner from its own neighbours.
  Predict<8>(xd, mode, u_above, u_left, left_stride, u_dst, dst_stride);
  Predict<8>(xd, mode, v_above, v_left, left_stride, v_dst, dst_stride);
}

}  // namespace

void vp8_init_intra_prediction(vp8_kernel_table* table) {
  table->build_intra_predictors_mby_s = PredictLuma;
  table->build_intra_predictors_mbuv_s = PredictChroma;
}

}  // namespace OrvanRTC
