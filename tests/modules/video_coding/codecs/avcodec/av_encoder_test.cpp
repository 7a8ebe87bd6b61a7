// The H.264 encoder's wrapper on a scripted encoder, call by call, with a clock that the test sets.
#include "modules/video_coding/codecs/avcodec/av_encoder.h"

#include <gtest/gtest.h>

#include "common_video/video_packet.h"
#include "engine_profile/engine_profile.h"
#include "modules/video_coding/codecs/avcodec/stream_settings.h"
#include "system_wrappers/tick_time.h"
#include "tests/modules/video_coding/codecs/avcodec/scripted_h264enc.h"
#include "tests/modules/video_coding/codecs/receivers.h"

namespace OrvanRTC {
namespace {

using Sizes = std::vector<std::pair<int32_t, int32_t>>;

VideoCodec Codec(uint16_t width, uint16_t height, uint8_t frame_rate, uint32_t max_kbps) {
  VideoCodec codec;
  codec.type = kVideoCodecH264;
  codec.width = width;
  codec.height = height;
  codec.max_frame_rate = frame_rate;
  codec.max_bitrate = max_kbps;
  codec.max_quantiser = 37;
  return codec;
}

Sizes LadderOf(const h264enc_settings_t& settings) {
  Sizes sizes;
  for (int i = 0; i < 14 && settings.i_ladder_width[i] > 0; ++i) {
    sizes.emplace_back(settings.i_ladder_width[i], settings.i_ladder_height[i]);
  }
  return sizes;
}

TEST(H264StreamSettings, SizesAndRates) {
  const struct {
    VideoCodec codec;
    Sizes ladder;
    std::pair<int32_t, int32_t> second_size;
    int32_t main_kbps, second_kbps;
  } cases[] = {
      {Codec(640, 360, 15, 600),
       {{640, 360}, {424, 240}, {320, 180}, {212, 120}, {168, 96}, {112, 64}, {84, 48}},
       {288, 162},
       550,
       50},
      {Codec(480, 848, 15, 540),
       {{480, 848}, {360, 640}, {240, 424}, {180, 320}, {120, 212}, {96, 168}, {64, 112}, {48, 84}},
       {164, 288},
       491,
       49},
      {Codec(1000, 600, 15, 2000), {{1000, 600}, {700, 420}, {500, 300}}, {288, 172}, 1950, 50},
      {Codec(100, 90, 15, 300), {{100, 90}}, {48, 44}, 258, 42},
      {Codec(48, 48, 15, 20), {{48, 48}}, {24, 24}, 1, 30},
  };
  for (const auto& one : cases) {
    const H264StreamSettings settings = MakeH264StreamSettings(one.codec, true);
    const std::string name = std::to_string(one.codec.width);
    EXPECT_EQ(LadderOf(settings.main), one.ladder) << name;
    EXPECT_EQ(LadderOf(settings.second), Sizes{one.second_size}) << name;
    EXPECT_EQ(settings.main.i_bitrate, one.main_kbps) << name;
    EXPECT_EQ(settings.second.i_bitrate, one.second_kbps) << name;
  }
  const h264enc_settings_t main = MakeH264StreamSettings(cases[0].codec, true).main;
  EXPECT_EQ((std::vector(main.i_ladder_lower_rate, main.i_ladder_lower_rate + 3)),
            (std::vector{200, 108, 70}));
  EXPECT_EQ((std::vector(main.i_ladder_upper_rate, main.i_ladder_upper_rate + 3)),
            (std::vector{600, 324, 210}));
}

TEST(H264StreamSettings, SpeedByDevice) {
  const struct {
    int32_t magic_id, small, large;
  } cases[] = {{4000, 3, 3}, {3000, 3, 3}, {1005, 3, 2}, {1050, 3, 2}, {1099, 3, 2}, {1199, 3, 2},
               {1004, 2, 1}, {1104, 2, 1}, {1100, 1, 1}, {0, 1, 1},    {3001, 1, 1}};
  for (const auto& one : cases) {
    EXPECT_EQ(H264SpeedLevel(one.magic_id, 640, 360), one.small) << one.magic_id;
    EXPECT_EQ(H264SpeedLevel(one.magic_id, 720, 1280), one.small) << one.magic_id;
    EXPECT_EQ(H264SpeedLevel(one.magic_id, 1280, 720), one.large) << one.magic_id;
  }
}

int64_t now_ms = 0;

class AVEncoderTest : public testing::Test, public EncodedImageCallback, public CodecObserver {
 protected:
  AVEncoderTest() {
    now_ms = 100000;
    TickTime::SetSource([] { return now_ms; });
    CustomCodecModeFlag = true;
    h264 = {};
  }
  ~AVEncoderTest() override {
    encoder_.Release();
    CustomCodecModeFlag = false;
    BcManager::SetDualStreamMode(false);
    BcManager::GetInstance()->SetFecMode(0);
    TickTime::SetSource(nullptr);
  }

