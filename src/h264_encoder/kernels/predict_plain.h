// Plain intra predictors that the costs of intra modes use as well.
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

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_PREDICT_PLAIN_H_
