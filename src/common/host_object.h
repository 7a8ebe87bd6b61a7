// Holds an object of somebody else's (the host's transport, a module's callback) and knows who is
// calling it.
#ifndef COMMON_HOST_OBJECT_H_
#define COMMON_HOST_OBJECT_H_

#include <condition_variable>
#include <mutex>
#include <utility>

namespace OrvanRTC {

// Counts the calls of one object that are in progress.
class HostCalls {
 public:
  HostCalls(const HostCalls&) = delete;
  HostCalls& operator=(const HostCalls&) = delete;

 protected:
  // One that this thread is in, of whatever object.
  struct Call {
    HostCalls* holder;
    const Call* outer;
  };
  static inline thread_local const Call* current_call = nullptr;

  HostCalls() = default;

  void Leave() {
    std::lock_guard<std::mutex> guard(lock_);
    --calls_;
    idle_.notify_all();
  }

  // Waits for calls on other threads. Whoever waits from within a call does not wait for others who
  // do the same, since they could wait for each other.
  void AwaitIdle() {
    SuspendCalls(1);
    {
      std::unique_lock<std::mutex> guard(lock_);
      idle_.wait(guard, [this] { return calls_ == (current_call ? suspended_ : 0); });
    }
    SuspendCalls(-1);
  }

  mutable std::mutex lock_;
  std::condition_variable idle_;
  int calls_ = 0;

 private:
  // Those that this thread is in.
  static void SuspendCalls(int change) {
    for (const Call* call = current_call; call; call = call->outer) {
      std::lock_guard<std::mutex> guard(call->holder->lock_);
      call->holder->suspended_ += change;
      call->holder->idle_.notify_all();
    }
  }

  int suspended_ = 0;  // of the calls, those whose threads wait
};

template <typename Object>
class HostObject : private HostCalls {
 public:
  // Waits for calls on other threads, so that the host may delete the former object afterwards; in
  // a call of the host's, once that call has returned.
  void Set(Object* object) {
    Exchange(nullptr);
    AwaitIdle();
    Exchange(object);
  }

  // Takes away this object and no other; waits like Set.
  void Remove(const Object* object) {
    {
      std::lock_guard<std::mutex> guard(lock_);
      if (object_ != object) return;
      object_ = nullptr;
    }
    AwaitIdle();
  }

  // Takes the object away without waiting. Only for an owner that is deleted while a thread of its
  // own has not ended in time.
  void Forget() { Exchange(nullptr); }

  // False, and nothing changes, when there is one already.
  bool SetIfNone(Object* object) {
    std::lock_guard<std::mutex> guard(lock_);
    if (object_) return false;
    object_ = object;
    return true;
  }

  bool IsSet() const {
    std::lock_guard<std::mutex> guard(lock_);
    return object_ != nullptr;
  }

  // Somebody is in a call just now.
  bool IsInUse() const {
    std::lock_guard<std::mutex> guard(lock_);
    return calls_ > 0;
  }

  // function(Object&) with no lock held; `otherwise` when there is no object.
  template <typename Result, typename Function>
  Result Call(Result otherwise, Function&& function) {
    Object* object = Enter();
    if (!object) return otherwise;
    const HostCalls::Call call{this, std::exchange(current_call, &call)};
    Result result = function(*object);
    current_call = call.outer;
    Leave();
    return result;
  }

  template <typename Function>
  void Tell(Function&& function) {
    Call(0, [&](Object& object) {
      function(object);
      return 0;
    });
  }

 private:
  void Exchange(Object* object) {
    std::lock_guard<std::mutex> guard(lock_);
    object_ = object;
  }

  Object* Enter() {
    std::lock_guard<std::mutex> guard(lock_);
    if (object_) ++calls_;
    return object_;
  }

  Object* object_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // COMMON_HOST_OBJECT_H_
