// Turns the chosen mode of the macroblock into coefficients and its reconstruction.
#ifndef H264_ENCODER_MACROBLOCK_ENCODE_H_
#define H264_ENCODER_MACROBLOCK_ENCODE_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// May turn the type into P_SKIP when nothing is left to code.
void h264_macroblock_encode(h264_t* h);

// One intra block, which is predicted first if wanted. A null edge is built here. With 4:4:4 the
// blocks of U and V follow those of luma: from 16 and 32 on, or 4 and 8.
void h264_mb_encode_i4x4(h264_t* h, int block, int mode, bool predict);
void h264_mb_encode_i8x8(h264_t* h, int block, int mode, uint8_t* edge, bool predict);

// Intra prediction of chroma, then the chroma of a macroblock whose prediction is in place. Not
// with 4:4:4, as the next two.
void h264_mb_predict_chroma(h264_t* h, int mode);
void h264_mb_encode_chroma(h264_t* h, bool inter);
void h264_mb_encode_chroma_p8x8(h264_t* h, int i8);
bool h264_mb_chroma_needs_nothing(h264_t* h);

// One 8x8 block of an inter macroblock whose prediction is in place. The DC of its chroma is not
// coded: this is for comparing.
void h264_macroblock_encode_p8x8(h264_t* h, int i8);
// Only luma, from the prediction that is there.
void h264_macroblock_encode_p4x4(h264_t* h, int block);

// Before a 4x4 block is predicted: where no samples exist above to the right, the last one above
// stands in for them.
void h264_mb_fill_topright(h264_t* h, int block);

// Whether the macroblock may be skipped; its prediction is then in place. It is made here unless it
// is there already.
bool h264_macroblock_probe_skip(h264_t* h, bool predicted = false);

// Whether a macroblock of this kind may use the 8x8 transform.
bool h264_mb_transform_8x8_allowed(const h264_t* h);

// The change of QP that a decoder is told. Without coefficients it stays as it was.
int h264_macroblock_qp_delta(const h264_t* h);

// After each picture.
void h264_noise_reduction_update(h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_ENCODE_H_
