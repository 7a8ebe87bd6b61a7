// Edge filters for 16 lines at once. Samples of one distance from the edge share a register, so
// vertical edges are turned first and turned back.
#include "h264_encoder/kernels/deblock.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// Filters 16 lines together, with the same arithmetic as the plain forms. A register of Samples
// has one sample of each line, all at the same distance from the edge. Rows beside a horizontal
// edge load that way directly; around a vertical edge the rows are rearranged, filtered and put
// back. Conditions on a line become byte masks, and a line that fails gets limit 0 or its old
// samples. The strengths of 16 blocks are likewise found together, in block order, and turned once
// for vertical edges.
__m128i Bytes(int value) { return _mm_set1_epi8(static_cast<char>(value)); }

__m128i Difference(__m128i a, __m128i b) {
  // Unsigned saturation makes one of the two differences 0, so the other remains: for 3 and 10 it
  // is 0 | 7 = 7.
  return _mm_or_si128(_mm_subs_epu8(a, b), _mm_subs_epu8(b, a));
}

// All ones where |a - b| < limit, which is above 0.
__m128i IsNear(__m128i a, __m128i b, int limit) {
  // With limit 4, a difference of 3 minus 3 leaves 0 and counts as near, while 4 leaves 1. A limit
  // of 0 would turn into 255 and make everything near.
  return _mm_cmpeq_epi8(_mm_subs_epu8(Difference(a, b), Bytes(limit - 1)), _mm_setzero_si128());
}

// The mask must have bytes of all ones or all zeros, as the comparisons give them.
__m128i Select(__m128i mask, __m128i yes, __m128i no) {
  return _mm_or_si128(_mm_and_si128(mask, yes), _mm_andnot_si128(mask, no));
}

// One limit for each quarter of the lines.
__m128i LoadLimits(const int8_t tc[4]) {
  // Entries a b c d become aabbccdd and then aaaabbbbccccdddd, four lines for each.
  __m128i limits = Load4(tc);
  limits = _mm_unpacklo_epi8(limits, limits);
  return _mm_unpacklo_epi16(limits, limits);
}

// The filters change the members in place, and the caller stores those it needs. Byte i of all
// registers belongs to line i.
struct Samples {
  __m128i p3, p2, p1, p0, q0, q1, q2, q3;

  __m128i IsSmooth(int alpha, int beta) const {
    return _mm_and_si128(IsNear(p0, q0, alpha),
                         _mm_and_si128(IsNear(p1, p0, beta), IsNear(q1, q0, beta)));
  }

  // Moves both samples at the edge towards each other, by no more than the limit.
  void FilterMiddle(__m128i limit) {
    const __m128i zero = _mm_setzero_si128();
    const auto delta = [](__m128i a1, __m128i a0, __m128i b0, __m128i b1) {
      // Words are needed here: four times a difference of bytes reaches 1020 either way.
      const __m128i step = _mm_slli_epi16(_mm_sub_epi16(b0, a0), 2);
      const __m128i sum =
          _mm_add_epi16(_mm_add_epi16(step, _mm_sub_epi16(a1, b1)), _mm_set1_epi16(4));
      return _mm_srai_epi16(sum, 3);
    };
    const __m128i low = delta(_mm_unpacklo_epi8(p1, zero), _mm_unpacklo_epi8(p0, zero),
                              _mm_unpacklo_epi8(q0, zero), _mm_unpacklo_epi8(q1, zero));
    const __m128i high = delta(_mm_unpackhi_epi8(p1, zero), _mm_unpackhi_epi8(p0, zero),
                               _mm_unpackhi_epi8(q0, zero), _mm_unpackhi_epi8(q1, zero));
    // The signed delta is split into an upward and a downward part, because bytes have no room for
    // the sign. Packing makes negative words 0: a delta of -3 with limit 2 gives up 0 and down 2,
    // so p0 falls by 2 and q0 rises by 2.
    const __m128i up = _mm_min_epu8(_mm_packus_epi16(low, high), limit);
    const __m128i down =
        _mm_min_epu8(_mm_packus_epi16(_mm_sub_epi16(zero, low), _mm_sub_epi16(zero, high)), limit);
    // One of the two parts is 0 in each byte, and saturation does the clipping to 0..255.
    p0 = _mm_subs_epu8(_mm_adds_epu8(p0, up), down);
    q0 = _mm_adds_epu8(_mm_subs_epu8(q0, up), down);
  }

