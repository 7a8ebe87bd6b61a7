// Whole streams: every picture that is sent has to come out of the decoder as the encoder has it.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "tools/vp8_judge/session.h"
#include "vp8/encoder/control/frame_driver.h"
#include "vp8/encoder/search/encoder_kernels.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Codes whole drawn clips through a session, which also decodes each picture and reports whether
// both sides agree. On that basis the tests look at key frames, losses, new sizes, failed frames,
// speed classes, processor kernels, the denoiser, bitrate and motion search. Most follow one
// pattern: fill in the settings, open a session, then code picture by picture. Where prediction
// relies on confirmed pictures, ids have to be acknowledged between them, and values in the
// session's extra data have to be set before the picture they are for. Measurements are often
// taken only from the later pictures, once the encoder has settled.
constexpr uint32_t kFrameIds = VID_CODEC_FRAME_ID_MODE;
constexpr uint32_t kFrameIdsAndSizes = VID_CODEC_FRAME_ID_MODE | VID_CODEC_RESIZE_INTER_FRAMES;
// What a call without layers asks for.
constexpr uint32_t kKeepOthers = VP8_EFLAG_NO_UPDATE_GOLDEN | VP8_EFLAG_NO_UPDATE_ALTREF;

TEST(Vp8Encoder, StandardModeHasKeyFramesInTimeAndDecodesExactly) {
  for (const int noise : {0, 1}) {
    SCOPED_TRACE(noise);
    Vp8Settings settings(640, 360);
    settings.noise_sensitivity = noise;
    settings.config.kf_max_dist = 10;
    Vp8Session session(settings);
    const DrawnClip clip("pan", 640, 360);
    for (int i = 0; i < 100; ++i) {
      const Vp8Outcome outcome = session.Code(clip.Draw(i));
      ASSERT_TRUE(outcome.equal) << i;
      ASSERT_EQ(outcome.key_frame, i % 10 == 0) << i;
      if (!outcome.key_frame) continue;
      // After three bytes of frame tag come the start code 9d 01 2a and the size, low byte first:
      // 0x0280 is 640 and 0x0168 is 360.
      const std::vector<uint8_t> start(outcome.bytes.begin() + 3, outcome.bytes.begin() + 10);
      ASSERT_EQ(start, (std::vector<uint8_t>{0x9d, 0x01, 0x2a, 0x80, 0x02, 0x68, 0x01}));
    }
  }
}

TEST(Vp8Encoder, InStandardModeALostPictureHarmsNoOther) {
  Vp8Settings settings(320, 240);
  settings.config.kf_max_dist = 20;
  Vp8Session session(settings);
  const DrawnClip clip("pan", 320, 240);
  for (int i = 0; i < 40; ++i) {
    // Within each 20 pictures the numbers 2, 5, 8, 11, 14 and 17 are lost, so never a key frame,
    // which is number 0.
    const bool lost = i % 20 % 3 == 2;
    const Vp8Outcome outcome = session.Code(clip.Draw(i), kKeepOthers, lost);
    // The flag is what permits the losses: with golden and altref kept, a picture between key
    // frames may be marked droppable only if no later one is predicted from it.
    ASSERT_EQ((outcome.packet_flags & VID_FRAME_IS_DROPPABLE) != 0, !outcome.key_frame) << i;
    ASSERT_TRUE(lost || outcome.equal) << i;
  }
}

