// Chroma prediction and the mean of two predictions: products of bytes, summed in pairs.
#include "h264_encoder/kernels/mc.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// The same two weights for all pairs of bytes.
__m128i WeightPair(int first, int second) {
  // The first weight is the lower byte and meets the first sample of a pair. The mask keeps its
  // sign out of the second weight: -16 and 80 become 0x50F0.
  return _mm_set1_epi16(static_cast<int16_t>((first & 0xff) | (second << 8)));
}

// Each sample beside its right neighbour of the same colour, two bytes on.
template <int width>
struct Neighbours {
  explicit Neighbours(const uint8_t* src) {
    if constexpr (width == 8) {
      // Reads 18 bytes, nine pairs for eight results. The row beside itself two bytes on gives U0
      // U1, V0 V1, U1 U2 and so on.
      const __m128i a = Load16(src);
      const __m128i b = Load16(src + 2);
      low = _mm_unpacklo_epi8(a, b);
      high = _mm_unpackhi_epi8(a, b);
    } else if constexpr (width == 4) {
      low = _mm_unpacklo_epi8(Load8(src), Load8(src + 2));
    } else {
      low = _mm_unpacklo_epi8(Load4(src), Load4(src + 2));
    }
  }
  __m128i low;
  __m128i high;  // of width 8
};

template <int width>
void ChromaRows(uint8_t* dst_u, uint8_t* dst_v, ptrdiff_t dst_stride, const uint8_t* src,
                ptrdiff_t src_stride, int dx, int dy, int height) {
  // The four weights add up to 64 and none is larger, so they fit signed bytes.
  const __m128i upper = WeightPair((8 - dx) * (8 - dy), dx * (8 - dy));
  const __m128i lower = WeightPair((8 - dx) * dy, dx * dy);
  // Listed from byte 15 down: the even bytes, U, move to the lower half and the odd ones, V, to
  // the upper.
  const __m128i colours = _mm_set_epi8(15, 13, 11, 9, 7, 5, 3, 1, 14, 12, 10, 8, 6, 4, 2, 0);
  const auto mix = [=](__m128i above, __m128i below) {
    const __m128i sum =
        _mm_add_epi16(_mm_maddubs_epi16(above, upper), _mm_maddubs_epi16(below, lower));
    // The sum is at most 64 * 255 + 32 = 16352, so 16 bits hold it and the later pack clips
    // nothing.
    return _mm_srli_epi16(_mm_add_epi16(sum, _mm_set1_epi16(32)), 6);
  };
  // The lower row of one step is the upper row of the next, so it is loaded once. In total height
  // + 1 rows are read.
  Neighbours<width> above(src);
  for (int y = 0; y < height; ++y, dst_u += dst_stride, dst_v += dst_stride) {
    src += src_stride;
    const Neighbours<width> below(src);
    const __m128i low = mix(above.low, below.low);
    // Up to width 4 the words of low hold both colours; the copy merely fills the register.
    const __m128i high = width == 8 ? mix(above.high, below.high) : low;
    const __m128i samples = _mm_shuffle_epi8(_mm_packus_epi16(low, high), colours);
    above = below;
    if constexpr (width == 8) {
      Store8(dst_u, samples);
      Store8(dst_v, _mm_unpackhi_epi64(samples, samples));
    } else if constexpr (width == 4) {
      Store4(dst_u, samples);
      Store4(dst_v, _mm_unpackhi_epi64(samples, samples));
    } else {
      // U starts at word 0 and V at word 4, the upper half. Two bytes are written for each.
      const auto u = static_cast<uint16_t>(_mm_extract_epi16(samples, 0));
      const auto v = static_cast<uint16_t>(_mm_extract_epi16(samples, 4));
      __builtin_memcpy(dst_u, &u, 2);
      __builtin_memcpy(dst_v, &v, 2);
    }
  }
}

