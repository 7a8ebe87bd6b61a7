// Processor time, for benchmarks and tests: other programs on the machine do not count.
#ifndef TOOLS_CPU_TIME_H_
#define TOOLS_CPU_TIME_H_

#include <ctime>

namespace OrvanRTC {

inline double CpuMicroseconds(clockid_t clock = CLOCK_THREAD_CPUTIME_ID) {
  timespec time;
  clock_gettime(clock, &time);
  return 1e6 * static_cast<double>(time.tv_sec) + 1e-3 * static_cast<double>(time.tv_nsec);
}

// Of all threads.
inline double ProcessCpuMicroseconds() { return CpuMicroseconds(CLOCK_PROCESS_CPUTIME_ID); }

}  // namespace OrvanRTC

#endif  // TOOLS_CPU_TIME_H_
