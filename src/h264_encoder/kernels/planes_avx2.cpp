// Half samples of references, 32 at once.
#include "h264_encoder/kernels/hpel_filter_simd.h"
#include "h264_encoder/kernels/mc.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// Wraps AVX2 integer instructions in the names that the shared HpelFilter template calls, so that
// one filter can be built for several register widths. The init function puts the resulting Run
// into the table. Register in planes_ssse3.cpp offers the same names for 128 bits, so an operation
// that the filter newly needs must be added to both.
struct Register {
  using Value = __m256i;

  static Value Load(const void* p) { return _mm256_loadu_si256(static_cast<const Value*>(p)); }
  static void Store(void* p, Value value) { _mm256_storeu_si256(static_cast<Value*>(p), value); }
  static Value All16(int value) { return _mm256_set1_epi16(static_cast<int16_t>(value)); }
  static Value All32(int value) { return _mm256_set1_epi32(value); }
  static Value Add16(Value a, Value b) { return _mm256_add_epi16(a, b); }
  static Value Add32(Value a, Value b) { return _mm256_add_epi32(a, b); }
  // The operands are not interchangeable: bytes of a count as unsigned, those of b as signed. Sums
  // of neighbouring products saturate to 16 bits.
  static Value MultiplyBytes(Value a, Value b) { return _mm256_maddubs_epi16(a, b); }
  static Value MultiplyWords(Value a, Value b) { return _mm256_madd_epi16(a, b); }
  static Value UnpackLowBytes(Value a, Value b) { return _mm256_unpacklo_epi8(a, b); }
  static Value UnpackHighBytes(Value a, Value b) { return _mm256_unpackhi_epi8(a, b); }
  static Value UnpackLowWords(Value a, Value b) { return _mm256_unpacklo_epi16(a, b); }
  static Value UnpackHighWords(Value a, Value b) { return _mm256_unpackhi_epi16(a, b); }
  static Value PackWords(Value a, Value b) { return _mm256_packus_epi16(a, b); }
  // Saturates to signed words, whereas PackWords clamps to 0 to 255.
  static Value PackDoubleWords(Value a, Value b) { return _mm256_packs_epi32(a, b); }
  // The shift is a template argument because the instruction takes an immediate.
  template <int shift>
  static Value ShiftRight16(Value a) {
    return _mm256_srai_epi16(a, shift);
  }
  template <int shift>
  static Value ShiftRight32(Value a) {
    return _mm256_srai_epi32(a, shift);
  }

  // Packing and unpacking work in each half of a register. This undoes what they leave of it.
  static Value InOrder(Value packed) { return _mm256_permute4x64_epi64(packed, 0xd8); }
  // After unpacking, low holds places 0 to 7 and 16 to 23, high the others. Joining both lower
  // halves and then both upper halves restores the order.
  static void StoreWords(int16_t* p, Value low, Value high) {
    Store(p, _mm256_permute2x128_si256(low, high, 0x20));
    Store(p + 16, _mm256_permute2x128_si256(low, high, 0x31));
  }
};

}  // namespace

void h264_planes_init_avx2(h264_mc_functions_t* table) {
  table->hpel_filter = HpelFilter<Register>::Run;
}

}  // namespace OrvanRTC
