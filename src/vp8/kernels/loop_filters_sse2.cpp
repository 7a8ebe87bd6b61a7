// The loop filter's edges with SSE2, 16 lines at a time: those of luma, or 8 of U and 8 of V.
#include "common/simd.h"
#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Filters 16 lines across an edge at once, with masks in place of the branches of a line-by-line
// filter. LumaRows and ChromaRows find the samples, and Lines holds them with one register for
// each distance from the edge. For a horizontal edge the rows are loaded as they are; for a
// vertical one LoadColumns transposes the lines and StoreColumns turns them back. Between loading
// and storing, the Apply of SimpleEdge, InnerEdge or MacroblockEdge computes the new samples, and
// lines that fail the limits get a filter of 0, which leaves them as they were.
__m128i Limit(const uint8_t* limit) { return Load16(limit); }  // 16 times the same

// Of the two saturating differences at least one is 0, so their OR is the absolute difference: 10
// and 13 give 0 | 3 = 3.
__m128i Distance(__m128i a, __m128i b) {
  return _mm_or_si128(_mm_subs_epu8(a, b), _mm_subs_epu8(b, a));
}

// All ones where the value is at most the limit.
__m128i Within(__m128i value, __m128i limit) {
  // SSE2 compares bytes only as signed numbers. The saturating subtraction avoids that, being 0
  // exactly when the unsigned value does not exceed the limit.
  return _mm_cmpeq_epi8(_mm_subs_epu8(value, limit), _mm_setzero_si128());
}

// Flipping the top bit maps 0..255 to -128..127 and is its own inverse, so the same function
// converts back before storing.
__m128i Signed(__m128i samples) { return _mm_xor_si128(samples, _mm_set1_epi8(-128)); }

// Bytes with a sign, shifted.
template <int shift>
__m128i ShiftRight(__m128i bytes) {
  // SSE2 has no shift for bytes. Doubling a byte puts it in the upper half of a 16-bit lane, from
  // where the arithmetic shift drops the copy and extends the sign: -5 shifted by 3 gives -1.
  const __m128i low = _mm_srai_epi16(_mm_unpacklo_epi8(bytes, bytes), 8 + shift);
  const __m128i high = _mm_srai_epi16(_mm_unpackhi_epi8(bytes, bytes), 8 + shift);
  return _mm_packs_epi16(low, high);
}

// The samples across 16 lines: p[0] and q[0] stand at the edge.
struct Lines {
  // The index grows away from the edge. p[3] and q[3] serve only the interior mask and are not
  // changed.
  __m128i p[4], q[4];
};

__m128i EdgeMask(const Lines& s, const uint8_t* edge_limit) {
  const __m128i near = Distance(s.p[0], s.q[0]);
  // The 16-bit shift moves the lowest bit of the upper byte into the top of the lower one; the AND
  // with 127 removes it.
  const __m128i far =
      _mm_and_si128(_mm_srli_epi16(Distance(s.p[1], s.q[1]), 1), _mm_set1_epi8(127));
  // The additions must saturate: a distance of 200 doubled would wrap to 144 and could pass the
  // limit.
  return Within(_mm_adds_epu8(_mm_adds_epu8(near, near), far), Limit(edge_limit));
}

__m128i InteriorMask(const Lines& s, const uint8_t* interior_limit) {
  // The largest of the six differences is within the limit exactly when all are, so one comparison
  // is enough.
  __m128i largest = _mm_setzero_si128();
  for (int i = 0; i < 3; ++i) {
    largest = _mm_max_epu8(largest, Distance(s.p[i + 1], s.p[i]));
    largest = _mm_max_epu8(largest, Distance(s.q[i + 1], s.q[i]));
  }
  return Within(largest, Limit(interior_limit));
}

// All ones where neither difference exceeds the threshold, the opposite sense of HasHighVariance
// in the plain form.
__m128i LowVariance(const Lines& s, const uint8_t* threshold) {
  return Within(_mm_max_epu8(Distance(s.p[1], s.p[0]), Distance(s.q[1], s.q[0])), Limit(threshold));
}

