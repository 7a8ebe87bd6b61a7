// B pictures: coded after the picture that follows them, and shown in their place.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "h264_encoder/control/encoder.h"
#include "tools/h264_judge/decoder.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

constexpr int kWidth = 112;
constexpr int kHeight = 80;
constexpr int kPictures = 23;

h264_param_t Record() {
  h264_param_t param;
  h264_param_default(&param);
  param.i_width = kWidth;
  param.i_height = kHeight;
  param.i_fps_num = 15;
  param.b_vfr_input = 0;
  param.b_full_recon = 1;
  param.i_frame_reference = 1;
  param.i_bframe = 2;
  param.i_bframe_adaptive = 0;
  param.i_bframe_pyramid = 0;
  param.i_scenecut_threshold = 0;
  param.analyse.i_subpel_refine = 2;
  param.analyse.i_trellis = 0;
  param.analyse.i_weighted_pred = 1;
  param.analyse.i_direct_mv_pred = 1;
  param.rc.i_rc_method = H264_RC_ABR;
  param.rc.i_bitrate = param.rc.i_vbv_max_bitrate = param.rc.i_vbv_buffer_size = 200;
  param.rc.i_lookahead = 0;
  param.rc.b_mb_tree = 0;
  return param;
}

// The pictures that a decoder holds: references, and those whose time to be shown hasn't come. It
// decodes and shows one after the other, as many pictures later as reordering takes.
class DecodedPictures {
 public:
  // Whether the picture finds room in the buffer that the stream promises to do with.
  bool Take(const h264_t& h) {
    const int now = h.i_frame;
    const bool reference = h.i_nal_ref_idc > 0;
    if (h.sh.i_idr_pic_id >= 0) {
      for (Picture& p : held_) p.reference = false;
    } else if (reference) {
      Unmark(h);
    }
    held_.push_back(
        {h.sh.i_frame_num, h.fdec->i_frame + h.sps.vui.i_num_reorder_frames, reference});
    std::erase_if(held_, [now](const Picture& p) { return !p.reference && p.shown_at <= now; });
    return held_.size() <= static_cast<size_t>(h.sps.vui.i_max_dec_frame_buffering);
  }

 private:
  struct Picture {
    int frame_num;
    int shown_at;
    bool reference;
  };

  void Unmark(const h264_t& h) {
    for (int i = 0; i < h.sh.i_mmco_command_count; ++i) {
      for (Picture& p : held_) p.reference &= p.frame_num != h.sh.mmco[i].i_frame_num;
    }
    const auto is_reference = [](const Picture& p) { return p.reference; };
    const auto count = std::count_if(held_.begin(), held_.end(), is_reference);
    if (h.sh.i_mmco_command_count == 0 && count >= h.sps.i_num_ref_frames)
      std::find_if(held_.begin(), held_.end(), is_reference)->reference = false;
  }

  std::vector<Picture> held_;  // as they were decoded
};

struct Result {
  std::vector<uint8_t> stream;
  std::vector<int> intra;                 // numbers of intra pictures
  std::map<int, int> quantisers;          // of the last slice of each type
  std::map<int64_t, DrawnPicture> coded;  // by the time when they are shown
  std::vector<DrawnPicture> shown;
  std::map<int, int> types;
  int spatial = 0;  // B pictures whose direct mode follows the neighbours
  h264_stat_t stat;
};

using Film = std::function<DrawnPicture(int)>;

Film Drawn(const char* name) {
  return [clip = DrawnClip(name, kWidth, kHeight)](int i) { return clip.Draw(i); };
}