  void Start(const VideoCodec& codec = Codec(640, 360, 15, 600)) {
    ASSERT_EQ(encoder_.InitEncode(&codec, 4, 1200), 0);
    encoder_.RegisterEncodeCompleteCallback(this);
    encoder_.RegisterCodecObserver(this);
    SetPicture(codec.width, codec.height);
    h264.calls.clear();
    h264.second_calls.clear();
  }
  void SetPicture(int width, int height) {
    picture_.AllocateEmpty(width, height, width, (width + 1) / 2, (width + 1) / 2);
  }

  // One picture; says what left: "key 0", "delta 1", "-" or the error.
  std::string Send(int64_t wait_ms = 66, VideoFrameType wanted = kDeltaFrame) {
    now_ms += wait_ms;
    sent_ = "-";
    const int32_t result = encoder_.Encode(picture_, nullptr, {wanted});
    return result == 0 ? sent_ : std::to_string(result);
  }

  int32_t Encoded(const EncodedImage& image, const CodecSpecificInfo*, const FragmentationHeader*,
                  int32_t number, int32_t stream) override {
    sent_ = stream == 1 ? sent_ + "+" : "";
    sent_ += (image.frame_type == kKeyFrame ? "key " : "delta ") + std::to_string(number);
    image_ = image;
    return delivery_result_;
  }
  void OnSendBitrate(int32_t kbps) override { send_kbps_ = kbps; }
  int32_t onRequestVideoFrameResize(int32_t width, int32_t height) override {
    asked_ += std::to_string(width) + "x" + std::to_string(height) + " ";
    return resize_result_;
  }
  void OnTestInputRestart() override {}
  void OnFrameDecoded(uint32_t, bool, int32_t) override {}

  // Through the first key frame and its confirmation.
  void Connect() {
    encoder_.AddStream(1, receiver_.manager);
    ASSERT_EQ(Send(), "key 0");
    now_ms += 50;  // it leaves slowly
    receiver_.Report(0, "1");
    ASSERT_EQ(Send(), "delta 1");
    h264.calls.clear();
  }

