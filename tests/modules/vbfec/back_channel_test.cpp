// Back-channel messages, from bytes to what the encoder learns.
#include <gtest/gtest.h>

#include <atomic>
#include <deque>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/vbfec/back_channel/message_outlet.h"
#include "system_wrappers/sleep.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;

struct NotingOutlet : BackChannelOutlet {
  int32_t SendMessage(int32_t to, std::span<const uint8_t> bytes) override {
    destination = to;
    message.assign(bytes.begin(), bytes.end());
    return 0;
  }

  int32_t destination = 0;
  Bytes message;
  // Declared last so that it is destroyed first: the outlet is signed off while its other members
  // still exist.
  BackChannelOutletRegistration registration{this};
};

Bytes Wire(uint8_t type, const Bytes& payload) {
  // The length goes low byte first: 300 is 0x2C, 0x01.
  Bytes bytes{0xAA, 0xAA, type, static_cast<uint8_t>(payload.size()),
              static_cast<uint8_t>(payload.size() >> 8)};
  for (const uint8_t byte : payload) bytes.push_back(byte);
  return bytes;
}

// `bits`: the reported frames' and then the history's, "1" good.
Bytes PictureReport(uint8_t count, uint32_t first, const std::string& bits) {
  // Unlike the length in the header, the frame number goes high byte first. The bits fill each
  // byte from the top: frames 10 and 11 with "10" become 2, 0, 0, 0, 10, 0x80. Bits beyond `count`
  // are history and run backwards from first - 1.
  Bytes payload{count, static_cast<uint8_t>(first >> 24), static_cast<uint8_t>(first >> 16),
                static_cast<uint8_t>(first >> 8), static_cast<uint8_t>(first)};
  payload.resize(5 + (bits.size() + 7) / 8);
  for (size_t i = 0; i < bits.size(); ++i) {
    payload[5 + i / 8] |= static_cast<uint8_t>((bits[i] == '1') << (7 - i % 8));
  }
  return Wire(kMessageGoodBadPictures, payload);
}

std::string Record(BcManager& manager) {
  // This call comes first because it fixes the part of the record that the getters then show;
  // reports that come later wait for the next call.
  if (!manager.IsGoodBadInfoReady()) return "nothing new";
  std::string text = std::to_string(manager.GetGoodBadStart()) + ":";
  for (const uint8_t good : manager.GetGoodBadInfo()) text += good ? '1' : '0';
  return text;
}

void Consume(BcManager& manager) {
  manager.IsGoodBadInfoReady();
  // Taking marks the frames as used up to the last one shown, and the clearing after it drops
  // them. Without the taking they would stay in the record.
  manager.TakeLastReportedFrame();
  manager.ClearGoodBadInfoReady();
}

TEST(BackChannel, MessagesLeaveThroughTheNewestOutletAsWrittenDown) {
  SettableClock clock;
  BcManager everybody(&clock);
  BcManager user(everybody, 77);
  EXPECT_EQ(user.SendMessage({kMessageIntraRequest, {}}), 0) << "nobody can send yet";
  NotingOutlet older;
  {
    NotingOutlet newer;
    user.SendMessage({kMessageIntraRequest, {}});
    EXPECT_EQ(newer.message, (Bytes{0xAA, 0xAA, 3, 0, 0}));
    EXPECT_EQ(newer.destination, 77);
    EXPECT_TRUE(older.message.empty());
  }
  user.SendMessage({0x84, Bytes(300, 9)});
  EXPECT_EQ(Bytes(older.message.begin(), older.message.begin() + 6),
            (Bytes{0xAA, 0xAA, 0x84, 0x2C, 0x01, 9}));
  // One byte more than the two length bytes can express.
  EXPECT_EQ(user.SendMessage({8, Bytes(65536)}), -1);
}

