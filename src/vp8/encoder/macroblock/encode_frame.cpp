/*
 * Codes a frame macroblock by macroblock: a mode is picked, the prediction and residual are coded,
 * the tokens are written and the result is rebuilt in the new frame buffer. vp8_encode_frame
 * prepares quantiser, costs and context, then runs the rows itself or hands them to threads, and a
 * RowEncoder takes one row from left to right. Rows share cpi but write to their own slice of
 * tokens and their own map entries, while counters gather in the macroblock record.
 * InitFrameContext has to come before the rows, which build on the record, and SetSegmentTreeProbs
 * after them, as it reads the summed counts.
 */
#include "vp8/encoder/macroblock/encode_frame.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "vp8/common/vp8_prediction.h"
#include "vp8/common/vp8_quant.h"
#include "vp8/encoder/macroblock/encode_macroblock.h"
#include "vp8/encoder/macroblock/encoder_threads.h"
#include "vp8/encoder/macroblock/quantize.h"
#include "vp8/encoder/macroblock/structural_tuning.h"
#include "vp8/encoder/search/mode_decision.h"
#include "vp8/encoder/stream/frame_probabilities.h"
#include "vp8/encoder/stream/tokenize.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

constexpr int kRealTime = 2;  // compressor speed
constexpr uint8_t kRefreshSegment = 1;

bool IsStill(const vp8_mode_info& info) {
  return info.mode == ZEROMV && info.ref_frame == LAST_FRAME;
}

// Where a single reference is allowed, fixed probabilities replace the stored ones, so that its
// branch costs next to nothing: 255 for last makes the last frame cheap, while 1 for last and 255
// for golden do so for golden.
void SetReferenceCosts(vp8_comp* cpi) {
  int last = cpi->prob_last, golden = cpi->prob_golden;
  const bool layered = cpi->config.number_of_layers > 1;
  if (cpi->reference_flags == VP8_LAST_FLAG) {
    last = 255;
    golden = 128;
  } else if (layered && cpi->reference_flags == VP8_GOLDEN_FLAG) {
    last = 1;
    golden = 255;
  } else if (layered && cpi->reference_flags == VP8_ALTREF_FLAG) {
    // Low values for both make "not last" and then "not golden" the cheap branches, which lead to
    // the alternate reference.
    last = golden = 1;
  }
  vp8_calc_ref_frame_costs(cpi->mb.reference_costs, cpi->prob_intra, last, golden);
}

// Sets the record to the start of the frame. It may run twice for a frame, so it has to set again
// whatever an earlier pass moved or counted.
void InitFrameContext(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  vp8_macroblock& x = cpi->mb;
  vp8_macroblockd& xd = x.xd;
  x.activity_zbin = 0;
  xd.mode_info_context = cm.mode_info;
  xd.mode_info_stride = cm.mode_info_stride;
  xd.frame_type = cm.frame_type;
  if (cm.frame_type == VP8_KEY_FRAME) vp8_init_mbmode_probs(&cm);
  x.src = *cpi->Source;
  xd.pre = cm.yv12_fb[cm.lst_fb_idx];
  xd.dst = cm.yv12_fb[cm.new_fb_idx];
  vp8_setup_intra_recon(&cm.yv12_fb[cm.new_fb_idx]);
  vp8_build_block_offsets(&x);
  // The first row has no neighbours above, so its coefficient contexts start at zero; later rows
  // find what the row before them left.
  std::memset(cm.above_context, 0, cm.mb_cols * sizeof(*cm.above_context));
  SetReferenceCosts(cpi);
  x.statistics = {};
}