Result CodeAndDecode(const h264_param_t& param, const Film& film) {
  Result result;
  h264_t* const h = h264_encoder_open(param);
  EXPECT_NE(h, nullptr);
  if (!h) return result;
  H264Decoder decoder(true);
  DecodedPictures decoded;
  DrawnPicture shown;
  int64_t last_dts = INT64_MIN;
  for (int i = 0;; ++i) {
    DrawnPicture source = film(i);
    h264_picture_t picture = {};
    picture.i_pts = 10 * i;
    picture.img.i_csp = H264_CSP_I420;
    for (int k = 0; k < 3; ++k) {
      picture.img.plane[k] = source.plane[k].data();
      picture.img.i_stride[k] = k ? kWidth / 2 : kWidth;
    }
    h264_nal_t* nal;
    int nals;
    h264_picture_t out = {};
    const int size = h264_encoder_encode(h, &nal, &nals, i < kPictures ? &picture : nullptr, &out);
    EXPECT_GE(size, 0);
    if (size <= 0 && i >= kPictures) break;
    if (size <= 0) continue;
    ++result.types[out.i_type];
    EXPECT_TRUE(decoded.Take(*h)) << i;
    result.stream.insert(result.stream.end(), nal->p_payload, nal->p_payload + size);
    result.quantisers[out.i_type] = h->sh.i_qp;
    result.spatial += h->sh.i_type == SLICE_TYPE_B && h->sh.b_direct_spatial_mv_pred;
    if (h264_is_intra_type(out.i_type)) result.intra.push_back(static_cast<int>(out.i_pts / 10));
    EXPECT_GT(out.i_dts, last_dts);
    EXPECT_LE(out.i_dts, out.i_pts);
    last_dts = out.i_dts;
    result.coded.emplace(out.i_pts, Reconstruction({.enc = h, .pic = {}}));
    if (decoder.Decode({nal->p_payload, static_cast<size_t>(size)}, &shown))
      result.shown.push_back(shown);
  }
  while (decoder.Decode({}, &shown)) result.shown.push_back(shown);
  result.stat = h->stat;
  h264_encoder_close(h);
  return result;
}

