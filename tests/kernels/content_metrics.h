/*
 * Lists the spatial and temporal kernels of the content metrics for tests, each with random
 * samples and sums that start at zero.
 */
#include "modules/video_processing/content_metrics_kernels.h"
#include "tests/kernels/kernel_subject.h"

namespace OrvanRTC {
namespace {

void ListKernels(KernelSubject& subject) {
  subject.Add("spatial", InitContentMetrics, &ContentMetricsTable::spatial, kCpuSse2,
              [](auto spatial, KernelRun& run) {
                const int count = 16 * run.Number(1, 80);
                // At least two more than count, which leaves a neighbour on the left and the right
                // of the samples.
                const int stride = count + run.Number(2, 40);
                // Three rows, of which the middle one is measured from its second sample on, so
                // neighbours on all sides are within the buffer.
                const auto* picture = run.Random<uint8_t>(3 * stride);
                auto* sums = run.Room<SpatialSums>(1);
                *sums = {};
                run.Call(spatial, picture + stride + 1, ptrdiff_t{stride}, count, sums);
              });
  subject.Add("temporal", InitContentMetrics, &ContentMetricsTable::temporal, kCpuSse2,
              [](auto temporal, KernelRun& run) {
                const int count = 16 * run.Number(1, 80);
                const auto* current = run.Random<uint8_t>(count);
                const auto* previous = run.Random<uint8_t>(count);
                auto* sums = run.Room<TemporalSums>(1);
                *sums = {};
                run.Call(temporal, current, previous, count, sums);
              });
}

}  // namespace
}  // namespace OrvanRTC
