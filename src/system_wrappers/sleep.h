// Suspends a thread for a while.
#ifndef SYSTEM_WRAPPERS_SLEEP_H_
#define SYSTEM_WRAPPERS_SLEEP_H_

#include <cstdint>

namespace OrvanRTC {

// Suspends the calling thread; returns 0.
int32_t SleepMs(uint32_t ms);

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_SLEEP_H_
