#include "chat_engine/audio/reporter.h"

namespace OrvanRTC {

int32_t Reporter::Fail(AudioEngineError error, std::string_view message) {
  Warn(error, message, kTraceError);
  return -1;
}

int32_t Reporter::Fail(AudioEngineError error) {
  last_error_ = error;
  Error("error code is set to %d", error);
  return -1;
}

void Reporter::Warn(AudioEngineError error, std::string_view message, TraceLevel level) {
  last_error_ = error;
  Add(level, "%.*s (error=%d)", static_cast<int>(message.size()), message.data(), error);
}

int32_t Reporter::LastError() const {
  const int32_t error = last_error_;
  Info("LastError() => %d", error);
  return error;
}

bool Reporter::RequireInitialized(const char* operation) {
  return initialized_ || Fail(kNotInitialised, operation) == 0;
}

bool Reporter::Begin(const char* call, const char* operation) {
  ApiCall("%s", call);
  return RequireInitialized(operation);
}

}  // namespace OrvanRTC