  void FilterLuma(int alpha, int beta, const int8_t tc[4]) {
    const __m128i limits = LoadLimits(tc);
    const __m128i filtered =
        _mm_and_si128(IsSmooth(alpha, beta), _mm_cmpgt_epi8(limits, Bytes(-1)));
    // Lines that are not filtered get 0. Left at -1, their limit would be taken for 255 by the
    // unsigned minimum.
    const __m128i limit = _mm_and_si128(limits, filtered);
    const __m128i near_p = _mm_and_si128(IsNear(p2, p0, beta), filtered);
    const __m128i near_q = _mm_and_si128(IsNear(q2, q0, beta), filtered);
    // This average rounds up, which is exactly (p0 + q0 + 1) >> 1. It has to be taken before
    // FilterMiddle changes both samples.
    const __m128i middle = _mm_avg_epu8(p0, q0);
    const __m128i new_p1 = Towards(p1, p2, middle, _mm_and_si128(limit, near_p));
    const __m128i new_q1 = Towards(q1, q2, middle, _mm_and_si128(limit, near_q));
    // A mask byte is -1, so subtracting it adds 1: limit 1 with two flat sides becomes 3. Both
    // masks were cut down to filtered lines, so a limit of 0 stays 0 elsewhere.
    FilterMiddle(_mm_sub_epi8(_mm_sub_epi8(limit, near_p), near_q));
    // Stored after FilterMiddle, which needs the old p1 and q1 for its delta.
    p1 = new_p1;
    q1 = new_q1;
  }

  void FilterChroma(int alpha, int beta, const int8_t tc[4]) {
    const __m128i limits = LoadLimits(tc);
    const __m128i filtered =
        _mm_and_si128(IsSmooth(alpha, beta), _mm_cmpgt_epi8(limits, _mm_setzero_si128()));
    // Limits of 0 or less are masked to 0, and such lines do not move.
    FilterMiddle(_mm_and_si128(limits, filtered));
  }

  void FilterLumaIntra(int alpha, int beta) {
    const __m128i filtered = IsSmooth(alpha, beta);
    // Includes the smoothness test, so the flat masks built from it lie within filtered.
    const __m128i small_step = _mm_and_si128(IsNear(p0, q0, (alpha >> 2) + 2), filtered);
    // The first call overwrites p0 and p1, but the q side needs their old values.
    const __m128i old_p0 = p0;
    const __m128i old_p1 = p1;
    FilterSideIntra(filtered, _mm_and_si128(IsNear(p2, p0, beta), small_step), p3, p2, p1, p0, q0,
                    q1);
    FilterSideIntra(filtered, _mm_and_si128(IsNear(q2, q0, beta), small_step), q3, q2, q1, q0,
                    old_p0, old_p1);
  }

  void FilterChromaIntra(int alpha, int beta) {
    const __m128i filtered = IsSmooth(alpha, beta);
    const __m128i new_p0 = NearMean(p1, p0, q1);
    const __m128i new_q0 = NearMean(q1, q0, p1);
    // Means are computed for all 16 bytes, and the mask then keeps the old ones where the line is
    // not smooth.
    p0 = Select(filtered, new_p0, p0);
    q0 = Select(filtered, new_q0, q0);
  }

 private:
  // The mean of the sample beyond and the middle of the edge, within the limit around a1.
  static __m128i Towards(__m128i a1, __m128i a2, __m128i middle, __m128i limit) {
    // The average instruction rounds up, so 1 is taken off when the sum is odd: 10 and 13 give 12,
    // then 11.
    const __m128i odd = _mm_and_si128(_mm_xor_si128(a2, middle), Bytes(1));
    const __m128i mean = _mm_sub_epi8(_mm_avg_epu8(a2, middle), odd);  // rounded down
    // Bounds are saturated instead of clipping afterwards. With limit 0 both equal a1, so the
    // sample stays.
    return _mm_min_epu8(_mm_max_epu8(mean, _mm_subs_epu8(a1, limit)), _mm_adds_epu8(a1, limit));
  }

