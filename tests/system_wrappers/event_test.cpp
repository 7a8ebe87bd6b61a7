/*
 * Pins down an event that stores at most one signal and hands it to one wait, and the timers that
 * set it once or periodically. Checks that a busy machine can upset return a bool to SucceedsOnce
 * instead of failing directly.
 */
#include "system_wrappers/event_wrapper.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>
#include <vector>

#include "../attempts.h"
#include "system_wrappers/sleep.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// Two calls of Set in a row leave one signal: the first wait takes it and the second runs out.
TEST(EventTest, KeepsOneSignalForOneWait) {
  const auto event = EventWrapper::Create();
  EXPECT_EQ(event->Wait(0), kEventTimeout);
  EXPECT_TRUE(event->Set());
  EXPECT_TRUE(event->Set());
  EXPECT_EQ(event->Wait(kWaitForever), kEventSignaled);
  EXPECT_EQ(event->Wait(0), kEventTimeout);
  event->Set();
  EXPECT_TRUE(event->Reset());
  EXPECT_EQ(event->Wait(0), kEventTimeout);
  const int64_t start = TickTime::NowMs();
  EXPECT_EQ(event->Wait(30), kEventTimeout);
  // One millisecond of slack, because both readings are whole milliseconds.
  EXPECT_GE(TickTime::NowMs() - start, 29);
}

TEST(EventTest, SignalReleasesExactlyOneOfManyThreads) {
  const auto event = EventWrapper::Create();
  std::atomic<int> released = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&] {
      if (event->Wait(kWaitForever) == kEventSignaled) ++released;
    });
  }
  for (int expected = 1; expected <= 3; ++expected) {
    event->Set();
    while (released < expected) SleepMs(1);
    // Time for a second thread to show up if one signal had released two.
    SleepMs(10);
    EXPECT_EQ(released, expected);
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(EventTest, OneShotTimerSetsTheEventOnce) {
  const auto event = EventWrapper::Create();
  EXPECT_FALSE(event->StartTimer(false, 0));
  ASSERT_TRUE(event->StartTimer(false, 10));
  EXPECT_EQ(event->Wait(2000), kEventSignaled);
  EXPECT_EQ(event->Wait(30), kEventTimeout);
  // It goes off though nobody waits; stopping it later does not take that back.
  EXPECT_TRUE(SucceedsOnce([&] {
    event->StartTimer(false, 5);
    SleepMs(20);
    EXPECT_TRUE(event->StopTimer());
    return event->Wait(0) == kEventSignaled;
  }));
  // Stopped before its time it never goes off.
  EXPECT_TRUE(SucceedsOnce([&] {
    event->StartTimer(false, 10);
    event->StopTimer();
    return event->Wait(30) == kEventTimeout;
  }));
}

TEST(EventTest, TimerWakesAThreadThatWaitsAlready) {
  const auto event = EventWrapper::Create();
  std::thread waiting([&] { EXPECT_EQ(event->Wait(kWaitForever), kEventSignaled); });
  // Lets the thread reach its wait first; a tick before that would not test the waking.
  SleepMs(20);
  event->StartTimer(true, 10);
  waiting.join();
}

TEST(EventTest, TickIsLostWhenNobodyWaits) {
  const auto event = EventWrapper::Create();
  ASSERT_TRUE(event->StartTimer(true, 200));
  // Past the first tick at 200 ms, which found nobody waiting and must leave no signal. The wait
  // of 1000 ms then meets the tick at 400 ms.
  SleepMs(210);
  EXPECT_EQ(event->Wait(0), kEventTimeout);
  EXPECT_EQ(event->Wait(1000), kEventSignaled);
  event->StopTimer();
  // Longer than one period, so a timer still running would be noticed.
  EXPECT_EQ(event->Wait(210), kEventTimeout);
}

// Counts ticks of 10 ms while more threads than processors are busy.
int CountTicks(int64_t duration_ms) {
  std::atomic<bool> stop = false;
  std::vector<std::thread> busy;
  // Two spinning threads for each processor; hardware_concurrency may answer 0, and then none are
  // started.
  for (unsigned i = 0; i < 2 * std::thread::hardware_concurrency(); ++i) {
    busy.emplace_back([&] {
      while (!stop) {
      }
    });
  }
  const auto event = EventWrapper::Create();
  const int64_t end = TickTime::NowMs() + duration_ms;
  event->StartTimer(true, 10);
  int ticks = 0;
  while (event->Wait(1000) == kEventSignaled && TickTime::NowMs() <= end) ++ticks;
  // Must come before the joins, as the busy threads spin until they see it.
  stop = true;
  for (std::thread& thread : busy) thread.join();
  return ticks;
}

TEST(EventTest, PeriodicTimerKeepsItsPace) {
  // 500 ms at 10 ms a tick make 50, give or take 3.
  EXPECT_TRUE(SucceedsOnce([] { return std::abs(CountTicks(500) - 50) <= 3; }));
}
TEST(EventTest, DISABLED_PeriodicTimerKeepsItsPaceForLong) {
  EXPECT_NEAR(CountTicks(10000), 1000, 3);
}

}  // namespace
}  // namespace OrvanRTC