  AVEncoder encoder_;
  const Receiver receiver_;
  I420VideoFrame picture_;
  EncodedImage image_;
  std::string sent_, asked_;
  int32_t delivery_result_ = 0;
  int32_t resize_result_ = 0;
  int32_t send_kbps_ = -1;
};

TEST_F(AVEncoderTest, OpensBothStreams) {
  const VideoCodec codec = Codec(640, 360, 15, 600);
  ASSERT_EQ(encoder_.InitEncode(&codec, 4, 1200), 0);
  EXPECT_EQ(h264.TakeCalls(), "open 640x360, 258=6, 261=1, 512=550, 515=0, 782=1");
  EXPECT_EQ(h264.second_calls,
            (std::vector<std::string>{"open 288x162", "512=25", "514=6", "1280=10", "782=1"}));
  const h264enc_settings_t& main = h264.opened[0];
  EXPECT_EQ(main.i_usage, kH264UsageCall);
  EXPECT_EQ(main.i_preference, kH264PreferBoth);
  EXPECT_EQ(main.i_qp_max, 43);
  EXPECT_FLOAT_EQ(main.f_min_fps, 6);
  EXPECT_EQ(h264.opened[1].i_usage, kH264UsageExtraStream);
}

TEST_F(AVEncoderTest, RefusesWhatItCannotUse) {
  EXPECT_EQ(Send(), "-7") << "not initialised";
  EXPECT_EQ(encoder_.InitEncode(nullptr, 1, 0), kVcmParameterError);
  for (const VideoCodec& codec :
       {Codec(0, 360, 15, 600), Codec(640, 0, 15, 600), Codec(640, 360, 0, 600)}) {
    EXPECT_EQ(encoder_.InitEncode(&codec, 1, 0), kVcmParameterError);
  }
  EXPECT_EQ(encoder_.setMaxBitrate(500), kVcmUninitialized);
  VideoEncoderStatistics statistics;
  EXPECT_EQ(encoder_.EncoderStatistics(&statistics), kVcmError);

  const VideoCodec codec = Codec(640, 360, 15, 600);
  h264.opens_to_fail = 1;
  EXPECT_EQ(encoder_.InitEncode(&codec, 1, 0), kVcmError);
  EXPECT_EQ(encoder_.InitEncode(&codec, 1, 0), 0);
  EXPECT_EQ(Send(), "-4") << "an empty picture";
  SetPicture(640, 360);
  EXPECT_EQ(Send(), "-7") << "nobody takes the frames";
  encoder_.RegisterEncodeCompleteCallback(this);
  EXPECT_EQ(Send(), "key 0");
  SetPicture(320, 180);
  EXPECT_EQ(Send(), "-1") << "not asked for";
  SetPicture(640, 360);
  EXPECT_EQ(Send(1100), "key 1");
  h264.main_bytes = [] { return -1; };
  EXPECT_EQ(Send(1400), "-1");
  h264.main_bytes = nullptr;
  delivery_result_ = -5;
  EXPECT_EQ(Send(1400), "-5");
}

TEST_F(AVEncoderTest, OnlyKeyFramesLeaveUntilOneIsConfirmed) {
  for (const VideoCodec& codec : {Codec(640, 360, 15, 600), Codec(1280, 720, 15, 900)}) {
    Start(codec);
    encoder_.AddStream(1, receiver_.manager);
    std::vector<int64_t> key_frames;
    for (int i = 0; i < 2700; ++i) {
      const std::string sent = Send(1);
      if (sent == "-") continue;
      EXPECT_EQ(sent, "key " + std::to_string(key_frames.size()));
      if (!key_frames.empty()) {
        const int64_t interval_ms = key_frames.size() == 1 ? 1000 : 1300;
        EXPECT_NEAR(now_ms - key_frames.back(), interval_ms, 100) << "and the packets' time";
      }
      key_frames.push_back(now_ms);
      EXPECT_EQ(receiver_.manager->GetTotalRate(), 256) << "not touched";
      // Parity for every other packet, then for each.
      EXPECT_EQ(BcManager::GetInstance()->GetFecRatioLevel(), key_frames.size() == 1 ? 2 : 1);
    }
    EXPECT_EQ(key_frames.size(), 3u);
    VideoEncoderStatistics statistics;
    encoder_.EncoderStatistics(&statistics);
    EXPECT_EQ(statistics.encode_calls, 2700);
    EXPECT_EQ(statistics.delivered_frames + statistics.withheld_frames, 2700);
  }
}

TEST_F(AVEncoderTest, AConfirmationConnects) {
  Start();
  encoder_.AddStream(1, receiver_.manager);
  EXPECT_EQ(Send(), "key 0");
  EXPECT_EQ(h264.TakeCalls(), "258=1, confirmed, 260=1, 512=65, 262=0, encode");
  EXPECT_EQ(Send(), "-");
  EXPECT_EQ(h264.TakeCalls(), "") << "it waits";
  EXPECT_EQ(Send(1000), "key 1");
  h264.TakeCalls();
  receiver_.Report(0, "1");  // late, but the receiver follows
  EXPECT_EQ(Send(), "delta 2");
  EXPECT_EQ(h264.TakeCalls(), "513=15, 1282=1500, 258=1, confirmed 0, 512=200, 262=1, encode");
  EXPECT_EQ(BcManager::GetInstance()->GetFecRatioLevel(), 0);
  EXPECT_EQ(send_kbps_, 200);
  receiver_.Report(1, "01");
  EXPECT_EQ(Send(), "delta 3");
  EXPECT_EQ(h264.TakeCalls(), "258=1, confirmed 2, 512=200, 262=1, encode");
  EXPECT_EQ(Send(), "delta 4");
  EXPECT_EQ(h264.TakeCalls(), "258=1, confirmed, 512=200, 262=1, encode");

  // The encoder has lost its last confirmed picture.
  h264.answers[kH264QueryAnyAcknowledged] = 0;
  EXPECT_EQ(Send(), "delta 5");
  EXPECT_EQ(Send(), "-");
  receiver_.Report(5, "1");
  EXPECT_EQ(Send(), "delta 6");
}

TEST_F(AVEncoderTest, PicturesWaitForAFullLink) {
  Start();
  Connect();
  EXPECT_EQ(Send(), "delta 2");
  EXPECT_EQ(Send(), "delta 3");
  EXPECT_EQ(Send(), "delta 4");
  h264.TakeCalls();
  EXPECT_EQ(Send(), "-") << "no report for longer than usual";
  EXPECT_EQ(Send(), "-");
  EXPECT_EQ(Send(), "-");
  EXPECT_EQ(Send(), "delta 5") << "the reports may be lost";
  EXPECT_EQ(h264.TakeCalls(), "513=15, 258=1, confirmed, 512=30, 262=1, encode") << "a smaller one";
  EXPECT_EQ(Send(), "-");
  receiver_.Report(1, "11011");
  EXPECT_EQ(Send(), "delta 6");
  receiver_.Report(6, "1");
  h264.TakeCalls();
  EXPECT_EQ(Send(500), "delta 7");
  EXPECT_EQ(h264.TakeCalls(), "258=1, confirmed 6, 512=200, 262=1, encode") << "as before";
}

TEST_F(AVEncoderTest, RatesFollowTheReports) {
  Start();
  Connect();
  receiver_.manager->SetFecLevel(2);
  receiver_.ReportNetwork(500, 0.1);
  Send();
  const auto kbps = static_cast<int32_t>(receiver_.manager->GetBitrate());
  const int32_t total_kbps = receiver_.manager->GetTotalRate();
  ASSERT_GT(kbps, 0);
  const std::string rate = "512=" + std::to_string(kbps);
  EXPECT_NE(h264.TakeCalls().find(rate), std::string::npos);
  EXPECT_EQ(BcManager::GetInstance()->GetTotalRate(), total_kbps);
  EXPECT_EQ(BcManager::GetInstance()->GetFecRatioLevel(), 2);

  // A key frame is small and well protected; after it all is as before.
  receiver_.AskForKeyFrame();
  EXPECT_EQ(Send(), "key 3");
  EXPECT_NE(h264.TakeCalls().find("260=1, 512=128, 262=1"), std::string::npos);
  EXPECT_EQ(BcManager::GetInstance()->GetFecRatioLevel(), 2);
  receiver_.AskForKeyFrame();
  EXPECT_EQ(Send(), "delta 4") << "the key frame answers this, too";
  EXPECT_NE(h264.TakeCalls().find(rate + ", 262=1"), std::string::npos);
  EXPECT_EQ(BcManager::GetInstance()->GetFecRatioLevel(), 2);

  // Both streams share the rate.
  receiver_.Report(2, "111");
  BcManager::SetDualStreamMode(true);
  receiver_.ReportNetwork(500, 0.1);
  EXPECT_EQ(Send(), "delta 5+key 0");
  ASSERT_EQ(h264.second_calls.size(), 3u);
  const int32_t second_kbps = std::stoi(h264.second_calls[0].substr(4));
  EXPECT_GT(second_kbps, 0);
  const uint32_t main_kbps = receiver_.manager->GetBitrate() - static_cast<uint32_t>(second_kbps);
  EXPECT_NE(h264.TakeCalls().find("512=" + std::to_string(main_kbps)), std::string::npos);
}

TEST_F(AVEncoderTest, TwoSecondsOfBadPicturesAskForAKeyFrame) {
  Start();
  Connect();
  uint32_t number = 1;
  std::string sent;
  int pictures = 0;
  do {
    receiver_.Report(number, "0");
    sent = Send();
    number = static_cast<uint32_t>(std::stoi(sent.substr(sent.find(' '))));
    ++pictures;
  } while (sent.starts_with("delta") && pictures < 100);
  EXPECT_EQ(pictures, 25) << "at the twelve a second that 200 kbit/s are good for";
  EXPECT_EQ(Send(), "-") << "until it is confirmed";
  receiver_.Report(number, "1");
  EXPECT_TRUE(Send().starts_with("delta"));
}

TEST_F(AVEncoderTest, TheHostGetsTheKeyPictureThatItAskedFor) {
  Start();
  Connect();
  EXPECT_EQ(Send(66, kKeyFrame), "key 2");
  EXPECT_EQ(Send(66, kKeyFrame), "delta 3") << "the one before it will do";
  EXPECT_EQ(Send(), "delta 4");
  EXPECT_EQ(Send(66, kKeyFrame), "-") << "the way is full";
  std::string sent;
  for (int i = 0; i < 10 && sent != "key 5"; ++i) EXPECT_NE(sent = Send(), "delta 5");
  EXPECT_EQ(sent, "key 5");

  // Everybody takes the small stream.
  Start();
  receiver_.manager->SetLowStreamRequest(1);
  encoder_.AddStream(1, receiver_.manager);
  BcManager::SetDualStreamMode(true);
  EXPECT_EQ(Send(), "key 0+key 0");
  EXPECT_EQ(Send(2000), "-+delta 1");
  EXPECT_EQ(Send(66, kKeyFrame), "key 1+delta 2");
  EXPECT_EQ(Send(), "-+delta 3");

  CustomCodecModeFlag = false;
  BcManager::SetDualStreamMode(false);
  Start();
  EXPECT_EQ(Send(), "key 0");
  EXPECT_EQ(Send(66, kKeyFrame), "key 1");
  EXPECT_EQ(Send(), "delta 2");
  h264.main_bytes = [] { return 100000; };
  EXPECT_EQ(Send(), "delta 3");
  h264.main_bytes = nullptr;
  EXPECT_EQ(Send(66, kKeyFrame), "-") << "that one took the rate of seconds";
  EXPECT_EQ(Send(10000), "key 4");
}

TEST_F(AVEncoderTest, WithoutReceivers) {
  Start();
  Connect();
  encoder_.RemoveStream(1);
  EXPECT_EQ(Send(), "key 2") << "whoever comes next has nothing";
  EXPECT_EQ(Send(), "-");
  EXPECT_EQ(Send(5000), "key 3");
  EXPECT_EQ(Send(1), "-");
  EXPECT_EQ(Send(5001), "key 4");
}

TEST_F(AVEncoderTest, ReopensForAnotherSizeOfTheLadder) {
  Start();
  Connect();
  h264.answers = {{kH264QueryResolutionSuggestion, 1},
                  {kH264QueryBitrateFast, 311},
                  {kH264QueryBitrateSlow, 322},
                  {kH264QueryFrameNum, 33},
                  {kH264QueryInput, 44},
                  {kH264QueryCarriedWord, 55}};
  resize_result_ = -1;
  EXPECT_EQ(Send(), "delta 2");
  EXPECT_EQ(Send(), "delta 3");
  EXPECT_EQ(asked_, "424x240 424x240 ") << "a refused step doesn't count";
  receiver_.Report(2, "11");
  resize_result_ = 0;
  EXPECT_EQ(Send(), "delta 4");
  EXPECT_EQ(Send(), "delta 5");
  EXPECT_EQ(asked_, "424x240 424x240 424x240 ") << "pictures of the old size are on the way";
  receiver_.Report(4, "11");

  SetPicture(320, 180);
  EXPECT_EQ(Send(), "-1");
  SetPicture(424, 240);
  EXPECT_EQ(encoder_.SetTargetBitrate(10), 0);
  EXPECT_TRUE(h264.TakeCalls().ends_with("513=10"));
  h264.opens_to_fail = 1;
  EXPECT_EQ(Send(), "-1");
  EXPECT_EQ(h264.TakeCalls(), "close, open 424x240, close");
  h264.answers[kH264QueryResolutionSuggestion] = 2;
  EXPECT_TRUE(Send().ends_with(" 6")) << "numbers go on";
  EXPECT_EQ(h264.TakeCalls(),
            "open 424x240, 1027=311, 1028=322, 1024=5, 1026=33, 1025=44, 258=6, 261=1, 512=550, "
            "515=0, 782=1, 258=1, confirmed 4 5, 260=1, 512=128, 262=0, encode");
  EXPECT_EQ(h264.opened.back().i_carried_word, 55);
  EXPECT_EQ(h264.opened.back().f_max_fps, 10);
  EXPECT_TRUE(asked_.ends_with("640x360 "));
  SetPicture(640, 360);
  EXPECT_TRUE(Send().ends_with(" 7"));
}

TEST_F(AVEncoderTest, GoesDownAtMostTwoSteps) {
  Start();
  Connect();
  h264.answers = {{kH264QueryResolutionSuggestion, 1}};
  const auto send = [this](int width, int height) {
    SetPicture(width, height);
    const std::string sent = Send();
    receiver_.Report(static_cast<uint32_t>(std::stoi(sent.substr(sent.find(' ')))), "1");
  };
  send(640, 360);
  send(424, 240);
  send(320, 180);
  send(320, 180);
  EXPECT_EQ(asked_, "424x240 320x180 ");
  // With a rate that is too small for the largest size, the sizes in reach move down.
  h264.answers[kH264QueryBitrateFast] = h264.answers[kH264QueryBitrateSlow] = 190;
  send(320, 180);
  EXPECT_EQ(asked_, "424x240 320x180 212x120 ");
}

TEST_F(AVEncoderTest, StandardMode) {
  CustomCodecModeFlag = false;
  Start();
  EXPECT_EQ(h264.opened[0].i_usage, kH264UsageBroadcast);
  EXPECT_EQ(h264.opened[0].i_qp_max, 43);
  const struct {
    int32_t rate;
    const char* calls;
  } cases[] = {{0, "1282=1500, 512=200, encode"},
               {700, "1282=1500, 512=700, encode"},
               {0, "1282=1500, 512=200, encode"}};
  for (const auto& one : cases) {
    encoder_.setMaxBitrate(one.rate);
    encoder_.SetSendFecLevel(3);
    EXPECT_NE(Send(1), "-") << "nothing is waited for";
    EXPECT_EQ(h264.TakeCalls(), one.calls);
  }
  h264.main_bytes = [] { return 0; };
  EXPECT_EQ(Send(), "-");
  encoder_.setMaxBitrate(0);
  encoder_.SetSendFecLevel(0);
}

TEST_F(AVEncoderTest, SecondStream) {
  Start();
  encoder_.AddStream(1, receiver_.manager);
  BcManager::SetDualStreamMode(true);
  EXPECT_EQ(Send(), "key 0+key 0");
  EXPECT_EQ(image_.encoded_width, 288u);
  EXPECT_EQ(image_.encoded_height, 162u);
  EXPECT_EQ(h264.second_calls, (std::vector<std::string>{"512=25", "514=6", "encode"}));

  // A picture that has none.
  const VideoCodec narrow = Codec(640, 2, 15, 600);
  SetPicture(640, 2);
  ASSERT_EQ(encoder_.InitEncode(&narrow, 1, 0), 0);
  encoder_.AddStream(1, receiver_.manager);
  EXPECT_EQ(Send(), "key 0");
}

TEST_F(AVEncoderTest, WhoLostASmallPictureIsHelpedByAKeyPicture) {
  Start();
  receiver_.manager->SetLowStreamRequest(1);
  encoder_.AddStream(1, receiver_.manager);
  BcManager::SetDualStreamMode(true);
  const Receiver weak;
  const auto key_pictures = [&](int seconds, const std::vector<const Receiver*>& ask) {
    constexpr int kPictures = 5;  // a second
    int count = 0;
    for (int i = 0; i < kPictures * seconds; ++i) {
      receiver_.AskForFrameRate(kPictures);
      weak.AskForFrameRate(0);
      for (const Receiver* const one : ask) one->AskForKeyFrame();
      count += Send(1000 / kPictures).find("+key") != std::string::npos;
    }
    return count;
  };
  EXPECT_EQ(key_pictures(6, {}), 1) << "to begin with";
  EXPECT_EQ(key_pictures(6, {&receiver_}), 6) << "each costs as much as ten others";
  EXPECT_EQ(key_pictures(16, {}), 2) << "a request may get lost";
  weak.manager->SetLowStreamRequest(1);
  for (const uint32_t uid : {2, 3, 4, 5, 6, 7, 8}) encoder_.AddStream(uid, weak.manager);
  h264.second_bytes = 1000;
  EXPECT_EQ(key_pictures(24, {&weak}), 11) << "all of eight senders would take the voices' room";
  EXPECT_EQ(key_pictures(6, {&weak, &receiver_}), 6) << "who has room doesn't wait for that";
}

}  // namespace
}  // namespace OrvanRTC