// The settings that no call uses, each with one that does.
TEST(Vp8Encoder, EverySettingDecodesExactly) {
  struct Case {
    const char* name;
    void (*change)(Vp8Settings*);
  };
  const Case cases[] = {
      {"four partitions, similarity, sharpness",
       [](Vp8Settings* s) {
         s->token_partitions = 2;
         s->cpu_used = 0;
       }},
      {"resilient, with refreshed background",
       [](Vp8Settings* s) { s->config.g_error_resilient_mode = 1; }},
      {"independent partitions",
       [](Vp8Settings* s) {
         s->config.g_error_resilient_mode = 3;
         s->token_partitions = 3;
       }},
      {"version 1", [](Vp8Settings* s) { s->config.g_profile = 1; }},
      {"version 2", [](Vp8Settings* s) { s->config.g_profile = 2; }},
      {"version 3", [](Vp8Settings* s) { s->config.g_profile = 3; }},
      {"split vectors", [](Vp8Settings* s) { s->cpu_used = -1; }},
      {"thorough decisions",
       [](Vp8Settings* s) {
         s->cpu_used = -3;
         s->noise_sensitivity = 3;
       }},
      {"simple loop filter", [](Vp8Settings* s) { s->cpu_used = -14; }},
      {"three layers",
       [](Vp8Settings* s) {
         vid_codec_enc_cfg_t& config = s->config;
         config.g_error_resilient_mode = 1;
         config.ts_number_layers = 3;
         config.ts_periodicity = 4;
         // Over four pictures the ids 0, 2, 1, 2 give the lowest layer one picture, the two lower
         // ones two and all three four, which is just what the decimators 4, 2 and 1 say. The
         // rates include those of the layers below, so they have to rise.
         const uint32_t rates[] = {100, 150, 250}, decimators[] = {4, 2, 1}, ids[] = {0, 2, 1, 2};
         std::copy_n(rates, 3, config.ts_target_bitrate);
         std::copy_n(decimators, 3, config.ts_rate_decimator);
         std::copy_n(ids, 4, config.ts_layer_id);
       }},
      {"dropping", [](Vp8Settings* s) {
         s->config.rc_dropframe_thresh = 60;
         s->config.rc_target_kbps = 20;
         s->config.rc_resize_allowed = 1;
         s->config.kf_max_dist = 7;
       }}};
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    for (const char* const name : {"pan", "noise"}) {
      Vp8Settings settings(176, 144);
      // Has to happen before the session is opened, which starts the encoder with these settings.
      test.change(&settings);
      Vp8Session session(settings);
      const DrawnClip clip(name, 176, 144);
      for (int i = 0; i < 25; ++i) {
        const Vp8Outcome outcome = session.Code(clip.Draw(i));
        ASSERT_EQ(outcome.result, VID_CODEC_OK);
        // A dropped picture has no bytes and nothing to compare. It is the one excuse for not
        // being equal.
        ASSERT_TRUE(outcome.equal || outcome.bytes.empty()) << name << i;
      }
    }
  }
}

TEST(Vp8Encoder, TakesNewSizesWhileItRuns) {
  struct Size {
    int width, height;
  };
  // The first size is the one the session opens with. 162x130 and 318x238 are no multiples of 16,
  // so their last macroblocks are only partly covered by the picture.
  static constexpr Size kSizes[] = {{320, 240}, {640, 480},  {162, 130},
                                    {176, 144}, {1280, 720}, {318, 238}};
  for (const uint32_t flags : {uint32_t{VID_CODEC_STANDARD_MODE}, kFrameIds, kFrameIdsAndSizes}) {
    for (const uint32_t threads : {1u, 3u}) {
      Vp8Settings settings(kSizes[0].width, kSizes[0].height);
      settings.flags = flags;
      settings.config.g_threads = threads;
      Vp8Session session(settings);
      int changes = 0;
      for (const Size& size : kSizes) {
        SCOPED_TRACE(std::to_string(flags) + " " + std::to_string(threads) + " " +
                     std::to_string(size.width));
        vid_codec_enc_cfg_t config = session.Config();
        config.g_w = static_cast<uint32_t>(size.width);
        config.g_h = static_cast<uint32_t>(size.height);
        ASSERT_EQ(session.Configure(config), VID_CODEC_OK);
        vid_codec_control(session.Encoder(), VP8E_SET_NOISE_SENSITIVITY, changes % 3);
        const DrawnClip clip("pan", size.width, size.height);
        for (int i = 0; i < 20; ++i) {
          const Vp8Outcome outcome = session.Code(clip.Draw(i));
          ASSERT_EQ(outcome.result, VID_CODEC_OK);
          ASSERT_TRUE(outcome.equal || outcome.taken_back) << i;
          // The first picture of a stream has nothing to refer to. After that, only the mode that
          // resizes inter frames goes on from references of another size; the other two have to
          // start again with a key frame.
          const bool needs_key = changes == 0 || flags != kFrameIdsAndSizes;
          ASSERT_EQ(outcome.key_frame, i == 0 && needs_key) << i;
          session.Acknowledge(session.Extra().frame_id);
        }
        ++changes;
      }
    }
  }
}

