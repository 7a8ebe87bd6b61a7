// Hooks for an event tracer. None is ever installed: every category is disabled.
#ifndef SYSTEM_WRAPPERS_EVENT_TRACE_H_
#define SYSTEM_WRAPPERS_EVENT_TRACE_H_

#include <cstdint>

namespace OrvanRTC {

// An empty text means disabled; callers then skip AddTraceEvent.
inline const char* TraceEventCategory(const char* /*category*/) { return ""; }

inline void AddTraceEvent(const char* /*category*/, const char* /*name*/, int64_t /*value*/) {}

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_EVENT_TRACE_H_