// `outer` + 3 * (q0 - p0), all signed.
__m128i Filter(__m128i outer, __m128i p0, __m128i q0) {
  // `outer` must come first. With outer = -100 and a step of 60 the sums are -40, 20 and 80; three
  // steps added first would saturate at 127 and end at 27.
  const __m128i step = _mm_subs_epi8(q0, p0);
  return _mm_adds_epi8(_mm_adds_epi8(_mm_adds_epi8(outer, step), step), step);
}

// Moves signed p0 and q0 towards each other; returns the change of q0.
__m128i Approach(__m128i filter, __m128i* p0, __m128i* q0) {
  // A filter of 0 gives (0 + 4) >> 3 = 0 and (0 + 3) >> 3 = 0. The callers rely on this: clearing
  // the filter in a lane is what leaves p0 and q0 there unchanged.
  const __m128i q_change = ShiftRight<3>(_mm_adds_epi8(filter, _mm_set1_epi8(4)));
  const __m128i p_change = ShiftRight<3>(_mm_adds_epi8(filter, _mm_set1_epi8(3)));
  *q0 = _mm_subs_epi8(*q0, q_change);
  *p0 = _mm_adds_epi8(*p0, p_change);
  return q_change;
}

struct SimpleEdge {
  // FilterHorizontalEdge stores just this many rows on each side, so it has to cover all that
  // Apply changes.
  static constexpr int kChanged = 1;  // samples on each side
  const uint8_t* edge_limit;

  void Apply(Lines* s) const {
    const __m128i mask = EdgeMask(*s, edge_limit);
    __m128i p0 = Signed(s->p[0]), q0 = Signed(s->q[0]);
    const __m128i outer = _mm_subs_epi8(Signed(s->p[1]), Signed(s->q[1]));
    Approach(_mm_and_si128(Filter(outer, p0, q0), mask), &p0, &q0);
    s->p[0] = Signed(p0);
    s->q[0] = Signed(q0);
  }
};

struct InnerEdge {
  static constexpr int kChanged = 2;
  const vp8_loop_filter_info* limits;

  void Apply(Lines* s) const {
    // The inner edges take blim for the edge limit, the macroblock edges mblim; the interior limit
    // is the same for both.
    const __m128i mask = _mm_and_si128(EdgeMask(*s, limits->blim), InteriorMask(*s, limits->lim));
    const __m128i low_variance = LowVariance(*s, limits->hev_thr);
    __m128i p0 = Signed(s->p[0]), q0 = Signed(s->q[0]);
    const __m128i p1 = Signed(s->p[1]), q1 = Signed(s->q[1]);
    // Keeps p1 - q1 only where the samples vary much; elsewhere the filter rests on p0 and q0
    // alone.
    const __m128i outer = _mm_andnot_si128(low_variance, _mm_subs_epi8(p1, q1));
    const __m128i change = Approach(_mm_and_si128(Filter(outer, p0, q0), mask), &p0, &q0);
    // Needs no second AND with the mask: where that cleared the filter the change is 0, and (0 +
    // 1) >> 1 is 0 too. A change of 3 gives 2.
    const __m128i half =
        _mm_and_si128(ShiftRight<1>(_mm_adds_epi8(change, _mm_set1_epi8(1))), low_variance);
    s->p[0] = Signed(p0);
    s->q[0] = Signed(q0);
    s->p[1] = Signed(_mm_adds_epi8(p1, half));
    s->q[1] = Signed(_mm_subs_epi8(q1, half));
  }
};

struct MacroblockEdge {
  static constexpr int kChanged = 3;
  const vp8_loop_filter_info* limits;