// The encoder's references went blank twice, the receiver's never did.
TEST(Vp8Encoder, ASizeThatNobodySawLeavesNoTrace) {
  Vp8Settings settings(320, 240);
  settings.flags = kFrameIdsAndSizes;
  Vp8Session session(settings);
  const DrawnClip clip("pan", 320, 240);
  ASSERT_TRUE(session.Code(clip.Draw(0)).equal);
  const vid_codec_enc_cfg_t config = session.Config();
  vid_codec_enc_cfg_t other = config;
  other.g_w = 160;
  // No picture is coded between the two changes, so the decoder knows nothing of width 160 and
  // still holds picture 0 in full size.
  ASSERT_EQ(session.Configure(other), VID_CODEC_OK);
  ASSERT_EQ(session.Configure(config), VID_CODEC_OK);
  for (int i = 1; i < 4; ++i) ASSERT_TRUE(session.Code(clip.Draw(i)).equal) << i;
}

// Nobody has what it would have changed.
TEST(Vp8Encoder, AFrameThatDoesNotFitIsFollowedByAKeyFrame) {
  for (const uint32_t flags : {uint32_t{VID_CODEC_STANDARD_MODE}, kFrameIds}) {
    Vp8Settings settings(64, 48);
    settings.flags = flags;
    Vp8Session session(settings);
    const DrawnClip clip("cut", 64, 48);
    ASSERT_TRUE(session.Code(clip.Draw(0)).equal);
    for (int i = 0; i < 50; ++i) {
      vp8_comp& compressor = session.Compressor();
      // Copies the description of the last source, so that the same picture can be handed in
      // again. This goes past the session, so its decoder learns nothing of these attempts.
      const yv12_buffer_config source = *compressor.Source;
      ASSERT_EQ(vp8_receive_raw_frame(&compressor, 0, &source, 0, 1), 0);
      // Room for 5 to 24 bytes, of which the encoder is told one fewer. The last byte is a guard
      // and has to keep its 0xee, whatever the encoder tried to write.
      std::vector<uint8_t> room(5 + i % 20, 0xee);
      vp8_compressed_frame frame;
      ASSERT_EQ(vp8_get_compressed_data(&compressor, &frame, room.data(),
                                        room.data() + room.size() - 1, false),
                VID_CODEC_CORRUPT_FRAME);
      ASSERT_EQ(room.back(), 0xee);
    }
    const Vp8Outcome next = session.Code(clip.Draw(1));
    ASSERT_TRUE(next.equal && next.key_frame);
    ASSERT_TRUE(session.Code(clip.Draw(2)).equal);
  }
}

// No setting reaches the slower classes: improved quantiser, trellis, thorough key frames and, in
// the best one, exhaustive searches. Each has to spend fewer bits than the one before, for no less.
TEST(Vp8Encoder, SlowerClassesSpendBitsBetter) {
  const DrawnClip clip("pan", 176, 144);
  // Starting values that the first and fastest class can't fail; each later class is compared with
  // the one before it.
  size_t fewest = SIZE_MAX;
  double psnr = 0;
  for (const int speed_class : {2, 1, 0}) {
    Vp8Settings settings(176, 144);
    settings.flags = kFrameIds;
    settings.cpu_used = -3;
    Vp8Session session(settings);
    // Written straight into the compressor after the session has opened, before the first picture
    // is coded.
    session.Compressor().compressor_speed = speed_class;
    session.Compressor().working_speed = 1;
    vid_codec_extra_t& extra = session.Extra();
    size_t bytes = 0;
    for (int i = 0; i < 12; ++i) {
      // Ids, references and quantiser are given for every picture, and the bitrate is far above
      // need. So rate control has no say, and a difference in bytes comes from the decisions of
      // the class alone.
      extra.ids_supplied = 1;
      extra.frame_id = i;
      extra.last_ref_frame_id = i - 1;
      extra.ref2_frame_id = 0;
      extra.frame_quantiser = 40;
      extra.target_bitrate = 100000;
      const Vp8Outcome outcome = session.Code(clip.Draw(i));
      ASSERT_TRUE(outcome.equal) << speed_class << " " << i;
      bytes += outcome.bytes.size();
    }
    const double quality = LumaPsnr(clip.Draw(11), session.Reconstruction());
    EXPECT_LT(bytes, fewest) << speed_class;
    // Fewer bytes would be easy with worse pictures, so the last one may lose at most half a
    // decibel against the class before.
    EXPECT_GT(quality, psnr - 0.5) << speed_class;
    fewest = bytes;
    psnr = quality;
  }
}

