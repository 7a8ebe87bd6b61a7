// The encode thread and what callers may do beside it, the send codec, and the frames' headers.
#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
#include <future>
#include <thread>

#include "modules/video_coding/main/sending/video_sender.h"
#include "modules/video_coding/video_coding_module.h"
#include "scripted_encoder.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

using std::chrono::steady_clock;
using Strings = std::vector<std::string>;

// Runs the sending side of the module against a ScriptedEncoder. Pictures go in through
// AddVideoFrame on the test's thread, the encode thread passes them to the encoder, and Deliver
// leads back through the module to SendData, where the fixture notes the frame. Block holds the
// encode thread inside SendData until Unblock, which lets tests pile up pictures and settings
// behind a busy network. Tests call Register before they add pictures, and WaitForFrames is how
// they meet the encode thread again.
constexpr uint8_t kPayloadType = 100;

struct SentFrame {
  FrameType type;
  uint32_t timestamp;
  bool has_header;
  // A frame without a header has -1 here, which keeps it apart from a header whose code is 0.
  int32_t size_code;
  int32_t pace_kbps;
};

// A module that sends with a scripted encoder, and what leaves it. Its clock stands still.
class Sending : public ::testing::Test, public VCMPacketizationCallback {
 public:
  Sending() {
    now_ms_ = 1000;
    TickTime::SetSource([] { return now_ms_.load(); });
    EXPECT_EQ(module_->InitializeSender(), 0);
    module_->RegisterTransportCallback(this);
    module_->RegisterExternalEncoder(&encoder_, kPayloadType, false);
    // codec_ starts as the module's codec 0; tests change it and call Register to put the changes
    // to use.
    VideoCodingModule::GetCodec(0, &codec_);
  }
  void TearDown() override {
    // A test may end with the encode thread still held in SendData, so it is let go first. The
    // callback goes next, because lock_, changed_ and sent_ are declared after module_ and so are
    // destroyed before it.
    Unblock();
    module_->RegisterTransportCallback(nullptr);
    TickTime::SetSource(nullptr);
  }

  int32_t Register() { return module_->RegisterSendCodec(&codec_, 1, 1200); }
  void Add(uint32_t timestamp) {
    module_->AddVideoFrame(*Picture(32, 16, timestamp), nullptr, nullptr);
  }

  int32_t SendData(FrameType type, uint8_t, uint32_t timestamp, int64_t, std::span<const uint8_t>,
                   const FragmentationHeader*, const RTPVideoHeader* header, int32_t,
                   int32_t) override {
    std::unique_lock guard(lock_);
    // The frame is noted before the wait, so WaitForFrames can return while this call is still
    // held. The wait gives up the lock, without which Unblock could never get in.
    sent_.push_back({type, timestamp, header != nullptr, header ? header->vp8.sizeCode : -1,
                     header ? header->packets.pace_kbps : 0});
    changed_.notify_all();
    changed_.wait(guard, [this] { return !blocked_; });
    return 0;
  }
  void Block() {
    std::lock_guard guard(lock_);
    blocked_ = true;
  }
  void Unblock() {
    std::lock_guard guard(lock_);
    blocked_ = false;
    changed_.notify_all();
  }
  // Waits for at least this many frames since the list was last empty and returns the whole list,
  // which may be longer. After ten seconds the expectation fails, but the test goes on with what
  // there is. A count of 0 returns at once.
  std::vector<SentFrame> WaitForFrames(size_t count) {
    std::unique_lock guard(lock_);
    EXPECT_TRUE(changed_.wait_for(guard, std::chrono::seconds(10), [&] {
      return sent_.size() >= count;
    })) << sent_.size();
    return sent_;
  }

 protected:
  // Static because the clock's lambda captures nothing, and atomic because tests move it while the
  // module's threads may read it. It outlives a test, so the constructor sets it anew.
  static inline std::atomic<int64_t> now_ms_;
  // Declared before module_ and so destroyed after it, as the module is given a pointer to it.
  ScriptedEncoder encoder_;
  std::shared_ptr<VideoCodingModule> module_ = VideoCodingModule::Create(0);
  VideoCodec codec_;
  std::mutex lock_;
  std::condition_variable changed_;
  bool blocked_ = false;
  std::vector<SentFrame> sent_;
};

