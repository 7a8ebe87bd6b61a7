/*
 * Exercises the trace from formatting and filtering to full banks, file rotation and the end of
 * its last user. Lines go from Trace::Add into a bank, and from there the writer thread or a
 * caller of Trace::Flush brings them to a callback or a file. The fixture holds the trace during a
 * test and starts it without a listener; tests attach the collector or a file at the point where
 * they need one. Many expected counts follow from a bank of 500 lines and a header of three.
 */
#include "system_wrappers/trace.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <regex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "system_wrappers/check.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/log_message.h"
#include "system_wrappers/sleep.h"
#include "system_wrappers/thread_wrapper.h"

namespace OrvanRTC {
namespace {

struct Line {
  uint32_t level;
  std::string text;
  int length;
};

// Stores what the trace delivers. Print may run on the writer thread or on one that flushes, while
// the test reads, hence the lock around the lines. It can also block a delivery, to let a bank
// fill up behind it.
class Collector : public TraceCallback {
 public:
  void Print(uint32_t level, const char* text, int length) override {
    // Read once into a local, because HoldUntil(nullptr) may come between the test and the wait.
    if (EventWrapper* const event = hold_) {
      held_ = true;
      event->Wait(kWaitForever);
    }
    std::lock_guard guard(lock_);
    lines_.push_back({level, text, length});
  }
  bool HasLines() {
    std::lock_guard guard(lock_);
    return !lines_.empty();
  }
  std::vector<Line> Take() {
    // Before the lock is taken: flushing can call Print, which needs the same lock.
    Trace::Flush();
    std::lock_guard guard(lock_);
    return std::exchange(lines_, {});
  }
  // The writer thread waits for this event before the first line.
  void HoldUntil(EventWrapper* event) { hold_ = event; }
  bool IsHeld() const { return held_; }

 private:
  std::mutex lock_;
  std::vector<Line> lines_;
  std::atomic<EventWrapper*> hold_ = nullptr;
  std::atomic<bool> held_ = false;
};

class TraceTest : public ::testing::Test {
 protected:
  TraceTest() {
    std::filesystem::create_directories(folder_);
    // Once an error has come through, the writer thread has passed its own greeting.
    Trace::SetLevelFilter(kTraceError);
    Trace::Acquire();
    Trace::SetTraceCallback(&collector_);
    Trace::Add(kTraceError, kModulePlatform, -1, "%s", "ready");
    while (!collector_.HasLines()) std::this_thread::yield();
    // The tests begin with no listener and an empty collector.
    Trace::SetTraceCallback(nullptr);
    collector_.Take();
    Trace::SetLevelFilter(255);
  }
  ~TraceTest() override {
    // The collector dies with the fixture, so the trace must let go of it first.
    Trace::SetTraceCallback(nullptr);
    Trace::SetLevelFilter(255);
    Trace::Release();
    std::filesystem::remove_all(folder_);
  }

  std::vector<std::string> ReadLines(const std::string& name) {
    std::ifstream file(folder_ / name);
    std::vector<std::string> lines;
    for (std::string line; std::getline(file, line);) lines.push_back(line);
    return lines;
  }

