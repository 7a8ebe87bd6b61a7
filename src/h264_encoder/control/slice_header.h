// The slice header: filled once a picture, written once a slice.
#ifndef H264_ENCODER_CONTROL_SLICE_HEADER_H_
#define H264_ENCODER_CONTROL_SLICE_HEADER_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// After the reference lists are built; also prepares the macroblock layer for the slice.
void h264_slice_init(h264_t* h, int i_nal_type, int i_global_qp);

// After h264_slice_init: takes over the picture's weights and weights the reference planes.
void h264_weighted_pred_init(h264_t* h);

// What becomes of earlier references, as the header has it.
void h264_marking_write(bs_t* s, const h264_slice_header_t* sh);

void h264_slice_header_write(bs_t* s, const h264_slice_header_t* sh, int i_nal_ref_idc);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_SLICE_HEADER_H_
