// Opening, changing and closing an encoder.
#include <algorithm>
#include <new>

#include "h264_encoder/analysis/costs.h"
#include "h264_encoder/analysis/lookahead.h"
#include "h264_encoder/control/denoise.h"
#include "h264_encoder/control/encoder.h"
#include "h264_encoder/control/passes.h"
#include "h264_encoder/control/ratecontrol.h"
#include "h264_encoder/control/zones.h"
#include "h264_encoder/kernels/cpu_flags.h"
#include "h264_encoder/macroblock/cabac_writer.h"
#include "h264_encoder/macroblock/frames.h"
#include "h264_encoder/macroblock/half_samples.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/quant_tables.h"
#include "h264_encoder/measure/quality.h"
#include "h264_encoder/stream/matrix_file.h"
#include "h264_encoder/stream/nal.h"
#include "h264_encoder/stream/parameter_sets.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {
namespace {

// Reads h->sps, so it runs after h264_sps_init. Choosing the kernels depends in turn on the format
// and shifts set here.
void InitGeometry(h264_t* h) {
  h->mb.i_mb_width = h->sps.i_mb_width;
  h->mb.i_mb_height = h->sps.i_mb_height;
  h->mb.i_mb_count = h->mb.i_mb_width * h->mb.i_mb_height;

  // A row for each chroma format, a column for each luma block size from 16x16 down to 4x4. An
  // 8x16 luma block, the third column, goes with 4x8 chroma samples in 4:2:0, 4x16 in 4:2:2 and
  // 8x16 in 4:4:4. Static, because h->mb.luma2chroma_pixel still points to a row after the return.
  static constexpr uint8_t kChromaSizes[3][7] = {
      {PIXEL_8x8, PIXEL_8x4, PIXEL_4x8, PIXEL_4x4, PIXEL_4x2, PIXEL_2x4, PIXEL_2x2},
      {PIXEL_8x16, PIXEL_8x8, PIXEL_4x16, PIXEL_4x8, PIXEL_4x4, PIXEL_2x8, PIXEL_2x4},
      {PIXEL_16x16, PIXEL_16x8, PIXEL_8x16, PIXEL_8x8, PIXEL_8x4, PIXEL_4x8, PIXEL_4x4}};
  const int format = h->sps.i_chroma_format_idc;
  h->mb.i_chroma_format = format;
  // The shifts are 1 and 1 for 4:2:0, 1 and 0 for 4:2:2, 0 and 0 for 4:4:4.
  h->mb.chroma_h_shift = format != CHROMA_444;
  h->mb.chroma_v_shift = format == CHROMA_420;
  h->mb.luma2chroma_pixel = kChromaSizes[format - CHROMA_420];
}

// Runs on opening and again on a change of parameters, since the refinement level and the search
// method it goes by may both be new. TESA counts only together with satd.
void SelectMetrics(h264_t* h) {
  const h264_param_analyse_t& analyse = h->param.analyse;
  const bool satd = analyse.i_subpel_refine > 1 && !h->mb.b_lossless;
  h264_pixel_select_metrics(&h->pixf, satd, satd && analyse.i_me_method == H264_ME_TESA);
  h->pixf.intra_mbcmp_x3_chroma =
      h->mb.chroma_v_shift ? h->pixf.intra_mbcmp_x3_8x8c : h->pixf.intra_mbcmp_x3_8x16c;
}

// All that coding will need: the first use of fresh memory can take longer than a picture. Only
// where confirmations take long, more references keep their samples.
int FillPools(h264_t* h) {
  // Index 0 is the pool of frames made with b_fdec 0, index 1 that of reconstructed ones. The
  // latter has one more than the references, for the picture being coded: 3 references make 4
  // frames.
  const int counts[2] = {2, h->sps.i_num_ref_frames + 1};
  for (int b_fdec = 0; b_fdec < 2; ++b_fdec) {
    for (int i = 0; i < counts[b_fdec]; ++i) {
      h264_frame_t* const frame = h264_frame_new(h, b_fdec);
      // Frames made so far stay in the pool, where h264_encoder_close finds them.
      if (!frame) return -1;
      h->frames.unused[b_fdec][i] = frame;
    }
  }
  constexpr int kUsedInCalls = 6;
  for (int i = 0; h->half_samples && i < kUsedInCalls; ++i) {
    if (h264_frame_add_samples(h, h->frames.unused[1][0]) < 0) return -1;
  }
  return 0;
}

// The order matters: the matrix file and the reduced fractions come before the parameter sets,
// these before geometry and kernels, and the pools before the first frame is taken from them. On
// -1 the encoder is left half built, for h264_encoder_close to take apart.
int InitAll(h264_t* h) try {
  h264_param_t& param = h->param;
  if (h264_validate_parameters(h, 1) < 0) return -1;
  if (param.psz_cqm_file && h264_cqm_parse_file(h, param.psz_cqm_file) < 0) return -1;
  h264_reduce_fraction(&param.i_fps_num, &param.i_fps_den);
  h264_reduce_fraction(&param.i_timebase_num, &param.i_timebase_den);
  // Tested after the reduction, so a large fraction that shortens well still passes. Twice the
  // largest value let through, 2147483647, is 4294967294 and fits 32 unsigned bits.
  if (param.i_timebase_den > INT32_MAX) return -1;  // The stream counts in halves of it.

  // Picture 0 is the first one to h264_hrd_picture, so the count starts one before it.
  h->i_frame = -1;
  h264enc_settings_t& settings = param.ext.settings;
  // Without b_fps_adapt the limit becomes 0, which also turns b_skip_enabled off below.
  if (!settings.b_fps_adapt) settings.i_max_skip_frames = 0;
  h->i_skip_max = settings.i_max_skip_frames;
  h->b_skip_enabled = settings.i_max_skip_frames != 0;

  h264_sps_init(&h->sps, param.i_sps_id, &param);
  h264_pps_init(&h->pps, param.i_sps_id, &param, &h->sps);
  h264_chroma_qp_init(h);
  // Tables that the first encoder of a process computes; not during its first picture.
  h264_mv_cost(0);
  h264_denoise_default();
  h264_cabac_context_init(&h->cabac, SLICE_TYPE_I, 0, 0);
  InitGeometry(h);
  // Needs the chroma format from InitGeometry and the matrix preset from h264_pps_init.
  h264_encoder_init_kernels(h);
  // Puts the last IDR picture a whole interval back: with i_keyint_max 250, picture 0 is already
  // 250 away from it.
  h->frames.i_last_idr = -param.i_keyint_max;
  h->frames.i_poc_last_open_gop = -1;
  const int length = h264_lookahead_length(param);
  h->frames.i_delay = length + param.b_vfr_input;
  // A flash is told from a new scene by what comes after it.
  h->frames.i_distance = std::max(param.i_bframe + 1, param.i_scenecut_threshold && length ? 2 : 1);
  if (h264_cqm_init(h) < 0 || h264_output_init(h) < 0) return -1;
  if (h264_macroblock_cache_allocate(h) < 0) return -1;
  if (h264_half_samples_allocate(h) < 0 || FillPools(h) < 0) return -1;
  // The frame leaves the pool here, so closing has to push it back before the pools are freed.
  h->fdec = h264_frame_pop_unused(h, 1);
  if (!h->fdec) return -1;
  if (h264_lookahead_init(h) < 0 || h264_ratecontrol_new(h) < 0) return -1;
  if (h264_zones_init(h) < 0 || h264_passes_init(h) < 0) return -1;
  return h264_frame_dump_open(h);
} catch (const std::bad_alloc&) {  // Zones and notes on a film are kept in containers.
  return -1;
}

// Searches over everything need memory that others don't have.
bool IsExhaustive(int i_me_method) { return i_me_method >= H264_ME_ESA; }

// Whether anything is different. A buffer neither comes nor goes.
bool TakeRate(h264_param_rc_t* rc, const h264_param_rc_t& from) {
  // Kept to tell the caller whether rate control must be told. The comparison sees the values of
  // the record as they are, before validation corrects them.
  const h264_param_rc_t before = *rc;
  rc->f_rf_constant = from.f_rf_constant;
  rc->f_rf_constant_max = from.f_rf_constant_max;
  // The bitrate goes with the buffer: an encoder running with i_vbv_buffer_size 0 keeps its
  // i_bitrate whatever the record says, and a record without a buffer leaves all three values
  // alone.
  if (rc->i_vbv_buffer_size > 0 && from.i_vbv_buffer_size > 0 && from.i_vbv_max_bitrate > 0) {
    rc->i_vbv_buffer_size = from.i_vbv_buffer_size;
    rc->i_vbv_max_bitrate = from.i_vbv_max_bitrate;
    rc->i_bitrate = from.i_bitrate;
  }
  return rc->f_rf_constant != before.f_rf_constant ||
         rc->f_rf_constant_max != before.f_rf_constant_max ||
         rc->i_vbv_buffer_size != before.i_vbv_buffer_size ||
         rc->i_vbv_max_bitrate != before.i_vbv_max_bitrate || rc->i_bitrate != before.i_bitrate;
}

// Only copies; the caller caps, validates and, on failure, puts the old record back. Fields of the
// record that are not named here are ignored without an error.
void TakeChangeable(h264_param_t* param, const h264_param_t& from) {
  param->vui.i_sar_width = from.vui.i_sar_width;
  param->vui.i_sar_height = from.vui.i_sar_height;
  param->i_frame_reference = from.i_frame_reference;
  param->i_bframe_bias = from.i_bframe_bias;
  param->b_deblocking_filter = from.b_deblocking_filter;
  param->i_deblocking_filter_alphac0 = from.i_deblocking_filter_alphac0;
  param->i_deblocking_filter_beta = from.i_deblocking_filter_beta;
  param->i_frame_packing = from.i_frame_packing;
  param->crop_rect = from.crop_rect;
  // Can be changed or turned off, but not on: a value of 0 stays 0, also when an earlier change
  // made it so.
  if (param->i_bframe_pyramid) param->i_bframe_pyramid = from.i_bframe_pyramid;
  param->i_slice_max_size = from.i_slice_max_size;
  param->i_slice_max_mbs = from.i_slice_max_mbs;
  param->i_slice_min_mbs = from.i_slice_min_mbs;
  param->i_slice_count = from.i_slice_count;
  param->i_slice_count_max = from.i_slice_count_max;
  param->b_tff = from.b_tff;

  h264_param_analyse_t* const analyse = &param->analyse;
  // Under an exhaustive search the range can only shrink: from 24 to 16 is taken, from 16 to 24 is
  // ignored. Other searches take either.
  if (!IsExhaustive(analyse->i_me_method) || from.analyse.i_me_range < analyse->i_me_range)
    analyse->i_me_range = from.analyse.i_me_range;
  // Changes stay within a class: ESA to TESA is taken, a step from a lighter search to ESA is not,
  // since its memory was not set up.
  if (IsExhaustive(analyse->i_me_method) == IsExhaustive(from.analyse.i_me_method))
    analyse->i_me_method = from.analyse.i_me_method;
  analyse->i_subpel_refine = from.analyse.i_subpel_refine;
  analyse->inter = from.analyse.inter;
  analyse->intra = from.analyse.intra;
  analyse->i_direct_mv_pred = from.analyse.i_direct_mv_pred;
  analyse->i_noise_reduction = from.analyse.i_noise_reduction;
  analyse->i_trellis = from.analyse.i_trellis;
  analyse->b_chroma_me = from.analyse.b_chroma_me;
  analyse->b_dct_decimate = from.analyse.b_dct_decimate;
  analyse->b_fast_pskip = from.analyse.b_fast_pskip;
  analyse->b_mixed_references = from.analyse.b_mixed_references;
  analyse->f_psy_rd = from.analyse.f_psy_rd;
  analyse->f_psy_trellis = from.analyse.f_psy_trellis;
  analyse->b_transform_8x8 = from.analyse.b_transform_8x8;
}

}  // namespace

