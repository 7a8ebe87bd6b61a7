// Codes the macroblocks of a picture and filters its reconstruction one row behind.
#include "h264_encoder/control/slice.h"

#include <algorithm>

#include "h264_encoder/analysis/analyse.h"
#include "h264_encoder/control/ratecontrol.h"
#include "h264_encoder/control/sei.h"
#include "h264_encoder/control/slice_header.h"
#include "h264_encoder/macroblock/cabac_writer.h"
#include "h264_encoder/macroblock/cavlc_writer.h"
#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/frames.h"
#include "h264_encoder/macroblock/half_samples.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/residual_range.h"
#include "h264_encoder/measure/quality.h"
#include "h264_encoder/stream/nal.h"

namespace OrvanRTC {
namespace {

// More than any macroblock takes.
size_t MacroblockBytes(const h264_t* h) {
  // WriteSlice multiplies this by the width and asks for that much room before a slice and before
  // each row. A row of 80 macroblocks in 4:2:0 comes to 200000 bytes.
  return h->mb.i_chroma_format == CHROMA_420 ? 2500 : 5000;
}

// What a row changes in the encoder, to code it again.
struct Checkpoint {
  bs_t bs;
  // Skipped macroblocks counted so far but not yet written. Without it, a run that crosses the
  // checkpoint would come out too long.
  int32_t i_skip_run;
  h264_cabac_t cabac;
  uint8_t last_byte;  // A carry may have changed it.
  h264_frame_stat_t stat;
  int32_t i_last_qp;
  int32_t i_last_dqp;
  int32_t i_mb_prev_xy;
  int32_t i_row_bits;  // Rate control's sums, for going back by less than a row.
  int32_t i_qpa_aq;
};

// Call it before the macroblock is coded. The sums of rate control are left out, since only
// SaveSums fills those in.
void Save(const h264_t* h, Checkpoint* checkpoint) {
  checkpoint->bs = h->out.bs;
  checkpoint->i_skip_run = h->out.i_skip_run;
  if (h->pps.b_cabac) {
    checkpoint->cabac = h->cabac;
    checkpoint->last_byte = h->cabac.p[-1];
  }
  checkpoint->stat = h->stat.frame;
  checkpoint->i_last_qp = h->mb.i_last_qp;
  checkpoint->i_last_dqp = h->mb.i_last_dqp;
  checkpoint->i_mb_prev_xy = h->mb.i_mb_prev_xy;
}

// Going back by the one macroblock just coded needs no sums, because h264_ratecontrol_mb has not
// been told of it yet. Going back to an earlier one in the row does.
void SaveSums(const h264_t* h, int mb_y, Checkpoint* checkpoint) {
  checkpoint->i_row_bits = h->fdec->i_row_bits[mb_y];
  checkpoint->i_qpa_aq = h->rc->qpa_aq;
}

// Bytes written since the checkpoint stay in the buffer and are overwritten from the old position
// on. Only the writers, counters and predictors return. The arrays that h264_macroblock_cache_save
// fills are not undone here.
void Restore(h264_t* h, const Checkpoint& checkpoint) {
  h->out.bs = checkpoint.bs;
  h->out.i_skip_run = checkpoint.i_skip_run;
  if (h->pps.b_cabac) {
    h->cabac = checkpoint.cabac;
    // The coder must be back first, as p[-1] is the byte before the saved position and not before
    // the present one.
    h->cabac.p[-1] = checkpoint.last_byte;
  }
  h->stat.frame = checkpoint.stat;
  h->mb.i_last_qp = checkpoint.i_last_qp;
  h->mb.i_last_dqp = checkpoint.i_last_dqp;
  h->mb.i_mb_prev_xy = checkpoint.i_mb_prev_xy;
}

void RestoreSums(h264_t* h, int mb_y, const Checkpoint& checkpoint) {
  h->fdec->i_row_bits[mb_y] = checkpoint.i_row_bits;
  h->rc->qpa_aq = checkpoint.i_qpa_aq;
}

// Pictures that nobody predicts from are filtered only for somebody who looks.
bool IsDeblocked(const h264_t* h) {
  const h264_param_t& param = h->param;
  const bool looked_at =
      param.b_full_recon || h->i_dump_file >= 0 || param.analyse.b_psnr || param.analyse.b_ssim;
  // PictureWriter asks the same question to decide whether strengths are worked out, so the two
  // must agree: filtering a row without them would use stale values.
  return h->sh.i_disable_deblocking_filter_idc != 1 && (h->fdec->b_kept_as_ref || looked_at);
}

void DeblockRow(h264_t* h, int mb_y) {
  const h264_deblock_slice_t slice = {
      .loopf = &h->loopf,
      .disable_deblocking_filter_idc = h->sh.i_disable_deblocking_filter_idc,
      .alpha_c0_offset = h->sh.i_alpha_c0_offset,
      .beta_offset = h->sh.i_beta_offset,
      .chroma_qp_index_offset = h->pps.i_chroma_qp_index_offset,
      .chroma_format = h->mb.i_chroma_format,
      .chroma_qp_table = h->chroma_qp_table,
  };
  const h264_frame_t* const fdec = h->fdec;
  const h264_deblock_frame_t frame = {
      .plane = {fdec->plane[0], fdec->plane[1], fdec->plane[2]},
      .stride = {fdec->i_stride[0], fdec->i_stride[1], fdec->i_stride[2]},
      .mb_width = h->mb.i_mb_width,
      .mb_stride = h->mb.i_mb_stride,
      .type = h->mb.type,
      .qp = h->mb.qp,
      .cbp = h->mb.cbp,
      .partition = h->mb.partition,
      .transform_size = h->mb.mb_transform_size,
      .slice_table = h->mb.slice_table,
  };
  // Two rows of strengths, chosen by parity, are enough. Row 4 is filtered when row 5 begins,
  // before row 6 needs its place.
  h264_frame_deblock_row(slice, frame, &h->mc, h->deblock_strength[mb_y & 1], mb_y);
}

// The order matters: the border and the half samples are made from the row after it was deblocked.
// A picture that is not kept as a reference needs neither.
void FilterRow(h264_t* h, int mb_y) {
  h264_frame_t* const fdec = h->fdec;
  if (IsDeblocked(h)) DeblockRow(h, mb_y);
  if (!fdec->b_kept_as_ref) return;

  h264_frame_expand_border(h, fdec, mb_y);
  h264_half_samples_filter_row(h, fdec, mb_y);
}

void CountMacroblock(h264_t* h) {
  h264_frame_stat_t& stat = h->stat.frame;
  const h264_mb_t& mb = h->mb;
  ++stat.i_mb_count[mb.i_type];
  if (!is_intra(mb.i_type) && !is_skip(mb.i_type)) stat.i_mb_partition[mb.i_partition] += 4;
  stat.i_mb_count_8x8dct += mb.b_transform_8x8;
  for (int list = 0; list < 2; ++list) {
    // With a single reference there is nothing to choose, so nothing is counted. Otherwise each
    // 8x8 block counts once per list, by its first 4x4 block, and a negative index means that the
    // list is not used.
    for (int i8 = 0; mb.pic.i_fref[list] > 1 && !is_intra(mb.i_type) && i8 < 4; ++i8) {
      const int ref = mb.cache.ref[list][h264_scan8[4 * i8]];
      if (ref >= 0) ++stat.i_mb_count_ref[list][ref];
    }
  }
}

void WriteSkipRun(h264_t* h) {
  bs_write_ue(&h->out.bs, static_cast<uint32_t>(h->out.i_skip_run));
  h->out.i_skip_run = 0;
}

// Returns the bits taken. A skipped macroblock costs 0 here, and its share falls to the next coded
// one: after three skips that one writes the run 3 as 00100 and bears those 5 bits.
int WriteMacroblockCavlc(h264_t* h) {
  const int start = bs_pos(&h->out.bs);
  if (is_skip(h->mb.i_type)) {
    ++h->out.i_skip_run;
    return 0;
  }
  if (h->sh.i_type != SLICE_TYPE_I) WriteSkipRun(h);
  h264_macroblock_write_cavlc(h);
  return bs_pos(&h->out.bs) - start;
}

int WriteMacroblockCabac(h264_t* h) {
  h264_cabac_t* const cb = &h->cabac;
  const int start = h264_cabac_pos(cb);
  // Says that the slice did not end with the macroblock before. Written this late, it lets
  // WriteSlice decide after coding a macroblock whether the slice goes on. The flush in EndSlice
  // gives the opposite answer for the last one.
  if (h->mb.i_mb_xy > h->sh.i_first_mb) h264_cabac_encode_terminal_fast(cb);
  const bool skip = is_skip(h->mb.i_type);
  if (h->sh.i_type != SLICE_TYPE_I) h264_cabac_mb_skip(h, skip);
  if (!skip) h264_macroblock_write_cabac(h, cb);
  return h264_cabac_pos(cb) - start;
}

void StartSlice(h264_t* h, int slice, int first) {
  h264_slice_header_t* const sh = &h->sh;
  h264_mb_t& mb = h->mb;
  bs_t* const bs = &h->out.bs;
  h264_macroblock_thread_init(h);
  sh->i_first_mb = first;
  mb.i_slice = slice;
  mb.i_mb_x = first % mb.i_mb_width;
  mb.i_mb_y = first / mb.i_mb_width;
  mb.i_mb_xy = first;
  // Rate control may ask for more than the standard's highest QP, which the slice header can't
  // carry.
  sh->i_qp = std::min(h264_ratecontrol_mb_qp(h), QP_MAX_SPEC);
  sh->i_qp_delta = sh->i_qp - h->pps.i_pic_init_qp;
  h264_slice_header_write(bs, sh, h->i_nal_ref_idc);
  if (h->pps.b_cabac) {
    // The arithmetic code starts on a whole byte, filled up with 1 bits. The contexts depend on
    // the slice's type and QP, so both must be settled before.
    bs_align_1(bs);
    h264_cabac_context_init(&h->cabac, sh->i_type, sh->i_qp, sh->i_cabac_init_idc);
    h264_cabac_encode_init(&h->cabac, bs->p, bs->p_end);
  }
  h->out.i_skip_run = 0;
  // The first macroblock codes its QP as a difference from the slice's.
  mb.i_last_qp = sh->i_qp;
  mb.i_last_dqp = 0;
}

void EndSlice(h264_t* h) {
  bs_t* const bs = &h->out.bs;
  if (h->pps.b_cabac) {
    h264_cabac_encode_flush(&h->cabac);
    // The arithmetic coder wrote into the same buffer behind the bit writer's back, so the writer
    // has to catch up.
    bs->p = h->cabac.p;
  } else {
    // Skips at the end have no coded macroblock after them that would write their run.
    if (h->out.i_skip_run > 0) WriteSkipRun(h);
    bs_rbsp_trailing(bs);
  }
}

// Tells when a slice has more bytes than may be sent at once.
class SizeLimit {
 public:
  // Build it only after the unit was started, since it counts from that unit's payload.
  explicit SizeLimit(const h264_t* h) : h_(*h) {
    const h264_param_t& param = h->param;
    if (param.i_slice_max_size == 0) return;
    const bool short_code = param.b_annexb && h->out.i_nal > 0;
    // Start code, header, the end of the arithmetic code, and one more escaped byte.
    const int overhead = 11 - short_code + (h->pps.b_cabac ? 1 : 0);
    // With a limit of 1200, Annex B, CABAC and an earlier unit in the picture, the overhead is 11
    // and 1189 bytes remain. The least is 1, because 0 stands for no limit.
    budget_ = std::max(param.i_slice_max_size - overhead, 1);
    counted_ = h->out.nal[h->out.i_nal].p_payload;
  }

