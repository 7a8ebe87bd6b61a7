/*
 * Shares a small number of half-sample plane sets among reference frames. The sets stand in
 * h->half_sample_sets from the one used last to the one unused longest, and a frame that takes a
 * set from another leaves the other's filtered pointers 1 to 3 null. By that null
 * h264_half_samples_restore knows that the planes have to be made again, row by row from the
 * samples. Without shared memory, taking does nothing and frames keep the planes they have.
 */
#include "h264_encoder/macroblock/half_samples.h"

#include <algorithm>
#include <cstring>

#include "h264_encoder/kernels/frame_planes.h"
#include "h264_encoder/macroblock/frames.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {

int h264_half_samples_allocate(h264_t* h) {
  // One more than the references, for the picture being reconstructed.
  const bool several = h->sps.i_num_ref_frames + 1 > H264_HALF_SAMPLE_SETS;
  if (h->param.i_usage != kH264UsageCall || h264_luma_planes(h) > 1 || !several) return 0;
  const size_t plane = h264_frame_luma_size(h);
  const size_t size = 3 * plane * H264_HALF_SAMPLE_SETS;
  h->half_samples = static_cast<uint8_t*>(h264_malloc(size));
  if (!h->half_samples) return -1;
  std::memset(h->half_samples, 0, size);  // Its first use is not to hold up a picture.
  for (int i = 0; i < H264_HALF_SAMPLE_SETS; ++i)
    h->half_sample_sets[i] = {nullptr, h->half_samples + 3 * plane * i};
  return 0;
}

void h264_half_samples_free(h264_t* h) {
  aligned_free(h->half_samples);
  h->half_samples = nullptr;
}

void h264_half_samples_take(h264_t* h, h264_frame_t* fdec) {
  if (!h->half_samples) return;
  h264_half_sample_set_t* const sets = h->half_sample_sets;
  h264_half_sample_set_t* const end = sets + H264_HALF_SAMPLE_SETS;
  auto* set = std::find_if(sets, end, [fdec](const auto& entry) { return entry.owner == fdec; });
  if (set == end) {
    --set;  // The one used longest ago.
    if (set->owner) std::fill_n(set->owner->filtered + 1, 3, nullptr);
    set->owner = fdec;
    const size_t plane = h264_frame_luma_size(h);
    // A plane begins with its border, so the pointers skip PADV rows and PADH columns.
    const ptrdiff_t origin = ptrdiff_t{fdec->i_stride[0]} * PADV + PADH;
    for (int i = 0; i < 3; ++i) fdec->filtered[1 + i] = set->planes + i * plane + origin;
  }
  // Moves this set to the front and those before it back by one: A B C with C taken becomes C A B.
  std::rotate(sets, set, set + 1);
}

void h264_half_samples_restore(h264_t* h, h264_frame_t* reference) {
  // Asked before the take, which sets the pointers whether or not the planes hold this frame's
  // samples.
  const bool lost = !reference->filtered[1];
  h264_half_samples_take(h, reference);
  for (int mb_y = 0; lost && mb_y < h->mb.i_mb_height; ++mb_y)
    h264_half_samples_filter_row(h, reference, mb_y);
}

void h264_half_samples_filter_row(const h264_t* h, h264_frame_t* frame, int mb_y) {
  const bool last = mb_y == h->mb.i_mb_height - 1;
  h264_filter_frame_t planes = {};
  planes.planes = h264_luma_planes(h);
  for (int i = 0; i < planes.planes; ++i) {
    std::copy_n(i ? frame->filtered_chroma[i - 1] : frame->filtered, 4, planes.plane[i].filtered);
    planes.plane[i].stride = frame->i_stride[i];
    planes.plane[i].width = frame->i_width[i];
  }
  planes.lines = frame->i_lines[0];
  planes.integral = frame->integral[0];
  planes.integral_4x4 = frame->integral[1] != nullptr;
  planes.scratch = reinterpret_cast<int16_t*>(h->scratch_buffer);
  h264_frame_filter(&h->mc, planes, mb_y, last);
  // The border is copied from the planes just filtered, so it comes second.
  h264_frame_expand_border_filtered(h, frame, mb_y, last);
}

}  // namespace OrvanRTC