TEST(BackChannel, AnOutletIsNotGoneBeforeItsSendEnds) {
  struct SlowOutlet : BackChannelOutlet {
    int32_t SendMessage(int32_t, std::span<const uint8_t>) override {
      sending = true;
      SleepMs(50);
      done = true;
      return 0;
    }
    // Written by the sending thread and read by this one, hence atomic.
    std::atomic<bool> sending = false, done = false;
  } outlet;
  auto registration = std::make_unique<BackChannelOutletRegistration>(&outlet);
  std::thread sender([] { SendThroughNewestOutlet(1, Bytes{1}); });
  while (!outlet.sending) std::this_thread::yield();
  registration.reset();
  // There is no wait between the reset and this check, so it holds only if the reset itself waited
  // for the running send. Otherwise an owner could destroy the outlet while it is in use.
  EXPECT_TRUE(outlet.done);
  sender.join();

  // From inside of its own send it goes at once.
  struct LeavingOutlet : BackChannelOutlet {
    int32_t SendMessage(int32_t, std::span<const uint8_t>) override {
      // Waiting for the running send here would be waiting for itself, a deadlock.
      own.reset();
      return 5;
    }
    std::unique_ptr<BackChannelOutletRegistration> own =
        std::make_unique<BackChannelOutletRegistration>(this);
  } leaving;
  EXPECT_EQ(SendThroughNewestOutlet(1, Bytes{1}), 5);
  EXPECT_EQ(SendThroughNewestOutlet(1, Bytes{1}), 0);
}

TEST(BackChannel, WhatIsNoMessageChangesNothing) {
  BcManager manager;
  const struct {
    const char* name;
    Bytes data;
    // Tells whether the bytes have the five-byte header with the right magic, not whether the
    // content was of use. Bad content still counts as a message, but must leave no trace in the
    // state checked below.
    bool like_a_message;
  } cases[] = {
      {"nothing", {}, false},
      {"cut off", {0xAA, 0xAA, 3, 0}, false},
      {"other magic", {0xAA, 0xAB, 3, 0, 0}, false},
      {"type without handler", Wire(12, Bytes(20)), true},
      {"short statistics", Wire(4, Bytes(17)), true},
      {"more announced than sent", {0xAA, 0xAA, 4, 18, 0, 1, 2}, true},
      {"picture report without frames", Wire(8, {3, 0, 0, 0, 1}), true},
      {"picture report with too few bits", Wire(8, {9, 0, 0, 0, 1, 0xFF}), true},
  };
  for (const auto& one : cases) {
    EXPECT_EQ(manager.OnReceivedBackChannelData(one.data), one.like_a_message) << one.name;
  }
  EXPECT_FALSE(manager.IsGoodBadInfoReady());
  EXPECT_FALSE(manager.HasNetworkStatistics());
  EXPECT_EQ(manager.GetIntraRequest(), 0);

  manager.OnReceivedBackChannelData(Bytes{0xAA, 0xAA, 0x83, 0, 0});
  EXPECT_EQ(manager.GetIntraRequest(), 2) << "the top bit of the type means nothing";
}

