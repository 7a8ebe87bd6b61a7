/*
 * Runs a function over and over on a pthread until it returns false or the wrapper clears the
 * alive flag. Start hands the new thread a body of its own and waits until it reports back; Stop
 * waits for the dead flag and then joins. Both sides hold the shared state by reference count, so
 * a thread that does not stop in time can outlive its wrapper. The flag is atomic; the rest of
 * that state is guarded by its mutex.
 */
#include "system_wrappers/thread_wrapper.h"

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <string>
#include <string_view>

#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

// Longer names are cut, also in the traces.
constexpr size_t kMaxNameLength = 63;

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr size_t kStackBytes = 8 << 20;  // sanitized frames are several times as large
#else
// 1 MiB, set explicitly so that it does not depend on the process's stack limit.
constexpr size_t kStackBytes = 1 << 20;
#endif

// What wrapper and running thread share, so that either may go first.
struct ThreadState {
  std::mutex lock;
  std::condition_variable changed;  // started or dead
  bool started = false;
  bool dead = true;  // ended, or never started
  uint32_t thread_id = 0;
  std::atomic<bool> alive = false;  // the loop goes on
};

// What the running thread works with.
struct ThreadBody {
  std::shared_ptr<ThreadState> state;
  ThreadRunFunction run;
  void* object;
  // Keeps the object alive while the thread runs; null when the caller passed a plain pointer.
  std::shared_ptr<void> owned_object;
  int priority;
  std::string name;
};

// Raising may need rights that the process does not have; the thread then runs as it is.
void SetPriority(int priority) {
  static constexpr int kNice[] = {0, 5, 0, -5, -10, -15};
  if (priority < kLowPriority || priority > kRealtimePriority) return;
  sched_param parameters = {};
  if (priority == kRealtimePriority) {
    parameters.sched_priority = 1;
    // Zero means the calling thread. The reset flag keeps its children from inheriting real-time
    // scheduling. If this is refused, the nice value below is used instead.
    if (sched_setscheduler(0, SCHED_RR | SCHED_RESET_ON_FORK, &parameters) == 0) return;
  }
  // On Linux the nice value belongs to a single thread, so the thread's id is passed; lower values
  // get more processor time.
  setpriority(PRIO_PROCESS, CurrentThreadId(), kNice[priority]);
}

// The system keeps 15 characters: without the prefix that several threads share they stay apart.
void SetSystemName(std::string_view name) {
  constexpr std::string_view kCommonPrefix = "rtc_core_audio_";
  // The prefix alone fills all 15 characters: "rtc_core_audio_capture" would show only the prefix,
  // but now shows "capture".
  if (name.starts_with(kCommonPrefix)) name.remove_prefix(kCommonPrefix.size());
  // The call fails for longer names instead of cutting them, and it needs a terminating zero,
  // which a string_view does not promise.
  pthread_setname_np(pthread_self(), std::string(name.substr(0, 15)).c_str());
}

void* RunThread(void* argument) {
  std::unique_ptr<ThreadBody> body(static_cast<ThreadBody*>(argument));
  // A reference of its own, because the body is gone before the dead flag is set.
  const std::shared_ptr<ThreadState> state = body->state;
  const int32_t id = static_cast<int32_t>(CurrentThreadId());
  SetPriority(body->priority);
  {
    std::lock_guard guard(state->lock);
    state->thread_id = CurrentThreadId();
    // Set before Start can return, so a stop request made after Start is not overwritten.
    state->alive = true;
    state->started = true;
    state->changed.notify_all();
  }
  if (body->name.empty()) {
    Tracer(kModulePlatform, id).Info("Thread without name started");
  } else {
    Tracer(kModulePlatform, id).Info("Thread with name:%s started ", body->name.c_str());
    SetSystemName(body->name);
  }

  // The function runs at least once, even if a stop request comes right after the start.
  do {
    if (!body->run(body->object)) state->alive = false;
  } while (state->alive);

  if (body->name.empty()) {
    Tracer(kModulePlatform, id).Info("Thread without name stopped");
  } else {
    Tracer(kModulePlatform, id).Info("Thread with name:%s stopped", body->name.c_str());
  }
  body.reset();  // may destroy the object, and with it the wrapper of this thread
  // Locked only now: the wrapper's destructor, which the reset may have run on this thread, takes
  // the same mutex.
  std::lock_guard guard(state->lock);
  state->dead = true;
  state->changed.notify_all();
  return nullptr;
}

