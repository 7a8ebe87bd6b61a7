/*
 * Checks the thread wrapper's life cycle, names and processor binding, and then the two kinds of
 * lock. Worker serves as the thread function of several tests: each call reports itself and then
 * waits for an event, so the test decides when the call returns and whether another follows.
 */
#include "system_wrappers/thread_wrapper.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sched.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "../attempts.h"
#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/rw_lock_wrapper.h"
#include "system_wrappers/sleep.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

struct Worker {
  const std::unique_ptr<EventWrapper> go_on = EventWrapper::Create();
  std::atomic<int> calls = 0;
  std::atomic<bool> again = true;
  // Not atomic: the test reads it only after Stop has succeeded, when the thread no longer writes.
  std::string name;  // as the system knows it

  static bool Run(void* object) {
    auto* worker = static_cast<Worker*>(object);
    // Linux keeps 15 characters of a thread's name and a terminating zero.
    char text[16];
    pthread_getname_np(pthread_self(), text, sizeof(text));
    worker->name = text;
    ++worker->calls;
    worker->go_on->Wait(kWaitForever);
    // True asks to be called again, false ends the thread.
    return worker->again;
  }
};

TEST(ThreadTest, RunsUntilTheFunctionSaysNo) {
  Worker worker;
  const auto thread = ThreadWrapper::Create(Worker::Run, &worker, kNormalPriority, "worker");
  EXPECT_TRUE(thread->Stop());  // never started
  uint32_t id = 0;
  ASSERT_TRUE(thread->Start(id));
  EXPECT_NE(id, CurrentThreadId());
  EXPECT_FALSE(thread->Start(id));
  worker.go_on->Set();
  while (worker.calls < 2) SleepMs(1);
  // Set before the event, since the waiting call reads it as soon as it wakes.
  worker.again = false;
  worker.go_on->Set();
  // Lets the thread end by itself, so that Stop meets one that has already finished.
  SleepMs(50);
  const int64_t start = TickTime::NowMs();
  EXPECT_TRUE(thread->Stop());
  EXPECT_LT(TickTime::NowMs() - start, 1000);
  EXPECT_EQ(worker.calls, 2);

  ASSERT_TRUE(thread->Start(id));  // a second life
  // `again` is still false, so the second life has a single call, the third in total. The event
  // keeps the signal should it come before the wait.
  worker.go_on->Set();
  EXPECT_TRUE(thread->Stop());
  EXPECT_EQ(worker.calls, 3);

  EXPECT_FALSE(ThreadWrapper::Create(nullptr, &worker, kNormalPriority, nullptr)->Start(id));
}

// Stop gives up on a function that does not return, after about two seconds. The thread still uses
// the worker then, so its own share must keep the object alive until the function is done, even
// with the wrapper and the test's pointer gone.
TEST(ThreadTest, HungThreadKeepsItsObjectAlive) {
  auto worker = std::make_shared<Worker>();
  const std::weak_ptr<Worker> watch = worker;
  // A plain reference, so that the test holds no share of the worker through it.
  EventWrapper& go_on = *worker->go_on;
  auto thread = ThreadWrapper::Create(Worker::Run, worker, kNormalPriority, "hung");
  uint32_t id;
  ASSERT_TRUE(thread->Start(id));
  while (worker->calls == 0) SleepMs(1);
  const int64_t start = TickTime::NowMs();
  EXPECT_FALSE(thread->Stop());
  EXPECT_GE(TickTime::NowMs() - start, 1900);
  EXPECT_LT(TickTime::NowMs() - start, 6000);

  thread.reset();
  worker.reset();
  // An assertion that ends the test, because go_on lies inside the worker and must not be touched
  // once that is gone.
  ASSERT_FALSE(watch.expired());
  go_on.Set();
  for (int i = 0; i < 1000 && !watch.expired(); ++i) SleepMs(1);
  EXPECT_TRUE(watch.expired());
}

