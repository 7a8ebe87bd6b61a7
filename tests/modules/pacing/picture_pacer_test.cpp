// In real time, but only lower limits are judged: a busy machine may be late.
#include "modules/pacing/picture_pacer.h"

#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
#include <functional>
#include <future>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

class PicturePacing : public testing::Test {
 protected:
  struct Sent {
    int number;
    size_t bytes;
    Clock::time_point time;
  };

  // The number is stored as frame_number, from which the pacer's callback reads it back.
  static PicturePacer::Packet Position(int number) { return {{}, 1, number, 1, 0}; }

  // As the encode thread does: what isn't held leaves at once.
  void Add(int number, size_t bytes, int kbps) {
    // The bytes repeat the number, cut to 8 bits, so that Note can tell whether a packet still
    // belongs to its position.
    const std::vector<uint8_t> packet(bytes, static_cast<uint8_t>(number));
    if (!pacer->Hold(packet, kbps, Position(number))) Note(number, packet);
  }
  // Runs on the adding thread for packets that weren't held and on the pacer's thread for the
  // others, hence the lock. An empty packet yields -1, which no byte equals, so it fails the
  // check.
  void Note(int number, const std::vector<uint8_t>& bytes) {
    std::lock_guard guard(lock);
    EXPECT_EQ(bytes.empty() ? -1 : bytes.back(), static_cast<uint8_t>(number));
    sent.push_back({number, bytes.size(), Clock::now()});
    changed.notify_all();
  }
  bool Await(size_t count) {
    std::unique_lock guard(lock);
    return changed.wait_for(guard, std::chrono::seconds(20), [&] { return sent.size() >= count; });
  }

  std::mutex lock;
  std::condition_variable changed;
  std::vector<Sent> sent;
  std::function<void()> host = [] {};
  // Declared last and so destroyed first: its callback uses the lock, the list and the host above,
  // which have to outlive it.
  std::optional<PicturePacer> pacer{std::in_place, [this](PicturePacer::Packet& packet) {
                                      host();
                                      Note(packet.frame_number, packet.bytes);
                                    }};
};

TEST_F(PicturePacing, KeepsTheOrderAndThePace) {
  // With 28 bytes of headers, 972 bytes make 8000 bits: 40 ms at 200 kbit/s, 20 ms at 400. The
  // second case takes 5.648 ms a packet and the third 0.667, so rounding down to whole
  // milliseconds would send too early.
  const struct {
    const char* name;
    size_t bytes;
    std::vector<int> paces;  // kbit/s, for each packet
  } kCases[] = {
      {"some may leave at once", 972, {0, 0, 200, 200, 400, 400, 400, 0, 0, 800, 0}},
      {"parts of a millisecond count", 1384, std::vector<int>(50, 2000)},
      {"and add up", 97, std::vector<int>(100, 1500)},
  };
  for (const auto& one : kCases) {
    sent.clear();
    const Clock::time_point begin = Clock::now();
    for (int i = 0; const int kbps : one.paces) Add(i++, one.bytes, kbps);
    ASSERT_TRUE(Await(one.paces.size()));
    double due_ms = 0;
    for (size_t i = 0; i < one.paces.size(); ++i) {
      const double bits = 8 * (static_cast<double>(one.bytes) + 28);  // with the headers of UDP
      const std::chrono::duration<double, std::milli> after = sent[i].time - begin;
      EXPECT_EQ(sent[i].number, static_cast<int>(i)) << one.name;
      // A packet's own pace delays the one after it, so due_ms grows after the check. In the first
      // case packet 3 is due at 40 ms and packet 4 at 80; a pace of 0 adds nothing. Two
      // milliseconds are tolerated.
      EXPECT_GE(after.count() + 2, due_ms) << one.name << " " << i;
      if (one.paces[i] > 0) due_ms += bits / one.paces[i];
    }
  }
}

TEST_F(PicturePacing, AtTheHostsRateAHigherOneCountsForAllThatWaits) {
  constexpr int kPackets = 600;
  pacer.emplace([this](PicturePacer::Packet& packet) { Note(packet.frame_number, packet.bytes); },
                PicturePacer::Pace::kOfTheHost);
  const Clock::time_point begin = Clock::now();
  Add(0, 472, 50);  // 80 ms
  Add(1, 472, 50);
  EXPECT_EQ(sent.size(), 2U) << "a camera's pictures need not wait";
  for (int i = 2; i < kPackets; ++i) Add(i, 472, 50);
  // At 50 kbit/s, 500 bytes with headers take 80 ms, and 600 packets 48 seconds. At 5000 they take
  // 0.8 ms, so the 598 or so that wait need about 480 ms, well above the lower limit of 300.
  Add(kPackets, 472, 5000);
  ASSERT_TRUE(Await(kPackets + 1)) << "it would have taken 48 seconds";
  EXPECT_GE(sent.back().time - begin, milliseconds(300));
  for (int i = 0; i <= kPackets; ++i) EXPECT_EQ(sent[static_cast<size_t>(i)].number, i);
}

