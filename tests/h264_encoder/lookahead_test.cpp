// Pictures that wait: what the encoder makes of those that follow.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <numeric>
#include <string>
#include <vector>

#include "h264_encoder/control/encoder.h"
#include "h264_encoder/control/ratecontrol.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

constexpr int kWidth = 112;
constexpr int kHeight = 80;

using Film = std::function<DrawnPicture(int)>;
using Look = std::function<void(const h264_t&, const h264_picture_t& out, int size)>;

h264_param_t Record() {
  h264_param_t param;
  h264_param_default(&param);
  param.i_width = kWidth;
  param.i_height = kHeight;
  param.i_fps_num = 15;
  param.b_vfr_input = 0;
  param.i_frame_reference = 1;
  param.analyse.i_subpel_refine = 2;
  param.analyse.i_trellis = 0;
  param.analyse.i_weighted_pred = 1;
  return param;
}

Film Drawn(const char* name) {
  return [clip = DrawnClip(name, kWidth, kHeight)](int i) { return clip.Draw(i); };
}

// Looks at each picture when it has been coded, and returns how many there were.
int Code(const h264_param_t& param, const Film& film, int pictures, const Look& look) {
  h264_t* const h = h264_encoder_open(param);
  EXPECT_NE(h, nullptr);
  if (!h) return 0;
  int coded = 0;
  for (int i = 0;; ++i) {
    DrawnPicture source = film(std::min(i, pictures - 1));
    h264_picture_t picture = {};
    picture.i_pts = i;
    picture.img.i_csp = H264_CSP_I420;
    for (int k = 0; k < 3; ++k) {
      picture.img.plane[k] = source.plane[k].data();
      picture.img.i_stride[k] = k ? kWidth / 2 : kWidth;
    }
    h264_nal_t* nal;
    int nals;
    h264_picture_t out = {};
    const int size = h264_encoder_encode(h, &nal, &nals, i < pictures ? &picture : nullptr, &out);
    EXPECT_GE(size, 0);
    if (size <= 0 && i >= pictures) break;
    if (size <= 0) continue;
    ++coded;
    look(*h, out, size);
  }
  // What was flushed takes nothing more.
  h264_picture_t late = {};
  h264_nal_t* nal;
  int nals;
  EXPECT_EQ(h264_encoder_encode(h, &nal, &nals, &late, &late), -1);
  h264_encoder_close(h);
  return coded;
}

std::string Types(const h264_param_t& param, const Film& film, int pictures) {
  std::string types(pictures, '-');
  Code(param, film, pictures, [&types](const h264_t&, const h264_picture_t& out, int) {
    types[out.i_pts] = "?IiPbB"[out.i_type];
  });
  return types;
}

// Turned upside down, and light for dark.
Film AnotherScene() {
  return [pan = Drawn("pan")](int i) {
    DrawnPicture picture = pan(i);
    for (std::vector<uint8_t>& plane : picture.plane) {
      std::reverse(plane.begin(), plane.end());
      for (uint8_t& sample : plane) sample = static_cast<uint8_t>(255 - sample);
    }
    return picture;
  };
}

TEST(H264Lookahead, TellsANewSceneFromAFlash) {
  const Film pan = Drawn("pan");
  const Film other = AnotherScene();
  const auto interrupted = [&](int from, int to) {
    return [&, from, to](int i) { return i >= from && i < to ? other(i) : pan(i); };
  };
  const auto intra = [](const std::string& types) {
    return std::count_if(types.begin(), types.end(), [](char c) { return c == 'I' || c == 'i'; });
  };
  const struct {
    int bframes;
    int adaptive;
    int longest_flash;
  } kCases[] = {{0, H264_B_ADAPT_NONE, 1},
                {2, H264_B_ADAPT_NONE, 1},
                {3, H264_B_ADAPT_FAST, 1},
                {3, H264_B_ADAPT_TRELLIS, 2}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(std::to_string(c.bframes) + " " + std::to_string(c.adaptive));
    h264_param_t param = Record();
    param.i_bframe = c.bframes;
    param.i_bframe_adaptive = c.adaptive;
    param.rc.i_lookahead = 10;
    const std::string cut = Types(param, interrupted(13, 40), 40);
    EXPECT_EQ(intra(cut), 2) << cut;
    EXPECT_NE(cut[13], 'P') << cut;
    for (int length = 1; length <= c.longest_flash; ++length) {
      const std::string flash = Types(param, interrupted(13, 13 + length), 40);
      EXPECT_EQ(intra(flash), 1) << flash;
    }
  }
}

// A scene that rests, before which something else passes.
TEST(H264Lookahead, WhatStaysIsWorthMoreThanWhatMoves) {
  const DrawnPicture background = Drawn("still")(0);
  constexpr int kSide = 32;
  int speed = 0;
  const auto left = [&speed](int i) { return speed * i % (kWidth - kSide); };
  const Film film = [&](int i) {
    DrawnPicture picture = background;
    const DrawnPicture fresh = Drawn("noise")(10 + i);
    for (int y = 16; y < 16 + kSide; ++y)
      std::copy_n(&fresh.plane[0][y * kWidth], kSide, &picture.plane[0][y * kWidth + left(i)]);
    return picture;
  };
  for (const int lookahead : {0, 12}) {
    speed = lookahead ? 5 : 0;  // Who knows only the past doesn't know what moves next.
    for (const int bframes : {0, 2}) {
      h264_param_t param = Record();
      param.i_bframe = bframes;
      param.rc.i_lookahead = lookahead;
      if (lookahead == 0) param.i_keyint_max = H264_KEYINT_INFINITE;
      int checked = 0;
      Code(param, film, 30, [&](const h264_t& h, const h264_picture_t& out, int) {
        if (h264_is_b_type(out.i_type) || out.i_pts < 5 || out.i_pts > 15) return;
        float resting = 0;
        float moving = 0;
        for (int x = 0; x < h.mb.i_mb_width; ++x) {
          const auto lowered = [&](int y) {
            const int mb = x + y * h.mb.i_mb_stride;
            return h.fenc->f_qp_offset_aq[mb] - h.fenc->f_qp_offset[mb];
          };
          resting += lowered(4) / static_cast<float>(h.mb.i_mb_width);
          const int from = left(static_cast<int>(out.i_pts));
          if (16 * x >= from && 16 * x + 16 <= from + kSide) moving = std::max(moving, lowered(1));
        }
        EXPECT_GT(resting, moving + 2) << lookahead << " " << bframes << " " << out.i_pts;
        ++checked;
      });
      EXPECT_GT(checked, 2);
    }
  }
}

TEST(H264Lookahead, PlacesBPicturesWhereTheyPayOff) {
  for (const int adaptive : {H264_B_ADAPT_FAST, H264_B_ADAPT_TRELLIS}) {
    h264_param_t param = Record();
    param.i_bframe = 3;
    param.i_bframe_adaptive = adaptive;
    // What moves fast is best predicted from close by.
    const auto count_b = [&param](int speed) {
      const std::string types = Types(
          param, [speed](int i) { return Drawn("pan")(speed * i); }, 40);
      return std::count(types.begin(), types.end(), 'b') +
             std::count(types.begin(), types.end(), 'B');
    };
    const auto resting = count_b(0);
    EXPECT_GT(resting, 25) << adaptive;
    EXPECT_LT(count_b(8), resting * 2 / 3) << adaptive;
  }
}

}  // namespace
}  // namespace OrvanRTC
