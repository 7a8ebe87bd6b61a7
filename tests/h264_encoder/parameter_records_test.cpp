// Encoders opened with a parameter record of the caller's own: each option codes pictures that a
// decoder shows exactly.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "h264_encoder/control/encoder.h"
#include "tools/h264_judge/decoder.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

constexpr int kWidth = 100;
constexpr int kHeight = 52;

h264_param_t Record() {
  h264_param_t param;
  h264_param_default(&param);
  param.i_width = kWidth;
  param.i_height = kHeight;
  param.i_fps_num = 15;
  param.b_vfr_input = 0;
  param.b_full_recon = 1;
  param.i_frame_reference = 1;
  param.i_bframe = 0;
  param.i_scenecut_threshold = 0;
  param.analyse.i_subpel_refine = 2;
  param.analyse.i_trellis = 0;
  param.analyse.i_weighted_pred = 1;
  param.rc.i_rc_method = H264_RC_ABR;
  param.rc.i_bitrate = param.rc.i_vbv_max_bitrate = param.rc.i_vbv_buffer_size = 200;
  param.rc.i_lookahead = 0;
  param.rc.b_mb_tree = 0;
  return param;
}

int64_t SecondReferences(const h264_stat_t& stat) {
  return stat.i_mb_count_ref[SLICE_TYPE_P][0][1];
}

// Lengths in front of the units become start codes.
void ToAnnexB(std::vector<uint8_t>* unit) {
  for (size_t at = 0; at + 4 <= unit->size();) {
    uint8_t* const prefix = unit->data() + at;
    const size_t size = size_t{prefix[0]} << 24 | prefix[1] << 16 | prefix[2] << 8 | prefix[3];
    std::memcpy(prefix, "\0\0\0\1", 4);
    at += 4 + size;
  }
}

