// The table of sample moves; plain inter prediction and weighting.
#include "h264_encoder/kernels/mc.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "h264_encoder/kernels/mc_plain.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {

// Fills the table of function pointers through which samples are predicted, weighted, averaged and
// copied, and holds plain C++ kernels for prediction and weighting. The plain kernels go in first,
// then h264_mc_init lets the initialisers for processor features overwrite entries. A luma
// prediction takes one or two planes from LumaSource, averages them if there are two, and weights
// the result if weight_fn is set. That pointer comes from weight_cache, which picks it from the
// same table, so the table has to be filled first.
const uint8_t h264_qpel_first_plane[16] = {0, 1, 1, 1, 0, 1, 1, 1, 2, 3, 3, 3, 0, 1, 1, 1};
// LumaSource reads this only where mvx or mvy is odd; elsewhere it repeats the first plane. For
// mvx & 3 = 3 and mvy & 3 = 0 the index is 3: plane 1 is averaged with plane 0, taken one sample
// further right.
const uint8_t h264_qpel_second_plane[16] = {0, 0, 1, 0, 2, 2, 3, 2, 2, 2, 3, 2, 2, 2, 3, 2};

namespace {

uint8_t Clip(int value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); }

void Weight(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
            const h264_weight_t* weight, int width, int height) {
  // Denominator 0 needs its own case, as the shift count would be -1.
  const int rounding = weight->denominator > 0 ? 1 << (weight->denominator - 1) : 0;
  for (int y = 0; y < height; ++y, dst += dst_stride, src += src_stride) {
    for (int x = 0; x < width; ++x) {
      // With denominator 5, scale 48 and offset 2, a sample of 100 gives (4800 + 16) >> 5 = 150,
      // then 152. A sample is read before its place is written, so dst may be src, as get_ref
      // needs.
      dst[x] = Clip(weight->offset + ((src[x] * weight->scale + rounding) >> weight->denominator));
    }
  }
}

template <int width>
void WeightWidth(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
                 const h264_weight_t* weight, int height) {
  Weight(dst, dst_stride, src, src_stride, weight, width, height);
}

// Indexed by width >> 2, so 2 lands at entry 0 and 20 at entry 5.
constexpr h264_weight_fn_t kWeightPlain[6] = {WeightWidth<2>,  WeightWidth<4>,  WeightWidth<8>,
                                              WeightWidth<12>, WeightWidth<16>, WeightWidth<20>};

// A pure offset has simpler kernels. The constants serve the fast ones and are the same for all.
void weight_cache(const h264_mc_functions_t* mc, h264_weight_t* weight) {
  // At this scale the product shifts back to the sample itself and only the offset is left. Even
  // an offset of 0 sets weight_fn, so a plane meant to stay unweighted must not be passed in.
  if (weight->scale == 1 << weight->denominator) {
    weight->weight_fn = weight->offset < 0 ? mc->offsetsub : mc->offsetadd;
    // Sixteen bytes of the magnitude; the sign is in the choice of kernel. -128 becomes 128, which
    // still fits an unsigned byte.
    std::memset(weight->cache_a, std::abs(weight->offset), sizeof(weight->cache_a));
    std::memset(weight->cache_b, 0, sizeof(weight->cache_b));
    return;
  }
  weight->weight_fn = mc->weight;
  const int rounding = weight->denominator > 0 ? 1 << (weight->denominator - 1) : 0;
  // Moved in front of the shift, the offset is a multiple of the divisor and leaves the rounding
  // alone. The extremes, -128 * 128 + 64 and 127 * 128 + 64, fit 16 bits.
  const int offset = weight->offset * (1 << weight->denominator) + rounding;
  std::fill_n(weight->cache_a, 8, static_cast<int16_t>(weight->scale));
  std::fill_n(weight->cache_b, 8, static_cast<int16_t>(offset));
}

void Copy(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride, int width,
          int height) {
  for (int y = 0; y < height; ++y, dst += dst_stride, src += src_stride) {
    std::memcpy(dst, src, width);
  }
}

template <int width>
void CopyWidth(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
               int height) {
  Copy(dst, dst_stride, src, src_stride, width, height);
}

const uint8_t* get_ref(uint8_t* dst, ptrdiff_t* dst_stride, const uint8_t* const planes[4],
                       ptrdiff_t src_stride, int mvx, int mvy, int width, int height,
                       const h264_weight_t* weight) {
  const LumaSource source(planes, src_stride, mvx, mvy);
  const uint8_t* src = source.first;
  if (const uint8_t* src2 = source.second) {
    uint8_t* row = dst;
    for (int y = 0; y < height; ++y, row += *dst_stride, src += src_stride, src2 += src_stride) {
      for (int x = 0; x < width; ++x) row[x] = static_cast<uint8_t>((src[x] + src2[x] + 1) >> 1);
    }
    // Weights the finished mean in place; weighting the two planes first would round and clip
    // twice.
    if (weight->weight_fn) Weight(dst, *dst_stride, dst, *dst_stride, weight, width, height);
    return dst;
  }
  if (weight->weight_fn) {
    Weight(dst, *dst_stride, src, src_stride, weight, width, height);
    return dst;
  }
  *dst_stride = src_stride;
  return src;
}

