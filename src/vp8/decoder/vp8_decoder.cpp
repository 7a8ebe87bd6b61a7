#include "vp8/decoder/vp8_decoder.h"

#include <algorithm>
#include <new>

#include "vp8/common/vp8_quant.h"
#include "vp8/decoder/row_threads.h"

namespace OrvanRTC {
namespace {

void Release(vp8_common* cm, int idx) {
  if (cm->fb_idx_ref_cnt[idx] > 0) --cm->fb_idx_ref_cnt[idx];
}

// Later frames that build on LAST will be damaged. In the frame-id mode frames name what they build
// on, and an intact frame stays clean.
void MarkLastDamaged(vp8_common* cm) {
  if (!cm->frame_id_mode) cm->yv12_fb[cm->lst_fb_idx].corrupted = 1;
}

// A frame that never came: LAST is repeated, damaged, and other roles keep the clean picture.
vid_codec_err_t ConcealLostFrame(vp8_common* cm) {
  cm->show_frame = false;
  if (cm->frame_id_mode) return VID_CODEC_OK;
  if (cm->fb_idx_ref_cnt[cm->lst_fb_idx] > 1) {
    const int copy = get_free_fb(cm);
    if (copy < 0) return VID_CODEC_ERROR;
    vp8_yv12_copy_frame(&cm->yv12_fb[cm->lst_fb_idx], &cm->yv12_fb[copy]);
    ref_cnt_fb(cm->fb_idx_ref_cnt, &cm->lst_fb_idx, copy);
    Release(cm, copy);
  }
  MarkLastDamaged(cm);
  return VID_CODEC_OK;
}

// -1 when there is no room.
int TakeNewFrame(vp8_common* cm, bool key_frame) {
  const int idx = get_free_fb(cm);
  if (idx >= 0 || !key_frame) return idx;
  // A key frame needs none of the others, or the stream could never start again.
  std::fill_n(cm->fb_idx_ref_cnt, kVp8FrameBuffers, 0);
  return get_free_fb(cm);
}

int32_t* RoleOf(vp8_common* cm, int which) {
  switch (which) {
    case 1:
      return &cm->lst_fb_idx;
    case 2:
      return &cm->gld_fb_idx;
    case 4:
      return &cm->alt_fb_idx;
    default:
      return nullptr;
  }
}

// The reference that `sd` can be exchanged with; null with the error recorded.
int32_t* FindReference(vp8_common* cm, int which, const yv12_buffer_config& sd) {
  int32_t* const role = RoleOf(cm, which);
  if (!role) {
    vid_internal_error(&cm->error, VID_CODEC_ERROR, "Invalid reference frame");
    return nullptr;
  }
  const yv12_buffer_config& frame = cm->yv12_fb[*role];
  if (frame.y_width == 0 || frame.y_width != sd.y_width || frame.y_height != sd.y_height ||
      frame.uv_width != sd.uv_width || frame.uv_height != sd.uv_height) {
    vid_internal_error(&cm->error, VID_CODEC_ERROR, "Incorrect buffer dimensions");
    return nullptr;
  }
  return role;
}

}  // namespace

vp8d_comp* vp8_create_decoder(uint32_t threads) {
  vp8d_comp* const pbi = new (std::nothrow) vp8d_comp();
  if (!pbi) return nullptr;
  vp8_create_common(&pbi->common);
  vp8cx_init_de_quantizer(&pbi->common);
  vp8_loop_filter_init(&pbi->common);
  vp8_setup_block_dptrs(&pbi->mb);
  pbi->ready_for_new_data = true;
  pbi->row_threads = Vp8RowThreads::Create(pbi, threads);
  return pbi;
}

void vp8_remove_decoder(vp8d_comp* pbi) {
  if (!pbi) return;
  delete pbi->row_threads;
  vp8_remove_common(&pbi->common);
  delete pbi;
}

bool vp8_resize_decoder(vp8d_comp* pbi, int width, int height, bool keep_ids) {
  vp8_common* const cm = &pbi->common;
  bool done = false;
  if (vp8_frame_buffers_fit(width, height)) {
    pbi->ready_for_new_data = true;  // nothing of the old size can be shown any more
    const bool keep = keep_ids && vp8_has_frame_buffers(cm);
    done = (keep ? vp8_alloc_frame_buffers_keep(cm, width, height)
                 : vp8_alloc_frame_buffers(cm, width, height)) == 0;
    cm->width = width;
    cm->height = height;
    if (!keep) cm->fb_idx_ref_cnt[0] = 0;  // for the frame that comes now
    // All references are lost. Frames that name theirs notice it themselves.
    if (!done && !cm->frame_id_mode) pbi->decoded_key_frame = false;
  }
  if (!done) {
    vid_internal_error(&cm->error, VID_CODEC_MEM_ERROR, "Failed to allocate frame buffers");
  }
  return done;
}

vid_codec_err_t vp8dx_receive_compressed_data(vp8d_comp* pbi, int64_t time_stamp) {
  vp8_common* const cm = &pbi->common;
  cm->error.error_code = VID_CODEC_OK;
  cm->error.has_detail = false;
  pbi->ready_for_new_data = true;  // whatever was not fetched may be overwritten now
  if (pbi->fragments.count <= 1 && pbi->fragments.sizes[0] == 0) return ConcealLostFrame(cm);

  int result = -1;
  cm->new_fb_idx = -1;
  const bool whole = vid_catch_errors(&cm->error, [&] {
    vp8_frame_tag tag = {};
    vp8_read_frame_tag(pbi, &cm->error, &tag);
    cm->new_fb_idx = TakeNewFrame(cm, tag.key_frame);
    if (cm->new_fb_idx < 0) return;
    pbi->frames[0] = &cm->yv12_fb[cm->new_fb_idx];
    pbi->frames[LAST_FRAME] = &cm->yv12_fb[cm->lst_fb_idx];
    pbi->frames[GOLDEN_FRAME] = &cm->yv12_fb[cm->gld_fb_idx];
    pbi->frames[ALTREF_FRAME] = &cm->yv12_fb[cm->alt_fb_idx];
    result = vp8_decode_frame(pbi, tag);
    // There a damaged frame must not become a reference.
    if (result == 0 && cm->frame_id_mode && pbi->frames[0]->corrupted) result = -1;
  });
  if (!whole || result != 0) {
    if (!whole) {
      MarkLastDamaged(cm);
    } else {
      cm->error.error_code = result == -11 ? VID_CODEC_LOST_REFERENCE : VID_CODEC_ERROR;
    }
    if (cm->new_fb_idx >= 0) Release(cm, cm->new_fb_idx);
    return cm->error.error_code;
  }

  if (swap_frame_buffers(cm) != 0) {
    cm->error.error_code = VID_CODEC_ERROR;
    return VID_CODEC_ERROR;
  }
  if (cm->show_frame) ++cm->frame_count;
  pbi->last_time_stamp = time_stamp;
  pbi->ready_for_new_data = false;
  return VID_CODEC_OK;
}

int vp8dx_get_raw_frame(vp8d_comp* pbi, yv12_buffer_config* sd, int64_t* time_stamp,
                        const vp8_ppflags& flags) {
  if (pbi->ready_for_new_data || !pbi->common.show_frame) return -1;
  pbi->ready_for_new_data = true;
  *time_stamp = pbi->last_time_stamp;
  return vp8_post_proc_frame(&pbi->common, sd, flags);
}

bool vp8dx_references_buffer(const vp8_common* cm, vp8_reference_frame reference) {
  for (int row = 0; row < cm->mb_rows; ++row) {
    const vp8_mode_info* const info = cm->mode_info + row * cm->mode_info_stride;
    if (std::any_of(info, info + cm->mb_cols,
                    [=](const vp8_mode_info& mb) { return mb.ref_frame == reference; })) {
      return true;
    }
  }
  return false;
}

vid_codec_err_t vp8dx_get_reference(vp8d_comp* pbi, int which, yv12_buffer_config* sd) {
  vp8_common* const cm = &pbi->common;
  const int32_t* const role = FindReference(cm, which, *sd);
  if (!role) return VID_CODEC_ERROR;
  vp8_yv12_copy_planes(&cm->yv12_fb[*role], sd);  // the caller's picture may have no border
  sd->frame_id = cm->fb_idx_ref_cnt[*role] > 0 ? cm->yv12_fb[*role].frame_id : -1;
  return VID_CODEC_OK;
}

vid_codec_err_t vp8dx_set_reference(vp8d_comp* pbi, int which, const yv12_buffer_config* sd) {
  vp8_common* const cm = &pbi->common;
  int32_t* const role = FindReference(cm, which, *sd);
  if (!role) return VID_CODEC_ERROR;
  const int idx = get_free_fb(cm);
  if (idx < 0) {
    vid_internal_error(&cm->error, VID_CODEC_ERROR, "No free frame buffer");
    return VID_CODEC_ERROR;
  }
  --cm->fb_idx_ref_cnt[idx];
  ref_cnt_fb(cm->fb_idx_ref_cnt, role, idx);
  vp8_yv12_copy_frame(sd, &cm->yv12_fb[idx]);
  cm->yv12_fb[idx].corrupted = 0;
  cm->yv12_fb[idx].frame_id = sd->frame_id;
  return VID_CODEC_OK;
}

}  // namespace OrvanRTC
