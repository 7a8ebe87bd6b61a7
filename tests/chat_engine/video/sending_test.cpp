// A pushed picture's way to the host's transport, and what goes with its packets.
#include <gtest/gtest.h>

#include "chat_engine/video/engine/video_engine_impl.h"
#include "common_video/video_stats.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "tests/chat_engine/video/settable_voice.h"
#include "video_loop.h"

namespace OrvanRTC {
namespace {

// Stands in for the host's transport, so that tests can look at what the engine sends. Start
// builds a loop, puts the fixture in as transport and then initializes the engine. Pictures are
// pushed through the loop, or single packets are given to the engine directly; either way they end
// in SendVideoPacket, which copies them into a list under a lock and answers what the test has
// set. TakeFrame waits for a whole frame and empties the list, so each call sees only what was
// sent since.
class VideoSending : public ::testing::Test, public HostVideoTransport {
 protected:
  void Start(const std::string& settings = "") {
    // A test may call Start several times; the old loop has to be gone before the next is built,
    // which a plain assignment would not ensure.
    loop_.reset();
    loop_ = std::make_unique<VideoLoop>(settings, VideoLoopHooks{}, 1, &voice_);
    loop_->engine->setHostVideoTransport(this);
    ASSERT_EQ(loop_->engine->init(), 0);
  }
  void TearDown() override {
    // The list, its condition and its lock are declared after the loop and so destroyed before it;
    // an engine that still knew this transport could send into them.
    if (loop_) loop_->engine->setHostVideoTransport(nullptr);
  }

  int32_t SendVideoPacket(const VideoPacketInfo* packet) override {
    std::lock_guard<std::mutex> guard(lock_);
    sent_.push_back({*packet, {packet->data, packet->data + packet->length}});
    sent_something_.notify_all();
    return answer_;
  }
  int32_t SendVideoMessage(uint32_t, const uint8_t*, uint32_t length) override {
    return static_cast<int32_t>(length);
  }

  struct Sent {
    VideoPacketInfo info;
    std::vector<uint8_t> data;
  };
  // All packets of the next frame.
  std::vector<Sent> TakeFrame() {
    std::unique_lock<std::mutex> guard(lock_);
    // Gives up after 5 seconds and then returns what there is, so the result can be empty or a
    // part of a frame.
    sent_something_.wait_for(guard, std::chrono::seconds(5), [this] {
      return !sent_.empty() && sent_.size() >= sent_[0].info.packet_count;
    });
    return std::exchange(sent_, {});
  }

  VideoEngineImpl& engine() { return dynamic_cast<VideoEngineImpl&>(*loop_->engine); }

