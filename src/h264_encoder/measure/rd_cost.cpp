/*
 * Prices coding choices by trying them. The rate functions have the candidate encoded into the
 * macroblock's own buffers, compare p_fenc with p_fdec there, let the size counters price the
 * syntax, and add both up with lambda2. Each trial overwrites reconstruction, levels and flags in
 * h->mb, so a caller that wants to keep an earlier candidate has to save it or encode it again.
 * The whole macroblock is priced in plain units of error, its parts in 1/256 of them.
 */
#include "h264_encoder/measure/rd_cost.h"

#include <algorithm>
#include <cstdlib>

#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/measure/size.h"

namespace OrvanRTC {
namespace {

// One row is enough: the kernels get it with a stride of 0 and so read it again for each row of
// the block.
alignas(16) constexpr uint8_t kBlack[16] = {};

uint32_t Low(uint64_t sums) { return static_cast<uint32_t>(sums); }
uint32_t High(uint64_t sums) { return static_cast<uint32_t>(sums >> 32); }
int Difference(uint32_t a, uint32_t b) {
  return std::abs(static_cast<int>(a) - static_cast<int>(b));
}

// How busy a block is, without its brightness.
int Busyness(const h264_t* h, int i_pixel, const uint8_t* block, ptrdiff_t stride) {
  return h->pixf.satd[i_pixel](block, stride, kBlack, 0) -
         (h->pixf.sad[i_pixel](block, stride, kBlack, 0) >> 1);
}

// How much the block lost or won in detail. An eye sees blur sooner than noise.
int LostDetail(h264_t* h, int i_pixel, int x, int y, const uint8_t* fenc, const uint8_t* fdec) {
  h264_mb_pic_t& pic = h->mb.pic;
  if (i_pixel > PIXEL_8x8) {
    // Eight 8x4 blocks, eight 4x8 and sixteen 4x4.
    const int place = i_pixel == PIXEL_8x4   ? x / 8 + y / 2
                      : i_pixel == PIXEL_4x8 ? 8 + x / 4 + y / 2
                                             : 16 + x / 4 + y;
    // The source stays the same over many trials, so its value is kept, raised by one to let 0
    // mean "not measured yet". Nothing here clears the caches, so they have to be zeroed for each
    // new source macroblock. The slots don't overlap: an 8x4 block at (8, 4) gets 1 + 2 = 3, the
    // 4x4 block at (12, 12) gets 16 + 3 + 12 = 31.
    uint32_t& cached = pic.fenc_satd_cache[place];
    if (!cached) cached = static_cast<uint32_t>(Busyness(h, i_pixel, fenc, FENC_STRIDE)) + 1;
    return std::abs(Busyness(h, i_pixel, fdec, FDEC_STRIDE) - static_cast<int>(cached - 1));
  }
  // One 16x16 block, two 16x8, two 8x16 and four 8x8.
  constexpr uint8_t kFirst[4] = {0, 1, 3, 5};
  const int index = i_pixel == PIXEL_8x8 ? x / 8 + y / 4 : x / 8 + y / 8;
  // kFirst relies on the sizes being numbered from 16x16 down to 8x8. The 8x8 block at (8, 8) has
  // index 1 + 2 = 3 and takes slot 5 + 3 = 8, the last one.
  uint64_t& cached = pic.fenc_hadamard_cache[kFirst[i_pixel] + index];
  if (!cached) cached = h->pixf.hadamard_ac[i_pixel](fenc, FENC_STRIDE) + 1;
  const uint64_t source = cached - 1;
  const uint64_t rebuilt = h->pixf.hadamard_ac[i_pixel](fdec, FDEC_STRIDE);
  // Each result packs two sums into 64 bits. They are compared separately, so that a gain in one
  // can't hide a loss in the other.
  return (Difference(Low(rebuilt), Low(source)) + Difference(High(rebuilt), High(source))) >> 1;
}

int64_t LumaError(h264_t* h, int i_pixel, int x, int y) {
  const h264_mb_t& mb = h->mb;
  const uint8_t* const fenc = mb.pic.p_fenc[0] + y * FENC_STRIDE + x;
  const uint8_t* const fdec = mb.pic.p_fdec[0] + y * FDEC_STRIDE + x;
  int64_t error = h->pixf.ssd[i_pixel](fenc, FENC_STRIDE, fdec, FDEC_STRIDE);
  if (mb.i_psy_rd) {
    const int64_t lost = LostDetail(h, i_pixel, x, y, fenc, fdec);
    // Rounded fixed point with 8 fractional bits: lost 10, strength 256 and lambda 20 add (51200 +
    // 128) >> 8 = 200 to the error.
    error += (lost * mb.i_psy_rd * mb.i_psy_rd_lambda + 128) >> 8;
  }
  return error;
}

// For a block of luma.
int64_t ChromaError(const h264_t* h, int i_luma_pixel, int x, int y) {
  const h264_mb_pic_t& pic = h->mb.pic;
  // Size and position both change from luma to chroma samples; in 4:2:0 the block at (8, 8) is
  // found at (4, 4).
  const int i_pixel = h->mb.luma2chroma_pixel[i_luma_pixel];
  x >>= h->mb.chroma_h_shift;
  y >>= h->mb.chroma_v_shift;
  int64_t error = 0;
  for (int plane = 1; plane < 3; ++plane) {
    error += h->pixf.ssd[i_pixel](pic.p_fenc[plane] + y * FENC_STRIDE + x, FENC_STRIDE,
                                  pic.p_fdec[plane] + y * FDEC_STRIDE + x, FDEC_STRIDE);
  }
  return error;
}
int64_t WeightedChromaError(const h264_t* h, int i_luma_pixel, int x, int y) {
  // The weight is in 1/256: 256 leaves the error as it is, 128 turns 100 into 50.
  return (ChromaError(h, i_luma_pixel, x, y) * h->mb.i_chroma_lambda2_offset + 128) >> 8;
}
// Of planes that have the same modes and blocks as luma.
int64_t ChromaLikeLumaError(const h264_t* h, int i_pixel, int x, int y) {
  return h264_luma_planes(h) == 3 ? WeightedChromaError(h, i_pixel, x, y) : 0;
}

uint64_t Cost(int64_t error, int64_t size, int lambda2) {
  // Size is in 1/256 bit and lambda2 has 8 fractional bits, so their product is in 1/65536 and
  // loses 8 bits to match the shifted error. Error 100, 2 bits (512) and lambda2 2560 (10 for each
  // bit) give 25600 + 5120 = 30720, which is 120 * 256.
  return static_cast<uint64_t>((error << 8) + ((size * lambda2 + 128) >> 8));
}

// As the loop filter would.
void Deblock(h264_t* h) {
  h264_mb_t& mb = h->mb;
  // Filters the very samples that LumaError and ChromaError read, so it has to run after encoding
  // and before the error is taken.
  const h264_deblock_slice_t slice = {
      .loopf = &h->loopf,
      .disable_deblocking_filter_idc = h->sh.i_disable_deblocking_filter_idc,
      .alpha_c0_offset = h->sh.i_alpha_c0_offset,
      .beta_offset = h->sh.i_beta_offset,
      .chroma_qp_index_offset = h->pps.i_chroma_qp_index_offset,
      .chroma_format = mb.i_chroma_format,
      .chroma_qp_table = h->chroma_qp_table,
  };
  h264_macroblock_deblock(slice, {
                                     .fdec = {mb.pic.p_fdec[0], mb.pic.p_fdec[1], mb.pic.p_fdec[2]},
                                     .intra = is_intra(mb.i_type),
                                     .partition = mb.i_partition,
                                     .cbp_luma = mb.i_cbp_luma,
                                     .qp = mb.i_qp,
                                     .chroma_qp = mb.i_chroma_qp,
                                     .transform_8x8 = mb.b_transform_8x8 != 0,
                                     .b_slice = h->sh.i_type == SLICE_TYPE_B,
                                     .non_zero_count = mb.cache.non_zero_count,
                                     .ref = mb.cache.ref,
                                     .mv = mb.cache.mv,
                                     .strength = mb.cache.deblock_strength,
                                 });
}

}  // namespace

int h264_ssd_mb(h264_t* h) {
  // Summed in 64 bits and capped before the cast, so a huge error can't wrap into a small cost.
  return static_cast<int>(std::min<int64_t>(
      LumaError(h, PIXEL_16x16, 0, 0) + WeightedChromaError(h, PIXEL_16x16, 0, 0), COST_MAX));
}

int h264_rd_cost_mb(h264_t* h, int lambda2) {
  h264_mb_t& mb = h->mb;
  // Kept because encoding may change both, for instance into a skip. They are put back only after
  // the size is known, since the skip test and the count must see what was really coded.
  const int32_t b_transform_8x8 = mb.b_transform_8x8;
  const int32_t i_type = mb.i_type;
  h264_macroblock_encode(h);
  if (mb.b_deblock_rdo) Deblock(h);
  const int64_t error = h264_ssd_mb(h);
  // A skip is priced at one bit, without asking the writers.
  const int64_t size = is_skip(mb.i_type) ? 256 : h264_macroblock_size(h);
  mb.b_transform_8x8 = b_transform_8x8;
  mb.i_type = i_type;
  // The shift by 16 removes both fractions, so the result is in whole units: error 100, size 512
  // and lambda2 2560 give 120.
  return static_cast<int>(std::min<int64_t>(error + ((size * lambda2 + 32768) >> 16), COST_MAX));
}

uint64_t h264_rd_cost_part(h264_t* h, int lambda2, int i8, int i_pixel) {
  // Coded flags of an earlier trial would otherwise stay set and be counted with this one.
  h->mb.i_cbp_luma = 0;
  h264_macroblock_encode_p8x8(h, i8);
  // Blocks are numbered row by row, two to a row: a 16x8 partition also covers the right
  // neighbour, an 8x16 one the block below.
  if (i_pixel == PIXEL_16x8) h264_macroblock_encode_p8x8(h, i8 + 1);
  if (i_pixel == PIXEL_8x16) h264_macroblock_encode_p8x8(h, i8 + 2);
  const int x = 8 * (i8 & 1);
  const int y = 8 * (i8 >> 1);
  const int64_t error = LumaError(h, i_pixel, x, y) + WeightedChromaError(h, i_pixel, x, y);
  return Cost(error, h264_partition_size(h, i8, i_pixel), lambda2);
}

uint64_t h264_rd_cost_subpart(h264_t* h, int lambda2, int block, int i_pixel) {
  h264_macroblock_encode_p4x4(h, block);
  if (i_pixel == PIXEL_8x4) h264_macroblock_encode_p4x4(h, block + 1);
  if (i_pixel == PIXEL_4x8) h264_macroblock_encode_p4x4(h, block + 2);
  const int x = 4 * h264_block_x[block];
  const int y = 4 * h264_block_y[block];
  return Cost(LumaError(h, i_pixel, x, y) + ChromaLikeLumaError(h, i_pixel, x, y),
              h264_subpartition_size(h, block, i_pixel), lambda2);
}

uint64_t h264_rd_cost_i8x8(h264_t* h, int lambda2, int i8, int mode, uint8_t* edge) {
  h264_mb_t& mb = h->mb;
  // Only this block's flag is dropped, as the others belong to blocks already chosen: for i8 = 2,
  // 1111 becomes 1011 in binary. The 8x8 transform stays switched on after the call.
  mb.i_cbp_luma &= ~(1 << i8);
  mb.b_transform_8x8 = 1;
  for (int plane = 0; plane < h264_luma_planes(h); ++plane)
    h264_mb_encode_i8x8(h, 4 * plane + i8, mode, edge + H264_EDGE_SIZE * plane, true);
  const int x = 8 * (i8 & 1);
  const int y = 8 * (i8 >> 1);
  return Cost(LumaError(h, PIXEL_8x8, x, y) + ChromaLikeLumaError(h, PIXEL_8x8, x, y),
              h264_i8x8_size(h, i8, mode), lambda2);
}

uint64_t h264_rd_cost_i4x4(h264_t* h, int lambda2, int block, int mode) {
  // With three planes coded like luma, each has its own sixteen blocks: block 5 of plane 2 is
  // number 37.
  for (int plane = 0; plane < h264_luma_planes(h); ++plane)
    h264_mb_encode_i4x4(h, 16 * plane + block, mode, true);
  const int x = 4 * h264_block_x[block];
  const int y = 4 * h264_block_y[block];
  return Cost(LumaError(h, PIXEL_4x4, x, y) + ChromaLikeLumaError(h, PIXEL_4x4, x, y),
              h264_i4x4_size(h, block, mode), lambda2);
}

uint64_t h264_rd_cost_chroma(h264_t* h, int lambda2, int mode, bool code) {
  if (code) h264_mb_encode_chroma(h, false);
  // Has to be set before the size is counted, which reads the mode from h, and it stays set
  // afterwards. The error is taken without the chroma weight here.
  h->mb.i_chroma_pred_mode = mode;
  return Cost(ChromaError(h, PIXEL_16x16, 0, 0), h264_chroma_size(h), lambda2);
}

}  // namespace OrvanRTC
