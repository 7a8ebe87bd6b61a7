// Options by name, as somebody would write them.
#include "h264_encoder/control/param_options.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

namespace OrvanRTC {
namespace {

// Each test starts from fresh defaults, but within a test the options add up in param_, so the
// order of the calls matters.
class H264Options : public testing::Test {
 protected:
  H264Options() { h264_param_default(&param_); }
  int Set(const char* name, const char* value = nullptr) {
    return h264_param_parse(&param_, name, value);
  }

  h264_param_t param_;
};

TEST_F(H264Options, AreAllKnown) {
  std::istringstream names(
      "asm threads lookahead-threads sliced-threads sync-lookahead deterministic n-deterministic "
      "cpu-independent level level-idc bluray-compat avcintra-class sar overscan videoformat "
      "fullrange colorprim transfer colormatrix chromaloc fps ref frameref dpb-size keyint "
      "min-keyint keyint-min scenecut intra-refresh bframes b-adapt b-bias b-pyramid open-gop nf "
      "filter deblock slice-max-size slice-max-mbs slice-min-mbs slices slices-max cabac cabac-idc "
      "interlaced tff bff constrained-intra cqm cqmfile cqm4 cqm8 cqm4i cqm4p cqm4iy cqm4ic cqm4py "
      "cqm4pc cqm8i cqm8p log dump-yuv analyse partitions 8x8dct weightb weight-b weightp direct "
      "direct-pred chroma-qp-offset me merange me-range mvrange mv-range mvrange-thread "
      "mv-range-thread subme subq psy-rd psy chroma-me mixed-refs trellis fast-pskip dct-decimate "
      "deadzone-inter deadzone-intra nr bitrate qp crf crf-max rc-lookahead qpmin qp-min qpmax "
      "qp-max qpstep qp-step ratetol vbv-maxrate vbv-bufsize vbv-init ipratio ip-factor pbratio "
      "pb-factor aq-mode aq-strength pass stats qcomp mbtree qblur cplxblur cplx-blur zones "
      "crop-rect psnr ssim aud sps-id global-header repeat-headers annexb force-cfr nal-hrd filler "
      "pic-struct fake-interlaced frame-packing stitchable opencl opencl-clbin opencl-device usage "
      "broadcast numsmallp pre-denoise syncinterval bcmltnum bcmltinterval");
  // Only the name is judged. "1" is no good value for some of these, such as the matrices that
  // want 16 numbers, and H264_PARAM_BAD_VALUE is fine here.
  for (std::string name; names >> name;) {
    EXPECT_NE(Set(name.c_str(), "1"), H264_PARAM_BAD_NAME) << name;
  }
  // Names have to match in full and in case; a beginning is not enough.
  EXPECT_EQ(Set("Cabac"), H264_PARAM_BAD_NAME);
  EXPECT_EQ(Set("cab"), H264_PARAM_BAD_NAME);
  EXPECT_EQ(Set(nullptr), H264_PARAM_BAD_NAME);
}

TEST_F(H264Options, SwitchesMayBeTurnedAround) {
  // A missing value counts as true, and the prefix turns it into 0. Below, "false" is turned into
  // 1, and the prefix works without its hyphen too.
  EXPECT_EQ(Set("no-cabac"), 0);
  EXPECT_EQ(param_.b_cabac, 0);
  EXPECT_EQ(Set("nocabac", "false"), 0);
  EXPECT_EQ(param_.b_cabac, 1);
  EXPECT_EQ(Set("no-cabac", "perhaps"), H264_PARAM_BAD_VALUE);
  EXPECT_EQ(Set("no-deblock"), 0);
  EXPECT_EQ(param_.b_deblocking_filter, 0);
}

TEST_F(H264Options, TakeValuesInManyForms) {
  // An underscore in a name counts as a hyphen.
  EXPECT_EQ(Set("rc_lookahead", "10"), 0);
  EXPECT_EQ(param_.rc.i_lookahead, 10);
  EXPECT_EQ(Set("keyint", "infinite"), 0);
  // 300 is below the 1 << 30 that "infinite" stands for, so the maximum stays. After "keyint" is
  // set to 250 the same call raises the maximum to 300, as the minimum may not exceed it.
  EXPECT_EQ(Set("min-keyint", "300"), 0);
  EXPECT_EQ(param_.i_keyint_max, 1 << 30);
  EXPECT_EQ(Set("keyint", "250"), 0);
  EXPECT_EQ(Set("min-keyint", "300"), 0);
  EXPECT_EQ(param_.i_keyint_max, 300);
  // A level is kept as ten times its number, so "4.1" and "41" both give 41. "1b" has no such
  // number and is kept as 9.
  for (const auto& [text, level] : {std::pair{"1b", 9}, {"4.1", 41}, {"41", 41}}) {
    EXPECT_EQ(Set("level", text), 0);
    EXPECT_EQ(param_.i_level_idc, level);
  }
  EXPECT_EQ(Set("fps", "30000/1001"), 0);
  // Checks both parts of the fraction at once: 30000 * 10000 + 1001 = 300001001.
  EXPECT_EQ(param_.i_fps_num * 10000 + param_.i_fps_den, 300001001u);
  EXPECT_EQ(Set("fps", "29.97"), 0);
  // A decimal becomes thousandths, 29970 / 1000. It is neither reduced nor taken for 30000 / 1001.
  EXPECT_EQ(param_.i_fps_num * 10000 + param_.i_fps_den, 299701000u);
  // "1" is a threshold of 1 here and not a switch, while "false" still turns the detection off.
  for (const auto& [text, threshold] : {std::pair{"false", 0}, {"0", 0}, {"40", 40}, {"1", 1}}) {
    EXPECT_EQ(Set("scenecut", text), 0);
    EXPECT_EQ(param_.i_scenecut_threshold, threshold);
  }
  // A number cannot do without its value, unlike a switch.
  EXPECT_EQ(Set("bitrate"), H264_PARAM_BAD_VALUE);
  // Words given as values may be in any case, as "UMH" below, though names may not.
  EXPECT_EQ(Set("threads", "AUTO"), 0);
  EXPECT_EQ(param_.i_threads, 0);
  EXPECT_EQ(Set("deblock", "-2,1"), 0);
  EXPECT_EQ(param_.i_deblocking_filter_alphac0, -2);
  EXPECT_EQ(param_.i_deblocking_filter_beta, 1);
  EXPECT_EQ(Set("me", "UMH"), 0);
  EXPECT_EQ(param_.analyse.i_me_method, int{H264_ME_UMH});
  EXPECT_EQ(Set("asm", "SSSE3,LZCNT"), 0);
  // Two names set nine bits, so a name can stand for several flags.
  EXPECT_EQ(param_.cpu, 0x7Fu | 0x200 | 0x100000);
  EXPECT_EQ(Set("asm", "abacus"), H264_PARAM_BAD_VALUE);
  EXPECT_EQ(Set("cqm4py", "1,2,3"), H264_PARAM_BAD_VALUE);
  // Exactly 16 numbers, the last of which lands at index 15. This name fills the chroma list as
  // well, which is the one checked.
  EXPECT_EQ(Set("cqm4p", "16,1,2,3,4,5,6,7,8,9,10,11,12,13,14,255"), 0);
  EXPECT_EQ(param_.cqm_4pc[15], 255);
  EXPECT_EQ(Set("crop-rect", "2,4,6"), H264_PARAM_BAD_VALUE);
  // A number out of range is no error but ends as 0. Cut to eight bits it would have been 1.
  EXPECT_EQ(Set("usage", "257"), 0);
  EXPECT_EQ(param_.i_usage, 0);
  EXPECT_EQ(Set("usage", "broadcast"), 0);
  EXPECT_EQ(param_.i_usage, int{kH264UsageBroadcast});
}

}  // namespace
}  // namespace OrvanRTC
