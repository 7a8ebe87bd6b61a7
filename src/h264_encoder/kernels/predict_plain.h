// What several files use of the plain intra predictors. Not for files with a processor flag of
// their own.
#ifndef H264_ENCODER_KERNELS_PREDICT_PLAIN_H_
#define H264_ENCODER_KERNELS_PREDICT_PLAIN_H_

#include "h264_encoder/kernels/predict.h"

namespace OrvanRTC {

void h264_predict_16x16_v(uint8_t* fdec);
void h264_predict_16x16_h(uint8_t* fdec);
void h264_predict_16x16_dc(uint8_t* fdec);
void h264_predict_4x4_v(uint8_t* fdec);
void h264_predict_4x4_h(uint8_t* fdec);
void h264_predict_4x4_dc(uint8_t* fdec);
void h264_predict_8x8c_dc(uint8_t* fdec);
void h264_predict_8x8c_h(uint8_t* fdec);
void h264_predict_8x8c_v(uint8_t* fdec);
void h264_predict_8x16c_dc(uint8_t* fdec);
void h264_predict_8x16c_h(uint8_t* fdec);
void h264_predict_8x16c_v(uint8_t* fdec);
void h264_predict_8x8_v(uint8_t* fdec, const uint8_t edge[36]);
void h264_predict_8x8_h(uint8_t* fdec, const uint8_t edge[36]);
void h264_predict_8x8_dc(uint8_t* fdec, const uint8_t edge[36]);

// A plane through the neighbours, in 1/32 with the rounding.
struct PredictedPlane {
  int corner;  // the first sample
  int dx;
  int dy;
};

// From the gradient along a side of 16 or 8 samples, weighted by the distance from its middle; the
// last step reaches the corner.
template <int size>
int PlaneSlope(const uint8_t* middle, int step) {
  int gradient = 0;
  for (int i = 1; i <= size / 2; ++i) gradient += i * (middle[i * step] - middle[-i * step]);
  return size == 16 ? (5 * gradient + 32) >> 6 : (17 * gradient + 16) >> 5;
}

template <int width, int height>
PredictedPlane FindPlane(const uint8_t* fdec) {
  constexpr int middle_x = width / 2 - 1;
  constexpr int middle_y = height / 2 - 1;
  const int dx = PlaneSlope<width>(fdec - FDEC_STRIDE + middle_x, 1);
  const int dy = PlaneSlope<height>(fdec - 1 + middle_y * FDEC_STRIDE, FDEC_STRIDE);
  const int ends = fdec[(height - 1) * FDEC_STRIDE - 1] + fdec[width - 1 - FDEC_STRIDE];
  return {16 * (ends + 1) - middle_x * dx - middle_y * dy, dx, dy};
}

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_PREDICT_PLAIN_H_
