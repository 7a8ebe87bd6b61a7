// Luma prediction, weighting and the moves of chroma between planes and macroblock buffers.
#include "h264_encoder/kernels/mc_plain.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// Loads or stores of the first `width` of 16 samples; other widths are made of these.
template <int width>
__m128i Load(const uint8_t* p) {
  // Two samples are not covered here; WeightRows fetches those itself.
  if constexpr (width == 16) return Load16(p);
  if constexpr (width == 8) return Load8(p);
  if constexpr (width == 4) return Load4(p);
}

template <int width>
void Store(uint8_t* p, __m128i value) {
  if constexpr (width == 16) Store16(p, value);
  if constexpr (width == 8) Store8(p, value);
  if constexpr (width == 4) Store4(p, value);
  if constexpr (width == 2) {
    // Writes exactly two bytes, so the samples to the right survive, and the copy allows any
    // alignment.
    const auto word = static_cast<uint16_t>(_mm_cvtsi128_si32(value));
    __builtin_memcpy(p, &word, 2);
  }
}

// Both sources step by one stride because the planes of a reference share it.
template <int width>
void AverageRows(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src1, const uint8_t* src2,
                 ptrdiff_t stride, int height) {
  for (int y = 0; y < height; ++y) {
    // Rounds up like the plain (a + b + 1) >> 1: 10 and 13 give 12.
    Store<width>(dst, _mm_avg_epu8(Load<width>(src1), Load<width>(src2)));
    dst += dst_stride;
    src1 += stride;
    src2 += stride;
  }
}

void AverageBlock(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src1, const uint8_t* src2,
                  ptrdiff_t stride, int width, int height) {
  if (width >= 16) {
    AverageRows<16>(dst, dst_stride, src1, src2, stride, height);
    if (width == 16) return;
    // Width 20: the last four columns take a second pass over the rows.
    AverageRows<4>(dst + 16, dst_stride, src1 + 16, src2 + 16, stride, height);
  } else if (width >= 8) {
    AverageRows<8>(dst, dst_stride, src1, src2, stride, height);
    if (width == 8) return;
    AverageRows<4>(dst + 8, dst_stride, src1 + 8, src2 + 8, stride, height);
  } else {
    AverageRows<4>(dst, dst_stride, src1, src2, stride, height);
  }
}

template <int width>
void CopyRows(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t stride,
              int height) {
  for (int y = 0; y < height; ++y, dst += dst_stride, src += stride) {
    Store<width>(dst, Load<width>(src));
  }
}

// The place in the reference, or null when it was computed into dst.
const uint8_t* Predict(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* const planes[4],
                       ptrdiff_t src_stride, int mvx, int mvy, int width, int height,
                       const h264_weight_t* weight) {
  const LumaSource source(planes, src_stride, mvx, mvy);
  if (source.second) {
    AverageBlock(dst, dst_stride, source.first, source.second, src_stride, width, height);
    if (weight->weight_fn) {
      // The kernel reads the mean from dst and writes over it, which works because a part of a row
      // is loaded before it is stored. Width 20 uses entry 5.
      weight->weight_fn[width >> 2](dst, dst_stride, dst, dst_stride, weight, height);
    }
    return nullptr;
  }
  // The only path that leaves dst untouched: GetRef hands this pointer on, McLuma has to copy from
  // it.
  if (!weight->weight_fn) return source.first;
  weight->weight_fn[width >> 2](dst, dst_stride, source.first, src_stride, weight, height);
  return nullptr;
}

// The stride changes only together with the pointer; when dst is returned, the caller's stride
// stays as it was.
const uint8_t* GetRef(uint8_t* dst, ptrdiff_t* dst_stride, const uint8_t* const planes[4],
                      ptrdiff_t src_stride, int mvx, int mvy, int width, int height,
                      const h264_weight_t* weight) {
  const uint8_t* const src =
      Predict(dst, *dst_stride, planes, src_stride, mvx, mvy, width, height, weight);
  if (!src) return dst;
  *dst_stride = src_stride;
  return src;
}

