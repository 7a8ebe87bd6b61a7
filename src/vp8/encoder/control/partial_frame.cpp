/*
 * Picks the macroblocks that a second, smaller coding of a frame holds. Noting the changes leaves
 * in changed_at the id of the frame in which each macroblock last differed, and token_counts tells
 * what each one cost. From both comes first the share of the size that is new, then the
 * active_map. Beginning a partial frame needs the first coding still in new_fb_idx, and ending it
 * switches off just a map that beginning it switched on.
 */
#include "vp8/encoder/control/partial_frame.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <vector>

#include "vp8/common/vp8_tables.h"
#include "vp8/encoder/macroblock/encoder_threads.h"
#include "vp8/encoder/search/encoder_kernels.h"

namespace OrvanRTC {
namespace {

constexpr int kLumaSize = 256;  // of a macroblock

// Between the macroblocks at one place of two pictures.
int64_t Error(const vp8_common& cm, const yv12_buffer_config& a, const yv12_buffer_config& b,
              int macroblock) {
  const int row = macroblock / cm.mb_cols, column = macroblock % cm.mb_cols;
  uint32_t luma, u, v;
  vp8_kernels.mse16x16(a.y_buffer + a.y_stride * 16 * row + 16 * column, a.y_stride,
                       b.y_buffer + b.y_stride * 16 * row + 16 * column, b.y_stride, &luma);
  // Chroma has 8 pixels a macroblock each way, and the two pictures may differ in stride.
  const int a_offset = a.uv_stride * 8 * row + 8 * column;
  const int b_offset = b.uv_stride * 8 * row + 8 * column;
  vp8_kernels.variance8x8(a.u_buffer + a_offset, a.uv_stride, b.u_buffer + b_offset, b.uv_stride,
                          &u);
  vp8_kernels.variance8x8(a.v_buffer + a_offset, a.uv_stride, b.v_buffer + b_offset, b.uv_stride,
                          &v);
  return int64_t{luma} + u + v;
}

// A macroblock that was there before, and that the last coding made better.
struct Finer {
  int macroblock;
  double gain;  // for each token
};

}  // namespace

void vp8_note_changes(vp8_comp* cpi) {
  constexpr uint32_t kNoise = 64 * kLumaSize;
  const vp8_common& cm = cpi->common;
  const yv12_buffer_config& source = *cpi->Source;
  int changed = 0;
  for (int i = 0; i < cm.mb_count; ++i) {
    const uint8_t* const now =
        source.y_buffer + source.y_stride * 16 * (i / cm.mb_cols) + 16 * (i % cm.mb_cols);
    uint8_t* const known = cpi->known_luma + ptrdiff_t{kLumaSize} * i;
    uint32_t error;
    vp8_kernels.mse16x16(now, source.y_stride, known, 16, &error);
    // Up to the threshold known_luma stays as it was, so a slow drift adds up against the old
    // pixels until it counts as a change.
    if (error <= kNoise) continue;
    for (int y = 0; y < 16; ++y) std::memcpy(known + 16 * y, now + y * source.y_stride, 16);
    cpi->changed_at[i] = cm.frame_id;
    ++changed;
  }
  // True below 2 percent: of 3600 macroblocks 71 may change, but not 72.
  cpi->repeats_last = 50 * changed < cm.mb_count;
}

int vp8_new_percent(const vp8_comp& cpi) {
  constexpr int kLastingPercent = 80;  // of headers and modes
  const vp8_common& cm = cpi.common;
  int64_t all = 0, taken = 0;  // tokens
  for (int i = 0; i < cm.mb_count; ++i) {
    all += cpi.token_counts[i];
    if (cpi.changed_at[i] > cm.last_ref_frame_id) taken += cpi.token_counts[i];
  }
  const int64_t size = std::max(cpi.rc.projected_frame_size / 8, 1);
  // Limited to the frame's size, so that the part left for tokens is never negative. With 1000
  // bytes, 200 of them modes, and a quarter of the tokens new, (200 * 80 + 200 * 100) / 1000 gives
  // 36 percent.
  const int64_t modes = std::min(static_cast<int64_t>(cpi.partition_sizes[0]), size);
  const int64_t tokens = (size - modes) * taken / std::max<int64_t>(all, 1);
  return static_cast<int>((modes * kLastingPercent + tokens * 100) / size);
}

void vp8_begin_partial_frame(vp8_comp* cpi, const yv12_buffer_config& reference, int percent) {
  vp8_common& cm = cpi->common;
  const yv12_buffer_config& coded = cm.yv12_fb[cm.new_fb_idx];
  if (cpi->active_map_enabled || reference.y_width != coded.y_width ||
      reference.y_height != coded.y_height) {
    return;
  }
  // The coded picture is measured below, so its filtering must be over.
  vp8_wait_for_loop_filter(cpi);
  std::vector<Finer> finer;
  int all = 0, taken = 0;  // tokens
  for (int i = 0; i < cm.mb_count; ++i) {
    const int tokens = cpi->token_counts[i];
    const bool is_new = cpi->changed_at[i] > reference.frame_id;
    cpi->active_map[i] = is_new;
    all += tokens;
    if (is_new) {
      taken += tokens;
    } else if (tokens > 0) {
      // Positive where the coding came closer to the source than the reference is.
      const int64_t gain =
          Error(cm, *cpi->Source, reference, i) - Error(cm, *cpi->Source, coded, i);
      if (gain > 0) finer.push_back({i, static_cast<double>(gain) / tokens});
    }
  }

  const int room = std::max(all * percent / 100, 1);
  // Tokens are taken to shrink as the step grows: 6000 new ones in a room for 4000 ask for 1.5
  // times the AC step. Where they fit, the index stays.
  const int step = kVp8AcSteps[cm.base_qindex] * std::max(taken, room) / room;
  while (cm.base_qindex < 127 && kVp8AcSteps[cm.base_qindex] < step) ++cm.base_qindex;
  // The greatest gain for each token comes first. The macroblock that fills the room may go past
  // it.
  std::ranges::sort(finer, std::greater<>(), &Finer::gain);
  for (size_t i = 0; i < finer.size() && taken < room; ++i) {
    cpi->active_map[finer[i].macroblock] = true;
    taken += cpi->token_counts[finer[i].macroblock];
  }
  cpi->active_map_enabled = cpi->codes_part = true;
}

void vp8_end_partial_frame(vp8_comp* cpi) {
  if (cpi->codes_part) cpi->active_map_enabled = cpi->codes_part = false;
}

}  // namespace OrvanRTC