void McChroma(uint8_t* dst_u, uint8_t* dst_v, ptrdiff_t dst_stride, const uint8_t* src,
              ptrdiff_t src_stride, int mvx, int mvy, int width, int height) {
  // Whole pairs, rounded down for negative vectors; the rest, 0..7, goes to ChromaRows as dx and
  // dy.
  src += (mvy >> 3) * src_stride + (mvx >> 3) * 2;
  const auto rows = width == 8 ? ChromaRows<8> : width == 4 ? ChromaRows<4> : ChromaRows<2>;
  rows(dst_u, dst_v, dst_stride, src, src_stride, mvx & 7, mvy & 7, height);
}

template <int width>
__m128i LoadRow(const uint8_t* p) {
  return width == 16 ? Load16(p) : width == 8 ? Load8(p) : Load4(p);
}

template <int width>
void StoreRow(uint8_t* p, __m128i value) {
  if constexpr (width == 16) {
    Store16(p, value);
  } else if constexpr (width == 8) {
    Store8(p, value);
  } else {
    Store4(p, value);
  }
}

template <int width, int height>
void Average(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src1, ptrdiff_t stride1,
             const uint8_t* src2, ptrdiff_t stride2, int weight) {
  // (32 * a + 32 * b + 32) >> 6 equals (a + b + 1) >> 1, which is what the byte average computes.
  if (weight == 32) {
    for (int y = 0; y < height; ++y) {
      StoreRow<width>(dst + y * dst_stride, _mm_avg_epu8(LoadRow<width>(src1 + y * stride1),
                                                         LoadRow<width>(src2 + y * stride2)));
    }
    return;
  }
  // -64 and 128 do not fit beside their counterparts in bytes, but need no fraction.
  const bool whole = weight % 64 == 0;
  // -64 becomes -1 and 2, 128 becomes 2 and -1. The remaining weights and their counterparts lie
  // within -63..127 and fit signed bytes.
  const __m128i weights =
      whole ? WeightPair(weight / 64, 1 - weight / 64) : WeightPair(weight, 64 - weight);
  const __m128i rounding = _mm_set1_epi16(whole ? 0 : 32);
  const __m128i shift = _mm_cvtsi32_si128(whole ? 0 : 6);
  const auto mix = [=](__m128i pairs) {
    // A pair sums to at most 127 * 255 = 32385, so the rounding still fits. Weight 80 with samples
    // 200 and 100 gives (16000 - 1600 + 32) >> 6 = 225. The shift keeps the sign, so that the pack
    // can clip negative results to 0.
    return _mm_sra_epi16(_mm_add_epi16(_mm_maddubs_epi16(pairs, weights), rounding), shift);
  };
  for (int y = 0; y < height; ++y) {
    const __m128i a = LoadRow<width>(src1 + y * stride1);
    const __m128i b = LoadRow<width>(src2 + y * stride2);
    const __m128i low = mix(_mm_unpacklo_epi8(a, b));
    // Eight words are enough for widths 8 and 4, so the upper half of the samples matters only at
    // 16.
    const __m128i high = width == 16 ? mix(_mm_unpackhi_epi8(a, b)) : low;
    StoreRow<width>(dst + y * dst_stride, _mm_packus_epi16(low, high));
  }
}

}  // namespace

// Averages 2 samples wide keep their earlier kernel, since the narrowest row stored here is 4.
void h264_mc_init_ssse3(h264_mc_functions_t* table) {
  table->mc_chroma = McChroma;
  table->avg[PIXEL_16x16] = Average<16, 16>;
  table->avg[PIXEL_16x8] = Average<16, 8>;
  table->avg[PIXEL_8x16] = Average<8, 16>;
  table->avg[PIXEL_8x8] = Average<8, 8>;
  table->avg[PIXEL_8x4] = Average<8, 4>;
  table->avg[PIXEL_4x8] = Average<4, 8>;
  table->avg[PIXEL_4x4] = Average<4, 4>;
  table->avg[PIXEL_4x16] = Average<4, 16>;
  table->avg[PIXEL_4x2] = Average<4, 2>;
}

}  // namespace OrvanRTC
