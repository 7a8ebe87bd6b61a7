/*
 * Checks how long playout is held back at the start, and which placeholders are asked for when
 * packets are missing or overdue. Headers made from a packet number go into the manager, which
 * writes its answer to one stream record that the tests read after each call. Number, timestamp
 * and receive time advance in step, so a gap comes from numbers left out and lateness from a later
 * time asked for.
 */
#include "modules/audio_coding/jitter_buffer/initial_delay_manager.h"

#include <gtest/gtest.h>

namespace OrvanRTC {
namespace {

constexpr uint8_t kCodec = 107;
constexpr uint8_t kOtherCodec = 108;

class InitialDelayManagerTest : public testing::Test {
 protected:
  // 20 ms packets at 16 kHz, received as they are sent.
  int Receive(int number, uint8_t payload_type = kCodec,
              InitialDelayManager::PacketType type = InitialDelayManager::kAudioPacket) {
    RTPHeader header;
    header.payloadType = payload_type;
    header.sequenceNumber = static_cast<uint16_t>(number);
    header.timestamp = 320 * number;
    manager_.OnPacketReceived(header, payload_type, 320 * number, type, false, 16000, &stream_);
    return stream_.num_sync_packets;
  }

  InitialDelayManager manager_{500, 5};
  InitialDelayManager::SyncStream stream_;
};

TEST_F(InitialDelayManagerTest, HoldsPlayoutBackUntilTheDelayIsBuffered) {
  uint32_t playout_timestamp = 0;
  for (int number = 100; number < 125; ++number) {
    Receive(number);
    ASSERT_TRUE(manager_.PlayoutTimestamp(&playout_timestamp));
    // The delay of 500 ms is 8000 samples at 16 kHz. Packet 125 comes 25 packets after the first
    // and completes it.
    EXPECT_EQ(playout_timestamp, 320u * number - 8000);
  }
  Receive(125);
  EXPECT_FALSE(manager_.PlayoutTimestamp(&playout_timestamp));
  // Another codec starts the delay over, with or without an announcement.
  Receive(126, kOtherCodec);
  EXPECT_TRUE(manager_.PlayoutTimestamp(&playout_timestamp));
}

TEST_F(InitialDelayManagerTest, FillsGaps) {
  Receive(9);
  EXPECT_EQ(Receive(10), 0);
  EXPECT_EQ(Receive(10, 106, InitialDelayManager::kAvtPacket), 0);
  EXPECT_EQ(Receive(10), 0);
  // Of the missing 11, 12 and 13 only 12 is filled; the neighbours of received packets stay open.
  ASSERT_EQ(Receive(14), 1);
  EXPECT_EQ(stream_.rtp_header.sequenceNumber, 12);
  EXPECT_EQ(stream_.rtp_header.timestamp, 320u * 12);
  EXPECT_EQ(stream_.rtp_header.payloadType, kCodec);
  EXPECT_EQ(stream_.timestamp_step, 320u);
  // No leap of the number asks for more than a packet buffer holds.
  EXPECT_EQ(Receive(30000), InitialDelayManager::kMaxSyncPackets);
  EXPECT_EQ(stream_.rtp_header.sequenceNumber, 30000 - 151);
}

TEST_F(InitialDelayManagerTest, FillsTheTimeOfOverduePackets) {
  Receive(9);
  Receive(10);
  const auto late_at = [this](int packets) {
    manager_.SyncPacketsForLateness(320 * packets, &stream_);
    return stream_.num_sync_packets;
  };
  EXPECT_EQ(late_at(9), 0);  // a clock that steps back asks for nothing
  EXPECT_EQ(late_at(14), 0);
  // Five packet times after number 10 the threshold given to the constructor is reached, and 12 to
  // 15 are filled. The next count starts at 15, so 20 brings 16 to 20.
  ASSERT_EQ(late_at(15), 4);
  EXPECT_EQ(stream_.rtp_header.sequenceNumber, 12);  // 11 may still come
  EXPECT_EQ(late_at(19), 0);
  ASSERT_EQ(late_at(20), 5);
  EXPECT_EQ(stream_.rtp_header.sequenceNumber, 16);
  EXPECT_EQ(late_at(100000), InitialDelayManager::kMaxSyncPackets);
}

}  // namespace
}  // namespace OrvanRTC