TEST(H264BPictures, AreShownWhereTheyBelong) {
  const struct {
    std::string name;
    std::function<void(h264_param_t*)> change;
    int type;  // that has to occur
  } kCases[] = {
      {"spatial", [](h264_param_t*) {}, H264_TYPE_B},
      {"temporal", [](h264_param_t* p) { p->analyse.i_direct_mv_pred = 2; }, H264_TYPE_B},
      {"no direct mode", [](h264_param_t* p) { p->analyse.i_direct_mv_pred = 0; }, H264_TYPE_B},
      {"either direct mode", [](h264_param_t* p) { p->analyse.i_direct_mv_pred = 3; }, H264_TYPE_B},
      {"one at a time", [](h264_param_t* p) { p->i_bframe = 1; }, H264_TYPE_B},
      {"pyramid",
       [](h264_param_t* p) {
         p->i_bframe = 3;
         p->i_bframe_pyramid = 2;
       },
       H264_TYPE_BREF},
      {"strict pyramid",
       [](h264_param_t* p) {
         p->i_bframe = 3;
         p->i_bframe_pyramid = 1;
         p->i_frame_reference = 4;
       },
       H264_TYPE_BREF},
      {"open groups",
       [](h264_param_t* p) {
         p->i_keyint_max = 8;
         p->b_open_gop = 1;
         p->i_frame_reference = 3;
       },
       H264_TYPE_I},
      {"open groups with a pyramid",
       [](h264_param_t* p) {
         p->i_keyint_max = 8;
         p->b_open_gop = 1;
         p->i_bframe = 4;
         p->i_bframe_pyramid = 2;
       },
       H264_TYPE_I},
      {"temporal pyramid",
       [](h264_param_t* p) {
         p->i_bframe_pyramid = 2;
         p->analyse.i_direct_mv_pred = 2;
       },
       H264_TYPE_BREF},
      {"plain mean",
       [](h264_param_t* p) {
         p->i_bframe = 4;
         p->analyse.b_weighted_bipred = 0;
       },
       H264_TYPE_B},
      {"variable-length codes", [](h264_param_t* p) { p->b_cabac = 0; }, H264_TYPE_B},
      {"temporal, variable-length codes",
       [](h264_param_t* p) {
         p->b_cabac = 0;
         p->analyse.i_direct_mv_pred = 2;
         p->analyse.b_transform_8x8 = 0;
       },
       H264_TYPE_B},
      {"measured",
       [](h264_param_t* p) {
         p->analyse.i_subpel_refine = 11;
         p->analyse.i_trellis = 2;
       },
       H264_TYPE_B},
      {"measured, variable-length codes",
       [](h264_param_t* p) {
         p->b_cabac = 0;
         p->analyse.i_subpel_refine = 8;
         p->analyse.i_trellis = 1;
       },
       H264_TYPE_B},
      {"pairs of vectors, chroma counted",
       [](h264_param_t* p) {
         p->analyse.i_subpel_refine = 9;
         p->analyse.i_direct_mv_pred = 3;
         p->i_bframe_pyramid = 2;
       },
       H264_TYPE_BREF},
      {"several references",
       [](h264_param_t* p) {
         p->i_frame_reference = 4;
         p->i_bframe = 3;
         p->i_bframe_pyramid = 2;
         p->analyse.i_subpel_refine = 5;
       },
       H264_TYPE_BREF},
      {"one of several references for the whole macroblock, temporal",
       [](h264_param_t* p) {
         p->i_frame_reference = 3;
         p->analyse.b_mixed_references = 0;
         p->analyse.i_direct_mv_pred = 2;
       },
       H264_TYPE_B},
      {"several references, measured, variable-length codes",
       [](h264_param_t* p) {
         p->b_cabac = 0;
         p->i_frame_reference = 3;
         p->i_bframe_pyramid = 2;
         p->analyse.i_subpel_refine = 8;
       },
       H264_TYPE_BREF},
      {"three slices", [](h264_param_t* p) { p->i_slice_count = 3; }, H264_TYPE_B},
      {"key pictures", [](h264_param_t* p) { p->i_keyint_max = 7; }, H264_TYPE_B},
      {"as discs want them",
       [](h264_param_t* p) {
         p->i_bframe = 5;
         p->i_bframe_pyramid = H264_B_PYRAMID_NORMAL;
         p->i_frame_reference = 4;
         p->i_keyint_max = 9;
         p->b_open_gop = p->b_bluray_compat = p->b_fake_interlaced = 1;
       },
       H264_TYPE_BREF},
      {"where they pay off",
       [](h264_param_t* p) {
         p->i_bframe = 3;
         p->i_bframe_adaptive = H264_B_ADAPT_FAST;
         p->i_bframe_pyramid = 2;
         p->i_scenecut_threshold = 40;
       },
       H264_TYPE_P},
      {"on the cheapest way, with all that looks ahead",
       [](h264_param_t* p) {
         p->i_bframe = 4;
         p->i_bframe_adaptive = H264_B_ADAPT_TRELLIS;
         p->i_bframe_pyramid = 2;
         p->i_scenecut_threshold = 40;
         p->i_keyint_max = 9;
         p->rc.b_mb_tree = 1;
         p->rc.i_lookahead = 8;
       },
       H264_TYPE_P},
      {"at a variable rate, within a buffer",
       [](h264_param_t* p) {
         p->b_vfr_input = 1;
         p->i_timebase_num = 1;
         p->i_timebase_den = 150;
         p->rc.i_rc_method = H264_RC_CRF;
         p->rc.i_vbv_max_bitrate = 300;
         p->rc.i_vbv_buffer_size = 100;
         p->rc.i_lookahead = 5;
       },
       H264_TYPE_B},
  };
  // Each case meets every clip and every quantiser, but not all pairs of them.
  const char* const kClips[4] = {"pan", "noise", "cut", "still"};
  constexpr int kQuantisers[4] = {0, 10, 26, 40};
  for (size_t n = 0; n < 4 * std::size(kCases); ++n) {
    const auto& c = kCases[n / 4];
    const char* const clip = kClips[n % 4];
    const int qp = kQuantisers[(n + n / 4) % 4];
    SCOPED_TRACE(std::string(clip) + ", " + c.name + ", QP " + std::to_string(qp));
    h264_param_t param = Record();
    c.change(&param);
    if (qp) param.rc.i_qp_min = param.rc.i_qp_max = qp;
    const Result result = CodeAndDecode(param, Drawn(clip));
    EXPECT_GT(result.types.count(c.type), 0u);
    ASSERT_EQ(result.coded.size(), static_cast<size_t>(kPictures));
    ASSERT_EQ(result.shown.size(), static_cast<size_t>(kPictures));
    size_t i = 0;
    for (const auto& [pts, coded] : result.coded) {
      ASSERT_EQ(pts, static_cast<int64_t>(10 * i));
      ASSERT_TRUE(result.shown[i] == coded) << i;
      ++i;
    }
  }
}

