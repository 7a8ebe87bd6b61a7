// The VP8 encoder's wrapper on a scripted encoder, call by call, with a clock that the test sets.
#include "modules/video_coding/codecs/vp8/vp8_encoder_impl.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <string>
#include <vector>

#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/video_coding/codecs/vp8/temporal_layers.h"
#include "system_wrappers/tick_time.h"
#include "tests/modules/video_coding/codecs/receivers.h"
#include "tests/modules/video_coding/codecs/vp8/scripted_vp8_encoder.h"

namespace OrvanRTC {
namespace {

VideoCodec Codec(uint16_t width = 640, uint16_t height = 360, uint8_t frame_rate = 15) {
  VideoCodec codec;
  codec.width = width;
  codec.height = height;
  codec.start_bitrate = 200;
  codec.max_frame_rate = frame_rate;
  codec.max_quantiser = 63;
  codec.vp8 = {.resilience = 1, .temporal_layers = 1, .denoising = true, .key_frame_interval = 10};
  return codec;
}

// Outside the fixture because the clock source is a lambda without captures.
int64_t now_ms = 0;

// The fixture is at once the receiver of coded frames and the observer of the encoder. Start opens
// the encoder and registers the fixture, Send codes one picture and turns the outcome into a short
// text, and the callbacks fill the fields that Send and the tests read. The scripted encoder
// behind it is the global vp8, which logs its calls and can be steered through its fields.
class VP8EncoderImplTest : public testing::Test, public EncodedImageCallback, public CodecObserver {
 protected:
  VP8EncoderImplTest() {
    now_ms = 100000;
    TickTime::SetSource([] { return now_ms; });
    CustomCodecModeFlag = true;
    vp8 = {};
  }
  // All of this is process-wide and would otherwise reach the tests that follow.
  ~VP8EncoderImplTest() override {
    CustomCodecModeFlag = false;
    BcManager::SetDualStreamMode(false);
    BcManager::GetInstance()->SetFecMode(0);
    TickTime::SetSource(nullptr);
  }

  void Start(const VideoCodec& codec = Codec()) {
    ASSERT_EQ(encoder_.InitEncode(&codec, 4, 1200), kVcmOk);
    encoder_.RegisterEncodeCompleteCallback(this);
    encoder_.RegisterCodecObserver(this);
    encoder_.AddStream(1, receiver_.manager);
    SetPicture(codec.width, codec.height);
    // Throws away the calls made while opening, so that a test's first TakeCalls shows only what
    // its pictures caused.
    vp8.TakeCalls();
  }
  void SetPicture(int width, int height) {
    // Chroma strides are rounded up, so an odd width still has room for its last column.
    picture_.AllocateEmpty(width, height, width, (width + 1) / 2, (width + 1) / 2);
  }

  // One picture; says what left: "key 0", "delta 1", "-" or the error.
  std::string Send(int64_t wait_ms = 66, VideoFrameType wanted = kDeltaFrame,
                   const CodecSpecificInfo* info = nullptr) {
    now_ms += wait_ms;
    // 90 ticks per millisecond, the 90 kHz clock of RTP video; the cast lets it wrap as 32-bit
    // timestamps do.
    picture_.SetTimestamp(static_cast<uint32_t>(90 * now_ms));
    // Stays "-" if Encode succeeds but delivers nothing. When Encode fails, the text returned is
    // the error, while sent_ still holds whatever was delivered before the failure.
    sent_ = "-";
    const int32_t result = encoder_.Encode(picture_, info, {wanted});
    return result == kVcmOk ? sent_ : std::to_string(result);
  }

  // Through the withheld frame, the first key frame and its confirmation.
  void Connect() {
    // A failed ASSERT here leaves only Connect, not the test that called it.
    ASSERT_EQ(Send(), "-622");
    ASSERT_EQ(Send(), "key 0");
    receiver_.Report(0, "1");
    ASSERT_EQ(Send(), "delta 1");
    vp8.TakeCalls();
  }

  int32_t Encoded(const EncodedImage& image, const CodecSpecificInfo* info,
                  const FragmentationHeader*, int32_t number, int32_t stream) override {
    static const char* const kTypes[] = {"key ", "delta ", "", "", "", "special "};
    // Stream 0 begins a new text and stream 1 adds to it, so a picture that went out on both reads
    // "key 0+key 0". Stream 0 therefore has to be delivered first.
    sent_ = stream == 1 ? sent_ + "+" : "";
    sent_ += kTypes[image.frame_type] + std::to_string(number);
    number_ = static_cast<uint32_t>(number);
    bytes_ = image.data.size();
    info_ = *info;
    return 0;
  }
  void OnSendBitrate(int32_t kbps) override { send_kbps_ = kbps; }
  int32_t onRequestVideoFrameResize(int32_t width, int32_t height) override {
    asked_ += std::to_string(width) + "x" + std::to_string(height) + " ";
    return 0;
  }
  void OnTestInputRestart() override { ++restarts_; }
  void OnFrameDecoded(uint32_t, bool, int32_t) override {}