// Turns the segment counts into the three probabilities of the tree: first 0 and 1 against 2 and
// 3, then within each pair. Counts of 60, 20, 15 and 5 give 80 * 255 / 100 = 204, then 60 * 255 /
// 80 = 191 and 15 * 255 / 20 = 191.
void SetSegmentTreeProbs(vp8_comp* cpi) {
  vp8_macroblockd& xd = cpi->mb.xd;
  if (!xd.segmentation_enabled || !xd.update_mb_segmentation_map) return;
  const uint32_t* const s = cpi->mb.statistics.segment;
  const auto share = [](uint64_t part, uint64_t whole) {
    // A part of zero still gives 1, as a probability of 0 can't be coded, and an empty pair gives
    // 255.
    return static_cast<uint8_t>(whole ? std::max<uint64_t>(part * 255 / whole, 1) : 255);
  };
  xd.segment_tree_probs[0] = share(s[0] + s[1], uint64_t{s[0]} + s[1] + s[2] + s[3]);
  xd.segment_tree_probs[1] = share(s[0], s[0] + s[1]);
  xd.segment_tree_probs[2] = share(s[2], s[2] + s[3]);
}

// Codes one macroblock after the other of a row.
class RowEncoder {
 public:
  RowEncoder(vp8_comp* cpi, vp8_macroblock* x, int mb_row)
      : cpi_(*cpi), cm_(cpi->common), x_(*x), xd_(x->xd), mb_row_(mb_row) {}

  void Run() {
    const int columns = cm_.mb_cols;
    vp8_token_list& tokens = cpi_.tplist[mb_row_];
    // Each row has room for its full number of tokens, so rows can write at the same time. With 40
    // columns, row 2 starts 80 macroblocks into the buffer.
    tokens.start = token_ =
        cpi_.tok + static_cast<size_t>(mb_row_) * columns * kVp8MacroblockTokens;
    // Lives on the stack for this row; the pointer to it is cleared before Run returns.
    vp8_entropy_context left = {};
    xd_.left_context = &left;
    xd_.up_available = mb_row_ > 0;
    // Edges are in eighths of a sample, 16 * 8 = 128 to a macroblock, whereas the search limits
    // below are in whole samples and reach one macroblock beyond the frame. Row 3 gives -384 here
    // and -64 for mv_row_min.
    xd_.mb_to_top_edge = -128 * mb_row_;
    xd_.mb_to_bottom_edge = 128 * (cm_.mb_rows - 1 - mb_row_);
    x_.mv_row_min = -(mb_row_ * 16 + 16);
    x_.mv_row_max = (cm_.mb_rows - 1 - mb_row_) * 16 + 16;
    for (int column = 0; column < columns; ++column) {
      if (column % cpi_.sync_range == 0) vp8_wait_for_row_above(&cpi_, mb_row_, column);
      StartMacroblock(column);
      CodeMacroblock(column);
      ++x_.statistics.segment[xd_.mode_info_context->segment_id];
      // Comes after the macroblock is rebuilt, because the row below may read it as soon as this
      // is out.
      vp8_report_progress(&cpi_, mb_row_, column + 1);
    }
    tokens.stop = token_;
    xd_.left_context = nullptr;

    const yv12_buffer_config& frame = cm_.yv12_fb[cm_.new_fb_idx];
    // The dst pointers still stand at the last macroblock, so these are the first samples past the
    // right edge.
    vp8_extend_mb_row(&frame, xd_.dst.y_buffer + 16, xd_.dst.u_buffer + 8, xd_.dst.v_buffer + 8);
    // The reports in the loop end at the number of columns. The last macroblocks of the row below
    // ask for one more and so wait until the border has been extended.
    vp8_report_progress(&cpi_, mb_row_, columns + cpi_.sync_range);
  }

 private:
  // Moves the planes' pointers and keeps the view's strides. The offsets come from the new frame's
  // strides, so a reference frame must have the same layout.
  void Place(yv12_buffer_config* view, const yv12_buffer_config& frame) const {
    view->y_buffer = frame.y_buffer + y_offset_;
    view->u_buffer = frame.u_buffer + uv_offset_;
    view->v_buffer = frame.v_buffer + uv_offset_;
  }