  const std::filesystem::path folder_ =
      std::filesystem::temp_directory_path() / ("trace_test_" + std::to_string(getpid()));
  Collector collector_;
};

TEST_F(TraceTest, FormatsAndFiltersLines) {
  const std::string time_and_thread = R"(\d\d:\d\d:\d\d:\d\d\d )";
  const std::string id = std::to_string(CurrentThreadId());
  // The thread number is padded on the left to six characters: 1234 becomes "  1234; ".
  const std::string thread = std::string(id.size() < 6 ? 6 - id.size() : 0, ' ') + id + "; ";
  struct Case {
    uint32_t filter, level;
    const char* label;  // null: dropped
  };
  Trace::SetTraceCallback(&collector_);
  // A line passes if its level is within the filter. 255 lets 64 through, which merely has no
  // label, but not kTraceDebug; with 0 even kTraceAll is dropped.
  for (const Case& c : {Case{255, kTraceApiCall, "APICALL "}, Case{255, kTraceDebug, nullptr},
                        Case{255, kTraceAll, ""}, Case{0, kTraceAll, nullptr}, Case{255, 64, ""},
                        Case{kTraceUnlabelled, kTraceUnlabelled, "        "},
                        Case{kTraceDebugInfo, kTraceDebugInfo, "DBGINFO "}}) {
    Trace::SetLevelFilter(c.filter);
    Trace::Add(c.level, kModulePlatform, -1, "%s=%d", "value", 7);
    const std::vector<Line> lines = collector_.Take();
    SCOPED_TRACE(c.level);
    ASSERT_EQ(lines.size(), c.label ? 1u : 0u);
    if (!c.label) continue;
    EXPECT_TRUE(
        std::regex_match(lines[0].text, std::regex(c.label + time_and_thread + thread + "value=7")))
        << lines[0].text;
    EXPECT_EQ(lines[0].level, c.level);
    // The length handed to the callback counts the terminating zero.
    EXPECT_EQ(lines[0].length, static_cast<int>(lines[0].text.size()) + 1);
  }

  Trace::SetLevelFilter(255);
  Trace::Add(kTraceInfo, kModulePlatform, -1, "%s", std::string(600, 'x').c_str());
  const std::vector<Line> lines = collector_.Take();
  ASSERT_EQ(lines.size(), 1u);
  // The limit holds for the whole line with its time and thread, so of the 600 characters fewer
  // than 254 are left.
  EXPECT_EQ(lines[0].text.size(), 254u);
}

TEST_F(TraceTest, LinesFromBeforeComeAtOnce) {
  Trace::Add(kTraceInfo, kModulePlatform, -1, "%s", "early");
  Trace::SetTraceCallback(&collector_);
  // Take would flush and so deliver the line itself. Without it, attaching the callback has to be
  // enough, within five seconds.
  for (int i = 0; i < 500 && !collector_.HasLines(); ++i) SleepMs(10);
  EXPECT_TRUE(collector_.HasLines());
}

TEST_F(TraceTest, LogMessagesAreData) {
  Trace::SetTraceCallback(&collector_);
  // Wide open, so that the filter is not what stops the second message.
  Trace::SetLevelFilter(0xFFFF);
  { LogMessage("a/b\\file.cpp", 12, kLogWarning).stream() << "100%s %n"; }
  { LogMessage("file.cpp", 12, 6).stream() << "never traced"; }
  const std::vector<Line> lines = collector_.Take();
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_EQ(lines[0].level, kTraceWarning);
  // The folders are cut off at either kind of slash. The percent signs arrive unchanged, which
  // shows that the message is not used as a format.
  EXPECT_TRUE(lines[0].text.ends_with("; (file.cpp:12): 100%s %n")) << lines[0].text;

  Trace::SetLevelFilter(kTraceError);
  bool evaluated = false;
  // The right side must not even be evaluated when the level is filtered out, so nothing the
  // program relies on belongs there.
  ENGINE_LOG(kLogWarning) << (evaluated = true);
  EXPECT_FALSE(evaluated);
}

// Also those that came after a file was closed.
TEST_F(TraceTest, LinesWaitForTheNextListener) {
  const std::string name = folder_ / "trace.log";
  ASSERT_EQ(Trace::SetTraceFile(name.c_str(), 0), 0);
  Trace::Add(kTraceInfo, kModulePlatform, -1, "#1");
  // Brings #1 into the file while that is still open.
  Trace::Flush();
  ASSERT_EQ(Trace::SetTraceFile(nullptr, 0), 0);
  Trace::Add(kTraceInfo, kModulePlatform, -1, "#2");
  // There is no listener at this point, and flushing must keep the line instead of dropping it.
  Trace::Flush();
  Trace::SetTraceCallback(&collector_);
  const std::vector<Line> lines = collector_.Take();
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_TRUE(lines[0].text.ends_with("#2")) << lines[0].text;
}

TEST_F(TraceTest, FilesHaveWhatWasTracedBeforeTheyEnd) {
  const char* const names[] = {"first.log", "second.log"};
  for (const char* name : names) {
    ASSERT_EQ(Trace::SetTraceFile((folder_ / name).c_str(), 0), 0);
    // 400 lines fit into a bank without a flush. They may still be waiting when the next file is
    // set, and must then go into the old one.
    for (int i = 0; i < 400; ++i) Trace::Add(kTraceInfo, kModulePlatform, -1, "#%d", i);
  }
  ASSERT_EQ(Trace::SetTraceFile(nullptr, 0), 0);
  for (const char* name : names) {
    const std::vector<std::string> lines = ReadLines(name);
    ASSERT_EQ(lines.size(), 3u + 400u) << name;  // with the header
    EXPECT_TRUE(lines.back().ends_with("#399")) << name;
  }
}

// Answers the number that ends a line's text, or -1 for the warning.
int NumberOf(const std::string& text) {
  const size_t at = text.rfind('#');
  return at == std::string::npos ? -1 : std::stoi(text.substr(at + 1));
}

// The writer thread is stuck delivering #0, so the 600 lines after it pile up in the other bank.
// That takes #1 to #499 and the warning as its 500th entry; #500 and later are lost. Together with
// #0 this makes 501 lines.
TEST_F(TraceTest, FullBankEndsWithAWarning) {
  const auto go_on = EventWrapper::Create();
  collector_.HoldUntil(go_on.get());
  Trace::SetTraceCallback(&collector_);
  Trace::Add(kTraceInfo, kModulePlatform, -1, "#0");
  while (!collector_.IsHeld()) std::this_thread::yield();
  for (int i = 1; i <= 600; ++i) Trace::Add(kTraceInfo, kModulePlatform, -1, "#%d", i);
  // Must come before Set: the event releases a single wait, and the next Print would wait again
  // with nobody left to signal.
  collector_.HoldUntil(nullptr);
  go_on->Set();

  const std::vector<Line> lines = collector_.Take();
  ASSERT_EQ(lines.size(), 501u);
  for (int i = 0; i < 500; ++i) ASSERT_EQ(NumberOf(lines[i].text), i);
  EXPECT_EQ(lines[500].text, "WARNING MISSING TRACE MESSAGES\n");
  EXPECT_EQ(lines[500].level, kTraceWarning);
}

// Without a listener the bank is full after #0 to #498 and the warning. Its last quarter is kept,
// 125 entries, and #499 to #504 follow: 125 + 6 = 131.
TEST_F(TraceTest, KeepsTheNewestLinesForALateListener) {
  for (int i = 0; i < 505; ++i) {
    Trace::Add(i % 2 ? kTraceInfo : kTraceError, kModulePlatform, -1, "#%d", i);
  }
  Trace::SetTraceCallback(&collector_);
  const std::vector<Line> lines = collector_.Take();
  // 375 to 498 and the warning were kept when 499 came.
  ASSERT_EQ(lines.size(), 131u);
  for (int i = 0; i < 131; ++i) {
    // Index 123 is #498, 124 the warning, 125 is #499.
    const int number = i < 124 ? 375 + i : i == 124 ? -1 : 374 + i;
    ASSERT_EQ(NumberOf(lines[i].text), number);
    if (i == 124) continue;
    // Levels alternate, so one that did not move along with its line would show here.
    ASSERT_EQ(lines[i].level, number % 2 ? kTraceInfo : kTraceError);
  }
}

TEST_F(TraceTest, FileWithoutLimitRepeatsItsHeader) {
  const std::string name = folder_ / "trace.log";
  ASSERT_EQ(Trace::SetTraceFile(name.c_str(), 0), 0);
  for (int i = 0; i < 1100; ++i) {
    Trace::Add(kTraceInfo, kModulePlatform, -1, "#%d", i);
    // Flushing after each hundred keeps the bank from filling up, which would cost lines.
    if (i % 100 == 99) Trace::Flush();
  }
  ASSERT_EQ(Trace::SetTraceFile(nullptr, 0), 0);
  EXPECT_EQ(Trace::SetTraceFile((folder_ / "missing" / "trace.log").c_str(), 0), -1);

  const std::vector<std::string> lines = ReadLines("trace.log");
  ASSERT_GE(lines.size(), 1100u);
  const std::regex date(R"(Local Date: \w{3} \d\d \d{4} Local Time: \d\d:\d\d:\d\d)");
  // Three header lines and 998 traced ones make 1001, so the second header starts at index 1001.
  for (size_t start : {0u, 1001u}) {
    EXPECT_TRUE(std::regex_match(lines[start], date)) << lines[start];
    EXPECT_TRUE(lines[start + 1].starts_with("Build info: ")) << lines[start + 1];
    EXPECT_EQ(lines[start + 2], "");
  }
}

// The backup's name ends in _1, which replaces what follows the last underscore if there is one:
// my_trace.log gives my_1.log. An underscore at the very start, as in _x, does not count, nor do
// underscores and dots in the folder's name.
TEST_F(TraceTest, FullFileBecomesTheBackup) {
  struct Case {
    const char *name, *backup;
  };
  std::filesystem::create_directories(folder_ / "a_b.c");
  for (const Case& c : {Case{"trace.log", "trace_1.log"}, Case{"my_trace.log", "my_1.log"},
                        Case{"a_b.c/trace", "a_b.c/trace_1"}, Case{"_x", "_x_1"}}) {
    SCOPED_TRACE(c.name);
    // A backup is there already, and the change must succeed in spite of it.
    std::ofstream(folder_ / c.backup) << "old backup";
    ASSERT_EQ(Trace::SetTraceFile((folder_ / c.name).c_str(), 1), 0);
    for (int i = 0; i < 1000; ++i) {
      Trace::Add(kTraceInfo, kModulePlatform, -1, "#%d", i);
      if (i % 100 == 99) Trace::Flush();
    }
    Trace::SetTraceFile(nullptr, 0);
    // The header's three lines and 998 traced ones; the rest went into the new file.
    EXPECT_EQ(ReadLines(c.backup).size(), 1001u);
    EXPECT_TRUE(ReadLines(c.name).at(0).starts_with("Local Date: "));
  }
}

// Every line must be whole and after the earlier ones of its thread. Lines may be missing.
void CheckOrder(const std::vector<std::string>& lines, int threads) {
  const std::regex pattern(R"(INFO    \d\d:\d\d:\d\d:\d\d\d +\d+; thread (\d) (x{100}) #(\d+))");
  // -1 lets a thread begin with #0.
  std::vector<int> last(static_cast<size_t>(threads), -1);
  for (const std::string& line : lines) {
    if (line.empty() || line.starts_with("Local Date: ") || line.starts_with("Build info: ") ||
        line.starts_with("WARNING MISSING TRACE MESSAGES")) {
      continue;
    }
    std::smatch match;
    ASSERT_TRUE(std::regex_match(line, match, pattern)) << line;
    const int number = std::stoi(match[3]);
    int& previous = last.at(std::stoul(match[1]));
    // Strictly greater: gaps are allowed, a repeated line is not.
    ASSERT_GT(number, previous) << line;
    previous = number;
  }
}

TEST_F(TraceTest, EightThreadsTraceToCallbackAndRotatingFile) {
  constexpr int kThreads = 8;
  constexpr int kLines = 2000;
  // 16000 lines of about 140 bytes come to more than twice this limit, so the file is sure to be
  // changed unless very many lines are lost.
  constexpr uint32_t kLimit = 1 << 20;
  Trace::SetTraceCallback(&collector_);
  ASSERT_EQ(Trace::SetTraceFile((folder_ / "trace.log").c_str(), kLimit), 0);
  const std::string filling(100, 'x');
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      for (int i = 0; i < kLines; ++i) {
        Trace::Add(kTraceInfo, kModulePlatform, -1, "thread %d %s #%d", t, filling.c_str(), i);
        if (i % 20 == 0) Trace::Flush();  // the callers write as well, so that few lines are lost
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  std::vector<std::string> heard;
  for (const Line& line : collector_.Take()) heard.push_back(line.text);
  // Closes the file, so that what is still pending is in it before it is read.
  Trace::SetTraceFile(nullptr, 0);

  EXPECT_GT(heard.size(), kThreads * kLines / 2u);
  CheckOrder(heard, kThreads);
  const std::vector<std::string> old = ReadLines("trace_1.log");
  const std::vector<std::string> current = ReadLines("trace.log");
  for (const auto* lines : {&old, &current}) {
    ASSERT_GT(lines->size(), 2u);
    EXPECT_TRUE((*lines)[0].starts_with("Local Date: "));
    EXPECT_TRUE((*lines)[1].starts_with("Build info: "));
  }
  EXPECT_GE(std::filesystem::file_size(folder_ / "trace_1.log"), kLimit);
  // Joined with the older file first, so the order is checked across the change of files as well.
  std::vector<std::string> written = old;
  written.insert(written.end(), current.begin(), current.end());
  CheckOrder(written, kThreads);
}

TEST(CheckDeathTest, TellsWhatFailedAndEndsTheProcess) {
  // The path is made here, in the parent, because the child that dies has a process id of its own.
  const std::filesystem::path log =
      std::filesystem::temp_directory_path() / ("check_test_" + std::to_string(getpid()));
  const int one = 1;
  ENGINE_CHECK(one == 1);
  EXPECT_DEATH(
      {
        Trace::Acquire();
        Trace::SetTraceFile(log.c_str(), 0);
        ENGINE_CHECK(one > 2);
      },
      "\n\n#\n# Fatal error in .*trace_test.cpp, line [0-9]+\n"
      "# Check failed: one > 2\n# \n#\n");
  std::string traced;
  // Skips the header up to the error line. Finding it shows that the failed check reached the file
  // before the process ended.
  for (std::ifstream file(log); std::getline(file, traced) && !traced.starts_with("ERROR");) {
  }
  EXPECT_TRUE(traced.ends_with("Check failed: one > 2")) << traced;
  std::filesystem::remove(log);
}

// Four threads trace without holding the trace, while two others acquire and release it, so lines
// are added before, during and after its life. The -1 at the start and at the end shows that no
// trace exists then.
TEST(TraceLifeTest, ComesAndGoesUnderItsCallers) {
  EXPECT_EQ(Trace::SetTraceCallback(nullptr), -1);
  EXPECT_EQ(Trace::SetTraceFile("unused.log", 0), -1);
  std::atomic<bool> stop = false;
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      while (!stop) Trace::Add(kTraceInfo, kModulePlatform, -1, "%d", 1);
    });
  }
  for (int t = 0; t < 2; ++t) {
    threads.emplace_back([] {
      for (int i = 0; i < 20; ++i) {
        Trace::Acquire();
        Trace::Flush();
        Trace::Release();
      }
    });
  }
  // The last two threads go first, so that the adding ones are busy through all of their rounds.
  for (size_t t = 4; t < threads.size(); ++t) threads[t].join();
  stop = true;
  for (size_t t = 0; t < 4; ++t) threads[t].join();
  // The writer thread traces its own start, and may hold the trace for a moment longer.
  for (int i = 0; i < 500 && Trace::SetTraceCallback(nullptr) == 0; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(Trace::SetTraceCallback(nullptr), -1);
}

}  // namespace
}  // namespace OrvanRTC
