#include "modules/desktop_capture/differ.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstring>

namespace OrvanRTC {
namespace {

constexpr int32_t kBlockSize = 32;
constexpr int32_t kBlockRowBytes = kBlockSize * 4;

bool BlockDifferencePlain(const uint8_t* image1, const uint8_t* image2, ptrdiff_t stride) {
  for (int y = 0; y < kBlockSize; ++y) {
    for (int x = 0; x < kBlockRowBytes; x += 4) {
      uint32_t pixel1, pixel2;
      std::memcpy(&pixel1, image1 + x, 4);
      std::memcpy(&pixel2, image2 + x, 4);
      if (pixel1 != pixel2) return true;
    }
    image1 += stride;
    image2 += stride;
  }
  return false;
}

bool BlockDifferenceSse2(const uint8_t* image1, const uint8_t* image2, ptrdiff_t stride) {
  for (int y = 0; y < kBlockSize; ++y) {
    __m128i difference = _mm_setzero_si128();
    for (int x = 0; x < kBlockRowBytes; x += 16) {
      const __m128i pixels1 = _mm_loadu_si128(reinterpret_cast<const __m128i*>(image1 + x));
      const __m128i pixels2 = _mm_loadu_si128(reinterpret_cast<const __m128i*>(image2 + x));
      difference = _mm_or_si128(difference, _mm_xor_si128(pixels1, pixels2));
    }
    if (_mm_movemask_epi8(_mm_cmpeq_epi8(difference, _mm_setzero_si128())) != 0xFFFF) return true;
    image1 += stride;
    image2 += stride;
  }
  return false;
}

size_t BlocksIn(int32_t length) {
  return static_cast<size_t>((length + kBlockSize - 1) / kBlockSize);
}

}  // namespace

void InitDiffer(DifferTable* table, CpuFeatures features) {
  table->block_difference = features & kCpuSse2 ? BlockDifferenceSse2 : BlockDifferencePlain;
}

Differ::Differ(int32_t width, int32_t height, int32_t bytes_per_pixel, int32_t stride)
    : width_(width),
      height_(height),
      bytes_per_pixel_(bytes_per_pixel),
      stride_(stride),
      columns_(BlocksIn(width) + 1),
      is_dirty_(columns_ * (BlocksIn(height) + 1)) {
  InitDiffer(&table_, CpuInfo::Features());
}

void Differ::CalcDirtyRegion(const void* previous, const void* current, DesktopRegion* dirty) {
  MarkDirtyBlocks(static_cast<const uint8_t*>(previous), static_cast<const uint8_t*>(current));
  MergeBlocks(dirty);
}

void Differ::MarkDirtyBlocks(const uint8_t* previous, const uint8_t* current) {
  const auto differs = [&](ptrdiff_t offset, int32_t width, int32_t height) {
    if (width == kBlockSize && height == kBlockSize && bytes_per_pixel_ == 4) {
      return table_.block_difference(previous + offset, current + offset, stride_);
    }
    const auto row_bytes = static_cast<size_t>(width * bytes_per_pixel_);
    for (int32_t y = 0; y < height; ++y, offset += stride_) {
      if (std::memcmp(previous + offset, current + offset, row_bytes) != 0) return true;
    }
    return false;
  };
  for (int32_t y = 0; y < height_; y += kBlockSize) {
    uint8_t* const row = &is_dirty_[static_cast<size_t>(y / kBlockSize) * columns_];
    for (int32_t x = 0; x < width_; x += kBlockSize) {
      row[x / kBlockSize] =
          differs(ptrdiff_t{y} * stride_ + ptrdiff_t{x} * bytes_per_pixel_,
                  std::min(kBlockSize, width_ - x), std::min(kBlockSize, height_ - y));
    }
  }
}

void Differ::MergeBlocks(DesktopRegion* dirty) {
  dirty->Clear();
  const auto take_run = [&](uint8_t* begin, uint8_t* end) {  // true when all of it was dirty
    if (std::find(begin, end, 0) != end) return false;
    std::fill(begin, end, 0);
    return true;
  };
  const size_t rows = is_dirty_.size() / columns_;
  for (size_t y = 0; y < rows; ++y) {
    for (size_t x = 0; x < columns_; ++x) {
      uint8_t* const first = &is_dirty_[y * columns_ + x];
      if (!*first) continue;
      const size_t width = static_cast<size_t>(std::find(first, first + columns_ - x, 0) - first);
      size_t height = 0;
      while (take_run(first + height * columns_, first + height * columns_ + width)) ++height;
      const auto pixels = [](size_t blocks) { return static_cast<int32_t>(blocks) * kBlockSize; };
      dirty->AddRect({pixels(x), pixels(y), std::min(pixels(x + width), width_),
                      std::min(pixels(y + height), height_)});
    }
  }
}

}  // namespace OrvanRTC