  VP8EncoderImpl encoder_{ScriptedVP8Encoder()};
  const Receiver receiver_;
  I420VideoFrame picture_;
  std::string sent_, asked_;
  uint32_t number_ = 0;
  size_t bytes_ = 0;
  CodecSpecificInfo info_;
  int32_t send_kbps_ = -1;
  int restarts_ = 0;
};

TEST_F(VP8EncoderImplTest, OpensTheEncodersForEachMode) {
  VideoCodec codec = Codec(1280, 720, 90);
  codec.vp8.complexity = 2;
  ASSERT_EQ(encoder_.InitEncode(&codec, 4, 1200), kVcmOk);
  EXPECT_EQ(vp8.TakeCalls(), "17=1, 13=-4, 18=0, 15=1, 26=900");
  // In custom mode a second encoder of half the width and height is opened as well, though this
  // test doesn't ask for two streams: 1280x720 gives 640x360.
  ASSERT_EQ(vp8.opened.size(), 2u);
  EXPECT_EQ(vp8.opened[0].g_threads, 1u);
  EXPECT_EQ(vp8.opened[0].kf_max_dist, 10u);
  EXPECT_EQ(vp8.opened[0].rc_target_kbps, 200u);
  EXPECT_EQ(vp8.opened[1].g_w, 640u);
  EXPECT_EQ(vp8.opened[1].g_h, 360u);
  EXPECT_EQ(vp8.init_flags[0], 0x120000u);

  CustomCodecModeFlag = false;
  codec.vp8.frame_dropping = true;
  ASSERT_EQ(encoder_.InitEncode(&codec, 4, 1200), kVcmOk);
  // The list keeps the two from before, so three means that this InitEncode opened a single
  // encoder.
  ASSERT_EQ(vp8.opened.size(), 3u) << "one stream";
  EXPECT_EQ(vp8.opened[2].rc_dropframe_thresh, 30u);
  EXPECT_EQ(vp8.opened[2].g_error_resilient_mode, 1);
  EXPECT_EQ(vp8.init_flags[2], 0xA0000u);
}

TEST_F(VP8EncoderImplTest, RefusesWhatItCannotUse) {
  std::vector<VideoCodec> refused = {Codec(0), Codec(640, 0), Codec(640, 360, 0)};
  // The first three have a zero in width, height or frame rate. Three good ones are added, and
  // each is then spoilt in one field only, so that no other field can be the cause of the refusal.
  refused.resize(6, Codec());
  // Below the start bitrate of 200.
  refused[3].max_bitrate = 100;
  refused[4].vp8.resilience = 2;
  refused[5].vp8.temporal_layers = 5;
  EXPECT_EQ(encoder_.InitEncode(nullptr, 1, 0), kVcmParameterError);
  for (const VideoCodec& codec : refused) {
    EXPECT_EQ(encoder_.InitEncode(&codec, 1, 0), kVcmParameterError);
  }
  EXPECT_EQ(Send(), "-7");
  EXPECT_EQ(encoder_.setMaxBitrate(500), kVcmUninitialized);
  // Custom mode opens two encoders; if the second fails, the first alone must not count as open,
  // and Encode goes on refusing.
  vp8.inits_to_pass = 1;  // not the second one
  const VideoCodec codec = Codec();
  EXPECT_EQ(encoder_.InitEncode(&codec, 1, 0), kVcmUninitialized);
  EXPECT_EQ(Send(), "-7");
}

TEST_F(VP8EncoderImplTest, OnlyKeyFramesLeaveUntilOneIsConfirmed) {
  for (const VideoCodec& codec : {Codec(), Codec(1280, 720)}) {
    Start(codec);
    Send();
    std::vector<int64_t> key_frames;
    // Steps of 1 ms, with a key frame wanted each time. Key frames come at about 0, 1000 and 2300
    // ms; a fourth would be due near 3600 ms, after the loop's end, hence three.
    for (int i = 0; i < 2700; ++i) {
      const std::string sent = Send(1, kKeyFrame);
      if (sent == "-1") continue;
      EXPECT_EQ(sent, "key " + std::to_string(key_frames.size()));
      if (!key_frames.empty()) {
        // The current key frame isn't in the list yet: a size of 1 means the gap between the first
        // and the second.
        const int64_t interval_ms = key_frames.size() == 1 ? 1000 : 1300;
        EXPECT_NEAR(now_ms - key_frames.back(), interval_ms, 100) << "and the packets' time";
      }
      key_frames.push_back(now_ms);
      // Parity for every other packet, then for each.
      EXPECT_EQ(BcManager::GetInstance()->GetFecRatioLevel(), key_frames.size() == 1 ? 2 : 1);
    }
    EXPECT_EQ(key_frames.size(), 3u);
  }
}

TEST_F(VP8EncoderImplTest, ConfirmationsAndReportsRunTheCall) {
  Start();
  EXPECT_EQ(Send(), "-622") << "the first one ever";
  EXPECT_EQ(Send(), "key 0");
  EXPECT_EQ(vp8.TakeCalls(), "640x360 key at 65");
  EXPECT_EQ(Send(), "-1");
  EXPECT_EQ(vp8.TakeCalls(), "") << "it waits";
  EXPECT_EQ(Send(1000), "key 1");
  vp8.TakeCalls();
  receiver_.Report(0, "1");  // late, but the receiver follows
  EXPECT_EQ(Send(), "delta 2");
  EXPECT_EQ(vp8.TakeCalls(), "640x360 at 200 confirmed 0");
  EXPECT_EQ(send_kbps_, 128);
  // One digit for each frame from number 1 on: frame 1 arrived, frame 2 did not, so only 1 is
  // confirmed to the encoder.
  receiver_.Report(1, "10");
  EXPECT_EQ(Send(), "delta 3");
  EXPECT_EQ(vp8.TakeCalls(), "640x360 at 200 confirmed 1");

  // Rate and protection hold from the report on, also across key frames.
  receiver_.ReportNetwork(500, 0.1);
  EXPECT_EQ(Send(), "delta 4");
  // Kept as text, because the exact rate doesn't matter here, only that it changed and that the
  // same call comes back after the key frame.
  const std::string at_new_rate = vp8.TakeCalls();
  EXPECT_NE(at_new_rate, "640x360 at 200");
  EXPECT_EQ(BcManager::GetInstance()->GetFecRatioLevel(), 3);
  const int32_t total_kbps = send_kbps_;
  EXPECT_EQ(total_kbps, receiver_.manager->GetTotalRate());
  EXPECT_EQ(Send(66, kKeyFrame), "key 5");
  EXPECT_EQ(vp8.TakeCalls(), "640x360 key at 128");
  EXPECT_EQ(BcManager::GetInstance()->GetFecRatioLevel(), 2);
  // A key frame sets the reported send rate to 0, and the delta frame after it restores the total.
  EXPECT_EQ(send_kbps_, 0);
  EXPECT_EQ(Send(66, kKeyFrame), "delta 6") << "the key frame before it will do";
  EXPECT_EQ(vp8.TakeCalls(), at_new_rate);
  EXPECT_EQ(BcManager::GetInstance()->GetFecRatioLevel(), 3);
  EXPECT_EQ(send_kbps_, total_kbps);

  // Frames 3 to 6, with key frame 5 among them, have arrived. The run of bad pictures thus starts
  // at 7.
  receiver_.Report(3, "1111");

  // Two seconds of bad pictures, at 12 a second.
  for (int number = 7; number < 32; ++number) {
    EXPECT_EQ(Send(100), "delta " + std::to_string(number));
    receiver_.Report(static_cast<uint32_t>(number), "0");
  }
  // Nobody asked for it: 25 bad reports in a row, for 7 to 31, were enough. Unlike a key frame
  // that a receiver requests, this one has to be confirmed before delta frames leave.
  EXPECT_EQ(Send(100), "key 32");
  EXPECT_EQ(Send(100), "-1") << "it begins anew";
  receiver_.Report(32, "1");
  EXPECT_EQ(Send(100), "delta 33");

  receiver_.AskForKeyFrame();
  EXPECT_EQ(Send(100), "key 34");
  EXPECT_EQ(Send(100), "delta 35") << "whoever asks still follows";
  receiver_.Report(33, "11");
  // A change of mode also needs a confirmed key frame. The report for 35 is about a frame from
  // before the change and releases nothing; the one for 36 does.
  encoder_.SetEncoderMode(1);
  EXPECT_EQ(Send(100), "key 36");
  receiver_.Report(35, "1");
  EXPECT_EQ(Send(100), "-1") << "from before it";
  receiver_.Report(36, "1");
  EXPECT_EQ(Send(100), "delta 37");

  receiver_.AskForKeyFrame();
  EXPECT_EQ(Send(100), "key 38");
  EXPECT_EQ(Send(100), "delta 39");
  // 37 arrived, but key frame 38 and delta 39 did not, so delta frames can't build on 38 and a new
  // key frame is sent.
  receiver_.Report(37, "100");
  EXPECT_EQ(Send(100), "key 40") << "nothing follows from a lost one";
}

// Frames that are withheld keep what was confirmed for the next one.
TEST_F(VP8EncoderImplTest, TheNewestSixteenConfirmationsCount) {
  Start();
  Connect();
  int32_t number = 20;  // as if all before it had left
  // The number that leaves is taken from the record, so this hook can jump ahead. It holds number
  // by reference, which lets the test set it between pictures.
  vp8.coding = [&number](vid_codec_extra_t& record) {
    record.frame_id = number++;
    return VID_CODEC_OK;
  };
  EXPECT_EQ(Send(), "delta 20");
  vp8.TakeCalls();
  // Confirms 1 to 20, but only the last sixteen, 5 to 20, reach the encoder.
  receiver_.Report(1, std::string(20, '1'));
  now_ms += 2000;
  number = 30;
  EXPECT_EQ(Send(), "delta 30");  // the first period of reports begins
  EXPECT_EQ(vp8.TakeCalls(), "640x360 at 200 confirmed 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20");
  receiver_.Report(21, std::string(10, '1'));
  now_ms += 2000;
  number = 62;
  EXPECT_EQ(Send(), "delta 62");
  vp8.TakeCalls();
  // From now on there is a frame every 83 ms at most.
  receiver_.Report(31, std::string(10, '1'));
  // 30 ms and then 1 ms are too soon after the last frame, so both pictures are withheld while
  // reports for 31 to 60 come in. After another 100 ms a frame may leave again.
  EXPECT_EQ(Send(30), "-1");
  receiver_.Report(41, std::string(20, '1'));
  EXPECT_EQ(Send(1), "-1");
  receiver_.Report(61, "11");
  EXPECT_EQ(Send(100), "delta 63");
  // Sixteen numbers are handed over here too: 45 to 58, then 61 and 62.
  EXPECT_EQ(vp8.TakeCalls(),
            "640x360 at 200 confirmed 45 46 47 48 49 50 51 52 53 54 55 56 57 58 61 62");
}

TEST_F(VP8EncoderImplTest, TheEncoderMayTakeAFrameBackOrProposeASize) {
  Start();
  Connect();
  // Makes the encoder propose a move on the ladder of sizes: negative is smaller, positive is
  // larger.
  const auto step = [](int32_t value) {
    vp8.coding = [value](vid_codec_extra_t& record) {
      record.ladder_step = value;
      return VID_CODEC_OK;
    };
  };
  uint32_t number = 2;
  const struct {
    int width, height, step;
    // The ladder for 640 has the widths 640, 452, 320 and 226. From 640, -1 asks for 452 and -3
    // for 226; from 226, +2 asks for 452. Nothing is asked for beyond either end, nor for 400,
    // which isn't on the ladder.
    const char* asked;
  } kCases[] = {{640, 360, 1, ""},         {640, 360, -1, "452x254 "}, {640, 360, -3, "226x128 "},
                {452, 254, 1, "640x360 "}, {226, 128, -1, ""},         {226, 128, 2, "452x254 "},
                {400, 300, -1, ""}};
  for (const auto& c : kCases) {
    step(c.step);
    SetPicture(c.width, c.height);
    EXPECT_NE(Send(), "-1");
    EXPECT_EQ(std::exchange(asked_, ""), c.asked) << c.width << ' ' << c.step;
    // Each case uses one frame number. The seven cases take 2 to 8, so 8 is the confirmation still
    // to be passed on below.
    receiver_.Report(number++, "1");
  }
  vp8.TakeCalls();
  vp8.config_result = VID_CODEC_INVALID_PARAM;
  SetPicture(320, 180);
  // The failed change uses up neither the frame number nor the confirmation of 8; both serve the
  // next attempt.
  EXPECT_EQ(Send(), "-1");
  vp8.config_result = VID_CODEC_OK;
  EXPECT_EQ(Send(), "delta 9") << "tries again";
  EXPECT_EQ(vp8.TakeCalls(),
            "config 320x180 at 200, config 320x180 at 200, 320x180 at 200 confirmed 8");
  vp8.config_result = VID_CODEC_MEM_ERROR;
  SetPicture(400, 300);
  EXPECT_EQ(Send(), "-1");
  vp8.config_result = VID_CODEC_OK;
  // Back to the size that was last set with success, yet it is configured again: after a failed
  // change no size counts as set.
  SetPicture(320, 180);
  EXPECT_EQ(Send(), "delta 10");
  EXPECT_EQ(vp8.TakeCalls(), "config 400x300 at 200, config 320x180 at 200, 320x180 at 200")
      << "the old one is gone, too";

  vp8.coding = [](vid_codec_extra_t& record) {
    // The encoder gives the number back with the picture. Encode succeeds without delivering
    // anything, and the next frame is 11.
    --record.frame_id;
    record.frame_dropped = 1;
    return VID_CODEC_OK;
  };
  EXPECT_EQ(Send(), "-");
  vp8.coding = [](vid_codec_extra_t& record) {
    record.reference_kind = 4;
    return VID_CODEC_OK;
  };
  EXPECT_EQ(Send(), "special 11");
  vp8.coding = [](vid_codec_extra_t&) { return VID_CODEC_MEM_ERROR; };
  EXPECT_EQ(Send(), "-1");
  EXPECT_EQ(encoder_.SetFecMode(1, 300), kVcmError);
}

TEST_F(VP8EncoderImplTest, WhatIsTooLargeForAFullWayIsCodedAgain) {
  Start();
  Connect();
  uint32_t number = 1;
  for (; number < 20; ++number) {
    receiver_.Report(number, "1");
    ASSERT_EQ(Send(100), "delta " + std::to_string(number + 1));
  }
  // No more reports come, and the encoder can't become coarser at once.
  std::string codings;
  bool takes_back = false;
  vp8.coding = [&](vid_codec_extra_t& record) {
    // No ids come with the first coding of a picture here, one with the repeat, and that tells the
    // two apart.
    const bool again = record.ids_supplied == 1;
    // The first coding reports 40000 and is thus repeated, the second reports 2000 and is let go.
    record.frame_statistic = again ? 2000 : 40000;
    record.frame_dropped = !again && takes_back;
    // Taking a picture back also returns its number, so the repeat leaves with the number the
    // first coding had.
    record.frame_id -= record.frame_dropped;
    codings += again ? " again" : " coded";
    return VID_CODEC_OK;
  };
  const auto next_after_pause = [&] {
    std::string sent;
    // How many pictures are withheld first isn't fixed, so it goes on until one was coded twice,
    // for at most ten tries. Clearing codings each time leaves only the last picture's calls.
    for (int i = 0; i < 10 && !codings.ends_with("again"); ++i) {
      codings.clear();
      sent = Send(100);
    }
    return sent + std::exchange(codings, {});
  };
  const std::string first = next_after_pause();
  // Has to hold before the number is parsed, as substr and stoi throw on a text that is too short
  // or has no number.
  ASSERT_TRUE(first.starts_with("delta ")) << first;
  number = static_cast<uint32_t>(std::stoi(first.substr(6)));
  EXPECT_EQ(first, "delta " + std::to_string(number) + " coded again");
  takes_back = true;
  // The hook sees takes_back by reference. Pictures withheld in between take no number, so the
  // next is just one higher.
  EXPECT_EQ(next_after_pause(), "delta " + std::to_string(number + 1) + " coded again");
}

TEST_F(VP8EncoderImplTest, TheSecondStreamFollowsTheFirst) {
  BcManager::SetDualStreamMode(true);
  Start();
  EXPECT_EQ(Send(), "-622");
  EXPECT_EQ(Send(), "key 0+key 0");
  EXPECT_EQ(vp8.TakeCalls(), "640x360 key at 65, second 320x180 key");
  receiver_.Report(0, "1");
  EXPECT_EQ(Send(), "delta 1+delta 1");
  EXPECT_EQ(Send(), "delta 2+delta 2");
  EXPECT_EQ(Send(), "delta 3") << "only every second one";
  vp8.coding = [](vid_codec_extra_t& record) {
    // In this test only calls for the second stream supply ids, so just that one fails.
    return record.ids_supplied ? VID_CODEC_ERROR : VID_CODEC_OK;
  };
  EXPECT_EQ(Send(), "-1");
  // Encode returned the error, but the main stream's frame had been delivered before it.
  EXPECT_EQ(sent_, "delta 4") << "the main stream goes on";

  const Receiver weak;
  weak.manager->SetLowStreamRequest(1);
  weak.AskForFrameRate(5);
  encoder_.AddStream(2, weak.manager);
  vp8.coding = [](vid_codec_extra_t& record) {
    // The main stream sends a special frame while the second sends a key frame: the type is chosen
    // for each stream by itself.
    if (!record.ids_supplied) record.reference_kind = 4;
    return VID_CODEC_OK;
  };
  EXPECT_EQ(Send(200), "special 5+key 5") << "he can begin with it, whatever the others get";
}

// The one that somebody else got just before doesn't answer his request.
TEST_F(VP8EncoderImplTest, WhoeverComesToTheSecondStreamGetsAKeyPicture) {
  BcManager::SetDualStreamMode(true);
  const Receiver others[2];
  Start();
  for (uint32_t i : {0, 1}) encoder_.AddStream(2 + i, others[i].manager);
  const auto report = [&](uint32_t number) {
    for (const Receiver* receiver : {&receiver_, &others[0], &others[1]}) {
      receiver->Report(number, "1");
    }
  };
  // Of 21 pictures the first is withheld, so numbers 0 to 19 leave and the next one is 20. Reports
  // from all three receivers keep delta frames coming.
  for (int i = 0; i < 21; ++i) {
    Send(100);
    report(number_);
  }
  others[0].manager->SetLowStreamRequest(1);
  EXPECT_EQ(Send(100), "key 20+key 20");
  report(20);
  others[1].manager->SetLowStreamRequest(1);
  // The request of the second newcomer is met by a key frame on the second stream only; the main
  // stream stays with delta frames.
  EXPECT_EQ(Send(100), "delta 21+key 21");
  report(21);
  EXPECT_EQ(Send(100), "delta 22+delta 22");
}

// Or it would fill that way anew.
TEST_F(VP8EncoderImplTest, TheSecondStreamBecomesFinerSlowlyWhereItHadNoRoom) {
  BcManager::SetDualStreamMode(true);
  Start();
  SettableClock clock(now_ms);
  // This receiver has a clock of its own, so his request can expire at once while the encoder's
  // time stands still.
  const Receiver weak(&clock);
  weak.manager->SetLowStreamRequest(1);
  encoder_.AddStream(2, weak.manager);
  const auto send = [&](int frames) {
    for (int i = 0; i < frames; ++i) {
      Send(200);
      // Both must confirm, or frames would be held back for want of a confirmation.
      for (const Receiver* receiver : {&receiver_, &weak}) receiver->Report(number_, "1");
    }
    return vp8.second_quantiser;
  };
  EXPECT_EQ(send(20), 40) << "as the main stream";
  weak.AskForFrameRate(5);
  const int32_t coarse = send(4);
  // A higher quantiser is coarser: his wish for 5 frames a second brings it from 40 to over 100.
  EXPECT_GT(coarse, 100);
  clock.AdvanceMs(10000);  // he asks no longer
  const int32_t next = send(4);
  // Just after the request has expired it is still above 90; it comes down over many frames
  // instead of jumping back to 40.
  EXPECT_GT(next, 90);
  const int32_t later = send(20);
  EXPECT_LT(later, next);
  weak.AskForKeyFrame();
  Send(200);
  // A new request brings back at least the coarse value that was needed before. After 300 more
  // frames, a minute at 200 ms each, that is forgotten and the quantiser stays at 40.
  EXPECT_GE(vp8.second_quantiser, coarse) << sent_;
  EXPECT_EQ(send(300), 40);
  weak.AskForKeyFrame();
  EXPECT_EQ(send(1), 40) << "known no longer";
}

TEST_F(VP8EncoderImplTest, StandardModeSendsPlainFrames) {
  CustomCodecModeFlag = false;
  Start();
  // The very first picture leaves here, while custom mode answers it with -622.
  EXPECT_EQ(Send().substr(0, 4), "key ");
  EXPECT_EQ(vp8.TakeCalls(), "config 640x360 at 200, 640x360 key flags 192");
  const int16_t first_id = info_.vp8.picture_id;
  EXPECT_EQ(encoder_.setMaxBitrate(0), kVcmOk) << "no maximum";
  EXPECT_EQ(encoder_.setMaxBitrate(500), kVcmOk);
  EXPECT_EQ(encoder_.SetSendFecLevel(-1), kVcmOk);
  EXPECT_EQ(Send().substr(0, 6), "delta ");
  EXPECT_EQ(vp8.TakeCalls(), "config 640x360 at 500, 640x360 flags 192");
  // Picture ids have 15 bits, so 0x7FFF is followed by 0.
  EXPECT_EQ(info_.vp8.picture_id, (first_id + 1) & 0x7FFF);
  EXPECT_EQ(info_.vp8.temporal_index, 255);
  EXPECT_EQ(Send(66, kKeyFrame).substr(0, 4), "key ");
  vp8.bytes = 0;
  EXPECT_EQ(Send(), "-1") << "the encoder left it out";

  VideoEncoderStatistics statistics;
  EXPECT_EQ(encoder_.EncoderStatistics(&statistics), kVcmOk);
  // Key, delta, key and the picture left out make four calls, of which three delivered a frame.
  EXPECT_EQ(statistics.encode_calls, 4);
  EXPECT_EQ(statistics.delivered_frames, 3);
  EXPECT_EQ(statistics.largest_interval_ms, 66);

  // A 640x360 picture in I420 has 345600 bytes, far fewer than these 1048576.
  vp8.bytes = 1 << 20;  // more than the picture has
  EXPECT_EQ(Send().substr(0, 6), "delta ");
  EXPECT_EQ(bytes_, 2u << 20);
  vp8.bytes = 100;
  // The 2 MiB just sent take about 34 seconds at 500 kbit/s, so after 5 seconds this picture is
  // refused. After 5 more, one leaves as a key frame although that time isn't over.
  EXPECT_EQ(Send(5000), "-622") << "the last one took the rate of many seconds";
  EXPECT_EQ(Send(5000).substr(0, 4), "key ") << "but nobody waits that long for what comes now";
}

TEST_F(VP8EncoderImplTest, FeedbackChoosesReferences) {
  CustomCodecModeFlag = false;
  VideoCodec codec = Codec();
  codec.vp8.feedback_mode = true;
  Start(codec);
  encoder_.SetChannelParameters(0, 100);
  const auto flags = [this](const CodecSpecificInfoVP8& feedback) {
    CodecSpecificInfo info;
    info.codec_type = kVideoCodecVP8;
    info.vp8 = feedback;
    Send(66, kDeltaFrame, &info);
    const std::string calls = vp8.TakeCalls();
    // The flags are the last number in the log, after its last blank.
    return std::stoi(calls.substr(calls.rfind(' ')));
  };
  Send(66, kKeyFrame);
  const auto key_id = static_cast<uint64_t>(info_.vp8.picture_id);
  vp8.TakeCalls();
  constexpr int kPlain = 0xC2, kPlainFromGolden = 0xE0;
  EXPECT_EQ(flags({}), kPlain);
  // The picture after the key frame was a plain one; confirming it changes nothing.
  EXPECT_EQ(flags({.has_received_rpsi = true, .picture_id_rpsi = key_id + 1}), kPlain);
  // The key frame is confirmed: ALTREF is renewed from GOLDEN.
  EXPECT_EQ(flags({.has_received_rpsi = true, .picture_id_rpsi = key_id}), 0x100 + 0x61);
  EXPECT_EQ(flags({}), kPlainFromGolden);
  EXPECT_EQ(flags({.has_received_sli = true}), kPlainFromGolden + 1);
  // Pictures are 66 ms apart and the round trip was set to 100 ms, so this second loss report
  // comes too early for another refresh.
  EXPECT_EQ(flags({.has_received_sli = true}), 0x100 + 0x61) << "no refresh within a round trip";
}

// --- Its smaller parts ---

TEST(VP8FrameControl, NoSecondHasMoreFramesThanTheRate) {
  const struct {
    int frames;
    double frame_rate;
    int passed;
  } kCases[] = {{450, 15, 450}, {450, 12, 363}, {450, 10, 305}, {900, 15, 465}};
  // Pictures are offered over 30 seconds. 450 are 15 a second: a rate of 15 lets each pass, a rate
  // of 12 lets 363 pass, about 12.1 a second. 900 are 30 a second, and 465 of them pass at 15.
  for (const auto& c : kCases) {
    vid_codec_extra_t record = {};
    ReceiverFeedbackSet receivers;
    PictureControl pictures(&receivers, VP8FrameControl::kTraits);
    VP8FrameControl control(&record, &pictures);
    VideoCodec codec = Codec();
    control.Start(&codec);
    // Set after Start, so that nothing Start writes into the record can replace it.
    record.frame_rate = c.frame_rate;
    int passed = 0;
    for (int i = 0; i < c.frames; ++i) {
      // Multiplying before dividing keeps rounding from adding up: at 450 frames the times are 1,
      // 67, 134 and 201 ms.
      const auto now = static_cast<uint32_t>(1 + 30000 * i / c.frames);
      if (!control.IsDue(now)) continue;
      // Only pictures that are let through are recorded; the others must not delay the next.
      control.OnEncodeAttempt(now);
      ++passed;
    }
    EXPECT_EQ(passed, c.passed) << c.frame_rate;
  }
}

TEST(VP8FrameControl, Ladder) {
  const struct {
    VideoCodec codec;
    bool enabled;
    int frame_rate;
    std::vector<int32_t> widths;
    // Rates fall with the width by the square root of two, but not below 9: 15, 10.607, then 9
    // where halving would give 7.5. With the ladder on, the lowest rate is 0.6 of each, so 15
    // gives 9.
    std::vector<float> rates, lowest_rates;
  } kCases[] = {
      {Codec(), true, 15, {640, 452, 320, 226}, {15, 10.607f, 9, 9}, {9, 6.364f, 5.4f, 5.4f}},
      {Codec(320, 240, 90),
       true,
       15,
       {320, 226, 160, 114},
       {15, 10.607f, 9, 9},
       {9, 6.364f, 5.4f, 5.4f}},
      {Codec(1280, 720, 90), false, 30, {1280, 0, 0, 0}, {30, 0, 0, 0}, {6, 0, 0, 0}},
      {Codec(320, 240, 5), false, 5, {320, 0, 0, 0}, {5, 0, 0, 0}, {5, 0, 0, 0}}};
  for (const auto& c : kCases) {
    vid_codec_extra_t record = {};
    ReceiverFeedbackSet receivers;
    VideoCodec codec = c.codec;
    PictureControl pictures(&receivers, VP8FrameControl::kTraits);
    // The control object is gone after this line; its results stay in the record and in codec,
    // whose frame rate Start may lower, for example from 90 to 15.
    VP8FrameControl(&record, &pictures).Start(&codec);
    EXPECT_EQ(codec.max_frame_rate, c.frame_rate);
    EXPECT_EQ(record.ladder_enabled, c.enabled);
    for (size_t i = 0; i < 4; ++i) {
      EXPECT_EQ(record.ladder_widths[i], c.widths[i]);
      EXPECT_NEAR(record.ladder_frame_rates[i], c.rates[i], 0.001);
      EXPECT_NEAR(record.ladder_min_frame_rates[i], c.lowest_rates[i], 0.001);
    }
  }
}

TEST(TemporalLayersTest, PatternsAndRates) {
  const struct {
    int layers;
    // The rates are running totals: for two layers, 300 is the lower layer alone and 500 both
    // together.
    std::string ids, syncs, rates;
  } kCases[] = {{2, "010101010", "110000000", "300 500 "},
                {3, "021202120", "111000000", "200 300 500 "},
                {4, "032313230", "111111010", "125 200 300 500 "}};
  for (const auto& c : kCases) {
    const std::unique_ptr<TemporalLayers> layers = TemporalLayersFactory().Create(c.layers, 9);
    vid_codec_enc_cfg_t config = {};
    layers->SetLayerRates(500, &config);
    std::string ids, syncs, rates;
    for (int i = 0; i < 9; ++i) {
      CodecSpecificInfoVP8 info;
      layers->FlagsForFrame();
      layers->FillCodecInfo(i == 0, static_cast<uint32_t>(3000 * (i + 1)), &info);
      ids += std::to_string(info.temporal_index);
      syncs += std::to_string(info.layer_sync);
      // The table in the encoder's configuration repeats after ts_periodicity pictures and has to
      // name the same layer as the info sent with the picture.
      EXPECT_EQ(config.ts_layer_id[static_cast<uint32_t>(i) % config.ts_periodicity],
                info.temporal_index);
    }
    for (int i = 0; i < c.layers; ++i) rates += std::to_string(config.ts_target_bitrate[i]) + " ";
    EXPECT_EQ(ids, c.ids);
    EXPECT_EQ(syncs, c.syncs);
    EXPECT_EQ(rates, c.rates);
  }
}

TEST(YuvTestInputTest, CutsPicturesOutOfTheFile) {
  const auto write = [](const std::string& path, int bytes) {
    std::FILE* const file = std::fopen(path.c_str(), "wb");
    // Each byte equals its offset in the file, modulo 256, so the samples expected below can be
    // worked out from their position.
    for (int i = 0; i < bytes; ++i) std::fputc(i, file);
    std::fclose(file);
  };
  // 48 luma bytes for 8x6, and 12 for each chroma plane.
  constexpr int kPictureBytes = 72;
  // The process id keeps test runs in parallel from writing to the same file.
  const std::string clip = testing::TempDir() + "./" + std::to_string(getpid()) + "_clip";
  const std::string path = clip + "_8x6.yuv";
  const std::string unsized = clip + ".yuv";
  write(path, 2 * kPictureBytes + 10);  // and a piece of a third
  write(unsized, kPictureBytes);

  using Result = YuvTestInput::Result;
  YuvTestInput input;
  I420VideoFrame picture;
  // The size is read from the file's name; without one the input stays off.
  input.Start(unsized.c_str());
  EXPECT_EQ(input.Read(8, 6, &picture), Result::kOff);
  input.Start(path.c_str());
  EXPECT_EQ(input.Read(8, 6, &picture), Result::kRead);
  EXPECT_EQ(picture.Buffer(kVPlane)[11], 71);
  EXPECT_EQ(input.Read(4, 4, &picture), Result::kRead);
  // The smaller picture is cut out from column 2 and row 0. Its fifth luma sample begins the
  // second row: 72 for the first picture, 8 for a row, 2 for the left edge. In chroma the edge is
  // half as far, at 1.
  EXPECT_EQ(picture.Buffer(kYPlane)[4], kPictureBytes + 8 + 2);
  EXPECT_EQ(picture.Buffer(kUPlane)[0], kPictureBytes + 48 + 1);
  // Only 10 bytes of a third picture are left, so reading starts again with the first.
  EXPECT_EQ(input.Read(8, 6, &picture), Result::kBegunAnew);
  EXPECT_EQ(picture.Buffer(kYPlane)[47], 47);
  EXPECT_EQ(input.Read(10, 6, &picture), Result::kTooLarge);
  // A request larger than the file's pictures has switched the input off, so even the right size
  // gets nothing now.
  EXPECT_EQ(input.Read(8, 6, &picture), Result::kOff);

  // One byte short of a single picture: there is nothing to begin anew with, so the input turns
  // off.
  write(path, kPictureBytes - 1);
  input.Start(path.c_str());
  EXPECT_EQ(input.Read(8, 6, &picture), Result::kOff);
  std::remove(path.c_str());
  std::remove(unsized.c_str());
}

}  // namespace
}  // namespace OrvanRTC