  void StartMacroblock(int column) {
    const yv12_buffer_config& frame = cm_.yv12_fb[cm_.new_fb_idx];
    y_offset_ = mb_row_ * 16 * frame.y_stride + column * 16;
    uv_offset_ = mb_row_ * 8 * frame.uv_stride + column * 8;
    Place(&xd_.dst, frame);
    const yv12_buffer_config& source = *cpi_.Source;
    x_.src.y_buffer =
        source.y_buffer + static_cast<ptrdiff_t>(mb_row_) * 16 * source.y_stride + column * 16;
    const ptrdiff_t uv = static_cast<ptrdiff_t>(mb_row_) * 8 * source.uv_stride + column * 8;
    x_.src.u_buffer = source.u_buffer + uv;
    x_.src.v_buffer = source.v_buffer + uv;
    // Luma is compared and subtracted from this packed copy, 16 bytes to a row.
    vp8_kernels.copy_mem16x16(x_.src.y_buffer, x_.src.y_stride, x_.source_luma, 16);

    xd_.left_available = column > 0;
    xd_.mb_to_left_edge = -128 * column;
    xd_.mb_to_right_edge = 128 * (cm_.mb_cols - 1 - column);
    x_.mv_col_min = -(column * 16 + 16);
    x_.mv_col_max = (cm_.mb_cols - 1 - column) * 16 + 16;

    macroblock_ = mb_row_ * cm_.mb_cols + column;
    // Mode info has a stride of its own, so this index can differ from macroblock_, which counts
    // plain columns.
    const int info = mb_row_ * cm_.mode_info_stride + column;
    xd_.mode_info_context = cm_.mode_info + info;
    x_.partition_info = cpi_.partition_info + info;
    xd_.above_context = cm_.above_context + column;
    x_.activity_ptr = cpi_.mb_activity_map + macroblock_;
    x_.active_ptr = cpi_.active_map + macroblock_;

    // Starts again from the frame's values, so that nothing set for the macroblock before carries
    // over.
    x_.rdmult = cpi_.rdmult;
    x_.rddiv = cpi_.rddiv;
    if (cpi_.config.tuning == kVp8TuneForStructure) vp8_activity_masking(&cpi_, &x_);
    const uint8_t segment = xd_.segmentation_enabled ? cpi_.segmentation_map[macroblock_] : 0;
    // Segment numbers index arrays of four, so a larger one in the map counts as 0. The quantiser
    // is loaded afterwards because it depends on this number.
    xd_.mode_info_context->segment_id = segment > 3 ? 0 : segment;
    if (xd_.segmentation_enabled) vp8_mb_init_quantizer(&cpi_, &x_, true);
  }

  // Key frames leave the token counts, the still counters and the refresh maps alone; layers above
  // the first update just the token counts.
  void CodeMacroblock(int column) {
    if (cm_.frame_type == VP8_KEY_FRAME) {
      x_.statistics.total_rate += EncodeIntra();
      return;
    }
    const vp8_token_record* const first_token = token_;
    x_.statistics.total_rate += EncodeInter(column);
    cpi_.token_counts[macroblock_] = static_cast<uint16_t>(token_ - first_token);
    if (cpi_.current_layer > 0) return;
    const vp8_mode_info& info = *xd_.mode_info_context;
    uint8_t& still_frames = cpi_.consec_zero_last[macroblock_];
    // Counts the frames in a row in which the macroblock stayed still, stopping at 255 rather than
    // wrapping to 0.
    still_frames = IsStill(info) ? static_cast<uint8_t>(std::min(still_frames + 1, 255)) : 0;
    if (cpi_.cyclic_refresh_enabled && xd_.segmentation_enabled) {
      cpi_.segmentation_map[macroblock_] = info.segment_id;
      // Refreshed macroblocks become -1 and those that moved become 1. One that moved and is now
      // still goes from 1 to 0, while a still one at -1 stays there.
      int8_t& state = cpi_.cyclic_refresh_map[macroblock_];
      if (info.segment_id) {
        state = -1;
      } else if (!IsStill(info)) {
        state = 1;
      } else if (state == 1) {
        state = 0;
      }
    }
  }

