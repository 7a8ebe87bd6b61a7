/*
 * Drives the frame-rate decisions with times made up by the tests. h264enc_rate_gate() is asked
 * about each incoming picture and returns true if it is to be dropped; h264enc_adapt() is told the
 * type and QP of a coded one and may move the target rate or suggest another size. Both keep their
 * state in param.ext, so a test builds it with Param() and hands the same object to every call of
 * a run.
 */
#include "h264_encoder/control/rate_gate.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "h264_encoder/common/param.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kStart = 100000;

// An encoder's frame-rate state after open.
h264_param_t Param(float max_fps, float min_fps, float target) {
  h264_param_t param;
  h264_param_default(&param);
  param.rc.i_bitrate = 500;
  h264_param_ext_t& ext = param.ext;
  // Nothing has come in yet, so the cap and the measured rate both begin at the maximum.
  ext.f_fps_max = ext.f_fps_cap = ext.f_fps_measured = max_fps;
  ext.f_fps_min = min_fps;
  ext.f_fps_target = target;
  return param;
}

TEST(RateGate, DecidesByTheTimeSinceTheLastPictureLetThrough) {
  const struct {
    uint32_t gap_ms;
    bool key_requested;
    bool dropped;
  } cases[] = {{30, false, true},
               {32, false, true},
               {70, false, false},
               {500, false, false},
               {1, true, false}};
  // At 15 a second pictures are about 67 ms apart: 30 and 32 ms are too early, 70 ms is not. A
  // requested key picture passes after 1 ms.
  for (const auto& c : cases) {
    h264_param_t param = Param(15, 15, 15);
    EXPECT_FALSE(h264enc_rate_gate(&param, kStart)) << "nothing came before";
    param.ext.b_force_keyframe = c.key_requested;
    EXPECT_EQ(h264enc_rate_gate(&param, kStart + c.gap_ms), c.dropped) << c.gap_ms;
  }
}

TEST(RateGate, KeepsToTheTargetWhateverComesIn) {
  const struct {
    float target;
    int input_fps;
    int key_interval;       // 0: only the first picture
    int at_least, at_most;  // let through in a second
  } cases[] = {{15, 60, 12, 16, 17}, {15, 60, 0, 16, 18}, {15, 15, 12, 15, 15}, {15, 7, 12, 7, 7},
               {30, 31, 12, 29, 31}, {1, 15, 0, 1, 3},    {0, 15, 0, 1, 3}};  // Below 1 acts as 1.
  for (const auto& c : cases) {
    // With minimum and maximum at the target, h264enc_adapt() has no room to move it, whatever the
    // QP. Only for a target of 0 is the maximum higher, at 1.
    h264_param_t param = Param(std::max(c.target, 1.0f), c.target, c.target);
    int coded = 0;
    for (int second = 0; second < 20; ++second) {
      const int before = coded;
      for (int i = 0; i < c.input_fps; ++i) {
        // Multiplies before dividing, so that rounding does not add up: at 60 a second the times
        // are 0, 16, 33 and 50 ms.
        const uint32_t now = kStart + (second * c.input_fps + i) * 1000 / c.input_fps;
        if (h264enc_rate_gate(&param, now)) continue;
        // Counts coded pictures, not incoming ones: an interval of 12 makes 0, 12 and 24 key
        // pictures.
        const bool key = c.key_interval ? coded % c.key_interval == 0 : coded == 0;
        h264enc_adapt(&param, key ? H264_TYPE_IDR : H264_TYPE_P, 30);
        ++coded;
      }
      // The first two seconds are left for the gate to settle.
      if (second < 2) continue;
      EXPECT_GE(coded - before, c.at_least) << c.target << " of " << c.input_fps;
      EXPECT_LE(coded - before, c.at_most) << c.target << " of " << c.input_fps;
    }
  }
}

TEST(RateGate, WorksAcrossTheWrapOfItsClock) {
  h264_param_t param = Param(15, 15, 15);
  // 256 ms before the clock wraps. The fifth picture comes 280 ms later, at 24, so its distance
  // from the last is right only in unsigned 32-bit arithmetic.
  uint32_t now = 0xffffff00;
  int passed = 0;
  for (int i = 0; i < 30; ++i, now += 70) passed += !h264enc_rate_gate(&param, now);
  EXPECT_EQ(passed, 30);
}

