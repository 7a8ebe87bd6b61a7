/*
 * Checks how a ProcessThread chooses among registered modules, and that modules can be added and
 * removed while it runs, even from within a call. The modules live on the test's stack and the
 * thread outlives them, so those still registered are taken out before a test ends.
 */
#include "system_wrappers/process_thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <memory>

#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/sleep.h"

namespace OrvanRTC {
namespace {

class TestModule : public Module {
 public:
  explicit TestModule(
      int32_t interval_ms, std::function<void()> work = [] {})
      : interval_ms_(interval_ms), work_(std::move(work)) {}
  int32_t ChangeId(int32_t) override { return 0; }
  // The answer never changes with time: a module with 0 is due at each pass, one with 500 at none.
  int32_t TimeUntilNextProcess() override { return interval_ms_; }
  int32_t Process() override {
    // Counted before the work, so a module that removes itself has its call on record.
    ++calls;
    work_();
    return 0;
  }
  std::atomic<int> calls = 0;

 private:
  const int32_t interval_ms_;
  const std::function<void()> work_;
};

// Lets unique_ptr end a thread through Destroy instead of delete.
struct Destroyer {
  void operator()(ProcessThread* thread) const { ProcessThread::Destroy(thread); }
};
using ProcessThreadOwner = std::unique_ptr<ProcessThread, Destroyer>;

TEST(ProcessThreadTest, CallsOnlyModulesThatAreDue) {
  const ProcessThreadOwner thread(ProcessThread::Create("process"));
  TestModule due(0);
  TestModule later(500);
  EXPECT_EQ(thread->Stop(), 0);
  EXPECT_EQ(thread->DeRegisterModule(&due), -1);
  EXPECT_EQ(thread->RegisterModule(&later), 0);
  ASSERT_EQ(thread->Start(), 0);
  EXPECT_EQ(thread->Start(), -1);
  EXPECT_EQ(thread->RegisterModule(&due), 0);  // wakes the thread
  EXPECT_EQ(thread->RegisterModule(&due), -1);
  // Gives up after some two seconds, so that a thread that was not woken fails the test instead of
  // hanging it.
  for (int i = 0; i < 2000 && due.calls < 3; ++i) SleepMs(1);
  EXPECT_GE(due.calls, 3);
  EXPECT_EQ(thread->DeRegisterModule(&due), 0);
  // Once DeRegisterModule has returned, no further call may come; its caller may destroy the
  // module next.
  const int calls = due.calls;
  SleepMs(20);
  EXPECT_EQ(due.calls, calls);
  EXPECT_EQ(later.calls, 0);
  EXPECT_EQ(thread->Stop(), 0);
  ASSERT_EQ(thread->Start(), 0);  // again
  EXPECT_EQ(thread->Stop(), 0);
  EXPECT_EQ(thread->DeRegisterModule(&later), 0);
}

TEST(ProcessThreadTest, ModulesMayLeaveDuringAPass) {
  const ProcessThreadOwner thread(ProcessThread::Create(nullptr));
  TestModule last(0);
  TestModule next(0);
  std::atomic<bool> left = false;
  TestModule first(0, [&] {
    thread->DeRegisterModule(&first);
    thread->DeRegisterModule(&next);  // whose turn it would be now
    left = true;
  });
  // The pass goes from the newest to the oldest, so the one registered last has the first turn. It
  // removes itself and its successor, and the pass must still reach the remaining module.
  for (TestModule* module : {&last, &next, &first}) thread->RegisterModule(module);
  ASSERT_EQ(thread->Start(), 0);
  while (!left || last.calls < 2) SleepMs(1);
  EXPECT_EQ(thread->Stop(), 0);
  EXPECT_EQ(first.calls, 1);
  EXPECT_EQ(next.calls, 0);
  thread->DeRegisterModule(&last);
}

}  // namespace
}  // namespace OrvanRTC
