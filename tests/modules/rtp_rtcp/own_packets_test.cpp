// Video in the engine's own packets, as the default mode sends it, and the back channel beside it.
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "modules/pacing/paced_sender.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/vbfec/encoder/fec_rtp_encoder.h"
#include "tests/modules/rtp_rtcp/noting_transport.h"

namespace OrvanRTC {
namespace {

// Sends frames through a real module into a transport that copies the packets, then checks their
// headers, order, pace and number. The mode flag and the protection level in the shared BcManager
// are global, so the fixture sets the flag before it creates the module and puts both back
// afterwards. Later tests swap the module for one with a pacer, take it away while messages are
// still sent, or use it from several threads.
class OwnPackets : public testing::Test {
 protected:
  OwnPackets() {
    CustomCodecModeFlag = true;
    Start();
  }
  ~OwnPackets() override {
    CustomCodecModeFlag = false;
    BcManager::GetInstance()->SetFrameFecLevel(0, false, 0);
  }

  // May be called again: the new module takes the place of the old one and needs its payload types
  // registered afresh.
  void Start(PacedSender* pacer = nullptr) {
    RtpRtcpConfig configuration;
    configuration.id = 0;
    configuration.paced_sender = pacer;
    configuration.outgoing_transport = &transport;
    module = RtpRtcp::CreateRtpRtcp(std::move(configuration));
    VideoCodec codec;
    for (const auto& [name, type] : {std::pair{"VP8", 100}, {"H264", 127}}) {
      snprintf(codec.payload_name, sizeof(codec.payload_name), "%s", name);
      codec.payload_type = static_cast<uint8_t>(type);
      EXPECT_EQ(module->RegisterSendPayload(codec), 0);
    }
  }

  int32_t Send(int32_t frame_type, int8_t payload_type, size_t size, int32_t number,
               int32_t stream = 0) {
    std::vector<uint8_t> frame(size);
    // The number shifts the pattern, so neighbouring frames differ in their content.
    for (size_t i = 0; i < size; ++i) frame[i] = static_cast<uint8_t>(i * 7 + number);
    return module->SendOutgoingData(frame_type, payload_type, 90000, 1000, frame, nullptr, nullptr,
                                    number, stream);
  }

