// Periodic work without a thread of its own; see process_thread.h.
#ifndef SYSTEM_WRAPPERS_MODULE_H_
#define SYSTEM_WRAPPERS_MODULE_H_

#include <cstdint>

namespace OrvanRTC {

class Module {
 public:
  virtual int32_t ChangeId(int32_t id) = 0;
  // Milliseconds until the next call of Process; 0 or less: now.
  virtual int32_t TimeUntilNextProcess() = 0;
  virtual int32_t Process() = 0;
  virtual ~Module() = default;
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_MODULE_H_
