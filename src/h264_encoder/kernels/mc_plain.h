// Parts of the table of sample moves, each plain and in a file of its own.
#ifndef H264_ENCODER_KERNELS_MC_PLAIN_H_
#define H264_ENCODER_KERNELS_MC_PLAIN_H_

#include "h264_encoder/kernels/mc.h"

namespace OrvanRTC {

void h264_mc_init_copies(h264_mc_functions_t* table);
void h264_mc_init_half_samples(h264_mc_functions_t* table);
void h264_mc_init_lookahead(h264_mc_functions_t* table);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_MC_PLAIN_H_
