// Packets of both codec modes on their way to whoever decodes them, and users who come and go
// meanwhile.
#include "chat_engine/video/receiving/video_unpacker.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "common_video/video_packet.h"
#include "modules/vbfec/back_channel/message_outlet.h"
#include "modules/vbfec/encoder/fec_rtp_encoder.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;

// Feeds packets to a ViEUnpacker and looks at what comes out: payloads, decoders, back channels
// and key frame requests. NotedPayloads is both of the unpacker's callbacks and stores everything
// under one lock, as calls may come on other threads; tests wait on it for a number of payloads.
// UnpackerTest connects the two and sets the global codec mode, which its two kinds of tests
// choose: the engine's own format with repair of losses, or plain RTP with VP8, H.264 and RED.
struct Payload {
  uint32_t uid;
  Bytes bytes;
  ReceivedRtpHeader header;
};

// Notes what arrives. Asks the unpacker something every time, as the engine does: a lock that were
// held meanwhile would end the test.
class NotedPayloads : public ViEPayloadCallback, public ViEBackChannelObserver {
 public:
  explicit NotedPayloads(ViEUnpacker* unpacker) : unpacker_(unpacker) {}

  int32_t OnReceivePayload(uint32_t uid, std::span<const uint8_t> payload,
                           const ReceivedRtpHeader& header, int32_t) override {
    // Asked before the own lock is taken, so that the two locks are never held in this order.
    unpacker_->GetUserLossPercent(uid);
    std::lock_guard<std::mutex> guard(lock_);
    // The span is only lent for the call, so the bytes are copied.
    payloads_.push_back({uid, Bytes(payload.begin(), payload.end()), header});
    changed_.notify_all();
    return 0;
  }

  void OnBackChannelCreated(uint32_t uid, const std::shared_ptr<BcManager>& manager) override {
    EXPECT_TRUE(manager);
    unpacker_->GetUserBackChannel(uid);
    std::lock_guard<std::mutex> guard(lock_);
    ++decoders_created_[uid];
  }

  void OnBackChannelManager(uint32_t uid, const std::shared_ptr<BcManager>& manager) override {
    unpacker_->GetUserBackChannel(uid);
    std::lock_guard<std::mutex> guard(lock_);
    // Keeps only the latest, which may be null, so it can be compared with the unpacker's table.
    managers_[uid] = manager;
  }

  // Returns all that has come, which may be more than count, or fewer after 5 s; the caller checks
  // the number. With 0 it does not wait.
  std::vector<Payload> WaitFor(size_t count) {
    std::unique_lock<std::mutex> guard(lock_);
    changed_.wait_for(guard, std::chrono::seconds(5), [&] { return payloads_.size() >= count; });
    return std::exchange(payloads_, {});
  }

  int DecodersCreated(uint32_t uid) {
    std::lock_guard<std::mutex> guard(lock_);
    // A user never heard of gets an entry of 0 here; Manager likewise gives null.
    return decoders_created_[uid];
  }

  std::shared_ptr<BcManager> Manager(uint32_t uid) {
    std::lock_guard<std::mutex> guard(lock_);
    return managers_[uid];
  }

 private:
  ViEUnpacker* const unpacker_;
  std::mutex lock_;
  std::condition_variable changed_;
  std::vector<Payload> payloads_;
  std::map<uint32_t, int> decoders_created_;
  std::map<uint32_t, std::shared_ptr<BcManager>> managers_;
};

class UnpackerTest : public testing::TestWithParam<bool> {
 protected:
  explicit UnpackerTest(bool custom_mode = true) {
    CustomCodecModeFlag = custom_mode;
    unpacker_->SetDataCallback(&payloads_);
    unpacker_->SetBackChannelObserver(&payloads_);
    unpacker_->StartReceiving();
  }

  ~UnpackerTest() override {
    // Users leave while the observer is still connected. Then both callbacks are cut, because
    // payloads_ is destroyed before unpacker_ and must not be called afterwards.
    unpacker_->RemoveUsers(unpacker_->ListUsers());
    unpacker_->SetDataCallback(nullptr);
    unpacker_->SetBackChannelObserver(nullptr);
    CustomCodecModeFlag = false;
  }

