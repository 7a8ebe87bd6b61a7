/*
 * Builds the quantiser tables for 128 indices, limits how far the index moves from frame to frame,
 * and points a macroblock's blocks at the rows of its index. Blocks 0 to 15 are luma, 16 to 23
 * chroma and 24 the second-order block. vp8_set_quantizer has to run before the frame and
 * macroblock set-up, which derive their index from the frame's. That set-up in turn precedes the
 * quantising calls, since it leaves the table pointers and zero-bin extras in the blocks.
 */
#include "vp8/encoder/macroblock/quantize.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "vp8/common/vp8_quant.h"
#include "vp8/common/vp8_tables.h"

namespace OrvanRTC {
namespace {

// Of the quantiser index, from frame to frame.
constexpr int kLargestChange = 10;
constexpr int kCarefulChange = 2;

// Zero bins grow by these 1/128 of a step, by the number of zeros before.
constexpr int kRunBoost[16] = {0, 0, 8, 10, 12, 14, 16, 20, 24, 28, 32, 36, 40, 44, 44, 44};

void SetTables(vp8_quantizer_tables* tables, int q, int dc_step, int ac_step, bool improved) {
  const int zbin_factor = q < 48 ? 84 : 80;
  for (int i = 0; i < 16; ++i) {
    const int step = i == 0 ? dc_step : ac_step;
    tables->quant_fast[q][i] = static_cast<int16_t>(65536 / step);
    if (improved) {
      // A step of 10 gives log 3, quant 524288 / 10 + 1 - 65536 = -13107 and quant_shift 8192.
      // Without the subtraction 52429 would not fit a signed 16-bit entry. The step must be at
      // least 4, or quant_shift would reach 32768.
      const int log = std::bit_width(static_cast<uint32_t>(step)) - 1;
      tables->quant[q][i] = static_cast<int16_t>((1 << (16 + log)) / step + 1 - 65536);
      tables->quant_shift[q][i] = static_cast<int16_t>(1 << (16 - log));
    } else {
      tables->quant[q][i] = static_cast<int16_t>(65536 / step);
      tables->quant_shift[q][i] = 0;
    }
    // A step of 100 gives a zero bin of 66 below index 48 and of 63 from there on, and a rounding
    // term of 37.
    tables->zbin[q][i] = static_cast<int16_t>((zbin_factor * step + 64) >> 7);
    tables->round[q][i] = static_cast<int16_t>((48 * step) >> 7);
    // Entry i belongs to a run of zeros, not to a scan position, hence the AC step even in entry
    // 0.
    tables->zrun_zbin_boost[q][i] = static_cast<int16_t>((ac_step * kRunBoost[i]) >> 7);
  }
}

struct ZeroBinExtras {
  int16_t luma, chroma, second_order;
};

// Counts in 1/128 of the AC step. With a step of 100, zbin_over_quant 20 and 4 from the other two,
// luma gets (100 * 24) >> 7 = 18. A second-order block of the same step gets 10, as half of
// zbin_over_quant counts there. x->q_index must already be the macroblock's.
ZeroBinExtras ExtrasOf(const vp8_comp* cpi, const vp8_macroblock* x) {
  const vp8_common& cm = cpi->common;
  const int q = x->q_index;
  const int common = x->zbin_mode_boost + x->activity_zbin;
  const auto extra = [](int step, int factor) {
    return static_cast<int16_t>((step * factor) >> 7);
  };
  return {extra(cm.y1_dequant[q][1], x->zbin_over_quant + common),
          extra(cm.uv_dequant[q][1], x->zbin_over_quant + common),
          extra(cm.y2_dequant[q][1], x->zbin_over_quant / 2 + common)};
}

// The block borrows rows of the tables in cpi, so these must outlive it.
void PointAt(vp8_block* block, const vp8_quantizer_tables& tables, int q) {
  block->quant = tables.quant[q];
  block->quant_shift = tables.quant_shift[q];
  block->quant_fast = tables.quant_fast[q];
  block->zbin = tables.zbin[q];
  block->round = tables.round[q];
  block->zrun_zbin_boost = tables.zrun_zbin_boost[q];
}

// vp8_mb_init_quantizer compares these with the next macroblock's values to see whether the extras
// still hold.
void RememberInputs(vp8_macroblock* x) {
  x->last_zbin_over_quant = x->zbin_over_quant;
  x->last_zbin_mode_boost = x->zbin_mode_boost;
  x->last_activity_zbin = x->activity_zbin;
}

void Quantise(vp8_macroblock* x, int first, int last) {
  for (int i = first; i <= last; ++i) x->quantize_b(&x->block[i], &x->xd.block[i]);
}

// One as fine as the frames before it, which may be those of another call, would fill the way.
bool IsKeyFrameOfNarrowWay(const vp8_comp& cpi) {
  constexpr int64_t kNarrow = 100000;  // bit/s
  return cpi.common.frame_id_mode && cpi.common.frame_type == VP8_KEY_FRAME &&
         cpi.rc.target_bandwidth <= kNarrow;
}

}  // namespace

void vp8_init_quantizer_tables(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  // The loop takes its steps from cm, so these are brought in line with the deltas first. A change
  // of improved_quantizer shows only once this function runs again.
  vp8cx_init_de_quantizer(&cm);
  const bool improved = cpi->sf.improved_quantizer;
  for (int q = 0; q < 128; ++q) {
    SetTables(&cpi->y1_quantizer, q, cm.y1_dequant[q][0], cm.y1_dequant[q][1], improved);
    SetTables(&cpi->y2_quantizer, q, cm.y2_dequant[q][0], cm.y2_dequant[q][1], improved);
    SetTables(&cpi->uv_quantizer, q, cm.uv_dequant[q][0], cm.uv_dequant[q][1], improved);
  }
}

void vp8_set_quantizer(vp8_comp* cpi, int q) {
  vp8_common& cm = cpi->common;
  // From 40, a wish for 20 ends at 30, or at 33 while careful_frames is above 0 and sent_qindex is
  // 35; a wish for 70 ends at 50. An index of 0 before sets no limit either way.
  const int before = cm.base_qindex;
  if (cm.reference_mode != 0) {
    // The caller's index is that of the larger stream; this one is coded coarser.
    q = std::min(before + kLargestChange, 127);
  } else if (before != 0) {
    int finest = before - kLargestChange;
    if (cpi->careful_frames > 0) finest = std::max(finest, cpi->sent_qindex - kCarefulChange);
    // In the standard mode a key frame alone decides how fine the frames after it can be.
    if (cm.frame_id_mode || cm.frame_type != VP8_KEY_FRAME) q = std::max(q, finest);
    if (!IsKeyFrameOfNarrowWay(*cpi)) q = std::min(q, before + kLargestChange);
  }
  cm.base_qindex = q;
  cm.y1_dc_delta_q = cm.y2_ac_delta_q = cm.uv_dc_delta_q = cm.uv_ac_delta_q = 0;
  const int y2_dc_delta = std::max(4 - q, 0);
  // Both are sent with this frame, whether it uses them or not.
  std::copy_n(cpi->segment_quantiser, 4, cpi->mb.xd.segment_quantiser);
  std::copy_n(cpi->segment_filter_level, 4, cpi->mb.xd.segment_filter_level);
  // The tables cover all indices, so a new index alone needs no rebuild. The other deltas stay 0,
  // and this one differs from 0 only below index 4: index 1 gives 3.
  if (cm.y2_dc_delta_q != y2_dc_delta) {
    cm.y2_dc_delta_q = y2_dc_delta;
    vp8_init_quantizer_tables(cpi);
  }
}

// Passes false so that the blocks are pointed anew even if the index is that of the last
// macroblock set up.
void vp8_frame_init_quantizer(vp8_comp* cpi) {
  cpi->mb.zbin_mode_boost = 0;
  vp8_mb_init_quantizer(cpi, &cpi->mb, false);
}

void vp8_mb_init_quantizer(const vp8_comp* cpi, vp8_macroblock* x, bool ok_to_skip) {
  const vp8_common& cm = cpi->common;
  const int q = vp8_mb_qindex(&cm, &x->xd);
  // With the same index the pointers stay, and only changed zero-bin inputs cost work. q_index is
  // stored before the extras are computed, because ExtrasOf picks its steps by it.
  if (!ok_to_skip || q != x->q_index) {
    x->q_index = q;
    vp8_mb_init_dequantizer(&cm, &x->xd);
    for (int i = 0; i < 25; ++i) {
      PointAt(&x->block[i],
              i < 16   ? cpi->y1_quantizer
              : i < 24 ? cpi->uv_quantizer
                       : cpi->y2_quantizer,
              q);
    }
  } else if (x->last_zbin_over_quant == x->zbin_over_quant &&
             x->last_zbin_mode_boost == x->zbin_mode_boost &&
             x->last_activity_zbin == x->activity_zbin) {
    return;
  }
  vp8_update_zbin_extra(cpi, x);
  RememberInputs(x);
}

void vp8_update_zbin_extra(const vp8_comp* cpi, vp8_macroblock* x) {
  const ZeroBinExtras extras = ExtrasOf(cpi, x);
  for (int i = 0; i < 16; ++i) x->block[i].zbin_extra = extras.luma;
  for (int i = 16; i < 24; ++i) x->block[i].zbin_extra = extras.chroma;
  x->block[24].zbin_extra = extras.second_order;
}

// Used as zbin_mode_boost, 12 at an AC step of 64 widens the zero bin by 6.
int vp8_zbin_boost_of(const vp8_comp* cpi, const vp8_mode_info& info) {
  if (info.ref_frame == INTRA_FRAME || info.mode == SPLITMV) return 0;
  if (info.mode != ZEROMV) return 4;
  return info.ref_frame == LAST_FRAME || cpi->config.number_of_layers > 1 ? 6 : 12;
}

void vp8_quantize_mby(vp8_macroblock* x) {
  Quantise(x, 0, 15);
  // With is_4x4 the luma blocks keep their own DC, and there is no second-order block to quantise.
  if (x->xd.mode_info_context->is_4x4) return;
  Quantise(x, 24, 24);
  vp8_drop_small_second_order(&x->xd.block[24]);
}

void vp8_quantize_mbuv(vp8_macroblock* x) { Quantise(x, 16, 23); }

void vp8_quantize_mb(vp8_macroblock* x) {
  vp8_quantize_mby(x);
  vp8_quantize_mbuv(x);
}

void vp8_drop_small_second_order(vp8_blockd* block) {
  constexpr int kWorthItsTokens = 35;
  // With both steps at 35 or more, a single coefficient already reaches the sum. With a DC step of
  // 20, a lone DC of 1 rebuilds to 20 and is dropped, while a DC of 2 gives 40 and stays.
  if (block->dequant[0] >= kWorthItsTokens && block->dequant[1] >= kWorthItsTokens) return;
  int sum = 0;
  for (int i = 0; i < *block->eob; ++i) sum += std::abs(block->dqcoeff[kVp8ZigZag[i]]);
  if (sum >= kWorthItsTokens) return;
  // Levels, rebuilt values and end of block are cleared together, so that they keep describing the
  // same empty block.
  std::fill_n(block->qcoeff, 16, int16_t{0});
  std::fill_n(block->dqcoeff, 16, int16_t{0});
  *block->eob = 0;
}

}  // namespace OrvanRTC
