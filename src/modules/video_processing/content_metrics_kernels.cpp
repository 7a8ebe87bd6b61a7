/*
 * Portable versions of the two row sums, and the choice between them and the SSE2 ones. The
 * kernels add to the caller's sums, so a picture is summed by passing the same struct for row
 * after row.
 */
#include "modules/video_processing/content_metrics_kernels.h"

#include <cstddef>
#include <cstdlib>

namespace OrvanRTC {
namespace {

// Reads one sample beyond each end and the rows above and below, so the caller must keep a border.
// A sample of 100 between 90 and 94 adds |200 - 184| = 16.
void SpatialPlain(const uint8_t* row, ptrdiff_t stride, int count, SpatialSums* sums) {
  for (int i = 0; i < count; ++i) {
    const int sample = row[i];
    const int vertical = row[i - stride] + row[i + stride];
    const int horizontal = row[i - 1] + row[i + 1];
    sums->vertical += static_cast<uint64_t>(std::abs(2 * sample - vertical));
    sums->horizontal += static_cast<uint64_t>(std::abs(2 * sample - horizontal));
    sums->both += static_cast<uint64_t>(std::abs(4 * sample - vertical - horizontal));
    sums->samples += static_cast<uint64_t>(sample);
  }
}

void TemporalPlain(const uint8_t* row, const uint8_t* previous_row, int count, TemporalSums* sums) {
  for (int i = 0; i < count; ++i) {
    const int sample = row[i];
    sums->difference += static_cast<uint64_t>(std::abs(sample - previous_row[i]));
    sums->samples += static_cast<uint64_t>(sample);
    sums->squares += static_cast<uint64_t>(sample * sample);
  }
}

}  // namespace

void InitContentMetrics(ContentMetricsTable* table, CpuFeatures features) {
  *table = {SpatialPlain, TemporalPlain};
  if (features & kCpuSse2) InitContentMetricsSse2(table);
}

}  // namespace OrvanRTC
