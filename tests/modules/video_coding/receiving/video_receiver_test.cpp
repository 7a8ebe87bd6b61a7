// From packets to pictures: when each is decoded, what is asked of the sender, and who waits for
// whom.
#include "modules/video_coding/main/receiving/video_receiver.h"

#include <gtest/gtest.h>

#include <chrono>
#include <future>

#include "engine_profile/engine_profile.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "tests/modules/video_coding/jitter_buffer/received_packets.h"
#include "tests/modules/video_coding/receiving/scripted_decoder.h"

namespace OrvanRTC {
namespace {

using std::chrono::milliseconds;

// Feeds packets of numbered pictures into a receiver and checks which pictures come out, when, and
// what is asked of the sender. The fixture is itself the callback for pictures and key frame
// requests, the tests move the clock by hand, and the decoder is scripted. The interval is in
// ticks of 90 a millisecond, and picture i has the timestamp 6000 * (i + 1), which FrameToRender
// turns back into i. Since on_picture_ runs inside the decoding call, tests use it to block the
// decoder or to call the receiver from within.
constexpr uint32_t kInterval = 6000;  // 15 pictures a second
// 6000 / 90 is 66.7, cut to whole milliseconds.
constexpr int64_t kIntervalMs = 66;
constexpr int32_t kPlayoutDelayMs = 200;

class VideoReceiverTest : public ::testing::Test,
                          public VCMReceiveCallback,
                          public VCMFrameTypeCallback {
 protected:
  VideoReceiverTest() {
    // The flag does not belong to the fixture, so it is cleared both before and after each test
    // and none inherits it from another.
    CustomCodecModeFlag = false;
    receiver_.InitializeReceiver();
    VideoCodec codec;
    VideoCodingModule::GetCodec(1, &codec);
    receiver_.RegisterReceiveCodec(&codec, 1, false);
    receiver_.RegisterExternalDecoder(&decoder_, codec.payload_type, true);
    receiver_.RegisterReceiveCallback(this);
    receiver_.RegisterFrameTypeCallback(this);
    receiver_.SetReceiverRobustnessMode(0, 0);
    receiver_.SetMinReceiverDelay(kPlayoutDelayMs);
  }
  ~VideoReceiverTest() { CustomCodecModeFlag = false; }

  int32_t FrameToRender(uint32_t uid, I420VideoFrame& frame) override {
    EXPECT_EQ(uid, 5u);
    pictures_.push_back(static_cast<int>(frame.Timestamp() / kInterval) - 1);
    if (on_picture_) on_picture_();
    return 0;
  }
  int32_t OnReferenceFrameDecoded(uint64_t) override { return 0; }
  int32_t RequestKeyFrame(uint32_t) override {
    ++key_requests_;
    return request_result_;
  }
  int32_t SliceLossIndicationRequest(uint64_t picture_id) override {
    lost_slices_.push_back(picture_id);
    return 0;
  }

  // Picture i consists of the packets 2i and 2i + 1, so a test can leave out one of them: picture
  // 1 has the numbers 2 and 3 and the timestamp 12000.
  static std::vector<ReceivedPacket> Packets(int i, bool key_frame = false) {
    return FrameOfPackets({.timestamp = kInterval * static_cast<uint32_t>(i + 1),
                           .number = static_cast<uint16_t>(2 * i),
                           .type = key_frame ? kVideoFrameKey : kVideoFrameDelta},
                          2);
  }
  int32_t Receive(const ReceivedPacket& packet) {
    return receiver_.IncomingPacket(packet.Payload(), packet.Header());
  }
  void ReceiveFrame(int i, bool key_frame = false) {
    for (const ReceivedPacket& packet : Packets(i, key_frame)) Receive(packet);
  }

  SettableClock clock_{100000};
  ScriptedDecoder decoder_;
  std::vector<int> pictures_;
  std::function<void()> on_picture_;
  int key_requests_ = 0;
  int32_t request_result_ = 0;
  std::vector<uint64_t> lost_slices_;
  // Declared last and so destroyed first, while the clock, the decoder and the other members it
  // reaches still exist.
  VideoReceiver receiver_{5, &clock_};
};

TEST_F(VideoReceiverTest, SaysWhatIsMissing) {
  VideoReceiver fresh(1, &clock_);
  EXPECT_EQ(fresh.Decode(0), kVcmUninitialized);
  fresh.InitializeReceiver();
  EXPECT_EQ(fresh.Decode(0), kVcmNoCodecRegistered);
  EXPECT_EQ(fresh.DecodeNextFrame(0), kVcmNoCodecRegistered);
  EXPECT_EQ(receiver_.Decode(0), kVcmFrameNotReady);
  EXPECT_EQ(receiver_.SetMinReceiverDelay(10001), -1);
  EXPECT_EQ(receiver_.SetMinReceiverDelay(-1), -1);

  const struct {
    int32_t robustness, error_mode, result;
  } kModes[] = {{2, 1, -20}, {4, 1, -20}, {3, 0, -4}, {3, 1, 0}, {1, 0, 0}};
  for (const auto& mode : kModes) {
    EXPECT_EQ(receiver_.SetReceiverRobustnessMode(mode.robustness, mode.error_mode), mode.result);
  }
  EXPECT_EQ(receiver_.SetVideoProtection(6, false), -4) << "it was not on";
  EXPECT_EQ(receiver_.SetVideoProtection(7, true), 0);
  EXPECT_EQ(receiver_.SetVideoProtection(7, false), 0);
}

// Frame 2 overtakes frame 1, frame 4 goes on without frame 3.
TEST_F(VideoReceiverTest, WaitsForOvertakenPicturesAsLongAsItCan) {
  for (const bool paced : {false, true}) {
    SCOPED_TRACE(paced);
    pictures_.clear();
    // The second round sends the same numbers and timestamps again, which would be old packets if
    // the receiver still remembered the first round.
    receiver_.ResetDecoder();
    std::vector<int64_t> times;
    on_picture_ = [&] { times.push_back(clock_.NowMs()); };
    const int64_t start_ms = clock_.NowMs();
    for (int ms = 0; ms < 600; ms += 20) {
      clock_.SetMs(start_ms + ms);
      if (ms == 0) ReceiveFrame(0, true);
      if (ms == 100) ReceiveFrame(2);
      if (ms == 180) ReceiveFrame(1);
      if (ms == 260) ReceiveFrame(4);
      while ((paced ? receiver_.DecodeNextFrame(0) : receiver_.Decode(0)) == 0) {
      }
    }
    EXPECT_EQ(pictures_, (std::vector<int>{0, 1, 2, 4}));
    ASSERT_EQ(times.size(), 4u);
    if (!paced) {
      EXPECT_EQ(times[1], start_ms + 180) << "nothing could come before it any more";
    }
    // The last one waited until it had to be decoded.
    EXPECT_GE(times[3], start_ms + 4 * kIntervalMs + kPlayoutDelayMs - 60);
    // With 4 * 66 + 200 = 464, picture 4 has to come out between 404 and 484 ms after the start,
    // although its packets were there at 260. Picture 3 never comes, and that gap is what holds
    // picture 4 back.
    EXPECT_LE(times[3], start_ms + 4 * kIntervalMs + kPlayoutDelayMs + 20);
  }
}

TEST_F(VideoReceiverTest, BeginsAnewWhenTheSendersClockJumps) {
  ReceiveFrame(0, true);
  EXPECT_EQ(receiver_.Decode(0), 0);
  // 15 pictures a second make 54000 of them in an hour. The timestamp jumps that far while the
  // clock moves on by no more than the playout delay.
  constexpr int kHour = 3600 * 15;
  ReceiveFrame(kHour, true);
  clock_.AdvanceMs(kPlayoutDelayMs);
  EXPECT_EQ(receiver_.Decode(0), 0) << "nobody waits an hour for a picture";
  EXPECT_EQ(pictures_, (std::vector<int>{0, kHour}));
}

TEST_F(VideoReceiverTest, AsksForAKeyFrameAfterARunOfFailures) {
  struct Step {
    int64_t at_ms;
    int32_t result;
    int requests;  // by then
  };
  // The run counts from its first failure: at 200 ms it is too short, at 600 a key frame is asked
  // for, at 700 the last request is too recent, and at 1201 it is repeated. A result of -40 has
  // led to a request by 350 ms already. A decoded picture or a lost slice starts the run afresh,
  // and a request that failed is repeated at the next failure, here after 20 ms.
  const struct {
    const char* name;
    int32_t request_result;
    std::vector<Step> steps;
  } kCases[] = {
      {"any failure", 0, {{0, -1, 0}, {200, -1, 0}, {600, -1, 1}, {700, -1, 1}, {1201, -1, 2}}},
      {"no references yet", 0, {{0, -40, 0}, {350, -40, 1}}},
      {"a picture between", 0, {{0, -1, 0}, {400, 0, 0}, {600, -1, 0}}},
      {"the request fails", -1, {{0, -1, 0}, {600, -1, 1}, {620, -1, 2}}},
      {"a lost slice", 0, {{0, -1, 0}, {400, -12, 0}, {600, -1, 0}, {700, 2, 0}}},
  };
  // With the flag set, a packet is decoded during IncomingPacket itself, which is why the steps
  // below never call Decode.
  CustomCodecModeFlag = true;
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    decoder_.answer = 0;
    // A picture that decodes ends the run of failures left by the previous case.
    ReceiveFrame(0);
    key_requests_ = 0;
    request_result_ = test.request_result;
    const int64_t start_ms = clock_.NowMs();
    for (const Step& step : test.steps) {
      clock_.SetMs(start_ms + step.at_ms);
      decoder_.answer = step.result;
      EXPECT_EQ(Receive(Packets(1)[0]), 0) << "failures reach no caller";
      EXPECT_EQ(key_requests_, step.requests) << step.at_ms;
    }
  }
  EXPECT_EQ(lost_slices_.size(), 2u);
}

TEST_F(VideoReceiverTest, OnlyRecordsWhenTheProfileSaysSo) {
  struct Recorder : EncodedDataObserver {
    void OnReceivedFrame(uint32_t arrival_ticks, uint8_t payload_type,
                         std::span<const uint8_t> data) override {
      // 100,000 ms on the clock times 90 ticks.
      EXPECT_EQ(arrival_ticks, 9000000u);
      EXPECT_EQ(payload_type, 127);
      bytes += data.size();
    }
    void OnSentFrame(uint32_t, uint8_t, std::span<const uint8_t>) override {}
    size_t bytes = 0;
  } recorder;
  struct Reports : DecodeResultObserver {
    void OnDecodingResult(bool, int32_t result) override { results.push_back(result); }
    std::vector<int32_t> results;
  };
  const auto reports = std::make_shared<Reports>();
  const auto back_channel = std::make_shared<BcManager>();
  back_channel->SetFecDecoder(reports);
  receiver_.SetPendingDecoderSetting(back_channel);
  receiver_.RegisterEncodedDataObserver(&recorder);
  SetProfile("videoRecording", true);
  ReceiveFrame(0, true);
  EXPECT_EQ(receiver_.Decode(0), 0);
  SetProfile("videoRecording", false);
  EXPECT_EQ(recorder.bytes, 200u);
  EXPECT_TRUE(decoder_.past.empty());
  EXPECT_EQ(reports->results, std::vector<int32_t>{0}) << "the sender goes on from what came";
  // The recorder is a local of this test, while the receiver belongs to the fixture and outlives
  // it.
  receiver_.RegisterEncodedDataObserver(nullptr);
}

// While a picture is being shown: packets are taken, 301 old ones empty the buffer, and who takes
// the decoder away waits for it.
TEST_F(VideoReceiverTest, NobodyWaitsForAPictureButWhoTakesTheDecoder) {
  std::promise<void> shown, go_on;
  // Holds the decoding thread inside the callback until go_on is set, so the decoder stays in use
  // for as long as the test wants.
  on_picture_ = [&] {
    shown.set_value();
    go_on.get_future().wait();
  };
  ReceiveFrame(100, true);
  std::future<int32_t> decoding =
      std::async(std::launch::async, [&] { return receiver_.Decode(100); });
  shown.get_future().wait();

  const auto packets = std::async(std::launch::async, [&] {
    for (int i = 0; i < 301; ++i) Receive(Packets(50)[0]);
    // Picture 60 is older than 100 and can be taken only because the buffer was emptied just
    // before.
    ReceiveFrame(60, true);
  });
  EXPECT_EQ(packets.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  EXPECT_EQ(key_requests_, 1);
  EXPECT_EQ(decoder_.resets, 0) << "it is in use";

  std::future<int32_t> taking = std::async(
      std::launch::async, [&] { return receiver_.RegisterExternalDecoder(nullptr, 127, false); });
  // A timeout is the wanted result: the call must still be waiting, as the decoder may not be
  // released under a running picture.
  EXPECT_EQ(taking.wait_for(milliseconds(50)), std::future_status::timeout);
  EXPECT_EQ(decoder_.releases, 0);
  go_on.set_value();
  EXPECT_EQ(decoding.get(), 0);
  EXPECT_EQ(taking.get(), 0);
  EXPECT_EQ(decoder_.releases, 1);
  // The promises and their futures work only once, so the next picture must not run the callback
  // again.
  on_picture_ = nullptr;

  VideoCodec codec;
  VideoCodingModule::GetCodec(1, &codec);
  receiver_.RegisterReceiveCodec(&codec, 1, false);
  receiver_.RegisterExternalDecoder(&decoder_, 127, true);
  EXPECT_EQ(receiver_.Decode(100), 0) << "what came after the reset was kept";
  EXPECT_EQ(pictures_, (std::vector<int>{100, 60}));
}

TEST_F(VideoReceiverTest, RefusesToEndADecoderFromWithin) {
  int32_t results[3] = {};
  on_picture_ = [&] {
    results[0] = receiver_.InitializeReceiver();
    results[1] = receiver_.RegisterExternalDecoder(nullptr, 127, false);
    results[2] = receiver_.Decode(0);
    // Unlike the three calls above, the reset does take effect: the count at the end is 1.
    receiver_.ResetDecoder();
  };
  ReceiveFrame(0, true);
  EXPECT_EQ(receiver_.Decode(0), 0);
  for (const int32_t result : results) EXPECT_EQ(result, -1);
  on_picture_ = nullptr;
  ReceiveFrame(1, true);
  EXPECT_EQ(receiver_.Decode(0), 0);
  EXPECT_EQ(decoder_.resets, 1);
}

// Frame 1 is decoded with a gap. When the missing packet comes, a copy of the decoder makes up for
// it and takes over.
TEST_F(VideoReceiverTest, SecondDecoderRepairsTheFirst) {
  receiver_.SetNackSettings(250, 450, 0);
  EXPECT_EQ(receiver_.SetVideoProtection(3, true), 0);
  std::vector<ScriptedDecoder::Frame> past;
  // A copy inherits this note and with it the reference to past, so past shows the history of
  // whichever decoder ran last.
  decoder_.note = [&](const ScriptedDecoder& decoder) { past = decoder.past; };
  const auto frame = [](int i, bool whole) {
    return ScriptedDecoder::Frame{kInterval * static_cast<uint32_t>(i + 1), whole};
  };
  using Past = std::vector<ScriptedDecoder::Frame>;

  ReceiveFrame(0, true);
  EXPECT_EQ(receiver_.Decode(0), 0);
  EXPECT_EQ(receiver_.DecodeDualFrame(0), 0);
  Receive(Packets(1)[0]);
  ReceiveFrame(2);
  EXPECT_EQ(receiver_.Decode(0), 0);
  clock_.AdvanceMs(300);  // it would have waited for the missing packet
  EXPECT_EQ(receiver_.Decode(0), 0);
  EXPECT_EQ(past, (Past{frame(0, true), frame(1, false), frame(2, true)}));
  EXPECT_EQ(receiver_.DecodeDualFrame(0), 0) << "it waits for the missing packet";

  struct Sender : VCMPacketRequestCallback {
    int32_t ResendPackets(std::span<const uint16_t> numbers) override {
      asked.assign(numbers.begin(), numbers.end());
      return 0;
    }
    std::vector<uint16_t> asked;
  } sender;
  receiver_.RegisterPacketRequestCallback(&sender);
  EXPECT_LE(receiver_.TimeUntilNextProcess(), 10);
  clock_.AdvanceMs(10);
  EXPECT_EQ(receiver_.Process(), 0);
  // 3 is the second packet of picture 1, the one held back above.
  EXPECT_EQ(sender.asked, std::vector<uint16_t>{3});
  receiver_.RegisterPacketRequestCallback(nullptr);

  Receive(Packets(1)[1]);
  // One call each for pictures 1 and 2, which the copy decodes again. Its past below holds no
  // broken picture 1, so it has to stem from the state before that one was decoded.
  EXPECT_EQ(receiver_.DecodeDualFrame(0), 1);
  EXPECT_EQ(receiver_.DecodeDualFrame(0), 1);
  ReceiveFrame(3);
  clock_.AdvanceMs(300);  // until it is due
  EXPECT_EQ(receiver_.Decode(0), 0);
  // Picture 3 went to the copy: the first decoder's past would still show picture 1 with its gap.
  EXPECT_EQ(past, (Past{frame(0, true), frame(1, true), frame(2, true), frame(3, true)}));
  EXPECT_EQ(receiver_.DecodeDualFrame(0), 0) << "there is nothing left to repair";
  EXPECT_EQ(pictures_, (std::vector<int>{0, 1, 2, 3})) << "the second one's were not shown";
}

}  // namespace
}  // namespace OrvanRTC
