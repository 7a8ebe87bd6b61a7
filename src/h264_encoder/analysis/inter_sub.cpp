// Motion search in parts of 8x8 blocks.

#include "h264_encoder/analysis/analyse.h"
#include "h264_encoder/analysis/partition.h"
#include "h264_encoder/macroblock/prediction.h"

namespace OrvanRTC {
namespace {

// How an 8x8 block is divided: the size of its parts, their first 4x4 blocks, and the bits of the
// type.
struct Division {
  int size;
  int count;
  // Counted within the 8x8 block; users add 4 * i8 to get the index within the macroblock.
  uint8_t first[4];
  int bits;
};
// Indexed by the D_L0_ constants, so the order of entries has to follow their values.
constexpr Division kDivisions[4] = {{PIXEL_4x4, 4, {0, 1, 2, 3}, 5},
                                    {PIXEL_8x4, 2, {0, 2}, 3},
                                    {PIXEL_4x8, 2, {0, 1}, 3},
                                    {PIXEL_8x8, 1, {0}, 1}};

// Searches measure chroma only of whole 8x8 blocks, except with 4:4:4.
int ChromaCost(const h264_t* h, int i8, const Division& division, const h264_me_t* parts) {
  constexpr int kStride = 16;
  const h264_mb_t& mb = h->mb;
  const auto offset = [&mb](int x, int y, int stride) {
    return (x >> mb.chroma_h_shift) + (y >> mb.chroma_v_shift) * stride;
  };
  alignas(64) uint8_t buffer[kStride * 8];  // U on the left, V on the right
  for (int i = 0; i < division.count; ++i) {
    const int block = division.first[i];
    // Offsets are relative to the 8x8 block, not to the macroblock. With both shifts 1, block 3 at
    // (4, 4) in luma goes to (2, 2) in chroma, which is byte 34 for U and 42 for V.
    uint8_t* const u = buffer + offset(4 * h264_block_x[block], 4 * h264_block_y[block], kStride);
    h264_me_predict_chroma(h, parts[i], parts[i].mv[0], parts[i].mv[1], u, u + 8, kStride);
  }
  const auto metric = h->pixf.mbcmp[mb.luma2chroma_pixel[PIXEL_8x8]];
  // The source, unlike the buffer, holds the whole macroblock, so the place of the 8x8 block in it
  // has to be added.
  const int corner = offset(8 * (i8 & 1), 8 * (i8 >> 1), FENC_STRIDE);
  return metric(mb.pic.p_fenc[1] + corner, FENC_STRIDE, buffer, kStride) +
         metric(mb.pic.p_fenc[2] + corner, FENC_STRIDE, buffer + 8, kStride);
}

// Returns the cost of all parts.
int Search(h264_t* h, const h264_mb_analysis_t* a, int i8, const Division& division,
           const int16_t start[2], h264_me_t* parts) {
  // All parts share the reference of the 8x8 block, so its bits count once, however many parts
  // there are.
  int cost = a->me8x8[i8].i_ref_cost + division.bits * a->i_lambda;
  for (int i = 0; i < division.count; ++i) {
    const int block = 4 * i8 + division.first[i];
    h264_me_t* const m = &parts[i];
    h264_me_load(h, a, 0, a->me8x8[i8].i_ref, division.size, 4 * h264_block_x[block],
                 4 * h264_block_y[block], m);
    h264_mb_predict_mv(h, 0, block, h264_pixel_width[division.size] / 4, m->mvp);
    int16_t mvc[1][2];
    h264_copy_mv(mvc[0], start);
    // The comparison is the number of candidates: the first part gets one, the others none and
    // rely on their predictor.
    h264_me_search(h, m, mvc, i == 0);
    // The next part may be predicted from this vector, so it has to be cached within the loop.
    h264_mb_cache_mv(h, division.size, block, 0, m->mv);
    cost += m->cost;
  }
  const bool measured = !h->mb.b_chroma_me || h->mb.i_chroma_format == CHROMA_444;
  return measured ? cost : cost + ChromaCost(h, i8, division, parts);
}

}  // namespace

void h264_mb_analyse_inter_sub8x8(h264_t* h, h264_mb_analysis_t* a) {
  h->mb.i_partition = D_8x8;
  for (int i8 = 0; i8 < 4; ++i8) {
    // Starts from the undivided block, so me8x8 has to be searched and i_sub_partition[i8] has to
    // stand for 8x8 before the call.
    int best = a->me8x8[i8].cost;
    int16_t start[2];
    h264_copy_mv(start, a->me8x8[i8].mv);
    for (const int division : {D_L0_4x4, D_L0_8x4, D_L0_4x8}) {
      h264_me_t* const parts = a->me_sub[i8][division];
      const int cost = Search(h, a, i8, kDivisions[division], start, parts);
      a->i_cost_sub[i8][division] = cost;
      // Only where the smallest parts are worth it, the others are asked.
      if (division == D_L0_4x4) {
        // The two larger shapes start from the first 4x4 vector, even where the 4x4 division
        // itself didn't win.
        h264_copy_mv(start, parts[0].mv);
        // With a best of 300 and vector costs of 10 and 12, the other shapes are dropped from 322
        // on. Their i_cost_sub then isn't written.
        if (a->b_early_terminate && cost >= best + parts[1].cost_mv + parts[2].cost_mv) break;
      }
      if (cost >= best) continue;
      // i_cost8x8 is a sum over all four blocks, so it gets just the difference: from 300 to 280
      // it falls by 20.
      a->i_cost8x8 += cost - best;
      best = cost;
      a->i_sub_partition[i8] = static_cast<uint8_t>(division);
    }
    // The cache now holds vectors of the last division tried, which need not be the best. They are
    // replaced before the next 8x8 block is predicted from them.
    h264_mb_cache_mv_p8x8(h, *a, i8);
  }
}

// The parts returned point into the analysis itself, so changes to them are seen there, and they
// must not outlive it. The block indices come from the constant table and are relative to the 8x8
// block.
h264_block_parts_t h264_mb_parts8x8(h264_mb_analysis_t* a, int i8) {
  const int kind = a->i_sub_partition[i8];
  const Division& division = kDivisions[kind];
  return {kind == D_L0_8x8 ? &a->me8x8[i8] : a->me_sub[i8][kind], division.count, division.first};
}

void h264_mb_cache_mv_p8x8(h264_t* h, const h264_mb_analysis_t& a, int i8) {
  // The undivided block has its vector in me8x8 and not in me_sub, so it has to be told apart
  // here.
  const int kind = a.i_sub_partition[i8];
  const Division& division = kDivisions[kind];
  const h264_me_t* const parts = kind == D_L0_8x8 ? &a.me8x8[i8] : a.me_sub[i8][kind];
  for (int i = 0; i < division.count; ++i)
    h264_mb_cache_mv(h, division.size, 4 * i8 + division.first[i], 0, parts[i].mv);
}

}  // namespace OrvanRTC
