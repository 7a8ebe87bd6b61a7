// Which frame builds on which, and what the network's word does to it.
#include <gtest/gtest.h>

#include <cstdint>
#include <random>
#include <vector>

#include "tests/modules/video_coding/codecs/filmed_pictures.h"
#include "tools/vp8_judge/session.h"

namespace OrvanRTC {
namespace {

constexpr int kSize = 64;

class Vp8FrameIds : public testing::Test {
 protected:
  static Vp8Settings Settings() {
    Vp8Settings settings(kSize, kSize);
    settings.flags = VID_CODEC_FRAME_ID_MODE;
    return settings;
  }
  // A rate at which nothing is taken back.
  Vp8FrameIds() : session(Settings()), clip("still", kSize, kSize) {
    session.Extra().target_bitrate = 5000;
  }

  Vp8Outcome Code() {
    const Vp8Outcome outcome = session.Code(clip.Draw(0));
    EXPECT_TRUE(outcome.equal);
    return outcome;
  }
  int Distance() { return session.Extra().frame_id - session.Extra().last_ref_frame_id; }

  Vp8Session session;
  DrawnClip clip;
};

TEST_F(Vp8FrameIds, WithoutAcknowledgementsEverySixthFrameReturnsToTheKeyFrame) {
  std::vector<int> key_frames;
  for (int i = 0; i < 520; ++i) {
    if (Code().key_frame) {
      key_frames.push_back(session.Extra().frame_id);
    } else if (i <= 25) {
      EXPECT_EQ(Distance(), i % 6 == 0 ? i : 1) << i;
    }
    ASSERT_EQ(session.Extra().frame_id, i);
  }
  EXPECT_EQ(key_frames, (std::vector<int>{0, 257, 514}));
}

TEST_F(Vp8FrameIds, AcknowledgementsMoveTheReferencesOn) {
  for (int i = 0; i < 300; ++i) {
    if (i >= 3) session.Acknowledge(i - 3);
    ASSERT_EQ(Code().key_frame, i == 0) << i;
    if (i == 0) continue;
    EXPECT_EQ(Distance(), i % 6 == 0 ? 3 : 1) << i;
    EXPECT_EQ(session.Extra().ref2_frame_id, (i - 3) / 64 * 64 * (i >= 3)) << i;
  }
}

TEST_F(Vp8FrameIds, TheCallersIdsAreFollowedAsFarAsTheyExist) {
  vid_codec_extra_t& extra = session.Extra();
  extra.ids_supplied = 1;
  const struct {
    int id, last, second, quantiser;
    int expected_last, coded_quantiser;
  } cases[] = {
      {100, 0, 100, 120, 100, 127},  // the first frame is a key frame
      {101, 100, 100, 20, 100, 30}, {103, 101, 100, 20, 101, 30},
      {105, 104, 100, 20, 103, 30},  // 104 was never coded here
      {500, 499, 300, 20, 500, 30},  // all others are too far away: a key frame
  };
  for (const auto& test : cases) {
    extra.frame_id = test.id;
    extra.last_ref_frame_id = test.last;
    extra.ref2_frame_id = test.second;
    extra.frame_quantiser = test.quantiser;
    Code();
    EXPECT_EQ(extra.last_ref_frame_id, test.expected_last) << test.id;
    EXPECT_LE(extra.ref2_frame_id, extra.last_ref_frame_id) << test.id;
    EXPECT_EQ(extra.frame_quantiser, test.coded_quantiser) << test.id;
  }
}

TEST_F(Vp8FrameIds, APictureThatIsCodedAgainTakesTheFirstOnesPlace) {
  const DrawnClip pan("pan", kSize, kSize);
  vid_codec_extra_t& extra = session.Extra();
  for (int i = 0; i < 12; ++i) {
    if (i > 0) session.Acknowledge(i - 1);
    session.Code(pan.Draw(i), 0, i > 0);
    if (i == 0) continue;
    extra.ids_supplied = 1;
    extra.frame_quantiser = 70;
    EXPECT_TRUE(session.Code(pan.Draw(i)).equal) << i;
    extra.ids_supplied = 0;
    EXPECT_EQ(extra.frame_id, i);
    EXPECT_EQ(extra.frame_quantiser, 80);
    EXPECT_EQ(Distance(), 1);
  }
}

// On a narrow way a page becomes sharp within a few pictures, none of which is large, and what is
// written on it is there at once.
TEST(Vp8FrameIdsInPart, AStillPictureBecomesFinePartByPart) {
  constexpr int32_t kCoarse = 110, kFine = 20;
  DrawnPicture page = DrawnClip("still", 320, 240).Draw(0);
  Vp8Settings settings(320, 240);
  settings.flags = VID_CODEC_FRAME_ID_MODE;
  Vp8Session session(settings);
  vid_codec_extra_t& extra = session.Extra();
  extra.ids_supplied = 1;
  extra.frame_quantiser = kCoarse;
  session.Code(page);

  const auto code = [&](int32_t part_percent) {
    extra.frame_quantiser = kFine;
    extra.part_percent = part_percent;
    const Vp8Outcome outcome = session.Code(page, 0, part_percent == 0);
    EXPECT_TRUE(outcome.equal || part_percent == 0);
    return outcome.bytes.size();
  };
  const auto begin_next = [&] { extra.last_ref_frame_id = extra.frame_id++; };
  const double coarse = LumaPsnr(page, session.Reconstruction());
  begin_next();
  const size_t whole = code(0);
  const double fine = LumaPsnr(page, session.Reconstruction());
  EXPECT_GT(fine, coarse + 6);
  for (int i = 0; i < 8; ++i) {
    EXPECT_LT(code(33), whole / 2) << i;
    begin_next();
    code(0);
  }
  code(33);
  EXPECT_GT(LumaPsnr(page, session.Reconstruction()), fine - 1);

  begin_next();
  // Black letters with white edges all over the upper half.
  const size_t half = 320 * 120;
  for (size_t i = 0; i < half; ++i) page.plane[0][i] = i % 16 < 5 ? 235 : 16;
  code(0);
  code(10);
  const DrawnPicture seen = session.Reconstruction();
  for (size_t letter = 320 * 8; letter < half; letter += 16) {
    ASSERT_GT(seen.plane[0][letter + 2], seen.plane[0][letter + 10] + 100) << letter;
  }
}

// Acknowledgements come late and half the frames never arrive. What comes out of the decoder is
// right all the same, and the stream goes on without key frames.
TEST(Vp8FrameIdsUnderLoss, NoReceiverShowsAWrongPicture) {
  struct Case {
    int loss_percent, pictures_per_size;
    int most_key_frames;
  };
  // After five pictures in another size receivers may not have seen that size at all.
  for (const Case& test : {Case{20, 1000, 1}, {50, 1000, 2}, {20, 25, 2}, {50, 5, 60}}) {
    Vp8Settings settings(160, 128);
    settings.flags = VID_CODEC_FRAME_ID_MODE | VID_CODEC_RESIZE_INTER_FRAMES;
    settings.noise_sensitivity = 1;
    Vp8Session session(settings);
    const DrawnClip clips[2] = {{"pan", 160, 128}, {"pan", 96, 80}};
    std::mt19937 random(1);
    std::vector<int> received;  // ids by picture, -1 for none
    int key_frames = 0, shown = 0;
    for (int i = 0; i < 300; ++i) {
      const DrawnPicture picture = clips[i / test.pictures_per_size % 2].Draw(i);
      vid_codec_enc_cfg_t config = session.Config();
      config.g_w = static_cast<uint32_t>(picture.width);
      config.g_h = static_cast<uint32_t>(picture.height);
      if (i > 0 && i % test.pictures_per_size == 0) session.Configure(config);
      if (i >= 5 && received[i - 5] >= 0) session.Acknowledge(received[i - 5]);
      const bool lost = i > 0 && static_cast<int>(random() % 100) < test.loss_percent;
      const Vp8Outcome outcome = session.Code(picture, 0, lost);
      ASSERT_EQ(outcome.equal, outcome.decoded) << test.loss_percent << " " << i;
      received.push_back(outcome.decoded ? session.Extra().frame_id : -1);
      key_frames += outcome.key_frame;
      shown += outcome.decoded;
    }
    EXPECT_LE(key_frames, test.most_key_frames) << test.loss_percent;
    EXPECT_GT(shown, (100 - test.loss_percent) / 2) << test.loss_percent;
  }
}

class Vp8FrameIdsOfAPage : public testing::Test {
 protected:
  static constexpr int kWidth = 640, kHeight = 360;
  static Vp8Settings Settings() {
    Vp8Settings settings(kWidth, kHeight);
    settings.flags = VID_CODEC_FRAME_ID_MODE;
    return settings;
  }
  Vp8FrameIdsOfAPage() : session(Settings()) { session.Extra().target_bitrate = 1000; }

