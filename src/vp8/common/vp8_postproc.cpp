/*
 * Turns frame_to_show into the picture in post_proc_buffer. Each call takes one of three paths: a
 * blend with the last output, the edge filters, or smoothing over time; noise may follow on any of
 * them. postproc_state carries the quantiser history and the noise table from call to call.
 * mfqe_buffer is the history of the temporal smoothing and also the scratch copy when a blend is
 * filtered. pp_limits_buffer is rewritten by both vp8_deblock and vp8_de_noise, so they must not
 * run at once on the same vp8_common.
 */
#include "vp8/common/vp8_postproc.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <initializer_list>

#include "vp8/common/vp8_common.h"
#include "vp8/common/vp8_mfqe.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// How far neighbours may differ from a sample and still smooth it.
int FilterLimit(int q) {
  // A cubic fit, rounded by the cast: q 0 and 1 give 0, q 2 gives 1 and q 63 gives 8. Negative q
  // gives 0 or less.
  const double level = 6.0e-05 * q * q * q - 0.0067 * q * q + 0.306 * q + 0.0065;
  return static_cast<int>(level + 0.5);
}

// One macroblock row of a plane.
void FilterBand(const uint8_t* source, int source_stride, uint8_t* dst, int dst_stride, int width,
                const uint8_t* limits, int mb_row, int rows) {
  // The cast comes first so that the whole offset is computed in ptrdiff_t rather than int.
  vp8_kernels.post_proc_down_and_across_mb_row(
      source + static_cast<ptrdiff_t>(mb_row) * rows * source_stride,
      dst + static_cast<ptrdiff_t>(mb_row) * rows * dst_stride, source_stride, dst_stride, width,
      limits, rows);
}

void SmoothPlane(const uint8_t* current, int current_stride, uint8_t* previous, uint8_t* output,
                 int stride, int width, int height, bool previous_valid) {
  for (int row = 0; row < height; ++row) {
    if (previous_valid) {
      vp8_kernels.temporal_smooth(current, previous, output, width);
    } else {
      // Without history the current row becomes both the output and the history that the next call
      // smooths against.
      std::memcpy(previous, current, width);
      std::memcpy(output, current, width);
    }
    current += current_stride;
    // The history is walked with the output's stride, so both buffers must have the same layout.
    previous += stride;
    output += stride;
  }
}

// Draws the frame to show towards the last output.
void SmoothOverTime(vp8_common* cm) {
  const yv12_buffer_config& current = *cm->frame_to_show;
  const yv12_buffer_config& previous = cm->mfqe_buffer;
  const yv12_buffer_config& output = cm->post_proc_buffer;
  const bool valid = cm->postproc_state.last_frame_valid;
  SmoothPlane(current.y_buffer, current.y_stride, previous.y_buffer, output.y_buffer,
              output.y_stride, output.y_width, output.y_height, valid);
  SmoothPlane(current.u_buffer, current.uv_stride, previous.u_buffer, output.u_buffer,
              output.uv_stride, output.uv_width, output.uv_height, valid);
  SmoothPlane(current.v_buffer, current.uv_stride, previous.v_buffer, output.v_buffer,
              output.uv_stride, output.uv_width, output.uv_height, valid);
}

void AddNoise(vp8_common* cm, int q, int noise_level) {
  vp8_postproc_state* const state = &cm->postproc_state;
  // The table is rebuilt only when one of its two inputs changes; otherwise the same noise values
  // serve again.
  if (state->last_q != q || state->last_noise != noise_level) {
    // vp8_fill_noise_table subtracts from 63 again, so the noise widens as q grows.
    vp8_fill_noise_table(state, 63 - q, noise_level);
    state->last_q = q;
    state->last_noise = noise_level;
  }
  const yv12_buffer_config& output = cm->post_proc_buffer;
  // Luma only; chroma stays as it is.
  vp8_kernels.plane_add_noise(output.y_buffer, state->noise, state->blackclamp, state->whiteclamp,
                              state->bothclamp, output.y_width, output.y_height, output.y_stride);
}