void McLuma(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* const planes[4],
            ptrdiff_t src_stride, int mvx, int mvy, int width, int height,
            const h264_weight_t* weight) {
  const uint8_t* const src =
      Predict(dst, dst_stride, planes, src_stride, mvx, mvy, width, height, weight);
  if (!src) return;
  // Whatever is not 16 or 8 is copied 4 wide, so widths 12 and 20 belong to GetRef.
  const auto copy = width == 16 ? CopyRows<16> : width == 8 ? CopyRows<8> : CopyRows<4>;
  copy(dst, dst_stride, src, src_stride, height);
}

// Scale and, at the scale of the denominator, offset and rounding. Sums that leave 16 bits lie far
// outside the samples' range, so saturating them changes nothing.
class Scaled {
 public:
  // Takes what weight_cache stores for a real scale: eight copies of the scale, and eight of the
  // offset times the divisor plus rounding. They go stale if the weight changes without another
  // run.
  explicit Scaled(const h264_weight_t* weight)
      : scale_(Load16(weight->cache_a)),
        offset_(Load16(weight->cache_b)),
        shift_(_mm_cvtsi32_si128(weight->denominator)) {}
  __m128i operator()(__m128i samples) const {
    // Samples widen to 16 bits for the product; the pack then clamps to 0..255, as Clip does in
    // the plain version.
    const __m128i zero = _mm_setzero_si128();
    return _mm_packus_epi16(Weighted(_mm_unpacklo_epi8(samples, zero)),
                            Weighted(_mm_unpackhi_epi8(samples, zero)));
  }

 private:
  __m128i Weighted(__m128i words) const {
    // Products stay within -32640..32385, so their low halves are exact. For denominator 5, scale
    // 48 and offset 2, cache_b holds 80, and a sample of 100 gives 4880 >> 5 = 152. At denominator
    // 7 a sum capped at 32767 still shifts to 255.
    return _mm_sra_epi16(_mm_adds_epi16(_mm_mullo_epi16(words, scale_), offset_), shift_);
  }
  const __m128i scale_;
  const __m128i offset_;
  const __m128i shift_;
};

// For offsets from 0 up. weight_cache fills cache_a with bytes here, so one saturating add does
// offset and clip: 250 + 10 ends at 255.
class Brighter {
 public:
  explicit Brighter(const h264_weight_t* weight) : offset_(Load16(weight->cache_a)) {}
  __m128i operator()(__m128i samples) const { return _mm_adds_epu8(samples, offset_); }

 private:
  const __m128i offset_;
};

// For negative offsets, whose magnitude is in cache_a, since unsigned bytes cannot hold the sign.
// 5 - 10 ends at 0.
class Darker {
 public:
  explicit Darker(const h264_weight_t* weight) : offset_(Load16(weight->cache_a)) {}
  __m128i operator()(__m128i samples) const { return _mm_subs_epu8(samples, offset_); }

 private:
  const __m128i offset_;
};

// Any width that occurs, in parts: 20 is 16 and 4, 12 is 8 and 4.
template <typename Part>
void ForWidth(int width, const Part& part) {
  // A set bit of width is one part, the largest first, and x is its first column. 20 calls part 16
  // at 0 and part 4 at 16; width 2 would call nothing, so WeightRows treats it apart.
  int x = 0;
  if (width & 16) {
    part.template operator()<16>(x);
    x += 16;
  }
  if (width & 8) {
    part.template operator()<8>(x);
    x += 8;
  }
  if (width & 4) part.template operator()<4>(x);
}

template <typename Change, int width>
void WeightRows(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
                const h264_weight_t* weight, int height) {
  const Change change(weight);
  for (int y = 0; y < height; ++y, dst += dst_stride, src += src_stride) {
    if constexpr (width == 2) {
      uint16_t word;
      // Reads no more than two bytes. The zeros above them are changed too, but not stored.
      __builtin_memcpy(&word, src, 2);
      Store<2>(dst, change(_mm_cvtsi32_si128(word)));
    } else {
      ForWidth(width, [&]<int part>(int x) { Store<part>(dst + x, change(Load<part>(src + x))); });
    }
  }
}

// The three kinds of weighting share one layout, so Predict can index by width >> 2 without
// knowing which kind it has.
template <typename Change>
constexpr h264_weight_fn_t kWeight[6] = {WeightRows<Change, 2>,  WeightRows<Change, 4>,
                                         WeightRows<Change, 8>,  WeightRows<Change, 12>,
                                         WeightRows<Change, 16>, WeightRows<Change, 20>};

