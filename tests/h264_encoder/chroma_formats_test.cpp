// Pictures whose chroma has more samples than in a call: 4:2:2, 4:4:4 and RGB.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

#include "tests/h264_encoder/record_trial.h"
#include "tools/h264_judge/decoder.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

// Neither size is a multiple of 16: 76 is four macroblocks and 12 samples, 52 is three and 4, so
// the pictures end inside a macroblock. The width is even, so a 4:2:2 chroma row has 38 whole
// samples.
constexpr int kWidth = 76;
constexpr int kHeight = 52;

// The QP is constant, so a case sets its quality through i_qp_constant alone.
h264_param_t Record(int csp) {
  h264_param_t param = TrialRecord();
  param.i_width = kWidth;
  param.i_height = kHeight;
  param.i_csp = csp;
  param.rc.i_rc_method = H264_RC_CQP;
  param.rc.i_qp_constant = 26;
  return param;
}

TEST(H264ChromaFormats, CodeWhatADecoderShows) {
  const struct {
    std::string name;
    std::function<void(h264_param_t*)> change;
  } kCases[] = {
      {"as it is", [](h264_param_t*) {}},
      {"fine", [](h264_param_t* p) { p->rc.i_qp_constant = 10; }},
      {"coarse", [](h264_param_t* p) { p->rc.i_qp_constant = 40; }},
      {"no 8x8 transform", [](h264_param_t* p) { p->analyse.b_transform_8x8 = 0; }},
      {"no loss", [](h264_param_t* p) { p->rc.i_qp_constant = 0; }},
      {"chroma counts", [](h264_param_t* p) { p->analyse.i_subpel_refine = 5; }},
      {"measured",
       [](h264_param_t* p) {
         p->analyse.i_subpel_refine = 9;
         p->analyse.i_trellis = 2;
       }},
      {"B pictures",
       [](h264_param_t* p) {
         p->i_bframe = 2;
         p->analyse.i_subpel_refine = 9;
       }},
      {"weights of the standard", [](h264_param_t* p) { p->i_cqm_preset = H264_CQM_JVT; }},
      {"denoised", [](h264_param_t* p) { p->analyse.i_noise_reduction = 800; }},
  };
  constexpr int kPictures = 12;
  int n = 0;
  for (const auto& c : kCases) {
    for (const int csp : {H264_CSP_I422, H264_CSP_I444}) {
      for (const int cabac : {0, 1}) {
        // Each clip meets every option, colour space and coder, though not all together.
        const char* const clip = (n + n / 4) % 2 ? "fade" : "noise";
        // Counts the combinations, four to an option. 0 to 3 give noise, fade, noise, fade; from 4
        // on n / 4 adds one, so 4 to 7 give fade, noise, fade, noise. A coder that met noise under
        // one option thus meets the fade under the next.
        ++n;
        SCOPED_TRACE(c.name + ", " + clip + ", colour space " + std::to_string(csp) +
                     ", arithmetic coding " + std::to_string(cabac));
        RecordTrial trial = {.param = Record(csp), .clip = clip, .pictures = kPictures};
        trial.param.b_cabac = cabac;
        // Comes after Record() and the coder, so that a case can override either of them, the QP
        // of 26 included.
        c.change(&trial.param);
        const std::vector<CodedPicture> coded = Code(trial);
        // Has to be fatal, as the loop below indexes coded up to kPictures.
        ASSERT_EQ(coded.size(), static_cast<size_t>(kPictures));
        // Any other QP loses something, so only the case with QP 0 goes on to be compared sample
        // by sample. The source is drawn again from the same clip, size and colour space.
        if (trial.param.rc.i_qp_constant) continue;
        const DrawnColourClip source(clip, kWidth, kHeight, csp);
        for (int i = 0; i < kPictures; ++i) EXPECT_TRUE(coded[i].held == source.Draw(i)) << i;
      }
    }
  }
}

