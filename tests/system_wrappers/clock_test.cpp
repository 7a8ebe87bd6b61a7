/*
 * Replaces the tick source by a number the test sets, and checks that the clock's other readings
 * are that number plus fixed offsets.
 */
#include "system_wrappers/clock.h"

#include <gtest/gtest.h>

#include <atomic>

#include "system_wrappers/sleep.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// Global because the source given to SetSource is a lambda without captures.
std::atomic<int64_t> g_now_ms;

TEST(ClockTest, DerivesEveryReadingFromTheTicks) {
  TickTime::SetSource([] { return g_now_ms.load(); });
  const Clock& clock = *Clock::SystemClock();
  for (uint32_t second : {0u, 1u, 4294968u}) {  // the last one is past 32 bits of milliseconds
    g_now_ms = second * int64_t{1000};
    EXPECT_EQ(TickTime::TimeGetTime64(), g_now_ms);
    EXPECT_EQ(clock.NowUs(), g_now_ms * 1000);
    EXPECT_EQ(clock.NowTimeVal().seconds, 3373865674u + second);
    EXPECT_EQ(clock.NowTimeVal().microseconds, 955161u);
    uint32_t seconds, fraction;
    clock.NowNtp(seconds, fraction);
    EXPECT_EQ(seconds, 1287887178u + second);
    // 4102385257 / 2^32 is 0.955161, the same part of a second as the microseconds above.
    EXPECT_EQ(fraction, 4102385257u);
    EXPECT_EQ(clock.NowNtpMs(), 1287887178955 + g_now_ms);
    EXPECT_EQ(Clock::NtpToMs(seconds, fraction), clock.NowNtpMs());
  }
  // Otherwise the next test would measure a time that stands still.
  TickTime::SetSource(nullptr);
  // 2147483648 is half of 2^32: 1 s and 500 ms.
  EXPECT_EQ(Clock::NtpToMs(1, 2147483648u), 1500);
}

TEST(ClockTest, FollowsRealTime) {
  const int64_t start = TickTime::NowMs();
  SleepMs(50);
  EXPECT_GE(TickTime::NowMs() - start, 49);
  EXPECT_LT(TickTime::NowMs() - start, 5000);
}

}  // namespace
}  // namespace OrvanRTC