TEST(BackChannel, PictureReportsBecomeOneRecord) {
  // A record has one bit for each frame from its start on, and frames nobody reported are 0.
  // History can turn a 0 into 1: the report for 15 with "11111100" says that 14 to 10 arrived, so
  // 10 becomes good. It moves the start back only to the oldest good frame: "10100000" for 10
  // reaches 8. A frame reported again keeps its first result. Frame 5 after 13 is late and
  // ignored, but 3 after 100 starts a new count, whose record begins with the next report.
  const struct {
    const char* name;
    std::vector<Bytes> before;  // consumed
    std::vector<Bytes> reports;
    std::string record;
  } cases[] = {
      {"one after the other",
       {},
       {PictureReport(2, 10, "10"), PictureReport(2, 12, "11")},
       "10:1011"},
      {"reports lost in between",
       {},
       {PictureReport(2, 10, "11"), PictureReport(1, 15, "1")},
       "10:110001"},
      {"history fills the gap",
       {},
       {PictureReport(2, 10, "01"), PictureReport(1, 15, "11111100")},
       "10:111111"},
      {"history grows the front", {}, {PictureReport(1, 10, "10100000")}, "8:101"},
      {"history over two bytes", {}, {PictureReport(7, 20, "11111110000001")}, "13:10000001111111"},
      {"nothing but the history of the first frame", {}, {PictureReport(0, 1, "1000000")}, "0:1"},
      {"repeated", {}, {PictureReport(2, 10, "10"), PictureReport(2, 10, "11")}, "10:10"},
      {"older than what was consumed",
       {PictureReport(4, 10, "1111")},
       {PictureReport(1, 5, "1")},
       "13:"},
      {"history ends at what was consumed",
       {PictureReport(4, 10, "1111")},
       {PictureReport(1, 16, "11111111")},
       "14:111"},
      {"counts anew",
       {PictureReport(1, 100, "1")},
       {PictureReport(1, 3, "1"), PictureReport(1, 4, "1")},
       "4:1"},
      {"leaps too far", {}, {PictureReport(1, 10, "1"), PictureReport(1, 1035, "1")}, "10:1"},
  };
  for (const auto& one : cases) {
    BcManager manager;
    for (const Bytes& report : one.before) manager.OnReceivedBackChannelData(report);
    Consume(manager);
    for (const Bytes& report : one.reports) manager.OnReceivedBackChannelData(report);
    const std::string record = Record(manager);
    // A late report makes the record ready but adds no frame to it. What matters is that it is
    // empty and that the last frame taken is still 13.
    if (one.record.back() == ':') {
      EXPECT_EQ(record.back(), ':') << one.name;
      EXPECT_EQ(manager.TakeLastReportedFrame(), 13u) << one.name;
    } else {
      EXPECT_EQ(record, one.record) << one.name;
    }
  }
}

TEST(BackChannel, TheEncoderMayTakeAPartOfTheRecord) {
  BcManager manager;
  manager.OnReceivedBackChannelData(PictureReport(4, 10, "1011"));
  // `end` itself is not taken. 9 lies before the record, so nothing is taken and the result is 0;
  // 12 takes 10 and 11; 20 lies behind the end and takes what is left, up to 13. The steps build
  // on each other.
  for (const auto& [end, last, rest] :
       {std::tuple{9u, 0u, "10:1011"}, {12u, 11u, "12:11"}, {20u, 13u, "nothing new"}}) {
    ASSERT_TRUE(manager.IsGoodBadInfoReady());
    EXPECT_EQ(manager.TakeLastReportedFrame(end), last);
    manager.ClearGoodBadInfoReady();
    EXPECT_EQ(Record(manager), rest);
  }
}

TEST(BackChannel, ReportsThatComeWhileTheEncoderReadsAreNotLost) {
  BcManager manager;
  manager.OnReceivedBackChannelData(PictureReport(2, 10, "10"));
  ASSERT_TRUE(manager.IsGoodBadInfoReady());
  manager.OnReceivedBackChannelData(PictureReport(1, 12, "1"));
  // Frame 12 came after the view was fixed, so it is neither shown nor taken. The clearing must
  // drop only 10 and 11.
  EXPECT_EQ(manager.GetGoodBadCount(), 2u);
  EXPECT_EQ(manager.TakeLastReportedFrame(), 11u);
  manager.ClearGoodBadInfoReady();
  EXPECT_EQ(Record(manager), "12:1");
  manager.Reset();
  EXPECT_EQ(manager.TakeLastReportedFrame(), 12u) << "of a count that is over";
  // Taking 12 after the reset must not make frame 2 of the new count look old.
  manager.OnReceivedBackChannelData(PictureReport(1, 2, "1"));
  EXPECT_EQ(Record(manager), "2:1");
}

