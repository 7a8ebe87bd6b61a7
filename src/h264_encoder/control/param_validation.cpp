// Checks a parameter record and corrects what can be corrected.
#include <algorithm>
#include <cmath>
#include <iterator>

#include "h264_encoder/control/encoder.h"
#include "h264_encoder/stream/parameter_sets.h"

namespace OrvanRTC {
namespace {

// Beyond this no level of the standard reaches.
constexpr int kMaxSize = 16384;
// Bounds rates and buffer sizes alike, low enough for ChooseLevel to double a rate within an int.
constexpr int kMaxRate = 2000000;  // kbit/s

// std::clamp needs lowest <= highest. Where a limit is computed, as for B pictures or the shortest
// key interval, the values it comes from must have been corrected first.
template <typename Value>
void Clamp(Value* value, Value lowest, Value highest) {
  *value = std::clamp(*value, lowest, highest);
}

// Whatever isn't 0 counts as on, so -1 and 5 both become 1.
void Flag(int32_t* flag) { *flag = *flag != 0; }

// Every sample of chroma lies in the picture whole.
bool SizeFits(const h264_param_t& param) {
  // A format of 0 is refused in the result below, whatever the size.
  const int format = h264_chroma_format_of(param.i_csp & H264_CSP_MASK);
  const uint32_t columns = format == CHROMA_444 ? 1 : 2;
  const uint32_t rows = format == CHROMA_420 ? 2 : 1;
  // The sums are taken in 64 bits, as two large crops could wrap round to a small number. Steps
  // are 1 or 2, so one remainder of the joined crops is enough: 2 | 3 is 3, which is odd and fails
  // where steps of 2 are asked.
  const h264_crop_rect_t& crop = param.crop_rect;
  return format != 0 && param.i_width > 0 && param.i_width <= kMaxSize && param.i_height > 0 &&
         param.i_height <= kMaxSize && param.i_width % columns == 0 && param.i_height % rows == 0 &&
         uint64_t{crop.i_left} + crop.i_right < static_cast<uint64_t>(param.i_width) &&
         uint64_t{crop.i_top} + crop.i_bottom < static_cast<uint64_t>(param.i_height) &&
         (crop.i_left | crop.i_right) % columns == 0 && (crop.i_top | crop.i_bottom) % rows == 0;
}

// What is neither large nor small can't be corrected.
bool AreNumbers(const h264_param_t& param) {
  const h264_param_rc_t& rc = param.rc;
  const float values[] = {
      rc.f_rf_constant, rc.f_rf_constant_max, rc.f_rate_tolerance,    rc.f_vbv_buffer_init,
      rc.f_ip_factor,   rc.f_pb_factor,       rc.f_aq_strength,       rc.f_qcompress,
      rc.f_qblur,       rc.f_complexity_blur, param.analyse.f_psy_rd, param.analyse.f_psy_trellis};
  // A NaN compares false with both limits and would come out of Clamp unchanged, so it has to be
  // caught before any correction.
  return std::all_of(std::begin(values), std::end(values),
                     [](float v) { return std::isfinite(v); });
}

// One view takes two thirds of each side, the other one the rest in three parts.
bool FitsTiles(const h264_param_t& param) {
  // What counts is the picture after cropping: 1920x1088 with 8 rows cropped leaves 1080 rows, and
  // both sides divide by three. A width of 1280 leaves 2 over and fails.
  const h264_crop_rect_t& crop = param.crop_rect;
  return (param.i_width - crop.i_left - crop.i_right) % 3 == 0 &&
         (param.i_height - crop.i_top - crop.i_bottom) % 3 == 0;
}

// The settings of a widespread bad preset; a few of them alone are harmless.
bool IsBadPreset(const h264_param_t& param) {
  // Nine signs count one each, and five are enough. The last one needs both of its conditions to
  // count at all.
  const int signs = (param.rc.i_qp_max == 31) + (param.rc.i_qp_step == 3) +
                    (param.rc.i_qp_min == 2) + (param.analyse.i_me_range == 0) +
                    (param.i_keyint_max == 12) + (param.rc.f_qcompress == 0.5f) +
                    (std::fabs(param.rc.f_pb_factor - 1.25f) < 0.01f) +
                    (std::fabs(param.rc.f_ip_factor - 1.25f) < 0.01f) +
                    (param.analyse.inter == 0 && param.analyse.i_subpel_refine == 8);
  return signs > 4;
}

// With CRF anything below 1 counts, because CorrectRate would cut 0.9 down to quantiser 0 anyway.
bool IsLossless(const h264_param_t& param) {
  return (param.rc.i_rc_method == H264_RC_CQP && param.rc.i_qp_constant <= 0) ||
         (param.rc.i_rc_method == H264_RC_CRF && param.rc.f_rf_constant < 1);
}

// Quantiser 0 asks for every sample as it is; what is lost on purpose elsewhere has to go.
void MakeLossless(h264_param_t* param) {
  // Has to run before CorrectRate: with both factors at 1 their log2 is 0, so the quantiser limits
  // computed there both come out as 0.
  param->rc.i_rc_method = H264_RC_CQP;
  param->rc.i_qp_constant = 0;
  param->rc.f_ip_factor = param->rc.f_pb_factor = 1;
  param->i_cqm_preset = H264_CQM_FLAT;
  param->psz_cqm_file = nullptr;
  param->i_bframe = 0;
  h264_param_analyse_t& analyse = param->analyse;
  analyse.i_chroma_qp_offset = analyse.i_trellis = analyse.i_noise_reduction = 0;
  analyse.b_fast_pskip = analyse.b_psy = 0;
  if (analyse.i_me_method == H264_ME_TESA) analyse.i_me_method = H264_ME_ESA;
  analyse.intra &= ~H264_ANALYSE_I8x8;
  analyse.inter &= ~H264_ANALYSE_I8x8;
  if (!param->b_cabac && analyse.i_subpel_refine < 6) analyse.b_transform_8x8 = 0;
}

void CorrectRate(h264_param_t* param) {
  h264_param_rc_t* const rc = &param->rc;
  Clamp(&rc->f_rf_constant, 0.0f, 51.0f);
  Clamp(&rc->f_rf_constant_max, 0.0f, 51.0f);
  // Cleared so that it can't pass for the rate of a buffer below: CRF with a buffer but no maximum
  // rate ends up with no buffer.
  if (rc->i_rc_method != H264_RC_ABR) rc->i_bitrate = 0;
  if (rc->i_rc_method == H264_RC_CRF) rc->i_qp_constant = static_cast<int>(rc->f_rf_constant);
  Clamp(&rc->i_qp_constant, 0, QP_MAX);
  // 6 * log2(100) is about 39.9. The lower limit also keeps log2 away from 0 and negative numbers.
  Clamp(&rc->f_ip_factor, 0.01f, 100.0f);  // 40 quantisers either way
  Clamp(&rc->f_pb_factor, 0.01f, 100.0f);
  if (rc->i_rc_method == H264_RC_CQP) {
    // All three kinds of pictures fit between the limits, and no macroblock differs.
    const bool zones = param->rc.i_zones > 0 || param->rc.psz_zones;
    const float qp = static_cast<float>(rc->i_qp_constant);
    // Six quantisers double the scale, hence 6 * log2. With quantiser 23 and factors 1.4 and 1.3
    // this gives 20.09 and 25.27; cut and rounded up, the limits become 20 and 26.
    const float intra = qp - 6 * std::log2(rc->f_ip_factor);
    const float both = qp + 6 * std::log2(rc->f_pb_factor);
    rc->i_qp_min = static_cast<int>(std::min({qp, intra, both}));
    rc->i_qp_max = static_cast<int>(std::max({qp, intra, both}) + 0.999f);
    Clamp(&rc->i_qp_min, 0, QP_MAX);
    // Quantiser 0 is left out, so a lossless stream keeps its limits at 0 even with zones.
    if (zones && rc->i_qp_constant > 0) {  // Each may have a quantiser of its own.
      rc->i_qp_min = 0;
      rc->i_qp_max = QP_MAX;
    }
    rc->i_aq_mode = H264_AQ_NONE;
    rc->b_mb_tree = 0;
    // A buffer is kept by changing quantisers, which this method rules out.
    rc->i_vbv_max_bitrate = rc->i_vbv_buffer_size = 0;
  }
  // The upper limit is settled first because it bounds the lower one: 40 to 30 becomes 30 to 30.
  Clamp(&rc->i_qp_max, 0, QP_MAX);
  Clamp(&rc->i_qp_min, 0, rc->i_qp_max);
  Clamp(&rc->i_qp_step, 2, QP_MAX);
  Clamp(&rc->i_bitrate, 0, kMaxRate);

  Clamp(&rc->i_vbv_max_bitrate, 0, kMaxRate);
  Clamp(&rc->i_vbv_buffer_size, 0, kMaxRate);
  Clamp(&rc->f_vbv_buffer_init, 0.0f, static_cast<float>(kMaxRate));
  // Without a rate at which it is filled there is no buffer, nor the other way round.
  if (rc->i_vbv_buffer_size && rc->i_vbv_max_bitrate == 0) rc->i_vbv_max_bitrate = rc->i_bitrate;
  // From here on both are 0 or both are positive, so later code may test just one of them.
  if (rc->i_vbv_buffer_size == 0 || rc->i_vbv_max_bitrate == 0) {
    rc->i_vbv_max_bitrate = rc->i_vbv_buffer_size = 0;
  } else {
    // An average can't exceed the peak: 5000 with a maximum of 4000 becomes 4000. The two are then
    // equal, which a constant rate HRD asks for later.
    rc->i_bitrate = std::min(rc->i_bitrate, rc->i_vbv_max_bitrate);
  }
  Clamp(&rc->f_qcompress, 0.0f, 1.0f);
  rc->f_rate_tolerance = std::max(rc->f_rate_tolerance, 0.0f);
}

// How far it may look ahead, and what it does with it. After the frame rate is settled.
void CorrectLookahead(h264_param_t* param, bool b_open) {
  h264_param_rc_t* const rc = &param->rc;
  // More than a whole buffer, or what lies behind a key picture, says nothing.
  const double fps = static_cast<double>(param->i_fps_num) / param->i_fps_den;
  // The time to fill the buffer, in seconds; the 1 avoids a division by zero when neither rate is
  // set. 4000 kbit at 2000 kbit/s take 2 seconds, or 50 pictures at 25 per second.
  const double buffer = static_cast<double>(rc->i_vbv_buffer_size) /
                        std::max({rc->i_vbv_max_bitrate, rc->i_bitrate, 1});
  const double most = std::max<double>(param->i_keyint_max, buffer * fps);
  // The smaller number is picked as a double and cast afterwards, since a long buffer at a huge
  // frame rate wouldn't fit an int.
  Clamp(&rc->i_lookahead, 0, static_cast<int>(std::min<double>(most, H264_LOOKAHEAD_MAX)));
  // If every picture is a key picture, nothing is referenced later and the tree has nothing to
  // hand back.
  if (param->i_keyint_max == 1 || rc->f_qcompress == 1.0f) rc->b_mb_tree = 0;
  // The first pass has looked ahead.
  const bool ahead = rc->i_lookahead > 0 || (rc->b_stat_read && !b_open);
  // With nothing known of what comes next, the tree stays only for intra refresh or an endless key
  // interval.
  if (!ahead && !param->b_intra_refresh && param->i_keyint_max < H264_KEYINT_INFINITE)
    rc->b_mb_tree = 0;
  // Cleared after the test above, which at opening still wants a positive lookahead. Later calls
  // find 0 here and get through that test by b_stat_read.
  if (rc->b_stat_read) rc->i_lookahead = 0;
  Clamp(&rc->i_aq_mode, int32_t{H264_AQ_NONE}, int32_t{H264_AQ_AUTOVARIANCE_BIASED});
  Clamp(&rc->f_aq_strength, 0.0f, 3.0f);
  if (rc->f_aq_strength == 0.0f) rc->i_aq_mode = H264_AQ_NONE;
  if (rc->b_mb_tree && rc->i_aq_mode == H264_AQ_NONE) {
    // Its offsets are added to those of adaptive quantisation.
    rc->i_aq_mode = H264_AQ_VARIANCE;
    // Repeating the call changes nothing: strength 0 switches the mode off above, and this block
    // switches it on again.
    rc->f_aq_strength = 0;
  }
  // The summary writes this negative setting as 0, so it doesn't keep two passes from matching.
  if (rc->b_mb_tree && param->analyse.b_psy && param->analyse.i_weighted_pred == 0)
    param->analyse.i_weighted_pred = H264_WEIGHTP_FAKE;
}

// Choices for the eye spend their bits on luma, so chroma gets finer steps to keep up. With 4:4:4
// it has samples to spare.
void BalanceChroma(h264_param_t* param) {
  // An example from offset 0: f_psy_rd 1.0 at i_subpel_refine 7 takes 2 and f_psy_trellis 0.2 with
  // trellis takes 1, which makes -3. With 4:4:4 it would be 3.
  h264_param_analyse_t* const analyse = &param->analyse;
  if (!analyse->b_psy) return;
  const int csp = param->i_csp & H264_CSP_MASK;
  if (csp == H264_CSP_I444 || csp == H264_CSP_YV24) analyse->i_chroma_qp_offset += 6;
  const auto give = [analyse](bool active, float strength) {
    if (active && strength > 0) analyse->i_chroma_qp_offset -= strength < 0.25f ? 1 : 2;
  };
  give(analyse->i_subpel_refine >= 6, analyse->f_psy_rd);
  give(analyse->i_trellis != 0, analyse->f_psy_trellis);
}

// Reads the reference count and the mode of adaptive quantisation, so both must be settled before.
void CorrectAnalysis(h264_param_t* param, int b_open) {
  h264_param_analyse_t* const analyse = &param->analyse;
  Clamp(&analyse->i_subpel_refine, 0, 11);
  Clamp(&analyse->i_luma_deadzone[0], 0, 32);
  Clamp(&analyse->i_luma_deadzone[1], 0, 32);
  if (analyse->i_me_method < H264_ME_DIA || analyse->i_me_method > H264_ME_TESA)
    analyse->i_me_method = H264_ME_HEX;
  if (analyse->i_me_method == H264_ME_TESA && analyse->i_subpel_refine <= 1)
    analyse->i_me_method = H264_ME_ESA;
  Clamp(&analyse->i_me_range, 4, 1024);
  if (analyse->i_me_method <= H264_ME_HEX) analyse->i_me_range = std::min(analyse->i_me_range, 16);
  analyse->b_mixed_references = analyse->b_mixed_references && param->i_frame_reference > 1;

  analyse->inter &= H264_ANALYSE_I4x4 | H264_ANALYSE_I8x8 | H264_ANALYSE_PSUB16x16 |
                    H264_ANALYSE_PSUB8x8 | H264_ANALYSE_BSUB16x16;
  // The smaller parts come from splitting 8x8 ones, so without those they go too.
  if (!(analyse->inter & H264_ANALYSE_PSUB16x16)) analyse->inter &= ~H264_ANALYSE_PSUB8x8;
  analyse->intra &= H264_ANALYSE_I4x4 | H264_ANALYSE_I8x8;
  // H.264 codes I8x8 blocks with the 8x8 transform, so they can't be tried without it.
  if (!analyse->b_transform_8x8) {
    analyse->inter &= ~H264_ANALYSE_I8x8;
    analyse->intra &= ~H264_ANALYSE_I8x8;
  }
  Clamp(&analyse->i_trellis, 0, 2);
  Flag(&analyse->b_psy);
  Clamp(&analyse->f_psy_rd, 0.0f, 10.0f);
  Clamp(&analyse->f_psy_trellis, 0.0f, 10.0f);
  // The QP of each macroblock is searched only where levels are, and where QPs vary at all.
  if (analyse->i_trellis < 2 || param->rc.i_aq_mode == H264_AQ_NONE)
    analyse->i_subpel_refine = std::min(analyse->i_subpel_refine, 9);
  // This wide limit keeps the sums in BalanceChroma from overflowing, while the narrow one after
  // it is the range H.264 allows. An offset of 14 may thus still drop by 4 and arrive at 10, not
  // at 8.
  Clamp(&analyse->i_chroma_qp_offset, -32, 32);
  // The shift is added to the field itself, so doing this again on a later call would add it
  // twice.
  if (b_open) BalanceChroma(param);
  Clamp(&analyse->i_chroma_qp_offset, -12, 12);
  Clamp(&analyse->i_noise_reduction, 0, 1 << 16);
  Clamp(&analyse->i_weighted_pred, H264_WEIGHTP_FAKE, 2);
  if (param->i_log_level < 2) analyse->b_psnr = analyse->b_ssim = 0;
  Flag(&analyse->b_psnr);
  Flag(&analyse->b_ssim);
  Flag(&analyse->b_mb_info);
  Flag(&analyse->b_mb_info_update);
  Flag(&analyse->b_transform_8x8);
  Flag(&analyse->b_weighted_bipred);
  Flag(&analyse->b_chroma_me);
  Flag(&analyse->b_fast_pskip);
  Flag(&analyse->b_dct_decimate);
}

// What players of these discs take.
void KeepToBluray(h264_param_t* param) {
  param->b_aud = 1;
  // With these at 0, a slice count the caller asked for survives the check in
  // h264_validate_parameters.
  param->i_slice_max_size = param->i_slice_max_mbs = 0;
  param->b_intra_refresh = 0;
  param->i_keyint_min = 1;
  param->i_bframe = std::min(param->i_bframe, 3);
  param->i_bframe_pyramid = std::min(param->i_bframe_pyramid, int32_t{H264_B_PYRAMID_STRICT});
  // Taken back in h264_validate_parameters if there is no buffer to describe.
  param->i_nal_hrd = std::max(param->i_nal_hrd, int32_t{H264_NAL_HRD_VBR});
  param->i_frame_reference = std::min(param->i_frame_reference, 6);
  param->i_dpb_size = std::min(param->i_dpb_size, 6);
  param->analyse.i_weighted_pred = std::min(param->analyse.i_weighted_pred, 1);
  if (param->b_fake_interlaced) param->b_pic_struct = 1;
}

// The lowest level that fits, found once: what is sent later must not outgrow what a decoder was
// promised. False for a level that doesn't exist.
bool ChooseLevel(h264_t* h) {
  h264_param_t& param = h->param;
  // A level given by the caller, or found by an earlier call, is looked up in the table but not
  // tested for fit here.
  if (param.i_level_idc >= 0) {
    return std::any_of(h264_levels, h264_levels + H264_LEVELS, [&param](const h264_level_t& level) {
      return level.i_level_idc == static_cast<uint32_t>(param.i_level_idc);
    });
  }
  // Without a buffer there is no peak rate to test, so twice the average stands in: 1500 kbit/s is
  // judged as 3000. The old value is put back after the loop, or it would look like a limit the
  // caller had set.
  const int32_t max_rate = param.rc.i_vbv_max_bitrate;
  if (param.rc.i_vbv_buffer_size == 0) param.rc.i_vbv_max_bitrate = param.rc.i_bitrate * 2;
  h264_sps_init(&h->sps, param.i_sps_id, &param);
  for (const h264_level_t& level : h264_levels) {
    // The record and the parameter set must name the same level while it is tested. If none fits,
    // the last one tried stays and the result is still true.
    param.i_level_idc = h->sps.i_level_idc = static_cast<int32_t>(level.i_level_idc);
    if (h264_validate_levels(h) == 0) break;
  }
  param.rc.i_vbv_max_bitrate = max_rate;
  return true;
}

int LevelMvRange(int level_idc) {
  for (const h264_level_t& level : h264_levels) {
    if (level.i_level_idc == static_cast<uint32_t>(level_idc)) return level.i_mv_range;
  }
  return 512;
}

}  // namespace

int h264_validate_parameters(h264_t* h, int b_open) {
  h264_param_t& param = h->param;
  // Refused before anything is changed; the corrections below count on positive sizes and finite
  // numbers.
  if (param.b_interlaced || !SizeFits(param) || !AreNumbers(param)) return -1;

  // Coding uses one thread whatever was asked for.
  param.i_threads = 1;
  param.i_lookahead_threads = 1;
  param.b_sliced_threads = 0;
  param.i_sync_lookahead = 0;

  // The first correction, as the limits for B pictures, the shortest interval and the lookahead
  // depend on it.
  Clamp(&param.i_keyint_max, 1, H264_KEYINT_INFINITE);
  if (param.i_keyint_max == 1) {
    param.b_intra_refresh = 0;
    param.analyse.i_weighted_pred = 0;
    param.i_frame_reference = 1;
    param.i_dpb_size = 1;
  }
  if (param.i_frame_packing < -1 || param.i_frame_packing > 7) param.i_frame_packing = -1;
  if (param.i_frame_packing == 7 && !FitsTiles(param)) return -1;
  // Has to see the quantiser limits as the caller gave them, so it comes before CorrectRate.
  if (b_open && IsBadPreset(param)) return -1;
  if (param.i_avcintra_class) return -1;
  if (param.rc.i_rc_method < H264_RC_CQP || param.rc.i_rc_method > H264_RC_ABR) return -1;

  // Decided at opening and kept: if a later call raises the quantiser of a lossless stream,
  // MakeLossless sets it back to 0.
  if (b_open) h->mb.b_lossless = IsLossless(param);
  if (h->mb.b_lossless) MakeLossless(&param);
  CorrectRate(&param);
  // A negative rate has been clamped to 0 by now and is refused as well.
  if (param.rc.i_rc_method == H264_RC_ABR && param.rc.i_bitrate == 0) return -1;

  if (param.b_bluray_compat) KeepToBluray(&param);
  Clamp(&param.i_frame_reference, 1, H264_REF_MAX);
  Clamp(&param.i_dpb_size, 0, H264_REF_MAX);
  param.i_scenecut_threshold = std::max(param.i_scenecut_threshold, 0);
  // B pictures must fit between two key pictures: an interval of 3 leaves room for 2, an interval
  // of 1 for none.
  Clamp(&param.i_bframe, 0, std::min(param.i_keyint_max - 1, H264_BFRAME_MAX));
  if (param.i_usage == kH264UsageCall) {
    param.i_bframe = 0;
    param.ext.i_max_ref0 = 1;
    param.ext.i_syncinterval = std::max(param.ext.i_syncinterval, 1);
    // Set before the next line, which keeps i_bcmltnum below this count.
    param.i_frame_reference = H264_REF_MAX;
    Clamp(&param.ext.i_bcmltnum, 1, param.i_frame_reference - 1);
  }
  if (param.i_usage == kH264UsageBroadcast) {
    param.ext.i_numsmallp = std::max(param.ext.i_numsmallp, 0);
    param.i_frame_reference = param.ext.i_numsmallp ? 2 : 1;
    param.i_bframe = 0;
  }
  Clamp(&param.i_bframe_bias, -90, 100);
  // One B picture alone has no other B picture to serve as a reference for, so a pyramid takes
  // two.
  Clamp(&param.i_bframe_pyramid, 0, param.i_bframe > 1 ? 2 : 0);
  Clamp(&param.i_bframe_adaptive, 0, int32_t{H264_B_ADAPT_TRELLIS});
  if (param.b_intra_refresh) {
    // What is renewed must not be spoilt again from an older picture.
    param.i_bframe_pyramid = std::min(param.i_bframe_pyramid, 1);
    param.i_frame_reference = 1;
    param.i_dpb_size = std::min(param.i_dpb_size, 1);
    param.b_open_gop = 0;
  }
  Clamp(&param.analyse.i_direct_mv_pred, int32_t{H264_DIRECT_NONE},
        int32_t{param.analyse.i_subpel_refine > 0 ? H264_DIRECT_AUTO : H264_DIRECT_SPATIAL});
  // Stands after the rules that may bring i_bframe to 0, so the settings of B pictures go
  // whichever of them did it.
  if (param.i_bframe == 0) {
    param.i_bframe_adaptive = 0;
    param.i_bframe_pyramid = 0;
    param.analyse.i_direct_mv_pred = 0;
    param.analyse.b_weighted_bipred = 0;
    param.b_open_gop = 0;
  }

  if (param.i_fps_num == 0 || param.i_fps_den == 0) {
    param.i_fps_num = 25;
    param.i_fps_den = 1;
  }
  // A tenth of the longest interval, but no more than about a second: 250 at 25/1 gives 25, and
  // 250 at 10/1 gives 10.
  if (param.i_keyint_min == 0) {
    param.i_keyint_min =
        std::min<int64_t>(param.i_keyint_max / 10, param.i_fps_num / param.i_fps_den);
  }
  // At most just over half the longest interval, 126 for 250. The 1 also keeps the upper limit
  // valid for an interval of 1.
  Clamp(&param.i_keyint_min, 1, param.i_keyint_max / 2 + 1);
  // At a constant rate one tick is one picture: 25/1 gives a timebase of 1/25. Matches compares
  // it, so both passes must come out alike.
  if (param.i_timebase_num == 0 || param.i_timebase_den == 0 ||
      !(param.b_vfr_input || param.b_pulldown)) {
    param.i_timebase_num = param.i_fps_den;
    param.i_timebase_den = param.i_fps_num;
  }

  CorrectLookahead(&param, b_open);

  Clamp(&param.i_slice_max_size, 0, 1 << 28);
  Clamp(&param.i_slice_max_mbs, 0, 1 << 28);
  // At most one row of macroblocks, 120 for a width of 1920.
  Clamp(&param.i_slice_min_mbs, 0, (param.i_width + 15) / 16);
  if (param.i_slice_max_mbs)
    param.i_slice_min_mbs = std::min(param.i_slice_min_mbs, param.i_slice_max_mbs / 2);
  // At most one slice for each row of macroblocks: a height of 1080 gives 1095 / 16, which is 68.
  Clamp(&param.i_slice_count, 0, (param.i_height + 15) / 16);
  // Slices cut by size or by macroblocks come out in a number of their own, so a fixed count gives
  // way.
  if (param.i_slice_max_size || param.i_slice_max_mbs) param.i_slice_count = 0;
  param.i_slice_count_max = std::max(param.i_slice_count_max, 0);
  Clamp(&param.i_deblocking_filter_alphac0, -6, 6);
  Clamp(&param.i_deblocking_filter_beta, -6, 6);
  Clamp(&param.i_cabac_init_idc, 0, 2);
  if (param.i_cqm_preset < H264_CQM_FLAT || param.i_cqm_preset > H264_CQM_CUSTOM)
    param.i_cqm_preset = H264_CQM_FLAT;
  CorrectAnalysis(&param, b_open);

  // A buffer of constant rate is one that is never full: what isn't needed is sent all the same.
  Clamp(&param.i_nal_hrd, int32_t{H264_NAL_HRD_NONE}, int32_t{H264_NAL_HRD_CBR});
  const h264_param_rc_t& rc = param.rc;
  // Relies on CorrectRate, which has cleared buffers without a rate.
  if (rc.i_vbv_buffer_size == 0) param.i_nal_hrd = H264_NAL_HRD_NONE;
  if (param.i_nal_hrd == H264_NAL_HRD_CBR && rc.i_bitrate != rc.i_vbv_max_bitrate)
    param.i_nal_hrd = H264_NAL_HRD_VBR;
  if (param.i_nal_hrd == H264_NAL_HRD_CBR) param.rc.b_filler = 1;

  for (int32_t* const flag :
       {&param.b_deterministic, &param.b_cpu_independent, &param.b_deblocking_filter,
        &param.b_cabac, &param.b_constrained_intra, &param.b_full_recon, &param.b_aud,
        &param.b_pic_struct, &param.rc.b_filler, &param.b_intra_refresh, &param.b_repeat_headers,
        &param.b_annexb, &param.b_vfr_input, &param.rc.b_mb_tree})
    Flag(flag);
  // H.264 allows ids from 0 to 31; higher ones wrap round, so 32 becomes 0.
  param.i_sps_id &= 31;

  // Comes this late because a level limits picture size, references and rates, which have to be
  // final.
  if (!ChooseLevel(h)) return -1;
  // Needs the level chosen just above. On a later call the range is already positive and is just
  // clamped.
  if (param.analyse.i_mv_range <= 0) {
    param.analyse.i_mv_range = LevelMvRange(param.i_level_idc);
  } else {
    Clamp(&param.analyse.i_mv_range, 32, 512);
  }
  return 0;
}

}  // namespace OrvanRTC