// Noise that has to stay as it is takes fewer bits as plain samples.
TEST(H264ChromaFormats, SendPlainSamplesWhereThatIsCheaper) {
  for (const int csp : {H264_CSP_I420, H264_CSP_I422, H264_CSP_I444}) {
    for (const int cabac : {0, 1}) {
      SCOPED_TRACE("colour space " + std::to_string(csp) + ", arithmetic coding " +
                   std::to_string(cabac));
      RecordTrial trial = {.param = Record(csp), .clip = "noise", .pictures = 14};
      trial.param.b_cabac = cabac;
      // Very fine, yet not the 0 that the test above uses for coding without loss.
      trial.param.rc.i_qp_constant = 1;
      trial.param.analyse.i_subpel_refine = 7;
      trial.param.analyse.b_psy = 0;
      int plain = 0;
      int others = 0;
      for (const CodedPicture& picture : Code(trial)) {
        plain += picture.stat.i_mb_count[I_PCM];
        others += picture.stat.i_mb_count[I_16x16] + picture.stat.i_mb_count[P_L0];
      }
      // Both counts run over all 14 pictures. Plain samples everywhere would pass the first check,
      // so the second asks for macroblocks coded in the usual way too: the choice has to be made
      // for each macroblock.
      EXPECT_GT(plain, 0);
      EXPECT_GT(others, 0);
    }
  }
}

// One picture, given as planes whose rows have these bytes.
struct Layout {
  // May carry H264_CSP_VFLIP on top of the format.
  int csp;
  std::vector<std::vector<uint8_t>> planes;
  // One entry for each plane, in bytes and not in pixels: a BGR row of 76 pixels has 228.
  std::vector<int> row_bytes;
};

// Opens a new encoder for each picture, so that nothing carries over and two results can differ
// only through their layouts. The layout is taken by value, which gives the picture writable
// planes of its own. Comes back empty if the encoder refuses the picture or puts nothing out.
std::vector<uint8_t> CodeOne(Layout layout) {
  // The encoder is opened for the bare format. The flip flag belongs to the single picture and
  // goes in through img.i_csp below.
  h264_t* const h = h264_encoder_open(Record(layout.csp & H264_CSP_MASK));
  h264_picture_t picture = {};
  picture.img.i_csp = layout.csp;
  for (size_t i = 0; i < layout.planes.size(); ++i) {
    picture.img.plane[i] = layout.planes[i].data();
    picture.img.i_stride[i] = layout.row_bytes[i];
  }
  h264_nal_t* nal;
  int nals;
  h264_picture_t out;
  const int size = h264_encoder_encode(h, &nal, &nals, &picture, &out);
  std::vector<uint8_t> unit;
  // nal has no value until something was coded, so the size is checked first. The size covers all
  // units together, read in one piece from the first payload, and the bytes are copied before the
  // encoder is closed.
  if (size > 0) unit.assign(nal->p_payload, nal->p_payload + size);
  h264_encoder_close(h);
  return unit;
}

// Reverses the rows and sets the flag that says so. The two cancel out, so the coded bytes must be
// those of the upright picture.
Layout UpsideDown(Layout layout) {
  layout.csp |= H264_CSP_VFLIP;
  for (size_t i = 0; i < layout.planes.size(); ++i) {
    std::vector<uint8_t>& plane = layout.planes[i];
    const auto row = static_cast<size_t>(layout.row_bytes[i]);
    // The two rows walk towards each other: with 52 rows there are 26 swaps, and an odd number
    // would leave the middle row in place. Each plane needs at least one full row, or plane.size()
    // - row would wrap.
    for (size_t top = 0, bottom = plane.size() - row; top < bottom; top += row, bottom -= row)
      std::swap_ranges(&plane[top], &plane[top] + row, &plane[bottom]);
  }
  return layout;
}

