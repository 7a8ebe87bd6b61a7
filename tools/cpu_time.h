// The processor time of this thread, for benchmarks and tests: other programs on the machine do not
// count.
#ifndef TOOLS_CPU_TIME_H_
#define TOOLS_CPU_TIME_H_

#include <ctime>

namespace OrvanRTC {

inline double CpuMicroseconds() {
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return 1e6 * static_cast<double>(time.tv_sec) + 1e-3 * static_cast<double>(time.tv_nsec);
}

}  // namespace OrvanRTC

#endif  // TOOLS_CPU_TIME_H_
