// The list of packets to send again.
#include <gtest/gtest.h>

#include "modules/video_coding/main/jitter_buffer/jitter_buffer.h"
#include "tests/modules/video_coding/jitter_buffer/received_packets.h"

namespace OrvanRTC {
namespace {

using Numbers = std::vector<uint16_t>;

// Runs a jitter buffer with its list of missing packets switched on. Insert notes in
// retransmitted_ whether the packet had been on that list, and List compares the request for a key
// frame at each call, so an unexpected one fails the test. The settings bound the list: at most
// 250 numbers, none more than 450 behind the newest, and no limit on waiting time unless a test
// sets one.
class MissingPacketsTest : public ::testing::Test {
 protected:
  MissingPacketsTest() {
    buffer_.SetNackMode(true, -1, -1);
    buffer_.SetNackSettings(250, 450, 0);
  }
  VCMFrameBufferResult Insert(const ReceivedPacket& packet) {
    const std::vector<uint8_t> payload = packet.Payload();
    return buffer_.InsertPacket(VCMPacket(payload, packet.Header()), &retransmitted_);
  }
  static uint32_t Timestamp(uint16_t number) {
    // Numbers 65535 and 0 give 999 and 1000 times 3000, so time runs on evenly across the wrap of
    // the numbers.
    return 3000u * static_cast<uint16_t>(number + 1000);  // it does not wrap with the numbers
  }
  // Frames of one packet.
  VCMFrameBufferResult InsertFrame(uint16_t number, FrameType type = kVideoFrameDelta) {
    return Insert({.timestamp = Timestamp(number),
                   .number = number,
                   .first = true,
                   .last = true,
                   .type = type});
  }
  Numbers List(bool expect_request = false) {
    bool key_frame_needed = false;
    const Numbers list = buffer_.GetNackList(&key_frame_needed);
    EXPECT_EQ(key_frame_needed, expect_request);
    return list;
  }

  SettableClock clock_{1000};
  VCMJitterBuffer buffer_{&clock_, 1, 1, true};
  bool retransmitted_ = false;
};

TEST_F(MissingPacketsTest, ListsWhatHasNotArrived) {
  InsertFrame(65530, kVideoFrameKey);
  InsertFrame(65531);
  InsertFrame(65533);
  EXPECT_EQ(List(), Numbers{65532});
  InsertFrame(2);
  // The list follows the order of the stream, not of the values: 65535 stands before 0.
  EXPECT_EQ(List(), (Numbers{65532, 65534, 65535, 0, 1}));
  InsertFrame(65532);
  EXPECT_TRUE(retransmitted_);
  InsertFrame(0);
  EXPECT_EQ(List(), (Numbers{65534, 65535, 1}));

  ASSERT_NE(buffer_.ExtractFrame(Timestamp(65533)), nullptr);
  InsertFrame(3, kVideoFrameKey);
  ASSERT_NE(buffer_.ExtractFrame(Timestamp(3)), nullptr);
  EXPECT_EQ(List(), Numbers{}) << "nobody needs what lies before the decoded frame";
}

// The way is even; only what was lost comes later, and says nothing about the others.
TEST_F(MissingPacketsTest, PicturesThatWereSentAgainAreNoJitter) {
  constexpr uint16_t kLateBy = 5;
  for (uint16_t i = 0; i < 300; ++i) {
    const bool is_lost = i % 10 == 5;
    if (!is_lost) InsertFrame(i, i == 0 ? kVideoFrameKey : kVideoFrameDelta);
    // Number 5 comes when i is 10, about 165 ms late, and so on for 15, 25 and the rest. Frames
    // after it wait, since the loop below takes just those that follow directly; counted as
    // jitter, this delay would far exceed the 30 ms allowed.
    if (i >= kLateBy && (i - kLateBy) % 10 == 5) InsertFrame(i - kLateBy);
    while (const std::optional<VCMNextFrame> next = buffer_.NextComplete({})) {
      if (!next->follows_directly) break;
      buffer_.ReleaseFrame(buffer_.ExtractFrame(next->timestamp));
    }
    clock_.AdvanceMs(33);
  }
  EXPECT_LT(buffer_.EstimatedJitterMs(), 30u);
}

TEST_F(MissingPacketsTest, AsksForAKeyFrameWhenItCannotGoOn) {
  InsertFrame(10);
  EXPECT_EQ(List(true), Numbers{}) << "a stream begins with a key frame";
  EXPECT_EQ(List(), Numbers{}) << "nothing is there any more";

  InsertFrame(20, kVideoFrameKey);
  EXPECT_EQ(InsertFrame(300), kFlushIndicator) << "279 are missing";
  EXPECT_EQ(List(), Numbers{});

  buffer_.Flush();
  InsertFrame(20, kVideoFrameKey);
  InsertFrame(22);
  InsertFrame(40, kVideoFrameKey);
  InsertFrame(42);
  for (uint16_t number = 43; number < 471; ++number) InsertFrame(number);
  // Missing are 21, the 17 from 23 to 39, and 41. Number 21 is exactly 450 behind 471 and still
  // allowed; 472 puts it 451 behind, so everything before key frame 40 is given up.
  EXPECT_EQ(List().size(), 19u);
  InsertFrame(472);
  EXPECT_EQ(List(), (Numbers{41, 471})) << "21 was too old, and the next key frame goes on";
}

TEST_F(MissingPacketsTest, WaitsNotTooLongForAFrame) {
  buffer_.SetNackSettings(250, 450, 100);
  // The second packet of each frame, 2 * number + 1, never comes.
  const auto insert_half = [this](uint16_t number, FrameType type) {
    Insert({.timestamp = 3000u * number,
            .number = static_cast<uint16_t>(2 * number),
            .first = true,
            .type = type});
  };
  insert_half(1, kVideoFrameKey);
  insert_half(4, kVideoFrameDelta);
  EXPECT_EQ(List(), (Numbers{3, 4, 5, 6, 7}));
  insert_half(5, kVideoFrameKey);
  // Frame 6 lies 15000 ticks after frame 1, about 167 ms and more than the 100 allowed. The 9000
  // ticks of frame 4 were exactly 100 ms.
  insert_half(6, kVideoFrameDelta);
  EXPECT_EQ(List(), Numbers{11}) << "the newest key frame goes on";
}

// A frame may be thrown away by its own last packet, whose number makes another one too old.
TEST_F(MissingPacketsTest, DroppedFrameIsNotUsedTwice) {
  buffer_.SetNackSettings(1000, 450, 0);
  InsertFrame(10, kVideoFrameKey);
  Insert({.timestamp = 6000000, .number = 461, .first = true});
  Insert({.timestamp = 6003000, .number = 300, .first = true, .type = kVideoFrameKey});
  // Number 462 puts the missing 11 at a distance of 451. The buffer goes on from the key frame
  // with number 300, and the frame this packet belongs to lies before it in time, so it is dropped
  // during its own insertion.
  EXPECT_EQ(Insert({.timestamp = 6000000, .number = 462, .last = true}), kNoError);
  std::vector<VCMFrameBuffer*> frames;
  for (uint16_t number = 463; number < 480; ++number) {
    InsertFrame(number, kVideoFrameKey);
    frames.push_back(buffer_.ExtractFrame(Timestamp(number)));
    ASSERT_NE(frames.back(), nullptr);
    // The frames are held and not given back, so each must be a different one. Had the dropped
    // frame been returned to the free ones twice, its pointer would turn up twice here.
    EXPECT_EQ(std::count(frames.begin(), frames.end(), frames.back()), 1);
  }
}

}  // namespace
}  // namespace OrvanRTC