// Takes a sample of each plane in turn.
std::vector<uint8_t> Interleave(const std::vector<std::vector<uint8_t>>& planes) {
  // Planes {a, b} and {c, d} become a, c, b, d. The first plane sets the length, so the others
  // must not be shorter.
  std::vector<uint8_t> all;
  for (size_t i = 0; i < planes[0].size(); ++i) {
    for (const std::vector<uint8_t>& plane : planes) all.push_back(plane[i]);
  }
  return all;
}

// The same picture in another layout gives the same bytes.
TEST(H264ChromaFormats, TakePicturesInEveryLayout) {
  const DrawnPicture tall = DrawnColourClip("pan", kWidth, kHeight, H264_CSP_I422).Draw(0);
  const auto& [y, u, v] = tall.plane;
  constexpr int kHalf = kWidth / 2;
  const Layout i422 = {H264_CSP_I422, {y, u, v}, {kWidth, kHalf, kHalf}};
  // 38 pairs of u and v fill a chroma row of 76 bytes, as long as a luma row.
  const Layout nv16 = {H264_CSP_NV16, {y, Interleave({u, v})}, {kWidth, kWidth}};
  const std::vector<uint8_t> expected422 = CodeOne(i422);
  EXPECT_TRUE(CodeOne({H264_CSP_YV16, {y, v, u}, {kWidth, kHalf, kHalf}}) == expected422);
  EXPECT_TRUE(CodeOne(nv16) == expected422);
  EXPECT_TRUE(CodeOne(UpsideDown(i422)) == expected422);
  EXPECT_TRUE(CodeOne(UpsideDown(nv16)) == expected422);

  const DrawnPicture full = DrawnColourClip("pan", kWidth, kHeight, H264_CSP_I444).Draw(0);
  const auto& [green, blue, red] = full.plane;
  // Fills the fourth byte of each BGRA pixel. The result must equal that of BGR, which has no such
  // byte.
  const std::vector<uint8_t> none(green.size());
  const Layout i444 = {H264_CSP_I444, {green, blue, red}, {kWidth, kWidth, kWidth}};
  const std::vector<uint8_t> expected444 = CodeOne(i444);
  EXPECT_TRUE(CodeOne({H264_CSP_YV24, {green, red, blue}, {kWidth, kWidth, kWidth}}) ==
              expected444);
  EXPECT_TRUE(CodeOne(UpsideDown(i444)) == expected444);

  const Layout bgr = {H264_CSP_BGR, {Interleave({blue, green, red})}, {3 * kWidth}};
  const Layout bgra = {H264_CSP_BGRA, {Interleave({blue, green, red, none})}, {4 * kWidth}};
  const Layout rgb = {H264_CSP_RGB, {Interleave({red, green, blue})}, {3 * kWidth}};
  const std::vector<uint8_t> expected_rgb = CodeOne(bgr);
  EXPECT_TRUE(CodeOne(bgra) == expected_rgb);
  EXPECT_TRUE(CodeOne(rgb) == expected_rgb);
  EXPECT_TRUE(CodeOne(UpsideDown(rgb)) == expected_rgb);
  // The decoder says green, blue and red.
  DrawnPicture shown;
  ASSERT_TRUE(H264Decoder().Decode(expected_rgb, &shown));
  EXPECT_GT(LumaPsnr(shown, full), 30);
  // Moves red to where luma is measured, in both pictures alike, so that the same measure now
  // judges red.
  std::swap(shown.plane[0], shown.plane[2]);
  DrawnPicture last = full;
  std::swap(last.plane[0], last.plane[2]);
  EXPECT_GT(LumaPsnr(shown, last), 30);

  Layout narrow = bgra;
  // 76 pixels of four bytes need 304 bytes a row, and 228 are too few. The picture has to be
  // refused rather than read with overlapping rows.
  narrow.row_bytes[0] = 3 * kWidth;
  EXPECT_TRUE(CodeOne(narrow).empty());
}

}  // namespace
}  // namespace OrvanRTC
