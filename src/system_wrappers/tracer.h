// What an object traces with: it knows the module and the id.
#ifndef SYSTEM_WRAPPERS_TRACER_H_
#define SYSTEM_WRAPPERS_TRACER_H_

#include "system_wrappers/trace.h"

namespace OrvanRTC {

// const Tracer trace_{kModuleVideoCoding, id};
// trace_.Error("No decoder for payload type %d", type);
class Tracer {
 public:
  // Without an id it is -1. Being explicit, it keeps a bare TraceModule from turning into a Tracer
  // unasked.
  constexpr explicit Tracer(TraceModule module, int32_t id = -1) : module_(module), id_(id) {}

  constexpr int32_t id() const { return id_; }

  // The hidden object pointer counts as argument 1, so the format is argument 3 and its values
  // start at 4. The functions below take no level, hence 2 and 3.
  void Add(TraceLevel level, const char* format, ...) const __attribute__((format(printf, 3, 4)));

  void Info(const char* format, ...) const __attribute__((format(printf, 2, 3)));
  void Warning(const char* format, ...) const __attribute__((format(printf, 2, 3)));
  void Error(const char* format, ...) const __attribute__((format(printf, 2, 3)));
  void Fatal(const char* format, ...) const __attribute__((format(printf, 2, 3)));
  void ApiCall(const char* format, ...) const __attribute__((format(printf, 2, 3)));
  void ModuleCall(const char* format, ...) const __attribute__((format(printf, 2, 3)));
  void Memory(const char* format, ...) const __attribute__((format(printf, 2, 3)));
  void Stream(const char* format, ...) const __attribute__((format(printf, 2, 3)));
  void Debug(const char* format, ...) const __attribute__((format(printf, 2, 3)));
  void DebugInfo(const char* format, ...) const __attribute__((format(printf, 2, 3)));

 private:
  TraceModule module_;
  // Trace::AddList accepts it but leaves it out of the line; a message that should show it must
  // print it, for instance through id().
  int32_t id_;
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_TRACER_H_
