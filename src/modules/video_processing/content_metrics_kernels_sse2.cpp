/*
 * Computes the same sums as the portable kernels, 16 samples at a time. Bytes are widened to 16
 * bits for the differences and gathered in 32-bit lanes, which are folded into the 64-bit totals
 * once per row. A count that is no multiple of 16 would make the last block read and add samples
 * past the span.
 */
#include <emmintrin.h>
#include <cstddef>

#include "modules/video_processing/content_metrics_kernels.h"

namespace OrvanRTC {
namespace {

// Unaligned, because rows start at an offset and the neighbours lie one byte to either side.
__m128i Load(const uint8_t* samples) {
  return _mm_loadu_si128(reinterpret_cast<const __m128i*>(samples));
}

__m128i Low(__m128i bytes) { return _mm_unpacklo_epi8(bytes, _mm_setzero_si128()); }
__m128i High(__m128i bytes) { return _mm_unpackhi_epi8(bytes, _mm_setzero_si128()); }

// SSE2 has no absolute value for words; the larger of a word and its negative is the same.
__m128i Magnitude(__m128i words) {
  return _mm_max_epi16(words, _mm_sub_epi16(_mm_setzero_si128(), words));
}

// Four sums of 32 bits; a row of 16383 samples stays below 2^31.
uint64_t Total(__m128i sums) {
  // Adds the swapped halves, then the swapped neighbours, until the lowest lane has everything: 1,
  // 2, 3, 4 become 4, 6, 4, 6 and then 10.
  sums = _mm_add_epi32(sums, _mm_shuffle_epi32(sums, 0x4E));
  sums = _mm_add_epi32(sums, _mm_shuffle_epi32(sums, 0xB1));
  return static_cast<uint32_t>(_mm_cvtsi128_si32(sums));
}

void SpatialSse2(const uint8_t* row, ptrdiff_t stride, int count, SpatialSums* sums) {
  const __m128i ones = _mm_set1_epi16(1);
  __m128i vertical = _mm_setzero_si128();
  __m128i horizontal = _mm_setzero_si128();
  __m128i both = _mm_setzero_si128();
  __m128i samples = _mm_setzero_si128();
  for (int i = 0; i < count; i += 16) {
    const __m128i centre = Load(row + i);
    const __m128i above = Load(row + i - stride);
    const __m128i below = Load(row + i + stride);
    const __m128i left = Load(row + i - 1);
    const __m128i right = Load(row + i + 1);
    // The distance to zero is the plain sum of the bytes, one partial sum for each eight.
    samples = _mm_add_epi32(samples, _mm_sad_epu8(centre, _mm_setzero_si128()));
    const auto add = [&](__m128i (*half)(__m128i)) {
      const __m128i twice = _mm_slli_epi16(half(centre), 1);
      const __m128i v = _mm_sub_epi16(twice, _mm_add_epi16(half(above), half(below)));
      const __m128i h = _mm_sub_epi16(twice, _mm_add_epi16(half(left), half(right)));
      // Multiplying by one adds neighbouring words into 32 bits, which keeps the running sums from
      // overflowing 16.
      vertical = _mm_add_epi32(vertical, _mm_madd_epi16(Magnitude(v), ones));
      horizontal = _mm_add_epi32(horizontal, _mm_madd_epi16(Magnitude(h), ones));
      // v + h is four times the centre less all four neighbours, at most 1020 in size, so it fits
      // a signed word.
      both = _mm_add_epi32(both, _mm_madd_epi16(Magnitude(_mm_add_epi16(v, h)), ones));
    };
    add(Low);
    add(High);
  }
  sums->vertical += Total(vertical);
  sums->horizontal += Total(horizontal);
  sums->both += Total(both);
  sums->samples += Total(samples);
}

void TemporalSse2(const uint8_t* row, const uint8_t* previous_row, int count, TemporalSums* sums) {
  __m128i difference = _mm_setzero_si128();
  __m128i samples = _mm_setzero_si128();
  __m128i squares = _mm_setzero_si128();
  for (int i = 0; i < count; i += 16) {
    const __m128i current = Load(row + i);
    difference = _mm_add_epi32(difference, _mm_sad_epu8(current, Load(previous_row + i)));
    samples = _mm_add_epi32(samples, _mm_sad_epu8(current, _mm_setzero_si128()));
    // Each lane gets two squares, at most 2 * 65025.
    squares = _mm_add_epi32(squares, _mm_madd_epi16(Low(current), Low(current)));
    squares = _mm_add_epi32(squares, _mm_madd_epi16(High(current), High(current)));
  }
  sums->difference += Total(difference);
  sums->samples += Total(samples);
  sums->squares += Total(squares);
}

}  // namespace

void InitContentMetricsSse2(ContentMetricsTable* table) { *table = {SpatialSse2, TemporalSse2}; }

}  // namespace OrvanRTC
