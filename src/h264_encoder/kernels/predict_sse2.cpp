// Plane prediction. All its values fit in 16 bits.
#include "h264_encoder/kernels/predict_plain.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

__m128i Words(int value) { return _mm_set1_epi16(static_cast<int16_t>(value)); }

template <int size>
void Plane(uint8_t* fdec) {
  const PredictedPlane plane = FindPlane<size, size>(fdec);
  const __m128i dy = Words(plane.dy);
  const __m128i steps = _mm_mullo_epi16(_mm_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7), Words(plane.dx));
  // left holds columns 0 to 7 and right 8 to 15. The corner already contains the rounding of the
  // shift by 5, so none is added per row.
  __m128i left = _mm_add_epi16(Words(plane.corner), steps);
  __m128i right = _mm_add_epi16(left, Words(8 * plane.dx));
  for (int y = 0; y < size; ++y, fdec += FDEC_STRIDE) {
    // Packing clamps to 0..255, so a plane that leaves the range needs no check. At size 8 the
    // right half is computed too, but only the left one is stored.
    const __m128i samples = _mm_packus_epi16(_mm_srai_epi16(left, 5), _mm_srai_epi16(right, 5));
    if constexpr (size == 16) {
      Store16(fdec, samples);
    } else {
      Store8(fdec, samples);
    }
    left = _mm_add_epi16(left, dy);
    right = _mm_add_epi16(right, dy);
  }
}

}  // namespace

void h264_predict_16x16_p_sse2(uint8_t* fdec) { Plane<16>(fdec); }
void h264_predict_8x8c_p_sse2(uint8_t* fdec) { Plane<8>(fdec); }

}  // namespace OrvanRTC
