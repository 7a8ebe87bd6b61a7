/*
 * Reads the monotonic system clock, or a replacement source, and derives the other time formats
 * from its milliseconds.
 */
#include "system_wrappers/clock.h"

#include <time.h>

#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

int64_t SystemNowUs() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * int64_t{1000000} + now.tv_nsec / 1000;
}
int64_t SystemNowMs() { return SystemNowUs() / 1000; }

std::atomic<int64_t (*)()> g_now_ms = SystemNowMs;

class TickClock final : public Clock {
 public:
  int64_t NowMs() const override { return TickTime::NowMs(); }
};

}  // namespace

int64_t TickTime::NowMs() { return g_now_ms.load(std::memory_order_relaxed)(); }

int64_t TickTime::NowUs() {
  // Loaded once, so that the comparison and the call use the same source. A replacement counts
  // only milliseconds: 5 gives 5000.
  const auto now_ms = g_now_ms.load(std::memory_order_relaxed);
  return now_ms == SystemNowMs ? SystemNowUs() : 1000 * now_ms();
}

void TickTime::SetSource(int64_t (*now_ms)()) { g_now_ms = now_ms ? now_ms : SystemNowMs; }

int64_t Clock::NowUs() const { return NowMs() * 1000; }

TimeVal Clock::NowTimeVal() const {
  // 1970 in units of 100 ns since 1601. The count of milliseconds is taken as if it began in 1601,
  // which wraps: the result is no calendar time, but it advances evenly.
  constexpr uint64_t kJan1970 = 116444736000000000u;
  const uint64_t time = static_cast<uint64_t>(NowMs()) * 10000 - kJan1970;
  return {static_cast<uint32_t>(time / 10000000), static_cast<uint32_t>(time % 10000000 / 10)};
}

void Clock::NowNtp(uint32_t& seconds, uint32_t& fraction) const {
  const TimeVal now = NowTimeVal();
  seconds = now.seconds + kNtpJan1970;
  // Half a second, 500000, gives 2147483648. The largest input, 999999, gives 4294963001 and still
  // fits 32 bits.
  fraction = static_cast<uint32_t>(now.microseconds / 1e6 * 4294967296.0 + 0.5);
}

int64_t Clock::NowNtpMs() const {
  const TimeVal now = NowTimeVal();
  const uint32_t seconds = now.seconds + kNtpJan1970;
  // Rounds to the nearest millisecond, since the wrap in NowTimeVal leaves 161 odd microseconds on
  // top of whole milliseconds.
  return seconds * int64_t{1000} + (now.microseconds + 500) / 1000;
}

int64_t Clock::NtpToMs(uint32_t seconds, uint32_t fraction) {
  constexpr double kFractionPerMs = 4294967.296;
  // A fraction of 2147483648 is 500 ms; adding 0.5 before the cast rounds to nearest.
  return seconds * int64_t{1000} + static_cast<int64_t>(fraction / kFractionPerMs + 0.5);
}

Clock* Clock::SystemClock() {
  static TickClock clock;
  return &clock;
}

}  // namespace OrvanRTC