// The tables are filled first, as the choices after them pick from entries just written.
void h264_encoder_init_kernels(h264_t* h) {
  const CpuFeatures features = h264_cpu_features(h->param.cpu);
  h264_predict_16x16_init(h->predict_16x16, features);
  h264_predict_8x8c_init(h->predict_8x8c, features);
  // Chroma blocks are 8x16 in 4:2:2, against 8x8 in 4:2:0.
  const bool tall = h->mb.i_chroma_format == CHROMA_422;
  (tall ? h264_predict_8x16c_init : h264_predict_8x8c_init)(h->predict_chroma, features);
  h264_predict_8x8_init(h->predict_8x8, &h->predict_8x8_filter, features);
  h264_predict_4x4_init(h->predict_4x4, features);
  h264_pixel_init(&h->pixf, features);
  h264_dct_init(&h->dctf, features);
  h264_zigzag_init(&h->zigzagf, features);
  h264_mc_init(&h->mc, features);
  h264_quant_init(&h->quantf, features, h->pps.i_cqm_preset == H264_CQM_FLAT);
  h264_deblock_init(&h->loopf, features);
  h264_nal_escape_init(&h->nal_escape, features);
  SelectMetrics(h);

  // The forms of the chroma kernels; 4:4:4 needs none.
  h->mc.prefetch_fenc = tall ? h->mc.prefetch_fenc_422 : h->mc.prefetch_fenc_420;
  h264_deblock_function_t& loopf = h->loopf;
  // Only index 0 is replaced: its filters come in a form for each chroma height.
  loopf.deblock_chroma[0] = tall ? loopf.deblock_h_chroma_422 : loopf.deblock_h_chroma_420;
  loopf.deblock_chroma_intra[0] =
      tall ? loopf.deblock_h_chroma_422_intra : loopf.deblock_h_chroma_420_intra;
  h264_quant_function_t& quantf = h->quantf;
  // A 4:2:2 macroblock has 8 DC coefficients in each chroma plane, a 4:2:0 one has 4.
  quantf.coeff_last[DCT_CHROMA_DC] = tall ? quantf.coeff_last8 : quantf.coeff_last4;
  quantf.coeff_level_run[DCT_CHROMA_DC] = tall ? quantf.coeff_level_run8 : quantf.coeff_level_run4;
}

