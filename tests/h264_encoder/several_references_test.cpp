// Films that come cheap to an encoder which remembers more than the picture before.
#include <gtest/gtest.h>

#include "tests/h264_encoder/record_trial.h"

namespace OrvanRTC {
namespace {

// Behind the first pictures, where everything is new.
size_t Bytes(const h264_param_t& param, const std::function<DrawnPicture(int)>& film) {
  size_t bytes = 0;
  const std::vector<CodedPicture> coded = Code({.param = param, .pictures = 16, .film = film});
  EXPECT_EQ(coded.size(), 16u);
  for (size_t i = 6; i < coded.size(); ++i) bytes += coded[i].bytes.size();
  return bytes;
}

h264_param_t Record() {
  h264_param_t param = TrialRecord();
  param.rc.i_rc_method = H264_RC_CQP;
  param.rc.i_qp_constant = 28;
  param.analyse.b_mixed_references = 0;
  return param;
}

// Noise, number `left` in one half of each macroblock and `right` in the other.
DrawnPicture Mixed(int left, int right) {
  static const DrawnClip noise("noise", kRecordWidth, kRecordHeight);
  DrawnPicture picture = noise.Draw(10 + left);
  const DrawnPicture other = noise.Draw(10 + right);
  for (int k = 0; k < 3; ++k) {
    const int half = k ? 4 : 8;
    const int width = k ? picture.ChromaWidth() : picture.width;
    for (size_t i = 0; i < picture.plane[k].size(); ++i) {
      if (static_cast<int>(i) % width / half % 2) picture.plane[k][i] = other.plane[k][i];
    }
  }
  return picture;
}

TEST(H264SeveralReferences, RememberPicturesThatComeBack) {
  const auto turns = [](int i) { return Mixed(i % 3, i % 3); };
  h264_param_t param = Record();
  const size_t forgetful = Bytes(param, turns);
  param.i_frame_reference = 3;
  EXPECT_LT(10 * Bytes(param, turns), forgetful);
}

TEST(H264SeveralReferences, MayDifferWithinAMacroblock) {
  const auto turns = [](int i) { return Mixed(i % 2, 2 + i % 3); };
  h264_param_t param = Record();
  param.i_frame_reference = 3;
  const size_t common = Bytes(param, turns);
  param.analyse.b_mixed_references = 1;
  EXPECT_LT(10 * Bytes(param, turns), common);
}

}  // namespace
}  // namespace OrvanRTC