  // The info only points into the packet, which has to live until the call returns. Lengths have
  // to fit 16 bits. Without a coding module the packet is accepted, but nothing is decoded from
  // it.
  int32_t Receive(uint32_t uid, const Bytes& packet, bool has_coding_module = true,
                  uint32_t frame_number = 0) {
    VideoPacketInfo info = {};
    info.data = packet.data();
    info.length = static_cast<uint16_t>(packet.size());
    info.frame_number = frame_number;
    return unpacker_->ReceivePacket(uid, info, 1000, has_coding_module);
  }

  // Has to stay before payloads_, which is given its address when it is built.
  const std::shared_ptr<ViEUnpacker> unpacker_ = std::make_shared<ViEUnpacker>(0);
  NotedPayloads payloads_{unpacker_.get()};
};

// The packets of one frame in the engine's own format.
std::vector<Bytes> OwnPackets(FecRtpEncoder* encoder, const Bytes& frame, uint32_t number) {
  // Encode returns the number of packets, which becomes the number of still empty buffers. Frame 2
  // gets the timestamp 12000.
  std::vector<Bytes> packets(encoder->Encode(frame, number * 6000, number, 3));
  for (size_t i = 0; i < packets.size(); ++i) {
    // GetPacket writes into the buffer, so it is first made as large as a packet can be and then
    // cut to the length returned.
    packets[i].resize(kMaxFecPacketSize);
    packets[i].resize(encoder->GetPacket(packets[i], static_cast<int>(i)));
  }
  return packets;
}

// Takes the fixture's default, the engine's own format.
class CustomModeTest : public UnpackerTest {};

TEST_F(CustomModeTest, RefusalsLeaveWhatTheySay) {
  const Bytes packet = OwnPackets(std::make_unique<FecRtpEncoder>().get(), Bytes(10, 7), 1)[0];
  const auto first = [&](size_t length) { return Bytes(packet.begin(), packet.begin() + length); };
  Bytes wrong_version = packet;
  // The top two bits of an RTP packet's first byte hold the version; 0 makes it 0 where 2 is
  // expected.
  wrong_version[0] = 0;
  // Result, user and decoder are separate outcomes: a damaged packet is refused but still leaves a
  // user and a decoder, while without a decoding side it is accepted and only the user appears.
  // Nothing is left when receiving is off.
  const struct {
    const char* name;
    bool receiving;
    bool has_coding_module;
    Bytes packet;
    int32_t result;
    bool user;
    int decoders;
  } cases[] = {
      {"nobody receives", false, true, packet, -1, false, 0},
      {"no RTP header", true, true, wrong_version, -1, true, 1},
      {"too short for the own header", true, true, first(23), -1, true, 1},
      {"nobody decodes", true, false, packet, 0, true, 0},
      {"first packet of a frame", true, true, packet, 0, true, 1},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    // The position in the table gives each case its own user, 10 to 14, so nothing is left over
    // from the case before.
    const uint32_t uid = 10 + static_cast<uint32_t>(&test - cases);
    test.receiving ? unpacker_->StartReceiving() : unpacker_->StopReceiving();
    EXPECT_EQ(Receive(uid, test.packet, test.has_coding_module), test.result);
    EXPECT_EQ(unpacker_->GetUserBackChannel(uid) != nullptr, test.user);
    EXPECT_EQ(payloads_.Manager(uid) != nullptr, test.user);
    EXPECT_EQ(payloads_.DecodersCreated(uid), test.decoders);
  }
}

TEST_F(CustomModeTest, FramesOfSeveralUsersArriveWhole) {
  // One encoder for each user, created on first use, as each sender has a stream of its own.
  std::map<uint32_t, FecRtpEncoder> encoders;
  for (uint32_t number = 1; number <= 5; ++number) {
    for (const uint32_t uid : {7u, 8u, 9u}) {
      // The fill byte names user and frame: user 7 has 113 for frame 1, and the largest, 149,
      // still fits a byte.
      const Bytes frame(5000, static_cast<uint8_t>(uid * 16 + number));
      std::vector<Bytes> packets = OwnPackets(&encoders[uid], frame, number);
      packets.erase(packets.begin() + 1);  // a lost one is repaired
      for (const Bytes& packet : packets) EXPECT_GE(Receive(uid, packet), 0);
    }
  }
  std::map<uint32_t, uint32_t> next_number;
  for (const Payload& payload : payloads_.WaitFor(15)) {
    // Counts each user's arrivals from 1. Comparing this with the fill byte also proves that a
    // user's frames come in order, while users may be mixed.
    const uint32_t number = ++next_number[payload.uid];
    // A frame may come out longer than it went in, so only the first 5000 bytes are compared, by
    // their first and last.
    ASSERT_GE(payload.bytes.size(), 5000u);
    EXPECT_EQ(payload.bytes[0], payload.uid * 16 + number);
    EXPECT_EQ(payload.bytes[4999], payload.uid * 16 + number);
    EXPECT_EQ(payload.header.header.timestamp, number * 6000);
  }
  for (const uint32_t uid : {7u, 8u, 9u}) {
    EXPECT_EQ(next_number[uid], 5u);
    // Five frames, but a single decoder: it's made once and kept.
    EXPECT_EQ(payloads_.DecodersCreated(uid), 1);
  }
}

