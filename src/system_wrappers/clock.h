// The time source that modules are given, so that a test can drive them through time.
#ifndef SYSTEM_WRAPPERS_CLOCK_H_
#define SYSTEM_WRAPPERS_CLOCK_H_

#include <atomic>
#include <cstdint>

namespace OrvanRTC {

constexpr uint32_t kNtpJan1970 = 2208988800u;  // seconds from 1900 to 1970

// Seconds and microseconds since 1970.
struct TimeVal {
  uint32_t seconds;
  uint32_t microseconds;
};

// All readings derive from NowMs. The NTP readings count from an arbitrary fixed moment, not from
// the calendar: compare them only with each other.
class Clock {
 public:
  virtual ~Clock() = default;
  virtual int64_t NowMs() const = 0;
  virtual int64_t NowUs() const;
  virtual void NowNtp(uint32_t& seconds, uint32_t& fraction) const;  // fraction: 2^32 per second
  virtual int64_t NowNtpMs() const;
  virtual TimeVal NowTimeVal() const;

  // Process-wide, never deleted by a caller.
  static Clock* SystemClock();

  static int64_t NtpToMs(uint32_t seconds, uint32_t fraction);
};

// For tests: stands still until it is moved.
class SettableClock : public Clock {
 public:
  explicit SettableClock(int64_t now_ms = 0) : now_ms_(now_ms) {}
  int64_t NowMs() const override { return now_ms_; }
  void SetMs(int64_t now_ms) { now_ms_ = now_ms; }
  void AdvanceMs(int64_t ms) { now_ms_ += ms; }

 private:
  std::atomic<int64_t> now_ms_;
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_CLOCK_H_
