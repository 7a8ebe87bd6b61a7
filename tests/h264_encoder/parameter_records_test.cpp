// Encoders opened with a parameter record of the caller's own: each option codes pictures that a
// decoder shows exactly.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <deque>
#include <functional>
#include <random>
#include <vector>

#include "h264_encoder/control/encoder.h"
#include "tools/h264_judge/decoder.h"
#include "tools/h264_judge/records.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

// Opens encoders from records that start at Record() and differ in a few fields. The first two
// tests leave the coding to JudgeRecord, whose verdict names no faults when the decoder shows the
// right pictures. The others call the encoder themselves to look at slice sizes, lossless coding,
// input layouts and refusals, and close each encoder they open. The size is deliberately awkward:
// 100x52 takes 7 x 4 = 28 macroblocks, of which the last column and row are only partly filled.
constexpr int kWidth = 100;
constexpr int kHeight = 52;

h264_param_t Record() { return PlainRecord(kWidth, kHeight); }

TEST(H264ParameterRecords, CodeWhatADecoderShows) {
  constexpr int kPictures = 24;
  for (const H264Record& record : H264Records()) {
    // An option without an occurs function starts at 1 and so passes the check below. For the
    // others the feature has to turn up in at least one of the two clips, as a stream that ignored
    // the option would also decode without fault.
    int64_t occurred = !record.occurs;
    for (const char* clip_name : {"fade", "noise"}) {
      const DrawnClip clip(clip_name, kWidth, kHeight);
      H264RecordTrial trial = {
          .param = Record(), .film = [&](int i) { return clip.Draw(i); }, .pictures = kPictures};
      record.change(&trial.param);
      const H264RecordVerdict verdict = JudgeRecord(trial);
      EXPECT_EQ(verdict.Faults(kPictures), "") << record.name << ", " << clip_name;
      if (record.occurs) occurred += record.occurs(verdict);
    }
    EXPECT_GT(occurred, 0) << record.name;
  }
}

// Several options at once, in pictures of any size, and others from some picture on.
TEST(H264ParameterRecords, MayBeCombinedAndChanged) {
  int refused = 0;  // Some matrices leave no room for the finest quantiser.
  for (uint32_t seed = 0; seed < 80; ++seed) {
    std::mt19937 random(seed);
    const auto below = [&random](int end) { return static_cast<int>(random() % end); };
    // Sizes are even, from 2x2 to 100x60, because 4:2:0 chroma has half as many samples each way.
    const int width = 2 + 2 * below(50);
    const int height = 2 + 2 * below(30);
    const bool both = below(2);
    const auto change = [&](h264_param_t* param) {
      // below(4) gives 0 to 3 and the loop includes 0, so one to four options are applied. A later
      // one may overwrite an earlier one.
      for (int i = below(4); i >= 0; --i) {
        // Options for B pictures are drawn only when the whole film started from PlainRecordOfB.
        const std::vector<H264Record>& records =
            both && below(2) ? H264RecordsOfB() : H264Records();
        records[below(static_cast<int>(records.size()))].change(param);
      }
    };
    const DrawnClip clip(kDrawnClips[below(static_cast<int>(kDrawnClips.size()))], width, height);
    H264RecordTrial trial = {
        .param = both ? PlainRecordOfB(width, height) : PlainRecord(width, height),
        .film = [&clip](int i) { return clip.Draw(i); },
        .pictures = 16};
    change(&trial.param);
    // Pictures keep pointers to these records. A deque leaves its elements in place when it grows
    // at the end, while a vector would move them and leave the pointers dangling.
    std::deque<h264_param_t> changed;
    trial.prepare = [&](h264_picture_t* picture) {
      // About one picture in eight asks for a type of its own, and independently one in four
      // brings a changed record. Each changed record starts from trial.param, so changes do not
      // pile up from picture to picture.
      if (below(8) == 0) picture->i_type = below(H264_TYPE_KEYFRAME + 1);
      if (below(4)) return;
      changed.push_back(trial.param);
      change(&changed.back());
      picture->param = &changed.back();
    };
    const H264RecordVerdict verdict = JudgeRecord(trial);
    // A trial without a single coded picture counts as refused and is not judged. The limit below
    // keeps such trials to at most 2 of the 80.
    refused += verdict.coded == 0;
    if (verdict.coded > 0) {
      EXPECT_EQ(verdict.Faults(trial.pictures), "") << seed;
    }
  }
  EXPECT_LT(refused, 3);
}