void StoreInterleaveChroma(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src_u,
                           const uint8_t* src_v, int height) {
  for (int y = 0; y < height; ++y) {
    // Writes eight pairs, 16 bytes, a row. U and V both lie in the reconstruction buffer, so both
    // step by FDEC_STRIDE.
    Store16(dst + y * dst_stride,
            _mm_unpacklo_epi8(Load8(src_u + y * FDEC_STRIDE), Load8(src_v + y * FDEC_STRIDE)));
  }
}

// U in the lower half, V in the upper one.
__m128i Deinterleave(__m128i pairs) {
  // With U 0x12 and V 0x34 the word is 0x3412: the mask leaves 0x12, the shift 0x34. Neither can
  // exceed 255, so the pack saturates nothing.
  return _mm_packus_epi16(_mm_and_si128(pairs, _mm_set1_epi16(0xff)), _mm_srli_epi16(pairs, 8));
}

void LoadDeinterleaveChromaFenc(uint8_t* dst, const uint8_t* src, ptrdiff_t src_stride,
                                int height) {
  for (int y = 0; y < height; ++y) {
    // One store places both colours, as V belongs 8 bytes behind U here.
    Store16(dst + y * FENC_STRIDE, Deinterleave(Load16(src + y * src_stride)));
  }
}

void LoadDeinterleaveChromaFdec(uint8_t* dst, const uint8_t* src, ptrdiff_t src_stride,
                                int height) {
  for (int y = 0; y < height; ++y) {
    const __m128i samples = Deinterleave(Load16(src + y * src_stride));
    Store8(dst + y * FDEC_STRIDE, samples);
    // V belongs half a stride behind U, so the halves are stored apart and the eight bytes after U
    // keep their content.
    Store8(dst + y * FDEC_STRIDE + FDEC_STRIDE / 2, _mm_unpackhi_epi64(samples, samples));
  }
}

// The next macroblocks of the source, a quarter of their rows with each macroblock.
template <int chroma_rows>
void PrefetchFenc(const uint8_t* luma, ptrdiff_t luma_stride, const uint8_t* chroma,
                  ptrdiff_t chroma_stride, int mb_x) {
  constexpr int ahead = 64;
  // Starts 64 bytes to the right, four macroblocks on. mb_x & 3 picks row 0, 4, 8 or 12, so four
  // successive macroblocks cover 16 luma rows.
  luma += 4 * (mb_x & 3) * luma_stride + ahead;
  for (int y = 0; y < 4; ++y) __builtin_prefetch(luma + y * luma_stride);
  chroma += 2 * (mb_x & 3) * chroma_stride + ahead;
  for (int y = 0; y < chroma_rows; ++y) __builtin_prefetch(chroma + y * chroma_stride);
}

void PrefetchRef(const uint8_t* plane, ptrdiff_t stride, int parity) {
  // A nonzero parity fetches rows 0 to 7, zero fetches rows 8 to 15, so it takes a call with each
  // to cover the height of a macroblock.
  plane += 64 + (parity ? 0 : 8 * stride);
  for (int y = 0; y < 8; ++y) __builtin_prefetch(plane + y * stride);
}

}  // namespace

// Has to run after the plain entries are set, and only where SSE2 is present. Block averages and
// chroma prediction are not replaced here.
void h264_mc_init_sse2(h264_mc_functions_t* table) {
  table->mc_luma = McLuma;
  table->get_ref = GetRef;
  // Unlike the plain entries these three differ, and they read the caches differently, so the
  // choice made in weight_cache matters.
  table->weight = kWeight<Scaled>;
  table->offsetadd = kWeight<Brighter>;
  table->offsetsub = kWeight<Darker>;
  table->store_interleave_chroma = StoreInterleaveChroma;
  table->load_deinterleave_chroma_fenc = LoadDeinterleaveChromaFenc;
  table->load_deinterleave_chroma_fdec = LoadDeinterleaveChromaFdec;
  table->prefetch_fenc_420 = PrefetchFenc<2>;
  table->prefetch_fenc_422 = PrefetchFenc<4>;
  table->prefetch_ref = PrefetchRef;
}

}  // namespace OrvanRTC