// Copies the description, not the samples: dest points into the planes of the given frame.
void Describe(const vp8_common* cm, const yv12_buffer_config& frame, yv12_buffer_config* dest) {
  *dest = frame;
  dest->y_width = cm->width;
  dest->y_height = cm->height;
  dest->uv_height = cm->height / 2;
}

bool HasPreviousOutput(vp8_common* cm) {
  if (cm->mfqe_buffer_allocated) return true;
  const yv12_buffer_config& output = cm->post_proc_buffer;
  // A failed allocation leaves the flag unset, so the next call tries again.
  if (vp8_yv12_alloc_frame_buffer(&cm->mfqe_buffer, output.y_width, output.y_height,
                                  kVp8BorderInPixels) != 0) {
    return false;
  }
  // 128 is mid-grey without colour. The length is that of the output buffer, which relies on both
  // having the same size.
  std::memset(cm->mfqe_buffer.buffer_alloc, 128, output.frame_size);
  cm->mfqe_buffer_allocated = true;
  return true;
}

}  // namespace

int vp8_post_proc_frame(vp8_common* cm, yv12_buffer_config* dest, const vp8_ppflags& flags) {
  yv12_buffer_config* const frame = cm->frame_to_show;
  if (!frame) return -1;
  if (!HasPreviousOutput(cm)) {  // the picture as it was decoded is better than none
    Describe(cm, *frame, dest);
    return 0;
  }

  vp8_postproc_state* const state = &cm->postproc_state;
  yv12_buffer_config* const output = &cm->post_proc_buffer;
  // Stretches the loop filter level to the q scale: level 24 gives 40, and levels from 38 on give
  // 63.
  const int q = std::min(cm->filter_level * 10 / 6, 63);
  // Level 5 leaves q as it is and each level shifts it by 10. Level 0 with q 40 gives -10, at
  // which vp8_deblock merely copies and vp8_de_mblock uses its minimum of 20.
  const int demacroblock_q = q + (flags.deblocking_level - 5) * 10;
  const bool deblock = (flags.post_proc_flag & VP8_DEBLOCK) != 0;
  const bool demacroblock = (flags.post_proc_flag & VP8_DEMACROBLOCK) != 0;
  const auto hide_edges = [&](const yv12_buffer_config* source) {
    // This must come first even when only VP8_DEMACROBLOCK is set, since it fills the output that
    // vp8_de_mblock then filters in place.
    vp8_deblock(cm, source, output, demacroblock ? demacroblock_q : q);
    if (demacroblock) vp8_de_mblock(output, demacroblock_q);
  };

  // Blending needs an earlier output of low index and a new frame at least 20 above it: after 40,
  // a frame at 60 qualifies and one at 59 does not.
  if ((flags.post_proc_flag & VP8_MFQE) && state->last_frame_valid && cm->frame_count >= 2 &&
      state->last_base_qindex < 60 && cm->base_qindex - state->last_base_qindex >= 20) {
    vp8_multiframe_quality_enhance(cm);
    if (deblock || demacroblock) {
      // The blend lies in the output buffer, so it is moved away to give the filter a separate
      // source.
      vp8_yv12_copy_frame(output, &cm->mfqe_buffer);
      hide_edges(&cm->mfqe_buffer);
    }
    // Moves a quarter of the way to the new index, so blending ends by itself: from 40 with frames
    // at 80 it goes 50, 57, 62, and 62 is no longer below 60.
    state->last_base_qindex = (3 * state->last_base_qindex + cm->base_qindex) >> 2;
  } else if (deblock || demacroblock) {
    hide_edges(frame);
    state->last_base_qindex = cm->base_qindex;
  } else {
    SmoothOverTime(cm);
  }
  state->last_frame_valid = true;
  if (flags.post_proc_flag & VP8_ADDNOISE) AddNoise(cm, q, flags.noise_level);
  Describe(cm, *output, dest);
  return 0;
}

