// Gives something to one thread at a time for long, while others wait at most so long.
#ifndef MODULES_VIDEO_CODING_MAIN_RECEIVING_EXCLUSIVE_USE_H_
#define MODULES_VIDEO_CODING_MAIN_RECEIVING_EXCLUSIVE_USE_H_

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace OrvanRTC {

class ExclusiveUse {
 public:
  // The thread's until the end of the scope. Not granted when the thread has it already (it was
  // called back by what it uses), nor when somebody else does not let go within 2 s.
  class Turn {
   public:
    explicit Turn(ExclusiveUse* use) : use_(use), granted_(use->Begin()) {}
    ~Turn() {
      if (granted_) use_->End();
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    explicit operator bool() const { return granted_; }

   private:
    ExclusiveUse* const use_;
    const bool granted_;
  };

 private:
  bool Begin() {
    std::unique_lock guard(lock_);
    if (user_ == std::this_thread::get_id()) return false;
    if (!free_.wait_for(guard, std::chrono::seconds(2),
                        [this] { return user_ == std::thread::id(); })) {
      return false;
    }
    user_ = std::this_thread::get_id();
    return true;
  }
  void End() {
    std::lock_guard guard(lock_);
    user_ = {};
    free_.notify_one();
  }

  std::mutex lock_;  // held for moments only
  std::condition_variable free_;
  std::thread::id user_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RECEIVING_EXCLUSIVE_USE_H_
