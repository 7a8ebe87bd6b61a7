/*
 * Turns printf-style calls on a const Tracer into Trace::AddList calls that carry its stored
 * module and id. An open argument list cannot be passed on as "...", so each function wraps it in
 * a va_list first.
 */
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

void Tracer::Add(TraceLevel level, const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  Trace::AddList(level, module_, id_, format, arguments);
  va_end(arguments);
}

// One function a level, alike but for its bit.
#define TRACER_FUNCTION(Name, level)                        \
  void Tracer::Name(const char* format, ...) const {        \
    va_list arguments;                                      \
    va_start(arguments, format);                            \
    Trace::AddList(level, module_, id_, format, arguments); \
    va_end(arguments);                                      \
  }

// kTraceTimer and kTraceUnlabelled get no function of their own here; such lines go through Add
// with the level given.
TRACER_FUNCTION(Info, kTraceInfo)
TRACER_FUNCTION(Warning, kTraceWarning)
TRACER_FUNCTION(Error, kTraceError)
TRACER_FUNCTION(Fatal, kTraceFatal)
TRACER_FUNCTION(ApiCall, kTraceApiCall)
TRACER_FUNCTION(ModuleCall, kTraceModuleCall)
TRACER_FUNCTION(Memory, kTraceMemory)
TRACER_FUNCTION(Stream, kTraceStream)
TRACER_FUNCTION(Debug, kTraceDebug)
TRACER_FUNCTION(DebugInfo, kTraceDebugInfo)

}  // namespace OrvanRTC
