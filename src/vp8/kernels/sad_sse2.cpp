// Sums of absolute differences with SSE2.
#include "common/simd.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// One row of 16 samples, two of 8, or four of 4.
template <int width>
constexpr int kRowsAtOnce = 16 / width;

// Fills a register with samples of one block whatever its width; for 8 and 4 the rows that follow
// are taken along, which is why the stride is needed.
template <int width>
__m128i Load(const uint8_t* p, ptrdiff_t stride) {
  if constexpr (width == 16) {
    return Load16(p);
  } else if constexpr (width == 8) {
    return LoadRows8(p, stride);
  } else {
    return LoadRows4(p, stride);
  }
}

// `count` candidates share each load of the source.
template <int width, int height, int count>
void Sads(const uint8_t* source, ptrdiff_t source_stride, const uint8_t* const* references,
          ptrdiff_t reference_stride, uint32_t* sads) {
  __m128i sums[count];
  for (__m128i& sum : sums) sum = _mm_setzero_si128();
  // Height has to be a multiple of the rows taken at once: 8x16 needs eight rounds, 4x4 a single
  // one.
  for (int row = 0; row < height; row += kRowsAtOnce<width>) {
    const __m128i samples = Load<width>(source + row * source_stride, source_stride);
    for (int i = 0; i < count; ++i) {
      const __m128i other = Load<width>(references[i] + row * reference_stride, reference_stride);
      // The instruction leaves two sums, one for each eight bytes, in separate 64-bit halves;
      // SumOf2 joins them at the end.
      sums[i] = _mm_add_epi32(sums[i], _mm_sad_epu8(samples, other));
    }
  }
  for (int i = 0; i < count; ++i) sads[i] = static_cast<uint32_t>(SumOf2(sums[i]));
}

// Ignores the limit and always returns the full sum. Results up to max_sad equal those of the
// plain form; above it the plain form may have stopped earlier with a smaller one.
template <int width, int height>
uint32_t Sad(const uint8_t* source, int source_stride, const uint8_t* reference,
             int reference_stride, uint32_t /*max_sad*/) {
  uint32_t sad;
  Sads<width, height, 1>(source, source_stride, &reference, reference_stride, &sad);
  return sad;
}

template <int width, int height>
void SadX3(const uint8_t* source, int source_stride, const uint8_t* reference, int reference_stride,
           uint32_t* sads) {
  // Neighbouring positions become separate pointers, so that Sads needs no case of its own for
  // them.
  const uint8_t* const references[3] = {reference, reference + 1, reference + 2};
  Sads<width, height, 3>(source, source_stride, references, reference_stride, sads);
}

template <int width, int height>
void SadX4(const uint8_t* source, int source_stride, const uint8_t* const references[4],
           int reference_stride, uint32_t* sads) {
  Sads<width, height, 4>(source, source_stride, references, reference_stride, sads);
}

}  // namespace

// Leaves the entries for eight positions alone; they keep what the table already holds.
void vp8_init_sad_sse2(vp8_kernel_table* table) {
  table->sad16x16 = Sad<16, 16>;
  table->sad16x8 = Sad<16, 8>;
  table->sad8x16 = Sad<8, 16>;
  table->sad8x8 = Sad<8, 8>;
  table->sad4x4 = Sad<4, 4>;
  table->sad16x16x3 = SadX3<16, 16>;
  table->sad16x8x3 = SadX3<16, 8>;
  table->sad8x16x3 = SadX3<8, 16>;
  table->sad8x8x3 = SadX3<8, 8>;
  table->sad4x4x3 = SadX3<4, 4>;
  table->sad16x16x4d = SadX4<16, 16>;
  table->sad16x8x4d = SadX4<16, 8>;
  table->sad8x16x4d = SadX4<8, 16>;
  table->sad8x8x4d = SadX4<8, 8>;
  table->sad4x4x4d = SadX4<4, 4>;
}

}  // namespace OrvanRTC
