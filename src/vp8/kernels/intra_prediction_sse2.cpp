// Intra prediction for whole macroblocks with SSE2.
#include "common/simd.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// A row of 16 samples, or of 8.
template <int size>
__m128i Load(const uint8_t* p) {
  return size == 16 ? Load16(p) : Load8(p);
}
template <int size>
void Store(uint8_t* p, __m128i samples) {
  if constexpr (size == 16) {
    Store16(p, samples);
  } else {
    Store8(p, samples);
  }
}

template <int size>
int Mean(const vp8_macroblockd* xd, const uint8_t* above, const uint8_t* left, int left_stride) {
  const int sides = xd->up_available + xd->left_available;
  if (sides == 0) return 128;
  int sum = 0;
  // Absolute differences from zero are the samples themselves, so this instruction adds them up,
  // in one partial sum for each eight bytes. SumOf2 joins the two.
  if (xd->up_available) sum += SumOf2(_mm_sad_epu8(Load<size>(above), _mm_setzero_si128()));
  if (xd->left_available) {
    // These samples lie a stride apart, so they can't be loaded as one vector and are added
    // singly.
    for (int i = 0; i < size; ++i) sum += left[i * left_stride];
  }
  // One side of 16 samples gives a shift of 4 and two sides give 5; for size 8 it is 3 or 4. Half
  // the divisor is added for rounding.
  const int shift = (size == 16 ? 3 : 2) + sides;
  return (sum + (1 << (shift - 1))) >> shift;
}

// left + above - corner, which may leave 0..255 in between.
template <int size>
void PredictTrueMotion(const uint8_t* above, const uint8_t* left, int left_stride, uint8_t* dst,
                       int dst_stride) {
  const __m128i zero = _mm_setzero_si128();
  const __m128i corner = _mm_set1_epi16(above[-1]);
  const __m128i samples = Load<size>(above);
  // above - corner is the same for every row, so it is worked out once. It needs 16 bits, as it
  // ranges from -255 to 255.
  const __m128i low = _mm_sub_epi16(_mm_unpacklo_epi8(samples, zero), corner);
  const __m128i high = _mm_sub_epi16(_mm_unpackhi_epi8(samples, zero), corner);
  for (int row = 0; row < size; ++row, dst += dst_stride) {
    const __m128i side = _mm_set1_epi16(left[row * left_stride]);
    // Packing saturates to 0..255 and so does the clamping: 10 + 20 - 90 = -60 becomes 0. For size
    // 8 only the low half is stored, and `high` has no effect.
    Store<size>(dst, _mm_packus_epi16(_mm_add_epi16(low, side), _mm_add_epi16(high, side)));
  }
}

// DC_PRED and V_PRED repeat one row, so they only prepare it and share the loop at the end. The
// other two modes have rows that differ, write them on their own and return.
template <int size>
void Predict(const vp8_macroblockd* xd, vp8_prediction_mode mode, const uint8_t* above,
             const uint8_t* left, int left_stride, uint8_t* dst, int dst_stride) {
  __m128i row_samples;
  switch (mode) {
    case DC_PRED:
      // The mean is complete before any row is written, so `left` may lie among the rows of dst.
      // The cast keeps the bits of values above 127.
      row_samples = _mm_set1_epi8(static_cast<char>(Mean<size>(xd, above, left, left_stride)));
      break;
    case V_PRED:
      row_samples = Load<size>(above);
      break;
    case H_PRED:
      for (int row = 0; row < size; ++row, dst += dst_stride) {
        Store<size>(dst, _mm_set1_epi8(static_cast<char>(left[row * left_stride])));
      }
      return;
    case TM_PRED:
      PredictTrueMotion<size>(above, left, left_stride, dst, dst_stride);
      return;
    default:
      // Leaving here keeps dst as it was and keeps the loop below from storing a row that was
      // never set.
      return;
  }
  for (int row = 0; row < size; ++row, dst += dst_stride) Store<size>(dst, row_samples);
}

void PredictLuma(const vp8_macroblockd* xd, const uint8_t* above, const uint8_t* left,
                 int left_stride, uint8_t* dst, int dst_stride) {
  Predict<16>(xd, xd->mode_info_context->mode, above, left, left_stride, dst, dst_stride);
}

void PredictChroma(const vp8_macroblockd* xd, const uint8_t* u_above, const uint8_t* v_above,
                   const uint8_t* u_left, const uint8_t* v_left, int left_stride, uint8_t* u_dst,
                   uint8_t* v_dst, int dst_stride) {
  // U and V use the same mode, each with its own neighbours.
  const vp8_prediction_mode mode = xd->mode_info_context->uv_mode;
  Predict<8>(xd, mode, u_above, u_left, left_stride, u_dst, dst_stride);
  Predict<8>(xd, mode, v_above, v_left, left_stride, v_dst, dst_stride);
}

}  // namespace

void vp8_init_intra_prediction_sse2(vp8_kernel_table* table) {
  // These are the same two entries that the plain form sets, so whichever function runs later on a
  // table decides.
  table->build_intra_predictors_mby_s = PredictLuma;
  table->build_intra_predictors_mbuv_s = PredictChroma;
}

}  // namespace OrvanRTC
