// What the files with intrinsics share.
#ifndef H264_ENCODER_KERNELS_SIMD_H_
#define H264_ENCODER_KERNELS_SIMD_H_

#include "common/simd.h"  // IWYU pragma: export

#endif  // H264_ENCODER_KERNELS_SIMD_H_