TEST(H264ParameterRecords, CodeWhatADecoderShows) {
  const struct {
    std::string name;
    std::function<void(h264_param_t*)> change;
    // What has to occur in one of the clips.
    std::function<int64_t(const h264_stat_t&)> occurs = nullptr;
  } kCases[] = {
      {"as it is", [](h264_param_t*) {}},
      {"no loop filter", [](h264_param_t* p) { p->b_deblocking_filter = 0; }},
      {"loop filter stronger",
       [](h264_param_t* p) { p->i_deblocking_filter_alphac0 = p->i_deblocking_filter_beta = 6; }},
      {"loop filter weaker",
       [](h264_param_t* p) {
         p->i_deblocking_filter_alphac0 = -3;
         p->i_deblocking_filter_beta = -6;
       }},
      {"other start contexts", [](h264_param_t* p) { p->i_cabac_init_idc = 2; }},
      {"intra from intra alone", [](h264_param_t* p) { p->b_constrained_intra = 1; }},
      {"finer chroma", [](h264_param_t* p) { p->analyse.i_chroma_qp_offset = -12; }},
      {"coarser chroma", [](h264_param_t* p) { p->analyse.i_chroma_qp_offset = 12; }},
      {"denoised coefficients", [](h264_param_t* p) { p->analyse.i_noise_reduction = 1000; }},
      {"no dead zone",
       [](h264_param_t* p) { p->analyse.i_luma_deadzone[0] = p->analyse.i_luma_deadzone[1] = 0; }},
      {"variable-length codes", [](h264_param_t* p) { p->b_cabac = 0; }},
      {"variable-length codes for large levels",
       [](h264_param_t* p) { p->b_cabac = p->rc.i_qp_min = p->rc.i_qp_max = 0; }},
      {"variable-length codes of 4x4 blocks",
       [](h264_param_t* p) { p->b_cabac = p->analyse.b_transform_8x8 = 0; }},
      {"variable-length codes of a few levels",
       [](h264_param_t* p) {
         p->b_cabac = 0;
         p->rc.i_qp_min = p->rc.i_qp_max = 40;
       }},
      {"whole samples", [](h264_param_t* p) { p->analyse.i_subpel_refine = 0; }},
      {"closer steps between samples", [](h264_param_t* p) { p->analyse.i_subpel_refine = 4; }},
      {"vectors that suit chroma too", [](h264_param_t* p) { p->analyse.i_subpel_refine = 5; }},
      {"types by measured costs", [](h264_param_t* p) { p->analyse.i_subpel_refine = 7; }},
      {"modes by measured costs", [](h264_param_t* p) { p->analyse.i_subpel_refine = 9; }},
      {"all by measured costs",
       [](h264_param_t* p) {
         p->analyse.i_subpel_refine = 10;
         p->analyse.i_trellis = 2;
       }},
      {"all by measured variable-length codes",
       [](h264_param_t* p) {
         p->b_cabac = 0;
         p->analyse.i_subpel_refine = 11;
         p->analyse.i_trellis = 2;
         p->analyse.b_psy = 0;
       }},
      {"levels by their cost", [](h264_param_t* p) { p->analyse.i_trellis = 1; }},
      {"variable-length levels by their cost",
       [](h264_param_t* p) {
         p->b_cabac = 0;
         p->analyse.i_trellis = 1;
       }},
      {"every level kept", [](h264_param_t* p) { p->analyse.b_dct_decimate = 0; }},
      {"no adaptive quantisation", [](h264_param_t* p) { p->rc.i_aq_mode = H264_AQ_NONE; }},
      {"no weights", [](h264_param_t* p) { p->analyse.i_weighted_pred = 0; }},
      {"no 8x8 transform", [](h264_param_t* p) { p->analyse.b_transform_8x8 = 0; }},
      {"all pictures intra", [](h264_param_t* p) { p->i_keyint_max = 1; }},
      {"a key picture every 5", [](h264_param_t* p) { p->i_keyint_max = 5; }},
      {"far too few bits",
       [](h264_param_t* p) {
         p->rc.i_bitrate = p->rc.i_vbv_max_bitrate = p->rc.i_vbv_buffer_size = 1;
       }},
      {"lengths for start codes", [](h264_param_t* p) { p->b_annexb = 0; }},
      {"a constant quantiser",
       [](h264_param_t* p) {
         p->rc.i_rc_method = H264_RC_CQP;
         p->rc.i_qp_constant = 26;
       }},
      {"a constant quality",
       [](h264_param_t* p) {
         p->rc.i_rc_method = H264_RC_CRF;
         p->rc.f_rf_constant = 30;
       }},
      {"weights of the standard", [](h264_param_t* p) { p->i_cqm_preset = H264_CQM_JVT; }},
      {"weights of the standard, levels by their cost",
       [](h264_param_t* p) {
         p->i_cqm_preset = H264_CQM_JVT;
         p->analyse.i_trellis = 1;
         p->analyse.b_transform_8x8 = 0;
       }},
      {"weights of the caller's own",
       [](h264_param_t* p) {
         p->i_cqm_preset = H264_CQM_CUSTOM;
         for (int i = 0; i < 16; ++i) {
           p->cqm_4iy[i] = static_cast<uint8_t>(10 + 2 * i);
           p->cqm_4py[i] = static_cast<uint8_t>(40 - i);
           p->cqm_4ic[i] = static_cast<uint8_t>(12 + i % 4 * 9);
           p->cqm_4pc[i] = static_cast<uint8_t>(9 + i / 4 * 30);
         }
         for (int i = 0; i < 64; ++i) {
           p->cqm_8iy[i] = static_cast<uint8_t>(9 + 3 * i);
           p->cqm_8py[i] = static_cast<uint8_t>(12 + i % 8 * 20);
         }
       }},
      {"blocks of 4x4", [](h264_param_t* p) { p->analyse.inter |= H264_ANALYSE_PSUB8x8; }},
      {"measured blocks of 4x4",
       [](h264_param_t* p) {
         p->analyse.inter |= H264_ANALYSE_PSUB8x8;
         p->analyse.i_subpel_refine = 9;
       }},
      {"blocks of 4x4 in variable-length codes",
       [](h264_param_t* p) {
         p->analyse.inter |= H264_ANALYSE_PSUB8x8;
         p->b_cabac = 0;
       }},
      {"search over hexagons", [](h264_param_t* p) { p->analyse.i_me_method = H264_ME_UMH; }},
      {"search everywhere", [](h264_param_t* p) { p->analyse.i_me_method = H264_ME_ESA; }},
      {"search everywhere by transforms",
       [](h264_param_t* p) { p->analyse.i_me_method = H264_ME_TESA; }},
      {"one picture in three to predict from",
       [](h264_param_t* p) {
         p->i_usage = kH264UsageBroadcast;
         p->ext.i_numsmallp = 2;
       }},
      {"two references", [](h264_param_t* p) { p->i_frame_reference = 2; }, SecondReferences},
      {"two references in variable-length codes",
       [](h264_param_t* p) {
         p->i_frame_reference = 2;
         p->b_cabac = 0;
       },
       SecondReferences},
      {"sixteen references, each block its own",
       [](h264_param_t* p) {
         p->i_frame_reference = 16;
         p->analyse.b_mixed_references = 1;
       },
       SecondReferences},
      {"measured references of 4x4 blocks",
       [](h264_param_t* p) {
         p->i_frame_reference = 4;
         p->analyse.b_mixed_references = 1;
         p->analyse.inter |= H264_ANALYSE_PSUB8x8;
         p->analyse.i_subpel_refine = 9;
       },
       SecondReferences},
      {"references in variable-length codes, each block its own",
       [](h264_param_t* p) {
         p->i_frame_reference = 5;
         p->analyse.b_mixed_references = 1;
         p->b_cabac = 0;
       },
       SecondReferences},
      {"one reference with several weights",
       [](h264_param_t* p) {
         p->i_frame_reference = 2;
         p->analyse.i_weighted_pred = H264_WEIGHTED_SMART;
       },
       SecondReferences},
      {"references with several weights, each block its own",
       [](h264_param_t* p) {
         p->i_frame_reference = 16;
         p->analyse.b_mixed_references = 1;
         p->analyse.i_weighted_pred = H264_WEIGHTED_SMART;
         p->analyse.i_subpel_refine = 7;
         p->analyse.i_me_method = H264_ME_TESA;
       },
       SecondReferences},
      {"three slices", [](h264_param_t* p) { p->i_slice_count = 3; }},
      {"slices of macroblocks",
       [](h264_param_t* p) {
         p->i_slice_max_mbs = 5;
         p->i_slice_min_mbs = 2;
       }},
      {"slices of bytes", [](h264_param_t* p) { p->i_slice_max_size = 60; }},
      {"slices of bytes in variable-length codes",
       [](h264_param_t* p) {
         p->b_cabac = 0;
         p->i_slice_max_size = 100;
       }},
      {"delimiters", [](h264_param_t* p) { p->b_aud = 1; }},
      {"described colours",
       [](h264_param_t* p) {
         p->vui = {.i_sar_height = 7,
                   .i_sar_width = 9,
                   .i_overscan = 2,
                   .i_vidformat = 1,
                   .b_fullrange = 1,
                   .i_colorprim = 1,
                   .i_transfer = 1,
                   .i_colmatrix = 1,
                   .i_chroma_loc = 3};
       }},
  };
  std::map<std::string, int64_t> occurred;
  for (const char* clip_name : {"fade", "noise"}) {
    const DrawnClip clip(clip_name, kWidth, kHeight);
    for (const auto& c : kCases) {
      SCOPED_TRACE(std::string(clip_name) + ", " + c.name);
      h264_param_t param = Record();
      c.change(&param);
      h264_t* const h = h264_encoder_open(param);
      ASSERT_NE(h, nullptr);
      H264Decoder decoder;
      for (int i = 0; i < 40; ++i) {
        DrawnPicture source = clip.Draw(i);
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
        const int size = h264_encoder_encode(h, &nal, &nals, &picture, &out);
        ASSERT_GT(size, 0);
        std::vector<uint8_t> unit(nal->p_payload, nal->p_payload + size);
        if (!param.b_annexb) ToAnnexB(&unit);
        DrawnPicture shown;
        ASSERT_TRUE(decoder.Decode(unit, &shown)) << i;
        ASSERT_TRUE(shown == Reconstruction({.enc = h, .pic = {}})) << i;
      }
      if (c.occurs) occurred[c.name] += c.occurs(h->stat);
      h264_encoder_close(h);
    }
  }
  for (const auto& [name, count] : occurred) EXPECT_GT(count, 0) << name;
}

