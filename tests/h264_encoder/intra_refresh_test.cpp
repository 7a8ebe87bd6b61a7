// Intra columns in place of key pictures: whoever starts in the midst of the stream sees everything
// right after one round.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>

#include "tests/h264_encoder/record_trial.h"
#include "tools/h264_judge/decoder.h"

namespace OrvanRTC {
namespace {

// A scene that moves to the left, so fast that blocks come from where nothing is renewed yet.
std::function<DrawnPicture(int)> Sweep(int width, int height) {
  // An even speed, so that the colour planes, at half the size, move by exactly 10 samples.
  constexpr int kSpeed = 20;
  // Wide enough for the window to move 100 times; the longest case below has 62 pictures.
  const DrawnPicture scene = DrawnClip("still", width + 100 * kSpeed, height).Draw(0);
  // The scene is captured by value, since the function that is returned outlives this call.
  return [=](int i) {
    DrawnPicture picture(width, height);
    for (int plane = 0; plane < 3; ++plane) {
      const int scale = plane ? 2 : 1;
      for (int y = 0; y < height / scale; ++y) {
        // Halving the whole offset works because both terms are even. For a width of 240 the scene
        // is 2240 wide; in a colour plane, row 1 of picture 3 starts at (2240 + 60) / 2 = 1150,
        // which is one row of 1120 and 30 samples.
        const auto row = scene.plane[plane].begin() + (scene.width * y + kSpeed * i) / scale;
        std::copy_n(row, width / scale, picture.plane[plane].begin() + width / scale * y);
      }
    }
    return picture;
  };
}

TEST(H264IntraRefresh, RenewsThePictureWithoutKeyPictures) {
  const struct {
    int keyint, subpel_refine, psy, cabac, width;
    const char* clip;
  } kCases[] = {
      {10, 2, 1, 1, 100, "pan"},   {10, 2, 0, 1, 100, "noise"}, {4, 5, 1, 0, 160, "pan"},
      {10, 7, 1, 1, 100, "pan"},   {10, 9, 0, 1, 100, "fade"},  {20, 1, 1, 1, 240, "pan"},
      {12, 2, 1, 1, 16, "noise"},  {12, 10, 1, 1, 100, "pan"},  {20, 2, 1, 1, 240, "still"},
      {20, 5, 1, 0, 240, "still"}, {20, 9, 0, 1, 240, "still"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(std::string(c.clip) + " " + std::to_string(c.subpel_refine));
    RecordTrial trial;
    trial.clip = c.clip;
    if (std::string(c.clip) == "still") trial.film = Sweep(c.width, kRecordHeight);
    // Room for three rounds after the first picture: an interval of 10 gives 32 pictures, 0 to 31.
    trial.pictures = 3 * c.keyint + 2;
    trial.param.i_width = c.width;
    trial.param.b_intra_refresh = 1;
    trial.param.i_keyint_max = c.keyint;
    trial.param.b_cabac = c.cabac;
    trial.param.analyse.b_psy = c.psy;
    trial.param.analyse.i_subpel_refine = c.subpel_refine;
    trial.param.analyse.i_trellis = c.subpel_refine == 10 ? 2 : 0;
    const std::vector<CodedPicture> coded = Code(trial);
    ASSERT_EQ(coded.size(), static_cast<size_t>(trial.pictures));
    std::vector<int> keys;
    // Picture 0 is left out: the stream has to begin with a real key picture, and only the later
    // ones must all be predicted.
    for (int i = 1; i < trial.pictures; ++i) {
      EXPECT_EQ(coded[i].out.i_type, H264_TYPE_P);
      if (coded[i].out.b_keyframe) keys.push_back(i);
    }
    ASSERT_EQ(keys.size(), 3u);
    // Message type 6 of H.264 is the recovery point. Its first number says how many frames after
    // this one the picture is right.
    const std::vector<std::vector<uint8_t>> recovery = coded[keys[1]].Messages(6);
    ASSERT_EQ(recovery.size(), 1u);
    const int rounds_end = keys[1] + static_cast<int>(BitReader(recovery[0]).Ue());
    EXPECT_LT(rounds_end, keys[2]);
    // Fresh at the second round's start, so it knows nothing of the pictures before.
    H264Decoder decoder;
    int exact = 0;
    for (int i = keys[1]; i < trial.pictures; ++i) {
      DrawnPicture shown;
      // Decode stands first in the condition so that the decoder is fed every picture, including
      // those before the round's end, whose result isn't judged.
      if (!decoder.Decode(coded[i].bytes, &shown) || i < rounds_end) continue;
      EXPECT_TRUE(shown == coded[i].held) << i;
      ++exact;
    }
    // One picture may be missing. With 32 pictures and a round that ends at 28, four are due and
    // at least three must have been compared.
    EXPECT_GE(exact, trial.pictures - rounds_end - 1);
  }
}

}  // namespace
}  // namespace OrvanRTC