  void Apply(Lines* s) const {
    const __m128i mask = _mm_and_si128(EdgeMask(*s, limits->mblim), InteriorMask(*s, limits->lim));
    const __m128i low_variance = LowVariance(*s, limits->hev_thr);
    __m128i p[3], q[3];
    for (int i = 0; i < 3; ++i) {
      p[i] = Signed(s->p[i]);
      q[i] = Signed(s->q[i]);
    }
    const __m128i filter = _mm_and_si128(Filter(_mm_subs_epi8(p[1], q[1]), p[0], q[0]), mask);
    // Where the samples vary much only the nearest change; the rest of the filter is 0 there.
    Approach(_mm_andnot_si128(low_variance, filter), &p[0], &q[0]);
    // The filter is split so that a lane is nonzero in at most one part. Where samples vary much,
    // `wide` is 0 and the loop below adds (0 + 63) >> 7 = 0, which keeps what Approach did to p[0]
    // and q[0].
    const __m128i wide = _mm_and_si128(filter, low_variance);
    const __m128i nine = _mm_set1_epi16(9);
    // Bytes are widened with their sign, since the products need 16 bits: 27 * -128 = -3456.
    const __m128i low = _mm_mullo_epi16(_mm_srai_epi16(_mm_unpacklo_epi8(wide, wide), 8), nine);
    const __m128i high = _mm_mullo_epi16(_mm_srai_epi16(_mm_unpackhi_epi8(wide, wide), 8), nine);
    // The rounding term goes in once, as the start of the running sums.
    __m128i low_sum = _mm_set1_epi16(63), high_sum = low_sum;
    // Starts with the farthest samples, which get the smallest weight. A filter of 64 gives 639 >>
    // 7 = 4 for i = 2, then 1215 >> 7 = 9 and 1791 >> 7 = 13 at the edge.
    for (int i = 2; i >= 0; --i) {  // 9, 18 and 27 times the filter
      low_sum = _mm_add_epi16(low_sum, low);
      high_sum = _mm_add_epi16(high_sum, high);
      const __m128i change =
          _mm_packs_epi16(_mm_srai_epi16(low_sum, 7), _mm_srai_epi16(high_sum, 7));
      s->p[i] = Signed(_mm_adds_epi8(p[i], change));
      s->q[i] = Signed(_mm_subs_epi8(q[i], change));
    }
  }
};

// One plane of 16 lines, or two of 8.
struct LumaRows {
  uint8_t* at;  // first sample behind the edge
  ptrdiff_t stride;

  // Negative rows lie before the edge: row -1 is p[0], row 0 is q[0].
  __m128i Load(int row) const { return Load16(at + row * stride); }
  void Store(int row, __m128i samples) const { Store16(at + row * stride, samples); }
  uint8_t* Line(int i) const { return at + i * stride; }
};

struct ChromaRows {
  uint8_t* u;
  uint8_t* v;
  ptrdiff_t stride;

  __m128i Load(int row) const {
    // U fills the lower half and V the upper; Store and Line keep to the same order.
    return _mm_unpacklo_epi64(Load8(u + row * stride), Load8(v + row * stride));
  }
  void Store(int row, __m128i samples) const {
    Store8(u + row * stride, samples);
    Store8(v + row * stride, _mm_unpackhi_epi64(samples, samples));
  }
  uint8_t* Line(int i) const { return i < 8 ? u + i * stride : v + (i - 8) * stride; }
};

template <typename Rows, typename Edge>
void FilterHorizontalEdge(const Rows& rows, const Edge& edge) {
  Lines s;
  // All eight rows are read before any is written, so four rows on each side must be readable.
  for (int i = 0; i < 4; ++i) {
    s.p[i] = rows.Load(-1 - i);
    s.q[i] = rows.Load(i);
  }
  edge.Apply(&s);
  for (int i = 0; i < Edge::kChanged; ++i) {
    rows.Store(-1 - i, s.p[i]);
    rows.Store(i, s.q[i]);
  }
}