TEST(H264ParameterRecords, KeepTheLimitsOfSlices) {
  // Codes one picture of noise and returns the payload size of each slice. Other units, such as
  // parameter sets, are left out, since the limits concern slices alone.
  const auto sizes = [](const std::function<void(h264_param_t*)>& change) {
    h264_param_t param = Record();
    change(&param);
    h264_t* const h = h264_encoder_open(param);
    DrawnPicture source = DrawnClip("noise", kWidth, kHeight).Draw(0);
    h264_picture_t picture = {};
    picture.img.i_csp = H264_CSP_I420;
    for (int k = 0; k < 3; ++k) {
      picture.img.plane[k] = source.plane[k].data();
      picture.img.i_stride[k] = k ? kWidth / 2 : kWidth;
    }
    h264_nal_t* nal;
    int nals = 0;
    h264_picture_t out;
    EXPECT_GT(h264_encoder_encode(h, &nal, &nals, &picture, &out), 0);
    std::vector<int> found;
    for (int i = 0; i < nals; ++i) {
      if (nal[i].i_type == NAL_SLICE || nal[i].i_type == NAL_SLICE_IDR)
        found.push_back(nal[i].i_payload);
    }
    h264_encoder_close(h);
    return found;
  };
  EXPECT_EQ(sizes([](h264_param_t* p) { p->i_slice_count = 3; }).size(), 3u);
  // 28 macroblocks at no more than 5 to a slice make five full slices and one of 3.
  EXPECT_EQ(sizes([](h264_param_t* p) { p->i_slice_max_mbs = 5; }).size(), 6u);  // of 28
  for (const int cabac : {0, 1}) {
    constexpr int kMost = 150;
    const std::vector<int> limited = sizes([cabac](h264_param_t* p) {
      p->b_cabac = cabac;
      p->i_slice_max_size = kMost;
      p->rc.i_qp_min = 26;  // No macroblock takes more.
    });
    EXPECT_GT(limited.size(), 3u);
    EXPECT_LE(*std::max_element(limited.begin(), limited.end()), kMost);
    // The largest slice must also pass 75 bytes; otherwise cutting the picture into needlessly
    // tiny slices would satisfy the limit too.
    EXPECT_GT(*std::max_element(limited.begin(), limited.end()), kMost / 2);
  }
}

TEST(H264ParameterRecords, LoseNothingAtQuantiserZero) {
  for (const char* const clip_name : {"pan", "noise"}) {
    const DrawnClip clip(clip_name, kWidth, kHeight);
    // Variant 0 is the plain case. The others change one thing each: CAVLC, finer motion search,
    // key pictures only, no 8x8 transform, and a rate factor of 0.
    for (const int variant : {0, 1, 2, 3, 4, 5}) {
      h264_param_t param = Record();
      param.rc.i_rc_method = H264_RC_CQP;
      param.rc.i_qp_constant = 0;
      param.b_cabac = variant != 1;
      if (variant == 2) param.analyse.i_subpel_refine = 8;
      if (variant == 3) param.i_keyint_max = 1;
      if (variant == 4) param.analyse.b_transform_8x8 = 0;
      if (variant == 5) {
        param.rc.i_rc_method = H264_RC_CRF;
        param.rc.f_rf_constant = 0;
        // The rate factor alone has to make the coding lossless; a quantiser of 30 taken from here
        // by mistake would show up as differing samples.
        param.rc.i_qp_constant = 30;
      }
      h264_t* const h = h264_encoder_open(param);
      ASSERT_NE(h, nullptr);
      H264Decoder decoder;
      for (int i = 0; i < 12; ++i) {
        DrawnPicture source = clip.Draw(i);
        h264_picture_t picture = {};
        picture.img.i_csp = H264_CSP_I420;
        for (int k = 0; k < 3; ++k) {
          picture.img.plane[k] = source.plane[k].data();
          picture.img.i_stride[k] = k ? kWidth / 2 : kWidth;
        }
        h264_nal_t* nal;
        int nals;
        h264_picture_t out;
        const int size = h264_encoder_encode(h, &nal, &nals, &picture, &out);
        ASSERT_GT(size, 0);
        DrawnPicture shown;
        // The payloads of one picture follow each other in memory, so the first pointer together
        // with the total size covers all of them.
        ASSERT_TRUE(decoder.Decode({nal->p_payload, static_cast<size_t>(size)}, &shown));
        // The comparison is with the source and not with the encoder's reconstruction, so any lost
        // sample fails.
        ASSERT_TRUE(shown == source) << clip_name << " " << variant << " " << i;
      }
      h264_encoder_close(h);
    }
  }
}

