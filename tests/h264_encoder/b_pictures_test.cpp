// B pictures: coded after the picture that follows them, and shown in their place.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "h264_encoder/control/encoder.h"
#include "tools/h264_judge/records.h"

namespace OrvanRTC {
namespace {

constexpr int kWidth = 112;
constexpr int kHeight = 80;
constexpr int kPictures = 23;

h264_param_t Record() { return PlainRecordOfB(kWidth, kHeight); }

using Film = std::function<DrawnPicture(int)>;
using Look = std::function<void(const h264_t&, const h264_picture_t& out)>;

// The clip lives inside the returned function, so a Film can be copied and called for any picture,
// in any order.
Film Drawn(const char* name) {
  return [clip = DrawnClip(name, kWidth, kHeight)](int i) { return clip.Draw(i); };
}

// Codes a film, decodes it again and expects no faults, so the tests that go through here check
// the stream besides their own question. The look at the encoder after each picture is optional.
H264RecordVerdict CodeAndDecode(const h264_param_t& param, const Film& film,
                                const Look& look = nullptr) {
  const H264RecordVerdict verdict =
      JudgeRecord({.param = param, .film = film, .pictures = kPictures, .on_picture = look});
  EXPECT_EQ(verdict.Faults(kPictures), "");
  return verdict;
}

TEST(H264BPictures, AreShownWhereTheyBelong) {
  // Each record meets every clip and every quantiser, but not all pairs of them.
  const char* const kClips[4] = {"pan", "noise", "cut", "still"};
  constexpr int kQuantisers[4] = {0, 10, 26, 40};
  size_t place = 0;
  for (const H264Record& record : H264RecordsOfB()) {
    for (size_t i = 0; i < 4; ++i) {
      // The quantisers move on by one with each record: the first has "pan" at 0 and "noise" at
      // 10, the second "pan" at 10 and "noise" at 26. That makes four runs for a record instead of
      // sixteen.
      const int qp = kQuantisers[(place + i) % 4];
      SCOPED_TRACE(record.name + ", " + kClips[i] + ", QP " + std::to_string(qp));
      h264_param_t param = Record();
      record.change(&param);
      // 0 leaves the limits as the record has them.
      if (qp) param.rc.i_qp_min = param.rc.i_qp_max = qp;
      // What the record is about has to happen at least once, or the run would prove nothing.
      EXPECT_GT(record.occurs(CodeAndDecode(param, Drawn(kClips[i]))), 0);
    }
    ++place;
  }
}

// Where everything goes its own steady way, neighbours say little. Where a camera shakes, the
// references do: between them it was elsewhere.
TEST(H264BPictures, TakeTheDirectModeThatSuitsThem) {
  const DrawnPicture scene = DrawnClip("still", 2 * kWidth, kHeight).Draw(0);
  // The scene is twice as wide as the picture and the view starts 56 samples in. The largest
  // shift, 2 * 22 = 44, stays inside it.
  const auto view = [&](const std::function<int(int)>& shift) {  // samples, by row of macroblocks
    DrawnPicture picture(kWidth, kHeight);
    for (int plane = 0; plane < 3; ++plane) {
      const int half = plane > 0;
      for (int y = 0; y < kHeight >> half; ++y) {
        // For chroma, y is doubled to find its row of macroblocks, and the final position is
        // halved.
        const int from = (kWidth / 2 + shift((y << half) / 16)) >> half;
        std::copy_n(&scene.plane[plane][(y * 2 * kWidth >> half) + from], kWidth >> half,
                    &picture.plane[plane][y * kWidth >> half]);
      }
    }
    return picture;
  };
  // Neighbouring rows move apart, but each at a steady pace, so a vector between the references,
  // scaled by time, fits a B picture well.
  const Film rows = [&](int i) { return view([i](int row) { return row % 2 ? 2 * i : -2 * i; }); };
  // With one B picture between references, the odd pictures are the B ones. They stand at 12 while
  // the references stand at 0 or 2, so scaled vectors mislead, but the neighbours in the same
  // picture agree.
  const Film shaking = [&](int i) { return view([i](int) { return i % 2 ? 12 : i % 4; }); };
  h264_param_t param = Record();
  param.i_bframe = 1;
  param.analyse.i_direct_mv_pred = H264_DIRECT_AUTO;
  param.rc.i_qp_min = param.rc.i_qp_max = 30;
  // The share of B pictures that choose the spatial mode. The film has to yield at least one, as
  // their number is the divisor.
  const auto spatial_percent = [&param](const Film& film) {
    int spatial = 0;
    int all = 0;
    CodeAndDecode(param, film, [&](const h264_t& h, const h264_picture_t&) {
      all += h.sh.i_type == SLICE_TYPE_B;
      spatial += h.sh.i_type == SLICE_TYPE_B && h.sh.b_direct_spatial_mv_pred;
    });
    return 100 * spatial / all;
  };
  // The margins leave room for a few pictures that choose the other mode.
  EXPECT_LT(spatial_percent(rows), 25);
  EXPECT_GT(spatial_percent(shaking), 75);
}

// With all that looks ahead; also beside another encoder.
TEST(H264BPictures, AreTheSameBytesOnEveryProcessorAndThread) {
  for (const int subpel_refine : {2, 9}) {
    h264_param_t param = Record();
    param.analyse.i_subpel_refine = subpel_refine;
    param.i_bframe_adaptive = H264_B_ADAPT_TRELLIS;
    param.i_bframe_pyramid = H264_B_PYRAMID_NORMAL;
    param.i_frame_reference = 2;
    param.rc.b_mb_tree = 1;
    param.rc.i_lookahead = 10;
    std::vector<uint8_t> beside[2];
    std::thread threads[2];
    // Each thread has its own i and writes its own vector, while both read the same param.
    for (int i = 0; i < 2; ++i)
      threads[i] = std::thread([&, i] { beside[i] = CodeAndDecode(param, Drawn("pan")).stream; });
    for (std::thread& thread : threads) thread.join();
    EXPECT_TRUE(beside[0] == beside[1]) << subpel_refine;
    // Changed once both threads have ended, since they read param by reference. With no processor
    // features the plain routines have to give the same bytes.
    param.cpu = 0;
    EXPECT_TRUE(CodeAndDecode(param, Drawn("pan")).stream == beside[0]) << subpel_refine;
  }
}

// Even if a caller wants two in a row as references: a decoder holds back no more than it was told.
TEST(H264BPictures, MayBeWantedAsReferences) {
  H264RecordTrial trial = {.param = Record(), .film = Drawn("pan"), .pictures = kPictures};
  trial.param.i_bframe = 4;
  trial.param.i_bframe_pyramid = H264_B_PYRAMID_NORMAL;
  trial.param.i_frame_reference = 6;
  int next = 0;
  trial.prepare = [&next](h264_picture_t* picture) {
    // Asks for pictures 2 and 3, 7 and 8 and so on as references and leaves the type of the others
    // to the encoder.
    const int place = next++ % 5;
    if (place == 2 || place == 3) picture->i_type = H264_TYPE_BREF;
  };
  const H264RecordVerdict verdict = JudgeRecord(trial);
  EXPECT_EQ(verdict.Faults(kPictures), "");
  // Faults alone would also be empty if each of these wishes had been ignored.
  EXPECT_TRUE(verdict.types.contains(H264_TYPE_BREF));
}

TEST(H264BPictures, AreCoarserThanTheirReferences) {
  h264_param_t param = Record();
  param.rc.i_rc_method = H264_RC_CQP;
  param.rc.i_qp_constant = 26;
  std::map<int, int> quantisers;
  // The last quantiser of a type stays in the map; with a constant quantiser it speaks for the
  // others.
  CodeAndDecode(param, Drawn("pan"), [&](const h264_t& h, const h264_picture_t& out) {
    quantisers[out.i_type] = h.sh.i_qp;
  });
  // An intra picture is three steps finer than a P picture, and a B picture two coarser. Comparing
  // whole maps also means that no other type may turn up.
  const std::map<int, int> expected = {{H264_TYPE_IDR, 23}, {H264_TYPE_P, 26}, {H264_TYPE_B, 28}};
  EXPECT_EQ(quantisers, expected);
}

// A cut gets an intra picture; two bright pictures in the midst of a scene don't.
TEST(H264Scenes, BeginWithAnIntraPicture) {
  const Film pan = Drawn("pan");
  // Turned round and inverted, the pictures share nothing with "pan" that would be worth
  // predicting from.
  const Film other = [&](int i) {  // upside down, and light for dark
    DrawnPicture picture = pan(i);
    for (std::vector<uint8_t>& plane : picture.plane) {
      std::reverse(plane.begin(), plane.end());
      for (uint8_t& sample : plane) sample = static_cast<uint8_t>(255 - sample);
    }
    return picture;
  };
  const DrawnPicture flash = Drawn("noise")(0);
  const auto intra = [](const h264_param_t& param, const Film& film) {
    std::vector<int> pictures;
    CodeAndDecode(param, film, [&](const h264_t& h, const h264_picture_t& out) {
      // Records the number of the picture itself, so the result doesn't depend on how many
      // pictures were coded before it.
      if (h264_is_intra_type(out.i_type)) pictures.push_back(h.fdec->i_frame);
    });
    return pictures;
  };
  const Film cut = [&](int i) { return i < 12 ? pan(i) : other(i); };
  // Both bright pictures are the same one, so the second could be predicted from the first as if a
  // new scene had begun.
  const Film with_flash = [&](int i) { return i == 12 || i == 13 ? flash : pan(i); };
  for (const int bframes : {0, 2}) {
    h264_param_t param = Record();
    param.i_bframe = bframes;
    param.i_scenecut_threshold = 40;
    EXPECT_EQ(intra(param, cut), (std::vector<int>{0, 12})) << bframes;
    EXPECT_EQ(intra(param, pan), std::vector<int>{0}) << bframes;
    // Telling a flash from a cut takes a look at the pictures behind it, where the old scene
    // returns. It is asked just of the encoder that holds pictures back for B pictures.
    if (bframes) {
      EXPECT_EQ(intra(param, with_flash), std::vector<int>{0});
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