// Eight lines of 8 samples, from both halves of each register, become 8 registers of 16 samples.
struct Columns {
  // column[3] down to column[0] are p[0] to p[3], column[4] to column[7] are q[0] to q[3].
  __m128i column[8];
};

template <typename Rows>
Columns LoadColumns(const Rows& rows) {
  __m128i pairs[8];  // lines i and i + 8
  for (int i = 0; i < 8; ++i) {
    // Starting 4 before the edge, the 8 bytes of a line run from p3 to q3.
    pairs[i] = _mm_unpacklo_epi8(Load8(rows.Line(i) - 4), Load8(rows.Line(i + 8) - 4));
  }
  // Three more steps put lines side by side: i and i + 4, then i and i + 2, then i and i + 1.
  __m128i fours[8], twos[8];
  for (int i = 0; i < 4; ++i) {
    // Now lines i, i + 4, i + 8 and i + 12 stand together: columns 0 to 3 in fours[i], columns 4
    // to 7 in fours[i + 4].
    fours[i] = _mm_unpacklo_epi8(pairs[i], pairs[i + 4]);
    fours[i + 4] = _mm_unpackhi_epi8(pairs[i], pairs[i + 4]);
  }
  for (int half = 0; half < 8; half += 4) {
    for (int i = 0; i < 2; ++i) {
      twos[half + 2 * i] = _mm_unpacklo_epi8(fours[half + i], fours[half + i + 2]);
      twos[half + 2 * i + 1] = _mm_unpackhi_epi8(fours[half + i], fours[half + i + 2]);
    }
  }
  Columns result;
  for (int half = 0; half < 8; half += 4) {
    for (int i = 0; i < 2; ++i) {
      result.column[half + 2 * i] = _mm_unpacklo_epi8(twos[half + i], twos[half + i + 2]);
      result.column[half + 2 * i + 1] = _mm_unpackhi_epi8(twos[half + i], twos[half + i + 2]);
    }
  }
  return result;
}

template <typename Rows>
void StoreColumns(const Rows& rows, const Columns& columns) {
  const __m128i* const c = columns.column;
  // The way back: bytes, then pairs, then groups of four are interleaved until 8 neighbouring
  // samples of a line are together.
  for (int half = 0; half < 2; ++half) {  // lines 0 to 7, 8 to 15
    const auto interleave = [half](__m128i a, __m128i b) {
      return half ? _mm_unpackhi_epi8(a, b) : _mm_unpacklo_epi8(a, b);
    };
    const __m128i c01 = interleave(c[0], c[1]), c23 = interleave(c[2], c[3]);
    const __m128i c45 = interleave(c[4], c[5]), c67 = interleave(c[6], c[7]);
    const __m128i left[2] = {_mm_unpacklo_epi16(c01, c23), _mm_unpackhi_epi16(c01, c23)};
    const __m128i right[2] = {_mm_unpacklo_epi16(c45, c67), _mm_unpackhi_epi16(c45, c67)};
    for (int i = 0; i < 2; ++i) {
      const __m128i lines[2] = {_mm_unpacklo_epi32(left[i], right[i]),
                                _mm_unpackhi_epi32(left[i], right[i])};
      for (int k = 0; k < 2; ++k) {
        uint8_t* const first = rows.Line(8 * half + 4 * i + 2 * k) - 4;
        uint8_t* const second = rows.Line(8 * half + 4 * i + 2 * k + 1) - 4;
        Store8(first, lines[k]);
        Store8(second, _mm_unpackhi_epi64(lines[k], lines[k]));
      }
    }
  }
}

template <typename Rows, typename Edge>
void FilterVerticalEdge(const Rows& rows, const Edge& edge) {
  Columns columns = LoadColumns(rows);
  Lines s;
  for (int i = 0; i < 4; ++i) {
    s.p[i] = columns.column[3 - i];
    s.q[i] = columns.column[4 + i];
  }
  edge.Apply(&s);
  // Unlike the horizontal case, all eight columns go back, the unchanged ones with the values
  // loaded. Nothing else may write these samples in the meantime.
  for (int i = 0; i < 4; ++i) {
    columns.column[3 - i] = s.p[i];
    columns.column[4 + i] = s.q[i];
  }
  StoreColumns(rows, columns);
}

