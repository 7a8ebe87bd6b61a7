// Codes a picture: decides by the rules of its usage what it becomes, and runs every step in order.
#include "h264_encoder/control/encoder.h"

#include <algorithm>

#include "h264_encoder/analysis/intra_refresh.h"
#include "h264_encoder/analysis/lookahead.h"
#include "h264_encoder/analysis/lowres.h"
#include "h264_encoder/control/denoise.h"
#include "h264_encoder/control/passes.h"
#include "h264_encoder/control/picture_headers.h"
#include "h264_encoder/control/ratecontrol.h"
#include "h264_encoder/control/references.h"
#include "h264_encoder/control/slice.h"
#include "h264_encoder/control/slice_header.h"
#include "h264_encoder/control/zones.h"
#include "h264_encoder/macroblock/frames.h"
#include "h264_encoder/macroblock/half_samples.h"

namespace OrvanRTC {
namespace {

constexpr int kLargestDenoised = 57600;  // luma samples

bool Usage(const h264_t* h, int usage) { return h->param.i_usage == usage; }

// The caller's picture in a frame of ours, ready for the lookahead.
h264_frame_t* TakeIn(h264_t* h, const h264_picture_t& picture) {
  h264_frame_t* fenc = h264_frame_pop_unused(h, 0);
  if (!fenc) return nullptr;
  if (h264_frame_copy_picture(h, fenc, &picture) < 0) {
    h264_frame_push_unused(h, fenc);
    return nullptr;
  }
  if (h->param.i_width % 16 != 0 || h->param.i_height % 16 != 0) {
    h264_frame_expand_border_mod16(h, fenc);
  }
  h264_frames_t& frames = h->frames;
  frames.i_pts[frames.i_taken_in % H264_PTS_KEPT] = fenc->i_pts;
  if (frames.i_taken_in == h->sps.vui.i_num_reorder_frames)
    frames.i_delay_pts = fenc->i_pts - frames.i_pts[0];
  ++frames.i_taken_in;
  fenc->i_frame = frames.i_input++;
  fenc->i_pic_struct = 1;
  const int offsets = h264_macroblock_tree_read(h, fenc, picture.prop.quant_offsets);
  if (picture.prop.quant_offsets_free)
    picture.prop.quant_offsets_free(const_cast<float*>(picture.prop.quant_offsets));
  if (offsets < 0) {
    h264_frame_push_unused(h, fenc);
    return nullptr;
  }
  h264_frame_init_lowres(h, fenc);
  return fenc;
}

// Before the lookahead settles the next group: types that the first pass has found.
void TakePlannedTypes(h264_t* h) {
  const h264_lookahead_t* const lookahead = h->lookahead;
  if (!h->param.rc.b_stat_read || lookahead->ofbuf[0]) return;
  for (int i = 0; i < lookahead->i_next; ++i) {
    h264_frame_t* const frame = lookahead->next[i];
    frame->i_type = h264_ratecontrol_slice_type(h, frame->i_frame);
  }
}

// The n-th picture to be decoded can't be needed before the n-th one taken in; where pictures
// change places, all are decoded earlier by that much.
void SetDecodingTime(h264_t* h) {
  const int delay = h->sps.vui.i_num_reorder_frames;
  if (delay == 0) return;
  h264_frames_t& frames = h->frames;
  const auto taken_in = [&frames](int n) { return frames.i_pts[n % H264_PTS_KEPT]; };
  const int64_t shift = frames.i_delay_pts;
  h->fenc->i_reordered_pts =
      h->i_frame < delay ? taken_in(h->i_frame) - shift : taken_in(h->i_frame - delay);
}

// A caller may set the picture counter back; nothing is predicted from what then lies ahead.
template <typename Fits>
bool AnyReference(const h264_t* h, Fits fits) {
  for (h264_frame_t* const* ref = h->frames.reference; *ref; ++ref) {
    if ((*ref)->i_frame < h->fenc->i_frame && fits(**ref)) return true;
  }
  return false;
}

void MakeKeyPicture(h264_frame_t* fenc, int type) {
  fenc->b_keyframe = 1;
  fenc->i_type = type;
  fenc->b_skip_frame = 0;
}

// Acknowledgements of pictures before an intra picture say nothing about those behind it.
void StartKeyPeriod(h264_t* h) {
  h264_param_ext_t& ext = h->param.ext;
  if (h->i_frame == 0) ext.i_key_period_start = 0;
  if (h->i_frame > 0 && !h264_is_intra_type(ext.i_prev_type) &&
      h264_is_intra_type(h->fenc->i_type)) {
    ext.i_key_period_start = h->i_frame;
    for (h264_frame_t** ref = h->frames.reference; *ref; ++ref) (*ref)->b_acknowledged = 0;
  }
  ext.i_prev_type = h->fenc->i_type;
}

// A picture may be left out when the decoder's buffer runs dry, or when the caller says so.
void DecideSkip(h264_t* h) {
  h264_param_ext_t& ext = h->param.ext;
  h264_frame_t* fenc = h->fenc;
  fenc->b_skip_frame = 0;
  if (fenc->i_type != H264_TYPE_P || !h->b_skip_enabled || ext.f_fps_target <= ext.f_fps_min) {
    return;
  }
  if (ext.b_ext_skip) {
    fenc->b_skip_frame = h->b_skip_request != 0;
  } else if (h->rc->buffer_fill / h->rc->buffer_size < 0.2 && h->i_skip_run < h->i_skip_max) {
    fenc->b_skip_frame = 1;
    ++h->i_skip_run;
    ++ext.i_skip_count;
  } else {
    h->i_skip_run = 0;
  }
}

// The picture's final type, by what the far end is known to have.
void DecideType(h264_t* h) {
  h264_frame_t* fenc = h->fenc;
  DecideSkip(h);
  h264_ack_process(h);
  if (Usage(h, kH264UsageCall) && !h264_is_intra_type(fenc->i_type) &&
      !AnyReference(
          h, [](const h264_frame_t& ref) { return ref.b_acknowledged == 1 && !ref.b_corrupt; })) {
    MakeKeyPicture(fenc, H264_TYPE_I);
  }
  if (!h264_is_intra_type(fenc->i_type) &&
      !AnyReference(h, [](const h264_frame_t& ref) { return !ref.b_corrupt; })) {
    MakeKeyPicture(fenc, H264_TYPE_IDR);
  }

  // A B picture whose later reference was lost makes do with earlier ones.
  if (h264_is_b_type(fenc->i_type)) {
    h264_frame_t* const* ref = h->frames.reference;
    while (*ref && (*ref)->i_frame < fenc->i_frame) ++ref;
    if (!*ref) fenc->i_type = H264_TYPE_P;
  }

  fenc->b_long_term = 0;
  if (fenc->i_type == H264_TYPE_IDR) {
    h->i_frame_num = 0;
    h->frames.i_last_idr = fenc->i_frame;
    fenc->b_long_term = Usage(h, kH264UsageCall) ||
                        (Usage(h, kH264UsageBroadcast) && h->param.ext.i_numsmallp != 0);
    fenc->i_long_term_idx = 0;
    h->i_max_lt_idx = fenc->b_long_term ? 0 : -1;
  }
}

// In a broadcast most pictures are no references: any of them may get lost.
bool IsSmallP(const h264_t* h) {
  const int between = h->param.ext.i_numsmallp;
  return Usage(h, kH264UsageBroadcast) && h->fenc->i_type == H264_TYPE_P &&
         (between == 0 || h->fenc->i_poc / 2 % (between + 1) != 0);
}

void SetUpPicture(h264_t* h) {
  h264_frame_t* fenc = h->fenc;
  h264_frame_t* fdec = h->fdec;
  h->sh.i_mmco_command_count = h->sh.i_mmco_remove_from_end = 0;
  fenc->i_poc = fdec->i_poc = 2 * (fenc->i_frame - std::max(h->frames.i_last_idr, 0));
  h->i_nal_type = NAL_SLICE;
  h->i_nal_ref_idc = NAL_PRIORITY_HIGH;
  h->sh.i_type = SLICE_TYPE_I;
  if (fenc->i_type == H264_TYPE_IDR) {
    h->i_nal_type = NAL_SLICE_IDR;
    h->i_nal_ref_idc = NAL_PRIORITY_HIGHEST;
    h264_reference_reset(h);
  } else if (fenc->i_type == H264_TYPE_P) {
    h->sh.i_type = SLICE_TYPE_P;
    if (IsSmallP(h) || fenc->b_skip_frame) h->i_nal_ref_idc = NAL_PRIORITY_DISPOSABLE;
  } else if (h264_is_b_type(fenc->i_type)) {
    h->sh.i_type = SLICE_TYPE_B;
    if (fenc->i_type == H264_TYPE_B) {
      h->i_nal_ref_idc = NAL_PRIORITY_DISPOSABLE;
    } else if (h->param.i_bframe_pyramid == H264_B_PYRAMID_STRICT) {
      h->i_nal_ref_idc = NAL_PRIORITY_LOW;
    }
  }
  if (h->sh.i_type == SLICE_TYPE_I) h->i_skip_run = 0;
  if (fenc->i_type != H264_TYPE_IDR && h->i_nal_ref_idc != NAL_PRIORITY_DISPOSABLE)
    h264_reference_hierarchy_reset(h);
  if (h->sh.i_type != SLICE_TYPE_B) {
    const bool open = h->param.b_open_gop && fenc->i_type == H264_TYPE_I && fenc->b_keyframe;
    h->frames.i_poc_last_open_gop = open ? fenc->i_poc : -1;
  }

  fdec->i_type = fenc->i_type;
  fdec->i_frame = fenc->i_frame;
  fdec->b_long_term = fenc->b_long_term;
  fdec->i_long_term_idx = fenc->i_long_term_idx;
  fdec->b_skip_frame = fenc->b_skip_frame;
  fdec->i_lt_max_count = -1;
  fdec->i_pts = fenc->i_pts;
  fdec->i_dts = fenc->i_reordered_pts;
  // What a decoder keeps is kept here as well, unless the next picture clears it away in any case.
  const bool only_idr = fenc->i_type == H264_TYPE_IDR && h->param.i_keyint_max == 1;
  fenc->b_kept_as_ref = fdec->b_kept_as_ref =
      h->i_nal_ref_idc != NAL_PRIORITY_DISPOSABLE && !only_idr;
  h264_reference_build_list(h, fdec->i_poc);
  for (int i = 0; i < h->i_ref[0]; ++i) h264_half_samples_restore(h, h->fref[0][i]);
  if (fdec->b_kept_as_ref) h264_half_samples_take(h, fdec);
  h264_refresh_plan(h);
}

// In the encoder's own frame; the caller still needs his as it was.
void Denoise(h264_t* h) {
  const int width = h->param.i_width;
  const int height = h->param.i_height;
  if (h->param.ext.settings.b_pre_denoise != 1 || width * height > kLargestDenoised) return;
  const h264_denoise_t& denoise = h264_denoise_default();
  h264_frame_t* fenc = h->fenc;
  auto* const row = reinterpret_cast<uint16_t*>(h->scratch_buffer);
  h264_denoise_plane(denoise.luma_spatial, denoise.luma_temporal, fenc->plane[0], fenc->i_stride[0],
                     1, width, height, row);
  const bool apart = fenc->i_plane == 3;
  for (int i = 0; i < 2; ++i) {
    h264_denoise_plane(denoise.chroma_spatial, denoise.chroma_temporal,
                       apart ? fenc->plane[1 + i] : fenc->plane[1] + i, fenc->i_stride[1],
                       apart ? 1 : 2, width >> h->mb.chroma_h_shift, height >> h->mb.chroma_v_shift,
                       row);
  }
}

int WritePicture(h264_t* h, h264_nal_t** pp_nal, int* pi_nal, h264_picture_t* pic_out) {
  const int overhead = h264_write_picture_headers(h);
  if (overhead < 0) return -1;
  h264_ratecontrol_start(h, h->fenc->i_qpplus1, overhead * 8);
  const int qp = h264_ratecontrol_qp(h);
  h->fdec->i_qpplus1 = pic_out->i_qpplus1 = qp + 1;
  Denoise(h);
  h264_slice_init(h, h->i_nal_type, qp);
  h264_weighted_pred_init(h);
  if (h->i_nal_ref_idc != NAL_PRIORITY_DISPOSABLE) ++h->i_frame_num;
  if (h264_slices_write(h) < 0) return -1;
  return h264_encoder_frame_end(h, pp_nal, pi_nal, pic_out);
}

// A picture is lost. After an IDR picture that nobody got, the next one becomes one by itself.
int GiveUp(h264_t* h) {
  if (h->fenc->i_type != H264_TYPE_IDR) h->param.ext.b_force_keyframe = 1;
  h264_frame_push_unused(h, h->fenc);
  return -1;
}

}  // namespace

int h264_encoder_encode(h264_t* h, h264_nal_t** pp_nal, int* pi_nal, const h264_picture_t* pic_in,
                        h264_picture_t* pic_out) {
  *pp_nal = nullptr;
  *pi_nal = 0;
  if (pic_in) {
    if (h->lookahead->b_flushed) return -1;
    h264_frame_t* const frame = TakeIn(h, *pic_in);
    if (!frame) return -1;
    h264_lookahead_put_frame(h, frame);
    if (h->frames.i_taken_in <= h->frames.i_delay) return 0;
  } else {
    h->lookahead->b_flushed = 1;
  }
  TakePlannedTypes(h);
  h264_frame_t* const fenc = h264_lookahead_get_frame(h);
  if (!fenc) return 0;
  ++h->i_frame;
  h->fenc = fenc;
  SetDecodingTime(h);
  if (h264_zone_enter(h, fenc->i_frame) < 0 ||
      (fenc->param && h264_encoder_reconfig(h, *fenc->param) < 0)) {
    return GiveUp(h);
  }

  h264_param_ext_t& ext = h->param.ext;
  if (fenc->i_type == H264_TYPE_IDR &&
      (Usage(h, kH264UsageCall) || Usage(h, kH264UsageExtraStream))) {
    fenc->i_type = H264_TYPE_I;
  }
  if (ext.b_force_keyframe == 1) {
    MakeKeyPicture(fenc, H264_TYPE_I);
    ext.b_force_keyframe = 0;
  }
  if (h264_reference_update(h) < 0) return GiveUp(h);
  if (Usage(h, kH264UsageCall)) StartKeyPeriod(h);
  DecideType(h);
  const int frame_num = h->i_frame_num;
  SetUpPicture(h);

  const int size = WritePicture(h, pp_nal, pi_nal, pic_out);
  if (size < 0) {
    // Nobody gets this picture, so nothing may refer to it.
    h->fdec->b_kept_as_ref = 0;
    h->i_frame_num = frame_num;
    return GiveUp(h);
  }
  // In a call the far end reports it.
  if (!Usage(h, kH264UsageCall) && !h->fdec->b_skip_frame && h->fdec->i_pps_written)
    h->b_pps_arrived = 1;
  return size;
}

}  // namespace OrvanRTC
