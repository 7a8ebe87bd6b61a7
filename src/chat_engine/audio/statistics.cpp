// Keeps and traces the last error.
#include "chat_engine/audio/statistics.h"

namespace OrvanRTC {

namespace {
constexpr int32_t kNotInitialised = 8026;
}

void Statistics::SetLastError(int32_t code, TraceLevel level) {
  last_error_ = code;
  Trace::Add(level, kModuleAudioEngine, instance_id_, "error code is set to %d", code);
}

void Statistics::SetLastError(int32_t code, TraceLevel level, const char* message) {
  last_error_ = code;
  Trace::Add(level, kModuleAudioEngine, instance_id_, "%s (error=%d)", message, code);
}

int32_t Statistics::LastError() const {
  const int32_t code = last_error_;
  Trace::Add(kTraceInfo, kModuleAudioEngine, instance_id_, "LastError() => %d", code);
  return code;
}

bool Statistics::RequireInitialized(const char* operation) {
  if (initialized_) return true;
  SetLastError(kNotInitialised, kTraceError, operation);
  return false;
}

}  // namespace OrvanRTC