  // Each call looks only at bytes that came since the last one. Two zeros followed by a byte below
  // 4 get an escape byte between them, which lowers the budget by one.
  bool Exceeded() {
    if (budget_ == 0) return false;
    const h264_cabac_t& cb = h_.cabac;
    const uint8_t* const end = h_.pps.b_cabac ? cb.p : h_.out.bs.p;
    // Bytes that will be escaped take one more.
    for (; counted_ + 2 < end; ++counted_)
      budget_ -= !counted_[0] && !counted_[1] && counted_[2] < 4;
    // Bytes not in the buffer yet: those the arithmetic coder holds back for a carry, or the skip
    // run still to be written. A run of 7 takes 7 bits, which counts as 2 bytes.
    const int pending =
        h_.pps.b_cabac ? cb.i_bytes_outstanding + 2 : bs_size_ue(h_.out.i_skip_run) / 8 + 2;
    return end - h_.out.nal[h_.out.i_nal].p_payload + pending > budget_;
  }

 private:
  const h264_t& h_;
  ptrdiff_t budget_ = 0;  // 0: no limit
  const uint8_t* counted_ = nullptr;
};

// Lives for one whole picture, since the count of started rows must outlast a slice: slices may
// begin in the middle of a row.
class PictureWriter {
 public:
  explicit PictureWriter(h264_t* h) : h_(h), strengths_(IsDeblocked(h)) {}