  // (2 * a1 + a0 + b1 + 2) >> 2
  static __m128i NearMean(__m128i a1, __m128i a0, __m128i b1) {
    // The inner mean must round down for the outer one to come out right. For a1 = 10, a0 = 11, b1
    // = 14 it is 12, and the result (10 + 12 + 1) >> 1 = 11 equals 47 >> 2; an inner 13 would give
    // 12.
    const __m128i odd = _mm_and_si128(_mm_xor_si128(a0, b1), Bytes(1));
    return _mm_avg_epu8(a1, _mm_sub_epi8(_mm_avg_epu8(a0, b1), odd));
  }

  // One side of a strong edge: three samples where it is flat, else one.
  static void FilterSideIntra(__m128i filtered, __m128i flat, __m128i a3, __m128i& a2, __m128i& a1,
                              __m128i& a0, __m128i b0, __m128i b1) {
    const __m128i zero = _mm_setzero_si128();
    __m128i new0[2];
    __m128i new1[2];
    __m128i new2[2];
    // 16 lines take two registers of words, as sums go up to 8 * 255 + 4 = 2044.
    for (int half = 0; half < 2; ++half) {
      const auto words = [=](__m128i bytes) {
        return half ? _mm_unpackhi_epi8(bytes, zero) : _mm_unpacklo_epi8(bytes, zero);
      };
      const auto add = [](__m128i x, __m128i y) { return _mm_add_epi16(x, y); };
      const __m128i w2 = words(a2);
      // The 2 is the rounding for the mean of four. Doubled with the rest of the sum it becomes
      // the 4 that a division by 8 needs.
      const __m128i sum = add(add(words(a1), words(a0)), add(words(b0), _mm_set1_epi16(2)));
      const __m128i sum_of_4 = add(sum, w2);
      new1[half] = _mm_srli_epi16(sum_of_4, 2);
      new0[half] = _mm_srli_epi16(add(add(sum, sum), add(w2, words(b1))), 3);
      const __m128i outer = add(words(a3), w2);
      // sum_of_4 has a2 once and the doubled outer adds it twice more, which makes the weight 3.
      // The rounding is raised from 2 to 4.
      new2[half] = _mm_srli_epi16(add(add(sum_of_4, _mm_set1_epi16(2)), add(outer, outer)), 3);
    }
    // Has to be taken before a0 and a1 are replaced, since these are references to the caller's
    // registers.
    const __m128i weak = NearMean(a1, a0, b1);
    // flat lies within filtered, so a byte gets the long filter, else the short one, else its old
    // value.
    a0 = Select(flat, _mm_packus_epi16(new0[0], new0[1]), Select(filtered, weak, a0));
    a1 = Select(flat, _mm_packus_epi16(new1[0], new1[1]), a1);
    a2 = Select(flat, _mm_packus_epi16(new2[0], new2[1]), a2);
  }
};

// Interleaves the first half of the registers with the second. Four times, 16 rows of 8 bytes have
// become 8 columns.
void Interleave(__m128i (&r)[8]) {
  // A step rotates the 7-bit position of a byte, register number before byte number, left by one.
  // Seven steps therefore bring everything back to its place.
  __m128i out[8];
  for (int i = 0; i < 4; ++i) {
    out[2 * i] = _mm_unpacklo_epi8(r[i], r[i + 4]);
    out[2 * i + 1] = _mm_unpackhi_epi8(r[i], r[i + 4]);
  }
  for (int i = 0; i < 8; ++i) r[i] = out[i];
}

