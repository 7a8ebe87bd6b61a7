// Bits, frame rates and settings, by their numbers.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <vector>

#include "tools/vp8_judge/session.h"
#include "vp8/encoder/control/adaptation.h"
#include "vp8/encoder/control/rate_control.h"
#include "vp8/encoder/stream/tokenize.h"
#include "vp8/encoder/stream/tree_coding.h"

namespace OrvanRTC {
namespace {

// An encoder at 256 kbit/s and 15 pictures a second, which has coded some.
class Vp8RateControl : public testing::Test {
 protected:
  // 17066 bits for each picture, as the division drops the fraction.
  static constexpr int kBandwidth = 256000 / 15;

  // With the level at its optimum the buffer asks for no correction, and a count of 100 puts the
  // encoder past its first picture. Tests that want another state set it themselves.
  Vp8RateControl() : session(Settings()), cpi(session.Compressor()) {
    cpi.common.frame_count = 100;
    cpi.rc.per_frame_bandwidth = kBandwidth;
    cpi.rc.buffer_level = cpi.rc.bits_off_target = cpi.rc.optimal_buffer_level;
  }
  // Static, because it is called while the members are still being constructed.
  static Vp8Settings Settings() {
    Vp8Settings settings(320, 240);
    settings.flags = VID_CODEC_FRAME_ID_MODE;
    settings.config.g_timebase = {1, 15};
    return settings;
  }

