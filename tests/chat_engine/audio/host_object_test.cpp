/*
 * Checks what happens when a host pointer is cleared while calls through it still run. Tell runs a
 * callable with the host that Set stored. Clearing from inside calls on two threads must not
 * deadlock, and clearing from outside must not return before the running call has ended.
 */
#include "common/host_object.h"

#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <chrono>
#include <future>
#include <thread>

namespace OrvanRTC {
namespace {

// Two threads of the engine tell the host something, and both times the host wants to hear no more.
TEST(HostObject, MayBeClearedInCallsOnTwoThreads) {
  HostObject<int> first, second;
  int host = 0;
  const struct {
    HostObject<int>* called[2];
    HostObject<int>* cleared[2];
  } kCases[] = {{{&first, &first}, {&first, &first}}, {{&first, &second}, {&second, &first}}};
  for (const auto& c : kCases) {
    first.Set(&host);
    second.Set(&host);
    std::barrier both(2);
    std::future<void> threads[2];
    for (int i = 0; i < 2; ++i) {
      threads[i] = std::async(std::launch::async, [&both, &c, i] {
        c.called[i]->Tell([&](int&) {
          // Both calls are inside Tell before either clears, so a Set that waited for the other
          // call would hang.
          both.arrive_and_wait();
          c.cleared[i]->Set(nullptr);
        });
      });
    }
    for (std::future<void>& thread : threads) {
      ASSERT_EQ(thread.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    }
    EXPECT_FALSE(c.cleared[0]->IsSet());
  }
}

// The host deletes the object after this.
TEST(HostObject, WaitsForACallThatClearsAnother) {
  HostObject<int> object, other;
  int host = 0;
  object.Set(&host);
  std::promise<void> entered;
  std::atomic<bool> left = false;
  std::thread call([&] {
    object.Tell([&](int&) {
      entered.set_value();
      other.Set(nullptr);
      // Long enough that a Set which does not wait would return while left is still false.
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      left = true;
    });
  });
  entered.get_future().wait();
  object.Set(nullptr);
  EXPECT_TRUE(left);
  call.join();
}

}  // namespace
}  // namespace OrvanRTC
