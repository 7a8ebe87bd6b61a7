// How long a codec takes for its frames.
#ifndef BENCH_FRAME_TIMES_H_
#define BENCH_FRAME_TIMES_H_

#include <benchmark/benchmark.h>

#include <algorithm>
#include <numeric>
#include <vector>

#include "tools/cpu_time.h"

namespace OrvanRTC {

class FrameTimes {
 public:
  template <typename Work>
  void Measure(const Work& work) {
    const double start = CpuMicroseconds();
    work();
    microseconds_.push_back(CpuMicroseconds() - start);
  }

  // core_percent is the share of real time; median_us and worst_us are per measurement, which
  // stands for 20 ms of speech.
  void Report(benchmark::State& state) {
    std::sort(microseconds_.begin(), microseconds_.end());
    const double sum = std::accumulate(microseconds_.begin(), microseconds_.end(), 0.0);
    state.counters["core_percent"] = 100 * sum / static_cast<double>(microseconds_.size()) / 20000;
    state.counters["median_us"] = microseconds_[microseconds_.size() / 2];
    state.counters["worst_us"] = microseconds_.back();
  }

 private:
  std::vector<double> microseconds_;
};

}  // namespace OrvanRTC

#endif  // BENCH_FRAME_TIMES_H_