TEST(H264ParameterRecords, KeepTheLimitsOfSlices) {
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
    EXPECT_GT(*std::max_element(limited.begin(), limited.end()), kMost / 2);
  }
}

TEST(H264ParameterRecords, LoseNothingAtQuantiserZero) {
  for (const char* const clip_name : {"pan", "noise"}) {
    const DrawnClip clip(clip_name, kWidth, kHeight);
    for (const int variant : {0, 1, 2, 3, 4}) {
      h264_param_t param = Record();
      param.rc.i_rc_method = H264_RC_CQP;
      param.rc.i_qp_constant = 0;
      param.b_cabac = variant != 1;
      if (variant == 2) param.analyse.i_subpel_refine = 8;
      if (variant == 3) param.i_keyint_max = 1;
      if (variant == 4) param.analyse.b_transform_8x8 = 0;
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
        ASSERT_TRUE(decoder.Decode({nal->p_payload, static_cast<size_t>(size)}, &shown));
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
  for (size_t i = 0; i < u.size(); ++i) {
    uv[2 * i] = vu[2 * i + 1] = u[i];
    uv[2 * i + 1] = vu[2 * i] = v[i];
  }
  const auto encode = [](int csp, std::vector<std::vector<uint8_t>> planes) {
    h264_t* const h = h264_encoder_open(Record());
    h264_picture_t picture = {};
    picture.img.i_csp = csp;
    for (size_t i = 0; i < planes.size(); ++i) {
      const int stride = i && planes.size() == 3 ? kWidth / 2 : kWidth;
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
  const std::function<void(h264_param_t*)> kChanges[] = {
      [](h264_param_t* p) { p->i_width = 99; },
      [](h264_param_t* p) { p->i_csp = H264_CSP_RGB + 1; },
      [](h264_param_t* p) { p->crop_rect.i_left = 0xFFFFFFFE; },
      [](h264_param_t* p) { p->rc.i_bitrate = 0; },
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
