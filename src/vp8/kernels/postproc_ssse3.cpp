// Temporal smoothing of the output with SSSE3: differences up to 15 look up what they lose.
#include "common/simd.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// By the size of a difference with the given sign: how much nearer the result is.
struct alignas(16) Losses {
  int8_t by_size[16] = {};

  explicit constexpr Losses(int sign) {
    for (int size = 0; size < 10; ++size) {
      const int factor = size <= 2 ? 32 : size <= 5 ? 42 : 52;
      const int change = (sign * size * factor + 32) >> 6;
      by_size[size] = static_cast<int8_t>(size - sign * change);
    }
  }
};
constexpr Losses kLossesUp(1);
constexpr Losses kLossesDown(-1);

__m128i Smoothed(__m128i current, __m128i previous) {
  const auto loss = [](const Losses& losses, __m128i size) {
    return _mm_shuffle_epi8(Load16(losses.by_size), _mm_min_epu8(size, _mm_set1_epi8(15)));
  };
  const __m128i up = loss(kLossesUp, _mm_subs_epu8(current, previous));
  const __m128i down = loss(kLossesDown, _mm_subs_epu8(previous, current));
  return _mm_add_epi8(_mm_sub_epi8(current, up), down);
}

void SmoothOverTime(const uint8_t* current, uint8_t* previous, uint8_t* output, int count) {
  int i = 0;
  for (; i + 16 <= count; i += 16) {
    const __m128i samples = Smoothed(Load16(current + i), Load16(previous + i));
    Store16(previous + i, samples);
    Store16(output + i, samples);
  }
  if (i < count) {
    const __m128i samples = Smoothed(Load8(current + i), Load8(previous + i));
    Store8(previous + i, samples);
    Store8(output + i, samples);
  }
}

}  // namespace

void vp8_init_postproc_ssse3(vp8_kernel_table* table) { table->temporal_smooth = SmoothOverTime; }

}  // namespace OrvanRTC
