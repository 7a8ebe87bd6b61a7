// The pool of frames: which are held, and what each new frame replaces.
#include <algorithm>
#include <cstdint>

#include "vp8/common/vid_memory.h"
#include "vp8/common/vp8_common.h"

namespace OrvanRTC {
namespace {

// Frames of the key frame's generation: itself and every 64th after it. The sender keeps them for
// long, so age alone does not evict them.
bool IsOfKeyGeneration(const vp8_common* cm, const yv12_buffer_config& frame) {
  // Subtracted as unsigned, because a signed difference could overflow. With key frame 100, frame
  // 164 gives 64 % 64 = 0 and belongs; 165 gives 1 and does not.
  return static_cast<int32_t>(static_cast<uint32_t>(frame.frame_id) -
                              static_cast<uint32_t>(cm->key_frame_id)) %
             64 ==
         0;
}

bool AllocateFrames(vp8_common* cm, int width, int height) {
  // Stops at the first failure and leaves the earlier buffers for Allocate to release.
  for (yv12_buffer_config& frame : cm->yv12_fb) {
    if (vp8_yv12_alloc_frame_buffer(&frame, width, height, kVp8BorderInPixels) != 0) return false;
  }
  return true;
}

bool AllocateRest(vp8_common* cm, int width, int height) {
  if (vp8_yv12_alloc_frame_buffer(&cm->temp_scale_frame, width, 16, kVp8BorderInPixels) != 0 ||
      vp8_yv12_alloc_frame_buffer(&cm->post_proc_buffer, width, height, kVp8BorderInPixels) != 0) {
    return false;
  }
  cm->postproc_state = vp8_postproc_state();

  cm->mb_rows = height / 16;
  cm->mb_cols = width / 16;
  cm->mb_count = cm->mb_rows * cm->mb_cols;
  cm->mode_info_stride = cm->mb_cols + 1;
  // One spare row above and one spare column at the left give edge macroblocks neighbours to read.
  // 640x480 has 40 columns and 30 rows: stride 41, 31 * 41 = 1271 records, and mode_info starts at
  // record 42.
  const size_t records = static_cast<size_t>(cm->mb_rows + 1) * cm->mode_info_stride;
  cm->above_context =
      static_cast<vp8_entropy_context*>(vid_calloc(cm->mb_cols, sizeof(vp8_entropy_context)));
  // 24 bytes per column, with the columns rounded up to an even number: 41 columns count as 42 and
  // take 1008 bytes.
  cm->pp_limits_buffer =
      static_cast<uint8_t*>(vid_memalign_zeroed(16, size_t{24} * ((cm->mb_cols + 1) & ~1)));
  cm->mode_info_alloc = static_cast<vp8_mode_info*>(vid_calloc(records, sizeof(vp8_mode_info)));
  if (!cm->above_context || !cm->pp_limits_buffer || !cm->mode_info_alloc) return false;
  cm->mode_info = cm->mode_info_alloc + cm->mode_info_stride + 1;
  return true;
}

// The old buffers go first, even when the new size is then refused, so failure leaves no frames.
// Counts and role indices are not touched here; that is left to the callers.
int Allocate(vp8_common* cm, int width, int height) {
  vp8_dealloc_frame_buffers(cm);
  if (width < 1 || height < 1 || !vp8_frame_buffers_fit(width, height)) return 1;
  // Whole macroblocks: a height of 1080 becomes 1088.
  width = (width + 15) & ~15;
  height = (height + 15) & ~15;
  if (AllocateFrames(cm, width, height) && AllocateRest(cm, width, height)) return 0;
  vp8_dealloc_frame_buffers(cm);
  return 1;
}

// Frames that the sender has said, or shown, that it won't name again lose a reference.
void ReleaseOldGeneration(vp8_common* cm) {
  for (int i = 0; i < kVp8FrameBuffers; ++i) {
    const yv12_buffer_config& frame = cm->yv12_fb[i];
    if (cm->fb_idx_ref_cnt[i] == 0 || !IsOfKeyGeneration(cm, frame)) continue;
    const bool passed = frame.frame_id < cm->ref2_frame_id;
    // Example with key frame 0, ref2_frame_id 64, last_ref_frame_id 200 and frame_id 204: frame 0
    // has been passed, 128 and 192 are skipped because 204 - 200 > 3, and 64 itself stays.
    const bool skipped = frame.frame_id > cm->ref2_frame_id &&
                         frame.frame_id < cm->last_ref_frame_id &&
                         int64_t{cm->frame_id} - cm->last_ref_frame_id > 3;
    if (passed || skipped) --cm->fb_idx_ref_cnt[i];
  }
}

// A full pool gives its oldest ordinary frame away.
void EvictOldest(vp8_common* cm) {
  int oldest = -1;
  for (int i = 0; i < kVp8FrameBuffers; ++i) {
    // One free buffer is enough for the next frame, so nothing needs to go.
    if (cm->fb_idx_ref_cnt[i] == 0) return;
    const yv12_buffer_config& frame = cm->yv12_fb[i];
    if (IsOfKeyGeneration(cm, frame)) continue;
    if (oldest < 0 || frame.frame_id < cm->yv12_fb[oldest].frame_id) oldest = i;
  }
  // When every held frame is of the key generation, none is given up and get_free_fb will return
  // -1.
  if (oldest >= 0) --cm->fb_idx_ref_cnt[oldest];
}

void ShowNewFrame(vp8_common* cm) {
  if (cm->refresh_last_frame) {
    ref_cnt_fb(cm->fb_idx_ref_cnt, &cm->lst_fb_idx, cm->new_fb_idx);
    cm->frame_to_show = &cm->yv12_fb[cm->lst_fb_idx];
  } else {
    // Its count may drop to 0 below; the picture then lasts only until get_free_fb hands out the
    // buffer and it is overwritten.
    cm->frame_to_show = &cm->yv12_fb[cm->new_fb_idx];
  }
  // Gives back the hold from get_free_fb; what remains are the holds of the roles.
  --cm->fb_idx_ref_cnt[cm->new_fb_idx];
}

}  // namespace

bool vp8_frame_buffers_fit(int width, int height) {
  constexpr int64_t kMostPixels = 1 << 24;  // as for H.264
  // 4096x4096 is exactly the limit and still fits.
  return int64_t{width} * height <= kMostPixels;
}

int vp8_alloc_frame_buffers(vp8_common* cm, int width, int height) {
  std::fill_n(cm->fb_idx_ref_cnt, kVp8FrameBuffers, 0);
  if (Allocate(cm, width, height) != 0) return 1;
  cm->new_fb_idx = 0;
  cm->lst_fb_idx = 1;
  cm->gld_fb_idx = 2;
  cm->alt_fb_idx = 3;
  // Buffer 0 is held for the frame to be coded. Without frame ids the three roles hold buffers 1
  // to 3 too; with them the blank frames stay free.
  std::fill_n(cm->fb_idx_ref_cnt, cm->frame_id_mode ? 1 : 4, 1);
  return 0;
}

int vp8_alloc_frame_buffers_keep(vp8_common* cm, int width, int height) {
  // Put aside because Allocate releases and rebuilds the buffers; the counts and roles survive by
  // themselves.
  yv12_buffer_config before[kVp8FrameBuffers];
  std::copy_n(cm->yv12_fb, kVp8FrameBuffers, before);
  if (Allocate(cm, width, height) != 0) return 1;
  for (int i = 0; i < kVp8FrameBuffers; ++i) {
    cm->yv12_fb[i].flags = before[i].flags;
    cm->yv12_fb[i].frame_id = before[i].frame_id;
    cm->yv12_fb[i].acked = before[i].acked;
  }
  return 0;
}

void vp8_dealloc_frame_buffers(vp8_common* cm) {
  for (yv12_buffer_config& frame : cm->yv12_fb) vp8_yv12_de_alloc_frame_buffer(&frame);
  vp8_yv12_de_alloc_frame_buffer(&cm->temp_scale_frame);
  vp8_yv12_de_alloc_frame_buffer(&cm->post_proc_buffer);
  vp8_yv12_de_alloc_frame_buffer(&cm->mfqe_buffer);
  cm->mfqe_buffer_allocated = false;
  vid_free(cm->pp_limits_buffer);
  vid_free(cm->above_context);
  vid_free(cm->mode_info_alloc);
  cm->pp_limits_buffer = nullptr;
  cm->above_context = nullptr;
  cm->mode_info_alloc = nullptr;
  cm->mode_info = nullptr;
  cm->mb_rows = cm->mb_cols = cm->mb_count = 0;
  cm->frame_to_show = nullptr;
}

int get_free_fb(vp8_common* cm) {
  for (int i = 0; i < kVp8FrameBuffers; ++i) {
    if (cm->fb_idx_ref_cnt[i] != 0) continue;
    cm->fb_idx_ref_cnt[i] = 1;
    return i;
  }
  return -1;
}

// Releasing before taking also works for the same buffer: a count of 1 goes to 0 and back to 1.
void ref_cnt_fb(int32_t* counts, int32_t* idx, int new_idx) {
  if (counts[*idx] > 0) --counts[*idx];
  *idx = new_idx;
  ++counts[new_idx];
}

int swap_frame_buffers(vp8_common* cm) {
  const auto exists = [](int copy_flag) { return copy_flag >= 0 && copy_flag <= 2; };
  // A bad flag is only reported: the swap still runs to its end, so the new frame gives back its
  // hold.
  const int result = exists(cm->copy_buffer_to_arf) && exists(cm->copy_buffer_to_gf) ? 0 : -1;

  if (cm->frame_id_mode) {
    // What was LAST stays held: the sender may name it again.
    if (cm->refresh_last_frame) ++cm->fb_idx_ref_cnt[cm->lst_fb_idx];
    ShowNewFrame(cm);
    // Runs before the eviction: if it frees a buffer, no ordinary frame has to go.
    ReleaseOldGeneration(cm);
    EvictOldest(cm);
    return result;
  }

  // ALTREF first: GOLDEN may copy what it has become.
  const auto copy = [cm](int flag, int32_t* role, int second_source) {
    if (flag == 0) return;
    ref_cnt_fb(cm->fb_idx_ref_cnt, role,
               flag == 1   ? cm->lst_fb_idx
               : flag == 2 ? second_source
                           : 0);
  };
  copy(cm->copy_buffer_to_arf, &cm->alt_fb_idx, cm->gld_fb_idx);
  // With GOLDEN in buffer 2, ALTREF in 3 and both flags 2, ALTREF becomes 2 and GOLDEN then copies
  // 2: both end on the old GOLDEN, not exchanged.
  copy(cm->copy_buffer_to_gf, &cm->gld_fb_idx, cm->alt_fb_idx);
  if (cm->refresh_golden_frame) {
    ref_cnt_fb(cm->fb_idx_ref_cnt, &cm->gld_fb_idx, cm->new_fb_idx);
  }
  if (cm->refresh_alt_ref_frame) {
    ref_cnt_fb(cm->fb_idx_ref_cnt, &cm->alt_fb_idx, cm->new_fb_idx);
  }
  // LAST changes at the end, because the copies above with flag 1 mean the LAST from before this
  // frame.
  ShowNewFrame(cm);
  return result;
}

}  // namespace OrvanRTC