h264_t* h264_encoder_open(const h264_param_t& param) {
  auto* h = static_cast<h264_t*>(h264_malloc(sizeof(h264_t)));
  if (!h) return nullptr;
  *h = {};
  // Texts and zones in the copy still point into the caller's record, so InitAll must finish with
  // them before param_free runs.
  h->param = param;
  // Set before anything can fail, because h264_encoder_close calls h264_frame_dump_close even when
  // no dump was opened.
  h->i_dump_file = -1;
  const bool open = InitAll(h) == 0;
  if (param.param_free) param.param_free(const_cast<h264_param_t*>(&param));
  // The copy took the hook along; cleared, it can't be called a second time for the same memory.
  // From here on `param` is no longer read.
  h->param.param_free = nullptr;
  if (open) return h;
  // Works on a half-built encoder because everything was zeroed first and its loops stop at the
  // first null.
  h264_encoder_close(h);
  return nullptr;
}

// The check is the only step that can fail and comes before the parameter sets are touched. Then
// the sets are built anew from h->param, and whatever the decoder relies on until the next IDR
// picture is put back.
int h264_encoder_reconfig(h264_t* h) {
  if (h264_validate_parameters(h, 0) < 0) return -1;
  SelectMetrics(h);
  // Pictures on their way refer to the id of the last key picture; the next one brings a new id.
  const h264_sps_t before = h->sps;
  // Slice headers give their quantiser as a difference from this one, so it must remain what the
  // decoder was told.
  const int initial_qp = h->pps.i_pic_init_qp;
  h264_sps_init(&h->sps, h->sps.i_id, &h->param);
  // How many pictures a decoder keeps and holds back was settled at the start.
  h->sps.i_num_ref_frames = before.i_num_ref_frames;
  // The width of frame_num in each slice header; another width would make the headers unreadable
  // with the set already sent.
  h->sps.i_log2_max_frame_num = before.i_log2_max_frame_num;
  h264_vui_t* const vui = &h->sps.vui;
  vui->i_num_reorder_frames = before.vui.i_num_reorder_frames;
  vui->i_max_dec_frame_buffering = before.vui.i_max_dec_frame_buffering;
  // A decoder takes another view of the pictures only with an IDR picture.
  h->sps.b_crop = before.b_crop;
  h->sps.crop = before.crop;
  vui->b_aspect_ratio_info_present = before.vui.b_aspect_ratio_info_present;
  vui->i_sar_width = before.vui.i_sar_width;
  vui->i_sar_height = before.vui.i_sar_height;
  // Comes after the kept values are back, since it is given h->sps.
  h264_pps_init(&h->pps, h->sps.i_id, &h->param, &h->sps);
  h->pps.i_pic_init_qp = initial_qp;
  return 0;
}

