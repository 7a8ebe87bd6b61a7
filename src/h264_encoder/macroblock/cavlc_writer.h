// Writes macroblocks with variable-length codes.
#ifndef H264_ENCODER_MACROBLOCK_CAVLC_WRITER_H_
#define H264_ENCODER_MACROBLOCK_CAVLC_WRITER_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// The current macroblock, which is not skipped. The flags of its blocks become their numbers of
// coefficients, which the blocks around them need.
void h264_macroblock_write_cavlc(h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_CAVLC_WRITER_H_