// The picture may not depend on the processor.
TEST(Vp8Encoder, PlainAndBestKernelsGiveTheSameBytes) {
  const auto use_kernels = [](uint32_t caps) {
    vp8_rtcd_setup(caps);
    vp8_init_encoder_kernels(&vp8_kernels, vp8_cpu_features(caps));
  };
  // The usual setup runs first, as use_kernels is to replace what it chose.
  vp8_rtcd();
  vp8_encoder_rtcd();
  for (const int speed : {3, 4, 6}) {
    for (const int noise : {0, 2, 3}) {
      std::vector<uint8_t> streams[2];
      for (int run = 0; run < 2; ++run) {
        // Run 0 takes the plain kernels and run 1 the best that this processor has. In this order
        // the tables are left with the best ones for the tests that follow.
        use_kernels(run == 0 ? 0 : vp8_detect_simd_caps());
        Vp8Settings settings(200, 160);
        settings.flags = kFrameIds;
        settings.cpu_used = -speed;
        settings.noise_sensitivity = noise;
        Vp8Session session(settings);
        const DrawnClip clip("pan", 200, 160);
        for (int i = 0; i < 20; ++i) {
          const std::vector<uint8_t> bytes = session.Code(clip.Draw(i)).bytes;
          streams[run].insert(streams[run].end(), bytes.begin(), bytes.end());
        }
      }
      // Compared over all 20 pictures, since a deviation in one reference would carry on into
      // later ones.
      EXPECT_TRUE(streams[0] == streams[1]) << speed << " " << noise;
    }
  }
}

// `size` samples in each direction share their grain, as after a camera's own filter.
DrawnPicture WithNoise(const DrawnPicture& clean, int index, int size = 1) {
  DrawnPicture picture = clean;
  // Holds one row of grain, which lets the rows below take over values from the row above.
  std::vector<int> grain(static_cast<size_t>(clean.width));
  // Depends on the index alone: each picture has its own grain, and drawing the same one again
  // gives the same samples.
  uint32_t state = static_cast<uint32_t>(index) * 7919 + 1;
  uint8_t* sample = picture.plane[0].data();
  for (int y = 0; y < clean.height; ++y) {
    for (int x = 0; x < clean.width; ++x, ++sample) {
      int& g = grain[static_cast<size_t>(x)];
      if (x % size != 0) {
        // With size 2, column 1 takes the value of column 0. In odd rows column 0 draws nothing
        // and so keeps that of the row above, which makes blocks of 2x2. Column 0 never gets here,
        // so x - 1 stays in range.
        g = grain[static_cast<size_t>(x - 1)];
      } else if (y % size == 0) {
        // Four draws of 0 to 3 add up to 6 on average, so the grain lies between -6 and 6 around
        // zero, mostly near it. It is doubled when added to the sample.
        g = -6;
        for (int i = 0; i < 4; ++i) {
          state = state * 1664525 + 1013904223;
          g += static_cast<int>(state >> 30);
        }
      }
      *sample = static_cast<uint8_t>(std::clamp(*sample + 2 * g, 0, 255));
    }
  }
  return picture;
}

// A still scene under camera noise comes out nearer to the clean one than it went in, for fewer
// bits, however long confirmations take.
TEST(Vp8Encoder, DenoisesStillScenes) {
  const DrawnPicture clean = DrawnClip("still", 640, 360).Draw(0);
  for (const int delay : {1, 3}) {
    size_t bytes[2] = {};
    double psnr[2] = {};
    for (const int noise : {0, 1}) {
      Vp8Settings settings(640, 360);
      settings.flags = kFrameIds;
      settings.noise_sensitivity = noise;
      settings.config.rc_target_kbps = 50000;
      settings.config.rc_min_quantizer = 35;  // which is then held
      Vp8Session session(settings);
      session.Extra().adaptive_length = 0;  // predicted from confirmed pictures alone
      std::vector<int32_t> ids;
      for (int i = 0; i < 40; ++i) {
        // With a delay of 3, picture 0 is confirmed just before picture 3 is coded. The ids are
        // remembered as the encoder gave them.
        if (i >= delay) session.Acknowledge(ids[static_cast<size_t>(i - delay)]);
        const Vp8Outcome outcome = session.Code(WithNoise(clean, i));
        ids.push_back(session.Extra().frame_id);
        // Only the second half counts, when the denoiser has had 20 pictures to settle.
        if (i >= 20) bytes[noise] += outcome.bytes.size();
      }
      psnr[noise] = LumaPsnr(clean, session.Reconstruction());
    }
    EXPECT_LT(bytes[1], bytes[0] / 3) << delay;
    // The right side is the last picture as it went in. What comes out has to be nearer to the
    // clean scene than that.
    EXPECT_GT(psnr[1], LumaPsnr(clean, WithNoise(clean, 39))) << delay;
  }
}

