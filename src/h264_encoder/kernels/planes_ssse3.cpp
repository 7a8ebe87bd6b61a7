// Half samples of references, 16 at once.
#include "h264_encoder/kernels/hpel_filter_simd.h"
#include "h264_encoder/kernels/mc.h"
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// Supplies the 128-bit operations from which HpelFilter builds its half sample filter, and
// registers that filter in the table. The filter sees just these static functions and the Value
// type, so the names and meanings must stay in step with Register in planes_avx2.cpp.
struct Register {
  using Value = __m128i;

  static Value Load(const void* p) { return _mm_loadu_si128(static_cast<const Value*>(p)); }
  static void Store(void* p, Value value) { _mm_storeu_si128(static_cast<Value*>(p), value); }
  static Value All16(int value) { return _mm_set1_epi16(static_cast<int16_t>(value)); }
  static Value All32(int value) { return _mm_set1_epi32(value); }
  static Value Add16(Value a, Value b) { return _mm_add_epi16(a, b); }
  static Value Add32(Value a, Value b) { return _mm_add_epi32(a, b); }
  // Needs SSSE3. The first operand is read as unsigned bytes and the second as signed ones, so
  // samples and coefficients cannot trade places.
  static Value MultiplyBytes(Value a, Value b) { return _mm_maddubs_epi16(a, b); }
  static Value MultiplyWords(Value a, Value b) { return _mm_madd_epi16(a, b); }
  static Value UnpackLowBytes(Value a, Value b) { return _mm_unpacklo_epi8(a, b); }
  static Value UnpackHighBytes(Value a, Value b) { return _mm_unpackhi_epi8(a, b); }
  static Value UnpackLowWords(Value a, Value b) { return _mm_unpacklo_epi16(a, b); }
  static Value UnpackHighWords(Value a, Value b) { return _mm_unpackhi_epi16(a, b); }
  // Clamps signed words to 0 to 255, so negative results become 0.
  static Value PackWords(Value a, Value b) { return _mm_packus_epi16(a, b); }
  static Value PackDoubleWords(Value a, Value b) { return _mm_packs_epi32(a, b); }
  template <int shift>
  static Value ShiftRight16(Value a) {
    // The shift is arithmetic and rounds down: -5 shifted by 1 gives -3.
    return _mm_srai_epi16(a, shift);
  }
  template <int shift>
  static Value ShiftRight32(Value a) {
    return _mm_srai_epi32(a, shift);
  }

  // Samples stay in order here.
  static Value InOrder(Value packed) { return packed; }
  // Unpacking a single 128-bit register leaves low with the first 8 words and high with the next
  // 8, so no rearranging is needed.
  static void StoreWords(int16_t* p, Value low, Value high) {
    Store(p, low);
    Store(p + 8, high);
  }
};

}  // namespace

// The AVX2 init writes the same entry, so the one called later decides which filter runs.
void h264_planes_init_ssse3(h264_mc_functions_t* table) {
  table->hpel_filter = HpelFilter<Register>::Run;
}

}  // namespace OrvanRTC
