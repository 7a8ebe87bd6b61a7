// The records: a row for each option.
#include "tools/h264_judge/records.h"

namespace OrvanRTC {
namespace {

// Reference 0 is used even when there is just one, so only a count at index 1 of list 0 shows that
// P slices chose among several.
int64_t UsesSecondReference(const H264RecordVerdict& verdict) {
  return verdict.stat.i_mb_count_ref[SLICE_TYPE_P][0][1];
}

// JudgeRecord adds a type to the map only by counting it, so a key that exists stands for at least
// one such picture. The type is a template argument so that a row can pass a plain function.
template <int type>
int64_t Has(const H264RecordVerdict& verdict) {
  return verdict.types.contains(type);
}

}  // namespace

// The defaults come first because they fill the whole record; what follows would otherwise be
// lost. With most tools off, a failing row points at the option it changes.
h264_param_t PlainRecord(int width, int height) {
  h264_param_t param;
  h264_param_default(&param);
  param.i_width = width;
  param.i_height = height;
  param.i_fps_num = 15;
  param.b_vfr_input = 0;
  // The judge compares whole reconstructions with the decoder's pictures, so they have to be
  // finished even where the encoder itself would not need them.
  param.b_full_recon = 1;
  // One reference and no B pictures: coding order is display order, and rows that need more ask
  // for it.
  param.i_frame_reference = 1;
  param.i_bframe = 0;
  // No key pictures are put in at scene cuts, so the picture types do not depend on the film.
  param.i_scenecut_threshold = 0;
  param.analyse.i_subpel_refine = 2;
  param.analyse.i_trellis = 0;
  param.analyse.i_weighted_pred = 1;
  param.rc.i_rc_method = H264_RC_ABR;
  // A buffer as large as the rate holds one second of stream. At 15 pictures a second the mean is
  // 200 / 15, or about 13.3 kbit for each.
  param.rc.i_bitrate = param.rc.i_vbv_max_bitrate = param.rc.i_vbv_buffer_size = 200;
  param.rc.i_lookahead = 0;
  // The macroblock tree weighs blocks by their use in pictures ahead, and with a lookahead of 0
  // there are none.
  param.rc.b_mb_tree = 0;
  return param;
}

// Neither adaptive placing nor a pyramid, so runs of two B pictures stand between the others and
// none of them is a reference. Rows that want another pattern set these fields themselves.
h264_param_t PlainRecordOfB(int width, int height) {
  h264_param_t param = PlainRecord(width, height);
  param.i_bframe = 2;
  param.i_bframe_adaptive = param.i_bframe_pyramid = 0;
  return param;
}

// Built at the first call and kept for the rest of the program, so references to the rows stay
// valid. Each row gives its whole difference from PlainRecord; rows do not build on one another.
// Those with a third member also say what must have been used, as equal pictures alone do not
// prove that the option did anything.
const std::vector<H264Record>& H264Records() {
  static const std::vector<H264Record> records = {
      {"as it is", [](h264_param_t*) {}},
      {"no loop filter", [](h264_param_t* p) { p->b_deblocking_filter = 0; }},
      {"loop filter stronger",
       [](h264_param_t* p) { p->i_deblocking_filter_alphac0 = p->i_deblocking_filter_beta = 6; }},
      {"loop filter weaker",
       [](h264_param_t* p) {
         // H.264 sends these offsets halved, from -6 to 6, so -6 is the weakest. Two different
         // values would also reveal alpha and beta being swapped.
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
         // Equal limits pin the quantiser. At 40 few coefficients survive, which exercises the
         // code tables for sparse blocks; the row with limits of 0 goes to the other end, where
         // levels grow large.
         p->rc.i_qp_min = p->rc.i_qp_max = 40;
       }},
      {"whole samples", [](h264_param_t* p) { p->analyse.i_subpel_refine = 0; }},
      {"closer steps between samples", [](h264_param_t* p) { p->analyse.i_subpel_refine = 4; }},
      {"vectors that suit chroma too", [](h264_param_t* p) { p->analyse.i_subpel_refine = 5; }},
      {"types by measured costs", [](h264_param_t* p) { p->analyse.i_subpel_refine = 7; }},
      {"modes by measured costs", [](h264_param_t* p) { p->analyse.i_subpel_refine = 9; }},
      {"all by measured costs",
       [](h264_param_t* p) {
         // Each row that refines beyond 9 sets trellis to 2 as well, since the plain record has it
         // at 0.
         p->analyse.i_subpel_refine = 10;
         p->analyse.i_trellis = 2;
       }},
      {"all by measured variable-length codes",
       [](h264_param_t* p) {
         p->b_cabac = 0;
         p->analyse.i_subpel_refine = 11;
         p->analyse.i_trellis = 2;
         // Without psychovisual weighting, the costs compared are those of plain error and bits.
         p->analyse.b_psy = 0;
       }},
      {"levels by their cost", [](h264_param_t* p) { p->analyse.i_trellis = 1; }},
      {"variable-length levels by their cost",
       [](h264_param_t* p) {
         // Needs a row of its own because the price of a level is worked out differently:
         // variable-length tables depend on the number of levels in neighbouring blocks,
         // arithmetic coding on adaptive states.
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
         // 1 kbit/s over 15 pictures a second leaves about 67 bits, some 8 bytes, for each
         // picture, so the rate control is driven to its limit.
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
         // The rate and buffer limits of 200 from PlainRecord stay in force beside the quality
         // asked for.
         p->rc.i_rc_method = H264_RC_CRF;
         p->rc.f_rf_constant = 30;
       }},
      {"weights of the standard", [](h264_param_t* p) { p->i_cqm_preset = H264_CQM_JVT; }},
      {"weights of the standard, levels by their cost",
       [](h264_param_t* p) {
         p->i_cqm_preset = H264_CQM_JVT;
         p->analyse.i_trellis = 1;
         // Leaves only the 4x4 weights in play, so that the choice of levels is tried with those
         // alone.
         p->analyse.b_transform_8x8 = 0;
       }},
      {"weights of the caller's own",
       [](h264_param_t* p) {
         // Each list has its own course, so that a mix-up between intra and inter, luma and
         // chroma, or 4x4 and 8x8 changes the pictures. The formulas have to stay between 1 and
         // 255, as H.264 weights must: the largest here is 9 + 3 * 63 = 198.
         p->i_cqm_preset = H264_CQM_CUSTOM;
         for (int i = 0; i < 16; ++i) {
           p->cqm_4iy[i] = static_cast<uint8_t>(10 + 2 * i);
           p->cqm_4py[i] = static_cast<uint8_t>(40 - i);
           // Steps with i % 4, giving 12, 21, 30, 39 over and over, while the next list steps with
           // i / 4, giving 9, 39, 69, 99. Neither is symmetric, so rows taken for columns would
           // show.
           p->cqm_4ic[i] = static_cast<uint8_t>(12 + i % 4 * 9);
           p->cqm_4pc[i] = static_cast<uint8_t>(9 + i / 4 * 30);
         }
         // Two 8x8 lists are enough: the clips are I420, where H.264 uses the 8x8 transform for
         // luma only.
         for (int i = 0; i < 64; ++i) {
           p->cqm_8iy[i] = static_cast<uint8_t>(9 + 3 * i);
           p->cqm_8py[i] = static_cast<uint8_t>(12 + i % 8 * 20);
         }
       }},
      {"blocks of 4x4", [](h264_param_t* p) { p->analyse.inter |= H264_ANALYSE_PSUB8x8; }},
      {"measured blocks of 4x4",
       [](h264_param_t* p) {
         // Added with |= so that the block sizes allowed by default stay allowed.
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
         // Two pictures that nothing refers to for each one that is a reference make one in 2 + 1
         // = 3.
         p->i_usage = kH264UsageBroadcast;
         p->ext.i_numsmallp = 2;
       }},
      {"two references", [](h264_param_t* p) { p->i_frame_reference = 2; }, UsesSecondReference},
      {"two references in variable-length codes",
       [](h264_param_t* p) {
         p->i_frame_reference = 2;
         // With two active references, H.264 writes the index as a single inverted bit in
         // variable-length codes; the row with five references reaches the longer codes, where
         // index 4 is 00101.
         p->b_cabac = 0;
       },
       UsesSecondReference},
      {"sixteen references, each block its own",
       [](h264_param_t* p) {
         // Sixteen is the most reference frames that H.264 allows.
         p->i_frame_reference = 16;
         p->analyse.b_mixed_references = 1;
       },
       UsesSecondReference},
      {"measured references of 4x4 blocks",
       [](h264_param_t* p) {
         p->i_frame_reference = 4;
         // H.264 gives a reference to each 8x8 quarter, so the four 4x4 blocks inside one share it
         // even when references are mixed.
         p->analyse.b_mixed_references = 1;
         p->analyse.inter |= H264_ANALYSE_PSUB8x8;
         p->analyse.i_subpel_refine = 9;
       },
       UsesSecondReference},
      {"references in variable-length codes, each block its own",
       [](h264_param_t* p) {
         p->i_frame_reference = 5;
         p->analyse.b_mixed_references = 1;
         p->b_cabac = 0;
       },
       UsesSecondReference},
      {"one reference with several weights",
       [](h264_param_t* p) {
         // An H.264 list may name the same picture more than once, each entry with its own weight.
         // The second index counted here can therefore be the first picture under another weight.
         p->i_frame_reference = 2;
         p->analyse.i_weighted_pred = H264_WEIGHTED_SMART;
       },
       UsesSecondReference},
      {"references with several weights, each block its own",
       [](h264_param_t* p) {
         // Brings the longest list, mixed references, several weights and the transform search
         // together, since each of them affects which index a block ends up with.
         p->i_frame_reference = 16;
         p->analyse.b_mixed_references = 1;
         p->analyse.i_weighted_pred = H264_WEIGHTED_SMART;
         p->analyse.i_subpel_refine = 7;
         p->analyse.i_me_method = H264_ME_TESA;
       },
       UsesSecondReference},
      {"three slices", [](h264_param_t* p) { p->i_slice_count = 3; }},
      {"slices of macroblocks",
       [](h264_param_t* p) {
         // Both limits matter at the end of a picture: 11 macroblocks cut as 5, 5 and 1 would
         // leave a last slice below the minimum of 2, so the cuts have to fall elsewhere.
         p->i_slice_max_mbs = 5;
         p->i_slice_min_mbs = 2;
       }},
      {"slices of bytes", [](h264_param_t* p) { p->i_slice_max_size = 60; }},
      {"slices of bytes in variable-length codes",
       [](h264_param_t* p) {
         // Variable-length codes let the bytes of a slice be counted exactly as it is written,
         // while arithmetic coding still holds some bits back; hence a row for each.
         p->b_cabac = 0;
         p->i_slice_max_size = 100;
       }},
      {"slices of bytes, the last of them not too short",
       [](h264_param_t* p) {
         p->i_slice_max_size = 150;
         // The minimum of macroblocks pulls against the limit of bytes: the slice before the last
         // may have to end early, so that six are left over.
         p->i_slice_min_mbs = 6;
       }},
      {"intra columns in place of key pictures",
       [](h264_param_t* p) {
         p->b_intra_refresh = 1;
         // With intra columns the interval bounds the time in which the whole picture is
         // refreshed, rather than the gap between key pictures.
         p->i_keyint_max = 9;
       }},
      {"intra columns, by measured costs",
       [](h264_param_t* p) {
         p->b_intra_refresh = 1;
         p->i_keyint_max = 9;
         p->analyse.i_subpel_refine = 9;
         p->analyse.b_psy = 0;
       }},
      {"intra columns, as coarse as can be",
       [](h264_param_t* p) {
         p->b_intra_refresh = 1;
         p->rc.i_qp_constant = 51;
         p->rc.f_ip_factor = 0;
       }},
      {"a described buffer, kept full",
       [](h264_param_t* p) {
         // A constant rate needs the target and the maximum to agree and a buffer to be set;
         // PlainRecord gives 200 for all three.
         p->i_nal_hrd = H264_NAL_HRD_CBR;
         p->b_pic_struct = 1;
       }},
      {"other settings for a while",
       [](h264_param_t* p) {
         // Three zones, parted by slashes: pictures 4 to 9 at half the bits with other tools, 12
         // to 15 at quantiser 40, and 20 to 24 with another search. A trial needs at least 25
         // pictures to go through them all and come back to the plain settings.
         p->rc.psz_zones =
             "4,9,b=0.5,8x8dct=0,subme=7,slices=2/12,15,q=40,trellis=2,deblock=-6:6/20,24,me=umh";
       }},
      {"delimiters", [](h264_param_t* p) { p->b_aud = 1; }},
      {"described colours",
       [](h264_param_t* p) {
         // Replaces the whole vui; fields not named lose their defaults. The values only describe
         // the pictures, so the samples must come out unchanged. A ratio of 9 to 7 is not in the
         // standard's table and has to be written out as two numbers.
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
  return records;
}

// Every row names a picture type that must occur, because a row whose B pictures never came about
// would pass without trying anything.
const std::vector<H264Record>& H264RecordsOfB() {
  static const std::vector<H264Record> records = {
      {"spatial", [](h264_param_t*) {}, Has<H264_TYPE_B>},
      {"temporal", [](h264_param_t* p) { p->analyse.i_direct_mv_pred = 2; }, Has<H264_TYPE_B>},
      {"no direct mode", [](h264_param_t* p) { p->analyse.i_direct_mv_pred = 0; },
       Has<H264_TYPE_B>},
      {"either direct mode", [](h264_param_t* p) { p->analyse.i_direct_mv_pred = 3; },
       Has<H264_TYPE_B>},
      {"one at a time", [](h264_param_t* p) { p->i_bframe = 1; }, Has<H264_TYPE_B>},
      {"pyramid",
       [](h264_param_t* p) {
         // In a run of three, the middle picture is coded first and the outer two can refer to it.
         // A pyramid takes at least two B pictures in a row, and BREF is the type of the one
         // referred to.
         p->i_bframe = 3;
         p->i_bframe_pyramid = 2;
       },
       Has<H264_TYPE_BREF>},
      {"strict pyramid",
       [](h264_param_t* p) {
         p->i_bframe = 3;
         p->i_bframe_pyramid = 1;
         p->i_frame_reference = 4;
       },
       Has<H264_TYPE_BREF>},
      {"open groups",
       [](h264_param_t* p) {
         p->i_keyint_max = 8;
         p->b_open_gop = 1;
         p->i_frame_reference = 3;
       },
       Has<H264_TYPE_I>},
      {"open groups with a pyramid",
       [](h264_param_t* p) {
         // Runs of four put P pictures at 5 and 10, so only picture 11 is left before the key
         // picture at 12: too short a run for a pyramid.
         p->i_keyint_max = 12;  // A lone B picture stands before it.
         p->b_open_gop = 1;
         p->i_bframe = 4;
         p->i_bframe_pyramid = 2;
       },
       Has<H264_TYPE_I>},
      {"temporal pyramid",
       [](h264_param_t* p) {
         // Temporal direct mode takes its vectors from the picture next in display order, which in
         // a pyramid can itself be a B picture.
         p->i_bframe_pyramid = 2;
         p->analyse.i_direct_mv_pred = 2;
       },
       Has<H264_TYPE_BREF>},
      {"plain mean",
       [](h264_param_t* p) {
         p->i_bframe = 4;
         // Turns off weights by distance. For the first of four B pictures these would be 52 and
         // 12 out of 64, against 32 and 32 for the plain mean, so a decoder that disagreed would
         // show it.
         p->analyse.b_weighted_bipred = 0;
       },
       Has<H264_TYPE_B>},
      {"variable-length codes", [](h264_param_t* p) { p->b_cabac = 0; }, Has<H264_TYPE_B>},
      {"temporal, variable-length codes",
       [](h264_param_t* p) {
         p->b_cabac = 0;
         p->analyse.i_direct_mv_pred = 2;
         p->analyse.b_transform_8x8 = 0;
       },
       Has<H264_TYPE_B>},
      {"measured",
       [](h264_param_t* p) {
         p->analyse.i_subpel_refine = 11;
         p->analyse.i_trellis = 2;
       },
       Has<H264_TYPE_B>},
      {"measured, variable-length codes",
       [](h264_param_t* p) {
         p->b_cabac = 0;
         p->analyse.i_subpel_refine = 8;
         p->analyse.i_trellis = 1;
       },
       Has<H264_TYPE_B>},
      {"pairs of vectors, chroma counted",
       [](h264_param_t* p) {
         p->analyse.i_subpel_refine = 9;
         p->analyse.i_direct_mv_pred = 3;
         p->i_bframe_pyramid = 2;
       },
       Has<H264_TYPE_BREF>},
      {"several references",
       [](h264_param_t* p) {
         p->i_frame_reference = 4;
         p->i_bframe = 3;
         p->i_bframe_pyramid = 2;
         p->analyse.i_subpel_refine = 5;
       },
       Has<H264_TYPE_BREF>},
      {"one of several references for the whole macroblock, temporal",
       [](h264_param_t* p) {
         p->i_frame_reference = 3;
         // With one reference for the whole macroblock, direct blocks still take theirs from the
         // picture next in display order, so the two have to be reconciled.
         p->analyse.b_mixed_references = 0;
         p->analyse.i_direct_mv_pred = 2;
       },
       Has<H264_TYPE_B>},
      {"several references, measured, variable-length codes",
       [](h264_param_t* p) {
         p->b_cabac = 0;
         p->i_frame_reference = 3;
         p->i_bframe_pyramid = 2;
         p->analyse.i_subpel_refine = 8;
       },
       Has<H264_TYPE_BREF>},
      {"three slices", [](h264_param_t* p) { p->i_slice_count = 3; }, Has<H264_TYPE_B>},
      {"key pictures", [](h264_param_t* p) { p->i_keyint_max = 7; }, Has<H264_TYPE_B>},
      {"as discs want them",
       [](h264_param_t* p) {
         p->i_bframe = 5;
         p->i_bframe_pyramid = H264_B_PYRAMID_NORMAL;
         p->i_frame_reference = 4;
         p->i_keyint_max = 9;
         // Fake interlacing declares a stream that may hold fields, although whole frames are
         // coded. H.264 then counts the height in pairs of macroblock rows, 32 lines, which
         // changes the cropping.
         p->b_open_gop = p->b_bluray_compat = p->b_fake_interlaced = 1;
       },
       Has<H264_TYPE_BREF>},
      {"where they pay off",
       [](h264_param_t* p) {
         // The film decides how many B pictures there are, up to three in a row, so the row asks
         // for P pictures, which any run has to end with.
         p->i_bframe = 3;
         p->i_bframe_adaptive = H264_B_ADAPT_FAST;
         p->i_bframe_pyramid = 2;
         p->i_scenecut_threshold = 40;
       },
       Has<H264_TYPE_P>},
      {"on the cheapest way, with all that looks ahead",
       [](h264_param_t* p) {
         p->i_bframe = 4;
         p->i_bframe_adaptive = H264_B_ADAPT_TRELLIS;
         p->i_bframe_pyramid = 2;
         p->i_scenecut_threshold = 40;
         p->i_keyint_max = 9;
         p->rc.b_mb_tree = 1;
         // Looking eight pictures ahead, more than the longest run of four, makes the first calls
         // of the encoder return nothing; JudgeRecord takes that as a delay and goes on.
         p->rc.i_lookahead = 8;
       },
       Has<H264_TYPE_P>},
      {"at a variable rate, within a buffer",
       [](h264_param_t* p) {
         // Times now come from the pictures. JudgeRecord steps them by 10, and 10 ticks of 1/150
         // second are 1/15 second, the plain record's rate.
         p->b_vfr_input = 1;
         p->i_timebase_num = 1;
         p->i_timebase_den = 150;
         p->rc.i_rc_method = H264_RC_CRF;
         p->rc.i_vbv_max_bitrate = 300;
         p->rc.i_vbv_buffer_size = 100;
         p->rc.i_lookahead = 5;
       },
       Has<H264_TYPE_B>},
  };
  return records;
}

}  // namespace OrvanRTC