// A minute of them at 15 kbit/s, where their headers need another 6.
TEST_F(PicturePacing, AtTheHostsRateSmallPicturesDontPileUp) {
  constexpr int kPictures = 900, kIntervalMs = 67, kKbps = 15;
  // 15 kbit/s for 67 ms are 125 bytes. With 24 and 28 bytes of headers a picture has 1416 bits, or
  // 94 ms at that rate; if they counted, each picture would fall another 27 ms behind.
  constexpr size_t kHeaders = 24, kBytes = kKbps * kIntervalMs / 8;
  static int64_t now_ms;
  now_ms = 1000;
  TickTime::SetSource([] { return now_ms; });
  pacer.emplace([](PicturePacer::Packet&) {}, PicturePacer::Pace::kOfTheHost);
  for (int i = 0; i < kPictures; ++i, now_ms += kIntervalMs) Add(i, kHeaders + kBytes, kKbps);
  // The pacer's callback is empty here, so a picture that was held would be missing from the list:
  // the count shows that Hold refused all 900.
  EXPECT_EQ(sent.size(), size_t{kPictures}) << "the others wait";
  // Destroyed before the source is taken away, so that the pacer doesn't see the time jump from
  // the simulated clock to the real one.
  pacer.reset();
  TickTime::SetSource(nullptr);
}

TEST_F(PicturePacing, NothingOvertakesThePacketThatIsBeingSent) {
  std::promise<void> is_sending;
  std::mutex gate;
  host = [&, first = true]() mutable {
    // A promise can be fulfilled once, but the host is called for later packets too.
    if (std::exchange(first, false)) is_sending.set_value();
    std::lock_guard guard(gate);
  };
  {
    std::lock_guard guard(gate);
    Add(0, 972, 40);
    Add(1, 972, 8000);  // due in 200 ms, so that it waits on a busy machine, too
    is_sending.get_future().wait();
    // Packet 1 has left the queue but is stuck in the host, and a pace of 0 asks for no delay.
    // Packet 2 must be held all the same, or it would be noted before packet 1.
    Add(2, 972, 0);
  }
  ASSERT_TRUE(Await(3));
  for (int i = 0; i < 3; ++i) EXPECT_EQ(sent[static_cast<size_t>(i)].number, i);
}

TEST_F(PicturePacing, DropsWhatWaitsWhenClearedAndStopped) {
  const Clock::time_point begin = Clock::now();
  Add(0, 972, 1);
  Add(1, 972, 1);  // due in eight seconds
  pacer->Clear();
  // At 1 kbit/s a packet takes eight seconds. Clearing must forget that time as well as packet 1,
  // since packet 2 is expected within seven.
  Add(2, 972, 1);
  ASSERT_TRUE(Await(2));
  EXPECT_EQ(sent[1].number, 2);
  EXPECT_LT(sent[1].time - begin, milliseconds(7000));

  Add(3, 972, 1);
  pacer->Stop();
  // After Stop nothing is held any more, so this packet is noted by Add before it returns, and
  // packet 3 never appears.
  Add(4, 972, 400);  // by the caller
  EXPECT_EQ(sent.size(), 3U);
  EXPECT_EQ(sent.back().number, 4);
}

// Nor does the memory grow.
TEST_F(PicturePacing, DoesNotWaitForAHostThatBlocks) {
  std::mutex gate;
  host = [&] { std::lock_guard guard(gate); };
  int held = 0;
  {
    std::lock_guard guard(gate);
    const std::vector<uint8_t> packet(1000, 7);
    // This thread owns the gate, so a Hold that waited for the host would never return. Packets
    // beyond the limit are refused, and the test drops them instead of sending them itself.
    for (int i = 0; i < 1000; ++i) held += pacer->Hold(packet, 8000, Position(7));
  }
  EXPECT_GE(held, 255);
  EXPECT_LE(held, 300);
  EXPECT_TRUE(Await(static_cast<size_t>(held)));
}

TEST_F(PicturePacing, MayBeStoppedAndDeletedFromWithinTheHost) {
  const Clock::time_point begin = Clock::now();
  std::thread::id pacer_thread;
  host = [&] {
    // Noted on the pacer's thread and read after Await, whose lock orders the two.
    pacer_thread = std::this_thread::get_id();
    pacer->Stop();
    pacer.reset();
  };
  const std::vector<uint8_t> packet(1000, 1);
  // Nothing was sent before, so the caller may send this one. It takes some 10 ms at 800 kbit/s,
  // which makes the second packet wait for the pacer's thread.
  EXPECT_FALSE(pacer->Hold(packet, 800, Position(1)));  // the way is free
  ASSERT_TRUE(pacer->Hold(packet, 800, Position(1)));
  ASSERT_TRUE(Await(1));
  EXPECT_NE(pacer_thread, std::this_thread::get_id());
  EXPECT_LT(Clock::now() - begin, milliseconds(1900)) << "it waited for itself";
}

}  // namespace
}  // namespace OrvanRTC