  // Returns the first macroblock of the next slice, or -1 when memory is short.
  int WriteSlice(int slice, int first);

 private:
  int LastMacroblock(int slice, int first) const;
  // With at most 4 slices, slice 3 gets false. It then runs to the end of the picture and ignores
  // the limits on size and macroblocks.
  bool MayStartAnother(int slice) const {
    return h_->param.i_slice_count_max == 0 || slice + 1 < h_->param.i_slice_count_max;
  }
  // Before a row is coded for the first time.
  void StartRow(int mb_y);
  void CodeMacroblock(int xy);

  h264_t* const h_;
  const bool strengths_;
  int rows_started_ = 0;
};

int PictureWriter::LastMacroblock(int slice, int first) const {
  const h264_param_t& param = h_->param;
  const int last = h_->mb.i_mb_count - 1;
  if (!MayStartAnother(slice)) return last;
  if (param.i_slice_max_mbs) {
    const int left = last + 1 - first;
    if (left <= param.i_slice_max_mbs) return last;
    // Shortens this slice if the rest would be too small. With at most 100, at least 30 and 110
    // left from macroblock 0, the remainder is 10, so the slice ends at 79 and leaves 30.
    const int remainder = left - param.i_slice_max_mbs;
    return first + param.i_slice_max_mbs - 1 - std::max(param.i_slice_min_mbs - remainder, 0);
  }
  if (param.i_slice_count) {
    // Rounds to the nearest row. 45 rows in 4 slices end after rows 11, 23, 34 and 45. The clamp
    // gives every slice at least one macroblock, even with more slices than rows.
    const int row =
        (h_->mb.i_mb_height * (slice + 1) + param.i_slice_count / 2) / param.i_slice_count;
    return std::clamp(row * h_->mb.i_mb_width - 1, first, last);
  }
  return last;
}

void PictureWriter::StartRow(int mb_y) {
  // A row may begin more than once, when it is coded again or when a slice is cut at its first
  // macroblock. Filtering works in place, so the row above must not go through it twice.
  if (mb_y < rows_started_) return;
  rows_started_ = mb_y + 1;
  if (mb_y > 0) FilterRow(h_, mb_y - 1);
}

void PictureWriter::CodeMacroblock(int xy) {
  h264_macroblock_cache_load(h_, xy % h_->mb.i_mb_width, xy / h_->mb.i_mb_width);
  h264_macroblock_analyse(h_, h264_ratecontrol_mb_qp(h_));
  h264_macroblock_encode(h_);
  if (h_->pps.i_cqm_preset == H264_CQM_FLAT || h_->mb.b_lossless) return;
  // Finer steps come closer to the source, whose own residual always fits.
  h264_mb_t& mb = h_->mb;
  // Only needed with scaling matrices that are not flat. QP 8 goes to 5, 2 and 0 until the
  // residual fits.
  while (mb.i_qp > 0 && !is_skip(mb.i_type) && mb.i_type != I_PCM && !h264_residual_fits(h_)) {
    mb.i_qp = std::max(mb.i_qp - 3, 0);
    mb.i_chroma_qp = h_->chroma_qp_table[mb.i_qp];
    // The shortcuts set for the first attempt are cleared before encoding again.
    mb.b_skip_mc = 0;
    mb.i_skip_intra = 0;
    h264_macroblock_encode(h_);
  }
}

int PictureWriter::WriteSlice(int slice, int first) {
  const int width = h_->mb.i_mb_width;
  const size_t row_bytes = MacroblockBytes(h_) * width;
  if (h264_bitstream_check_buffer(h_, row_bytes) < 0) return -1;
  h264_nal_start(h_, h_->i_nal_type, h_->i_nal_ref_idc);
  StartSlice(h_, slice, first);

  const int last = LastMacroblock(slice, first);
  SizeLimit limit(h_);
  bool limited = h_->param.i_slice_max_size && MayStartAnother(slice);
  Checkpoint row = {};
  Checkpoint macroblock = {};
  // The last slice may have to begin here, in the last row, lest it be too short.
  const int latest_start = h_->mb.i_mb_count - std::max(h_->param.i_slice_min_mbs, 1);
  // With 3600 macroblocks and at least 50 in a slice, this is the state before macroblock 3550. If
  // the limit is passed later, the slice goes back there and leaves exactly 50.
  Checkpoint shortest_rest = {};
  int next = first;
  while (next <= last) {
    if (next % width == 0) {
      if (h264_bitstream_check_buffer(h_, row_bytes) < 0) return -1;
      StartRow(next / width);
      Save(h_, &row);
    }
    if (limited) Save(h_, &macroblock);
    if (limited && next == latest_start) {
      shortest_rest = macroblock;
      SaveSums(h_, next / width, &shortest_rest);
    }
    CodeMacroblock(next);
    const int bits = h_->pps.b_cabac ? WriteMacroblockCabac(h_) : WriteMacroblockCavlc(h_);
    const bool full = limited && limit.Exceeded();
    // Everything from latest_start on is taken back, which may be many macroblocks, so rate
    // control's sums have to return too.
    if (full && next > latest_start && latest_start > first) {
      Restore(h_, shortest_rest);
      RestoreSums(h_, latest_start / width, shortest_rest);
      next = latest_start;
      break;
    }
    if (full && next > latest_start && next > first) {
      limited = false;  // Both limits can't be kept.
    } else if (full && next > first) {
      // The macroblock that went over the limit is taken out and becomes the first of the next
      // slice. One that is too big all by itself stays, and the slice ends after it.
      Restore(h_, macroblock);
      break;
    }
    // Saved only now, so that a macroblock just taken out leaves nothing behind for its neighbours
    // or for rate control.
    h264_macroblock_cache_save(h_);
    if (h264_ratecontrol_mb(h_, bits) < 0) {
      // The row took too much.
      Restore(h_, row);
      ++h_->stat.i_rows_again;
      // Back to the row's first macroblock: at width 80, 3599 becomes 3520. The loop then takes
      // fresh checkpoints.
      next -= next % width;
      continue;
    }
    CountMacroblock(h_);
    if (strengths_) h264_macroblock_deblock_strength(h_);
    ++next;
    if (full && limited) break;
  }
  EndSlice(h_);
  return h264_nal_end(h_) < 0 ? -1 : next;
}

void AddToTotals(h264_t* h, int size) {
  h264_stat_t& stat = h->stat;
  const int type = h->sh.i_type;
  ++stat.i_frame_count[type];
  stat.i_frame_size[type] += size;
  for (int i = 0; i < H264_MB_TYPES; ++i) stat.i_mb_count[type][i] += stat.frame.i_mb_count[i];
  for (int i = 0; i < H264_MB_PARTITIONS; ++i)
    stat.i_mb_partition[type][i] += stat.frame.i_mb_partition[i];
  stat.i_mb_count_8x8dct[type] += stat.frame.i_mb_count_8x8dct;
  for (int list = 0; list < 2; ++list) {
    for (int i = 0; i < H264_REF_MAX; ++i)
      stat.i_mb_count_ref[type][list][i] += stat.frame.i_mb_count_ref[list][i];
  }
  if (type != SLICE_TYPE_B) return;
  // The latest pictures count most.
  const bool many = stat.i_direct_score[0] + stat.i_direct_score[1] > h->mb.i_mb_count;
  for (int i = 0; i < 2; ++i) {
    // Scores of 4000 and 1000 in a picture of 3600 macroblocks shrink to 3600 and 900 before the
    // new ones are added. The test is made once, so both shrink or neither does.
    if (many) stat.i_direct_score[i] = stat.i_direct_score[i] * 9 / 10;
    stat.i_direct_score[i] += stat.frame.i_direct_score[i];
  }
}

// Units of bytes that nobody reads. Returns their size, or -1.
int FillUp(h264_t* h, int filler) {
  const h264_param_t& param = h->param;
  // What a unit costs beyond its filler bytes, so that its whole size can be matched to the
  // request.
  const int overhead = 6 - param.b_annexb;
  // No unit is too short to be one.
  constexpr int kLeastLimit = 32;
  const int most = param.i_slice_max_size >= kLeastLimit ? param.i_slice_max_size : INT32_MAX;
  int filled = 0;
  while (filler > 0) {
    // With a limit of 1200, an overhead of 5 and 1203 bytes wanted, this unit takes 1193 and
    // measures 1198. The 5 left over make an empty unit. A request smaller than the overhead is
    // overshot.
    int bytes = std::max(filler - overhead, 0);
    if (filler > most) {
      // Leaves enough for the next one.
      bytes = most - overhead - std::max(overhead - (filler - most), 0);
    }
    if (h264_bitstream_check_buffer(h, bytes + 32) < 0) return -1;
    // The picture's own units are already encapsulated, so only those from here on may be.
    const int first = h->out.i_nal;
    h264_nal_start(h, NAL_FILLER, NAL_PRIORITY_DISPOSABLE);
    h264_filler_write(&h->out.bs, bytes);
    if (h264_nal_end(h) < 0) return -1;
    const int size = h264_encoder_encapsulate_nals(h, first);
    if (size < 0) return -1;
    filled += size;
    filler -= size;
  }
  return filled;
}

}  // namespace

int h264_slices_write(h264_t* h) {
  h->stat.frame = {};
  PictureWriter writer(h);
  for (int slice = 0, next = 0; next < h->mb.i_mb_count; ++slice) {
    next = writer.WriteSlice(slice, next);
    if (next < 0) return -1;
  }
  // Whatever is neither residual nor motion, with 40 bits added for each unit.
  h->stat.frame.i_misc_bits =
      bs_pos(&h->out.bs) + h->out.i_nal * 40 - h->stat.frame.i_tex_bits - h->stat.frame.i_mv_bits;
  // No later row begins that would set off the filtering of the last one.
  FilterRow(h, h->mb.i_mb_height - 1);
  return 0;
}

int h264_encoder_frame_end(h264_t* h, h264_nal_t** pp_nal, int* pi_nal, h264_picture_t* pic_out) {
  const int size = h264_encoder_encapsulate_nals(h, 0);
  if (size < 0) return -1;
  h264_frame_t* const fenc = h->fenc;
  const h264_frame_t* const fdec = h->fdec;
  pic_out->i_type = fenc->i_type;
  pic_out->b_keyframe = fenc->b_keyframe;
  pic_out->i_pic_struct = fenc->i_pic_struct;
  pic_out->i_pts = fdec->i_pts;
  pic_out->i_dts = fdec->i_dts;
  pic_out->opaque = fenc->opaque;
  pic_out->prop = {};
  pic_out->img = {};
  constexpr int32_t kLayouts[3] = {H264_CSP_NV12, H264_CSP_NV16, H264_CSP_I444};
  // Relies on the three chroma formats being numbered in a row from CHROMA_420.
  pic_out->img.i_csp = kLayouts[h->mb.i_chroma_format - CHROMA_420];
  pic_out->img.i_plane = fdec->i_plane;
  for (int i = 0; i < fdec->i_plane; ++i) {
    pic_out->img.i_stride[i] = fdec->i_stride[i];
    // The caller gets pointers into the encoder's own reconstruction and no copy of the samples.
    pic_out->img.plane[i] = fdec->plane[i];
  }

  h264_measure_quality(h, &pic_out->prop);
  h264_frame_dump(h);
  const int filler = h264_ratecontrol_end(h, size * 8);
  if (filler < 0) return -1;
  pic_out->hrd_timing = fenc->hrd_timing;
  // The constant plus what the picture's average QP lies above qp_novbv: 23 with 30 against 28
  // gives 25.
  pic_out->prop.f_crf_avg = h->param.rc.f_rf_constant + fdec->f_qp_avg_rc - h->rc->qp_novbv;
  // The list of units is handed out only after this, because filling adds to it.
  const int filled = FillUp(h, filler);
  if (filled < 0) return -1;
  *pp_nal = h->out.nal;
  *pi_nal = h->out.i_nal;
  h264_frame_release_extras(fenc);
  // The source picture goes back for reuse, so everything needed from it must have been read
  // before.
  h264_frame_push_unused(h, fenc);
  h264_noise_reduction_update(h);
  // The totals leave out the filler, while the returned size includes it.
  AddToTotals(h, size);
  return size + filled;
}

}  // namespace OrvanRTC
