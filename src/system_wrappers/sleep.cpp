/*
 * Blocks the calling thread for at least the given milliseconds.
 */
#include "system_wrappers/sleep.h"

#include <chrono>
#include <thread>

namespace OrvanRTC {

int32_t SleepMs(uint32_t ms) {
  std::this_thread::sleep_for(std::chrono::milliseconds(ms));
  return 0;
}

}  // namespace OrvanRTC