// The same picture in another layout gives the same bytes.
TEST(H264ParameterRecords, TakePicturesInEveryLayout) {
  const DrawnPicture source = DrawnClip("pan", kWidth, kHeight).Draw(0);
  const std::vector<uint8_t>& y = source.plane[0];
  const std::vector<uint8_t>& u = source.plane[1];
  const std::vector<uint8_t>& v = source.plane[2];
  std::vector<uint8_t> uv(2 * u.size());
  std::vector<uint8_t> vu(2 * u.size());
  // NV12 stores U before V in each pair and NV21 stores V before U.
  for (size_t i = 0; i < u.size(); ++i) {
    uv[2 * i] = vu[2 * i + 1] = u[i];
    uv[2 * i + 1] = vu[2 * i] = v[i];
  }
  // The planes are taken by value, because flipping rewrites them.
  const auto encode = [](int csp, std::vector<std::vector<uint8_t>> planes) {
    h264_t* const h = h264_encoder_open(Record());
    h264_picture_t picture = {};
    picture.img.i_csp = csp;
    for (size_t i = 0; i < planes.size(); ++i) {
      // Separate chroma planes are 50 wide, but an interleaved plane holds 50 pairs and is
      // therefore as wide as luma.
      const int stride = i && planes.size() == 3 ? kWidth / 2 : kWidth;
      // For a flipped layout the rows are stored bottom up: of 52 luma rows, row 0 goes to place
      // 51. The pointer and the stride stay as they are, and the encoder has to turn the picture
      // back.
      if (csp & H264_CSP_VFLIP) {
        const std::vector<uint8_t> upright = planes[i];
        const size_t rows = upright.size() / stride;
        for (size_t row = 0; row < rows; ++row)
          std::memcpy(&planes[i][(rows - 1 - row) * stride], &upright[row * stride], stride);
      }
      picture.img.plane[i] = planes[i].data();
      picture.img.i_stride[i] = stride;
    }
    h264_nal_t* nal;
    int nals;
    h264_picture_t out;
    const int size = h264_encoder_encode(h, &nal, &nals, &picture, &out);
    // The payload belongs to the encoder, so it is copied before the encoder closes.
    const std::vector<uint8_t> unit(nal->p_payload, nal->p_payload + size);
    h264_encoder_close(h);
    return unit;
  };
  const std::vector<uint8_t> expected = encode(H264_CSP_I420, {y, u, v});
  EXPECT_TRUE(encode(H264_CSP_YV12, {y, v, u}) == expected);
  EXPECT_TRUE(encode(H264_CSP_NV12, {y, uv}) == expected);
  EXPECT_TRUE(encode(H264_CSP_NV21, {y, vu}) == expected);
  EXPECT_TRUE(encode(H264_CSP_I420 | H264_CSP_VFLIP, {y, u, v}) == expected);
}

TEST(H264ParameterRecords, AreRefusedWhenTheyAskForWhatIsNotThere) {
  // Each entry spoils one field of a record that is otherwise good. An odd width does not fit
  // 4:2:0, and 14 is no level of the standard, where 13 is followed by 20. Ordinary comparisons
  // with NaN are false, so a check that only asks whether a value is too small or too large would
  // let it through.
  const std::function<void(h264_param_t*)> kChanges[] = {
      [](h264_param_t* p) { p->i_width = 99; },
      [](h264_param_t* p) { p->i_csp = H264_CSP_RGB + 1; },
      [](h264_param_t* p) { p->crop_rect.i_left = 0xFFFFFFFE; },
      [](h264_param_t* p) { p->rc.i_bitrate = 0; },
      [](h264_param_t* p) { p->rc.i_rc_method = H264_RC_ABR + 1; },
      [](h264_param_t* p) { p->rc.f_rate_tolerance = NAN; },
      [](h264_param_t* p) { p->i_level_idc = 14; },
  };
  for (size_t i = 0; i < std::size(kChanges); ++i) {
    h264_param_t param = Record();
    kChanges[i](&param);
    h264_t* const h = h264_encoder_open(param);
    EXPECT_EQ(h, nullptr) << i;
    if (h) h264_encoder_close(h);
  }
}

}  // namespace
}  // namespace OrvanRTC
