// Writes macroblocks as arithmetic-coded syntax elements.
#ifndef H264_ENCODER_MACROBLOCK_CABAC_WRITER_H_
#define H264_ENCODER_MACROBLOCK_CABAC_WRITER_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

void h264_cabac_context_init(h264_cabac_t* cb, int i_slice_type, int i_qp, int i_cabac_init_idc);
void h264_cabac_encode_init(h264_cabac_t* cb, uint8_t* start, uint8_t* end);
// Ends the slice; the output stops at a whole byte.
void h264_cabac_encode_flush(h264_cabac_t* cb);
int h264_cabac_pos(const h264_cabac_t* cb);  // bits

void h264_cabac_mb_skip(h264_t* h, int b_skip);
// The current macroblock, which is not skipped.
void h264_macroblock_write_cabac(h264_t* h, h264_cabac_t* cb);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_CABAC_WRITER_H_