  NotingTransport transport;
  std::unique_ptr<RtpRtcp> module;
};

TEST_F(OwnPackets, FramesLeaveInEqualPacketsWithTheirPlaceInTheFrame) {
  const struct {
    int32_t frame_type;
    int8_t payload_type;
    size_t size;
    int level;
    int32_t stream;
  } frames[] = {{kVideoFrameKey, 100, 40000, 3, 0},
                {kVideoFrameDelta, 100, 1, 0, 0},
                {kVideoFrameDelta, 127, 1363, 9, 0},
                {kVideoFrameSpecial, 127, 9000, 1, 0},
                {kVideoFrameDelta, 127, 9000, 1, 1}};
  // Beyond 16 bits on purpose: cut to two bytes, 70001 would read as 4465 and fail the check of
  // the four bytes at offset 12.
  int32_t number = 70000;
  uint16_t sequence_number = 0;
  for (const auto& frame : frames) {
    transport.packets.clear();
    BcManager::GetInstance()->SetFrameFecLevel(frame.level, false, 0);
    ASSERT_EQ(Send(frame.frame_type, frame.payload_type, frame.size, ++number, frame.stream), 0);
    // Without this, the loop below would pass on no packets at all, and packets[0] after it would
    // not exist.
    ASSERT_FALSE(transport.packets.empty());
    int32_t index = 0;
    for (const SentPacket& packet : transport.packets) {
      EXPECT_EQ(packet.data[0], 0x80);
      // The mask leaves out the marker, 0x80, and the two lowest bits, so only the part that
      // depends on the codec is compared.
      EXPECT_EQ(packet.data[1] & 0x7C, frame.payload_type == 100 ? 0x24 : 0x28);
      // The marker is on the first packet of a frame here, not on the last as is usual for video
      // over RTP.
      EXPECT_EQ(packet.Marker(), index == 0);
      EXPECT_EQ(packet.data.size(), transport.packets[0].data.size());
      EXPECT_LE(packet.data.size(), 1384u);
      EXPECT_EQ(packet.Number(12, 4), static_cast<uint32_t>(number));
      EXPECT_EQ(packet.frame_number, number);
      EXPECT_EQ(packet.frame_type, frame.frame_type);
      EXPECT_EQ(packet.packet_count, packet.data[16] + packet.data[17]);
      EXPECT_EQ(packet.packet_count, static_cast<int32_t>(transport.packets.size()));
      EXPECT_EQ(packet.packet_index, packet.data[18]);
      EXPECT_EQ(packet.packet_index, index++);
      EXPECT_EQ(packet.stream, frame.stream);
      // Each stream counts for itself.
      const bool first_of_stream = index == 1 && (number == 70001 || frame.stream != 0);
      // index has already moved on, so 1 means the first packet. Any number may start frame 70001,
      // the first on stream 0, and frame 70005, the only one on stream 1. All others must follow
      // their predecessor by one, across frames too.
      EXPECT_TRUE(first_of_stream || packet.SequenceNumber() == sequence_number);
      sequence_number = static_cast<uint16_t>(packet.SequenceNumber() + 1);
    }
    // The last two frames share codec, size and level, so the stream alone decides between parity
    // and none.
    const int parity = transport.packets[0].data[17];
    EXPECT_EQ(parity > 0, frame.level > 0 && frame.stream == 0) << "H.264's second stream has none";
  }
}

TEST_F(OwnPackets, LeaveAsTheEncoderPlannedIt) {
  const std::vector<uint8_t> frame(30000);
  RTPVideoHeader header;
  header.packets = PlanPackets(frame.size(), 3, 100);
  // With all data packets counted as rising, the pace is expected to climb within them: 100 at
  // packet 16, 200 at packet 32.
  header.packets.rising_packets = header.packets.data_packets;
  BcManager::GetInstance()->SetFrameFecLevel(0, false, 0);  // counts without a plan
  ASSERT_EQ(module->SendOutgoingData(kVideoFrameKey, 127, 0, 0, frame, nullptr, &header, 1, 0), 0);
  // Level 0 gives no parity by itself, so the 17 can only come from the plan in the header.
  ASSERT_EQ(transport.packets.size(), 51u + 17) << "short ones, as the way is slow";
  // Counted from 0, packet 51 is the first behind the 51 data packets, where the pace is back at
  // 100.
  const std::pair<size_t, int32_t> paces[] = {{0, 100}, {16, 100}, {32, 200}, {51, 100}};
  for (const auto& [packet, kbps] : paces) {
    EXPECT_EQ(transport.packets[packet].pace_kbps, kbps) << packet;
    EXPECT_EQ(transport.packets[packet].data.size(), header.packets.packet_length);
  }
}

TEST_F(OwnPackets, WhatCannotLeaveIsToldToTheEncoder) {
  EXPECT_EQ(Send(kVideoFrameDelta, 100, 0, 1), -1);
  // 255 * 1363 is 347565, so this frame is one byte too long. The header keeps the counts and the
  // index in one byte each.
  EXPECT_EQ(Send(kVideoFrameKey, 100, 347566, 2), -1) << "more than 255 packets";
  EXPECT_EQ(Send(kVideoFrameKey, 99, 100, 3), -1) << "never registered";
  module->SetSendingMediaStatus(false);
  // Switched off is not an error: the answer is 0, though nothing leaves. The check below covers
  // the three refused frames as well.
  EXPECT_EQ(Send(kVideoFrameKey, 100, 100, 4), 0);
  EXPECT_TRUE(transport.packets.empty());
}

TEST_F(OwnPackets, PacingKeepsTheirHeader) {
  struct Callback : PacedSenderCallback {
    bool TimeToSendPacket(uint32_t ssrc, uint16_t number, int64_t time_ms) override {
      return (*module)->TimeToSendPacket(ssrc, number, time_ms);
    }
    int32_t TimeToSendPadding(int32_t) override { return 0; }
    // Points to the fixture's pointer, not to the module, because the pacer must exist before
    // Start() creates the module that uses it.
    std::unique_ptr<RtpRtcp>* module;
  } callback;
  callback.module = &module;
  PacedSender pacer(&callback, 100000, 1);
  Start(&pacer);
  module->RegisterRtpHeaderExtension(RTPExtensionType::AbsoluteSendTime, 3);
  // The pacer asks for a packet by SSRC and number alone, so the module must have kept its bytes
  // since Send().
  module->SetStorePacketsStatus(true, 300);
  EXPECT_EQ(module->SetPacedSending(true), 0);
  BcManager::GetInstance()->SetFrameFecLevel(2, false, 0);
  ASSERT_EQ(Send(kVideoFrameKey, 100, 20000, 77), 0);
  EXPECT_TRUE(transport.packets.empty()) << "they wait";
  while (pacer.QueueInMs() > 0 || transport.packets.empty()) pacer.Process();
  int index = 0;
  for (const SentPacket& packet : transport.packets) {
    // An RTP header extension would set bit 0x10 and move what starts at byte 12. Although one is
    // registered above, the first byte stays 0x80 and the frame number stays in its place.
    EXPECT_EQ(packet.data[0], 0x80);
    EXPECT_EQ(packet.Number(12, 4), 77u);
    EXPECT_EQ(packet.data[18], index++);
    EXPECT_EQ(packet.Ssrc(), module->SSRC());
  }
  EXPECT_EQ(index, transport.packets[0].data[16] + transport.packets[0].data[17]);
  // Too long for the history, these leave at once.
  transport.packets.clear();
  BcManager::GetInstance()->SetFrameFecLevel(0, false, 0);
  ASSERT_EQ(Send(kVideoFrameKey, 100, 1362, 78), 0);
  // Process() has not run since this frame was sent, so what is here cannot have waited in the
  // queue.
  EXPECT_FALSE(transport.packets.empty());
}

TEST_F(OwnPackets, BackChannelMessagesLeaveWhileThereIsASender) {
  // The copy sends by the same way as the shared instance, and its 4711 reaches the transport as
  // the channel.
  BcManager user(*BcManager::GetInstance(), 4711);
  user.SendMessage({kMessageIntraRequest, {}});
  EXPECT_EQ(transport.message, (std::vector<uint8_t>{0xAA, 0xAA, 3, 0, 0}));
  EXPECT_EQ(transport.message_channel, 4711);
  transport.message.clear();
  module.reset();
  // Still 0 without a module, so the caller cannot tell from the result that the message went
  // nowhere.
  EXPECT_EQ(user.SendMessage({kMessageIntraRequest, {}}), 0);
  EXPECT_TRUE(transport.message.empty());
}

// The encode thread sends while everybody else is busy with the same module, and with its end.
TEST_F(OwnPackets, EverythingMayHappenAtOnce) {
  std::atomic<bool> stop = false;
  BcManager user(*BcManager::GetInstance(), 1);
  std::thread messages([&] {
    while (!stop) user.SendMessage({kMessageIntraRequest, {}});
  });
  // Only counts, with an atomic, as calls may come from more than one thread; the vectors of
  // NotingTransport have no lock.
  struct CountingTransport : Transport {
    int32_t SendPacket(int32_t, void*, int32_t length, int32_t, int32_t, int32_t, int32_t, int32_t,
                       int32_t) override {
      ++packet_count;
      return length;
    }
    int32_t SendRTCPPacket(int32_t, const void*, int32_t length) override { return length; }
    std::atomic<int> packet_count = 0;
  };
  for (int round = 0; round < 5; ++round) {
    CountingTransport counting;
    RtpRtcpConfig configuration;
    configuration.outgoing_transport = &counting;
    module = RtpRtcp::CreateRtpRtcp(std::move(configuration));
    VideoCodec codec;
    codec.payload_type = 100;
    snprintf(codec.payload_name, sizeof(codec.payload_name), "VP8");
    module->RegisterSendPayload(codec);
    std::thread host([&] {
      // The bytes 1, 2, 3, 4 in the report are the SSRC set below, so it speaks of this module's
      // stream.
      const std::vector<uint8_t> report{0x81, 201, 0, 7, 9, 9, 9, 9, 1, 2, 3, 4, 0, 0, 0, 0,
                                        0,    0,   1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
      for (int i = 0; i < 100; ++i) {
        module->SetVideoRotation(static_cast<uint8_t>(i));
        module->SetSendingStatus(i % 2 == 0);
        module->SetSSRC(0x01020304);
        module->SetRemoteSSRC(module->SSRC());
        module->IncomingRtcpPacket(report);
        module->SetGenericFECStatus(i % 2 == 0, 116, 117);
        module->RequestKeyFrame();
        module->Process();
      }
    });
    for (int i = 0; i < 100; ++i) {
      // Changes the mode between frames, so both kinds of packets leave while the other thread
      // alters the settings.
      CustomCodecModeFlag = i % 3 != 0;
      Send(kVideoFrameKey, 100, 5000, i);
    }
    // The other thread uses the module through a reference, so it must end before the reset below.
    host.join();
    EXPECT_GT(counting.packet_count, 100);
    // Also needed before the round ends, as the module holds a pointer to `counting`, which is
    // gone by then.
    module.reset();  // messages go on
  }
  // The thread loops until it sees this, so join() would otherwise wait forever.
  stop = true;
  messages.join();
}

}  // namespace
}  // namespace OrvanRTC
