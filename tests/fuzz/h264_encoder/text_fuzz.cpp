// Damaged statistics of a first pass, matrices, zones and options. What the encoder accepts it has
// to be able to code with.
#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <string>

#include "h264_encoder/control/encoder.h"
#include "h264_encoder/control/param_options.h"
#include "tests/fuzz/damaged.h"
#include "tests/fuzz/fuzz_setting.h"
#include "tools/drawn_clips/drawn_clips.h"

namespace OrvanRTC {
namespace {

// Records the statistics of an intact first pass, then damages one of three texts per payload,
// puts it into a fresh parameter record and tries a complete encode. Of four payloads in a row,
// two use statistics, the second of them with a rate buffer, one uses matrices and one zones. One
// temporary path holds the recorded statistics first and the damaged files later, so the recording
// has to be read before the loop starts.
constexpr int kWidth = 48;
constexpr int kHeight = 32;
constexpr int kPictures = 12;

h264_param_t Record() {
  h264_param_t param;
  h264_param_default(&param);
  param.i_width = kWidth;
  param.i_height = kHeight;
  param.analyse.i_subpel_refine = 2;
  param.rc.i_rc_method = H264_RC_ABR;
  param.rc.i_bitrate = 100;
  return param;
}

// Whether the record was accepted.
bool Code(const h264_param_t& param) {
  // Built once and shared by all calls, since each encode draws the same pictures.
  static const DrawnClip clip("cut", kWidth, kHeight);
  h264_t* const h = h264_encoder_open(param);
  if (!h) return false;
  for (int i = 0;; ++i) {
    // The planes below point into this object, so it has to live until the encode call returns.
    DrawnPicture source = clip.Draw(2 * i);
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
    // Pictures 0 to 14 are handed in; after them null pictures drain what the encoder still holds,
    // until it returns no more bytes. A size of 0 while input remains does not end the loop.
    const bool more = i < kPictures + 3;
    const int size = h264_encoder_encode(h, &nal, &nals, more ? &picture : nullptr, &out);
    if (size <= 0 && !more) break;
  }
  h264_encoder_close(h);
  return true;
}

// Text stays text: mostly other digits, signs and words, now and then anything.
std::string Damage(const std::string& text, std::mt19937& random) {
  if (random() % 8 == 0) {
    const Payload bytes = Damaged(Payload(text.begin(), text.end()), random);
    return {bytes.begin(), bytes.end()};
  }
  constexpr char kOther[] = "0123456789-.,:;=/ \nIPBbnx";
  std::string damaged = text;
  for (int n = 1 + random() % 3; n > 0; --n) {
    const size_t at = random() % damaged.size();
    // The subtraction leaves out the terminating zero of the literal.
    const char other = kOther[random() % (sizeof(kOther) - 1)];
    switch (random() % 3) {
      case 0:
        damaged[at] = other;
        break;
      case 1:
        damaged.insert(at, 1, other);
        break;
      default:
        damaged.erase(at, 1 + random() % 3);
    }
    // The next turn takes a random number modulo the size, so the text must not become empty.
    if (damaged.empty()) return " ";
  }
  return damaged;
}

TEST(H264TextFuzz, WhatIsAcceptedCanBeCoded) {
  const std::string path = testing::TempDir() + "h264_text_fuzz_" + std::to_string(getpid());
  h264_param_t first = Record();
  first.rc.b_stat_write = 1;
  first.rc.psz_stat_out = path.c_str();
  ASSERT_TRUE(Code(first));
  std::ifstream file(path);
  const std::string statistics((std::istreambuf_iterator<char>(file)), {});
  const std::string matrices =
      "INTRA4X4_LUMA = 6,12,19,26,12,19,26,31,19,26,31,35,26,31,35,39 # so\n"
      "INTER4X4_LUMA = 0\nINTER4X4_CHROMA = 9,9,9,9,9,9,9,9,9,9,9,9,9,9,9,1\n";
  const std::string zones =
      "0,3,q=20/2,5,b=0.5,ref=1,no-deblock,me=umh,subme=1/7,9,psy-rd=1:0,slices=2";

  std::mt19937 random(static_cast<uint32_t>(FuzzSetting("FUZZ_SEED", 1)));
  const uint64_t payloads = FuzzSetting("FUZZ_PAYLOADS", 400);
  uint64_t accepted = 0;
  for (uint64_t i = 0; i < payloads; ++i) {
    h264_param_t param = Record();
    // Declared outside the branches because psz_zones points into it until Code returns.
    std::string text;
    if (i % 4 == 3) {
      text = Damage(zones, random);
      param.rc.psz_zones = text.c_str();
    } else {
      text = Damage(i % 4 == 2 ? matrices : statistics, random);
      // The temporary stream is closed at the end of this statement, so the whole text is on disk
      // before the encoder opens the file.
      std::ofstream(path, std::ios::binary) << text;
      if (i % 4 == 2) {
        param.psz_cqm_file = path.c_str();
      } else {
        param.rc.b_stat_read = 1;
        param.rc.psz_stat_in = path.c_str();
        if (i % 4 == 1) param.rc.i_vbv_max_bitrate = param.rc.i_vbv_buffer_size = 120;
      }
    }
    accepted += Code(param);
  }
  for (const char* const suffix : {"", ".mbtree"}) std::filesystem::remove(path + suffix);
  std::printf("accepted: %d %%\n", static_cast<int>(100 * accepted / payloads));
  // Both bounds matter: if nothing were accepted, no damaged text would reach the coding loop, and
  // if everything were, the damage would not test rejection.
  EXPECT_GT(accepted, 0u);
  EXPECT_LT(accepted, payloads);
}

}  // namespace
}  // namespace OrvanRTC