  int EncodeIntra() {
    const bool by_cost = cpi_.sf.RD && cpi_.compressor_speed != kRealTime;
    const int rate = by_cost ? vp8_rd_pick_intra_mode(&cpi_, &x_) : vp8_pick_intra_mode(&cpi_, &x_);
    if (cpi_.config.tuning == kVp8TuneForStructure) {
      vp8_adjust_activity_zbin(&cpi_, &x_);
      vp8_update_zbin_extra(&cpi_, &x_);
    }
    // The zero bins have to be set by now, since quantising happens in here.
    CodeIntra();
    Finish();
    return rate;
  }

  // With B_PRED the luma is rebuilt block by block while it is coded. Otherwise luma waits for
  // Finish, as chroma does in both cases.
  void CodeIntra() {
    const vp8_mode_info& info = *xd_.mode_info_context;
    if (info.mode == B_PRED) {
      vp8_encode_intra4x4_mby(&x_);
    } else {
      vp8_encode_intra16x16_mby(&x_);
    }
    vp8_encode_intra16x16_mbuv(&x_);
    ++x_.statistics.luma_mode[info.mode];
    ++x_.statistics.chroma_mode[info.uv_mode];
  }

  // The search by cost may use the fast quantiser without zero-bin boost; both settings are put
  // back before the macroblock is coded for good.
  int PickInterMode(int column) {
    if (!cpi_.sf.RD) {
      return vp8_pick_inter_mode(&cpi_, &x_, y_offset_, uv_offset_, mb_row_, column);
    }
    const bool boost_enabled = x_.zbin_mode_boost_enabled;
    if (cpi_.sf.fast_quantizer_for_pick) {
      x_.quantize_b = vp8_kernels.fast_quantize_b;
      x_.zbin_mode_boost_enabled = false;
    }
    const int rate = vp8_rd_pick_inter_mode(&cpi_, &x_, y_offset_, uv_offset_, mb_row_, column);
    // Without improved_quantizer, the quantiser the search used stays in place for the coding too.
    if (cpi_.sf.improved_quantizer) x_.quantize_b = vp8_kernels.regular_quantize_b;
    x_.zbin_mode_boost_enabled = boost_enabled;
    return rate;
  }

  int EncodeInter(int column) {
    vp8_mode_info& info = *xd_.mode_info_context;
    // The search starts from neutral results, so that those of the macroblock before can't leak
    // into this one.
    x_.skip = false;
    x_.encode_breakout = xd_.segmentation_enabled ? cpi_.segment_encode_breakout[info.segment_id]
                                                  : cpi_.config.encode_breakout;
    x_.best_reference_frame = x_.best_zero_mv_reference_frame = INTRA_FRAME;
    x_.best_inter_mode = DC_PRED;
    x_.best_mv = {};
    x_.need_to_clamp_best_mv = false;

    const int rate = PickInterMode(column);
    if (cpi_.config.tuning == kVp8TuneForStructure) vp8_adjust_activity_zbin(&cpi_, &x_);
    // Only what stays where it is can be coded better bit by bit.
    if (xd_.segmentation_enabled && cpi_.cyclic_refresh_enabled && cpi_.current_layer == 0 &&
        info.segment_id == kRefreshSegment && !IsStill(info)) {
      // StartMacroblock loaded the quantiser for the refresh segment, so it is loaded again for
      // segment 0. CodeMacroblock then stores 0 in the map and marks the macroblock with 1.
      info.segment_id = 0;
      vp8_mb_init_quantizer(&cpi_, &x_, true);
    }
    BoostZeroBins(info);

    ++x_.statistics.reference[info.ref_frame];
    if (info.ref_frame == INTRA_FRAME) {
      CodeIntra();
    } else {
      const int slot = info.ref_frame == LAST_FRAME     ? cm_.lst_fb_idx
                       : info.ref_frame == GOLDEN_FRAME ? cm_.gld_fb_idx
                                                        : cm_.alt_fb_idx;
      Place(&xd_.pre, cm_.yv12_fb[slot]);
      // The prediction is the final picture here: it goes straight into the frame, and neither
      // residual nor inverse transform follows.
      if (x_.skip) {
        vp8_build_inter16x16_predictors_mb(&xd_, xd_.dst.y_buffer, xd_.dst.u_buffer,
                                           xd_.dst.v_buffer, xd_.dst.y_stride, xd_.dst.uv_stride);
        LeaveAsPredicted();
        return rate;
      }
      vp8_encode_inter16x16(&x_);
    }
    Finish();
    return rate;
  }

