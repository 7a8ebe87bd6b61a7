// Loads, stores and small sums for files with intrinsics.
#ifndef COMMON_SIMD_H_
#define COMMON_SIMD_H_

#include <immintrin.h>

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {
namespace {  // Each file gets its own copy, made for its own instructions.

[[maybe_unused]] inline __m128i Load4(const void* p) { return _mm_loadu_si32(p); }
[[maybe_unused]] inline __m128i Load8(const void* p) {
  return _mm_loadl_epi64(static_cast<const __m128i*>(p));
}
// In all quarters.
[[maybe_unused]] inline __m128i Load4Repeated(const void* p) {
  int32_t value;
  __builtin_memcpy(&value, p, 4);
  return _mm_set1_epi32(value);
}
// In both halves, by the load itself from SSE3 on.
[[maybe_unused]] inline __m128i Load8Twice(const void* p) {
  int64_t value;
  __builtin_memcpy(&value, p, 8);
  return _mm_set1_epi64x(value);
}
[[maybe_unused]] inline __m128i Load16(const void* p) {
  return _mm_loadu_si128(static_cast<const __m128i*>(p));
}
[[maybe_unused]] inline void Store4(void* p, __m128i value) { _mm_storeu_si32(p, value); }
[[maybe_unused]] inline void Store8(void* p, __m128i value) {
  _mm_storel_epi64(static_cast<__m128i*>(p), value);
}
[[maybe_unused]] inline void Store16(void* p, __m128i value) {
  _mm_storeu_si128(static_cast<__m128i*>(p), value);
}

// Two rows of 8 samples, or four of 4.
[[maybe_unused]] inline __m128i LoadRows8(const uint8_t* p, ptrdiff_t stride) {
  return _mm_unpacklo_epi64(Load8(p), Load8(p + stride));
}
[[maybe_unused]] inline __m128i LoadRows4(const uint8_t* p, ptrdiff_t stride) {
  return _mm_unpacklo_epi64(_mm_unpacklo_epi32(Load4(p), Load4(p + stride)),
                            _mm_unpacklo_epi32(Load4(p + 2 * stride), Load4(p + 3 * stride)));
}

[[maybe_unused]] inline int SumOf4(__m128i sums) {
  sums = _mm_add_epi32(sums, _mm_shuffle_epi32(sums, 0x4e));
  return _mm_cvtsi128_si32(_mm_add_epi32(sums, _mm_shuffle_epi32(sums, 0xb1)));
}
// Of the two halves that differences and magnitudes leave.
[[maybe_unused]] inline int SumOf2(__m128i sums) {
  return _mm_cvtsi128_si32(_mm_add_epi32(sums, _mm_unpackhi_epi64(sums, sums)));
}

}  // namespace
}  // namespace OrvanRTC

#endif  // COMMON_SIMD_H_
