// Codes the macroblocks of a picture and filters its reconstruction one row behind.
#include "h264_encoder/stream/slice.h"

#include <algorithm>
#include <cstring>

#include "h264_encoder/analysis/analyse.h"
#include "h264_encoder/control/ratecontrol.h"
#include "h264_encoder/kernels/frame_planes.h"
#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/frames.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/stream/cabac_writer.h"
#include "h264_encoder/stream/cavlc_writer.h"
#include "h264_encoder/stream/nal.h"
#include "h264_encoder/stream/slice_header.h"

namespace OrvanRTC {
namespace {

// More than any macroblock takes.
constexpr size_t kMacroblockBytes = 2500;

// What a row changes in the encoder, to code it again.
struct Checkpoint {
  // Only the writer's state is kept, not the bytes behind it: a row coded again overwrites them.
  bs_t bs;
  int32_t i_skip_run;
  h264_cabac_t cabac;
  uint8_t last_byte;  // A carry may have changed it.
  h264_frame_stat_t stat;
  int32_t i_last_qp;
  int32_t i_last_dqp;
  int32_t i_mb_prev_xy;
};

// Runs once per row, before its first macroblock. Restore must put back the same fields, so a new
// piece of state that coding a row changes has to go into both.
void Save(const h264_t* h, Checkpoint* checkpoint) {
  checkpoint->bs = h->out.bs;
  checkpoint->i_skip_run = h->out.i_skip_run;
  if (h->pps.b_cabac) {
    checkpoint->cabac = h->cabac;
    // On the first row this byte belongs to the slice header, which StartSlice writes before the
    // CABAC encoder starts.
    checkpoint->last_byte = h->cabac.p[-1];
  }
  checkpoint->stat = h->stat.frame;
  checkpoint->i_last_qp = h->mb.i_last_qp;
  checkpoint->i_last_dqp = h->mb.i_last_dqp;
  checkpoint->i_mb_prev_xy = h->mb.i_mb_prev_xy;
}

void Restore(h264_t* h, const Checkpoint& checkpoint) {
  h->out.bs = checkpoint.bs;
  h->out.i_skip_run = checkpoint.i_skip_run;
  if (h->pps.b_cabac) {
    h->cabac = checkpoint.cabac;
    h->cabac.p[-1] = checkpoint.last_byte;
  }
  h->stat.frame = checkpoint.stat;
  h->mb.i_last_qp = checkpoint.i_last_qp;
  h->mb.i_last_dqp = checkpoint.i_last_dqp;
  h->mb.i_mb_prev_xy = checkpoint.i_mb_prev_xy;
}

// Pictures that nobody predicts from are filtered only for somebody who looks.
bool IsDeblocked(const h264_t* h) {
  // The value 1 turns the filter off for the whole slice in H.264.
  return h->sh.i_disable_deblocking_filter_idc != 1 &&
         (h->fdec->b_kept_as_ref || h->param.b_full_recon);
}

void DeblockRow(h264_t* h, int mb_y) {
  const h264_deblock_slice_t slice = {
      .loopf = &h->loopf,
      .disable_deblocking_filter_idc = h->sh.i_disable_deblocking_filter_idc,
      .alpha_c0_offset = h->sh.i_alpha_c0_offset,
      .beta_offset = h->sh.i_beta_offset,
      .chroma_qp_index_offset = h->pps.i_chroma_qp_index_offset,
      .chroma_format = 1,
      .chroma_qp_table = h->chroma_qp_table,
  };
  const h264_frame_t* const fdec = h->fdec;
  // Chroma is interleaved in the second plane, so the third is null with stride 0.
  const h264_deblock_frame_t frame = {
      .plane = {fdec->plane[0], fdec->plane[1], nullptr},
      .stride = {fdec->i_stride[0], fdec->i_stride[1], 0},
      .mb_width = h->mb.i_mb_width,
      .mb_stride = h->mb.i_mb_stride,
      .type = h->mb.type,
      .qp = h->mb.qp,
      .cbp = h->mb.cbp,
      .partition = h->mb.partition,
      .transform_size = h->mb.mb_transform_size,
      .slice_table = h->mb.slice_table,
  };
  // Strengths are kept for two rows, chosen by parity: row 4 uses slot 0 and row 5 slot 1. A row
  // must therefore be filtered before the row two below it is coded.
  h264_frame_deblock_row(slice, frame, &h->mc, h->deblock_strength[mb_y & 1], mb_y);
}

void FilterRow(h264_t* h, int mb_y) {
  h264_frame_t* const fdec = h->fdec;
  if (IsDeblocked(h)) DeblockRow(h, mb_y);
  // The padding and the filtered planes below serve prediction from this picture, so other
  // pictures stop here.
  if (!fdec->b_kept_as_ref) return;

  const bool last = mb_y == h->mb.i_mb_height - 1;
  // Comes after deblocking, so that the padding repeats the final pixels and not the unfiltered
  // ones.
  h264_frame_expand_border(h, fdec, mb_y);
  h264_filter_frame_t planes = {};
  std::copy_n(fdec->filtered, 4, planes.plane[0].filtered);
  planes.plane[0].stride = fdec->i_stride[0];
  planes.plane[0].width = fdec->i_width[0];
  planes.planes = 1;
  planes.lines = fdec->i_lines[0];
  planes.scratch = reinterpret_cast<int16_t*>(h->scratch_buffer);
  h264_frame_filter(&h->mc, planes, mb_y, last);
  h264_frame_expand_border_filtered(h, fdec, mb_y, last);
}

void CountMacroblock(h264_t* h) {
  h264_frame_stat_t& stat = h->stat.frame;
  const h264_mb_t& mb = h->mb;
  ++stat.i_mb_count[mb.i_type];
  // Adds 4 per inter macroblock, so five with the same partition add 20. Intra and skipped ones
  // have no partition to count.
  if (!is_intra(mb.i_type) && !is_skip(mb.i_type)) stat.i_mb_partition[mb.i_partition] += 4;
  stat.i_mb_count_8x8dct += mb.b_transform_8x8;
}

// CAVLC puts the number of skipped macroblocks before each coded one, even when it is 0: three
// skips and then a coded macroblock give ue(3), the next coded one ue(0), a single bit.
void WriteSkipRun(h264_t* h) {
  bs_write_ue(&h->out.bs, static_cast<uint32_t>(h->out.i_skip_run));
  h->out.i_skip_run = 0;
}

int WriteMacroblockCavlc(h264_t* h) {
  const int start = bs_pos(&h->out.bs);
  if (is_skip(h->mb.i_type)) {
    ++h->out.i_skip_run;
    // A skip costs nothing yet. The bits of its run are counted with the next coded macroblock,
    // because start is taken before WriteSkipRun.
    return 0;
  }
  if (h->sh.i_type != SLICE_TYPE_I) WriteSkipRun(h);
  h264_macroblock_write_cavlc(h);
  return bs_pos(&h->out.bs) - start;
}

int WriteMacroblockCabac(h264_t* h) {
  h264_cabac_t* const cb = &h->cabac;
  const int start = h264_cabac_pos(cb);
  // Tells the decoder that the slice did not end with the previous macroblock, hence not before
  // the first one. The flag that does end it comes from the flush in EndSlice.
  if (h->mb.i_mb_xy > h->sh.i_first_mb) h264_cabac_encode_terminal_fast(cb);
  const bool skip = is_skip(h->mb.i_type);
  if (h->sh.i_type != SLICE_TYPE_I) h264_cabac_mb_skip(h, skip);
  if (!skip) h264_macroblock_write_cabac(h, cb);
  return h264_cabac_pos(cb) - start;
}

// The size in bits is told to rate control. False when the row took too many bits and is to be
// coded again.
bool CodeRow(h264_t* h, int mb_y, bool strengths) {
  for (int mb_x = 0; mb_x < h->mb.i_mb_width; ++mb_x) {
    h264_macroblock_cache_load(h, mb_x, mb_y);
    h264_macroblock_analyse(h);
    h264_macroblock_encode(h);
    const int bits = h->pps.b_cabac ? WriteMacroblockCabac(h) : WriteMacroblockCavlc(h);
    h264_macroblock_cache_save(h);
    // Leaves in the middle of the row, with this macroblock already written and saved; the caller
    // must call Restore before it tries again.
    if (h264_ratecontrol_mb(h, bits) < 0) return false;
    CountMacroblock(h);
    if (strengths) h264_macroblock_deblock_strength(h);
  }
  return true;
}

void StartSlice(h264_t* h) {
  h264_slice_header_t* const sh = &h->sh;
  h264_mb_t& mb = h->mb;
  bs_t* const bs = &h->out.bs;
  h264_macroblock_thread_init(h);
  mb.i_mb_x = mb.i_mb_y = mb.i_mb_xy = 0;
  // Rate control may answer more than the standard's highest QP, which the header cannot carry.
  sh->i_qp = std::min(h264_ratecontrol_mb_qp(h), QP_MAX_SPEC);
  // The header holds the difference only: QP 30 with an initial 26 gives 4. It must be set before
  // the header is written.
  sh->i_qp_delta = sh->i_qp - h->pps.i_pic_init_qp;
  h264_slice_header_write(bs, sh, h->i_nal_ref_idc);
  if (h->pps.b_cabac) {
    bs_align_1(bs);
    h264_cabac_context_init(&h->cabac, sh->i_type, sh->i_qp, sh->i_cabac_init_idc);
    // From here CABAC writes straight into the buffer with its own pointer, and bs stands still
    // until EndSlice.
    h264_cabac_encode_init(&h->cabac, bs->p, bs->p_end);
  }
  h->out.i_skip_run = 0;
  // The first macroblock codes its QP as a change from the slice's.
  mb.i_last_qp = sh->i_qp;
  mb.i_last_dqp = 0;
}

void EndSlice(h264_t* h) {
  bs_t* const bs = &h->out.bs;
  if (h->pps.b_cabac) {
    h264_cabac_encode_flush(&h->cabac);
    // Hands the position back, so that bs_pos and the end of the NAL unit take in the CABAC bytes.
    bs->p = h->cabac.p;
  } else {
    // Skips at the very end have no coded macroblock after them to write their run.
    if (h->out.i_skip_run > 0) WriteSkipRun(h);
    bs_rbsp_trailing(bs);
  }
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
}

}  // namespace

int h264_slices_write(h264_t* h) {
  bs_t* const bs = &h->out.bs;
  h->stat.frame = {};
  // A picture 1920 pixels wide has 120 macroblocks in a row and asks for 300000 bytes.
  const size_t row_bytes = kMacroblockBytes * h->mb.i_mb_width;
  if (h264_bitstream_check_buffer(h, row_bytes) < 0) return -1;
  h264_nal_start(h, h->i_nal_type, h->i_nal_ref_idc);
  StartSlice(h);

  // The same test as in FilterRow, so strengths are computed just when DeblockRow will read them.
  const bool strengths = IsDeblocked(h);
  Checkpoint checkpoint = {};
  for (int mb_y = 0; mb_y < h->mb.i_mb_height; ++mb_y) {
    if (h264_bitstream_check_buffer(h, row_bytes) < 0) return -1;
    // Stands outside the retry loop, so coding a row again does not filter the row above twice.
    if (mb_y > 0) FilterRow(h, mb_y - 1);
    // Taken after the buffer check, since the checkpoint holds write pointers and must match the
    // buffer the row is coded into.
    Save(h, &checkpoint);
    // There is no limit here on the attempts: the loop ends when rate control accepts the row.
    while (!CodeRow(h, mb_y, strengths)) {
      Restore(h, checkpoint);
      ++h->stat.i_rows_again;
    }
  }
  EndSlice(h);
  if (h264_nal_end(h) < 0) return -1;
  // Whatever is neither texture nor motion. With 10000 bits written, 2 NAL units, 6000 texture and
  // 1500 motion bits this is 10000 + 80 - 7500 = 2580.
  h->stat.frame.i_misc_bits =
      bs_pos(bs) + h->out.i_nal * 40 - h->stat.frame.i_tex_bits - h->stat.frame.i_mv_bits;
  // No later row is left to trigger the filtering of the last one.
  FilterRow(h, h->mb.i_mb_height - 1);
  return 0;
}

int h264_encoder_frame_end(h264_t* h, h264_nal_t** pp_nal, int* pi_nal, h264_picture_t* pic_out) {
  const int size = h264_encoder_encapsulate_nals(h, 0);
  // On failure the caller's outputs stay untouched and the frame is not added to the totals.
  if (size < 0) return -1;
  *pp_nal = h->out.nal;
  *pi_nal = h->out.i_nal;

  h264_frame_t* const fenc = h->fenc;
  const h264_frame_t* const fdec = h->fdec;
  pic_out->i_type = fenc->i_type;
  pic_out->b_keyframe = fenc->b_keyframe;
  pic_out->i_pic_struct = fenc->i_pic_struct;
  pic_out->i_pts = fdec->i_pts;
  pic_out->i_dts = fdec->i_dts;
  pic_out->opaque = fenc->opaque;
  pic_out->img = {};
  pic_out->img.i_csp = H264_CSP_NV12;
  pic_out->img.i_plane = 2;
  for (int i = 0; i < 2; ++i) {
    pic_out->img.i_stride[i] = fdec->i_stride[i];
    // Points into the encoder's own frame instead of copying it, so the pixels last only until
    // that frame is reused. They are deblocked only where IsDeblocked allowed it.
    pic_out->img.plane[i] = fdec->plane[i];
  }

  h264_ratecontrol_end(h, size * 8);
  // Only now may fenc be given back, as its type and opaque value were read above.
  h264_frame_push_unused(h, fenc);
  h264_noise_reduction_update(h);
  AddToTotals(h, size);
  return size;
}

}  // namespace OrvanRTC