void LeftEdge(uint8_t* y, uint8_t* u, uint8_t* v, int y_stride, int uv_stride,
              const vp8_loop_filter_info* limits) {
  FilterVerticalEdge(LumaRows{y, y_stride}, MacroblockEdge{limits});
  // U and V share the registers, so whoever passes u must pass v as well; only u is tested.
  if (u) FilterVerticalEdge(ChromaRows{u, v, uv_stride}, MacroblockEdge{limits});
}

void TopEdge(uint8_t* y, uint8_t* u, uint8_t* v, int y_stride, int uv_stride,
             const vp8_loop_filter_info* limits) {
  FilterHorizontalEdge(LumaRows{y, y_stride}, MacroblockEdge{limits});
  if (u) FilterHorizontalEdge(ChromaRows{u, v, uv_stride}, MacroblockEdge{limits});
}

void InnerVerticalEdges(uint8_t* y, uint8_t* u, uint8_t* v, int y_stride, int uv_stride,
                        const vp8_loop_filter_info* limits) {
  // The edges depend on each other: the one at 8 reads samples 4 and 5, which the one at 4 may
  // have changed.
  for (int x = 4; x < 16; x += 4) {
    FilterVerticalEdge(LumaRows{y + x, y_stride}, InnerEdge{limits});
  }
  if (u) FilterVerticalEdge(ChromaRows{u + 4, v + 4, uv_stride}, InnerEdge{limits});
}

void InnerHorizontalEdges(uint8_t* y, uint8_t* u, uint8_t* v, int y_stride, int uv_stride,
                          const vp8_loop_filter_info* limits) {
  for (int row = 4; row < 16; row += 4) {
    FilterHorizontalEdge(LumaRows{y + row * y_stride, y_stride}, InnerEdge{limits});
  }
  if (u) {
    FilterHorizontalEdge(ChromaRows{u + 4 * uv_stride, v + 4 * uv_stride, uv_stride},
                         InnerEdge{limits});
  }
}

void SimpleLeftEdge(uint8_t* y, int stride, const uint8_t* limit) {
  // `limit` must point to 16 equal bytes, as the whole register is loaded from it.
  FilterVerticalEdge(LumaRows{y, stride}, SimpleEdge{limit});
}
void SimpleTopEdge(uint8_t* y, int stride, const uint8_t* limit) {
  FilterHorizontalEdge(LumaRows{y, stride}, SimpleEdge{limit});
}
void SimpleInnerVerticalEdges(uint8_t* y, int stride, const uint8_t* limit) {
  for (int x = 4; x < 16; x += 4) {
    FilterVerticalEdge(LumaRows{y + x, stride}, SimpleEdge{limit});
  }
}
void SimpleInnerHorizontalEdges(uint8_t* y, int stride, const uint8_t* limit) {
  for (int row = 4; row < 16; row += 4) {
    FilterHorizontalEdge(LumaRows{y + row * stride, stride}, SimpleEdge{limit});
  }
}

}  // namespace

void vp8_init_loop_filters_sse2(vp8_kernel_table* table) {
  table->loop_filter_mbv = LeftEdge;
  table->loop_filter_bv = InnerVerticalEdges;
  table->loop_filter_mbh = TopEdge;
  table->loop_filter_bh = InnerHorizontalEdges;
  table->loop_filter_simple_mbv = SimpleLeftEdge;
  table->loop_filter_simple_bv = SimpleInnerVerticalEdges;
  table->loop_filter_simple_mbh = SimpleTopEdge;
  table->loop_filter_simple_bh = SimpleInnerHorizontalEdges;
}

}  // namespace OrvanRTC