// What moves or changes its light is no noise: it looks as it does without the denoiser for the
// same bits, predicted from the last pictures or from confirmed ones alone. Grain over it takes
// fewer.
TEST(Vp8Encoder, TakesOnlyTheGrainOutOfMovingScenes) {
  struct Case {
    const char* clip;
    int grain;  // samples that share theirs; 0: none
    int chain;
    double most_bytes;  // of those without the denoiser
  };
  constexpr Case kCases[] = {{"pan", 0, 0, 1.01},  {"pan", 0, 5, 1.01}, {"fade", 0, 0, 1.01},
                             {"fade", 0, 5, 1.01}, {"cut", 0, 5, 1.01}, {"pan", 1, 5, 0.8},
                             {"pan", 2, 5, 0.8}};
  constexpr int kDelay = 3;
  for (const Case& test : kCases) {
    size_t bytes[2] = {};
    double psnr[2] = {};
    for (const int noise : {0, 1}) {
      Vp8Settings settings(320, 240);
      settings.flags = kFrameIds;
      settings.noise_sensitivity = noise;
      settings.config.rc_target_kbps = 50000;
      settings.config.rc_min_quantizer = 25;  // which is then held
      Vp8Session session(settings);
      // 0 predicts from confirmed pictures alone, 5 also lets pictures follow on from unconfirmed
      // ones.
      session.Extra().adaptive_length = test.chain;
      const DrawnClip clip(test.clip, 320, 240);
      constexpr int kPictures = 40;
      for (int i = 0; i < kPictures; ++i) {
        if (i >= kDelay) session.Acknowledge(i - kDelay);
        const DrawnPicture picture = clip.Draw(i);
        bytes[noise] +=
            session.Code(test.grain ? WithNoise(picture, i, test.grain) : picture).bytes.size();
        // Measured against the picture without grain, also where grain was coded, and averaged
        // over the clip. So detail that the denoiser smears counts against it.
        psnr[noise] += LumaPsnr(picture, session.Reconstruction()) / kPictures;
      }
    }
    EXPECT_LT(static_cast<double>(bytes[1]), test.most_bytes * static_cast<double>(bytes[0]))
        << test.clip << " " << test.grain << " " << test.chain;
    EXPECT_GT(psnr[1], psnr[0] - 0.1) << test.clip << " " << test.grain << " " << test.chain;
  }
}

// It becomes clear all the same, also where the link is narrow.
TEST(Vp8Encoder, AStillSceneCostsNextToNothing) {
  const DrawnPicture picture = DrawnClip("still", 640, 360).Draw(0);
  for (const int kbps : {100, 300}) {
    Vp8Settings settings(640, 360);
    settings.flags = kFrameIds;
    settings.config.rc_target_kbps = static_cast<uint32_t>(kbps);
    Vp8Session session(settings);
    vid_codec_extra_t& extra = session.Extra();
    // With the highest and the lowest rate equal, the frame rate can't be lowered to save bits.
    extra.ladder_frame_rates[0] = extra.ladder_min_frame_rates[0] = 15;
    size_t last_second = 0;
    double psnr = 0;
    for (int i = 0; i < 165; ++i) {
      const Vp8Outcome outcome = session.Code(picture);
      // The receiver doesn't have it, so it is neither confirmed nor counted, and the quality
      // stays that of the last picture sent.
      if (outcome.taken_back) continue;
      session.Acknowledge(extra.frame_id);
      psnr = LumaPsnr(picture, session.Reconstruction());
      // Pictures 150 to 164 are the eleventh second at 15 a second; together they may take 50000
      // bits.
      if (i >= 150) last_second += outcome.bytes.size();
    }
    EXPECT_LT(last_second * 8, 50000u) << kbps;
    EXPECT_GT(psnr, 45) << kbps;
  }
}

// A little above the rate of the coarsest pictures there are no fewer of them.
TEST(Vp8Encoder, PicturesOfANarrowWayAreCoarseRatherThanFew) {
  const struct {
    int width, height, kbps;
  } cases[] = {{640, 360, 90}, {640, 360, 110}, {640, 360, 130}, {320, 180, 30}};
  for (const auto& [width, height, kbps] : cases) {
    const DrawnClip clip("pan", width, height);
    Vp8Settings settings(width, height);
    settings.flags = kFrameIds;
    settings.config.rc_target_kbps = static_cast<uint32_t>(kbps);
    Vp8Session session(settings);
    int sent = 0;
    for (int i = 0; i < 90; ++i) {
      const bool taken_back = session.Code(clip.Draw(i)).taken_back;
      if (!taken_back) session.Acknowledge(session.Extra().frame_id);
      // The first 45 pictures are left for the rate to settle. Of the 45 after them at least 39
      // have to be sent.
      sent += i >= 45 && !taken_back;
    }
    EXPECT_GT(sent, 38) << width << " " << kbps;
  }
}