TEST(ThreadTest, NamesStayApartWithinFifteenCharacters) {
  struct Case {
    const char *name, *system_name;
  };
  // The first name loses its "rtc_core_audio_" and fits with 14 characters; the second is cut
  // after 15.
  for (const Case& c : {Case{"rtc_core_audio_capture_thread", "capture_thread"},
                        Case{"external_audio_module_thread", "external_audio_"}}) {
    Worker worker;
    const auto thread = ThreadWrapper::Create(Worker::Run, &worker, kRealtimePriority, c.name);
    uint32_t id;
    ASSERT_TRUE(thread->Start(id));
    while (worker.calls == 0) SleepMs(1);
    // `again` stays true here, so it is this call that keeps the function from being run once
    // more.
    thread->SetNotAlive();
    worker.go_on->Set();
    EXPECT_TRUE(thread->Stop());
    EXPECT_EQ(worker.name, c.system_name);
  }
}

TEST(ThreadTest, RunsOnTheProcessorsItIsGiven) {
  // Static because the thread function captures nothing. They are set anew below so that a
  // repeated run does not begin with old values.
  static std::atomic<bool> bound;
  static std::atomic<int> processors;
  bound = false;
  processors = -1;
  const auto thread = ThreadWrapper::Create(
      [](void*) {
        if (!bound) return true;
        cpu_set_t set;
        pthread_getaffinity_np(pthread_self(), sizeof(set), &set);
        // Gives 1 only if processor 0 is allowed and no other is.
        processors = CPU_ISSET(0, &set) ? CPU_COUNT(&set) : 0;
        return false;
      },
      nullptr, kNormalPriority, nullptr);
  const int first = 0;
  EXPECT_FALSE(thread->SetAffinity(&first, 1));  // not running
  uint32_t id;
  ASSERT_TRUE(thread->Start(id));
  const int unknown = 32;
  EXPECT_FALSE(thread->SetAffinity(&unknown, 1));
  EXPECT_TRUE(thread->SetAffinity(&first, 1));
  // Only now may the thread look at its processors; earlier it would see the set it started with.
  bound = true;
  while (processors < 0) SleepMs(1);
  EXPECT_TRUE(thread->Stop());
  EXPECT_EQ(processors, 1);
}

TEST(LockTest, CriticalSectionIsReentrantAndExclusive) {
  const auto lock = CriticalSectionWrapper::Create();
  int count = 0;
  const auto add = [&] {
    for (int i = 0; i < 10000; ++i) {
      std::lock_guard outer(*lock);
      // The same thread locks twice, which would block for ever if the lock were not reentrant.
      std::lock_guard inner(*lock);
      ++count;
    }
  };
  std::thread other(add);
  add();
  other.join();
  // An increment lost between the two threads would leave less than 20000.
  EXPECT_EQ(count, 20000);
}

// Answers whether a writer that waits gets in before a reader that comes later. Two shared holds
// keep the writer out, and the reader then notes whether the writing had been done when it was let
// in. False may also mean that the writer thread started too late.
bool ReadsAfterAWaitingWriter() {
  const auto lock = RWLockWrapper::Create();
  lock->AcquireShared();
  lock->AcquireShared();
  std::atomic<bool> wrote = false;
  std::atomic<bool> writer_was_first = false;
  std::thread writer([&] {
    std::lock_guard guard(*lock);
    wrote = true;
  });
  SleepMs(50);
  std::thread reader([&] {
    std::shared_lock guard(*lock);
    writer_was_first = wrote.load();
  });
  SleepMs(50);
  EXPECT_FALSE(wrote);
  // Both holds must go before the joins, or the writer would wait for ever.
  lock->ReleaseShared();
  lock->ReleaseShared();
  writer.join();
  reader.join();
  return writer_was_first;
}

TEST(LockTest, WaitingWriterHoldsNewReadersBack) {
  EXPECT_TRUE(SucceedsOnce(ReadsAfterAWaitingWriter)) << "the writer may come late";
}

}  // namespace
}  // namespace OrvanRTC