// A receiver's reports over a bad back channel: 30 % are lost, others come twice or too late.
TEST(BackChannel, FramesAreAcknowledgedExactlyWhenTheyArrived) {
  constexpr uint32_t kFrames = 20000;
  // A fixed seed gives the same losses in each run.
  std::mt19937 random(7);
  const auto chance = [&](double share) { return random() < share * 4294967296.0; };
  BcManager manager;
  std::vector<bool> arrived(kFrames), acknowledged(kFrames);
  std::deque<char> history(7, '0');  // newest first
  std::deque<Bytes> delayed;
  uint32_t next_report = 1;
  for (uint32_t frame = 1; frame < kFrames; ++frame) {
    arrived[frame] = chance(0.9);
    // Tried only for the first frame that waits for a report, so no report covers more than two.
    if (frame == next_report && chance(0.2)) continue;  // one report for two frames
    std::string bits;
    for (uint32_t i = next_report; i <= frame; ++i) bits += arrived[i] ? '1' : '0';
    const Bytes report = PictureReport(static_cast<uint8_t>(bits.size()), next_report,
                                       bits + std::string(history.begin(), history.end()));
    // Done after the report is built, or its own frames would stand in its history, too.
    for (const char bit : bits) {
      history.push_front(bit);
      history.pop_back();
    }
    next_report = frame + 1;

    if (chance(0.1)) {
      delayed.push_back(report);
    } else if (!chance(0.3)) {
      manager.OnReceivedBackChannelData(report);
      if (chance(0.2)) manager.OnReceivedBackChannelData(report);
    }
    // With a third one waiting the oldest is delivered, long after reports for later frames.
    if (delayed.size() > 2) {
      manager.OnReceivedBackChannelData(delayed.front());
      delayed.pop_front();
    }
    if (!manager.IsGoodBadInfoReady()) continue;
    const auto good = manager.GetGoodBadInfo();
    for (size_t i = 0; i < good.size(); ++i) {
      // Only good bits are noted: a 0 may also mean that the report was lost.
      if (good[i]) acknowledged[manager.GetGoodBadStart() + i] = true;
    }
    manager.TakeLastReportedFrame();
    manager.ClearGoodBadInfoReady();
  }
  int delivered = 0, missed = 0;
  for (uint32_t frame = 0; frame < kFrames; ++frame) {
    // An acknowledged frame that never arrived would let the encoder refer to a picture the
    // receiver doesn't have, so not even one is allowed. Missing some is allowed, but since seven
    // bits of history repeat earlier results, it has to stay below one percent.
    ASSERT_FALSE(acknowledged[frame] && !arrived[frame]) << frame;
    delivered += arrived[frame];
    missed += arrived[frame] && !acknowledged[frame];
  }
  EXPECT_LT(missed, delivered / 100);
}

TEST(BackChannel, SilenceAsksForAKeyFrameOnlyAfterTheChannelWorked) {
  SettableClock clock(1000000);
  BcManager manager(&clock);
  manager.OnOutgoingMessage();
  EXPECT_EQ(manager.GetIntraRequest(), 0);
  manager.OnReceivedBackChannelData(PictureReport(1, 1, "1"));
  for (const int round : {0, 1}) {
    // 5000 ms of silence are still fine, 5001 are not. The second round shows that the request
    // starts the time anew, although nothing was received in between.
    clock.AdvanceMs(5000);
    manager.OnOutgoingMessage();
    EXPECT_EQ(manager.GetIntraRequest(), 0) << round;
    clock.AdvanceMs(1);
    manager.OnOutgoingMessage();
    EXPECT_EQ(manager.GetIntraRequest(), 1) << round;
    manager.SetIntraRequestFlag(0);
  }
}

TEST(BackChannel, DecodeResultsReachAFrameDecoderThatStillExists) {
  struct Decoder : DecodeResultObserver {
    void OnDecodingResult(bool idr, int32_t value) override { result = idr ? value : 0; }
    int32_t result = 0;
  };
  BcManager manager;
  manager.ReportDecodeResult(true, -3);
  auto decoder = std::make_shared<Decoder>();
  manager.SetFecDecoder(decoder);
  manager.ReportDecodeResult(true, -3);
  EXPECT_EQ(decoder->result, -3);
  // The manager must not depend on the decoder's life: once its owner lets go, a result is simply
  // dropped.
  decoder.reset();
  manager.ReportDecodeResult(true, -3);
}

}  // namespace
}  // namespace OrvanRTC
