// What the searches find, on pictures where the right answer is known.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <string>

#include "h264_encoder/analysis/analyse.h"
#include "h264_encoder/analysis/costs.h"
#include "h264_encoder/analysis/lowres.h"
#include "h264_encoder/control/encoder.h"
#include "h264_encoder/control/ratecontrol.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

// The numbers fit lambda times (2 log2(d + 1) + 0.718, and 1 more unless d is 0). At QP 51 lambda
// is 91, which gives 65 for no difference and 91 * 3.718 = 338 for a difference of 1.
TEST(H264Costs, GrowWithLambdaAndTheVector) {
  EXPECT_EQ(h264_mv_cost(H264_LOOKAHEAD_QP)[2013], 24);
  EXPECT_EQ(h264_mv_cost(51)[0], 65);
  EXPECT_EQ(h264_mv_cost(51)[1], 338);
  // The table pointer stands in the middle of its table, so negative differences are valid
  // indices.
  for (const int difference : {1, 7, 16384}) {
    EXPECT_EQ(h264_mv_cost(30)[difference], h264_mv_cost(30)[-difference]);
  }
  // Lambda doubles every six steps, as 2^((qp - 12) / 6) rounded, but doesn't fall below 1: QP 30
  // gives 8, and QP 0 gives 1 instead of a quarter.
  const std::map<int, int> lambdas = {{0, 1},  {15, 1},  {16, 2},   {24, 4},
                                      {30, 8}, {51, 91}, {60, 256}, {69, 724}};
  for (const auto& [qp, lambda] : lambdas) EXPECT_EQ(h264_lambda(qp), lambda) << qp;
}

// A scene that moves by whole or broken samples, at every level.
TEST(H264MotionSearch, FindsHowTheSceneMoved) {
  constexpr int kWidth = 192;
  constexpr int kHeight = 128;
  constexpr int kFiner = 4;  // The scene is drawn this much larger, and shrunk.
  DrawnPicture scene = DrawnClip("still", kFiner * (kWidth + 64), kFiner * (kHeight + 64)).Draw(0);
  // One drawn sample is a quarter sample of the picture, and 4x4 of them are averaged into one.
  // The margin of 16 samples lets the view start up to 64 quarters further left or up; the moves
  // below reach 28.
  const auto view = [&](int x, int y) {  // quarter samples
    DrawnPicture picture = DrawnClip("black", kWidth, kHeight).Draw(0);
    for (int row = 0; row < kHeight; ++row) {
      for (int column = 0; column < kWidth; ++column) {
        int sum = 0;
        for (int i = 0; i < kFiner * kFiner; ++i) {
          const int from_x = kFiner * (column + 16) + x + i % kFiner;
          const int from_y = kFiner * (row + 16) + y + i / kFiner;
          sum += scene.plane[0][static_cast<size_t>(from_y) * scene.width + from_x];
        }
        picture.plane[0][row * kWidth + column] = static_cast<uint8_t>(sum / (kFiner * kFiner));
      }
    }
    return picture;
  };
  // In quarter samples: {12, -8} is three whole samples right and two up, {-5, 3} falls between
  // samples. The second picture shows what lay at this offset in the first, so the right vector is
  // the move itself.
  const int moves[][2] = {{0, 0}, {12, -8}, {-28, 20}, {2, 6}, {-5, 3}};
  for (const auto& move : moves) {
    for (const int level : {1, 2, 3}) {
      H264Trial trial;
      trial.usage = kH264UsageExtraStream;
      trial.width = kWidth;
      trial.height = kHeight;
      trial.speed_level = level;
      trial.qp = 20;
      trial.film = {view(0, 0), view(move[0], move[1])};
      int right = 0;
      int inner = 0;
      trial.on_picture = [&](const h264enc_t& enc, std::span<const uint8_t>) {
        const h264_t& h = *enc.enc;
        // The counts start afresh with each picture, so what remains is the second one, which has
        // a reference to search.
        right = inner = 0;
        // The outer ring of macroblocks is left out, because what they show may have come from
        // outside the first picture.
        for (int y = 1; y < h.mb.i_mb_height - 1; ++y) {
          for (int x = 1; x < h.mb.i_mb_width - 1; ++x, ++inner) {
            // The vector of the top left 4x4 block stands for its macroblock.
            const int16_t* mv = h.fdec->mv[0][4 * (y * h.mb.i_b4_stride + x)];
            // A quarter sample off in one direction still counts as found.
            right += std::abs(mv[0] - move[0]) + std::abs(mv[1] - move[1]) <= 1;
          }
        }
      };
      Judge(trial);
      // There are 10 * 6 = 60 inner macroblocks, so at least 55 have to be right.
      EXPECT_GT(right, 0.9 * inner) << move[0] << "," << move[1] << " level " << level;
    }
  }
}