TEST(RateGate, CapFollowsTheInputRate) {
  h264_param_t param = Param(30, 5, 30);
  param.ext.i_frames_since_intra = 100;
  // One picture every 50 ms makes 20 a second. The cap settles about one above that, and the
  // target, which began at 30, has to come down with it.
  for (int i = 0; i < 60; ++i) h264enc_rate_gate(&param, kStart + i * 50);
  EXPECT_NEAR(param.ext.f_fps_measured, 20, 1.5);
  EXPECT_NEAR(param.ext.f_fps_cap, 21, 1.5);
  EXPECT_LE(param.ext.f_fps_target, param.ext.f_fps_cap);
  EXPECT_EQ(param.i_fps_num, static_cast<uint32_t>(param.ext.f_fps_target));
}

TEST(RateGate, APauseDoesNotSlowDownWhatFollows) {
  for (const uint32_t pause_ms : {300, 1500, 20000}) {
    h264_param_t param = Param(15, 6, 15);
    param.ext.i_frames_since_intra = 100;
    uint32_t now = kStart;
    // 66 ms is slightly less than the 66.7 ms of 15 a second, so the gate has to allow for a
    // little haste.
    for (int i = 0; i < 30; ++i) h264enc_rate_gate(&param, now += 66);
    now += pause_ms;
    int passed = 0;
    // If the pause counted as slow input, the target would fall and some of these 30 would be
    // dropped.
    for (int i = 0; i < 30; ++i) passed += !h264enc_rate_gate(&param, now += 66);
    EXPECT_EQ(passed, 30) << pause_ms;
  }
}

struct Adapted {
  float target;
  int suggestion;
};

Adapted Adapt(int preference, int pictures, float qp, int pending = 0) {
  h264_param_t param = Param(15, 6, 12);
  param.ext.settings.i_preference = preference;
  param.ext.i_suggestion_pending = pending;
  h264enc_adapt(&param, H264_TYPE_I, qp);
  for (int i = 1; i < pictures; ++i) h264enc_adapt(&param, H264_TYPE_P, qp);
  return {param.ext.f_fps_target, param.ext.settings.i_resolution_suggestion};
}

TEST(Adaptation, TradesFrameRateAndSizeForQuality) {
  const struct {
    int preference, pictures;
    float qp;
    int pending;
    // At QP 40 each fourth picture takes one off, so four give 11 and three leave 12. At 35 it is
    // a half, at 31 nothing, and at 27 eight pictures add one.
    float target;
    // 0 is no suggestion. With kH264PreferResolution a QP of 24.9 leads to 2 and one of 38 to 1,
    // but not before picture 151.
    int suggestion;
  } cases[] = {
      {kH264PreferFrameRate, 3, 40, 0, 12, 0},  // Every fourth picture counts.
      {kH264PreferFrameRate, 4, 40, 0, 11, 0},
      {kH264PreferFrameRate, 8, 35, 0, 11, 0},  // Twice a half.
      {kH264PreferFrameRate, 8, 31, 0, 12, 0},
      {kH264PreferFrameRate, 8, 27, 0, 13, 0},
      {kH264PreferFrameRate, 100, 20, 0, 15, 0},  // Never above the cap,
      {kH264PreferFrameRate, 100, 50, 0, 6, 0},   // nor below the minimum.
      {kH264PreferFrameRate, 151, 31, 2, 12, 2},  // The caller's own suggestion, after a while.
      {kH264PreferFrameRate, 152, 31, 2, 12, 0},  // Told once.
      {kH264PreferResolution, 150, 24.9f, 0, 12, 0},
      {kH264PreferResolution, 151, 24.9f, 0, 12, 2},
      {kH264PreferResolution, 151, 38, 0, 12, 1},
      {kH264PreferBoth, 152, 20, 0, 15, 2},
      {kH264PreferBoth, 152, 45, 0, 6, 1},
      {kH264PreferNothing, 200, 50, 0, 12, 0},
  };
  for (const auto& c : cases) {
    const Adapted adapted = Adapt(c.preference, c.pictures, c.qp, c.pending);
    EXPECT_FLOAT_EQ(adapted.target, c.target) << c.preference << " " << c.pictures << " " << c.qp;
    EXPECT_EQ(adapted.suggestion, c.suggestion) << c.preference << " " << c.pictures << " " << c.qp;
  }
}

}  // namespace
}  // namespace OrvanRTC