  // The boost depends on the chosen mode, so this can't run before the search.
  void BoostZeroBins(const vp8_mode_info& info) {
    if (x_.zbin_mode_boost_enabled) x_.zbin_mode_boost = vp8_zbin_boost_of(&cpi_, info);
    if (cpi_.sf.improved_quantizer) vp8_update_zbin_extra(&cpi_, &x_);
  }

  void LeaveAsPredicted() {
    xd_.mode_info_context->mb_skip_coeff = true;
    // Where the stream can flag macroblocks without coefficients, counting the flag and clearing
    // the contexts is enough. Otherwise tokens that say the blocks are empty have to be written.
    if (cm_.mb_no_coeff_skip) {
      ++x_.statistics.skip_true;
      vp8_clear_mb_contexts(&xd_);
    } else {
      vp8_stuff_mb(&x_, &token_);
    }
  }

  // Tokens come first, because the inverse transform overwrites quantised coefficients. B_PRED
  // luma is already rebuilt and must not be added twice.
  void Finish() {
    vp8_tokenize_mb(&cpi_, &x_, &token_);
    if (xd_.mode_info_context->mode != B_PRED) vp8_inverse_transform_mby(&xd_);
    vp8_inverse_transform_mbuv(&xd_);
  }

  vp8_comp& cpi_;
  vp8_common& cm_;
  vp8_macroblock& x_;
  vp8_macroblockd& xd_;
  const int mb_row_;
  int macroblock_ = 0;
  int y_offset_ = 0, uv_offset_ = 0;  // in frame buffers
  vp8_token_record* token_ = nullptr;
};

}  // namespace

void vp8_encode_mb_row(vp8_comp* cpi, vp8_macroblock* x, int mb_row) {
  RowEncoder(cpi, x, mb_row).Run();
}

void vp8_encode_frame(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  vp8_macroblock& x = cpi->mb;
  if (cpi->compressor_speed == kRealTime) {
    // A negative setting fixes the speed: -6 gives 6. Otherwise it is chosen anew for the frame.
    if (cpi->config.cpu_used < 0) {
      cpi->working_speed = -cpi->config.cpu_used;
    } else {
      vp8_auto_select_speed(cpi);
    }
  }
  vp8_choose_predictors(cm, &x.xd);
  x.xd.mode_info_context = cm.mode_info;
  vp8_frame_init_quantizer(cpi);
  vp8_initialize_rd_consts(cpi, &x, vp8_dc_quant(cm.base_qindex, cm.y1_dc_delta_q));
  vp8_initialize_me_consts(cpi, cm.base_qindex);
  if (cpi->config.tuning == kVp8TuneForStructure) {
    // Building the activity map needs a context too. The second call below puts pointers and
    // statistics back to the start before the rows are coded.
    InitFrameContext(cpi);
    vp8_build_activity_map(cpi);
  }
  InitFrameContext(cpi);
  if (cpi->threads) {
    vp8_encode_rows_in_threads(cpi);
  } else {
    for (int row = 0; row < cm.mb_rows; ++row) vp8_encode_mb_row(cpi, &x, row);
  }
  SetSegmentTreeProbs(cpi);
}

}  // namespace OrvanRTC