class NotedMessages : public BackChannelOutlet {
 public:
  int32_t SendMessage(int32_t destination, std::span<const uint8_t> bytes) override {
    std::lock_guard<std::mutex> guard(lock_);
    messages_[destination].emplace_back(bytes.begin(), bytes.end());
    return 1;
  }

  std::vector<Bytes> Take(int32_t destination) {
    std::lock_guard<std::mutex> guard(lock_);
    return std::exchange(messages_[destination], {});
  }

 private:
  std::mutex lock_;
  std::map<int32_t, std::vector<Bytes>> messages_;
  // Last on purpose: messages can come as soon as it registers, so the lock and the map have to
  // exist by then. It is also the first to be destroyed.
  BackChannelOutletRegistration registration_{this};
};

TEST_F(CustomModeTest, KeyFrameRequestsGoToTheRightUser) {
  NotedMessages messages;
  FecRtpEncoder encoder;
  const Bytes packet = OwnPackets(&encoder, Bytes(100, 1), 1)[0];
  // User 7 is known but has no decoder, user 8 has both, and user 6 never sent anything; this
  // gives the three answers below.
  Receive(7, packet, false);
  Receive(8, packet);
  // Drops what the first packet itself may have caused, so that only the request is left to
  // compare.
  messages.Take(8);
  EXPECT_EQ(unpacker_->RequestRemoteKeyFrame(6), -2);
  EXPECT_EQ(unpacker_->RequestRemoteKeyFrame(7), -3);
  EXPECT_EQ(unpacker_->RequestRemoteKeyFrame(8), 0);
  EXPECT_EQ(messages.Take(8), (std::vector<Bytes>{{0xAA, 0xAA, 3, 0, 0}}));
  EXPECT_TRUE(messages.Take(7).empty());
}

// What the sender was told last is what the table holds, however the threads met.
TEST_F(CustomModeTest, UsersComeAndLeaveOnSeveralThreads) {
  FecRtpEncoder encoder;
  const Bytes packet = OwnPackets(&encoder, Bytes(100, 1), 1)[0];
  std::atomic<bool> done{false};
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 3; ++thread) {
    threads.emplace_back([&, thread] {
      // Users 7, 8 and 9 take turns. As 2 and 3 have no common divisor, each of them is received
      // both with and without a decoding side.
      for (uint32_t i = 0; !done; ++i) {
        const uint32_t uid = 7 + i % 3;
        if (thread == 2) {
          unpacker_->RemoveUsers({&uid, 1});
        } else {
          Receive(uid, packet, i % 2 == 0);
          unpacker_->RequestRemoteKeyFrame(uid);
        }
      }
    });
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  done = true;
  for (std::thread& thread : threads) thread.join();
  for (const uint32_t uid : {7u, 8u, 9u}) {
    // Either the same manager or null on both sides. It is compared after the join, when nothing
    // changes any more.
    EXPECT_EQ(payloads_.Manager(uid), unpacker_->GetUserBackChannel(uid)) << uid;
  }
}

class StandardModeTest : public UnpackerTest {
 protected:
  static constexpr uint8_t kVp8Type = 100;
  static constexpr uint8_t kH264Type = 127;
  static constexpr uint8_t kRedType = 96;

  StandardModeTest() : UnpackerTest(false) {
    // The number 4 has to match the extension that RtpPacket writes.
    unpacker_->RegisterVideoRotation(4);
    Register("VP8", kVp8Type);
    Register("H264", kH264Type);
    Register("red", kRedType);
  }

  void Register(const char* name, uint8_t type) {
    VideoCodec codec;
    snprintf(codec.payload_name, sizeof(codec.payload_name), "%s", name);
    codec.payload_type = type;
    EXPECT_TRUE(unpacker_->SetReceivePayload(codec));
  }