// Turns 16 rows around a vertical edge, lets the filter work, and turns them back.
template <typename Filter>
void FilterVerticalLuma(uint8_t* pix, ptrdiff_t stride, const Filter& filter) {
  // Four samples on each side, which fill p3 to q3.
  uint8_t* const rows = pix - 4;
  __m128i r[8];
  // Rows 2 * i and 2 * i + 1 share register i, the arrangement from which four steps lead to whole
  // columns in row order.
  for (int i = 0; i < 8; ++i) r[i] = LoadRows8(rows + 2 * i * stride, stride);
  for (int step = 0; step < 4; ++step) Interleave(r);
  Samples s = {r[0], r[1], r[2], r[3], r[4], r[5], r[6], r[7]};
  filter(s);
  __m128i back[8] = {s.p3, s.p2, s.p1, s.p0, s.q0, s.q1, s.q2, s.q3};
  // Four steps were made on the way in, so three more complete the seven.
  for (int step = 0; step < 3; ++step) Interleave(back);
  for (int i = 0; i < 8; ++i) {
    // All 8 bytes of a row are written back, including p3 and q3, which the filters leave
    // unchanged.
    Store8(rows + 2 * i * stride, back[i]);
    Store8(rows + (2 * i + 1) * stride, _mm_unpackhi_epi64(back[i], back[i]));
  }
}

void VerticalLuma(uint8_t* pix, ptrdiff_t stride, int alpha, int beta, const int8_t tc[4]) {
  FilterVerticalLuma(pix, stride, [=](Samples& s) { s.FilterLuma(alpha, beta, tc); });
}

void VerticalLumaIntra(uint8_t* pix, ptrdiff_t stride, int alpha, int beta) {
  FilterVerticalLuma(pix, stride, [=](Samples& s) { s.FilterLumaIntra(alpha, beta); });
}

void HorizontalLuma(uint8_t* pix, ptrdiff_t stride, int alpha, int beta, const int8_t tc[4]) {
  // FilterLuma does not look at p3 and q3, so no rows are loaded for them. It changes two samples
  // on each side, hence four stores.
  const __m128i unread = _mm_setzero_si128();
  Samples s = {
      unread,      Load16(pix - 3 * stride), Load16(pix - 2 * stride), Load16(pix - stride),
      Load16(pix), Load16(pix + stride),     Load16(pix + 2 * stride), unread};
  s.FilterLuma(alpha, beta, tc);
  Store16(pix - 2 * stride, s.p1);
  Store16(pix - stride, s.p0);
  Store16(pix, s.q0);
  Store16(pix + stride, s.q1);
}

void HorizontalLumaIntra(uint8_t* pix, ptrdiff_t stride, int alpha, int beta) {
  Samples s = {Load16(pix - 4 * stride),
               Load16(pix - 3 * stride),
               Load16(pix - 2 * stride),
               Load16(pix - stride),
               Load16(pix),
               Load16(pix + stride),
               Load16(pix + 2 * stride),
               Load16(pix + 3 * stride)};
  s.FilterLumaIntra(alpha, beta);
  // The strong filter reads four rows on each side and changes three.
  Store16(pix - 3 * stride, s.p2);
  Store16(pix - 2 * stride, s.p1);
  Store16(pix - stride, s.p0);
  Store16(pix, s.q0);
  Store16(pix + stride, s.q1);
  Store16(pix + 2 * stride, s.q2);
}

// Chroma reads two samples on each side and writes one.
template <typename Filter>
void FilterHorizontalChroma(uint8_t* pix, ptrdiff_t stride, const Filter& filter) {
  Samples s = {};
  s.p1 = Load16(pix - 2 * stride);
  s.p0 = Load16(pix - stride);
  s.q0 = Load16(pix);
  s.q1 = Load16(pix + stride);
  filter(s);
  Store16(pix - stride, s.p0);
  Store16(pix, s.q0);
}

