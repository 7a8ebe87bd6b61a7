/*
 * Carries the four-lane arithmetic that the shared QuantizeSubframe template is written against,
 * here on SSE4.1 registers. A lane holds one path of the quantiser, so one operation advances four
 * paths together. Rows are loaded into Sse41Vector values, combined by the inline operators and
 * stored back, while LaneCopy overwrites one path with another. QuantizeSubframeSse41 instantiates
 * the template with this type, and may run only on a processor that has SSE4.1.
 */
#include <smmintrin.h>

#include "modules/audio_coding/codecs/silk/nsq_subframe.h"

namespace OrvanRTC {
namespace {

struct Sse41Vector {
  __m128i v;

  static Sse41Vector Load(const NsqRow& row) {
    // The aligned load and store fault unless the row starts on a 16-byte boundary.
    return {_mm_load_si128(reinterpret_cast<const __m128i*>(row))};
  }
  static Sse41Vector Set(int32_t value) { return {_mm_set1_epi32(value)}; }
  // In the upper half, so that the upper half of a product is the product shifted right by 16.
  static Sse41Vector Coefficient(int32_t value) { return Set(value << 16); }
  void Store(NsqRow& row) const { _mm_store_si128(reinterpret_cast<__m128i*>(row), v); }

  struct LaneCopy {
    // Builds the byte shuffle once so that it can be applied to many rows. Lanes other than `to`
    // select themselves and stay as they are. With to = 1 and from = 3, lane 1 gets 0x0F0E0D0C,
    // the four bytes of lane 3.
    LaneCopy(int to, int from) {
      alignas(16) int32_t bytes[kNsqPaths];
      for (int k = 0; k < kNsqPaths; ++k) {
        bytes[k] = 0x03020100 + 0x04040404 * (k == to ? from : k);
      }
      control_ = _mm_load_si128(reinterpret_cast<const __m128i*>(bytes));
    }
    void operator()(NsqRow& row) const {
      Sse41Vector lanes = Load(row);
      (*this)(&lanes);
      lanes.Store(row);
    }
    void operator()(Sse41Vector* lanes) const { lanes->v = _mm_shuffle_epi8(lanes->v, control_); }

   private:
    __m128i control_;
  };
};

inline Sse41Vector operator+(Sse41Vector a, Sse41Vector b) { return {_mm_add_epi32(a.v, b.v)}; }
inline Sse41Vector operator-(Sse41Vector a, Sse41Vector b) { return {_mm_sub_epi32(a.v, b.v)}; }
inline Sse41Vector operator^(Sse41Vector a, Sse41Vector b) { return {_mm_xor_si128(a.v, b.v)}; }
inline Sse41Vector operator|(Sse41Vector a, Sse41Vector b) { return {_mm_or_si128(a.v, b.v)}; }
inline Sse41Vector Mul(Sse41Vector a, Sse41Vector b) { return {_mm_mullo_epi32(a.v, b.v)}; }
// The 64-bit products exist for two lanes at a time, so even and odd lanes are multiplied apart.
// The coefficient is not shifted for the odd lanes, which works because Set gives its lanes the
// same value. Fractions round down: -3 times 16384 gives -1, not 0.
inline Sse41Vector MulQ16(Sse41Vector a, Sse41Vector coefficient) {
  const __m128i even = _mm_mul_epi32(a.v, coefficient.v);
  const __m128i odd = _mm_mul_epi32(_mm_srli_epi64(a.v, 32), coefficient.v);
  return {_mm_blend_epi16(_mm_srli_epi64(even, 32), odd, 0xCC)};
}
inline Sse41Vector Min(Sse41Vector a, Sse41Vector b) { return {_mm_min_epi32(a.v, b.v)}; }
inline Sse41Vector Max(Sse41Vector a, Sse41Vector b) { return {_mm_max_epi32(a.v, b.v)}; }
inline Sse41Vector Less(Sse41Vector a, Sse41Vector b) { return {_mm_cmplt_epi32(a.v, b.v)}; }
// Takes `a` where the mask is set. The blend looks at the top bit of a byte, so mask lanes must be
// all ones or all zeros, as Less makes them.
inline Sse41Vector Select(Sse41Vector mask, Sse41Vector a, Sse41Vector b) {
  return {_mm_blendv_epi8(b.v, a.v, mask.v)};
}
template <int kCount>
inline Sse41Vector ShiftLeft(Sse41Vector a) {
  return {_mm_slli_epi32(a.v, kCount)};
}
template <int kCount>
inline Sse41Vector ShiftRight(Sse41Vector a) {
  return {_mm_srai_epi32(a.v, kCount)};
}

}  // namespace

void QuantizeSubframeSse41(const NsqSubframe& subframe, const NsqOutput& out, NsqPaths* paths) {
  QuantizeSubframe<Sse41Vector>(subframe, out, paths);
}

}  // namespace OrvanRTC