  // With the sender's orientation, a quarter turn, in its header extension.
  static Bytes RtpPacket(uint8_t type, uint16_t sequence_number, const Bytes& payload) {
    // 0x90 is version 2 with the extension bit, and 0x1770 is 6000. 0xBEDE announces extensions
    // with one-byte heads, here one word of four bytes. In 0x40 the upper half is the number 4 and
    // the lower half, 0, means one byte of data: the 1 for the quarter turn. Two zeros fill the
    // word.
    const uint8_t header[] = {0x90,
                              type,
                              static_cast<uint8_t>(sequence_number >> 8),
                              static_cast<uint8_t>(sequence_number),
                              0,
                              0,
                              0x17,
                              0x70,  // 6000
                              0xCA,
                              0xFE,
                              0xCA,
                              0xFE,  // some SSRC
                              0xBE,
                              0xDE,
                              0,
                              1,
                              0x40,
                              1,
                              0,
                              0};
    Bytes packet(std::size(header) + payload.size());
    // The inner copy returns the place behind the 20 bytes of header, where the payload begins.
    std::copy(payload.begin(), payload.end(),
              std::copy(std::begin(header), std::end(header), packet.begin()));
    return packet;
  }
};

TEST_F(StandardModeTest, PayloadsArriveUnderTheUsersId) {
  const Bytes vp8 = {0x10, 0x01, 0x02, 0x03};  // descriptor, then a delta frame
  const Bytes h264 = {0x03, 0x65, 0x66};       // key frame, first packet
  Bytes red = vp8;
  // RED puts one byte before the payload: the type of what is inside, with the top bit clear as no
  // further block follows.
  red.insert(red.begin(), kVp8Type);
  Bytes cut_off = RtpPacket(kVp8Type, 5, {});
  // Ends inside the extension that the first byte announces: 12 bytes of fixed header and 2 of 8
  // more.
  cut_off.resize(14);
  const struct {
    const char* name;
    Bytes packet;
    int32_t result;
    Bytes payload;  // empty: none arrives
    RtpVideoCodecType codec;
  } cases[] = {
      {"VP8", RtpPacket(kVp8Type, 1, vp8), 0, {1, 2, 3}, kRtpVideoVP8},
      {"H.264", RtpPacket(kH264Type, 2, h264), 0, {0x65, 0x66}, kRtpVideoH264},
      {"VP8 in RED", RtpPacket(kRedType, 3, red), 0, {1, 2, 3}, kRtpVideoVP8},
      {"unknown type", RtpPacket(50, 4, vp8), -1, {}, kRtpVideoNone},
      {"no RTP", Bytes(30, 0), -1, {}, kRtpVideoNone},
      {"header cut off", cut_off, -1, {}, kRtpVideoNone},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    EXPECT_EQ(Receive(7, test.packet, true, 42), test.result);
    // For a refused packet this does not wait; it only takes what has arrived by now.
    const std::vector<Payload> arrived = payloads_.WaitFor(test.payload.empty() ? 0 : 1);
    ASSERT_EQ(arrived.size(), test.payload.empty() ? 0u : 1u);
    if (arrived.empty()) continue;
    EXPECT_EQ(arrived[0].uid, 7u);
    // The packet's own SSRC, 0xCAFECAFE, is replaced by the user's id.
    EXPECT_EQ(arrived[0].header.header.ssrc, 7u);
    EXPECT_EQ(arrived[0].bytes, test.payload);
    EXPECT_EQ(arrived[0].header.video.codec, test.codec);
    EXPECT_EQ(arrived[0].header.header.videoRotation & 3, 1);
    EXPECT_EQ(arrived[0].header.header.timestamp, 6000u);
    // The frame number comes from the packet info and not from RTP, and only H.264 payloads carry
    // it on.
    EXPECT_EQ(arrived[0].header.video.h264.frameNumber, test.codec == kRtpVideoH264 ? 42u : 0u);
  }
}

TEST_F(StandardModeTest, WithoutRtpModuleNoBackChannel) {
  const Bytes message = {0xAA, 0xAA, 3, 0, 0};
  // No packet of user 7 has come before, and the message alone does not create the user, in either
  // mode.
  EXPECT_EQ(unpacker_->ReceiveBackChannelData(7, message), -1);
  CustomCodecModeFlag = true;
  EXPECT_EQ(unpacker_->ReceiveBackChannelData(7, message), -1);
}

}  // namespace
}  // namespace OrvanRTC