// The best of the whole window, as a plain loop over it finds it: for blocks of all sizes, with
// sums of samples to go by and without (in "fade", where the reference has a weight).
TEST(H264MotionSearch, MayLookEverywhere) {
  constexpr int kWidth = 96;
  constexpr int kHeight = 80;
  for (const char* const clip : {"pan", "fade"}) {
    h264_param_t param;
    h264_param_default(&param);
    param.i_width = kWidth;
    param.i_height = kHeight;
    // Nothing may hold pictures back: the loop below expects bytes from each call.
    param.b_vfr_input = param.i_bframe = param.i_scenecut_threshold = param.rc.i_lookahead = 0;
    param.i_frame_reference = 1;
    param.rc.i_rc_method = H264_RC_CQP;
    param.analyse.i_weighted_pred = 1;
    param.analyse.i_subpel_refine = 1;
    // Partitions below 8x8 are allowed, as the search is tried on blocks down to 4x4.
    param.analyse.inter |= H264_ANALYSE_PSUB8x8;
    param.analyse.i_me_method = H264_ME_ESA;
    param.analyse.i_me_range = 200;  // all that limits allow
    h264_t* const h = h264_encoder_open(param);
    ASSERT_NE(h, nullptr);
    for (int i = 0; i < 3; ++i) {
      // Steps of four pictures make for larger motion. The source has to outlive the encode call,
      // since the picture just points to its planes.
      DrawnPicture source = DrawnClip(clip, kWidth, kHeight).Draw(4 * i);
      h264_picture_t picture = {};
      picture.img.i_csp = H264_CSP_I420;
      for (int k = 0; k < 3; ++k) {
        picture.img.plane[k] = source.plane[k].data();
        picture.img.i_stride[k] = k ? kWidth / 2 : kWidth;
      }
      h264_nal_t* nal;
      int nals;
      h264_picture_t out;
      ASSERT_GT(h264_encoder_encode(h, &nal, &nals, &picture, &out), 0);
    }
    const h264_mb_t& mb = h->mb;
    int tried = 0;
    // Every fourth macroblock is enough: a plain loop over the whole window is slow.
    for (int xy = 0; xy < mb.i_mb_count; xy += 4) {
      h264_macroblock_cache_load(h, xy % mb.i_mb_width, xy / mb.i_mb_width);
      h264_macroblock_analyse(h, h264_ratecontrol_mb_qp(h));  // sets the limits of vectors
      for (int size = PIXEL_16x16; size <= PIXEL_4x4; ++size) {
        h264_mb_analysis_t a;
        a.i_qp = 26;
        a.p_cost_mv = h264_mv_cost(26);
        h264_me_t m;
        // The block sits in the lower right corner of its macroblock, a 4x4 one at (12, 12).
        h264_me_load(h, &a, 0, 0, size, 16 - h264_pixel_width[size], 16 - h264_pixel_height[size],
                     &m);
        // Without sums of samples the search has to compare the samples themselves, and both ways
        // must find the same best.
        EXPECT_EQ(m.integral == nullptr, clip == std::string("fade"));
        // Made-up predictions that change with the size: (-20, 9) for the first, (-13, 6) for the
        // second. Many lie between whole samples.
        m.mvp[0] = static_cast<int16_t>(7 * size - 20);
        m.mvp[1] = static_cast<int16_t>(9 - 3 * size);
        h264_me_search(h, &m, nullptr, 0);

        // Limits are in whole samples and both ends belong to the window. Vector costs are in
        // quarters, hence the 4 * x below.
        const auto& limit = mb.mv_limit_fpel;
        int best = COST_MAX;
        for (int y = limit[0][1]; y <= limit[1][1]; ++y) {
          for (int x = limit[0][0]; x <= limit[1][0]; ++x) {
            const int distortion = h->pixf.sad[size](m.p_fenc[0], FENC_STRIDE,
                                                     m.p_fref_w + x + y * m.i_stride, m.i_stride);
            best = std::min(
                best, distortion + a.p_cost_mv[4 * x - m.mvp[0]] + a.p_cost_mv[4 * y - m.mvp[1]]);
          }
        }
        // The rounded prediction is charged for its vector only once it has won.
        const bool predicted =
            m.mv[0] >> 2 == (m.mvp[0] + 2) >> 2 && m.mv[1] >> 2 == (m.mvp[1] + 2) >> 2;
        EXPECT_TRUE(m.cost == best || (predicted && m.cost > best && m.cost - m.cost_mv <= best))
            << xy << " " << size;
        ++tried;
      }
    }
    // Eight macroblocks with seven sizes each make 56 tries. The floor guards against a loop that
    // passes because it compared nothing.
    EXPECT_GT(tried, 40);
    h264_encoder_close(h);
  }
}

