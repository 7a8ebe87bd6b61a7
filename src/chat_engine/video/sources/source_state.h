// Whether the local source runs.
#ifndef CHAT_ENGINE_VIDEO_SOURCES_SOURCE_STATE_H_
#define CHAT_ENGINE_VIDEO_SOURCES_SOURCE_STATE_H_

#include <mutex>
#include <utility>

namespace OrvanRTC {

// One thread at a time starts or stops the source, which takes a while. Whoever wants something
// else meanwhile, perhaps from within a callback that the first one waits for, leaves it to that
// thread.
class SourceState {
 public:
  enum class Next { kNothing, kStop, kStartAnew };

  // Also while the source starts or stops.
  bool IsOn() const {
    std::lock_guard<std::mutex> guard(lock_);
    return state_ != kOff;
  }

  // False: it runs already, or will once another thread is ready.
  bool BeginStart() {
    std::lock_guard<std::mutex> guard(lock_);
    if (state_ == kStopping || next_ == Next::kStop) next_ = Next::kStartAnew;
    if (state_ != kOff) return false;
    state_ = kStarting;
    return true;
  }
  // What the thread that started it has to do now.
  Next EndStart(bool succeeded) {
    std::lock_guard<std::mutex> guard(lock_);
    state_ = succeeded ? kRunning : kOff;
    const Next next = std::exchange(next_, Next::kNothing);
    return succeeded || next == Next::kStartAnew ? next : Next::kNothing;
  }

  // False: it is off, or will be once another thread is ready.
  bool BeginStop() {
    std::lock_guard<std::mutex> guard(lock_);
    if (state_ == kStarting) next_ = Next::kStop;
    if (state_ == kStopping) next_ = Next::kNothing;
    if (state_ != kRunning) return false;
    state_ = kStopping;
    return true;
  }
  Next EndStop() {
    std::lock_guard<std::mutex> guard(lock_);
    state_ = kOff;
    return std::exchange(next_, Next::kNothing);
  }

 private:
  enum State { kOff, kStarting, kRunning, kStopping };

  mutable std::mutex lock_;  // taken alone
  State state_ = kOff;
  Next next_ = Next::kNothing;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_SOURCES_SOURCE_STATE_H_
