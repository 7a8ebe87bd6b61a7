// The 4x4 scan as a shuffle.
#include "h264_encoder/kernels/simd.h"
#include "h264_encoder/kernels/variants.h"
#include "h264_encoder/kernels/zigzag.h"

namespace OrvanRTC {
namespace {

// Marks a word that the other register supplies.
constexpr int kNone = -1;

// Eight words by their place in a register.
__m128i Places(int a, int b, int c, int d, int e, int f, int g, int h) {
  const auto bytes = [](int place) {
    // Place 4 becomes bytes 8 and 9, the word 0x0908. kNone gives 0xffff, and the shuffle writes
    // zero for an index byte with its top bit set.
    return static_cast<int16_t>(place == kNone ? -1 : 2 * place | (2 * place + 1) << 8);
  };
  return _mm_setr_epi16(bytes(a), bytes(b), bytes(c), bytes(d), bytes(e), bytes(f), bytes(g),
                        bytes(h));
}

// A shuffle reads one register only, so each half of the result is gathered from both and joined
// by OR, the zeros leaving the other's words intact. Places in high count from 8: its 0, 4, 1 are
// 8, 12, 9 of h264_zigzag_scan4, which this order must match.
void Scan4x4(int16_t level[16], const int16_t dct[16]) {
  const __m128i low = Load16(dct);
  const __m128i high = Load16(dct + 8);
  const __m128i first_low = Places(0, 4, 1, 2, 5, kNone, kNone, kNone);
  const __m128i first_high = Places(kNone, kNone, kNone, kNone, kNone, 0, 4, 1);
  const __m128i last_low = Places(6, 3, 7, kNone, kNone, kNone, kNone, kNone);
  const __m128i last_high = Places(kNone, kNone, kNone, 2, 5, 6, 3, 7);
  Store16(level,
          _mm_or_si128(_mm_shuffle_epi8(low, first_low), _mm_shuffle_epi8(high, first_high)));
  Store16(level + 8,
          _mm_or_si128(_mm_shuffle_epi8(low, last_low), _mm_shuffle_epi8(high, last_high)));
}

}  // namespace

void h264_zigzag_init_ssse3(h264_zigzag_function_t* table) { table->scan_4x4 = Scan4x4; }

}  // namespace OrvanRTC
