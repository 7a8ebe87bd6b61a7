// A named worker thread that calls one function over and over.
#ifndef SYSTEM_WRAPPERS_THREAD_WRAPPER_H_
#define SYSTEM_WRAPPERS_THREAD_WRAPPER_H_

#include <cstdint>
#include <memory>

namespace OrvanRTC {

enum ThreadPriority : int {
  kLowPriority = 1,
  kNormalPriority = 2,
  kHighPriority = 3,
  kHighestPriority = 4,
  kRealtimePriority = 5,
};

// True: call me again.
using ThreadRunFunction = bool (*)(void* object);

class ThreadWrapper {
 public:
  // The caller answers for the object's life: it must outlive the thread, also when Stop fails.
  static std::unique_ptr<ThreadWrapper> Create(ThreadRunFunction run, void* object, int priority,
                                               const char* name);
  // The running thread holds a reference to the object, so a thread that does not end in time keeps
  // alive what it uses. The wrapper itself holds none: the object may own it.
  static std::unique_ptr<ThreadWrapper> Create(ThreadRunFunction run,
                                               const std::shared_ptr<void>& object, int priority,
                                               const char* name);

  // Call Stop first. Deleting the wrapper of a thread that still runs lets it run on alone until
  // its current call returns.
  virtual ~ThreadWrapper() = default;

  // The loop ends when the current call of the run function returns. Wake it if it blocks.
  virtual void SetNotAlive() = 0;

  // Returns when the thread runs. False: no run function, already running, or refused by the
  // system.
  virtual bool Start(uint32_t& thread_id) = 0;

  // Processor numbers 0 to 31, for the running thread.
  virtual bool SetAffinity(const int* processor_numbers, uint32_t count) = 0;

  // Ends the loop and waits for it. False: the thread still runs and still uses its object and
  // function; neither may be destroyed.
  virtual bool Stop(int64_t timeout_ms = 2000) = 0;
};

// Of the calling thread, as the trace shows it.
uint32_t CurrentThreadId();

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_THREAD_WRAPPER_H_
