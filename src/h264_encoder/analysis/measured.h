// The steps of mode decision that go by measured costs: what comes close to the best estimate is
// really coded.
#ifndef H264_ENCODER_ANALYSIS_MEASURED_H_
#define H264_ENCODER_ANALYSIS_MEASURED_H_

#include "h264_encoder/analysis/analyse.h"

namespace OrvanRTC {

// Before the first measurement of a macroblock.
void h264_mb_init_fenc_cache(h264_t* h);

// Measured costs take the place of estimates below the threshold; all others become COST_MAX.
void h264_intra_rd(h264_t* h, h264_mb_analysis_t* a, int i_satd_thresh);
void h264_mb_analyse_p_rd(h264_t* h, h264_mb_analysis_t* a, int i_satd);

// For the type that was chosen: its intra modes, its vectors, the transform, the QP.
void h264_intra_rd_refine(h264_t* h, h264_mb_analysis_t* a);
void h264_mb_refine_vectors_rd(h264_t* h, h264_mb_analysis_t* a, int i_cost);
void h264_mb_analyse_transform_rd(h264_t* h, h264_mb_analysis_t* a, int* i_satd, int* i_rd);
void h264_mb_analyse_qp_rd(h264_t* h, const h264_mb_analysis_t* a);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_MEASURED_H_