// Where everything goes its own steady way, neighbours say little. Where a camera shakes, the
// references do: between them it was elsewhere.
TEST(H264BPictures, TakeTheDirectModeThatSuitsThem) {
  const DrawnPicture scene = DrawnClip("still", 2 * kWidth, kHeight).Draw(0);
  const auto view = [&](const std::function<int(int)>& shift) {  // samples, by row of macroblocks
    DrawnPicture picture(kWidth, kHeight);
    for (int plane = 0; plane < 3; ++plane) {
      const int half = plane > 0;
      for (int y = 0; y < kHeight >> half; ++y) {
        const int from = (kWidth / 2 + shift((y << half) / 16)) >> half;
        std::copy_n(&scene.plane[plane][(y * 2 * kWidth >> half) + from], kWidth >> half,
                    &picture.plane[plane][y * kWidth >> half]);
      }
    }
    return picture;
  };
  const Film rows = [&](int i) { return view([i](int row) { return row % 2 ? 2 * i : -2 * i; }); };
  const Film shaking = [&](int i) { return view([i](int) { return i % 2 ? 12 : i % 4; }); };
  h264_param_t param = Record();
  param.i_bframe = 1;
  param.analyse.i_direct_mv_pred = H264_DIRECT_AUTO;
  param.rc.i_qp_min = param.rc.i_qp_max = 30;
  const int count = CodeAndDecode(param, rows).types[H264_TYPE_B];
  EXPECT_LT(CodeAndDecode(param, rows).spatial, count / 4);
  EXPECT_GT(CodeAndDecode(param, shaking).spatial, count * 3 / 4);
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
    for (int i = 0; i < 2; ++i)
      threads[i] = std::thread([&, i] { beside[i] = CodeAndDecode(param, Drawn("pan")).stream; });
    for (std::thread& thread : threads) thread.join();
    EXPECT_TRUE(beside[0] == beside[1]) << subpel_refine;
    param.cpu = 0;
    EXPECT_TRUE(CodeAndDecode(param, Drawn("pan")).stream == beside[0]) << subpel_refine;
  }
}

TEST(H264BPictures, AreCoarserThanTheirReferences) {
  h264_param_t param = Record();
  param.rc.i_rc_method = H264_RC_CQP;
  param.rc.i_qp_constant = 26;
  const Result result = CodeAndDecode(param, Drawn("pan"));
  const std::map<int, int> expected = {{H264_TYPE_IDR, 23}, {H264_TYPE_P, 26}, {H264_TYPE_B, 28}};
  EXPECT_EQ(result.quantisers, expected);
}

// A cut gets an intra picture; two bright pictures in the midst of a scene don't.
TEST(H264Scenes, BeginWithAnIntraPicture) {
  const Film pan = Drawn("pan");
  const Film other = [&](int i) {  // upside down, and light for dark
    DrawnPicture picture = pan(i);
    for (std::vector<uint8_t>& plane : picture.plane) {
      std::reverse(plane.begin(), plane.end());
      for (uint8_t& sample : plane) sample = static_cast<uint8_t>(255 - sample);
    }
    return picture;
  };
  const DrawnPicture flash = Drawn("noise")(0);
  const Film cut = [&](int i) { return i < 12 ? pan(i) : other(i); };
  const Film with_flash = [&](int i) { return i == 12 || i == 13 ? flash : pan(i); };
  for (const int bframes : {0, 2}) {
    h264_param_t param = Record();
    param.i_bframe = bframes;
    param.i_scenecut_threshold = 40;
    EXPECT_EQ(CodeAndDecode(param, cut).intra, (std::vector<int>{0, 12})) << bframes;
    EXPECT_EQ(CodeAndDecode(param, pan).intra, std::vector<int>{0}) << bframes;
    if (bframes) {
      EXPECT_EQ(CodeAndDecode(param, with_flash).intra, std::vector<int>{0});
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
