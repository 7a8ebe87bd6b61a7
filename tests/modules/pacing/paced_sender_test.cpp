// Budgets, priorities and padding of the pacer.
#include <gtest/gtest.h>

#include <atomic>
#include <optional>
#include <string>

#include "modules/pacing/paced_sender.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// A global, because the lambda given to TickTime captures nothing and so can't reach a member of
// the fixture.
std::atomic<int64_t> now_ms;

// Drives the pacer by a simulated clock and writes down, in order, what it asks its callback to
// send. The tests then compare that text, such as "21 22 ", which shows order and number at once.
class Pacing : public testing::Test, protected PacedSenderCallback {
 protected:
  Pacing() {
    now_ms = 1000;
    TickTime::SetSource([] { return now_ms.load(); });
    // The base is protected, so the conversion to it is allowed here but not inside emplace. 1000
    // kbit/s times 1.5 gives 1500 kbit/s, or 937 bytes in 5 ms.
    pacer.emplace(static_cast<PacedSenderCallback*>(this), 1000, 1.5f);
  }
  ~Pacing() override { TickTime::SetSource(nullptr); }

  bool TimeToSendPacket(uint32_t, uint16_t number, int64_t) override {
    notes += std::to_string(number) + " ";
    // False tells the pacer that the packet was not sent; the number has been noted even so.
    return accept;
  }
  int32_t TimeToSendPadding(int32_t bytes) override {
    notes += "padding " + std::to_string(bytes) + " ";
    return bytes;
  }

  // What one run sends, `ms` after the last one.
  std::string Run(int64_t ms) {
    notes.clear();
    now_ms += ms;
    pacer->Process();
    return notes;
  }

  std::string notes;
  bool accept = true;
  // Optional, so that it is built in the constructor's body, after the time source has been set.
  std::optional<PacedSender> pacer;
};

TEST(IntervalBudget, DebtsAreKeptAndUnusedRoomIsNot) {
  IntervalBudget budget(1500);
  budget.IncreaseBudget(5);
  // 1500 kbit/s for 5 ms are 937.5 bytes, cut to 937. Increasing again without using any doesn't
  // add up.
  EXPECT_EQ(budget.BytesRemaining(), 937);
  budget.IncreaseBudget(5);
  EXPECT_EQ(budget.BytesRemaining(), 937);
  budget.UseBudget(3937);
  budget.IncreaseBudget(5);
  // 937 - 3937 leaves -3000, and the next 5 ms bring it to -2063. The later debt stops at -18750,
  // which is 100 ms at this rate.
  EXPECT_EQ(budget.BytesRemaining(), -2063);
  budget.UseBudget(100000);
  EXPECT_EQ(budget.BytesRemaining(), -18750);
}

TEST_F(Pacing, SwitchedOffItSleepsAndLetsEverythingThrough) {
  EXPECT_TRUE(pacer->SendPacket(kNormalPacing, 1, 1, 0, 100));
  EXPECT_EQ(pacer->TimeUntilNextProcess(), 100);
  pacer->SetStatus(true);
  // False means that the pacer has queued the packet; true leaves the sending to the caller.
  // Captured at 900 with the clock at 1000, it makes the queue 100 ms old.
  EXPECT_FALSE(pacer->SendPacket(kNormalPacing, 1, 1, 900, 100));
  EXPECT_TRUE(pacer->SendPacket(7, 1, 1, 0, 100)) << "no such priority";
  EXPECT_EQ(pacer->QueueInMs(), 100);
  pacer->SetStatus(false);
  EXPECT_EQ(Run(10), "");
  pacer->SetStatus(true);
  EXPECT_EQ(Run(10), "1 ") << "what was queued stays queued";
  now_ms += 2;
  EXPECT_EQ(pacer->TimeUntilNextProcess(), 3);
}

TEST_F(Pacing, UrgentPacketsGoFirstAndNoneGoesTooEarly) {
  pacer->SetStatus(true);
  const auto queue = [&](int32_t priority, uint16_t number) {
    EXPECT_FALSE(pacer->SendPacket(priority, 1, number, -1, 3000));
  };
  queue(kLowPacing, 30);
  // Number 20 comes twice at this priority but is sent once for it. The same number at high
  // priority is a packet of its own.
  for (const uint16_t number : {20, 21, 22, 20}) queue(kNormalPacing, number);
  queue(kHighPacing, 20);
  // 937 bytes come in 5 ms: the first packet makes a debt of 2063.
  EXPECT_EQ(Run(5), "20 ");
  EXPECT_EQ(Run(5), "");
  EXPECT_EQ(Run(5), "");
  EXPECT_EQ(Run(5), "20 ");
  // The debt of 2252 plus 5625 bytes for 30 ms gives 3373. Packet 21 leaves 373, which is still
  // above zero, so 22 goes as well and leaves -2627.
  EXPECT_EQ(Run(30), "21 22 ");
  accept = false;
  EXPECT_EQ(Run(100), "30 ") << "no more than 30 ms count";
  accept = true;
  // The refused packet used no budget. The 2998 bytes left over are not kept but replaced by 937,
  // which is enough, since a packet may go whenever something remains.
  EXPECT_EQ(Run(5), "30 ") << "it stayed in front";
  EXPECT_EQ(Run(5), "");
}

TEST_F(Pacing, WithoutBudgetOnlyUrgentPacketsGoNowAndThen) {
  pacer->SetStatus(true);
  pacer->UpdateBitrate(0, 0, 0);
  Run(5);
  for (uint16_t number = 1; number <= 3; ++number) {
    pacer->SendPacket(kNormalPacing, 1, number, -1, 1000);
  }
  pacer->SendPacket(kLowPacing, 1, 9, -1, 1000);
  EXPECT_EQ(Run(5), "1 ");
  // After 30 ms nothing goes yet, after 31 the next packet does. The low priority one stays behind
  // even after a whole second.
  EXPECT_EQ(Run(30), "");
  EXPECT_EQ(Run(1), "2 ");
  EXPECT_EQ(Run(31), "3 ");
  EXPECT_EQ(Run(1000), "");
}

TEST_F(Pacing, PaddingComesWhenNothingElseWaits) {
  pacer->SetStatus(true);
  pacer->UpdateBitrate(1000, 800, 480);
  // 480 kbit/s for 5 ms are 300 bytes, so the last argument sets the padding.
  EXPECT_EQ(Run(5), "padding 300 ");
  pacer->SendPacket(kLowPacing, 1, 9, -1, 1000);
  accept = false;
  // The packet was refused and still waits, so no padding follows it.
  EXPECT_EQ(Run(5), "9 ");
}

}  // namespace
}  // namespace OrvanRTC
