// Sequence and picture parameter sets: what the encoder chooses for each field, and how they are
// written.
#include "h264_encoder/stream/parameter_sets.h"

#include <algorithm>
#include <bit>
#include <iterator>

namespace OrvanRTC {

// From the least to the most capable, with 1b between 1 and 1.1. h264_validate_levels searches by
// i_level_idc and ends at the last row when nothing matches, so the most capable level has to stay
// there.
const h264_level_t h264_levels[H264_LEVELS] = {
    {10, 1485, 99, 396, 64, 175, 64, 2},
    {9, 1485, 99, 396, 128, 350, 64, 2},
    {11, 3000, 396, 900, 192, 500, 128, 2},
    {12, 6000, 396, 2376, 384, 1000, 128, 2},
    {13, 11880, 396, 2376, 768, 2000, 128, 2},
    {20, 11880, 396, 2376, 2000, 2000, 128, 2},
    {21, 19800, 792, 4752, 4000, 4000, 256, 2},
    {22, 20250, 1620, 8100, 4000, 4000, 256, 2},
    {30, 40500, 1620, 8100, 10000, 10000, 256, 2},
    {31, 108000, 3600, 18000, 14000, 14000, 512, 4},
    {32, 216000, 5120, 20480, 20000, 20000, 512, 4},
    {40, 245760, 8192, 32768, 20000, 25000, 512, 4},
    {41, 245760, 8192, 32768, 50000, 62500, 512, 2},
    {42, 522240, 8704, 34816, 50000, 62500, 512, 2},
    {50, 589824, 22080, 110400, 135000, 135000, 512, 2},
    {51, 983040, 36864, 184320, 240000, 240000, 512, 2},
    {52, 2073600, 36864, 184320, 240000, 240000, 512, 2},
};

// The first index is 0 for intra and 1 for inter, which callers get as the number of a list modulo
// 2. Both matrices are symmetric, so turning rows into columns doesn't change them.
const uint8_t h264_cqm_jvt4[2][16] = {
    {6, 13, 20, 28, 13, 20, 28, 32, 20, 28, 32, 37, 28, 32, 37, 42},
    {10, 14, 20, 24, 14, 20, 24, 27, 20, 24, 27, 30, 24, 27, 30, 34}};
const uint8_t h264_cqm_jvt8[2][64] = {
    {6,  10, 13, 16, 18, 23, 25, 27, 10, 11, 16, 18, 23, 25, 27, 29, 13, 16, 18, 23, 25, 27,
     29, 31, 16, 18, 23, 25, 27, 29, 31, 33, 18, 23, 25, 27, 29, 31, 33, 36, 23, 25, 27, 29,
     31, 33, 36, 38, 25, 27, 29, 31, 33, 36, 38, 40, 27, 29, 31, 33, 36, 38, 40, 42},
    {9,  13, 15, 17, 19, 21, 22, 24, 13, 13, 17, 19, 21, 22, 24, 25, 15, 17, 19, 21, 22, 24,
     25, 27, 17, 19, 21, 22, 24, 25, 27, 28, 19, 21, 22, 24, 25, 27, 28, 30, 21, 22, 24, 25,
     27, 28, 30, 32, 22, 24, 25, 27, 28, 30, 32, 33, 24, 25, 27, 28, 30, 32, 33, 35}};

namespace {

// The order of these numbers matters: RateFactor and the choice of b_constraint_set3 compare them.
constexpr int kProfileHigh = 100;
constexpr int kProfileHigh422 = 122;
constexpr int kProfileHigh444 = 244;  // the only one without loss

// In quarters, against the rates of the table.
uint32_t RateFactor(int profile) { return profile >= kProfileHigh422 ? 16 : 5; }

// Table E-1.
constexpr uint8_t kAspectRatios[17][2] = {
    {0, 1},   {1, 1},   {12, 11}, {10, 11}, {16, 11},  {40, 33}, {24, 11}, {20, 11}, {32, 11},
    {80, 33}, {18, 11}, {15, 11}, {64, 33}, {160, 99}, {4, 3},   {3, 2},   {2, 1}};
// Says that width and height follow as numbers of their own.
constexpr int kExtendedSar = 255;

// A negative value, like one beyond last, counts as not set.
int ValueOr(int value, int last, int otherwise) {
  return value >= 0 && value <= last ? value : otherwise;
}

// Each side has 16 bits in the stream.
void InitAspectRatio(h264_vui_t* vui, int width, int height) {
  // Stays this way, with nothing sent, when a side is zero or negative.
  vui->b_aspect_ratio_info_present = vui->i_sar_width = vui->i_sar_height = 0;
  if (width <= 0 || height <= 0) return;
  auto n = static_cast<uint32_t>(width);
  auto d = static_cast<uint32_t>(height);
  h264_reduce_fraction(&n, &d);
  // Halves both sides until they fit, at the cost of some precision: 100001:70000 becomes
  // 50000:35000. A very uneven ratio such as 1:100000 ends with a side of 0 and isn't sent at all.
  for (; n > UINT16_MAX || d > UINT16_MAX; n /= 2, d /= 2) continue;
  vui->b_aspect_ratio_info_present = n > 0 && d > 0;
  vui->i_sar_width = static_cast<int32_t>(n);
  vui->i_sar_height = static_cast<int32_t>(d);
}

// Leaves the HRD, the reordering and the buffering alone; h264_sps_init looks after those. Most of
// the flags found here tell WriteVui which groups of fields to put out.
void InitVui(h264_vui_t* vui, const h264_param_t* param) {
  // 1 says that overscan is not appropriate, 2 that it is; anything else sends nothing.
  vui->b_overscan_info_present = param->vui.i_overscan == 1 || param->vui.i_overscan == 2;
  vui->b_overscan_info = param->vui.i_overscan == 2;

  // 5 stands for an unspecified format, as 2 does below for primaries, transfer and matrix. Values
  // outside the known range fall back to these.
  vui->i_vidformat = ValueOr(param->vui.i_vidformat, 5, 5);
  const bool rgb = h264_is_rgb(param->i_csp & H264_CSP_MASK);
  vui->b_fullrange = ValueOr(param->vui.b_fullrange, 1, rgb);
  vui->i_colorprim = ValueOr(param->vui.i_colorprim, 9, 2);
  vui->i_transfer = ValueOr(param->vui.i_transfer, 15, 2);
  // Matrix 0 means that the planes are G, B and R themselves, without a conversion.
  vui->i_colmatrix = ValueOr(param->vui.i_colmatrix, 10, rgb ? 0 : 2);
  vui->b_color_description_present =
      vui->i_colorprim != 2 || vui->i_transfer != 2 || vui->i_colmatrix != 2;
  // The colour description lies inside this group, so it brings the group along. RGB with nothing
  // set has full range and matrix 0, and thus sends both.
  vui->b_signal_type_present =
      vui->i_vidformat != 5 || vui->b_fullrange || vui->b_color_description_present;

  // Positions of chroma samples have a meaning only where chroma is halved both ways. 0 is what a
  // decoder assumes anyway, so it isn't sent.
  vui->b_chroma_loc_info_present =
      param->vui.i_chroma_loc > 0 && param->vui.i_chroma_loc <= 5 &&
      h264_chroma_format_of(param->i_csp & H264_CSP_MASK) == CHROMA_420;
  vui->i_chroma_loc_top = vui->i_chroma_loc_bottom = param->vui.i_chroma_loc;

  vui->b_timing_info_present = param->i_timebase_num > 0 && param->i_timebase_den > 0;
  vui->i_num_units_in_tick = param->i_timebase_num;
  // A tick lasts for a field, and a frame takes two: a timebase of 1/30 gives 1 unit at a scale of
  // 60, which is 30 frames a second.
  vui->i_time_scale = param->i_timebase_den * 2;
  vui->b_fixed_frame_rate = !param->b_vfr_input;
  vui->b_nal_hrd_parameters_present = param->i_nal_hrd != 0;
  vui->b_pic_struct_present = param->b_pic_struct;
}

// From rows to the order of coefficients, which go column by column. No coefficient may weigh
// nothing: then the standard's own list has to do.
template <int size>
void SetList(const uint8_t* rows, const uint8_t* standard, uint8_t* list) {
  // A single 0 discards the whole list, not just that weight. The list in standard must have none
  // itself.
  if (std::find(rows, rows + size * size, 0) != rows + size * size) rows = standard;
  // For size 4, i = 1 reads rows[4], the second weight of the first column, and i = 4 reads
  // rows[1].
  for (int i = 0; i < size * size; ++i) list[i] = rows[i % size * size + i / size];
}

// Fills every list flat first, so that the early return leaves a complete set. Presets other than
// the custom one take the standard's weights.
void InitScaling(h264_pps_t* pps, const h264_param_t* param) {
  constexpr int kFlat = 16;
  pps->i_cqm_preset = param->i_cqm_preset;
  std::fill_n(pps->scaling4[0], sizeof(pps->scaling4), uint8_t{kFlat});
  std::fill_n(pps->scaling8[0], sizeof(pps->scaling8), uint8_t{kFlat});
  if (param->i_cqm_preset == H264_CQM_FLAT) return;
  // Luma before chroma, and intra before inter in each. WriteList counts on this order when it
  // goes from a chroma list to the luma list two places before, and i % 2 does when it picks intra
  // or inter.
  const uint8_t* const lists4[4] = {param->cqm_4iy, param->cqm_4py, param->cqm_4ic, param->cqm_4pc};
  const uint8_t* const lists8[4] = {param->cqm_8iy, param->cqm_8py, param->cqm_8ic, param->cqm_8pc};
  const bool own = param->i_cqm_preset == H264_CQM_CUSTOM;
  for (int i = 0; i < 4; ++i) {
    const uint8_t* const standard4 = h264_cqm_jvt4[i % 2];
    const uint8_t* const standard8 = h264_cqm_jvt8[i % 2];
    SetList<4>(own ? lists4[i] : standard4, standard4, pps->scaling4[i]);
    SetList<8>(own ? lists8[i] : standard8, standard8, pps->scaling8[i]);
  }
}

// A list that is left out repeats the one of luma, or for luma the standard's.
template <int size>
void WriteList(bs_t* s, const uint8_t (*lists)[size * size], int number,
               const uint8_t* standard_rows) {
  constexpr int kCount = size * size;
  const uint8_t* const scan = size == 4 ? h264_zigzag_scan4 : h264_zigzag_scan8;
  const uint8_t* const list = lists[number];
  uint8_t standard[kCount];
  // Given as both arguments, the standard's rows are only brought into the order of the lists, to
  // be compared with them.
  SetList<size>(standard_rows, standard_rows, standard);
  const bool chroma = number == CQM_4IC || number == CQM_4PC;
  // What a decoder takes when the flag below is 0. That luma falls back to the standard's list
  // holds because h264_sps_write sends no matrix of its own.
  const uint8_t* const without = chroma ? lists[number - CQM_4IC] : standard;
  bs_write1(s, !std::equal(list, list + kCount, without));
  if (std::equal(list, list + kCount, without)) return;
  constexpr int kStart = 8;
  // Decoders start from a weight of 8. A first difference of -8 makes 0, which at this place asks
  // for the standard's list.
  if (std::equal(list, list + kCount, standard)) return bs_write_se(s, -kStart);

  // A weight of 0 repeats the last one to the end.
  int written = kCount;
  while (written > 1 && list[scan[written - 1]] == list[scan[written - 2]]) --written;
  // Sums are taken modulo 256, so the difference may wrap: after a weight of 200, -200 becomes 56,
  // and 200 + 56 is 0 again.
  const auto end = static_cast<int8_t>(-list[scan[kCount - 1]]);
  // A repeated weight costs a single bit, as a difference of 0. The short form pays only if the
  // end mark isn't longer than what it saves: for sixteen times 16 the mark takes 11 bits and
  // saves 15.
  if (kCount - written < bs_size_se(end)) written = kCount;
  int last = kStart;
  for (int i = 0; i < written; ++i) {
    const int weight = list[scan[i]];
    // Wraps like the end mark: from 8 to 200 the difference 192 is sent as -64.
    bs_write_se(s, static_cast<int8_t>(weight - last));
    last = weight;
  }
  if (written < kCount) bs_write_se(s, end);
}

// The order is that of the standard: all of intra before inter for 4x4, but intra and inter in
// turn for 8x8. Each U list comes after the luma list it may repeat.
void WriteScaling(bs_t* s, const h264_pps_t& pps, int chroma_format) {
  for (const int list : {CQM_4IY, CQM_4IC, CQM_4PY, CQM_4PC}) {
    WriteList<4>(s, pps.scaling4, list, h264_cqm_jvt4[list % 2]);
    if (list == CQM_4IC || list == CQM_4PC) bs_write1(s, 0);  // V, as U
  }
  if (!pps.b_transform_8x8_mode) return;
  // Only 4:4:4 transforms chroma in blocks of 8x8 and has lists for it.
  const int lists8 = chroma_format == CHROMA_444 ? 4 : 2;
  for (int list = 0; list < lists8; ++list)
    WriteList<8>(s, pps.scaling8, list, h264_cqm_jvt8[list % 2]);
  if (lists8 == 4) bs_write(s, 2, 0);  // V, intra and inter
}

// Rates, sizes and lengths are sent less one, so each must be at least 1 by now; the lengths may
// go up to 32 in their 5 bits.
void WriteHrd(bs_t* s, const h264_hrd_t& hrd) {
  bs_write_ue(s, 0);  // one buffer
  bs_write(s, 4, hrd.i_bit_rate_scale);
  bs_write(s, 4, hrd.i_cpb_size_scale);
  bs_write_ue(s, hrd.i_bit_rate_value - 1);
  bs_write_ue(s, hrd.i_cpb_size_value - 1);
  bs_write1(s, hrd.b_cbr_hrd);
  bs_write(s, 5, hrd.i_initial_cpb_removal_delay_length - 1);
  bs_write(s, 5, hrd.i_cpb_removal_delay_length - 1);
  bs_write(s, 5, hrd.i_dpb_output_delay_length - 1);
  bs_write(s, 5, 0);  // no time offsets
}

// Every group follows its flag, in the order of the standard. A decoder has no other way to find
// the fields, so a flag and its group must change together.
void WriteVui(bs_t* s, const h264_vui_t& vui) {
  bs_write1(s, vui.b_aspect_ratio_info_present);
  if (vui.b_aspect_ratio_info_present) {
    // The place in the table is the code that is sent: 12:11 has 2. Entry 0 means unspecified and
    // is passed over.
    const auto* const known = std::find_if(
        std::begin(kAspectRatios) + 1, std::end(kAspectRatios), [&vui](const uint8_t(&sar)[2]) {
          return sar[0] == vui.i_sar_width && sar[1] == vui.i_sar_height;
        });
    if (known != std::end(kAspectRatios)) {
      bs_write(s, 8, static_cast<uint32_t>(known - std::begin(kAspectRatios)));
    } else {
      bs_write(s, 8, kExtendedSar);
      bs_write(s, 16, vui.i_sar_width);
      bs_write(s, 16, vui.i_sar_height);
    }
  }
  bs_write1(s, vui.b_overscan_info_present);
  if (vui.b_overscan_info_present) bs_write1(s, vui.b_overscan_info);

  bs_write1(s, vui.b_signal_type_present);
  if (vui.b_signal_type_present) {
    bs_write(s, 3, vui.i_vidformat);
    bs_write1(s, vui.b_fullrange);
    bs_write1(s, vui.b_color_description_present);
    if (vui.b_color_description_present) {
      bs_write(s, 8, vui.i_colorprim);
      bs_write(s, 8, vui.i_transfer);
      bs_write(s, 8, vui.i_colmatrix);
    }
  }
  bs_write1(s, vui.b_chroma_loc_info_present);
  if (vui.b_chroma_loc_info_present) {
    bs_write_ue(s, vui.i_chroma_loc_top);
    bs_write_ue(s, vui.i_chroma_loc_bottom);
  }
  bs_write1(s, vui.b_timing_info_present);
  if (vui.b_timing_info_present) {
    bs_write(s, 32, vui.i_num_units_in_tick);
    bs_write(s, 32, vui.i_time_scale);
    bs_write1(s, vui.b_fixed_frame_rate);
  }
  bs_write1(s, vui.b_nal_hrd_parameters_present);
  if (vui.b_nal_hrd_parameters_present) WriteHrd(s, vui.hrd);
  bs_write1(s, 0);                                        // VCL HRD
  // This bit exists only if one of the two HRDs does, and the VCL one never does.
  if (vui.b_nal_hrd_parameters_present) bs_write1(s, 0);  // no low delay
  bs_write1(s, vui.b_pic_struct_present);
  bs_write1(s, vui.b_bitstream_restriction);
  if (vui.b_bitstream_restriction) {
    bs_write1(s, vui.b_motion_vectors_over_pic_boundaries);
    bs_write_ue(s, vui.i_max_bytes_per_pic_denom);
    bs_write_ue(s, vui.i_max_bits_per_mb_denom);
    bs_write_ue(s, vui.i_log2_max_mv_length_horizontal);
    bs_write_ue(s, vui.i_log2_max_mv_length_vertical);
    bs_write_ue(s, vui.i_num_reorder_frames);
    bs_write_ue(s, vui.i_max_dec_frame_buffering);
  }
}

}  // namespace

// Needs i_mb_width and i_mb_height to be set. Changes only the crop and the aspect ratio.
void h264_sps_set_view(h264_sps_t* sps, const h264_param_t* param) {
  sps->crop.i_left = param->crop_rect.i_left;
  sps->crop.i_top = param->crop_rect.i_top;
  sps->crop.i_right = sps->i_mb_width * 16 + param->crop_rect.i_right - param->i_width;
  // What fills up the last row of macroblocks is cut off again: 1080 lines take 68 rows or 1088
  // lines, so 8 go at the bottom, besides what crop_rect asks for.
  sps->crop.i_bottom = sps->i_mb_height * 16 + param->crop_rect.i_bottom - param->i_height;
  sps->b_crop = sps->crop.i_left || sps->crop.i_top || sps->crop.i_right || sps->crop.i_bottom;
  InitAspectRatio(&sps->vui, param->vui.i_sar_width, param->vui.i_sar_height);
}

void h264_sps_init(h264_sps_t* sps, int i_id, const h264_param_t* param) {
  // The HRD isn't derived from param here, so it has to outlive the reset below.
  const h264_hrd_t hrd = sps->vui.hrd;
  *sps = {};
  sps->vui.hrd = hrd;

  const bool bcm = param->i_usage == kH264UsageCall;
  const bool broadcast = param->i_usage == kH264UsageBroadcast;
  sps->i_id = i_id;
  // Rounds up, so that a partial macroblock at the edge counts as a whole one.
  sps->i_mb_width = (param->i_width + 15) / 16;
  sps->i_mb_height = (param->i_height + 15) / 16;
  sps->i_chroma_format_idc = h264_chroma_format_of(param->i_csp & H264_CSP_MASK);
  const bool lossless = param->rc.i_rc_method == H264_RC_CQP && param->rc.i_qp_constant == 0;
  // Being lossless comes first, whatever the chroma format, as neither of the other two profiles
  // allows it.
  sps->i_profile_idc = lossless || sps->i_chroma_format_idc == CHROMA_444 ? kProfileHigh444
                       : sps->i_chroma_format_idc == CHROMA_422           ? kProfileHigh422
                                                                          : kProfileHigh;
  sps->b_qpprime_y_zero_transform_bypass = lossless;
  sps->i_level_idc = param->i_level_idc;

  // The usages may change their interval while they run, and go on without a new sequence.
  const bool all_intra = param->i_keyint_max == 1 && param->i_usage == 0;
  // For the profiles above High, this flag marks the variant that has intra pictures only.
  sps->b_constraint_set3 = all_intra && sps->i_profile_idc > kProfileHigh;
  // A B picture waits for one later picture; in a pyramid it may wait for two.
  sps->vui.i_num_reorder_frames = param->i_bframe == 0 ? 0 : param->i_bframe_pyramid ? 2 : 1;
  // Room for the references, and for the pictures held back plus the current one. One reference
  // and a pyramid of B pictures give max(1, 3, 4) = 4, if i_dpb_size asks for no more.
  const int wanted = std::max({param->i_frame_reference, param->i_dpb_size,
                               1 + sps->vui.i_num_reorder_frames, param->i_bframe_pyramid ? 4 : 1});
  sps->vui.i_max_dec_frame_buffering = all_intra ? 0 : std::clamp(wanted, 1, 16);
  // A strict pyramid lets go of its B pictures early.
  sps->i_num_ref_frames = sps->vui.i_max_dec_frame_buffering -
                          (param->i_bframe_pyramid == H264_B_PYRAMID_STRICT && !all_intra);

  // With a pyramid, every other number may belong to a picture that is gone already.
  const auto pictures = static_cast<uint32_t>(sps->vui.i_max_dec_frame_buffering);
  // 4 pictures with a pyramid need 9 numbers, which fit in 4 bits, the least the syntax allows; 16
  // pictures need 33 and so 6 bits.
  const uint32_t numbers = pictures * (param->i_bframe_pyramid ? 2 : 1) + 1;
  sps->i_log2_max_frame_num = std::max(4, static_cast<int>(std::bit_width(numbers)));
  if (param->b_intra_refresh) {  // Recovery takes so many pictures.
    const auto recovery =
        static_cast<uint32_t>(std::min(sps->i_mb_width, param->i_keyint_max) + param->i_bframe);
    // The count in a recovery point must stay below the range of frame numbers. With 120 columns,
    // a longer keyframe interval and no B pictures, 7 bits are needed.
    sps->i_log2_max_frame_num =
        std::max(sps->i_log2_max_frame_num, static_cast<int>(std::bit_width(recovery)));
  }
  // The most that the syntax allows, and it replaces whatever was found above.
  if (bcm || param->i_usage == kH264UsageExtraStream) sps->i_log2_max_frame_num = 16;

  // Pictures that may be missing at the far end need an order that doesn't count them.
  if (broadcast || param->i_bframe || param->ext.settings.i_max_skip_frames) {
    sps->i_poc_type = 0;
    sps->i_log2_max_poc_lsb = 16;  // Any number of pictures may be refused in a row.
  } else {
    // Order of output is order of decoding, which costs no bits in the slices but rules out B
    // pictures.
    sps->i_poc_type = 2;
  }
  sps->b_frame_mbs_only = 1;
  sps->b_direct8x8_inference = 1;

  // Has to come after the size in macroblocks, from which the crop is derived.
  h264_sps_set_view(sps, param);
  sps->b_vui = 1;
  InitVui(&sps->vui, param);
  sps->vui.b_bitstream_restriction = !all_intra;
  sps->vui.b_motion_vectors_over_pic_boundaries = 1;
  // In quarter samples: a range of 512 gives 2047, which takes 11 bits. The lower bound keeps a
  // range of 0 from turning negative before the cast.
  const int longest_mv = std::max(1, param->analyse.i_mv_range * 4 - 1);
  sps->vui.i_log2_max_mv_length_horizontal = sps->vui.i_log2_max_mv_length_vertical =
      std::bit_width(static_cast<uint32_t>(longest_mv));
}

void h264_pps_init(h264_pps_t* pps, int i_id, const h264_param_t* param, const h264_sps_t* sps) {
  *pps = {};
  pps->i_id = i_id;
  pps->i_sps_id = sps->i_id;
  pps->b_cabac = param->b_cabac;
  pps->i_num_slice_groups = 1;
  const bool one_reference =
      param->i_usage == kH264UsageCall || param->i_usage == kH264UsageBroadcast;
  // Only a default for the slices. The two usages get 1 here even if i_frame_reference is larger.
  pps->i_num_ref_idx_l0_default_active = one_reference ? 1 : param->i_frame_reference;
  pps->i_num_ref_idx_l1_default_active = 1;
  pps->b_weighted_pred = param->analyse.i_weighted_pred > 0;
  // 2 stands for implicit weights, which decoders derive from the distances between pictures.
  pps->b_weighted_bipred = param->analyse.b_weighted_bipred ? 2 : 0;
  // Slices send their QP as a difference from this one. A constant QP makes it small; with ABR the
  // QP isn't known ahead, and a stitchable stream must not let its parameter set depend on it.
  pps->i_pic_init_qp = param->rc.i_rc_method == H264_RC_ABR || param->b_stitchable
                           ? 26
                           : std::min(param->rc.i_qp_constant, QP_MAX_SPEC);
  pps->i_pic_init_qs = 26;
  pps->i_chroma_qp_index_offset = param->analyse.i_chroma_qp_offset;
  pps->b_deblocking_filter_control = 1;
  pps->b_constrained_intra_pred = param->b_constrained_intra;
  pps->b_transform_8x8_mode = param->analyse.b_transform_8x8;
  InitScaling(pps, param);
}

// Takes the fields as h264_sps_init and h264_sps_set_view left them, and checks nothing.
void h264_sps_write(bs_t* s, const h264_sps_t* sps) {
  bs_write(s, 8, sps->i_profile_idc);
  bs_write1(s, sps->b_constraint_set0);
  bs_write1(s, sps->b_constraint_set1);
  bs_write1(s, sps->b_constraint_set2);
  bs_write1(s, sps->b_constraint_set3);
  bs_write(s, 4, 0);
  bs_write(s, 8, sps->i_level_idc);
  bs_write_ue(s, sps->i_id);

  // This and the fields up to the scaling matrix exist only for High and the profiles above, the
  // only ones h264_sps_init chooses. A lower one would have to leave them out.
  bs_write_ue(s, sps->i_chroma_format_idc);
  if (sps->i_chroma_format_idc == CHROMA_444) bs_write1(s, 0);  // no separate planes
  bs_write_ue(s, 0);                                            // 8 bits of luma, as of chroma
  bs_write_ue(s, 0);
  bs_write1(s, sps->b_qpprime_y_zero_transform_bypass);
  bs_write1(s, 0);  // no scaling matrix

  // Sent less 4, which is why h264_sps_init never goes below 4.
  bs_write_ue(s, sps->i_log2_max_frame_num - 4);
  bs_write_ue(s, sps->i_poc_type);
  if (sps->i_poc_type == 0) bs_write_ue(s, sps->i_log2_max_poc_lsb - 4);
  bs_write_ue(s, sps->i_num_ref_frames);
  bs_write1(s, sps->b_gaps_in_frame_num_value_allowed);
  bs_write_ue(s, sps->i_mb_width - 1);
  bs_write_ue(s, sps->i_mb_height - 1);
  // Has to be 1: another flag would follow a 0, and the crop below would count in other units.
  bs_write1(s, sps->b_frame_mbs_only);
  bs_write1(s, sps->b_direct8x8_inference);

  bs_write1(s, sps->b_crop);
  if (sps->b_crop) {  // in chroma samples
    // Offsets must be multiples of these units, or the division drops the rest. In 4:2:0, 8 lines
    // at the bottom are sent as 4.
    const int columns = sps->i_chroma_format_idc == CHROMA_444 ? 1 : 2;
    const int rows = sps->i_chroma_format_idc == CHROMA_420 ? 2 : 1;
    bs_write_ue(s, sps->crop.i_left / columns);
    bs_write_ue(s, sps->crop.i_right / columns);
    bs_write_ue(s, sps->crop.i_top / rows);
    bs_write_ue(s, sps->crop.i_bottom / rows);
  }
  bs_write1(s, sps->b_vui);
  if (sps->b_vui) WriteVui(s, sps->vui);
  bs_rbsp_trailing(s);
}

// The set must belong to the same sps that h264_pps_init was given, since the identifier is taken
// from there and the chroma format decides which lists are sent.
void h264_pps_write(bs_t* s, const h264_sps_t* sps, const h264_pps_t* pps) {
  bs_write_ue(s, pps->i_id);
  bs_write_ue(s, sps->i_id);
  bs_write1(s, pps->b_cabac);
  bs_write1(s, pps->b_pic_order);
  bs_write_ue(s, pps->i_num_slice_groups - 1);
  bs_write_ue(s, pps->i_num_ref_idx_l0_default_active - 1);
  bs_write_ue(s, pps->i_num_ref_idx_l1_default_active - 1);
  bs_write1(s, pps->b_weighted_pred);
  bs_write(s, 2, pps->b_weighted_bipred);
  // Sent relative to 26, so the usual default costs a single bit.
  bs_write_se(s, pps->i_pic_init_qp - 26);
  bs_write_se(s, pps->i_pic_init_qs - 26);
  bs_write_se(s, pps->i_chroma_qp_index_offset);
  bs_write1(s, pps->b_deblocking_filter_control);
  bs_write1(s, pps->b_constrained_intra_pred);
  bs_write1(s, pps->b_redundant_pic_cnt);
  const bool matrices = pps->i_cqm_preset != H264_CQM_FLAT;
  // These last fields are optional as a whole. Without them, decoders assume no 8x8 transform, no
  // matrices here, and the same chroma offset for V as for U.
  if (pps->b_transform_8x8_mode || matrices) {
    bs_write1(s, pps->b_transform_8x8_mode);
    bs_write1(s, matrices);
    if (matrices) WriteScaling(s, *pps, sps->i_chroma_format_idc);
    // V gets the offset of U, just as it would without this part.
    bs_write_se(s, pps->i_chroma_qp_index_offset);
  }
  bs_rbsp_trailing(s);
}

// Compares the size, the buffers, the rates and the range of vectors with one row of the table. A
// single limit exceeded is enough for 1, and nothing tells which one.
int h264_validate_levels(const h264_t* h) {
  const h264_level_t* level = h264_levels;
  while (level < h264_levels + H264_LEVELS - 1 &&
         level->i_level_idc != static_cast<uint32_t>(h->sps.i_level_idc))
    ++level;

  const auto width = static_cast<uint64_t>(h->sps.i_mb_width);
  const auto height = static_cast<uint64_t>(h->sps.i_mb_height);
  const uint64_t mbs = width * height;
  // No side may exceed the root of 8 times the largest frame: 3600 macroblocks at level 3.1 allow
  // sides of up to 169.
  const uint64_t longest = std::max(width, height);
  const uint32_t rate_factor = RateFactor(h->sps.i_profile_idc);
  // At level 3.1, 14000 kbit/s become 17500 for High and 56000 for the profiles above it.
  const uint64_t max_rate = uint64_t{level->i_max_br} * rate_factor / 4;
  const uint64_t max_buffer = uint64_t{level->i_max_cpb} * rate_factor / 4;
  const h264_param_t& param = h->param;
  // Levels up to 2 and from 4.2 on have no interlaced coding.
  const bool frames_only = level->i_level_idc <= 20 || level->i_level_idc >= 42;
  // The frame rate is multiplied out to avoid a division. At level 4, 1920x1080 has 8160
  // macroblocks: 30 frames a second make 244800 of 245760, and 4 buffered pictures 32640 of 32768,
  // so a fifth would not fit.
  const bool fits =
      !(param.b_fake_interlaced && frames_only) && mbs <= level->i_max_fs &&
      longest * longest <= 8 * uint64_t{level->i_max_fs} &&
      mbs * static_cast<uint64_t>(h->sps.vui.i_max_dec_frame_buffering) <= level->i_max_dpb &&
      static_cast<uint64_t>(param.rc.i_vbv_max_bitrate) <= max_rate &&
      static_cast<uint64_t>(param.rc.i_vbv_buffer_size) <= max_buffer &&
      param.analyse.i_mv_range <= static_cast<int64_t>(level->i_mv_range) &&
      param.i_fps_num * mbs <= uint64_t{level->i_max_mbps} * param.i_fps_den;
  return fits ? 0 : 1;
}

}  // namespace OrvanRTC