  SettableVoice voice_;
  std::unique_ptr<VideoLoop> loop_;
  std::mutex lock_;
  std::condition_variable sent_something_;
  std::vector<Sent> sent_;
  int32_t answer_ = 0;
};

TEST_F(VideoSending, DescribesEveryPacket) {
  Start();
  for (int frame = 0; frame < 3; ++frame) {
    SCOPED_TRACE(frame);
    loop_->PushInTime(176, 144, 90);
    const std::vector<Sent> packets = TakeFrame();
    ASSERT_GT(packets.size(), 1u);
    for (size_t i = 0; i < packets.size(); ++i) {
      const VideoPacketInfo& info = packets[i].info;
      EXPECT_EQ(info.frame_number, static_cast<uint32_t>(frame));
      EXPECT_EQ(info.packet_count, packets.size());
      EXPECT_EQ(info.packet_index, i);
      EXPECT_EQ(info.codec, 4);
      EXPECT_EQ(info.frame_kind, frame == 0 ? 0 : 1);
      EXPECT_EQ(info.stream, 0);
      EXPECT_EQ(info.flags, 1);
      EXPECT_EQ(info.version, 1);
      // The mask leaves out the two lowest bits, which hold the orientation: 0x28 | 3 is 0x2B, and
      // 0x2B & 0x7C is 0x28 again.
      EXPECT_EQ(packets[i].data[1] & 0x7C, 0x28);
    }
  }
}

TEST_F(VideoSending, PacketsCarryTheOrientation) {
  // A pushed picture's rotation is sent in quarter turns, 270 / 90 = 3. It wins over the capture
  // rotation: the last row pushes 90 while 180 is set, and expects 1.
  const struct {
    const char* settings;
    bool pushed;
    int32_t pushed_rotation, capture_rotation, orientation;
  } kCases[] = {{"", true, 0, 0, 0},
                {"", true, 270, 0, 3},
                {"", false, 0, 180, 1},  // the camera stands at 90 degrees
                {R"("customRotation": true)", false, 0, 90, 0},
                {R"("customRotation": true)", false, 0, 180, 3},
                {R"("customRotation": true)", true, 90, 180, 1}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(testing::Message() << test.settings << test.pushed << test.pushed_rotation);
    Start(test.settings);
    loop_->engine->setCaptureRotation(test.capture_rotation);
    loop_->Push(32, 32, 90, test.pushed_rotation);
    // Takes the pushed picture's packets away, so that the next TakeFrame returns the packet made
    // by hand.
    TakeFrame();
    if (!test.pushed) SetExternalVideoSource(nullptr);
    // The orientation bits start as 2 and must be replaced, not added to: where 0 is expected, a
    // leftover 2 would show.
    uint8_t packet[30] = {0x80, 0x28 | 2};
    EXPECT_EQ(engine().SendPacket(packet, kVideoFrameDelta, 9, 1, 0, 0), 0);
    EXPECT_EQ(TakeFrame()[0].data[1], 0x28 | test.orientation);
  }
}

// How often a counter of the report stands at a value.
int Counter(const std::string& report, const std::string& name) {
  // The space in front keeps "TxSmall" from being found inside "willTxSmall". The number begins
  // after the name, that space and the equals sign, hence the 2; a counter that is not in the
  // report gives -1.
  const size_t at = report.find(" " + name + "=");
  return at == std::string::npos ? -1 : atoi(&report[at + name.size() + 2]);
}

TEST_F(VideoSending, SecondStreamLeavesOnlyWhenSomebodyWantsIt) {
  Start();
  // Takes out what earlier tests have counted, as exact values are expected below.
  VideoStatsReport();
  uint8_t packet[30] = {0x80, 0x28};
  const auto send = [&](int32_t stream) {
    return engine().SendPacket(packet, kVideoFrameSpecial, 3, 2, 0, stream);
  };
  EXPECT_EQ(send(0), 0);
  EXPECT_EQ(send(1), 0);
  // SendPacket reaches the transport before it returns, so the list can be read without waiting.
  EXPECT_EQ(sent_.size(), 1u) << "one stream is the rule";
  std::string report = VideoStatsReport();
  EXPECT_EQ(Counter(report, "willTxSmall"), 1);
  EXPECT_EQ(Counter(report, "TxSmall"), 1);

  loop_->engine->setRemoteLowStreamRequest(7, 1);
  EXPECT_EQ(send(1), 0);
  ASSERT_EQ(sent_.size(), 2u);
  EXPECT_EQ(sent_[1].info.stream, 1);
  EXPECT_EQ(sent_[1].info.flags, 0);
  EXPECT_EQ(sent_[1].info.frame_kind, 2);

  answer_ = 5;
  EXPECT_EQ(send(0), 5) << "what the host answers";
  answer_ = 0;
  loop_->engine->enableLocalVideoSend(false);
  EXPECT_EQ(send(0), 1);
  loop_->engine->clearHostVideoTransport();
  EXPECT_EQ(send(0), 0);
  report = VideoStatsReport();
  EXPECT_EQ(Counter(report, "willTxMaster"), 1);
  EXPECT_EQ(Counter(report, "TxMaster"), 0);
  EXPECT_EQ(Counter(report, "TxSmall"), 1);
  EXPECT_EQ(Counter(report, "stopVidSent"), 1);
  EXPECT_NE(report.find("\nnolistener=1\n"), std::string::npos);
}

// Users are silent while nothing is sent; only who doesn't answer pictures has left.
TEST_F(VideoSending, TheSecondStreamEndsWithThoseWhoTakeIt) {
  Start();
  VideoEngineControl& video = *loop_->engine;
  int32_t number = 0;
  // Sends the given number of main pictures, one packet each, lets the engine check its users, and
  // then tries one packet of the second stream. True needs both that this packet left and that
  // BcManager is in dual stream mode.
  const auto sends_two = [&](int pictures) {
    uint8_t packet[30] = {0x80, 0x28};
    while (pictures-- > 0) engine().SendPacket(packet, kVideoFrameDelta, ++number, 1, 0, 0);
    video.checkRemoteUsers();
    uint8_t last[30] = {0x80, 0x28};
    sent_.clear();
    engine().SendPacket(last, kVideoFrameDelta, number, 1, 0, 1);
    return sent_.size() == 1 && BcManager::IsDualStreamMode();
  };
  const auto report = [&] {
    static constexpr uint8_t kReport[] = {0xAA, 0xAA, 8, 6, 0, 1, 0, 0, 0, 1, 0x80};
    video.receiveNetMessage(7, kReport, sizeof(kReport));
  };
  // After a report 100 pictures without an answer leave the second stream on, and 200 more, 300 in
  // all, end it. The next report brings it back without a new request.
  constexpr int kFew = 100, kMany = 200;
  EXPECT_FALSE(sends_two(0));
  video.setRemoteLowStreamRequest(7, 1);
  EXPECT_TRUE(sends_two(kFew));
  report();
  EXPECT_TRUE(sends_two(kFew));
  EXPECT_FALSE(sends_two(kMany));
  report();
  EXPECT_TRUE(sends_two(0)) << "he is back";
  video.stopRemoteVideo(7);
  video.onCallStart();
  EXPECT_FALSE(sends_two(0));
  report();
  // Withdrawing the request does not end the second stream at once: it still leaves after 100 more
  // pictures, and stops only after the report that follows.
  video.setRemoteLowStreamRequest(7, 0);
  EXPECT_TRUE(sends_two(kFew)) << "the main one has yet to begin for him";
  report();
  EXPECT_FALSE(sends_two(kFew));
}

// Of one without a camera it may be all that is known. This encoder begins anew at each notice.
TEST_F(VideoSending, TheEncoderHearsOfThoseWhoBeginToSpeak) {
  Start();
  const auto next_kind = [this] {
    loop_->PushInTime(32, 32, 90);
    return TakeFrame().at(0).info.frame_kind;
  };
  EXPECT_EQ(next_kind(), 0);
  EXPECT_EQ(next_kind(), 1);
  // One more user heard restarts the encoder for a single picture: the next is of kind 0, the one
  // after it of kind 1 again.
  ++voice_.comers;
  EXPECT_EQ(next_kind(), 0);
  EXPECT_EQ(next_kind(), 1);
}

// All others would see the pictures begin anew each time.
TEST_F(VideoSending, WhoChangesHisCodecAgainAndAgainComesOnce) {
  Start();
  // Lets user 7 send one packet of the given type, then returns the kind of the next picture
  // pushed here; 0 means that the encoder began anew.
  const auto kind_after_packet = [this](uint8_t type) {
    uint8_t data[30] = {0x80, type};
    const VideoPacketInfo packet = {data, sizeof(data), 0, 1, 0, type < 40 ? 3 : 4, 0, 0, 0, 1};
    engine().receiveNetPacket(7, &packet);
    loop_->PushInTime(32, 32, 90);
    return TakeFrame().at(0).info.frame_kind;
  };
  constexpr uint8_t kVp8 = 36, kH264 = 40;
  EXPECT_EQ(kind_after_packet(kVp8), 0);
  EXPECT_EQ(kind_after_packet(kVp8), 1);
  // The first change to H.264 restarts the encoder. The way back to VP8 and the changes after it
  // do not, though the user's type differs each time.
  for (const auto& [type, kind] : {std::pair{kH264, 0}, {kVp8, 1}, {kH264, 1}, {kVp8, 1}}) {
    std::this_thread::sleep_for(std::chrono::milliseconds(310));
    EXPECT_EQ(kind_after_packet(type), kind);
  }
}

// Its encoder would wait for receivers who never get anything.
TEST_F(VideoSending, WhatDoesNotLeaveIsNotEncoded) {
  Start();
  loop_->engine->enableLocalVideoSend(false);
  for (int i = 0; i < 3; ++i) loop_->PushInTime(64, 48, 100);
  loop_->engine->enableLocalVideoSend(true);
  loop_->engine->setHostVideoTransport(nullptr);
  loop_->PushInTime(64, 48, 100);
  loop_->engine->setHostVideoTransport(this);
  loop_->PushInTime(64, 48, 100);
  // Four pictures were pushed before this one; had the encoder taken any of them, the number would
  // not be 0.
  EXPECT_EQ(TakeFrame().at(0).info.frame_number, 0u);
}

// The host may push its pictures without ever starting a source.
TEST_F(VideoSending, LargeGroupsGetTheSecondStreamToo) {
  Start();
  loop_->engine->setLargeGroupVideoMode(true);
  EXPECT_EQ(loop_->engine->setRemoteLowStreamRequest(7, 1), 0);
  uint8_t packet[30] = {0x80, 0x28};
  EXPECT_EQ(engine().SendPacket(packet, kVideoFrameDelta, 3, 1, 0, 1), 0);
  EXPECT_EQ(sent_.size(), 1u);
}

// What the host's observer or the audience does not want seen is not sent, whoever films it.
TEST(VideoPush, AsksTheHostsObserver) {
  struct Host final : VideoLoop {
    ~Host() { EndEngine(); }
    bool OnCaptureVideoFrame(VideoFrameInfo* frame) override {
      rotation = frame->rotation;
      // Refuses the picture of luma 1, so of the three pushed ones two arrive.
      return frame->y[0] != 1;
    }
    std::atomic<int32_t> rotation{-1};
  } loop;
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  loop.PushInTime(64, 48, 1, 90);
  loop.PushInTime(64, 48, 2, 90);
  loop.PushInTime(64, 48, 3, 90);
  // Waiting for the last picture makes the count below final.
  ASSERT_TRUE(loop.WaitFor([](const SeenPictures& seen) { return seen.luma == 3; }));
  loop.End();
  EXPECT_EQ(loop.Seen().count, 2);
  EXPECT_EQ(loop.rotation, 90);
}

TEST_F(VideoSending, LostFrameBringsAKeyFrame) {
  Start();
  loop_->PushInTime(32, 32, 90);
  EXPECT_EQ(TakeFrame()[0].info.frame_kind, 0);
  loop_->PushInTime(32, 32, 90);
  EXPECT_EQ(TakeFrame()[0].info.frame_kind, 1);
  const std::vector<uint8_t> too_large(400000);  // more than 255 packets
  // To fit into 255 packets, 400000 bytes would need 1569 in each. The frame is refused as a
  // whole, and the receivers, who miss it, get a key frame next.
  EXPECT_EQ(engine().SendData(kVideoFrameDelta, 127, 1, 1, too_large, nullptr, nullptr, 2, 0), -1);
  loop_->PushInTime(32, 32, 90);
  EXPECT_EQ(TakeFrame()[0].info.frame_kind, 0);
}

TEST(VideoPush, BringsEverySizeToTheCodecsAndRefusesWhatIsNone) {
  VideoLoop loop;
  loop.Push(64, 48, 1);  // nothing is encoded before init
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  const ExternalVideoSource source = loop.source();
  // An I420 picture of 2 x 2: four bytes of luma and one for each chroma plane.
  const uint8_t picture[6] = {};
  int pictures = 0;
  for (const auto& [width, height] : {std::pair{64, 48}, {33, 17}, {1, 1}, {640, 360}}) {
    SCOPED_TRACE(testing::Message() << width << " x " << height);
    // No width, a negative height, too great a width, no picture and no context: none of these may
    // reach the codec, or the exact count below would be too high.
    source.push(source.context, picture, 0, 2, 0, 0);
    source.push(source.context, picture, 2, -2, 0, 0);
    source.push(source.context, picture, 16384, 1, 0, 0);
    source.push(source.context, nullptr, 2, 2, 0, 0);
    source.push(nullptr, picture, 2, 2, 0, 0);
    loop.PushInTime(width, height, 77, 180);
    ++pictures;
    EXPECT_TRUE(loop.WaitFor([&](const SeenPictures& seen) { return seen.count >= pictures; }));
    const SeenPictures seen = loop.Seen();
    EXPECT_EQ(seen.count, pictures);
    // Even a picture of 1 x 1 comes out at the codec's size, with its luma and rotation kept.
    EXPECT_EQ(seen.width, 640);
    EXPECT_EQ(seen.height, 360);
    EXPECT_EQ(seen.luma, 77);
    EXPECT_EQ(seen.rotation, 180);
  }
  EXPECT_EQ(loop.engine->terminate(), 0);
  EXPECT_EQ(loop.engine->init(), -1) << "an ended engine is over";
  loop.Push(64, 48, 1);
  const VideoPacketInfo packet{picture, 6, 0, 1, 0, 4, 0, 0, 1, 1};
  EXPECT_EQ(loop.engine->receiveNetPacket(7, &packet), -1);
  EXPECT_EQ(loop.engine->receiveNetMessage(7, picture, 6), -1);
}

}  // namespace
}  // namespace OrvanRTC
