/*
 * Does the work of MultiplyAddPlain with 16 table lookups per shuffle, so a block of kGaloisBlock
 * bytes takes two rounds.
 */
#include <tmmintrin.h>

#include "modules/vbfec/encoder/multiply_add.h"

namespace OrvanRTC {

void MultiplyAddSsse3(uint8_t* sum, const uint8_t* source, size_t length,
                      const GaloisProducts* factor) {
  // The aligned loads rely on the alignment of GaloisProducts; packet bytes are loaded unaligned.
  const __m128i low = _mm_load_si128(reinterpret_cast<const __m128i*>(factor->low));
  const __m128i high = _mm_load_si128(reinterpret_cast<const __m128i*>(factor->high));
  const __m128i low_half = _mm_set1_epi8(15);
  for (size_t i = 0; i < length; i += 16) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(source + i));
    const __m128i low_product = _mm_shuffle_epi8(low, _mm_and_si128(bytes, low_half));
    // Without the mask, bits that the 16-bit shift moves over from the next byte would spoil the
    // index.
    const __m128i high_product =
        _mm_shuffle_epi8(high, _mm_and_si128(_mm_srli_epi16(bytes, 4), low_half));
    __m128i* const to = reinterpret_cast<__m128i*>(sum + i);
    _mm_storeu_si128(to,
                     _mm_xor_si128(_mm_loadu_si128(to), _mm_xor_si128(low_product, high_product)));
  }
}

}  // namespace OrvanRTC