  // Has to be declared before cpi, which is bound to the compressor inside it.
  Vp8Session session;
  vp8_comp& cpi;
};

// The very first key frame gets 42665 bits, two and a half times 17066. A later one, 30 pictures
// after the last and with an average index of 60, gets three times as much as an ordinary picture,
// 51198.
TEST_F(Vp8RateControl, GivesFramesTheirTargets) {
  cpi.common.frame_count = 0;
  vp8_calc_iframe_target_size(&cpi);
  EXPECT_EQ(cpi.rc.this_frame_target, 42665);

  cpi.common.frame_count = 100;
  cpi.frames_since_key = 30;
  cpi.rc.normal_average_q = 60;
  vp8_calc_iframe_target_size(&cpi);
  EXPECT_EQ(cpi.rc.this_frame_target, 3 * kBandwidth);

  // A buffer that is 90 % full, then one that is 10 % full. Their level is also the optimal one, so
  // that nothing else steers.
  cpi.common.frame_type = VP8_INTER_FRAME;
  cpi.rc.maximum_buffer_size = 300000;
  // Half full, 150000 of 300000, is where the fullness neither adds nor takes. 270000 gives 19066
  // bits and 30000 gives 15066; the tolerance of 1 is for rounding.
  for (const auto& [level, more] : {std::pair{270000, 2000}, {30000, -2000}, {150000, 0}}) {
    cpi.rc.buffer_level = cpi.rc.bits_off_target = cpi.rc.optimal_buffer_level = level;
    vp8_calc_pframe_target_size(&cpi);
    EXPECT_NEAR(cpi.rc.this_frame_target, kBandwidth + more, 1) << level;
  }
}

TEST_F(Vp8RateControl, WhatAFrameTookTooMuchComesBack) {
  cpi.common.frame_type = VP8_INTER_FRAME;
  cpi.rc.maximum_buffer_size = 300000;
  cpi.rc.buffer_level = cpi.rc.bits_off_target = cpi.rc.optimal_buffer_level = 150000;
  cpi.rc.golden_overspend = 5000;
  cpi.rc.normal_bitrate_adjustment = 2000;
  // Each call pays back at most the 2000 of normal_bitrate_adjustment and lowers the debt, so 5000
  // is gone after three pictures: 15066, 15066, 16066, then the full 17066. The values only hold
  // in this order.
  for (const int less : {2000, 2000, 1000, 0}) {
    vp8_calc_pframe_target_size(&cpi);
    EXPECT_NEAR(cpi.rc.this_frame_target, kBandwidth - less, 1);
  }

  cpi.common.show_frame = true;
  cpi.rc.average_frame_bandwidth = kBandwidth;
  cpi.rc.projected_frame_size = 50000;
  // Both rounds add the 17066 bits that arrive in one picture's time, but only a picture that
  // stays is charged its 50000. The second round goes on from the first: 150000 becomes 167066,
  // then 134132.
  for (const auto& [taken_back, left] :
       {std::pair{true, 150000 + kBandwidth}, {false, 100000 + 2 * kBandwidth}}) {
    vp8_account_for_frame(&cpi, taken_back);
    EXPECT_EQ(cpi.rc.bits_off_target, left) << taken_back;
  }
}

TEST_F(Vp8RateControl, DistantReferencesTakeMoreBits) {
  cpi.common.frame_type = VP8_INTER_FRAME;
  // Neutral factors and the full range of 0 to 127 leave the index to the target and the distance
  // alone.
  cpi.rc.inter_factor = cpi.rc.key_factor = 1;
  cpi.rc.best_quality = 0;
  cpi.rc.worst_quality = cpi.rc.active_worst_quality = 127;
  cpi.common.frame_id = 105;
  // The current id stays 105 and the reference moves back from it: distance 1 is picture 104,
  // distance 5 is picture 100. A greater index means coarser pictures and fewer bits.
  const auto q_of = [this](int target, int distance) {
    cpi.common.last_ref_frame_id = 105 - distance;
    return vp8_regulate_q(&cpi, target);
  };
  for (const int target : {20000, 60000, 120000}) {
    // Five pictures back, a target buys as much as one smaller by the factor 1.6284 does from the
    // last picture: 20000 bits there are like 12281 here, so the index has to be higher for the
    // same size.
    EXPECT_EQ(q_of(target, 5), q_of(static_cast<int>(target / 1.6284), 1)) << target;
    EXPECT_GT(q_of(target, 5), q_of(target, 1)) << target;
  }
  // Targets that no index reaches widen the zero bins.
  EXPECT_EQ(q_of(1000, 1), 127);
  // The index has stopped at 127, the worst quality set above, so what is still too large has to
  // be saved by the wider zero bins.
  EXPECT_GT(cpi.mb.zbin_over_quant, 0);
}

TEST_F(Vp8RateControl, KeepsToTheRateOverTime) {
  const DrawnClip clip("pan", 320, 240);
  for (const uint32_t kbps : {100u, 250u}) {
    Vp8Settings settings(320, 240);
    settings.config.rc_target_kbps = kbps;
    settings.config.g_timebase = {1, 15};
    // Longer than the 150 pictures, so no key frame comes merely because it is due.
    settings.config.kf_max_dist = 1000;
    Vp8Session stream(settings);
    size_t bytes = 0;
    // Each drawing is shown four times, so the clip moves on only at every fourth picture. 150
    // pictures at 15 a second last ten seconds.
    for (int i = 0; i < 150; ++i) bytes += stream.Code(clip.Draw(i / 4)).bytes.size();
    // Bits divided by 10000 milliseconds are kbit/s. For 100 kbit/s that is 125000 bytes, give or
    // take 18750.
    EXPECT_NEAR(static_cast<double>(bytes) * 8 / 10000, kbps, kbps * 0.15);
  }
}

TEST_F(Vp8RateControl, KeyPicturesOfANarrowWayAreSmallAfterFineOnesToo) {
  const DrawnClip scene("pan", 640, 360);
  Vp8Settings settings(640, 360);
  settings.flags = VID_CODEC_FRAME_ID_MODE;
  Vp8Session stream(settings);
  // The bitrate goes in before the picture it is meant for. The first key frame, coded at 95
  // kbit/s, is the measure for the last one, which comes at the same rate but after 29 pictures at
  // 2000; what was learnt from those may not make it twice as large.
  stream.Extra().target_bitrate = 95;
  const size_t first = stream.Code(scene.Draw(0)).bytes.size();
  stream.Extra().target_bitrate = 2000;
  for (int i = 1; i < 30; ++i) stream.Code(scene.Draw(i));
  stream.Extra().target_bitrate = 95;
  EXPECT_LT(stream.Code(scene.Draw(30), VP8_EFLAG_FORCE_KEY).bytes.size(), 2 * first);
}

// What cannot be made small takes its time, but not that of the pictures after it.
TEST_F(Vp8RateControl, PicturesAreBackSoonAfterAStorm) {
  const DrawnClip scene("still", 320, 240), storm("noise", 320, 240);
  for (const int kbps : {100, 300}) {
    Vp8Session stream(Settings());
    vid_codec_extra_t& extra = stream.Extra();
    extra.target_bitrate = kbps;
    extra.frame_rate_adaptation = 1;
    extra.ladder_frame_rates[0] = 15;
    extra.ladder_min_frame_rates[0] = 6;
    double next = 0;  // the picture that the frame rate allows
    int sent = 0;
    // Eleven seconds at 15 pictures a second. The storm fills pictures 60 to 104, and the second
    // that counts, 135 to 149, begins two seconds after its end.
    for (int i = 0; i < 165; ++i) {
      if (i < next) continue;
      // At 6 pictures a second each one takes 2.5 places: after picture 0 come 3, 5, 8 and 10. The
      // fraction is carried on, but the maximum with i - 1 keeps a long pause from being made up
      // for by a burst.
      next = std::max<double>(next, i - 1) + 15 / extra.frame_rate;
      const bool stormy = i >= 60 && i < 105;
      const Vp8Outcome outcome = stream.Code((stormy ? storm : scene).Draw(stormy ? i : 0));
      // A picture that was taken back never reached the receiver, so it can't be confirmed.
      if (!outcome.taken_back) stream.Acknowledge(extra.frame_id);
      if (i >= 135 && i < 150) sent += !outcome.taken_back;
    }
    EXPECT_GE(sent, 10) << kbps;
  }
}

TEST_F(Vp8RateControl, AdaptsTheFrameRateAndProposesSizes) {
  struct Case {
    const char* name;
    double fullness;
    int q, drops;
    double rate;
    int width;  // 0: no ladder
    double expected_rate;
    int expected_step;
    // With 19 pictures since the last adaptation a step may come, with 11 not yet. Only cases that
    // differ from these defaults name the last two fields.
    int frames = 19;
    int moving_frames = 15;
  };
  const Case cases[] = {
      {"full buffer, fine pictures", 0.95, 20, 0, 15, 0, 20, 0},
      {"two drops", 0.5, 67, 2, 15, 0, 13, 0},
      {"never above the highest", 0.95, 20, 0, 28, 0, 30, 0},
      {"a larger picture", 0.5, 67, 0, 25, 452, 21.8, 1},
      {"no larger picture", 0.5, 67, 0, 40, 640, 31, 0},
      {"a smaller picture", 0.5, 67, 0, 15, 640, 18.2, -1},
      {"no smaller picture", 0.5, 67, 0, 2, 226, 5.36, 0},
      {"no other picture yet", 0.5, 67, 0, 0.5, 640, 5.36, 0, 11},
      {"no smaller page", 0.5, 67, 0, 15, 640, 15, 0, 19, 14},
  };
  cpi.rc.worst_quality = 67;
  cpi.rc.maximum_buffer_size = 300000;
  for (const Case& test : cases) {
    vid_codec_extra_t extra = {};
    cpi.common.base_qindex = test.q;
    cpi.common.drop_count = test.drops;
    cpi.moving_frames = test.moving_frames;
    // 0.95 means 285000 of 300000. The mark below gets the same level, so the buffer seems neither
    // to have filled nor drained since the last adaptation.
    cpi.rc.buffer_level = static_cast<int64_t>(test.fullness * 300000);
    extra.adapt_bits_mark = static_cast<int32_t>(cpi.rc.buffer_level);
    extra.frame_rate = test.rate;
    extra.frame_rate_adaptation = test.width == 0;
    extra.ladder_enabled = test.width > 0;
    extra.adapt_frame_count = test.frames;
    // A history of equal values makes its average the case's own index.
    std::fill_n(extra.q_history, 4, test.q);
    const float rates[] = {30, 21.2f, 15, 10.6f};
    const int widths[] = {640, 452, 320, 226};
    for (int i = 0; i < 4; ++i) {
      extra.ladder_frame_rates[i] = rates[i];
      // The lowest rates become 18, 12.72, 9 and 6.36. So 15 at width 640 is too slow and leads to
      // a smaller picture, while 25 at width 452 is above that size's 21.2 and leads to a larger
      // one. The widths 640 and 226 are the ends of the ladder, where no step is left in that
      // direction.
      extra.ladder_min_frame_rates[i] = rates[i] * 0.6f;
      extra.ladder_widths[i] = widths[i];
    }
    // Without a ladder the only size has to reach down to 6 pictures a second, not just to 18.
    if (test.width == 0) extra.ladder_min_frame_rates[0] = 6;
    vp8_adapt_to_network(&cpi, &extra, test.width ? test.width : 640);
    EXPECT_NEAR(extra.frame_rate, test.expected_rate, 0.01) << test.name;
    EXPECT_EQ(extra.ladder_step, test.expected_step) << test.name;
    EXPECT_EQ(cpi.common.base_qindex, test.expected_step ? 67 : test.q) << test.name;
  }
}

// Each change of size costs a key frame.
TEST_F(Vp8RateControl, SmallerPicturesStayForAWhile) {
  cpi.moving_frames = 15;
  vid_codec_extra_t extra = {};
  extra.ladder_enabled = 1;
  for (int i = 0; i < 4; ++i) {
    // Every size wants between 9 and 15 pictures a second, so a rate of 6 asks for a smaller one
    // and 30 for a larger one.
    extra.ladder_frame_rates[i] = 15;
    extra.ladder_min_frame_rates[i] = 9;
    extra.ladder_widths[i] = 640 >> i;
  }
  cpi.rc.framerate = 15;
  // Seconds until a step comes, when all wants it.
  const auto wait_for_step = [&](int width, double rate) {
    extra.adapt_frame_count = 19;
    for (int i = 0; i < 15 * 300; ++i) {
      // Set again before each call, because the adaptation writes its own result over it.
      extra.frame_rate = rate;
      vp8_adapt_to_network(&cpi, &extra, width);
      // Fifteen calls make a second, so 15 is returned for a step at any call from 225 to 239.
      if (extra.ladder_step != 0) return i / 15;
    }
    return 300;
  };
  // The calls build on each other through what extra and cpi keep. Shrinking comes at once,
  // growing after 15 seconds. When the larger size then fails, the next attempt waits twice as
  // long, until a doubled bandwidth lifts the wait.
  EXPECT_EQ(wait_for_step(640, 6), 0);
  EXPECT_EQ(wait_for_step(320, 30), 15);
  EXPECT_EQ(wait_for_step(640, 6), 0) << "growing was wrong";
  EXPECT_EQ(wait_for_step(320, 30), 30);
  EXPECT_EQ(wait_for_step(640, 6), 0);
  cpi.rc.target_bandwidth *= 2;
  EXPECT_EQ(wait_for_step(320, 30), 0) << "a better link";
}

TEST(Vp8Settings, AreCheckedBeforeAnythingChanges) {
  struct Case {
    const char* text;
    void (*change)(vid_codec_enc_cfg_t*);
  };
  const Case cases[] = {
      {"g_w out of range [1..16383]", [](vid_codec_enc_cfg_t* c) { c->g_w = 16384; }},
      {"g_timebase.num out of range [1..cfg->g_timebase.den]",
       [](vid_codec_enc_cfg_t* c) { c->g_timebase.num = 0; }},
      {"Cannot increase lag_in_frames", [](vid_codec_enc_cfg_t* c) { c->g_lag_in_frames = 1; }},
      {"g_pass out of range [VID_RC_ONE_PASS..VID_RC_ONE_PASS]",
       [](vid_codec_enc_cfg_t* c) { c->g_pass = 1; }},
      {"ts_periodicity out of range [..16]",
       [](vid_codec_enc_cfg_t* c) { c->ts_number_layers = 2; }},
      {"ts_layer_id[i] out of range [..cfg->ts_number_layers-1]",
       [](vid_codec_enc_cfg_t* c) {
         // All else about the two layers is in order: the bitrates rise and the decimators fall to
         // 1. Only then is the id 2, above the highest layer 1, what the check stops at.
         c->ts_number_layers = c->ts_periodicity = 2;
         c->ts_target_bitrate[0] = 1;
         c->ts_target_bitrate[1] = 2;
         c->ts_rate_decimator[0] = 2;
         c->ts_rate_decimator[1] = 1;
         c->ts_layer_id[1] = 2;
       }},
  };
  Vp8Session session(Vp8Settings(160, 128));
  const vid_codec_enc_cfg_t good = session.Config();
  const DrawnClip clip("pan", 160, 128);
  int picture = 0;
  for (const Case& test : cases) {
    // A fresh copy for each case, so that there is one wrong setting at a time and the message
    // names it.
    vid_codec_enc_cfg_t config = good;
    test.change(&config);
    // Many refusals in a row show that none of them leaves anything behind; the picture coded
    // afterwards has to decode as if they had not happened.
    for (int i = 0; i < 50; ++i) {
      ASSERT_EQ(session.Configure(config), VID_CODEC_INVALID_PARAM) << test.text;
    }
    const vid_codec_priv_t* const own = session.Encoder()->priv;
    EXPECT_STREQ(own->err_detail, test.text);
    EXPECT_TRUE(session.Code(clip.Draw(picture++)).equal) << test.text;
  }
  // Here the flags contradict each other, and the refusal comes from coding rather than from
  // configuring.
  EXPECT_EQ(session.Code(clip.Draw(0), VP8_EFLAG_FORCE_GOLDEN | VP8_EFLAG_NO_UPDATE_GOLDEN).result,
            VID_CODEC_INVALID_PARAM);
  EXPECT_TRUE(session.Code(clip.Draw(picture)).equal);
}

TEST(Vp8Settings, ControlsRefuseWhatDoesNotFit) {
  Vp8Session session(Vp8Settings(160, 120));  // coded as 160x128
  const DrawnClip clip("pan", 160, 120);
  ASSERT_TRUE(session.Code(clip.Draw(0)).equal);
  vid_codec_ctx_t* const encoder = session.Encoder();

  // 1 and 4 are single bits and name one reference each; 3 has two bits and names none. The height
  // has to be the coded one: 120 rows are rounded up to 128, whole macroblocks of 16.
  for (const auto& [type, height, result] : {std::tuple{1, 128, VID_CODEC_OK},
                                             {4, 128, VID_CODEC_OK},
                                             {3, 128, VID_CODEC_INVALID_PARAM},
                                             {1, 120, VID_CODEC_INVALID_PARAM}}) {
    vid_ref_frame_t reference;
    reference.frame_type = type;
    vid_img_alloc(&reference.img, VID_IMG_FMT_I420, 160, static_cast<uint32_t>(height), 1);
    EXPECT_EQ(vid_codec_control(encoder, VP8E_COPY_REFERENCE, &reference), result) << type;
    // Puts back what the copy has just fetched. The other way round, samples that didn't come from
    // the encoder would replace its reference, and the decoder would differ from then on.
    EXPECT_EQ(vid_codec_control(encoder, VP8E_SET_REFERENCE, &reference), result) << type;
    vid_img_free(&reference.img);
  }
  // The picture came back as it was, so the decoder still has the same.
  EXPECT_TRUE(session.Code(clip.Draw(1)).equal);

  uint8_t map[80] = {};
  // The map has 8 rows of 10 macroblocks, so these 20 are the two upper rows.
  std::fill_n(map, 20, uint8_t{1});
  vp8_roi_map roi = {map, 8, 10, {0, -10, 0, 0}, {}, {}};
  EXPECT_EQ(vid_codec_control(encoder, VP8E_SET_ROI_MAP, &roi), VID_CODEC_OK);
  // Deltas are given on the scale of 0 to 63 but kept as indices of 0 to 127, where 10 becomes 12;
  // the sign stays.
  EXPECT_EQ(session.Compressor().segment_quantiser[1], -12);
  EXPECT_TRUE(session.Code(clip.Draw(2)).equal);
  roi.quantiser_deltas[1] = 64;
  EXPECT_EQ(vid_codec_control(encoder, VP8E_SET_ROI_MAP, &roi), VID_CODEC_INVALID_PARAM);
  vp8_active_map_t active = {map, 8, 10};
  EXPECT_EQ(vid_codec_control(encoder, VP8E_SET_ACTIVE_MAP, &active), VID_CODEC_OK);
  EXPECT_TRUE(session.Code(clip.Draw(3)).equal);
  // One row fewer than the coded picture has, so the map no longer fits.
  active.rows = 7;
  EXPECT_EQ(vid_codec_control(encoder, VP8E_SET_ACTIVE_MAP, &active), VID_CODEC_INVALID_PARAM);

  vp8_scaling_mode scaling = {1, 3};
  EXPECT_EQ(vid_codec_control(encoder, VP8E_SET_SCALE_MODE, &scaling), VID_CODEC_OK);
  const Vp8Outcome scaled = session.Code(clip.Draw(4));
  EXPECT_TRUE(scaled.equal && scaled.key_frame);
  // Bytes 6 and 8 of a key frame are the low bytes of its width and height. Mode 1 makes four
  // fifths of 160, which is 128, and mode 3 makes half of 120, which is 60.
  EXPECT_EQ(scaled.bytes[6], 128);
  EXPECT_EQ(scaled.bytes[8], 60);
  EXPECT_EQ(vid_codec_control(encoder, VP8E_SET_CPU_USED, 17), VID_CODEC_INVALID_PARAM);
}

TEST(Vp8Output, ComesInPartsWithItsQualityAndAPreview) {
  Vp8Settings settings(162, 130);
  settings.flags |= VID_CODEC_USE_OUTPUT_PARTITION | VID_CODEC_USE_PSNR;
  // The exponent: two token partitions. With the one for modes and vectors before them, a picture
  // comes in three packets.
  settings.token_partitions = 1;
  Vp8Session session(settings);
  const DrawnClip clip("pan", 162, 130);
  vid_codec_ctx_t* const encoder = session.Encoder();
  EXPECT_EQ(encoder->iface->enc.get_preview(encoder->priv), nullptr);
  for (int i = 0; i < 3; ++i) {
    ASSERT_TRUE(session.Code(clip.Draw(i)).equal);
    std::vector<bool> more_follow;
    double psnr = 0;
    vid_codec_iter_t iterator = nullptr;
    while (const vid_codec_out_packet_t* packet = vid_codec_get_cx_data(encoder, &iterator)) {
      if (packet->kind == VID_CODEC_PSNR_PKT) {
        // Entry 0 is for all planes together, entry 1 for luma alone, which is what LumaPsnr below
        // measures.
        psnr = packet->psnr.psnr[1];
      } else {
        // The parts have to come in order: the number already seen is the id of the next.
        EXPECT_EQ(packet->frame.partition_id, static_cast<int>(more_follow.size()));
        EXPECT_EQ(packet->frame.pts, 6000 * i);
        more_follow.push_back((packet->frame.flags & VID_FRAME_IS_FRAGMENT) != 0);
      }
    }
    // Only the last part may lack the fragment flag, as that is how a receiver knows the picture
    // is complete.
    EXPECT_EQ(more_follow, (std::vector<bool>{true, true, false}));
    // The picture is small enough to be smoothed before it is coded.
    EXPECT_GT(psnr, LumaPsnr(clip.Draw(i), session.Reconstruction()) - 1);
    const vid_image_t* const preview = encoder->iface->enc.get_preview(encoder->priv);
    ASSERT_NE(preview, nullptr);
    EXPECT_GE(preview->d_w, 162u);
  }
}

TEST(Vp8Entropy, CostsAndTokensOfTellingValues) {
  // The extra value holds the distance from the token's smallest magnitude, shifted left by one,
  // with the sign in the lowest bit. Token 10 starts at 67, so 2047 gives 1980 * 2 = 3960 and
  // -2048 gives 1981 * 2 + 1 = 3963. Costs are in 256ths of a bit, so a lone sign costs about 256.
  for (const auto& [value, token, extra, cost] : {std::tuple{1, 1, 0, 255},
                                                  {-1, 1, 1, 257},
                                                  {-3, 3, 1, 257},
                                                  {5, 5, 0, 429},
                                                  {6, 5, 2, 616},
                                                  {11, 7, 0, 820},
                                                  {67, 10, 0, 1696},
                                                  {2047, 10, 3960, 8275},
                                                  {-2048, 10, 3963, 8285}}) {
    const vp8_coefficient_token& found = vp8_token_of(value);
    EXPECT_EQ(found.token, token) << value;
    EXPECT_EQ(found.extra, extra) << value;
    EXPECT_EQ(found.cost, cost) << value;
  }
}

}  // namespace
}  // namespace OrvanRTC
