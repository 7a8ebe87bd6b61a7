// What every form of the block metrics repeats: all block sizes, and several candidates for a
// block.
#ifndef H264_ENCODER_KERNELS_PIXEL_SIZES_H_
#define H264_ENCODER_KERNELS_PIXEL_SIZES_H_

#include "h264_encoder/kernels/pixel.h"

namespace OrvanRTC {
namespace {  // See variants.h.

// The metric is a template argument, so each instance has the signature of a table slot and needs
// no pointer at run time. scores[3] is left as it was.
template <h264_pixel_cmp_t metric>
void CompareX3(const uint8_t* fenc, const uint8_t* candidate0, const uint8_t* candidate1,
               const uint8_t* candidate2, ptrdiff_t stride, int32_t scores[4]) {
  scores[0] = metric(fenc, FENC_STRIDE, candidate0, stride);
  scores[1] = metric(fenc, FENC_STRIDE, candidate1, stride);
  scores[2] = metric(fenc, FENC_STRIDE, candidate2, stride);
}

// The first three scores come from CompareX3, so both forms give the same score for the same
// candidate.
template <h264_pixel_cmp_t metric>
void CompareX4(const uint8_t* fenc, const uint8_t* candidate0, const uint8_t* candidate1,
               const uint8_t* candidate2, const uint8_t* candidate3, ptrdiff_t stride,
               int32_t scores[4]) {
  CompareX3<metric>(fenc, candidate0, candidate1, candidate2, stride, scores);
  scores[3] = metric(fenc, FENC_STRIDE, candidate3, stride);
}

// Calls init<size, width, height>().
template <typename Init>
void ForSizes(const Init& init) {
  // The sizes are template arguments rather than parameters, so that init can use them in if
  // constexpr and to instantiate kernels. The call has to be spelled out because such arguments
  // can't be deduced.
  init.template operator()<PIXEL_16x16, 16, 16>();
  init.template operator()<PIXEL_16x8, 16, 8>();
  init.template operator()<PIXEL_8x16, 8, 16>();
  init.template operator()<PIXEL_8x8, 8, 8>();
  init.template operator()<PIXEL_8x4, 8, 4>();
  init.template operator()<PIXEL_4x8, 4, 8>();
  init.template operator()<PIXEL_4x4, 4, 4>();
  init.template operator()<PIXEL_4x16, 4, 16>();
}

}  // namespace
}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_PIXEL_SIZES_H_
