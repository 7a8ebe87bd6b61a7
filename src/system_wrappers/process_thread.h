// One thread that calls every registered module when it is due.
#ifndef SYSTEM_WRAPPERS_PROCESS_THREAD_H_
#define SYSTEM_WRAPPERS_PROCESS_THREAD_H_

#include <cstdint>

#include "system_wrappers/module.h"

namespace OrvanRTC {

class ProcessThread {
 public:
  // The name is not copied and must stay valid until Start; null: "ProcessThread".
  static ProcessThread* Create(const char* name);
  // Call Stop first. Null is allowed.
  static void Destroy(ProcessThread* thread);

  // -1 when it runs already.
  virtual int32_t Start() = 0;
  // 0 when it has ended; -1 when it did not end within 2000 ms.
  virtual int32_t Stop() = 0;
  // Modules are not owned. -1 when it is registered already.
  virtual int32_t RegisterModule(Module* module) = 0;
  // The module is not called any more when this returns. A module may deregister itself inside its
  // own Process. -1 when it is not registered.
  virtual int32_t DeRegisterModule(const Module* module) = 0;
  virtual ~ProcessThread() = default;
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_PROCESS_THREAD_H_
