// The audio engine's last error and whether it is initialised.
#ifndef CHAT_ENGINE_AUDIO_STATISTICS_H_
#define CHAT_ENGINE_AUDIO_STATISTICS_H_

#include <atomic>
#include <cstdint>

#include "system_wrappers/trace.h"

namespace OrvanRTC {

// Any thread may call it; each member is an atomic of its own.
class Statistics {
 public:
  explicit Statistics(int32_t instance_id) : instance_id_(instance_id) {}

  void SetLastError(int32_t code) { last_error_ = code; }
  // Traces "error code is set to %d".
  void SetLastError(int32_t code, TraceLevel level);
  // Traces "%s (error=%d)".
  void SetLastError(int32_t code, TraceLevel level, const char* message);
  int32_t LastError() const;

  bool Initialized() const { return initialized_; }
  void SetInitialized(bool initialized) { initialized_ = initialized; }

  // False, with error 8026 and the operation's name, when the engine is not initialised.
  bool RequireInitialized(const char* operation);

 private:
  const int32_t instance_id_;
  std::atomic<int32_t> last_error_{0};
  std::atomic<bool> initialized_{false};
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_STATISTICS_H_
