// Timers need no thread of their own: whoever waits knows the next deadline and wakes up for it.
// Deadlines are multiples of the period from the timer's start, so ticks do not drift.
#include "system_wrappers/event_wrapper.h"

#include <pthread.h>
#include <time.h>

#include <algorithm>

namespace OrvanRTC {
namespace {

constexpr int64_t kNever = INT64_MAX;
constexpr int64_t kNsPerMs = 1000000;
constexpr int64_t kNsPerSecond = 1000000000;

int64_t NowNs() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * kNsPerSecond + now.tv_nsec;
}

class EventPosix final : public EventWrapper {
 public:
  EventPosix() {
    pthread_mutex_init(&mutex_, nullptr);
    pthread_condattr_t attributes;
    pthread_condattr_init(&attributes);
    pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
    pthread_cond_init(&changed_, &attributes);
    pthread_condattr_destroy(&attributes);
  }

  ~EventPosix() override {
    pthread_cond_destroy(&changed_);
    pthread_mutex_destroy(&mutex_);
  }

  bool Set() override {
    pthread_mutex_lock(&mutex_);
    signaled_ = true;
    pthread_cond_signal(&changed_);
    pthread_mutex_unlock(&mutex_);
    return true;
  }

  bool Reset() override {
    pthread_mutex_lock(&mutex_);
    if (one_shot_ns_ <= NowNs()) one_shot_ns_ = kNever;
    signaled_ = false;
    pthread_mutex_unlock(&mutex_);
    return true;
  }

  EventResult Wait(uint32_t max_ms) override {
    pthread_mutex_lock(&mutex_);
    int64_t now = NowNs();
    const int64_t deadline = max_ms == kWaitForever ? kNever : now + max_ms * kNsPerMs;
    if (waiters_++ == 0) ticks_taken_ = TicksUntil(now) - ticks_owed_;
    EventResult result = kEventTimeout;
    while (true) {
      if (TakeSignal(now)) {
        result = kEventSignaled;
        break;
      }
      if (now >= deadline) break;
      const int error = SleepUntil(std::min({deadline, one_shot_ns_, NextTickNs()}));
      if (error != 0 && error != ETIMEDOUT) {
        result = kEventError;
        break;
      }
      now = NowNs();
    }
    // Ticks that came due while the system kept this waiting thread from running are not lost.
    if (--waiters_ == 0) ticks_owed_ = std::min(TicksUntil(now) - ticks_taken_, kMaxTicksOwed);
    pthread_mutex_unlock(&mutex_);
    return result;
  }

  bool StartTimer(bool periodic, uint32_t ms) override {
    pthread_mutex_lock(&mutex_);
    ClearTimer();
    if (ms != 0) {
      start_ns_ = NowNs();
      if (periodic) {
        period_ns_ = ms * kNsPerMs;
      } else {
        one_shot_ns_ = start_ns_ + ms * kNsPerMs;
      }
      pthread_cond_broadcast(&changed_);  // waiting threads have a new deadline
    }
    pthread_mutex_unlock(&mutex_);
    return ms != 0;
  }

  bool StopTimer() override {
    pthread_mutex_lock(&mutex_);
    ClearTimer();
    pthread_mutex_unlock(&mutex_);
    return true;
  }

 private:
  static constexpr int64_t kMaxTicksOwed = 10;

  void ClearTimer() {
    if (one_shot_ns_ <= NowNs()) signaled_ = true;  // it went off before it was stopped
    one_shot_ns_ = kNever;
    period_ns_ = 0;
    ticks_taken_ = 0;
    ticks_owed_ = 0;
  }

  int64_t TicksUntil(int64_t now) const {
    return period_ns_ == 0 ? 0 : (now - start_ns_) / period_ns_;
  }

  int64_t NextTickNs() const {
    return period_ns_ == 0 ? kNever : start_ns_ + (ticks_taken_ + 1) * period_ns_;
  }

  bool TakeSignal(int64_t now) {
    if (one_shot_ns_ <= now) {
      one_shot_ns_ = kNever;
      signaled_ = true;
    }
    if (signaled_) {
      signaled_ = false;
      return true;
    }
    if (TicksUntil(now) <= ticks_taken_) return false;
    ++ticks_taken_;
    return true;
  }

  int SleepUntil(int64_t wake_ns) {
    if (wake_ns == kNever) return pthread_cond_wait(&changed_, &mutex_);
    const timespec wake = {wake_ns / kNsPerSecond, wake_ns % kNsPerSecond};
    return pthread_cond_timedwait(&changed_, &mutex_, &wake);
  }

  pthread_mutex_t mutex_;  // guards everything below
  pthread_cond_t changed_;
  bool signaled_ = false;
  int waiters_ = 0;
  int64_t one_shot_ns_ = kNever;  // when the one-shot timer goes off
  int64_t start_ns_ = 0;          // of the periodic timer
  int64_t period_ns_ = 0;         // 0: no periodic timer
  int64_t ticks_taken_ = 0;       // since the start, with those that nobody waited for
  int64_t ticks_owed_ = 0;        // to the next thread that waits
};

}  // namespace

std::unique_ptr<EventWrapper> EventWrapper::Create() { return std::make_unique<EventPosix>(); }

}  // namespace OrvanRTC