void mc_luma(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* const planes[4],
             ptrdiff_t src_stride, int mvx, int mvy, int width, int height,
             const h264_weight_t* weight) {
  // get_ref may replace the stride, and the copy below needs both.
  ptrdiff_t stride = dst_stride;
  const uint8_t* const block =
      get_ref(dst, &stride, planes, src_stride, mvx, mvy, width, height, weight);
  if (block != dst) Copy(dst, dst_stride, block, stride, width, height);
}

void mc_chroma(uint8_t* dst_u, uint8_t* dst_v, ptrdiff_t dst_stride, const uint8_t* src,
               ptrdiff_t src_stride, int mvx, int mvy, int width, int height) {
  // The shift rounds down and the mask keeps the rest positive: -3 is pair -1 plus 5 eighths.
  src += (mvy >> 3) * src_stride + (mvx >> 3) * 2;
  const int dx = mvx & 7;
  const int dy = mvy & 7;
  // The four weights add up to 64, so the result needs no clipping: dx 2 and dy 4 give 24, 8, 24
  // and 8.
  const int a = (8 - dx) * (8 - dy);
  const int b = dx * (8 - dy);
  const int c = (8 - dx) * dy;
  const int d = dx * dy;
  for (int y = 0; y < height; ++y, dst_u += dst_stride, dst_v += dst_stride, src += src_stride) {
    // Read even when dy is 0, so the row below the block must be valid, as must the pair to its
    // right.
    const uint8_t* const below = src + src_stride;
    const auto sample = [=](int i) {
      const int sum = a * src[i] + b * src[i + 2] + c * below[i] + d * below[i + 2];
      return static_cast<uint8_t>((sum + 32) >> 6);
    };
    for (int x = 0; x < width; ++x) {
      dst_u[x] = sample(2 * x);
      dst_v[x] = sample(2 * x + 1);
    }
  }
}

template <int width, int height>
void Average(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src1, ptrdiff_t stride1,
             const uint8_t* src2, ptrdiff_t stride2, int weight) {
  for (int y = 0; y < height; ++y, dst += dst_stride, src1 += stride1, src2 += stride2) {
    for (int x = 0; x < width; ++x) {
      // Weights outside 0..64 extrapolate, hence the clip: 128 with samples 200 and 100 gives 300,
      // stored as 255.
      dst[x] = Clip((src1[x] * weight + src2[x] * (64 - weight) + 32) >> 6);
    }
  }
}

// Empty functions keep the entries callable without a test for null.
void PrefetchNothing(const uint8_t*, ptrdiff_t, const uint8_t*, ptrdiff_t, int) {}
void PrefetchNoReference(const uint8_t*, ptrdiff_t, int) {}

}  // namespace

void h264_mc_init(h264_mc_functions_t* table, CpuFeatures features) {
  *table = {};
  table->mc_luma = mc_luma;
  table->get_ref = get_ref;
  table->mc_chroma = mc_chroma;
  table->avg[PIXEL_16x16] = Average<16, 16>;
  table->avg[PIXEL_16x8] = Average<16, 8>;
  table->avg[PIXEL_8x16] = Average<8, 16>;
  table->avg[PIXEL_8x8] = Average<8, 8>;
  table->avg[PIXEL_8x4] = Average<8, 4>;
  table->avg[PIXEL_4x8] = Average<4, 8>;
  table->avg[PIXEL_4x4] = Average<4, 4>;
  table->avg[PIXEL_4x16] = Average<4, 16>;
  table->avg[PIXEL_4x2] = Average<4, 2>;
  table->avg[PIXEL_2x8] = Average<2, 8>;
  table->avg[PIXEL_2x4] = Average<2, 4>;
  table->avg[PIXEL_2x2] = Average<2, 2>;
  table->copy[PIXEL_16x16] = CopyWidth<16>;
  table->copy[PIXEL_8x8] = CopyWidth<8>;
  table->copy[PIXEL_4x4] = CopyWidth<4>;
  table->copy_16x16_unaligned = CopyWidth<16>;
  table->prefetch_fenc_420 = PrefetchNothing;
  table->prefetch_fenc_422 = PrefetchNothing;
  table->prefetch_ref = PrefetchNoReference;
  // One table fills three roles because Weight works from scale, offset and denominator and
  // ignores the caches.
  table->weight = kWeightPlain;
  table->offsetadd = kWeightPlain;
  table->offsetsub = kWeightPlain;
  table->weight_cache = weight_cache;
  h264_mc_init_copies(table);
  h264_mc_init_half_samples(table);
  h264_mc_init_lookahead(table);
  // From here on later calls win, so the order runs from the oldest instruction set to the newest.
  // Entries that a step does not set keep their earlier kernel.
  if (features & kCpuSse2) {
    h264_mc_init_sse2(table);
    h264_planes_init_sse2(table);
    h264_copies_init_sse2(table);
  }
  if (features & kCpuSsse3) {
    h264_mc_init_ssse3(table);
    h264_planes_init_ssse3(table);
  }
  if (features & kCpuAvx2) h264_planes_init_avx2(table);
}

}  // namespace OrvanRTC
