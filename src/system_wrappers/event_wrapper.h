// An auto-reset event with an optional timer.
#ifndef SYSTEM_WRAPPERS_EVENT_WRAPPER_H_
#define SYSTEM_WRAPPERS_EVENT_WRAPPER_H_

#include <cstdint>
#include <memory>

namespace OrvanRTC {

enum EventResult : int {
  kEventSignaled = 1,
  kEventError = 2,
  kEventTimeout = 3,
};

constexpr uint32_t kWaitForever = 0xFFFFFFFF;

class EventWrapper {
 public:
  static std::unique_ptr<EventWrapper> Create();

  virtual ~EventWrapper() = default;
  // Both answer true on success. A signal that nobody waits for is kept until the next Wait.
  virtual bool Set() = 0;
  virtual bool Reset() = 0;

  // Consumes the signal that it answers.
  virtual EventResult Wait(uint32_t max_ms) = 0;

  // Takes the place of a running timer. A periodic timer releases one waiting thread every period;
  // a tick for which nobody waits is lost. A one-shot timer sets the event once.
  virtual bool StartTimer(bool periodic, uint32_t ms) = 0;
  virtual bool StopTimer() = 0;
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_EVENT_WRAPPER_H_