class ThreadPosix final : public ThreadWrapper {
 public:
  ThreadPosix(ThreadRunFunction run, void* object, const std::shared_ptr<void>& owned_object,
              int priority, const char* name)
      : run_(run),
        object_(object),
        owned_object_(owned_object),
        priority_(priority),
        name_(name ? name : "", name ? strnlen(name, kMaxNameLength) : 0) {}

  ~ThreadPosix() override {
    std::lock_guard guard(state_->lock);
    if (!has_handle_) return;
    if (state_->dead) {
      pthread_join(handle_, nullptr);
    } else {
      // The destructor does not wait. The detached thread ends after its current call and frees
      // its own resources.
      state_->alive = false;
      pthread_detach(handle_);
    }
  }

  // Needs no lock and does not interrupt: the loop ends once the current call of the function
  // returns.
  void SetNotAlive() override { state_->alive = false; }

  bool Start(uint32_t& thread_id) override {
    std::unique_lock guard(state_->lock);
    // A thread whose Stop timed out is not dead yet, so it cannot be started a second time.
    if (!run_ || !state_->dead) return false;
    // Does not deadlock with the mutex held: setting the dead flag was the thread's last use of
    // it.
    if (has_handle_) pthread_join(handle_, nullptr);  // it ended by itself

    auto body = std::make_unique<ThreadBody>(
        ThreadBody{state_, run_, object_, owned_object_.lock(), priority_, name_});
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, kStackBytes);
    has_handle_ = pthread_create(&handle_, &attributes, RunThread, body.get()) == 0;
    pthread_attr_destroy(&attributes);
    if (!has_handle_) return false;
    // The thread owns the body now; had creation failed, the unique_ptr would have freed it.
    body.release();

    // The mutex has been held since before the thread was created, so the thread cannot have
    // reported yet; the wait below lets it in.
    state_->dead = false;
    state_->started = false;
    state_->changed.wait(guard, [this] { return state_->started; });
    thread_id = state_->thread_id;
    return true;
  }

  bool SetAffinity(const int* processor_numbers, uint32_t count) override {
    cpu_set_t processors;
    CPU_ZERO(&processors);
    for (uint32_t i = 0; i < count; ++i) {
      // Accepts processors 0 to 31; one number outside refuses the whole list before anything is
      // changed.
      if (processor_numbers[i] < 0 || processor_numbers[i] > 31) return false;
      CPU_SET(processor_numbers[i], &processors);
    }
    std::lock_guard guard(state_->lock);
    return has_handle_ && !state_->dead &&
           pthread_setaffinity_np(handle_, sizeof(processors), &processors) == 0;
  }

  bool Stop(int64_t timeout_ms) override {
    std::unique_lock guard(state_->lock);
    state_->alive = false;
    if (!has_handle_) return true;
    // A thread cannot wait for its own end. Called from inside the function, Stop answers false at
    // once, but the loop still ends after this call.
    const bool own_thread = pthread_equal(handle_, pthread_self());
    if (own_thread || !state_->changed.wait_for(guard, std::chrono::milliseconds(timeout_ms),
                                                [this] { return state_->dead; })) {
      guard.unlock();
      Tracer(kModulePlatform).Warning("Thread %s has not stopped: it runs on", name_.c_str());
      // The handle is kept, so a later Stop can wait again.
      return false;
    }
    if (has_handle_) pthread_join(handle_, nullptr);  // unless another Stop was faster
    has_handle_ = false;
    return true;
  }

 private:
  const ThreadRunFunction run_;
  void* const object_;
  // Weak, so that an object that owns this wrapper does not keep itself alive; only a running
  // thread holds it.
  const std::weak_ptr<void> owned_object_;
  const int priority_;
  const std::string name_;
  const std::shared_ptr<ThreadState> state_ = std::make_shared<ThreadState>();
  pthread_t handle_ = {};  // both under the state's lock
  bool has_handle_ = false;
};

}  // namespace

std::unique_ptr<ThreadWrapper> ThreadWrapper::Create(ThreadRunFunction run, void* object,
                                                     int priority, const char* name) {
  // Nothing holds the object here: the caller must keep it alive until the thread has ended.
  return std::make_unique<ThreadPosix>(run, object, nullptr, priority, name);
}

std::unique_ptr<ThreadWrapper> ThreadWrapper::Create(ThreadRunFunction run,
                                                     const std::shared_ptr<void>& object,
                                                     int priority, const char* name) {
  return std::make_unique<ThreadPosix>(run, object.get(), object, priority, name);
}

uint32_t CurrentThreadId() {
  // The system call is made once per thread, then the stored id is used.
  static thread_local const uint32_t id = static_cast<uint32_t>(syscall(SYS_gettid));
  return id;
}

}  // namespace OrvanRTC
