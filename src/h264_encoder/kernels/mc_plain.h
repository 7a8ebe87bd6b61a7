// What the files behind the table of sample moves share. Not for those with a processor flag of
// their own.
#ifndef H264_ENCODER_KERNELS_MC_PLAIN_H_
#define H264_ENCODER_KERNELS_MC_PLAIN_H_

#include "h264_encoder/kernels/mc.h"

namespace OrvanRTC {

// A luma block at a quarter position: samples of one plane, or the mean of two.
struct LumaSource {
  LumaSource(const uint8_t* const planes[4], ptrdiff_t stride, int mvx, int mvy) {
    const int quarter = 4 * (mvy & 3) + (mvx & 3);
    const ptrdiff_t offset = (mvy >> 2) * stride + (mvx >> 2);
    first = planes[h264_qpel_first_plane[quarter]] + offset + ((mvy & 3) == 3 ? stride : 0);
    if (quarter & 5) {
      second = planes[h264_qpel_second_plane[quarter]] + offset + ((mvx & 3) == 3);
    }
  }
  const uint8_t* first;
  const uint8_t* second = nullptr;
};

// Parts of the table, plain.
void h264_mc_init_copies(h264_mc_functions_t* table);
void h264_mc_init_half_samples(h264_mc_functions_t* table);
void h264_mc_init_lookahead(h264_mc_functions_t* table);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_MC_PLAIN_H_
