// What the parts of one audio engine trace and fail with.
#ifndef CHAT_ENGINE_AUDIO_REPORTER_H_
#define CHAT_ENGINE_AUDIO_REPORTER_H_

#include <atomic>
#include <cstdint>
#include <string_view>

#include "chat_engine/audio/error_codes.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// A tracer that also keeps the last error. Any thread may call it; each member is an atomic of its
// own.
class Reporter : public Tracer {
 public:
  explicit Reporter(int32_t instance_id) : Tracer(kModuleAudioEngine, instance_id) {}

  // Keeps and traces the error. Answers -1, for the caller to return.
  int32_t Fail(AudioEngineError error, std::string_view message);
  int32_t Fail(AudioEngineError error);
  // 0, or what Fail answers when the result is not 0.
  int32_t Check(int32_t result, AudioEngineError error, std::string_view message) {
    return result == 0 ? 0 : Fail(error, message);
  }
  // For steps after which things go on.
  void Warn(AudioEngineError error, std::string_view message, TraceLevel level = kTraceWarning);
  void WarnIf(bool failed, AudioEngineError error, std::string_view message,
              TraceLevel level = kTraceWarning) {
    if (failed) Warn(error, message, level);
  }

  int32_t LastError() const;
  void ClearError() { last_error_ = 0; }

  bool Initialized() const { return initialized_; }
  void SetInitialized(bool initialized) { initialized_ = initialized; }
  // False, with an error that names the operation, when the engine is not initialised.
  bool RequireInitialized(const char* operation);
  bool RequireInitialized() { return initialized_ || Fail(kNotInitialised) == 0; }
  // The same after tracing the call.
  bool Begin(const char* call, const char* operation);

 private:
  std::atomic<int32_t> last_error_{0};
  std::atomic<bool> initialized_{false};
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_REPORTER_H_
