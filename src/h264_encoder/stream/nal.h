// NAL units: opened and closed around what the bit writer puts out, then wrapped for sending.
#ifndef H264_ENCODER_STREAM_NAL_H_
#define H264_ENCODER_STREAM_NAL_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Buffers for pictures of this size; they only grow. 0, or -1 when memory is short.
int h264_output_init(h264_t* h);
void h264_output_delete(h264_t* h);

// Forgets the units of the picture before.
void h264_output_start(h264_t* h);

void h264_nal_start(h264_t* h, int i_type, int i_ref_idc);
int h264_nal_end(h264_t* h);

// Makes room for so many more bytes, for the bit writer and the arithmetic coder. 0 or -1.
int h264_bitstream_check_buffer(h264_t* h, size_t size);

// Turns the raw units from `start` on into what is sent; their bytes, or -1.
int h264_encoder_encapsulate_nals(h264_t* h, int start);

// Writes start code or length, header and escaped payload at dst; the record then describes them.
void h264_nal_encode(const h264_t* h, uint8_t* dst, h264_nal_t* nal);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_STREAM_NAL_H_