  size_t Code(int page) { return session.Code(PageOfText(kWidth, kHeight, page)).bytes.size(); }

  Vp8Session session;
};

// While others take a small stream nothing builds on every second picture. Were it finer than what
// it builds on, a page that stands still would be coded again each time.
TEST_F(Vp8FrameIdsOfAPage, SoonTakeNothingBesideASmallStream) {
  for (int i = 0; i < 100; ++i) {
    if (i > 0) session.Acknowledge(session.Extra().frame_id);
    session.Extra().skip_second_stream = i % 2;
    EXPECT_LT(Code(0), i < 80 ? 50000U : 500U) << i;
  }
}

// Then the pictures would become smaller, on which nobody can read it.
TEST_F(Vp8FrameIdsOfAPage, ATurnedOneDoesNotMoveUntilItIsConfirmed) {
  for (int i = 0; i < 10; ++i) {
    if (i > 0) session.Acknowledge(session.Extra().frame_id);
    Code(0);
  }
  session.Extra().adaptive_length = 0;
  for (int i = 0; i < 20; ++i) Code(1);
  EXPECT_LT(session.Compressor().moving_frames, 5);
}

TEST_F(Vp8FrameIds, TakesBackTwoOversizedFramesInARow) {
  const DrawnClip noise("noise", kSize, kSize);
  Code();
  session.Extra().target_bitrate = 50;
  std::vector<int> ids, drops;
  for (int i = 20; i < 23; ++i) {
    session.Compressor().rc.buffer_level = 100000;
    session.Code(noise.Draw(i));
    ids.push_back(session.Extra().frame_id);
    drops.push_back(session.Extra().frame_dropped);
  }
  EXPECT_EQ(drops, (std::vector<int>{1, 2, 0}));
  EXPECT_EQ(ids, (std::vector<int>{0, 0, 1}));
  // What was taken back left nothing behind.
  session.Extra().target_bitrate = 5000;
  for (int i = 0; i < 5; ++i) Code();
}

}  // namespace
}  // namespace OrvanRTC