// Takes the changes straight into h->param, then runs the other overload on it. That one fails
// only before it rebuilds anything, so restoring the record is enough to undo the attempt.
int h264_encoder_reconfig(h264_t* h, const h264_param_t& record) {
  const h264_param_t before = h->param;
  TakeChangeable(&h->param, record);
  // Whether anything is kept that tells scenes apart was settled at the start.
  if (h->frames.i_distance > 1 || h->lookahead->i_slicetype_length == 0)
    h->param.i_scenecut_threshold = record.i_scenecut_threshold;
  // The pool of reconstructed frames was sized for the number settled on opening: opened with 3, a
  // record asking for 5 gets 3.
  h->param.i_frame_reference = std::min(h->param.i_frame_reference, h->sps.i_num_ref_frames);
  const bool rate = TakeRate(&h->param.rc, record.rc);
  if (h264_encoder_reconfig(h) < 0) {
    h->param = before;
    return -1;
  }
  // Only now, when the new values have been checked and corrected.
  if (rate) h264_ratecontrol_reconfig(h);
  return 0;
}

// Also ends a failed opening, so any part may be absent.
void h264_encoder_close(h264_t* h) {
  h264_lookahead_delete(h);
  h264_ratecontrol_delete(h);
  h264_passes_delete(h);
  h264_zones_delete(h);
  h264_frame_dump_close(h);
  h264_cqm_delete(h);
  h264_output_delete(h);
  // References and fdec are outside the pools; they go back first so that the loop over the pools
  // frees them too.
  for (h264_frame_t** ref = h->frames.reference; *ref; ++ref) h264_frame_push_unused(h, *ref);
  if (h->fdec) h264_frame_push_unused(h, h->fdec);
  for (auto& pool : h->frames.unused) {
    for (h264_frame_t** frame = pool; *frame; ++frame) h264_frame_delete(*frame);
  }
  for (uint8_t** samples = h->unused_samples; *samples; ++samples) aligned_free(*samples);
  h264_half_samples_free(h);
  h264_macroblock_cache_free(h);
  // Last, since the calls above still read from h.
  aligned_free(h);
}

}  // namespace OrvanRTC
