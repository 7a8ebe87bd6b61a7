// Holds an object of the host's (transport, observer, handler) and knows who is calling it.
#ifndef CHAT_ENGINE_HOST_OBJECT_H_
#define CHAT_ENGINE_HOST_OBJECT_H_

#include <condition_variable>
#include <mutex>
#include <utility>

namespace OrvanRTC {

// The calls that this thread is in, of whatever object.
struct HostCall {
  const void* holder;
  const HostCall* outer;
};
inline thread_local const HostCall* current_host_call = nullptr;

template <typename Object>
class HostObject {
 public:
  // Waits for calls on other threads, so that the host may delete the former object afterwards.
  void Set(Object* object) {
    std::unique_lock<std::mutex> guard(lock_);
    object_ = nullptr;
    idle_.wait(guard, [this] { return calls_ == CallsOfThisThread(); });
    object_ = object;
  }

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

  // function(Object&) with no lock held; `otherwise` when there is no object.
  template <typename Result, typename Function>
  Result Call(Result otherwise, Function&& function) {
    Object* object = Enter();
    if (!object) return otherwise;
    const HostCall call{this, std::exchange(current_host_call, &call)};
    Result result = function(*object);
    current_host_call = call.outer;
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
  Object* Enter() {
    std::lock_guard<std::mutex> guard(lock_);
    if (object_) ++calls_;
    return object_;
  }

  void Leave() {
    std::lock_guard<std::mutex> guard(lock_);
    --calls_;
    idle_.notify_all();
  }

  int CallsOfThisThread() const {
    int count = 0;
    for (const HostCall* call = current_host_call; call; call = call->outer) {
      count += call->holder == this;
    }
    return count;
  }

  mutable std::mutex lock_;
  std::condition_variable idle_;
  Object* object_ = nullptr;
  int calls_ = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_HOST_OBJECT_H_