// A decision that never wins costs a wrong sum, or is never asked.
TEST(H264Analysis, EveryKindOfMacroblockHasItsPlace) {
  H264Trial trial;
  trial.pictures = 12;
  trial.qp = 24;
  const H264Verdict verdict = Judge(trial);
  const h264_stat_t& stat = verdict.stat;
  // A type that is priced too high would still leave a valid stream, so only the counts show that
  // it gets chosen.
  for (const int type : {I_4x4, I_8x8, I_16x16}) {
    EXPECT_GT(stat.i_mb_count[SLICE_TYPE_I][type], 10) << type;
  }
  for (const int type : {P_L0, P_8x8, P_SKIP}) {
    EXPECT_GT(stat.i_mb_count[SLICE_TYPE_P][type], 50) << type;
  }
  for (const int partition : {D_16x16, D_16x8, D_8x16}) {
    EXPECT_GT(stat.i_mb_partition[SLICE_TYPE_P][partition], 100) << partition;
  }
  EXPECT_GT(stat.i_mb_count_8x8dct[SLICE_TYPE_P], 50);
}

TEST(H264HalfResolution, AStillPictureCostsNextToNothing) {
  H264Trial trial;
  trial.clip = "still";
  trial.usage = kH264UsageExtraStream;
  trial.pictures = 2;
  trial.on_picture = [](const h264enc_t& enc, std::span<const uint8_t>) {
    const h264_t& h = *enc.enc;
    // The macroblocks at the border don't count towards the sum.
    const int scored = (h.mb.i_mb_width - 2) * (h.mb.i_mb_height - 2);
    // The entry [0][0] is the cost without a reference, and a textured picture has to be far from
    // free.
    EXPECT_GT(h.fenc->i_cost_est[0][0], 100 * scored);
    if (h.fenc->i_frame == 1) {
      // The entry [1][0] is the cost from one picture back. With identical pictures no difference
      // is left, and a fixed charge of 4 for each macroblock remains.
      EXPECT_EQ(h.fenc->i_cost_est[1][0], 4 * scored);
    }
  };
  // Shows that both pictures were coded, so that the comparison with the first one did take place.
  EXPECT_EQ(Judge(trial).coded, 2);
}

}  // namespace
}  // namespace OrvanRTC
