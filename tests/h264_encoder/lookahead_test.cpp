// Pictures that wait: what the encoder makes of those that follow.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "h264_encoder/control/encoder.h"
#include "h264_encoder/control/ratecontrol.h"
#include "tests/h264_encoder/record_trial.h"

namespace OrvanRTC {
namespace {

// 7 by 5 macroblocks.
constexpr int kWidth = 112;
constexpr int kHeight = 80;

using Film = std::function<DrawnPicture(int)>;
using Look = std::function<void(const h264_t&, const h264_picture_t& out, int size)>;

// A constant quality, with all that looks ahead as it comes.
h264_param_t Record() {
  h264_param_t usual;
  h264_param_default(&usual);
  // Starts from the trial settings, then takes scene cut detection and the whole rc block from the
  // defaults. Changes to param.rc have to come after this function, or they would be overwritten.
  h264_param_t param = TrialRecord();
  param.i_width = kWidth;
  param.i_height = kHeight;
  param.i_scenecut_threshold = usual.i_scenecut_threshold;
  param.rc = usual.rc;
  return param;
}

Film Drawn(const char* name) {
  // The clip is built once and lives in the returned function, so a Film can be called after
  // Drawn() has returned.
  return [clip = DrawnClip(name, kWidth, kHeight)](int i) { return clip.Draw(i); };
}

// Looks at each picture when it has been coded, and returns how many there were. `wanted` may give
// some of them a type.
int Code(const h264_param_t& param, const Film& film, int pictures, const Look& look,
         const std::map<int, int>& wanted = {}) {
  h264_t* const h = h264_encoder_open(param);
  EXPECT_NE(h, nullptr);
  if (!h) return 0;
  int coded = 0;
  // Runs past the last picture: from then on null is passed to flush what still waits, until a
  // call returns nothing. The film itself is never asked for a picture beyond its end.
  for (int i = 0;; ++i) {
    DrawnPicture source = film(std::min(i, pictures - 1));
    h264_picture_t picture = PictureOf(&source);
    // The place in the order shown. It comes back in out.i_pts, which is how a look finds its
    // picture although coding order differs.
    picture.i_pts = i;
    if (wanted.contains(i)) picture.i_type = wanted.at(i);
    h264_nal_t* nal;
    int nals;
    h264_picture_t out = {};
    // Repeated many times, so that a place in the queue lost to each refusal would add up. The
    // real picture 5 follows with its own time.
    for (int again = 0; i == 5 && again < 50; ++again) {
      h264_picture_t narrow = picture;  // It is refused and leaves no gap.
      narrow.img.i_stride[0] = 1;
      EXPECT_EQ(h264_encoder_encode(h, &nal, &nals, &narrow, &out), -1);
    }
    const int size = h264_encoder_encode(h, &nal, &nals, i < pictures ? &picture : nullptr, &out);
    EXPECT_GE(size, 0);
    if (size <= 0 && i >= pictures) break;
    // Nothing came out yet because the picture is waiting for later ones; that is no error.
    if (size <= 0) continue;
    ++coded;
    // Called right after the picture was coded, while h.fenc can still be read for it.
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

// As shown: I for an IDR picture, i for another intra one, b for a B picture that others refer to.
std::string Types(const h264_param_t& param, const Film& film, int pictures,
                  const std::map<int, int>& wanted = {}) {
  // A picture that is never returned keeps its dash and so shows up in the comparison.
  std::string types(pictures, '-');
  const Look look = [&types](const h264_t&, const h264_picture_t& out, int) {
    types[out.i_pts] = "?IiPbB"[out.i_type];
  };
  Code(param, film, pictures, look, wanted);
  return types;
}

// Turned upside down, and light for dark.
Film AnotherScene() {
  return [pan = Drawn("pan")](int i) {
    DrawnPicture picture = pan(i);
    for (std::vector<uint8_t>& plane : picture.plane) {
      // Reversing the whole plane swaps left and right as well as top and bottom.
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
    // The bounds are captured by value because the returned function outlives this call; pan and
    // other live as long as the test.
    return [&, from, to](int i) { return i >= from && i < to ? other(i) : pan(i); };
  };
  const auto intra = [](const std::string& types) {
    return std::count_if(types.begin(), types.end(), [](char c) { return c == 'I' || c == 'i'; });
  };
  const struct {
    int bframes;
    int adaptive;
    // Number of pictures that may interrupt the scene without being taken for a new one.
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
    // The other scene lasts to the end, so two intra pictures are due: the first of all and one
    // for the cut. Picture 13 may be a B picture that leans on an intra one after it, but not a P
    // picture that would refer to the old scene.
    const std::string cut = Types(param, interrupted(13, 40), 40);
    EXPECT_EQ(intra(cut), 2) << cut;
    EXPECT_NE(cut[13], 'P') << cut;
    for (int length = 1; length <= c.longest_flash; ++length) {
      // The old scene returns after the flash, so only the very first picture may be intra.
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
  // Reads speed by reference, so the value set in the loop below takes effect. At 5 samples a
  // picture, picture 15 is at 75, still short of the wrap at 80.
  const auto left = [&speed](int i) { return speed * i % (kWidth - kSide); };
  const Film film = [&](int i) {
    DrawnPicture picture = background;
    // New noise in each picture, so the patch cannot be predicted from its neighbours even when it
    // stays in place.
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
        // B pictures are passed over, and so are both ends of the film. What remains has several
        // pictures before and after it.
        if (h264_is_b_type(out.i_type) || out.i_pts < 5 || out.i_pts > 15) return;
        float resting = 0;
        float moving = 0;
        for (int x = 0; x < h.mb.i_mb_width; ++x) {
          const auto lowered = [&](int y) {
            const int mb = x + y * h.mb.i_mb_stride;
            // How far the offset went below that of adaptive quantisation alone: positive means a
            // lower QP, because later pictures build on this macroblock.
            return h.fenc->f_qp_offset_aq[mb] - h.fenc->f_qp_offset[mb];
          };
          // The mean of the bottom row, which the patch in rows 1 and 2 never touches.
          resting += lowered(4) / static_cast<float>(h.mb.i_mb_width);
          const int from = left(static_cast<int>(out.i_pts));
          // Counts only macroblocks that lie wholly inside the patch. With its left edge at 5 it
          // covers 5 to 36, so just the one from 16 to 31 qualifies. The largest value is kept,
          // which makes the comparison stricter.
          if (16 * x >= from && 16 * x + 16 <= from + kSide) moving = std::max(moving, lowered(1));
        }
        EXPECT_GT(resting, moving + 2) << lookahead << " " << bframes << " " << out.i_pts;
        ++checked;
      });
      // Without this, the test would pass even if no picture had reached the comparison.
      EXPECT_GT(checked, 2);
    }
  }
}

TEST(H264Lookahead, KeepsToTheIntervalAndToWhatTheCallerWants) {
  const Film still = Drawn("still");
  h264_param_t param = Record();
  param.i_bframe = 2;
  param.i_keyint_max = 10;
  param.i_keyint_min = 4;
  // The IDR picture at 3 comes sooner than i_keyint_min allows by itself, so this also checks that
  // the caller's wish goes first.
  const std::map<int, int> wanted = {{3, H264_TYPE_IDR},
                                     {5, H264_TYPE_I},
                                     {7, H264_TYPE_P},
                                     {9, H264_TYPE_BREF},
                                     {11, H264_TYPE_KEYFRAME}};
  for (const int adaptive : {H264_B_ADAPT_NONE, H264_B_ADAPT_FAST, H264_B_ADAPT_TRELLIS}) {
    param.i_bframe_adaptive = adaptive;
    for (const int lookahead : {0, 15}) {
      param.rc.i_lookahead = lookahead;
      // Key pictures come at 0, 10 and 20. The last picture before each is a P picture, so no B
      // picture reaches across a key picture.
      EXPECT_EQ(Types(param, still, 24), "IBbPBbPBbPIBbPBbPBbPIBbP") << adaptive << lookahead;
      const std::string types = Types(param, still, 24, wanted);
      // The next interval counts from the last key picture.
      for (const auto& [i, type] :
           std::map<int, char>{{3, 'I'}, {5, 'i'}, {7, 'P'}, {9, 'b'}, {11, 'I'}, {21, 'I'}})
        EXPECT_EQ(types[i], type) << types << " " << i;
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
      // The speed is the number of clip pictures skipped per coded one; at 0 the film stands
      // still.
      const std::string types = Types(
          param, [speed](int i) { return Drawn("pan")(speed * i); }, 40);
      return std::count(types.begin(), types.end(), 'b') +
             std::count(types.begin(), types.end(), 'B');
    };
    const auto resting = count_b(0);
    // With three B pictures in a row at most, 40 pictures can hold no more than 29, so a still
    // film has to come close to that.
    EXPECT_GT(resting, 25) << adaptive;
    EXPECT_LT(count_b(8), resting * 2 / 3) << adaptive;
  }
}

// A decoder that gets its bits at a constant rate has each picture in time.
TEST(H264Lookahead, NeverEmptiesTheBuffer) {
  constexpr int kPictures = 90;
  const struct {
    int rc_method;
    int kbps;
    int max_kbps;
    int buffer_kbit;
    int lookahead;
  } kCases[] = {
      {H264_RC_ABR, 200, 200, 200, 0},  {H264_RC_ABR, 200, 200, 60, 0},
      {H264_RC_ABR, 200, 200, 60, 20},  {H264_RC_ABR, 200, 200, 600, 20},
      {H264_RC_ABR, 200, 400, 100, 20}, {H264_RC_ABR, 200, 400, 100, 0},
      {H264_RC_CRF, 0, 150, 50, 20},    {H264_RC_CRF, 0, 150, 50, 0},
  };
  for (const char* const clip : {"pan", "cut"}) {
    for (const auto& c : kCases) {
      SCOPED_TRACE(std::string(clip) + " " + std::to_string(&c - kCases));
      h264_param_t param = Record();
      param.i_bframe = 2;
      param.rc.i_rc_method = c.rc_method;
      param.rc.f_rf_constant = 3;  // More than the rate allows.
      param.rc.i_bitrate = c.kbps;
      param.rc.i_vbv_max_bitrate = c.max_kbps;
      param.rc.i_vbv_buffer_size = c.buffer_kbit;
      param.rc.i_lookahead = c.lookahead;
      // Bits that arrive during one picture, taking i_fps_num as pictures per second.
      const double refill = 1000.0 * c.max_kbps / param.i_fps_num;
      const double size = 1000.0 * c.buffer_kbit;
      double fill = 0.9 * size;
      double least = fill;
      int64_t bits = 0;
      const int coded =
          Code(param, Drawn(clip), kPictures, [&](const h264_t&, const h264_picture_t&, int bytes) {
            // The picture leaves the buffer whole, and the level is noted before the refill, where
            // it is lowest. What arrives beyond the size is lost, so bits saved earlier cannot be
            // hoarded without limit.
            fill -= 8 * bytes;
            bits += 8 * bytes;
            least = std::min(least, fill);
            fill = std::min(fill + refill, size);
          });
      EXPECT_EQ(coded, kPictures);
      EXPECT_GT(least, 0);
      const double kbps = static_cast<double>(bits) / 1000 * param.i_fps_num / kPictures;
      // Constant quality has no bitrate of its own. As the quality asked for needs more than is
      // allowed, the maximum becomes the rate to expect.
      const int wanted = c.kbps ? c.kbps : c.max_kbps;
      EXPECT_GT(kbps, 0.85 * wanted);
      EXPECT_LT(kbps, 1.15 * wanted);
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
