/*
 * Checks what callers ask for and writes it into the compressor, where the next coded frame finds
 * it. Reference pictures are copied at once, after waiting for a loop filter that may still be at
 * work on them, and the same wait comes before segment settings change. Maps are copied too and
 * must match the current macroblock grid.
 */
#include "vp8/encoder/control/compressor_controls.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "vp8/encoder/control/compressor.h"
#include "vp8/encoder/macroblock/encoder_threads.h"

namespace OrvanRTC {
namespace {

constexpr int kAllReferences = VP8_LAST_FLAG | VP8_GOLDEN_FLAG | VP8_ALTREF_FLAG;

// Null unless the reference exists and the picture fits it.
yv12_buffer_config* FindReference(vp8_comp* cpi, int type, const yv12_buffer_config* picture) {
  vp8_common& cm = cpi->common;
  if (!cpi->configured) return nullptr;
  // A type is one bit and is compared whole, so a mask of two bits falls through to -1 like an
  // unknown value.
  const int slot = type == VP8_LAST_FLAG     ? cm.lst_fb_idx
                   : type == VP8_GOLDEN_FLAG ? cm.gld_fb_idx
                   : type == VP8_ALTREF_FLAG ? cm.alt_fb_idx
                                             : -1;
  if (slot < 0) return nullptr;
  yv12_buffer_config* const frame = &cm.yv12_fb[slot];
  const bool fits = picture->y_width == frame->y_width && picture->y_height == frame->y_height;
  return fits ? frame : nullptr;
}

bool FitsGrid(const vp8_comp* cpi, int rows, int columns) {
  return cpi->configured && rows == cpi->common.mb_rows && columns == cpi->common.mb_cols;
}

}  // namespace

int vp8_set_reference(vp8_comp* cpi, int type, const yv12_buffer_config* picture) {
  vp8_wait_for_loop_filter(cpi);
  yv12_buffer_config* const frame = FindReference(cpi, type, picture);
  if (!frame) return -1;
  vp8_yv12_copy_frame(picture, frame);
  return 0;
}

int vp8_get_reference(vp8_comp* cpi, int type, yv12_buffer_config* picture) {
  vp8_wait_for_loop_filter(cpi);
  const yv12_buffer_config* const frame = FindReference(cpi, type, picture);
  if (!frame) return -1;
  vp8_yv12_copy_planes(frame, picture);
  return 0;
}

int vp8_update_reference(vp8_comp* cpi, int mask) {
  if (mask & ~kAllReferences) return -1;
  cpi->common.refresh_last_frame = (mask & VP8_LAST_FLAG) != 0;
  cpi->common.refresh_golden_frame = (mask & VP8_GOLDEN_FLAG) != 0;
  cpi->common.refresh_alt_ref_frame = (mask & VP8_ALTREF_FLAG) != 0;
  // Tells SetRenewals in the frame driver that the caller chose, so a golden renewal doesn't also
  // set copy_buffer_to_arf. ResetRequests clears it after a coded frame.
  cpi->updates_given = true;
  return 0;
}

int vp8_use_as_reference(vp8_comp* cpi, int mask) {
  if (mask & ~kAllReferences) return -1;
  cpi->reference_flags = mask;
  return 0;
}

int vp8_update_entropy(vp8_comp* cpi, bool keep) {
  // Holds until ResetRequests sets it to true again; SetRenewals may still turn it off before
  // that.
  cpi->common.refresh_entropy_probs = keep;
  return 0;
}

int vp8_set_active_map(vp8_comp* cpi, const uint8_t* map, int rows, int columns) {
  if (!FitsGrid(cpi, rows, columns)) return -1;
  if (map) std::memcpy(cpi->active_map, map, cpi->common.mb_count);
  cpi->active_map_enabled = map != nullptr;
  return 0;
}

int vp8_set_roimap(vp8_comp* cpi, const uint8_t* map, int rows, int columns,
                   const int32_t quantiser_deltas[4], const int32_t filter_deltas[4],
                   const int32_t thresholds[4]) {
  const auto in_range = [](const int32_t* deltas) {
    return std::all_of(deltas, deltas + 4, [](int delta) { return delta >= -63 && delta <= 63; });
  };
  // Cyclic refresh writes the same segment map and arrays, so the two can't be on together. Deltas
  // must be given even with a null map. Their range also keeps the table lookup below inside its
  // 64 entries.
  if (cpi->cyclic_refresh_enabled || !FitsGrid(cpi, rows, columns) || !in_range(quantiser_deltas) ||
      !in_range(filter_deltas)) {
    return -1;
  }
  vp8_wait_for_loop_filter(cpi);
  vp8_macroblockd& xd = cpi->mb.xd;
  xd.segmentation_enabled = xd.update_mb_segmentation_map = xd.update_mb_segmentation_data =
      map != nullptr;
  if (!map) return 0;
  std::memcpy(cpi->segmentation_map, map, cpi->common.mb_count);
  xd.segment_data_absolute = false;
  for (int i = 0; i < 4; ++i) {
    // The table has no negative settings, so the sign is put back afterwards: -10 becomes minus
    // entry 10.
    const int step = vp8_quantizer_table[std::abs(quantiser_deltas[i])];
    cpi->segment_quantiser[i] = static_cast<int8_t>(quantiser_deltas[i] < 0 ? -step : step);
    cpi->segment_filter_level[i] = static_cast<int8_t>(filter_deltas[i]);
    cpi->segment_encode_breakout[i] = thresholds[i];
  }
  return 0;
}

int vp8_set_internal_size(vp8_comp* cpi, int horizontal_mode, int vertical_mode) {
  if (horizontal_mode < 0 || horizontal_mode > 3) return -1;
  cpi->horizontal_scaling = horizontal_mode;
  if (vertical_mode < 0 || vertical_mode > 3) return -1;
  cpi->vertical_scaling = vertical_mode;
  return 0;
}

int vp8_get_quantizer(const vp8_comp* cpi) { return cpi->common.base_qindex; }

int vp8_quantizer_to_qindex(int q_index) {
  // The search covers entries 0..62 and needs them ascending. It finds the first that is not below
  // the index, and an index above all of them gives 63.
  const uint8_t* const end = vp8_quantizer_table + 63;
  return static_cast<int>(std::lower_bound(vp8_quantizer_table, end, q_index) -
                          vp8_quantizer_table);
}

}  // namespace OrvanRTC
