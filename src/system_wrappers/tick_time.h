// The engine's one monotonic clock. Every other time reading derives from it.
#ifndef SYSTEM_WRAPPERS_TICK_TIME_H_
#define SYSTEM_WRAPPERS_TICK_TIME_H_

#include <cstdint>

namespace OrvanRTC {

class TickTime {
 public:
  // Milliseconds since some fixed moment; never goes back. Both are the same.
  static int64_t NowMs();
  static int64_t TimeGetTime64() { return NowMs(); }
  // The same moment more finely, for what takes less than some milliseconds.
  static int64_t NowUs();

  // For tests: readings come from the given function until null gives the system's clock back.
  static void SetSource(int64_t (*now_ms)());
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_TICK_TIME_H_