// 8 rows of four pairs of U and V.
template <typename Filter>
void FilterVerticalChroma(uint8_t* pix, ptrdiff_t stride, const Filter& filter) {
  // Two pairs on each side of the edge, 8 bytes in a row.
  uint8_t* const rows = pix - 4;
  __m128i r[4];
  for (int i = 0; i < 4; ++i) {
    // Moving 16-bit units keeps U and V of a pair together. The byte arithmetic of the filter then
    // treats them as separate lines.
    r[i] = _mm_unpacklo_epi16(Load8(rows + i * stride), Load8(rows + (i + 4) * stride));
  }
  // a gets the pairs for p1 and p0 of rows 0, 2, 4, 6 and c those of rows 1, 3, 5, 7; b and d do
  // the same for q0 and q1.
  const __m128i a = _mm_unpacklo_epi16(r[0], r[2]);
  const __m128i b = _mm_unpackhi_epi16(r[0], r[2]);
  const __m128i c = _mm_unpacklo_epi16(r[1], r[3]);
  const __m128i d = _mm_unpackhi_epi16(r[1], r[3]);
  Samples s = {};
  // The pairs now stand in row order, so four bytes are two rows, which is what one entry of tc
  // covers.
  s.p1 = _mm_unpacklo_epi16(a, c);
  s.p0 = _mm_unpackhi_epi16(a, c);
  s.q0 = _mm_unpacklo_epi16(b, d);
  s.q1 = _mm_unpackhi_epi16(b, d);
  filter(s);
  // p0 and q0 of a row become four neighbouring bytes, rows 0 to 3 in upper and 4 to 7 in lower.
  const __m128i upper = _mm_unpacklo_epi16(s.p0, s.q0);
  const __m128i lower = _mm_unpackhi_epi16(s.p0, s.q0);
  uint8_t* const changed = pix - 2;
  for (int i = 0; i < 4; ++i) {
    // The shuffle needs a constant, so the lane is spelled out for each i. Four bytes are written
    // per row, because p1 and q1 do not change.
    Store4(changed + i * stride, i == 0   ? upper
                                 : i == 1 ? _mm_shuffle_epi32(upper, 1)
                                 : i == 2 ? _mm_shuffle_epi32(upper, 2)
                                          : _mm_shuffle_epi32(upper, 3));
    Store4(changed + (i + 4) * stride, i == 0   ? lower
                                       : i == 1 ? _mm_shuffle_epi32(lower, 1)
                                       : i == 2 ? _mm_shuffle_epi32(lower, 2)
                                                : _mm_shuffle_epi32(lower, 3));
  }
}

void HorizontalChroma(uint8_t* pix, ptrdiff_t stride, int alpha, int beta, const int8_t tc[4]) {
  FilterHorizontalChroma(pix, stride, [=](Samples& s) { s.FilterChroma(alpha, beta, tc); });
}
void HorizontalChromaIntra(uint8_t* pix, ptrdiff_t stride, int alpha, int beta) {
  FilterHorizontalChroma(pix, stride, [=](Samples& s) { s.FilterChromaIntra(alpha, beta); });
}
void VerticalChroma(uint8_t* pix, ptrdiff_t stride, int alpha, int beta, const int8_t tc[4]) {
  FilterVerticalChroma(pix, stride, [=](Samples& s) { s.FilterChroma(alpha, beta, tc); });
}
void VerticalChromaIntra(uint8_t* pix, ptrdiff_t stride, int alpha, int beta) {
  FilterVerticalChroma(pix, stride, [=](Samples& s) { s.FilterChromaIntra(alpha, beta); });
}

constexpr int kFirstBlock = 12;  // of the macroblock in the cache's rows of 8

__m128i LoadBlocks(const void* entries, int first) {
  // Four entries from each of four rows, 8 apart, give one byte per block in row order. With first
  // reduced by 1 or 8, the same bytes describe the left or upper neighbours.
  return LoadRows4(static_cast<const uint8_t*>(entries) + first, 8);
}

