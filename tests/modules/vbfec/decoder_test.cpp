/*
 * Feeds packets from the FEC encoder into the decoder and checks what Decode answers, at which
 * millisecond frames come out and which messages go back to the sender. Tests built on
 * ReceivingEnd set the clock by hand: Decode takes packets in, then Work hands on what is due, so
 * times can be compared exactly. A MessageOutlet catches the messages, and Words turns them into
 * short text. Two tests create the decoder directly and wait for its own decode thread. The
 * remaining tests feed the picture report, the loss map and the bandwidth window without a decoder
 * and compare them with figures worked out from the pattern that was fed in.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <future>
#include <map>
#include <ostream>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "common/byte_order.h"
#include "modules/vbfec/decoder/bandwidth_window.h"
#include "modules/vbfec/decoder/loss_map.h"
#include "modules/vbfec/decoder/picture_report.h"
#include "tests/modules/vbfec/receiving_end.h"

namespace OrvanRTC {
namespace {

// Not zero, so that a time counted from the start cannot pass for a clock reading. Expected times
// leave it out: a frame handed on at clock 1231 is listed as 231.
constexpr int64_t kStartMs = 1000;

// "first frame: frame bits | history bits" of a picture report; the type of any other message.
std::string Words(std::span<const uint8_t> message) {
  // Only the masked bits of the third byte tell the type, so other bits in that byte do not
  // disturb the comparison.
  if ((message[2] & kBackChannelTypeMask) != kMessageGoodBadPictures) {
    return "type " + std::to_string(message[2] & kBackChannelTypeMask);
  }
  BigEndianReader reader(message.subspan(kBackChannelHeaderSize));
  // The body is one byte with the number of frames, four bytes with the first frame's number, then
  // one bit for each frame and seven for the history. The count may be 0, which gives texts such
  // as "1: |1000000".
  const int count = reader.Read8();
  std::string words = std::to_string(reader.Read32()) + ": ";
  const auto bits = reader.ReadBytes(reader.Remaining());
  // Bits are rounded up to whole bytes: one frame and seven of history fill 1 byte, five frames
  // and seven of history are 12 bits and take 2.
  EXPECT_EQ(static_cast<size_t>((count + kPictureHistoryFrames + 7) / 8), bits.size());
  // The highest bit of a byte comes first. History runs backwards from the first frame: "3:
  // 1|0110000" says that 3 is good, 2 is bad, and 1 and 0 are good.
  for (int i = 0; i < count + kPictureHistoryFrames; ++i) {
    if (i == count) words += "|";
    words += bits[i / 8] >> (7 - i % 8) & 1 ? "1" : "0";
  }
  return words;
}

// Some packets of a frame arrive. `frame` has six data packets and two parity packets.
struct Arrival {
  int64_t at_ms;
  uint32_t frame;
  // Indices in order of arrival, which may be mixed and may repeat; 6 and 7 are the parity
  // packets.
  std::vector<int> packets;
  // A 1 does not mean that the packet's own frame is whole. A single packet of frame 3 gets 1 when
  // it ends the wait for frame 2, and a complete frame 2 gets 0 while frame 1 is still awaited.
  int32_t answer;  // to the last packet
};
// Enough to complete a frame without parity.
const std::vector<int> kAll = {0, 1, 2, 3, 4, 5};

// One run of the decoder: what arrives when, and all that must come of it. Arrivals have to be
// sorted by time, as the test walks through them once.
struct TimingCase {
  const char* name;
  std::vector<Arrival> arrivals;
  // Frames that are skipped must be absent. If frame 1 gets five packets and frame 2 is whole at
  // 200, frame 2 is listed at 231, the first millisecond after a wait of more than 30, and frame 1
  // not at all.
  std::map<uint32_t, int64_t> handed_on;  // frame to time
  // In order of leaving, without times and without network statistics. After frame 1 was lost, "1:
  // 01|1000000" says that 1 is bad, 2 is good, and 0 before them was good.
  std::vector<std::string> messages;
  int jitter_delay_ms = 0;
  uint8_t payload_type = 36;
  // With a value other than 1 the test expects no message of any type, and a flag on each frame.
  int bandwidth_scale = 1;
};

// GoogleTest finds this function through the type's namespace and prints the name instead of the
// bytes of the struct.
void PrintTo(const TimingCase& timing, std::ostream* out) { *out << timing.name; }

// Milliseconds count from the start, and frame numbers are also tenths of the media's seconds.
const TimingCase kTimingCases[] = {
    {"frames in order are handed on at once",
     {{0, 0, kAll, 1}, {100, 1, kAll, 1}, {200, 2, kAll, 1}},
     {{0, 0}, {1, 100}, {2, 200}},
     // Frame 0 is reported before it is decoded, three times; then there is nothing new.
     {"0: 1|0000000", "0: 1|0000000", "0: 1|0000000", "1: |1000000", "1: 1|1000000",
      "2: 1|1100000"}},
    {"packets mixed across frames",
     {{0, 0, kAll, 1},
      {100, 1, {0, 2, 4}, 0},
      {101, 2, {7, 1, 2, 3, 0, 5}, 0},
      {120, 1, {4, 3, 3, 1}, 0},
      {125, 1, {6}, 1}},
     {{0, 0}, {1, 125}, {2, 125}},
     {"0: 1|0000000", "0: 1|0000000", "0: 1|0000000", "1: |1000000", "1: 1|1000000",
      "2: 1|1100000"}},
    {"a lost frame is skipped after 30 ms",
     {{0, 0, kAll, 1}, {100, 1, {0, 1, 2, 3, 4}, 0}, {200, 2, kAll, 0}, {300, 3, kAll, 1}},
     {{0, 0}, {2, 231}, {3, 300}},
     {"0: 1|0000000", "0: 1|0000000", "0: 1|0000000", "1: |1000000", "1: 01|1000000",
      "3: 1|1010000"}},
    {"a packet releases the frame as well",
     {{0, 0, kAll, 1}, {200, 2, kAll, 0}, {231, 3, {0}, 1}},
     {{0, 0}, {2, 231}},
     {"0: 1|0000000", "0: 1|0000000", "0: 1|0000000", "1: |1000000", "1: 01|1000000"}},
    {"frames in a row of which too much is lost",
     {{0, 0, kAll, 1},
      {100, 1, {0, 1}, 0},
      {200, 2, {0, 1}, 0},
      {300, 3, {0, 1}, 0},
      {400, 4, {0, 1}, 0},
      {450, 3, {2, 3, 4, 5}, 0},  // late after all
      {500, 5, kAll, 1}},
     {{0, 0}, {3, 481}, {5, 500}},
     {"0: 1|0000000", "0: 1|0000000", "0: 1|0000000", "1: |1000000", "1: 00|1000000",
      "3: 0|0010000", "3: 1|0000000", "4: 01|1000000"}},
    {"the same where packets wait on the way: silence shows that it is full",
     {{0, 0, kAll, 1},
      {100, 1, {0, 1}, 0},
      {300, 2, {0, 1}, 0},
      {400, 3, {0, 1}, 0},
      {500, 4, {0, 1}, 0},
      {600, 5, kAll, 0}},
     {{0, 0}, {5, 631}},
     {"0: 1|0000000", "0: 1|0000000", "0: 1|0000000", "1: |1000000", "1: 00001|1000000",
      "1: 00001|1000000"}},
    // A gap stays open until the next frame in order, so frame 10 need not wait for others.
    {"frames are held back for the jitter delay, at most 150 ms",
     {{0, 5, kAll, 0},
      {500, 10, kAll, 1},
      {600, 11, kAll, 1},
      {1000, 12, kAll, 1},
      {1700, 13, kAll, 1}},
     {{5, 31}, {10, 500}, {11, 751}, {12, 1151}, {13, 1851}},
     // No parity came: after a second with so many losses reports leave twice.
     {"5: 1|0000000", "6: 00001|1000000", "11: 1|1000010", "12: 1|1100001", "13: 1|1110000",
      "13: 1|1110000"},
     200},
    {"the sender starts to count anew",
     {{0, 500, kAll, 0}, {100, 3, {0}, -4}, {101, 3, {1, 2, 3, 4, 5, 6}, 0}, {200, 4, kAll, 1}},
     {{500, 31}, {3, 132}, {4, 200}},
     {"500: 1|0000000", "3: 1|0000000", "4: 1|1000000"}},
    {"a jump of 2000 frames costs one packet",
     {{0, 9, kAll, 0}, {100, 2010, {0}, -1}, {101, 2010, {1, 2, 3, 4, 5, 6}, 1}},
     {{9, 31}, {2010, 101}},
     {"9: 1|0000000", "2010: 0|0000000", "2010: 1|0000000"}},
    {"five seconds without a frame",
     {{0, 700, kAll, 0},
      {5031, 650, {0}, 0},
      {5032, 650, {0}, 0},  // late until now, new afterwards
      {5033, 650, kAll, 0}},
     {{700, 31}, {650, 5064}},
     {"700: 1|0000000", "650: 1|0000000"}},
    {"a frame that claims to be far ahead costs a second",
     {{0, 200, kAll, 0},
      {100, 700, kAll, 1},
      {200, 201, kAll, 0},
      {1200, 211, kAll, 0},
      {1201, 212, {0}, 0},
      {1300, 213, kAll, 0},
      {1400, 214, kAll, 1}},
     {{200, 31}, {700, 100}, {213, 1331}, {214, 1400}},
     {"200: 1|0000000", "201: " + std::string(255, '0') + "|1000000",
      "456: " + std::string(244, '0') + "1|0000000", "213: 1|0000000", "213: 1|0000000",
      "214: 1|1000000"}},
    {"late packets are no sign of that",
     {{0, 200, kAll, 0},
      {100, 203, kAll, 1},
      {200, 202, kAll, 0},
      {700, 204, {0}, 0},
      {900, 203, {6}, 0},  // more than was needed
      {1300, 202, {6}, 0},
      {2200, 203, {7}, 0},
      {2300, 204, {1, 2, 3, 4, 5}, 1}},
     {{200, 31}, {203, 100}, {204, 2300}},
     {"200: 1|0000000", "201: 001|1000000", "204: 1|1001000"}},
    {"stray packets must not keep new frames out for good",
     {{0, 901, {0}, 0},   {1, 902, {0}, 0},    {2, 903, {0}, 0},    {3, 904, {0}, 0},
      {4, 905, {0}, 0},   {5, 906, {0}, 0},    {6, 907, {0}, 0},    {7, 908, {0}, 0},
      {8, 909, {0}, 0},   {9, 910, {0}, 0},    {10, 911, {0}, 0},   {11, 912, {0}, 0},
      {12, 913, {0}, 0},  {13, 914, {0}, 0},   {14, 915, {0}, 0},   {15, 916, {0}, 0},
      {100, 30, kAll, 0}, {5000, 79, kAll, 0}, {5001, 80, kAll, 0}, {5100, 81, kAll, 0},
      {5200, 82, kAll, 1}},
     {{81, 5131}, {82, 5200}},
     // Nearly all that left before was lost.
     {"81: 1|0000000", "81: 1|0000000", "82: 1|1000000", "82: 1|1000000"}},
    {"no report leaves for the second stream of H.264",
     {{0, 0, kAll, 1}, {100, 1, kAll, 1}, {2000, 2, kAll, 1}},
     {{0, 0}, {1, 100}, {2, 2000}},
     {},
     0,
     43,
     5},
};

class FrameTimingTest : public testing::TestWithParam<TimingCase> {};

// Encodes the frames of a case beforehand, then plays the arrivals millisecond by millisecond and
// compares answers, times, contents and messages.
TEST_P(FrameTimingTest, HandsFramesOnInTime) {
  const TimingCase& timing = GetParam();
  SettableClock clock(kStartMs);
  std::vector<std::string> messages;
  // Declared ahead of the receiving end and after the list it writes to, so that both are still
  // there while the receiving end is destroyed.
  MessageOutlet outlet([&](int32_t destination, std::span<const uint8_t> bytes) {
    EXPECT_EQ(7, destination);
    if ((bytes[2] & kBackChannelTypeMask) != kMessageNetworkStatistics) {
      messages.push_back(Words(bytes));
    }
    // Runs for network statistics as well, which the condition above keeps out of the list.
    // Whatever leaves thus spoils the comparison with an empty list.
    if (timing.bandwidth_scale != 1) messages.push_back("nothing may leave");
  });
  const auto end = ReceivingEnd::Create(7, &clock);
  end->decoder->SetBandwidthScale(timing.bandwidth_scale);
  EXPECT_EQ(0, end->decoder->SetJitterDelayMs(timing.jitter_delay_ms));

  std::map<uint32_t, std::vector<Bytes>> packets;
  std::map<uint32_t, uint32_t> frame_of_timestamp;
  FecRtpEncoder encoder;
  for (const Arrival& arrival : timing.arrivals) {
    // A frame may have several arrivals. Its packets must all come from one encoding, so it is
    // encoded at its first arrival only.
    if (packets.contains(arrival.frame)) continue;
    // 9000 ticks of the 90 kHz clock are 100 ms. Each frame gets a timestamp of its own, from
    // which its number is found again below.
    const uint32_t timestamp = 9000 * (arrival.frame + 1);
    // Each frame is filled with its own byte, so that a mixture of two frames would show. Frame
    // 2010 gets 2011 modulo 256, which is 219.
    const Bytes frame(5000, static_cast<uint8_t>(arrival.frame + 1));
    const int count = encoder.Encode(frame, timestamp, arrival.frame, 3);
    // The indices in the cases rest on this split into six data and two parity packets.
    ASSERT_EQ(8, count);
    packets[arrival.frame] = Packets(encoder, count);
    // The second byte of an RTP header holds the marker bit and the payload type. Both values in
    // use are below 128, so the marker bit becomes 0.
    for (Bytes& packet : packets[arrival.frame]) packet[1] = timing.payload_type;
    frame_of_timestamp[timestamp] = arrival.frame;
  }

  auto arrival = timing.arrivals.begin();
  // The 200 ms at the end leave room for the longest delay: frame 13 comes at 1700, is held back
  // for 150 ms and handed on at 1851.
  for (int64_t ms = 0; ms < timing.arrivals.back().at_ms + 200; ++ms) {
    clock.SetMs(kStartMs + ms);
    // The iterator does not go back, so an arrival that is listed behind a later one would stop
    // all that follow it.
    for (; arrival != timing.arrivals.end() && arrival->at_ms == ms; ++arrival) {
      int32_t answer = 0;
      for (const int index : arrival->packets) {
        // Each packet overwrites the answer, so only the one to the last packet is compared.
        answer = end->decoder->Decode(packets[arrival->frame][index], false);
      }
      EXPECT_EQ(arrival->answer, answer) << "frame " << arrival->frame << " at " << ms;
    }
    // Must follow the packets of the same millisecond; called first, it would hand on a frame that
    // is completed at 100 only at 101.
    end->Work();
  }

  std::map<uint32_t, int64_t> handed_on;
  for (const HandedOnFrame& frame : end->frames) {
    // Throws if the timestamp is not one that was sent.
    const uint32_t number = frame_of_timestamp.at(frame.header.header.timestamp);
    handed_on[number] = frame.at_ms - kStartMs;
    // Six packets share 5000 bytes, and 5000 / 6 rounds up to 834. The frame therefore comes out
    // as 5004 bytes, the last four of them zero.
    Bytes expected(6 * 834, static_cast<uint8_t>(number + 1));
    std::fill(expected.begin() + 5000, expected.end(), 0);
    EXPECT_EQ(expected, frame.bytes) << "frame " << number;
    // Types 36 and 43 lie on either side of this bound, and the receiver has to see 100 or 127 in
    // their place.
    const bool h264 = timing.payload_type >= 40;
    EXPECT_EQ(h264 ? 127 : 100, frame.header.header.payloadType);
    EXPECT_EQ(h264 ? kRtpVideoH264 : kRtpVideoVP8, frame.header.video.codec);
    EXPECT_EQ(h264 ? number : 0, frame.header.video.h264.frameNumber);
    // The bool counts as 0 or 1, so the flags must be exactly one of these.
    EXPECT_EQ(timing.bandwidth_scale != 1, frame.flags);
  }
  EXPECT_EQ(timing.handed_on, handed_on);
  EXPECT_EQ(timing.messages, messages);
}

INSTANTIATE_TEST_SUITE_P(Cases, FrameTimingTest, testing::ValuesIn(kTimingCases),
                         [](const auto& timing) {
                           std::string name = timing.param.name;
                           // GoogleTest takes only letters, digits and underscores in such names.
                           // Names of cases must still differ once spaces and punctuation are
                           // gone.
                           std::erase_if(name, [](char c) { return !isalnum(c); });
                           return name;
                         });

// 500 bytes fit into one packet and there is no parity, so this packet alone completes its frame.
// The encoder is static so that packets of successive calls belong to the same sender.
Bytes OnePacket(uint32_t frame, uint32_t timestamp) {
  static FecRtpEncoder encoder;
  encoder.Encode(Bytes(500, 1), timestamp, frame, 0);
  return Packets(encoder, 1)[0];
}

// A packet that is refused must leave no trace in the frame that has begun, which the end of the
// test proves by counting.
TEST(FecDecoderTest, RefusesWhatIsNoPacket) {
  SettableClock clock(kStartMs);
  const auto end = ReceivingEnd::Create(7, &clock);
  FecRtpEncoder encoder;
  ASSERT_EQ(8, encoder.Encode(Bytes(5000, 1), 90, 0, 3));
  const std::vector<Bytes> good = Packets(encoder, 8);
  EXPECT_EQ(kFecPacketAccepted, end->decoder->Decode(good[0], false));

  // Works on a copy of packet 1, which has not been delivered, so a refusal cannot be due to a
  // repetition.
  const auto changed = [&good](size_t place, uint8_t value) {
    Bytes packet = good[1];
    packet[place] = value;
    return packet;
  };
  Bytes longer = good[1];
  longer.push_back(0);
  // The frame has six data and two parity packets: 1 is less than 2, 254 + 2 makes 256, and the
  // last index is 7. Byte 7 is the lowest of the RTP timestamp, 90 in the good packets.
  const Bytes bad[] = {
      {},
      Bytes(good[1].begin(), good[1].begin() + 20),  // no payload
      Bytes(1501, 0x80),
      changed(16, 1),    // n below g
      changed(16, 254),  // n + g above 255
      changed(18, 8),    // index
      // Valid, but not of the frame that has begun.
      changed(16, 7),
      changed(17, 1),
      changed(17, 3),
      changed(7, 89),  // timestamp; a later one is another encoder's
      longer,
  };
  for (const Bytes& packet : bad) {
    // The difference of the pointers names the entry that was not refused.
    EXPECT_EQ(kFecPacketRefused, end->decoder->Decode(packet, false)) << &packet - bad;
  }
  // Packets 3 to 6 bring the count to five together with packet 0, and packet 7 is the sixth. Had
  // one of the refused packets been counted, the frame would be whole one packet too early.
  // Packets 1 and 2 stay away and are restored from parity.
  for (int i = 3; i < 7; ++i) {
    EXPECT_EQ(kFecPacketAccepted, end->decoder->Decode(good[i], false));
  }
  EXPECT_EQ(kFecFrameCompleted, end->decoder->Decode(good[7], false));
  EXPECT_EQ(-1, end->decoder->SetJitterDelayMs(-1));
}

TEST(FecDecoderTest, ASenderMayCountAnewAfterFewFrames) {
  SettableClock clock(kStartMs);
  const auto end = ReceivingEnd::Create(7, &clock);
  for (uint32_t i = 0; i < 3; ++i) {
    EXPECT_EQ(kFecFrameCompleted, end->decoder->Decode(OnePacket(i, 6000 * i), false));
  }
  // Number and timestamp are both old, so this is a late packet and no new start.
  EXPECT_EQ(kFecPacketAccepted, end->decoder->Decode(OnePacket(1, 6000), false)) << "only late";
  // Number 0 is old but its timestamp is later than 12000, which shows a new start. The packet
  // that causes the reset is lost, so the same frame is sent once more before it counts.
  EXPECT_EQ(kFecDecoderReset, end->decoder->Decode(OnePacket(0, 18000), false));
  EXPECT_EQ(kFecFrameCompleted, end->decoder->Decode(OnePacket(0, 18000), false));
  EXPECT_EQ(kFecFrameCompleted, end->decoder->Decode(OnePacket(1, 24000), false));

  EXPECT_EQ(kFecDecoderReset, end->decoder->Decode(OnePacket(0, 30000), false));
  EXPECT_EQ(kFecFrameCompleted, end->decoder->Decode(OnePacket(0, 30000), false));
  EXPECT_EQ(kFecDecoderReset, end->decoder->Decode(OnePacket(0, 36000), false)) << "after one";
  EXPECT_EQ(kFecFrameCompleted, end->decoder->Decode(OnePacket(0, 36000), false));

  Bytes other_sender = OnePacket(0, 90);  // whose clock may say anything
  // The last byte of the SSRC. With another SSRC the timestamp does not matter: 90 is far behind
  // 36000 and the decoder still starts anew.
  other_sender[11] ^= 1;
  EXPECT_EQ(kFecDecoderReset, end->decoder->Decode(other_sender, false));
  EXPECT_EQ(kFecFrameCompleted, end->decoder->Decode(other_sender, false));
}

// A page that is shared anew before the first one has come.
TEST(FecDecoderTest, ASenderMayCountAnewBeforeAFrameIsWhole) {
  SettableClock clock(kStartMs);
  const auto end = ReceivingEnd::Create(7, &clock);
  FecRtpEncoder encoder;
  const auto frame = [&](uint32_t number, uint32_t timestamp) {
    return Packets(encoder, encoder.Encode(Bytes(5000, 1), timestamp, number, 0));
  };
  // The three are encoded from left to right. The old and the new frame share number 0 and are
  // told apart by their timestamps, 90 and 12000.
  const std::vector<Bytes> old = frame(0, 90), next = frame(1, 6000), anew = frame(0, 12000);
  const Bytes* const packets[] = {&old[0],  &old[1], &next[0], &anew[0],
                                  &anew[1], &old[2], &anew[2]};
  // Packets of the old frame arrive both before and after the new start. If they were counted
  // along with the new ones, the frame would seem whole before its fourth packet.
  for (const Bytes* const packet : packets) {
    EXPECT_NE(kFecFrameCompleted, end->decoder->Decode(*packet, true));
  }
  // Without parity all four packets are needed, and this is the last. A shorter frame would make
  // at() throw.
  EXPECT_EQ(kFecFrameCompleted, end->decoder->Decode(anew.at(3), true));
}

// The way needs seven seconds for it.
TEST(FecDecoderTest, ALargeFrameMayTakeLongerThanAStall) {
  SettableClock clock(kStartMs);
  const auto end = ReceivingEnd::Create(7, &clock);
  FecRtpEncoder encoder;
  const int count = encoder.Encode(Bytes(80000, 1), 90, 0, 0);
  int32_t result = kFecPacketRefused;
  for (const Bytes& packet : Packets(encoder, count)) {
    // The division rounds down, so the whole takes at most seven seconds. The pause between
    // packets stays short, although no frame is completed for more than the five seconds after
    // which the timing cases expect a new start.
    clock.AdvanceMs(7000 / count);
    result = end->decoder->Decode(packet, true);
  }
  EXPECT_EQ(kFecFrameCompleted, result);
}

TEST(FecDecoderTest, ReportsFramesThatTheDecoderRefuses) {
  SettableClock clock(kStartMs);
  std::vector<std::string> messages;
  MessageOutlet outlet(
      [&](int32_t, std::span<const uint8_t> bytes) { messages.push_back(Words(bytes)); });
  const auto end = ReceivingEnd::Create(7, &clock);
  for (uint32_t frame = 0; frame < 4; ++frame) {
    // Has to be set before Work, in which the frame is handed on and its result comes back.
    end->decode_result = frame == 2 ? -1 : 0;
    end->decoder->Decode(OnePacket(frame, 90 * frame), frame == 3);
    end->Work();
  }
  // Frame 2 is reported as bad once the decoder has refused it. The key frame 3 is then reported
  // three times, like the first frame of a stream. "4: |1011000" adds no frame and repeats the
  // past: 3 good, 2 bad, 1 and 0 good.
  const std::vector<std::string> expected = {
      "0: 1|0000000", "0: 1|0000000", "0: 1|0000000", "1: |1000000",  "1: 1|1000000",
      "2: 0|1100000", "3: 1|0110000", "3: 1|0110000", "3: 1|0110000", "4: |1011000"};
  EXPECT_EQ(expected, messages);
  messages.clear();
  end->decoder->send_intra_request();
  EXPECT_EQ(std::vector<std::string>{"type 3"}, messages);
}

// Its sender may wait for that, and then has to know how narrow the way is, whose packets are far
// apart. The way back may be full, too, so it is told again until something else comes.
TEST(FecDecoderTest, ReportsAKeyFrameThatBreaksOff) {
  const struct {
    bool key_frame;
    int next_ms;  // when the next frame begins
    // The last packet comes at 500, the first report 310 ms later and four more 250 ms apart: 810
    // + 4 * 250 = 1810. A new frame at 1200 ends the series after 1060. A frame that is no key
    // frame causes none.
    std::vector<int> reports_ms;
  } cases[] = {
      {false, 5000, {}}, {true, 5000, {810, 1060, 1310, 1560, 1810}}, {true, 1200, {810, 1060}}};
  for (const auto& one : cases) {
    SettableClock clock(kStartMs);
    std::map<int, std::vector<std::string>> messages;  // by time
    MessageOutlet outlet([&](int32_t, std::span<const uint8_t> bytes) {
      auto& now = messages[static_cast<int>(clock.NowMs() - kStartMs)];
      now.push_back(Words(bytes));
      if (now.back() != "type 4") return;
      // Four packets share 5000 bytes, so each brings 1250 bytes in 250 ms: 10000 bits / 250 ms =
      // 40 kbit/s.
      EXPECT_EQ(BigEndianReader(bytes.subspan(kBackChannelHeaderSize)).Read16(), 40) << "kbit/s";
    });
    const auto end = ReceivingEnd::Create(7, &clock);
    end->decoder->SetBandwidthScale(1);
    FecRtpEncoder encoder;
    const std::vector<Bytes> packets = Packets(encoder, encoder.Encode(Bytes(5000, 1), 90, 0, 0));
    const std::vector<Bytes> next = Packets(encoder, encoder.Encode(Bytes(5000, 1), 90, 1, 0));
    for (int ms = 0; ms < 2500; ms += 10, clock.AdvanceMs(10)) {
      // Delivers packets 0, 1 and 2 at 0, 250 and 500. The fourth is held back, and without parity
      // the frame cannot become whole.
      if (ms % 250 == 0 && ms <= 500) end->decoder->Decode(packets[ms / 250], one.key_frame);
      // With 5000 this is not reached, as the loop ends at 2500.
      if (ms == one.next_ms) end->decoder->Decode(next[0], false);
      end->Work();
    }
    std::map<int, std::vector<std::string>> expected;
    for (const int ms : one.reports_ms) {
      // The width of the way goes first, then the report that frame 0 is bad, three times over.
      expected[ms] = {"type 4", "0: 0|0000000", "0: 0|0000000", "0: 0|0000000"};
    }
    EXPECT_EQ(expected, messages);
  }
}

TEST(FecDecoderTest, AHostThatTakesNoFramesCostsNoMoreMemoryThanTheQueueMay) {
  SettableClock clock(kStartMs);
  // Counts messages of type 3, the type that send_intra_request() sends.
  int requests = 0;
  MessageOutlet outlet(
      [&](int32_t, std::span<const uint8_t> bytes) { requests += Words(bytes) == "type 3"; });
  const auto end = ReceivingEnd::Create(7, &clock);
  uint32_t frame = 0;
  for (; frame < 360; ++frame) {
    EXPECT_EQ(kFecFrameCompleted, end->decoder->Decode(OnePacket(frame, 90 * frame), false));
  }
  EXPECT_EQ(0, requests);
  // The 361st frame is too many. The queue is given up, which is why a request leaves and Work
  // finds nothing to hand on afterwards.
  end->decoder->Decode(OnePacket(frame, 90 * frame), false);
  EXPECT_EQ(1, requests);
  end->Work();
  EXPECT_EQ(0u, end->frames.size());

  FecRtpEncoder encoder;  // 1.3 MB for each frame
  // Here memory is the limit and not the number of frames. The request must come by frame 443 at
  // the latest, after 44 frames or about 57 MB; 360 such frames would take 468 MB.
  for (frame = 400; requests < 2 && frame < 460; ++frame) {
    const int count = encoder.Encode(Bytes(340000, 1), 90 * frame, frame, 0);
    for (const Bytes& packet : Packets(encoder, count)) end->decoder->Decode(packet, false);
    // Longer than the 30 ms for which the timing cases wait at a gap, so the jump from frame 360
    // to 400 is soon over.
    clock.AdvanceMs(31);
  }
  EXPECT_EQ(2, requests);
  EXPECT_LT(frame, 445u);
}

// Holds the decode thread inside the callback until the test lets it go.
class SlowReceiver final : public FecFrameReceiver {
 public:
  explicit SlowReceiver(std::future<void> leave) : leave_(std::move(leave)) {}
  void OnFecFrame(uint32_t, std::span<const uint8_t>, const ReceivedRtpHeader&, int32_t) override {
    // A promise can be set only once, so no second frame may reach this receiver.
    entered.set_value();
    leave_.wait();
  }
  std::promise<void> entered;

 private:
  const std::future<void> leave_;
};

// Stops and drops the decoder while its thread is still inside the receiver. Until the callback
// returns, the thread has to keep alive what it uses; afterwards it must let go of everything.
TEST(FecDecoderTest, TheDecodeThreadHandsOnFramesAndKeepsWhatItUses) {
  const auto manager = std::make_shared<BcManager>(*BcManager::GetInstance(), 7);
  std::promise<void> leave;
  auto receiver = std::make_shared<SlowReceiver>(leave.get_future());
  const std::weak_ptr<SlowReceiver> watched_receiver = receiver;
  std::shared_ptr<FecDecoder> decoder = FecDecoder::Create(7, manager);
  manager->SetFecDecoder(decoder);
  EXPECT_EQ(kFecFrameCompleted, decoder->Decode(OnePacket(0, 90), false));  // before the receiver
  decoder->RegisterFrameCallback(receiver);
  // From here on the thread is certain to be inside the callback. The frame that came before the
  // receiver was registered has waited for it.
  receiver->entered.get_future().wait();

  // False, because the thread cannot end while the receiver holds it. Packets are refused from
  // then on all the same.
  EXPECT_FALSE(decoder->StopDecodeThread());
  EXPECT_EQ(kFecPacketRefused, decoder->Decode(OnePacket(1, 180), false));
  decoder.reset();
  receiver.reset();
  EXPECT_FALSE(watched_receiver.expired());
  EXPECT_GT(manager.use_count(), 1);
  leave.set_value();
  // Waits up to about five seconds for the thread to end. The count is 1 when only the pointer of
  // this test is left, so a cycle between manager and decoder would show here.
  for (int ms = 0; ms < 5000 && manager.use_count() > 1; ++ms) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  EXPECT_TRUE(watched_receiver.expired());
  EXPECT_EQ(1, manager.use_count());
}

// For the thread sanitizer: packets on two threads, settings and results on others.
TEST(FecDecoderTest, EveryThreadMayCall) {
  struct Receiver final : FecFrameReceiver {
    void OnFecFrame(uint32_t, std::span<const uint8_t>, const ReceivedRtpHeader&,
                    int32_t) override {
      // Every fifth frame counts as failed, so results of both kinds come in from the decode
      // thread while others call.
      manager->ReportDecodeResult(false, ++frames % 5 == 0 ? -1 : 0);
    }
    std::shared_ptr<BcManager> manager = std::make_shared<BcManager>(*BcManager::GetInstance(), 7);
    std::atomic<int> frames = 0;
  };
  const auto receiver = std::make_shared<Receiver>();
  const auto decoder = FecDecoder::Create(7, receiver->manager);
  receiver->manager->SetFecDecoder(decoder);
  decoder->RegisterFrameCallback(receiver);
  std::vector<Bytes> packets;
  FecRtpEncoder encoder;
  for (uint32_t frame = 0; frame < 300; ++frame) {
    for (Bytes& packet : Packets(encoder, encoder.Encode(Bytes(3000, 1), 900 * frame, frame, 3))) {
      packets.push_back(std::move(packet));
    }
  }
  // Both threads feed the same packets, so that many come twice or late.
  const auto feed = [&] {
    for (const Bytes& packet : packets) decoder->Decode(packet, false);
  };
  std::thread first(feed);
  std::thread second(feed);
  for (int i = 0; i < 50; ++i) {
    decoder->SetJitterDelayMs(i % 2);
    // Runs for i = 0, 10, 20, 30 and 40 and sets 1, 2, 3, 1 and 2, so changes of scale fall into
    // the middle of the stream.
    if (i % 10 == 0) decoder->SetBandwidthScale(1 + i % 3);
    decoder->send_intra_request();
    EXPECT_LE(decoder->UnrepairedLoss(), 1);
    std::this_thread::yield();
  }
  first.join();
  second.join();
  // The count starts again once both threads have ended; at least one more frame must then be
  // handed on before the decoder is stopped.
  receiver->frames = 0;
  decoder->SetBandwidthScale(1);
  feed();
  while (receiver->frames == 0) std::this_thread::yield();
  // True this time, as the receiver does not hold up the thread.
  EXPECT_TRUE(decoder->StopDecodeThread());
}

TEST(PictureReportTest, LongReportsLeaveInParts) {
  PictureReport report;
  EXPECT_TRUE(report.Take().empty());
  std::string good;
  // 600 frames, of which every multiple of 7 is bad. The last one, 604, is good, so the report
  // knows how far to go.
  for (uint32_t frame = 5; frame < 605; ++frame) {
    if (frame % 7 != 0) report.MarkDelivered(frame);
    good += frame % 7 != 0 ? "1" : "0";
  }
  const std::vector<BackChannelMessage> messages = report.Take();
  // The number of frames is a single byte, so a part holds at most 255 and 600 frames need three.
  ASSERT_EQ(3u, messages.size());
  std::string reported;
  std::string expected_first;
  for (const BackChannelMessage& message : messages) {
    // A header of five bytes, of which Words reads only the type.
    Bytes bytes = {0xAA, 0xAA, message.type, 0, 0};
    bytes.insert(bytes.end(), message.payload.begin(), message.payload.end());
    const std::string words = Words(bytes);
    // Each part has to begin where the one before it ended; stoul stops at the colon.
    EXPECT_EQ(5 + reported.size(), std::stoul(words));
    const size_t bar = words.find('|');
    std::string history = words.substr(bar + 1);
    // History lists the latest frame first. Reversed, it must equal the last seven bits reported
    // so far, or zeros in the first part.
    std::reverse(history.begin(), history.end());
    EXPECT_EQ(reported.empty() ? "0000000" : reported.substr(reported.size() - 7), history);
    reported += words.substr(words.find(' ') + 1, bar - words.find(' ') - 1);
  }
  EXPECT_EQ(good, reported);
}

// Works out the loss figures a second time from a random pattern with a fixed seed, for twenty
// windows in a row, and compares them with those of the map.
TEST(LossMapTest, FiguresAreThoseOfThePattern) {
  constexpr int kFrames = 100;
  constexpr int kDataPackets = 9;
  constexpr int kFramePackets = 12;
  constexpr uint16_t kFirst = 65000;  // wraps on the way
  std::mt19937 random(5);
  LossMap map;
  double smoothed = 0;
  for (int window = 0; window < 20; ++window) {
    std::vector<bool> arrives(kFrames * kFramePackets, true);
    // Bursts begin before packet 1164 and are at most five long, so the last frames arrive whole
    // and no burst reaches into the next window.
    for (int i = 0; i < kFramePackets * (kFrames - 3); ++i) {
      if (random() % 20 != 0) continue;
      // Inner and outer loop both advance i, so at least one packet arrives after each burst and
      // two bursts cannot merge.
      for (int burst = 1 + random() % 5; burst > 0; --burst, ++i) arrives[i] = false;
    }

    // Cut to 16 bits like a sequence number: the second window begins at 66200 - 65536 = 664.
    const uint16_t first = kFirst + window * kFrames * kFramePackets;
    int unrepaired = 0;
    for (int frame = 0; frame < kFrames; ++frame) {
      int of_frame = 0;
      for (int index = 0; index < kFramePackets; ++index) {
        const int i = frame * kFramePackets + index;
        if (!arrives[i]) continue;
        ++of_frame;
        map.OnPacket(static_cast<uint16_t>(first + i), index, kFramePackets);
      }
      // Nine packets of any kind restore a frame of twelve, and its losses count as repaired. With
      // eight the four missing ones remain unrepaired.
      if (of_frame >= kDataPackets) {
        map.OnFrameReleased(static_cast<uint16_t>(first + frame * kFramePackets), kFramePackets,
                            true);
      } else {
        unrepaired += kFramePackets - of_frame;
      }
    }

    std::map<int, int> bursts;  // how often by length
    int lost = 0;
    for (size_t i = 0, burst = 0; i < arrives.size(); ++i) {
      if (!arrives[i]) {
        ++burst;
      } else if (burst > 0) {
        // A burst is counted when the next packet arrives, which it does in each window.
        ++bursts[static_cast<int>(burst)];
        lost += static_cast<int>(burst);
        burst = 0;
      }
    }
    const auto most_often =
        std::max_element(bursts.begin(), bursts.end(), [](const auto& a, const auto& b) {
          return a.second <= b.second;  // the longest of several
        });
    constexpr int kJudged = kFramePackets * (kFrames - 1);  // the last frame may still be coming
    const LossFigures figures = map.Report();
    ASSERT_DOUBLE_EQ(static_cast<double>(lost) / kJudged, figures.loss_rate);
    ASSERT_EQ(bursts.rbegin()->first, figures.max_burst);
    ASSERT_EQ(most_often->first, figures.most_often_burst);
    ASSERT_EQ(most_often->second, figures.most_often_burst_count);
    const double share = static_cast<double>(unrepaired) / kJudged;
    // The share rises faster than it falls. From 0 a share of 0.08 gives 3 * 0.08 / 8 = 0.03, and
    // a window without loss then lowers it to 7 * 0.03 / 8 = 0.02625.
    smoothed = share >= smoothed ? (5 * smoothed + 3 * share) / 8 : (7 * smoothed + share) / 8;
    ASSERT_DOUBLE_EQ(smoothed, map.UnrepairedLoss());
  }
  // Makes sure that the pattern had frames beyond repair; otherwise zeros would have been compared
  // with zeros.
  EXPECT_GT(smoothed, 0);
}

TEST(LossMapTest, FramesThatNeverBecomeWholeCount) {
  LossMap map;
  // One packet of four comes for each frame. The last frame is not judged yet, so 30 of 40 are
  // missing.
  for (uint16_t frame = 0; frame < 11; ++frame) map.OnPacket(4 * frame, 0, 4);
  EXPECT_EQ(0.75, map.Report().loss_rate);
}

// The first frame after a new start is long; the end of the last one must not count for it.
TEST(LossMapTest, NewNumbersAreNoLoss) {
  LossMap map;
  for (int i = 0; i < 200; ++i) map.OnPacket(static_cast<uint16_t>(20000 + i), 0, 1);
  map.OnFrameReleased(20199, 1, false);
  map.OnFrameReleased(20199, 1, false);
  map.Report();
  // The numbers jump from 20199 back to 100, and 50 packets of the long frame are still to come.
  // Neither may count as loss.
  for (int i = 0; i < 100; ++i) map.OnPacket(static_cast<uint16_t>(100 + i), i, 150);
  EXPECT_EQ(0, map.Report().loss_rate);
  EXPECT_EQ(0, map.Report().loss_rate);  // nothing counted at all
}

struct BandwidthCase {
  const char* name;
  double packets_per_s;
  double media_speed;  // seconds of media in a second
  int reports;         // in ten seconds
  // Roughly 100 * (1 - arrival time / media time): 1 s of media within 1.1 s gives -10, within 2 s
  // -100. A queue that grows is thus negative.
  int indicator;
  int64_t start_ms = 1;
  uint32_t start_timestamp = 1;
};

TEST(BandwidthWindowTest, MeasuresRateAndDelay) {
  // Milliseconds after which the time in 90 kHz ticks no longer fits into 32 bits. Starting 5000
  // ms earlier puts the wrap in the middle of the ten seconds, as 450000 ticks do for the
  // timestamps.
  constexpr int64_t kArrivalWraps = (int64_t{1} << 32) / 90;
  const BandwidthCase cases[] = {
      {"in step", 50, 1, 9, 0},
      {"many packets", 400, 1, 43, 0},
      {"media of 1 s within 1.1 s", 50, 1 / 1.1, 18, -10},
      {"media of 1 s within 0.8 s", 50, 1 / 0.8, 9, 19},
      {"a queue that grows quickly", 50, 0.5, 71, -100},
      {"arrivals wrap", 50, 1, 9, 0, kArrivalWraps - 5000},
      {"timestamps wrap", 50, 1, 9, 0, 1, 0u - 450000},
  };
  for (const BandwidthCase& test : cases) {
    SCOPED_TRACE(test.name);
    BandwidthWindow window;
    int reports = 0;
    for (int i = 0; i < 10 * test.packets_per_s; ++i) {
      const double seconds = i / test.packets_per_s;
      FecPacketInfo packet;
      packet.ssrc = 5;
      packet.sequence_number = static_cast<uint16_t>(i);
      packet.timestamp =
          test.start_timestamp + static_cast<uint32_t>(90000 * seconds * test.media_speed);
      const auto figures =
          window.OnPacket(test.start_ms + static_cast<int64_t>(1000 * seconds), packet, 1250);
      if (!figures) continue;
      ++reports;
      // A packet of 1250 bytes has 10 kbit, so 50 packets a second make 500 kbit/s; 2 percent are
      // allowed.
      EXPECT_NEAR(10 * test.packets_per_s, figures->bandwidth_kbps, 0.02 * 10 * test.packets_per_s);
      EXPECT_NEAR(test.indicator, figures->delay_indicator, 2);
      if (i < 10) continue;
      // Both ends are averages over ten packets.
      const double media_ahead_ms =
          1000 * (seconds - 9 / test.packets_per_s) * (test.media_speed - 1);
      EXPECT_NEAR(media_ahead_ms, figures->accumulated_indicator_ms, 4);
    }
    EXPECT_NEAR(test.reports, reports, 1);
  }
}

// Of 400 kbit/s. What it has held up comes at once.
TEST(BandwidthWindowTest, APauseShowsNoWidth) {
  BandwidthWindow window;
  for (int i = 0; i < 600; ++i) {
    const int64_t sent_ms = 1000 + 20 * i;
    // Packets sent in the last 140 ms of each 2.5 s wait for its end. The one sent at 2360 is held
    // for 140 ms, and eight arrive together at 2500. Taken for a measure of the way, they would
    // show far more than 400.
    const int64_t pause_ms = sent_ms % 2500 > 2340 ? 2500 - sent_ms % 2500 : 0;
    FecPacketInfo packet;
    packet.sequence_number = static_cast<uint16_t>(i);
    packet.timestamp = static_cast<uint32_t>(90 * sent_ms);
    const auto figures = window.OnPacket(sent_ms + pause_ms, packet, 1000);
    if (!figures) continue;
    EXPECT_NEAR(figures->bandwidth_kbps, 400, 60) << i;
  }
}

// Fifty packets a second overtake each other. After 3.2 s the way lets through half of them.
TEST(BandwidthWindowTest, AQueueShowsAtOnceThoughPacketsOvertakeEachOther) {
  std::multimap<int64_t, int> arrivals;
  for (int i = 0; i < 200; ++i) {
    // From packet 161 on each one waits 20 ms longer than the one before, so they arrive 40 ms
    // apart on average.
    const int64_t queue_ms = std::max(0, 20 * (i - 160));
    // The last term delays packets by 0 to 72 ms: packet 1 arrives at 76 and packet 2 at 72. The
    // multimap puts them in order of arrival.
    arrivals.insert({20 * i + queue_ms + i * 7 % 10 * 8, i});
  }
  BandwidthWindow window;
  std::vector<int64_t> reports_ms;
  for (const auto& [now_ms, number] : arrivals) {
    FecPacketInfo packet;
    packet.sequence_number = static_cast<uint16_t>(number);
    packet.timestamp = 90 * 20 * static_cast<uint32_t>(number);
    if (!window.OnPacket(now_ms, packet, 1000)) continue;
    reports_ms.push_back(now_ms);
    // The first report after the queue begins is the one that matters.
    if (now_ms > 3200) break;
  }
  ASSERT_EQ(reports_ms.size(), 4u) << "one a second, as jitter is no queue";
  // Three reports come in the first 3.2 s. At one a second the next would be due at about 4 s, so
  // coming before 3.6 s shows that the queue was noticed.
  EXPECT_LT(reports_ms.back(), 3600);
}

TEST(BandwidthWindowTest, BurstsAndNewStreamsGiveNoFigures) {
  BandwidthWindow window;
  FecPacketInfo packet;
  for (int i = 0; i < 300; ++i) {  // all at once
    packet.timestamp = 90 * i;
    packet.sequence_number = static_cast<uint16_t>(i);
    // No time passes between the packets, so there is nothing to divide by and no figures may
    // come.
    ASSERT_FALSE(window.OnPacket(5000, packet, 1000));
  }
  packet.ssrc = 1;
  // Another SSRC starts a new measurement, so the 4 s since the burst do not count.
  ASSERT_FALSE(window.OnPacket(9000, packet, 1000));
  packet.timestamp += 90 * 4000;
  const auto figures = window.OnPacket(13000, packet, 1000);
  ASSERT_TRUE(figures);
  // Only the second packet falls into the interval: 8000 bits in 4000 ms are 2 kbit/s. Timestamp
  // and clock both advance by 4 s, hence no delay.
  EXPECT_EQ(2u, figures->bandwidth_kbps);
  EXPECT_EQ(0, figures->delay_indicator);
}

}  // namespace
}  // namespace OrvanRTC
