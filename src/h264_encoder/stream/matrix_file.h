// Quantisation matrices from a text file:
//
//   INTRA4X4_LUMA = 6,12,19,...   # 16 weights, row by row; 0: those of the standard
//
// and the same for INTER4X4_LUMA, INTRA4X4_CHROMA, INTER4X4_CHROMA, INTRA8X8_LUMA, INTER8X8_LUMA
// (64 weights) and, where chroma is as large as luma, INTRA8X8_CHROMA and INTER8X8_CHROMA. What
// isn't named stays flat.
#ifndef H264_ENCODER_STREAM_MATRIX_FILE_H_
#define H264_ENCODER_STREAM_MATRIX_FILE_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Into the matrices of h->param. 0, or -1 when the file can't be read or a list isn't whole.
int h264_cqm_parse_file(h264_t* h, const char* path);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_STREAM_MATRIX_FILE_H_
