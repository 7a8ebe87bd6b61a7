// Fills rectangles in the per-block arrays of the macroblock cache, whose rows have 8 entries.
#ifndef H264_ENCODER_KERNELS_CACHE_RECT_H_
#define H264_ENCODER_KERNELS_CACHE_RECT_H_

#include <cstdint>
#include <cstring>

namespace OrvanRTC {

// width and height in entries; value holds one entry in its low bytes.
template <int width, int height, int entry_size>
inline void h264_macroblock_cache_rect(void* dst, uint32_t value) {
  static_assert(width == 1 || width == 2 || width == 4);
  static_assert(height == 1 || height == 2 || height == 4);
  static_assert(entry_size == 1 || entry_size == 2 || entry_size == 4);
  uint64_t filled = value;
  if constexpr (entry_size == 1) filled = (value & 0xff) * 0x0101010101010101u;
  if constexpr (entry_size == 2) filled = (value & 0xffff) * 0x0001000100010001u;
  if constexpr (entry_size == 4) filled |= filled << 32;
  constexpr int bytes = width * entry_size;
  uint8_t* row = static_cast<uint8_t*>(dst);
  for (int y = 0; y < height; ++y, row += 8 * entry_size) {
    std::memcpy(row, &filled, bytes < 8 ? bytes : 8);
    if constexpr (bytes == 16) std::memcpy(row + 8, &filled, 8);
  }
}

// Vectors: x in the low half of value.
template <int width, int height>
inline void h264_macroblock_cache_mv(void* dst, uint32_t value) {
  h264_macroblock_cache_rect<width, height, 4>(dst, value);
}

// Magnitudes of vector differences, two bytes an entry.
template <int width, int height>
inline void h264_macroblock_cache_mvd(void* dst, uint32_t value) {
  h264_macroblock_cache_rect<width, height, 2>(dst, value);
}

// References belong to partitions of 8x8 samples or more.
template <int width, int height>
inline void h264_macroblock_cache_ref(void* dst, uint32_t value) {
  static_assert(width >= 2);
  h264_macroblock_cache_rect<width, height, 1>(dst, value);
}

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_CACHE_RECT_H_
