// Messages beside the picture itself, and units that only fill up.
#ifndef H264_ENCODER_CONTROL_SEI_H_
#define H264_ENCODER_CONTROL_SEI_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// One message of any type. The writer has room for twice its size.
void h264_sei_write(bs_t* s, const uint8_t* payload, int size, int type);

// For the picture being coded.
void h264_sei_buffering_period_write(const h264_t* h, bs_t* s);
void h264_sei_pic_timing_write(const h264_t* h, bs_t* s);
void h264_sei_frame_packing_write(const h264_t* h, bs_t* s);
// From `pictures` later on, a decoder that starts here shows what it should.
void h264_sei_recovery_point_write(bs_t* s, int pictures);

// How the picture kept in sh_backup marked references.
void h264_sei_dec_ref_pic_marking_write(const h264_t* h, bs_t* s);

void h264_filler_write(bs_t* s, int bytes);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_SEI_H_
