// Who is inherited from: macroblocks that later pictures are predicted from get a finer quantiser.
#ifndef H264_ENCODER_ANALYSIS_MB_TREE_H_
#define H264_ENCODER_ANALYSIS_MB_TREE_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// frames[0] is the last picture that was decided and no B picture, frames[1..last] those that wait,
// with their types. Writes f_qp_offset of the next picture that is no B picture; with b_intra, that
// of frames[0].
void h264_macroblock_tree(h264_t* h, h264_frame_t* const* frames, int last, bool b_intra);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_MB_TREE_H_