// The noise on it changes, the wall doesn't.
TEST(Vp8Encoder, APlainWallIsPredictedFromTheLastPicture) {
  DrawnPicture wall(320, 240);
  for (auto& plane : wall.plane) std::fill(plane.begin(), plane.end(), uint8_t{140});
  for (const int speed : {4, 6}) {
    for (const int quantiser : {40, 100}) {
      Vp8Settings settings(320, 240);
      settings.flags = kFrameIds;
      settings.cpu_used = -speed;
      Vp8Session session(settings);
      vid_codec_extra_t& extra = session.Extra();
      extra.ids_supplied = 1;
      for (int i = 0; i < 10; ++i) {
        extra.frame_id = i;
        // Names the picture just before as the reference, so there is a nearly equal one to
        // predict from. A flat block is also cheap to predict from its own neighbours, and that
        // choice has to stay below 10 percent.
        extra.last_ref_frame_id = i - 1;
        extra.frame_quantiser = quantiser;
        session.Code(WithNoise(wall, i));
      }
      EXPECT_LT(session.Compressor().percent_intra, 10) << speed << " " << quantiser;
    }
  }
}

// Over a sweep by 3.25 samples a picture, nearly every macroblock says just that.
TEST(Vp8Encoder, FindsTheVectorOfASweep) {
  // Drawn so large that a quarter of a sample is a whole one there.
  constexpr int kWidth = 320, kHeight = 192;
  const DrawnPicture wide = DrawnClip("still", 4 * (kWidth + 40), 4 * kHeight).Draw(0);
  const auto sweep = [&wide](int index) {
    DrawnPicture picture(kWidth, kHeight);
    for (int row = 0; row < kHeight; ++row) {
      for (int x = 0; x < kWidth; ++x) {
        int sum = 0;
        for (int i = 0; i < 4; ++i) {
          for (int j = 0; j < 4; ++j) {
            // Each sample is the mean of 4x4 large ones, and 13 large samples a picture are 3.25
            // small ones. The 40 spare columns make the drawing 1440 wide; the farthest column
            // read, for picture 7, is 4 * 319 + 91 + 3 = 1370.
            sum += wide.plane[0][static_cast<size_t>(4 * row + i) * wide.width + 4 * x +
                                 13 * index + j];
          }
        }
        picture.plane[0][static_cast<size_t>(row) * kWidth + x] = static_cast<uint8_t>(sum / 16);
      }
    }
    std::fill(picture.plane[1].begin(), picture.plane[1].end(), uint8_t{128});
    std::fill(picture.plane[2].begin(), picture.plane[2].end(), uint8_t{128});
    return picture;
  };
  for (const int speed : {3, 4, 6}) {
    Vp8Settings settings(kWidth, kHeight);
    settings.flags = kFrameIds;
    settings.cpu_used = -speed;
    settings.config.rc_target_kbps = 2000;
    Vp8Session session(settings);
    for (int i = 0; i < 8; ++i) {
      ASSERT_TRUE(session.Code(sweep(i)).equal);
      session.Acknowledge(session.Extra().frame_id);
    }
    const vp8_common& cm = session.Compressor().common;
    int hits = 0;
    for (int row = 0; row < cm.mb_rows; ++row) {
      for (int column = 0; column < cm.mb_cols; ++column) {
        // Rows are mode_info_stride apart, which is not the same as mb_cols, so the row offset has
        // to use the stride.
        const vp8_mode_info& info = cm.mode_info[row * cm.mode_info_stride + column];
        // Vectors are row first and count eighths of a sample, so 3.25 samples are 26. The sign is
        // positive because the scene moves to the left: what is shown now was farther right in the
        // last picture.
        hits += info.ref_frame == LAST_FRAME && info.mv == vp8_mv{0, 26};
      }
    }
    // More than 216 of the 20 * 12 = 240 macroblocks. The rest allows for the right edge, where
    // new parts of the scene come in.
    EXPECT_GT(hits, cm.mb_count * 9 / 10) << speed;
  }
}

}  // namespace
}  // namespace OrvanRTC