void vp8_deblock(vp8_common* cm, const yv12_buffer_config* source, yv12_buffer_config* post,
                 int q) {
  const int limit = FilterLimit(q);
  // The destination must hold the picture even when there is nothing to filter.
  if (limit < 1) {
    vp8_yv12_copy_frame(source, post);
    return;
  }
  uint8_t* const y_limits = cm->pp_limits_buffer;
  // Chroma limits follow the luma ones, so the buffer needs 24 bytes for each macroblock column.
  // Both chroma planes share them.
  uint8_t* const uv_limits = y_limits + 16 * cm->mb_cols;
  for (int row = 0; row < cm->mb_rows; ++row) {
    const vp8_mode_info* const info = cm->mode_info + row * cm->mode_info_stride;
    for (int column = 0; column < cm->mb_cols; ++column) {
      // Macroblocks without coefficients are copies of what was filtered before.
      const int own = static_cast<uint8_t>(limit) >> info[column].mb_skip_coeff;
      // One limit for each sample column. A skipped macroblock gets half: 5 becomes 2, and 1
      // becomes 0.
      std::memset(y_limits + 16 * column, own, 16);
      std::memset(uv_limits + 8 * column, own, 8);
    }
    FilterBand(source->y_buffer, source->y_stride, post->y_buffer, post->y_stride, source->y_width,
               y_limits, row, 16);
    FilterBand(source->u_buffer, source->uv_stride, post->u_buffer, post->uv_stride,
               source->uv_width, uv_limits, row, 8);
    FilterBand(source->v_buffer, source->uv_stride, post->v_buffer, post->uv_stride,
               source->uv_width, uv_limits, row, 8);
  }
}

void vp8_de_noise(vp8_common* cm, yv12_buffer_config* source, int q, bool with_chroma) {
  const int limit = FilterLimit(q);
  uint8_t* const limits = cm->pp_limits_buffer;
  // Macroblock records are not consulted, so one uniform row of limits serves every macroblock
  // row, chroma included.
  std::memset(limits, static_cast<uint8_t>(limit), 16 * cm->mb_cols);
  for (int row = 0; row < cm->mb_rows; ++row) {
    FilterBand(source->y_buffer, source->y_stride, source->y_buffer, source->y_stride,
               source->y_width, limits, row, 16);
    if (!with_chroma) continue;
    for (uint8_t* const plane : {source->u_buffer, source->v_buffer}) {
      FilterBand(plane, source->uv_stride, plane, source->uv_stride, source->uv_width, limits, row,
                 8);
    }
  }
}

void vp8_de_mblock(yv12_buffer_config* post, int q) {
  // The limit grows with the square of x: q 20 gives x 13 and limit 56, q 63 gives x 66 and limit
  // 1452.
  const int x = 50 + (std::max(q, 20) - 50) * 10 / 8;
  const int limit = x * x / 3;
  vp8_kernels.mbpost_proc_across_ip(post->y_buffer, post->y_stride, post->y_height, post->y_width,
                                    limit);
  // Works on the result of the pass across, in the same buffer.
  vp8_kernels.mbpost_proc_down(post->y_buffer, post->y_stride, post->y_height, post->y_width,
                               limit);
}

void vp8_fill_noise_table(vp8_postproc_state* state, int noise_q, int noise_level) {
  // 256 values that are spread like a bell curve.
  const double sigma = noise_level + 0.5 + 0.6 * (63 - noise_q) / 63.0;
  int8_t values[300] = {};
  int count = 0;
  for (int i = -32; i < 32; ++i) {
    const double share = std::exp(-i * i / (2 * sigma * sigma)) / (std::sqrt(6.2831853) * sigma);
    // Each value is entered as often as its share of 256, rounded. With noise_level 0 and noise_q
    // 0 sigma is 1.1, which gives 255 entries from -3 to 3; the entry left over stays 0.
    const int copies = static_cast<int>(0.5 + 256 * share);
    for (int k = 0; k < copies && count < 300; ++k) values[count++] = static_cast<int8_t>(i);
  }
  for (int8_t& sample : state->noise) sample = values[std::rand() & 255];
  // Values were entered in rising order, so values[0] is the lowest and its negation the largest
  // swing: -3 gives clamps of 3, 3 and 6.
  std::memset(state->blackclamp, -values[0], sizeof(state->blackclamp));
  std::memset(state->whiteclamp, -values[0], sizeof(state->whiteclamp));
  std::memset(state->bothclamp, -2 * values[0], sizeof(state->bothclamp));
}

}  // namespace OrvanRTC