TEST_F(Sending, NobodyWaitsForTheNetwork) {
  ASSERT_EQ(Register(), 0);
  Block();
  Add(1);
  // From here the encode thread is stuck in SendData with picture 1, so what follows meets a busy
  // encoder.
  WaitForFrames(1);
  encoder_.TakeCalls();

  const auto start = steady_clock::now();
  // These 25 pictures are more than the queue keeps: 2 to 6 are dropped and 7 to 26 stay. With
  // picture 1 that makes 21 frames, and sent[1] has timestamp 7.
  for (uint32_t i = 2; i <= 26; ++i) Add(i);
  VideoCodec codec;
  EXPECT_EQ(module_->SendCodec(&codec), 0);
  EXPECT_EQ(module_->SendCodecType(), kVideoCodecVP8);
  EXPECT_EQ(module_->SetMaxBitrate(900'000), 0);
  EXPECT_EQ(module_->SetRates(300'400, 15), 0);
  EXPECT_EQ(module_->IntraFrameRequest(0), 0);
  EXPECT_EQ(module_->IntraFrameRequest(1), -1) << "there is one stream";
  VideoEncoderStatistics statistics;
  EXPECT_EQ(module_->EncoderStatistics(&statistics), 0);
  EXPECT_LT(steady_clock::now() - start, std::chrono::milliseconds(1900)) << "who waits, waits 2 s";

  Unblock();
  const auto sent = WaitForFrames(21);
  ASSERT_EQ(sent.size(), 21u);
  for (uint32_t i = 1; i < 21; ++i) EXPECT_EQ(sent[i].timestamp, 6 + i) << "the newest 20";
  EXPECT_EQ(sent[1].type, kVideoFrameKey) << "asked for while the picture before was on its way";
  EXPECT_EQ(sent[2].type, kVideoFrameDelta);
  const Strings calls = encoder_.TakeCalls();
  // Both settings reach the encoder before the next picture, in the order they were made and in
  // kilobits: 900'000 arrives as 900 and 300'400 as 300.
  EXPECT_EQ(Strings(calls.begin(), calls.begin() + 4),
            (Strings{"max 900", "rate 300", "key", "delta"}));
}

// The engine's own packets have reports, by which the encoder catches up.
TEST_F(Sending, InPlainRtpOldPicturesAreLeftOutAfterAHostThatBlocked) {
  // Pictures 2 to 11 come 100 ms apart. Without a pause the clock ends at the time of picture 11,
  // so picture 8 is 300 ms old and still sent, while picture 7 is 400 ms old and left out. After a
  // pause of 5 s they are all old, yet the newest still goes out. Picture 1 was already in
  // SendData.
  const struct {
    bool own_packets;
    int64_t pause_ms;  // of the camera, at the end
    std::vector<uint32_t> timestamps;
  } kCases[] = {{false, 0, {1, 8, 9, 10, 11}},
                {false, 5000, {1, 11}},
                {true, 5000, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(testing::Message() << test.own_packets << test.pause_ms);
    // A global switch, set before Register in each round and put back at the end so that later
    // tests do not inherit it.
    CustomCodecModeFlag = test.own_packets;
    ASSERT_EQ(Register(), 0);
    sent_.clear();
    Block();
    Add(1);
    WaitForFrames(1);
    for (uint32_t i = 2; i <= 11; ++i, now_ms_ += 100) Add(i);
    // The loop has moved the clock once more after picture 11; taking 100 off makes pause_ms count
    // from that picture.
    now_ms_ += test.pause_ms - 100;
    Unblock();
    std::vector<uint32_t> timestamps;
    for (const SentFrame& frame : WaitForFrames(test.timestamps.size())) {
      timestamps.push_back(frame.timestamp);
    }
    EXPECT_EQ(timestamps, test.timestamps);
  }
  CustomCodecModeFlag = false;
}

// Registers 200 times while one thread adds pictures and another calls the rest of the interface,
// to show that registration neither fails nor stops the sending.
TEST_F(Sending, RegistersWhilePicturesCome) {
  std::atomic<bool> stop = false;
  std::thread camera([&] {
    const auto picture = Picture(64, 48, 0);
    while (!stop) {
      module_->AddVideoFrame(*picture, nullptr, nullptr);
      std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
  });
  std::thread host([&] {
    VideoCodec codec;
    VideoEncoderStatistics statistics;
    uint32_t value;
    while (!stop) {
      module_->SendCodec(&codec);
      module_->SetMaxBitrate(500'000);
      module_->SetChannelParameters(300'000, 10, 50);
      module_->AddStream(7, nullptr);
      module_->Bitrate(&value);
      module_->EncoderStatistics(&statistics);
      module_->IntraFrameRequest(0);
      std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
  });
  for (int i = 0; i < 200; ++i) {
    // The width is 320 for i of 0 and 1, then 321 for 2 and 3, and so on.
    codec_.width = static_cast<uint16_t>(320 + i / 2);  // every other time the encoder stays
    codec_.payload_type = i % 7 ? kPayloadType : 101;   // sometimes a built-in one
    ASSERT_EQ(Register(), 0) << i;
  }
  // A count of 0 just reads how many frames there are. Three more prove that pictures still leave
  // after the last registration.
  const size_t before = WaitForFrames(0).size();
  WaitForFrames(before + 3);
  stop = true;
  camera.join();
  host.join();
}

TEST_F(Sending, RefusedRegistrationChangesNothing) {
  ASSERT_EQ(Register(), 0);
  codec_.payload_type = 0;
  EXPECT_EQ(Register(), kVcmCodecError);
  EXPECT_EQ(module_->RegisterSendCodec(nullptr, 1, 1200), kVcmParameterError);
  codec_.payload_type = kPayloadType;
  EXPECT_EQ(module_->RegisterSendCodec(&codec_, 33, 1200), kVcmCodecError);

  // On the encode thread nothing that replaces the encoder can be done.
  encoder_.on_encode = [&](const I420VideoFrame& frame, const std::vector<VideoFrameType>&) {
    EXPECT_EQ(Register(), -1);
    EXPECT_EQ(module_->InitializeSender(), -1);
    EXPECT_EQ(module_->RegisterExternalEncoder(nullptr, kPayloadType, false), -1);
    return encoder_.Deliver(frame, kDeltaFrame);
  };
  // Picture 1 still gets through, so the refused registrations above left the first one in force.
  // Its frame is noted only after the three calls in on_encode have been checked.
  Add(1);
  WaitForFrames(1);

  // A thread that does not end in time goes on.
  Block();
  Add(2);
  WaitForFrames(2);
  // Waits in the queue behind picture 2, whose SendData does not return. Register therefore cannot
  // end the encode thread and gives up, and picture 3 must still leave after Unblock.
  Add(3);
  EXPECT_EQ(Register(), -1);
  Unblock();
  EXPECT_EQ(WaitForFrames(3)[2].timestamp, 3u);
}

TEST_F(Sending, OutlivesAModuleThatIsDeletedWhileItSends) {
  ASSERT_EQ(Register(), 0);
  std::promise<void> go_on;
  std::promise<void> ended;
  // The future is shared because std::function needs something it can copy, and a plain future
  // cannot be copied.
  encoder_.on_encode = [&, wait = go_on.get_future().share()](const I420VideoFrame& frame,
                                                              const std::vector<VideoFrameType>&) {
    wait.wait();
    EXPECT_EQ(encoder_.Deliver(frame, kDeltaFrame), kVcmUninitialized) << "nobody listens any more";
    ended.set_value();
    return 0;
  };
  // Emptied so that the next text can only come from the picture, which tells the loop below that
  // the encode thread has reached on_encode.
  encoder_.TakeCalls();
  Add(1);
  while (encoder_.TakeCalls().empty()) std::this_thread::yield();
  // Gives up the old module while its encode thread waits for go_on, which is set only afterwards;
  // a destructor that waited for that thread without limit would hang here. TearDown needs a
  // module to call, hence the new one.
  module_ = VideoCodingModule::Create(0);
  go_on.set_value();
  // The promises are locals and encoder_ belongs to the fixture, so the test stays until on_encode
  // has finished with them and the encoder has been released.
  ended.get_future().wait();
  while (encoder_.TakeCalls() != Strings{"release"}) std::this_thread::yield();
}

TEST_F(Sending, KeyRequestsSurviveWhatDoesNotLeave) {
  // One answer for each picture, in order. The first two pictures yield no frame, so the request
  // for a key frame stays open: the encoder is asked for a key three times, and only the fourth
  // picture is a delta.
  std::vector<int32_t> answers = {kVcmFrameWithheld, kVcmError, 0, 0};
  std::atomic<size_t> next = 0;
  encoder_.on_encode = [&](const I420VideoFrame& frame, const std::vector<VideoFrameType>& types) {
    const int32_t answer = answers[next++];
    return answer == 0 ? encoder_.Deliver(frame, types[0]) : answer;
  };
  ASSERT_EQ(Register(), 0);
  encoder_.TakeCalls();
  module_->IntraFrameRequest(0);
  for (uint32_t i = 0; i < 4; ++i) Add(i);
  const auto sent = WaitForFrames(2);
  EXPECT_EQ(sent[0].type, kVideoFrameKey);
  EXPECT_EQ(sent[1].type, kVideoFrameDelta);
  EXPECT_EQ(encoder_.TakeCalls(), (Strings{"key", "key", "key", "delta"}));
  VideoEncoderStatistics statistics;
  EXPECT_EQ(module_->EncoderStatistics(&statistics), 0);
  // Both answers other than 0 count, the withheld frame as well as the error.
  EXPECT_EQ(statistics.encode_errors, 2);

  module_->IntraFrameRequest(0);
  codec_.start_bitrate = 300;
  ASSERT_EQ(Register(), 0);  // the encoder stays
  // Has to be there before Add(4), since the encode thread then reads answers[4].
  answers.push_back(0);
  Add(4);
  EXPECT_EQ(WaitForFrames(3)[2].type, kVideoFrameKey);
}

TEST_F(Sending, SettingsMadeBeforeReachEveryEncoder) {
  // Nothing is registered yet, so these calls report kVcmUninitialized, but the values are kept
  // and given to the encoder at Register.
  EXPECT_EQ(module_->SetMaxBitrate(900'000), kVcmUninitialized);
  EXPECT_EQ(module_->SetSendFecLevel(3), kVcmUninitialized);
  EXPECT_EQ(module_->SetFecMode(1, 500), kVcmUninitialized);
  module_->AddStream(7, nullptr);
  module_->AddStream(8, nullptr);
  // User 8 is gone again before there is an encoder, and the film "stopped" is too, so the encoder
  // hears only of user 7 and film "a".
  module_->RemoveStream(8);
  module_->StartYuvTestInput("stopped");
  module_->StopYuvTestInput();
  module_->StartYuvTestInput("a");
  for (const bool again : {false, true}) {
    SCOPED_TRACE(again);
    // Adds 0 in the first round and 1 in the second; the changed quantiser makes Register set up
    // the encoder anew.
    codec_.max_quantiser += again;
    CustomCodecModeFlag = again;
    ASSERT_EQ(Register(), 0);
    Add(1);
    WaitForFrames(again ? 2 : 1);
    const Strings calls = encoder_.TakeCalls();
    // In the second round one call comes before "init" and is skipped. With the flag on, the same
    // 900'000 arrives as 1000 instead of 900.
    EXPECT_EQ(Strings(calls.begin() + again, calls.end()),
              (Strings{"init", again ? "max 1000" : "max 900", "fec 3", "every 500", "user 7",
                       "film a", "delta"}));
  }
  CustomCodecModeFlag = false;
}

TEST_F(Sending, KeepsTheEncoderWhereItCan) {
  // The changes add up, since codec_ is not reset between rows, so the order matters: streams[1]
  // is in use only because the row before set two streams, and streams[2] is still unused.
  const struct {
    const char* name;
    std::function<void(VideoCodec&)> change;
    bool new_encoder;
  } kCases[] = {
      {"first", [](VideoCodec&) {}, true},
      {"same", [](VideoCodec&) {}, false},
      {"start bit rate", [](VideoCodec& codec) { codec.start_bitrate = 300; }, false},
      {"frame rate", [](VideoCodec& codec) { codec.max_frame_rate = 30; }, true},
      {"quantiser", [](VideoCodec& codec) { codec.max_quantiser = 50; }, true},
      {"size", [](VideoCodec& codec) { codec.width = 320; }, true},
      {"layers", [](VideoCodec& codec) { codec.vp8.temporal_layers = 2; }, true},
      {"streams", [](VideoCodec& codec) { codec.number_of_streams = 2; }, true},
      {"used stream", [](VideoCodec& codec) { codec.streams[1].width = 2; }, true},
      {"unused stream", [](VideoCodec& codec) { codec.streams[2].width = 2; }, false},
      {"more streams than there are", [](VideoCodec& codec) { codec.number_of_streams = 200; },
       true},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    test.change(codec_);
    encoder_.TakeCalls();
    ASSERT_EQ(Register(), 0);
    const Strings calls = encoder_.TakeCalls();
    EXPECT_EQ(std::find(calls.begin(), calls.end(), "init") != calls.end(), test.new_encoder);
  }
}

TEST_F(Sending, DerivesRatesFromTheSize) {
  const struct {
    uint16_t width, height;
    uint32_t max_bitrate;
  } kCases[] = {
      {640, 360, 540}, {320, 240, 540}, {319, 240, 360}, {640, 480, 540}, {640, 481, 900}};
  codec_.start_bitrate = 800;
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.max_bitrate);
    codec_.width = test.width;
    codec_.height = test.height;
    ASSERT_EQ(Register(), 0);
    VideoCodec codec;
    ASSERT_EQ(module_->SendCodec(&codec), 0);
    EXPECT_EQ(codec.max_bitrate, test.max_bitrate);
    // The wanted 800 is cut to the limit, to 540 or 360, and stands only in the last row, where
    // the limit is 900.
    EXPECT_EQ(codec.start_bitrate, std::min(800u, test.max_bitrate));
  }
}

TEST_F(Sending, DescribesItsFrames) {
  const struct {
    VideoCodecType info;
    uint8_t payload_type;
    int width, height;
    VideoFrameType type;
    FrameType sent_type;
    int32_t size_code;  // -1: no header
    int32_t pace_kbps = 0;
  } kCases[] = {
      {kVideoCodecVP8, 100, 640, 360, kKeyFrame, kVideoFrameKey, 82},
      {kVideoCodecVP8, 100, 1920, 1080, kDeltaFrame, kVideoFrameDelta, 247},
      {kVideoCodecVP8, 120, 640, 360, kGoldenFrame, kVideoFrameGolden, 0},
      {kVideoCodecGeneric, 120, 640, 360, kSkipFrame, kFrameEmpty, 0},
      {kVideoCodecH264, 100, 640, 360, kSpecialFrame, kVideoFrameSpecial, -1},
      {kVideoCodecH264, 127, 640, 360, kDeltaFrame, kVideoFrameDelta, 0, 80},
  };
  size_t count = 0;
  for (const auto& test : kCases) {
    SCOPED_TRACE(count);
    encoder_.on_encode = [&](const I420VideoFrame& frame, const std::vector<VideoFrameType>&) {
      return encoder_.Deliver(frame, test.type);
    };
    // A fresh info for each row, so nothing is left over from the row before.
    encoder_.info.emplace().codec_type = test.info;
    encoder_.packets = {.data_packets = test.pace_kbps > 0, .pace_kbps = test.pace_kbps};
    // Must come before Register, which finds the encoder by payload type; the one from the
    // constructor is known only under 100.
    module_->RegisterExternalEncoder(&encoder_, test.payload_type, false);
    codec_.payload_type = test.payload_type;
    ASSERT_EQ(Register(), 0);
    module_->AddVideoFrame(*Picture(test.width, test.height, 0), nullptr, nullptr);
    const SentFrame sent = WaitForFrames(++count).back();
    EXPECT_EQ(sent.type, test.sent_type);
    EXPECT_EQ(sent.size_code, test.size_code);
    EXPECT_EQ(sent.pace_kbps, test.pace_kbps);
  }
}

TEST_F(Sending, FullDiskDoesNotMakeKeyFrames) {
  ASSERT_EQ(Register(), 0);
  EXPECT_EQ(module_->StartDebugRecording("/no such folder/pictures"), -1);
  // On Linux this device opens normally but fails each write as if the disk were full. Such a
  // failure must not pass for a failed encoding, which would keep the key request open and make
  // the later frames keys too.
  ASSERT_EQ(module_->StartDebugRecording("/dev/full"), 0);
  module_->IntraFrameRequest(0);
  for (uint32_t i = 0; i < 3; ++i) {
    module_->AddVideoFrame(*Picture(640, 360, i), nullptr, nullptr);
  }
  const auto sent = WaitForFrames(3);
  EXPECT_EQ(sent[0].type, kVideoFrameKey);
  EXPECT_EQ(sent[1].type, kVideoFrameDelta);
  EXPECT_EQ(sent[2].type, kVideoFrameDelta);
}

}  // namespace
}  // namespace OrvanRTC