// A byte of ones for each of the 16 blocks whose vector is far from that of its neighbour.
__m128i MovesApart(const int16_t (*mv)[2], int neighbour, __m128i limits) {
  __m128i near_rows[4];
  for (int y = 0; y < 4; ++y) {
    const __m128i own = Load16(mv[kFirstBlock + 8 * y]);
    const __m128i other = Load16(mv[kFirstBlock + 8 * y - neighbour]);
    // One difference is the absolute value, the other its negative, and the maximum picks the
    // first. Saturation keeps far vectors from wrapping round to near.
    const __m128i distance = _mm_max_epi16(_mm_subs_epi16(own, other), _mm_subs_epi16(other, own));
    // A vector takes 32 bits, so the test for 0 holds when neither component exceeds its limit.
    near_rows[y] = _mm_cmpeq_epi32(_mm_cmpgt_epi16(distance, limits), _mm_setzero_si128());
  }
  // Signed packing keeps -1 as -1 and 0 as 0, so the masks shrink to bytes in block order.
  const __m128i near_blocks = _mm_packs_epi16(_mm_packs_epi32(near_rows[0], near_rows[1]),
                                              _mm_packs_epi32(near_rows[2], near_rows[3]));
  return _mm_xor_si128(near_blocks, Bytes(-1));
}

__m128i Strengths(const uint8_t* non_zero_count, const int8_t (*ref)[40],
                  const int16_t (*mv)[40][2], int neighbour, __m128i limits, int two_lists) {
  const __m128i coded = _mm_or_si128(LoadBlocks(non_zero_count, kFirstBlock),
                                     LoadBlocks(non_zero_count, kFirstBlock - neighbour));
  __m128i apart = _mm_setzero_si128();
  // The second list is read when two_lists is set, and a difference in either list is enough.
  for (int list = 0; list <= (two_lists != 0); ++list) {
    const __m128i same_reference = _mm_cmpeq_epi8(LoadBlocks(ref[list], kFirstBlock),
                                                  LoadBlocks(ref[list], kFirstBlock - neighbour));
    apart = _mm_or_si128(apart, MovesApart(mv[list], neighbour, limits));
    apart = _mm_or_si128(apart, _mm_xor_si128(same_reference, Bytes(-1)));
  }
  const __m128i not_coded = _mm_cmpeq_epi8(coded, _mm_setzero_si128());
  // Coefficients in either block give 2; otherwise the mask is cut down to 1 or 0.
  return Select(not_coded, _mm_and_si128(apart, Bytes(1)), Bytes(2));
}

void DeblockStrength(const uint8_t* non_zero_count, const int8_t (*ref)[40],
                     const int16_t (*mv)[40][2], uint8_t (*strength)[8][4], int mvy_limit,
                     int two_lists) {
  // The low word is for the horizontal component, the high word for the vertical one. The
  // comparison is for greater, so a limit of 4 is stored as 3.
  const __m128i limits = _mm_set1_epi32(3 | (mvy_limit - 1) << 16);
  __m128i vertical = Strengths(non_zero_count, ref, mv, 1, limits, two_lists);
  // Row by row, but an edge lies between columns.
  for (int step = 0; step < 2; ++step) {
    // Interleaving the two halves rotates the 4-bit index by one; two rounds swap its row and
    // column bits, so byte 4 * row + column moves to 4 * column + row.
    vertical = _mm_unpacklo_epi8(vertical, _mm_unpackhi_epi64(vertical, vertical));
  }
  Store16(strength[0], vertical);
  // With the upper neighbour, row order already is edge by edge. 16 bytes cover the first four
  // edges, and the other four stay as they were.
  Store16(strength[1], Strengths(non_zero_count, ref, mv, 8, limits, two_lists));
}

}  // namespace

// The table must hold the plain forms already: the 4:2:2 chroma entries are not set here and keep
// them.
void h264_deblock_init_sse2(h264_deblock_function_t* table) {
  table->deblock_luma[0] = VerticalLuma;
  table->deblock_luma[1] = HorizontalLuma;
  table->deblock_chroma[1] = HorizontalChroma;
  table->deblock_h_chroma_420 = VerticalChroma;
  table->deblock_luma_intra[0] = VerticalLumaIntra;
  table->deblock_luma_intra[1] = HorizontalLumaIntra;
  table->deblock_chroma_intra[1] = HorizontalChromaIntra;
  table->deblock_h_chroma_420_intra = VerticalChromaIntra;
  table->deblock_strength = DeblockStrength;
}

}  // namespace OrvanRTC
