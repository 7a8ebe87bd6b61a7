// What every test on this clock relies on.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <future>
#include <mutex>
#include <semaphore>
#include <shared_mutex>
#include <string>
#include <thread>

namespace {

using std::chrono::milliseconds;
using Clock = std::chrono::steady_clock;

// Reading the clock itself moves it by 50 ns, and the cast drops what is short of a whole
// millisecond. So the tests can ask for exact numbers, as long as such small steps add up to less
// than one millisecond.
int64_t MillisecondsSince(Clock::time_point begin) {
  return std::chrono::duration_cast<milliseconds>(Clock::now() - begin).count();
}

TEST(VirtualTimeTest, NobodySleepsLongerThanAskedFor) {
  const auto begin = Clock::now();
  std::string order;
  std::vector<std::thread> threads;
  for (const int ms : {3, 1, 2}) {
    threads.emplace_back([&order, ms] {
      // The numbers count hours here, whatever their name says.
      std::this_thread::sleep_for(std::chrono::hours(ms));
      // Needs no lock: only the thread with the turn runs, and it gives the turn up only where it
      // waits.
      order += std::to_string(ms);
    });
  }
  // The first join already lasts the full three hours; by then the other two threads have ended.
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(order, "123");
  EXPECT_EQ(MillisecondsSince(begin), 3 * 3600 * 1000);
}

// One thread holds each thing for 50 ms while another one waits for it.
TEST(VirtualTimeTest, WaitsForWhatAnotherThreadHolds) {
  std::mutex mutex;
  std::shared_mutex shared;
  std::condition_variable changed;
  std::once_flag once;
  std::promise<void> promise;
  std::counting_semaphore<> semaphore{0};
  std::atomic<int> number = 0;
  bool is_over = false;
  // A holder thread runs `hold`, while the test's own thread runs `wait`. Locks and `once` are
  // held while the time passes; the others let it pass first and then signal.
  const struct {
    const char* name;
    std::function<void(std::function<void()>)> hold;  // calls what passes the time
    std::function<void()> wait;
  } kCases[] = {
      {"mutex",
       [&](auto pass) {
         std::lock_guard guard(mutex);
         pass();
       },
       [&] { std::lock_guard guard(mutex); }},
      {"reader",
       [&](auto pass) {
         std::shared_lock guard(shared);
         pass();
       },
       [&] { std::lock_guard guard(shared); }},
      {"writer",
       [&](auto pass) {
         std::lock_guard guard(shared);
         pass();
       },
       [&] { std::shared_lock guard(shared); }},
      {"once", [&](auto pass) { std::call_once(once, pass); },
       [&] { std::call_once(once, [] {}); }},
      {"condition",
       [&](auto pass) {
         pass();
         std::lock_guard guard(mutex);
         is_over = true;
         changed.notify_all();
       },
       [&] {
         std::unique_lock guard(mutex);
         // Begins at 1 ms and gives up at 21, before the holder signals at 50. The next wait could
         // last until 121, but ends at 50.
         EXPECT_FALSE(changed.wait_for(guard, milliseconds(20), [&] { return is_over; }));
         EXPECT_TRUE(changed.wait_for(guard, milliseconds(100), [&] { return is_over; }));
       }},
      {"future",
       [&](auto pass) {
         pass();
         promise.set_value();
       },
       [&] { promise.get_future().wait(); }},
      {"semaphore",
       [&](auto pass) {
         pass();
         semaphore.release();
       },
       [&] {
         EXPECT_FALSE(semaphore.try_acquire_for(milliseconds(20)));
         semaphore.acquire();
       }},
      {"atomic",
       [&](auto pass) {
         pass();
         number = 1;
         number.notify_all();
       },
       [&] { number.wait(0); }},
  };
  for (const auto& c : kCases) {
    const auto begin = Clock::now();
    std::thread holder([&] { c.hold([] { std::this_thread::sleep_for(milliseconds(50)); }); });
    // Gives the holder the turn, so that it has the thing before `wait` asks for it. A new thread
    // does not run until its creator waits.
    std::this_thread::sleep_for(milliseconds(1));
    c.wait();
    EXPECT_EQ(MillisecondsSince(begin), 50) << c.name;
    holder.join();
  }
}

// More than a pipe or a pair of sockets holds.
TEST(VirtualTimeTest, ProcessesWaitForInputAndForRoom) {
  constexpr size_t kBytes = 1 << 20;
  const auto begin = Clock::now();
  int pipes[2], sockets[2];
  ASSERT_EQ(pipe(pipes), 0);
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets), 0);
  for (const int* const ends : {pipes, sockets}) {
    const int reading = ends[0], writing = ends[1];
    const pid_t child = fork();
    if (child == 0) {
      close(reading);
      // Lets the reader find nothing at first, so it has to wait for input. Only this sleep takes
      // time: 100 ms in each of two rounds.
      std::this_thread::sleep_for(milliseconds(100));
      const std::string bytes(kBytes, 'x');
      _exit(write(writing, bytes.data(), kBytes) == kBytes ? 3 : 4);
    }
    // While this copy of the writing end is open, the loop below would never read the 0 that ends
    // it.
    close(writing);
    size_t got = 0;
    char part[1000];
    for (ssize_t count; (count = read(reading, part, sizeof(part))) > 0;) {
      got += static_cast<size_t>(count);
    }
    EXPECT_EQ(got, kBytes);
    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(WEXITSTATUS(status), 3);
    close(reading);
  }
  EXPECT_EQ(MillisecondsSince(begin), 200);
}

TEST(VirtualTimeTest, OthersGoOnAfterAProcessCrashes) {
  const auto begin = Clock::now();
  const pid_t child = fork();
  if (child == 0) {
    std::thread sleeper([] { std::this_thread::sleep_for(std::chrono::hours(1)); });
    std::this_thread::sleep_for(milliseconds(100));
    // Dies while it has the turn, so it cannot pass it on. The thread guarding the child takes the
    // turn back and removes both its threads; otherwise the sleeper's hour would still count.
    raise(SIGKILL);
  }
  int status = 0;
  EXPECT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(WTERMSIG(status), SIGKILL);
  // Shows that the clock still goes on after the crash: 100 ms before it and 100 after.
  std::this_thread::sleep_for(milliseconds(100));
  EXPECT_EQ(MillisecondsSince(begin), 200);
}

// Ends a program of its own, together with all its processes.
TEST(VirtualTimeTest, DISABLED_AllWaitForEver) {
  const pid_t child = fork();
  // The promise lives until the whole statement ends, so it is neither kept nor broken during the
  // wait. The parent waits for this child, which leaves nobody with a moment to go on at.
  if (child == 0) std::promise<void>().get_future().wait();
  waitpid(child, nullptr, 0);
}

TEST(VirtualTimeTest, SaysWhoWaitsForEver) {
  // The shell's parent is this program, so it starts the same tests again as a separate program
  // with a clock of its own. The report goes to stderr, hence the redirection.
  FILE* const output = popen(
      "/proc/$PPID/exe --gtest_also_run_disabled_tests --gtest_filter='*.DISABLED_All*' 2>&1", "r");
  std::string text;
  for (int next; (next = fgetc(output)) != EOF;) text += static_cast<char>(next);
  pclose(output);
  EXPECT_THAT(text, testing::HasSubstr("all wait for ever"));
  // These count processes within the virtual time, from 1 for the first, and are not the system's
  // ids.
  EXPECT_THAT(text, testing::HasSubstr("process 1 waits for a child's end in thread"));
  EXPECT_THAT(text, testing::HasSubstr("process 2 waits for an atomic in thread"));
}

}  // namespace
