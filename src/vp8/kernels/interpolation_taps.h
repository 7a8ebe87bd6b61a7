// Taps of the filters between samples, by offset in eighths.
#ifndef VP8_KERNELS_INTERPOLATION_TAPS_H_
#define VP8_KERNELS_INTERPOLATION_TAPS_H_

#include <cstdint>

namespace OrvanRTC {

// For the samples from 2 before to 3 after.
constexpr int16_t kVp8SixTaps[8][6] = {
    {0, 0, 128, 0, 0, 0},     {0, -6, 123, 12, -1, 0},  {2, -11, 108, 36, -8, 1},
    {0, -9, 93, 50, -6, 0},   {3, -16, 77, 77, -16, 3}, {0, -6, 50, 93, -9, 0},
    {1, -8, 36, 108, -11, 2}, {0, -1, 12, 123, -6, 0},
};

// Bilinear ones: 128 - 16 * offset for the sample itself, 16 * offset for the next.

}  // namespace OrvanRTC

#endif  // VP8_KERNELS_INTERPOLATION_TAPS_H_
