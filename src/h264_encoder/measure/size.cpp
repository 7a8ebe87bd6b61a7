/*
 * Finds sizes by running the syntax writers with a counter in place of the stream. Each function
 * picks the arithmetic or the variable-length branch by pps.b_cabac, makes a fresh counter, sends
 * it the elements that depend on the choice being tried, and returns its sum. Levels, modes,
 * vectors and coded flags are read from h, so the candidate has to be encoded and described there
 * first. Elements left out of a count make it fit only for comparison with counts of the same
 * kind.
 */
#include "h264_encoder/measure/size.h"

#include "h264_encoder/macroblock/cabac_syntax.h"
#include "h264_encoder/macroblock/cavlc_syntax.h"
#include "h264_encoder/macroblock/counters.h"

namespace OrvanRTC {
namespace {

// Calls for each 8x8 block of the partition.
template <typename Function>
void ForQuadrants(int i8, int i_pixel, Function function) {
  // A 16x8 partition at 2 visits blocks 2 and 3, an 8x16 one at 1 visits 1 and 3.
  function(i8);
  if (i_pixel == PIXEL_16x8) function(i8 + 1);
  if (i_pixel == PIXEL_8x16) function(i8 + 2);
}

// Calls for the chroma blocks under an 8x8 block of luma.
template <typename Function>
void ForChromaBlocks(const h264_mb_t& mb, int i8, Function function) {
  // Chroma is half as wide here, so each row holds one 4x4 block under the quadrant in each plane.
  // In 4:2:0 there is one such row, in 4:2:2 there are two: i8 = 3 gives index 3 in the first
  // case, 5 and 7 in the second.
  const int rows = 2 >> mb.chroma_v_shift;
  for (int plane = 1; plane < 3; ++plane) {
    for (int row = (i8 >> 1) * rows; row < (i8 >> 1) * rows + rows; ++row)
      function(h264_chroma_block(plane, 2 * row + (i8 & 1)));
  }
}

}  // namespace

int64_t h264_macroblock_size(h264_t* h) {
  if (h->pps.b_cabac) {
    CabacCounter counter(h);
    // The order is that of the stream. It matters to the count as well, because each coded bin
    // changes the state that prices later ones.
    cabac::WritePrediction(h, &counter);
    cabac::WriteTexture(h, &counter);
    return counter.size();
  }
  CavlcCounter counter;
  cavlc::WritePrediction(h, &counter);
  cavlc::WriteTexture(h, &counter);
  return counter.size();
}

int64_t h264_partition_size(h264_t* h, int i8, int i_pixel) {
  const int planes = h264_luma_planes(h);
  const bool chroma = h->mb.i_cbp_chroma != 0;
  const bool both = h->sh.i_type == SLICE_TYPE_B;
  // P slices have list 0 only. In B slices the answer comes from i_sub_partition[i8] for every
  // partition size, so that entry must be set for 16x8 and 8x16 too. A direct block uses neither
  // list and is left with its residual.
  const auto uses = [&](int list) {
    return both ? h264_b_block_uses(h->mb.i_sub_partition[i8], list) : list == 0;
  };
  if (h->pps.b_cabac) {
    CabacCounter counter(h);
    // An 8x8 block of a P slice may be split further, so its type and all its vectors are counted
    // together and the loop over the lists is passed over.
    const bool sub = i_pixel == PIXEL_8x8 && !both;
    if (sub) {
      cabac::WritePSubType(&counter, h->mb.i_sub_partition[i8]);
      cabac::WriteSubVectors(h, &counter, i8);
    }
    for (int list = 0; list < 2; ++list) {
      if (sub || !uses(list)) continue;
      if (i_pixel == PIXEL_16x8) {
        // The template arguments are width and height in 4x4 blocks, and 4 * i8 is the first 4x4
        // block of the quadrant: 12 for i8 = 3.
        cabac::WriteVector<4, 2>(h, &counter, 4 * i8, list);
      } else if (i_pixel == PIXEL_8x16) {
        cabac::WriteVector<2, 4>(h, &counter, 4 * i8, list);
      } else {
        cabac::WriteVector<2, 2>(h, &counter, 4 * i8, list);
      }
    }
    ForQuadrants(i8, i_pixel, [&](int i) {
      for (int plane = 0; plane < planes; ++plane) cabac::WriteQuadrant(h, &counter, i, plane);
      if (!chroma) return;
      ForChromaBlocks(h->mb, i, [&](int block) {
        // The first coefficient is skipped, because chroma DCs are coded apart, for the whole
        // macroblock; they are not in this count.
        cabac::WriteBlock(h, &counter, DCT_CHROMA_AC, block, h->dct.luma4x4[block] + 1);
      });
    });
    return counter.size();
  }
  CavlcCounter counter;
  const bool sub = i_pixel == PIXEL_8x8 && !both;
  if (sub) {
    counter.Ue(cavlc::kSubTypes[h->mb.i_sub_partition[i8]]);
    cavlc::WriteSubVectors(h, &counter, i8);
  }
  for (int list = 0; list < 2; ++list) {
    if (!sub && uses(list))
      cavlc::WriteVector(h, &counter, 4 * i8, i_pixel == PIXEL_16x8 ? 4 : 2, list);
  }
  ForQuadrants(i8, i_pixel, [&](int i) {
    for (int plane = 0; plane < planes; ++plane) {
      // Variable-length coding has no 8x8 blocks: the levels must be spread over four 4x4 blocks
      // before the quadrant is counted.
      if (h->mb.b_transform_8x8) cavlc::SplitLargeBlock(h, 4 * plane + i);
      cavlc::WriteQuadrant(h, &counter, i, plane);
    }
    if (!chroma) return;
    ForChromaBlocks(h->mb, i, [&](int block) {
      // The column of the code table depends on how many coefficients the neighbours have, so
      // blocks must be visited in coding order, with the numbers of earlier ones already in the
      // cache.
      cavlc::WriteBlock(h, &counter, DCT_CHROMA_AC, block, cavlc::Column(h, block),
                        h->dct.luma4x4[block] + 1);
    });
  });
  return counter.size();
}

int64_t h264_subpartition_size(h264_t* h, int block, int i_pixel) {
  const int end = 16 * h264_luma_planes(h);
  // The distance to the second 4x4 block: 1 is the right neighbour, 2 the one below, 0 means there
  // is none. With three planes coded like luma, an 8x4 part at block 6 visits 6, 7, 22, 23, 38 and
  // 39.
  const int second = i_pixel == PIXEL_4x4 ? 0 : i_pixel == PIXEL_8x4 ? 1 : 2;
  const auto for_blocks = [&](auto function) {
    for (int i = block; i < end; i += 16) {
      function(i);
      if (second) function(i + second);
    }
  };
  if (h->pps.b_cabac) {
    CabacCounter counter(h);
    if (i_pixel == PIXEL_8x4) {
      cabac::WriteVector<2, 1>(h, &counter, block);
    } else if (i_pixel == PIXEL_4x8) {
      cabac::WriteVector<1, 2>(h, &counter, block);
    } else {
      cabac::WriteVector<1, 1>(h, &counter, block);
    }
    for_blocks([&](int i) {
      // i / 16 is the plane. Arithmetic coding keeps separate contexts for each plane, whereas the
      // variable-length branch uses the luma category for all of them.
      cabac::WriteBlock(h, &counter, h264_plane_category(DCT_LUMA_4x4, i / 16), i,
                        h->dct.luma4x4[i]);
    });
    return counter.size();
  }
  CavlcCounter counter;
  cavlc::WriteVector(h, &counter, block, i_pixel == PIXEL_8x4 ? 2 : 1);
  for_blocks([&](int i) {
    cavlc::WriteBlock(h, &counter, DCT_LUMA_4x4, i, cavlc::Column(h, i), h->dct.luma4x4[i]);
  });
  return counter.size();
}

int64_t h264_i8x8_size(h264_t* h, int i8, int mode) {
  const int predicted = h264_mb_predict_intra4x4_mode(h, 4 * i8);
  const int planes = h264_luma_planes(h);
  if (h->pps.b_cabac) {
    CabacCounter counter(h);
    cabac::WriteIntraMode(&counter, predicted, h264_mb_pred_mode4x4_fix(mode));
    // The coded block pattern is part of this count, unlike in h264_i4x4_size, so the flag of i8
    // must already reflect the trial.
    cabac::WriteCodedLuma(h, &counter);
    for (int plane = 0; plane < planes; ++plane) cabac::WriteQuadrant(h, &counter, i8, plane);
    return counter.size();
  }
  CavlcCounter counter;
  cavlc::WriteIntraMode(&counter, predicted, h264_mb_pred_mode4x4_fix(mode));
  cavlc::WriteCodedBlocks(h->mb, &counter, true);
  for (int plane = 0; plane < planes; ++plane) {
    cavlc::SplitLargeBlock(h, 4 * plane + i8);
    cavlc::WriteQuadrant(h, &counter, i8, plane);
  }
  return counter.size();
}

int64_t h264_i4x4_size(h264_t* h, int block, int mode) {
  // A mode equal to the predicted one is cheaper to code, so the neighbours' modes must be final
  // in the cache before this is called.
  const int predicted = h264_mb_predict_intra4x4_mode(h, block);
  const int end = 16 * h264_luma_planes(h);
  if (h->pps.b_cabac) {
    CabacCounter counter(h);
    cabac::WriteIntraMode(&counter, predicted, h264_mb_pred_mode4x4_fix(mode));
    for (int i = block; i < end; i += 16) {
      cabac::WriteBlock(h, &counter, h264_plane_category(DCT_LUMA_4x4, i / 16), i,
                        h->dct.luma4x4[i]);
    }
    return counter.size();
  }
  CavlcCounter counter;
  cavlc::WriteIntraMode(&counter, predicted, h264_mb_pred_mode4x4_fix(mode));
  for (int i = block; i < end; i += 16)
    cavlc::WriteBlock(h, &counter, DCT_LUMA_4x4, i, cavlc::Column(h, i), h->dct.luma4x4[i]);
  return counter.size();
}

int64_t h264_chroma_size(h264_t* h) {
  if (h->pps.b_cabac) {
    CabacCounter counter(h);
    cabac::WriteChromaMode(h, &counter);
    cabac::WriteCodedChroma(h, &counter);
    cabac::WriteChroma(h, &counter);
    return counter.size();
  }
  CavlcCounter counter;
  // The coded block pattern isn't counted in this branch: there a single code covers luma and
  // chroma together, while arithmetic coding has bins for chroma alone.
  counter.Ue(h264_mb_chroma_pred_mode_fix[h->mb.i_chroma_pred_mode]);
  cavlc::WriteChroma(h, &counter);
  return counter.size();
}

}  // namespace OrvanRTC
