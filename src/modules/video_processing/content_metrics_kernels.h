// Sums over the samples of one luma row, from which a picture's activity follows.
#ifndef MODULES_VIDEO_PROCESSING_CONTENT_METRICS_KERNELS_H_
#define MODULES_VIDEO_PROCESSING_CONTENT_METRICS_KERNELS_H_

#include <cstddef>
#include <cstdint>

#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

// Each difference is taken from the mean of the neighbours.
struct SpatialSums {
  uint64_t vertical = 0;    // twice the difference
  uint64_t horizontal = 0;  // twice the difference
  uint64_t both = 0;        // four times the difference
  uint64_t samples = 0;
};

struct TemporalSums {
  uint64_t difference = 0;
  uint64_t samples = 0;
  uint64_t squares = 0;
};

// Add to the sums. The count is a multiple of 16.
struct ContentMetricsTable {
  void (*spatial)(const uint8_t* row, ptrdiff_t stride, int count, SpatialSums* sums);
  void (*temporal)(const uint8_t* row, const uint8_t* previous_row, int count, TemporalSums* sums);
};

void InitContentMetrics(ContentMetricsTable* table, CpuFeatures features);
void InitContentMetricsSse2(ContentMetricsTable* table);

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_PROCESSING_CONTENT_METRICS_KERNELS_H_
