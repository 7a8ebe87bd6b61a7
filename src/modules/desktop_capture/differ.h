// Finds what differs between two pictures of the screen, in blocks of 32 x 32 pixels.
#ifndef MODULES_DESKTOP_CAPTURE_DIFFER_H_
#define MODULES_DESKTOP_CAPTURE_DIFFER_H_

#include <cstddef>
#include <cstdint>
#include <vector>

#include "modules/desktop_capture/desktop_region.h"
#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

struct DifferTable {
  // One whole block of 4-byte pixels.
  bool (*block_difference)(const uint8_t* image1, const uint8_t* image2, ptrdiff_t stride);
};
void InitDiffer(DifferTable* table, CpuFeatures features);

class Differ {
 public:
  Differ(int32_t width, int32_t height, int32_t bytes_per_pixel, int32_t stride);

  int32_t width() const { return width_; }
  int32_t height() const { return height_; }
  int32_t stride() const { return stride_; }

  void CalcDirtyRegion(const void* previous, const void* current, DesktopRegion* dirty);

 private:
  void MarkDirtyBlocks(const uint8_t* previous, const uint8_t* current);
  void MergeBlocks(DesktopRegion* dirty);

  DifferTable table_;
  const int32_t width_;
  const int32_t height_;
  const int32_t bytes_per_pixel_;
  const int32_t stride_;
  const size_t columns_;           // of blocks, and one more that is never dirty
  std::vector<uint8_t> is_dirty_;  // likewise with a row more
};

}  // namespace OrvanRTC

#endif  // MODULES_DESKTOP_CAPTURE_DIFFER_H_
