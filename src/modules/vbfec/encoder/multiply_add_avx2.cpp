/*
 * Multiplies 32 bytes at a time by one factor and adds them to the sum, using byte shuffles as
 * lookups in the factor's two tables of 16 products.
 */
#include <immintrin.h>

#include "modules/vbfec/encoder/multiply_add.h"

namespace OrvanRTC {

void MultiplyAddAvx2(uint8_t* sum, const uint8_t* source, size_t length,
                     const GaloisProducts* factor) {
  // The shuffle looks up within each 128-bit half, so both halves need a copy of the table.
  const __m256i low =
      _mm256_broadcastsi128_si256(_mm_load_si128(reinterpret_cast<const __m128i*>(factor->low)));
  const __m256i high =
      _mm256_broadcastsi128_si256(_mm_load_si128(reinterpret_cast<const __m128i*>(factor->high)));
  const __m256i low_half = _mm256_set1_epi8(15);
  for (size_t i = 0; i < length; i += 32) {
    const __m256i bytes = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(source + i));
    const __m256i low_product = _mm256_shuffle_epi8(low, _mm256_and_si256(bytes, low_half));
    // The shift works on 16-bit units and brings in bits of the neighbouring byte, which the mask
    // removes.
    const __m256i high_product =
        _mm256_shuffle_epi8(high, _mm256_and_si256(_mm256_srli_epi16(bytes, 4), low_half));
    __m256i* const to = reinterpret_cast<__m256i*>(sum + i);
    _mm256_storeu_si256(
        to, _mm256_xor_si256(_mm256_loadu_si256(to), _mm256_xor_si256(low_product, high_product)));
  }
}

}  // namespace OrvanRTC
