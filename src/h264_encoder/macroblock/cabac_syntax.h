// Macroblocks as syntax elements of arithmetic coding: binarisation and the choice of contexts. For
// any coder: the one that writes, or one that only counts. It has bins with a context (Decide),
// signs of numbers, the bin that could end the slice but doesn't (EndBin), and Exp-Golomb codes of
// an order in bins without context.
#ifndef H264_ENCODER_MACROBLOCK_CABAC_SYNTAX_H_
#define H264_ENCODER_MACROBLOCK_CABAC_SYNTAX_H_

#include <algorithm>
#include <cstdlib>

#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"
#include "h264_encoder/stream/b_types.h"

namespace OrvanRTC::cabac {

// First context of each syntax element.
inline constexpr int kMbTypeI = 3;
inline constexpr int kMbSkipFlagP = 11;
inline constexpr int kMbTypeP = 14;
inline constexpr int kMbTypePIntra = 17;
inline constexpr int kSubMbTypeP = 21;
inline constexpr int kMbSkipFlagB = 24;
inline constexpr int kMbTypeB = 27;
inline constexpr int kMbTypeBIntra = 32;
inline constexpr int kSubMbTypeB = 36;
// Horizontal and vertical steps have seven contexts each, 40 to 46 and 47 to 53; WriteMvdComponent
// adds 0 to 6 to the first.
inline constexpr int kMvd[2] = {40, 47};
inline constexpr int kRefIdx = 54;
inline constexpr int kMbQpDelta = 60;
inline constexpr int kIntraChromaPredMode = 64;
inline constexpr int kPrevIntraPredModeFlag = 68;
inline constexpr int kRemIntraPredMode = 69;
inline constexpr int kCodedBlockPatternLuma = 73;
inline constexpr int kCodedBlockPatternChroma = 77;
inline constexpr int kTransformSize8x8Flag = 399;

// Of residual blocks, by category.
inline constexpr uint16_t kCodedBlockFlag[H264_BLOCK_CATEGORIES] = {
    85, 89, 93, 97, 101, 1012, 460, 464, 468, 1016, 472, 476, 480, 1020};
inline constexpr uint16_t kSignificant[H264_BLOCK_CATEGORIES] = {105, 120, 134, 149, 152, 402, 484,
                                                                 499, 513, 660, 528, 543, 557, 718};
inline constexpr uint16_t kLast[H264_BLOCK_CATEGORIES] = {166, 181, 195, 210, 213, 417, 572,
                                                          587, 601, 690, 616, 631, 645, 748};
inline constexpr uint16_t kLevel[H264_BLOCK_CATEGORIES] = {227, 237, 247, 257, 266, 426,  952,
                                                           962, 972, 708, 982, 992, 1002, 766};
// The 15s are AC blocks whose DC is sent in a block of its own, so callers pass their levels from
// the second one on.
inline constexpr uint8_t kCoefficients[H264_BLOCK_CATEGORIES] = {16, 15, 16, 4,  15, 64, 16,
                                                                 15, 16, 64, 16, 15, 16, 64};

// In 8x8 blocks several positions share a context.
inline constexpr uint8_t kSignificant8x8[63] = {
    0,  1,  2, 3, 4, 5,  5,  4,  4,  3, 3, 4,  4,  4,  5,  5,  4,  4,  4,  4,  3,
    3,  6,  7, 7, 7, 8,  9,  10, 9,  8, 7, 7,  6,  11, 12, 13, 11, 6,  7,  8,  9,
    14, 10, 9, 8, 6, 11, 12, 13, 11, 6, 9, 14, 10, 9,  11, 12, 13, 11, 14, 10, 12};
// There are 63 entries for 64 positions, as the last position never gets a flag: whoever arrives
// there without a last flag knows that it holds a level.
inline constexpr uint8_t kLast8x8[63] = {
    0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2,
    3, 3, 3, 3, 3, 3, 3, 3, 4, 4, 4, 4, 4, 4, 4, 4, 5, 5, 5, 5, 6, 6, 6, 6, 7, 7, 7, 7, 8, 8, 8};
// As in the eight DC of tall chroma. In all other blocks each has its own.
inline constexpr uint8_t kContextsDc422[7] = {0, 0, 1, 1, 2, 2, 2};
// Fifteen contexts are enough for 16 positions, for the same reason; the sixteenth entry is just
// filled with 0.
inline constexpr uint8_t kContextsInOrder[16] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14};

// How the positions of a block are told.
struct Positions {
  // Starts from what suits blocks of up to 16 levels, then replaces it for the two kinds that
  // share contexts.
  Positions(int category, int chroma_format)
      : count(kCoefficients[category]),
        significant(kContextsInOrder),
        last(kContextsInOrder),
        most_above_one(category == DCT_CHROMA_DC ? 8 : 9) {
    if (count == 64) {
      significant = kSignificant8x8;
      last = kLast8x8;
    } else if (category == DCT_CHROMA_DC && chroma_format == CHROMA_422) {
      // The table gives chroma DC four levels, as 4:2:0 has them; 4:2:2 has twice as many.
      count = 8;
      significant = last = kContextsDc422;
    }
  }

  int count;
  const uint8_t* significant;  // contexts, from the first of the category on
  const uint8_t* last;
  // Chroma DC stops at 8 because its contexts start at 257, and 257 + 9 would be 266, the first
  // one of chroma AC.
  int most_above_one;  // the last context of levels above one
};

// Which context a level takes follows from the levels before it: how many were 1 (states 0 to 3)
// and, once there was a larger one, how many of those (4 to 7).
inline constexpr uint8_t kLevelIsOne[8] = {1, 2, 3, 4, 0, 0, 0, 0};
inline constexpr uint8_t kLevelAboveOne[8] = {5, 5, 5, 5, 6, 7, 8, 9};
// Levels 1, 1, 3, 1, in the order they are coded, go through states 0, 1, 2 and 4: their first
// bins take contexts 1, 2, 3 and 0, and the rest of the 3 takes context 5. Once there was a level
// above one, ones no longer change the state.
inline constexpr uint8_t kAfterOne[8] = {1, 2, 3, 3, 4, 5, 6, 7};
inline constexpr uint8_t kAfterAboveOne[8] = {4, 4, 4, 4, 5, 6, 7, 7};

// Contexts of the bins: the first, then for luma AC, chroma, chroma AC, and both of the mode.
template <typename Coder>
void WriteIntraType(h264_t* h, Coder* cb, const int (&ctx)[6]) {
  const h264_mb_t& mb = h->mb;
  // Both kinds share this bin; the transform size flag, sent with the modes, tells them apart.
  if (mb.i_type == I_4x4 || mb.i_type == I_8x8) return cb->Decide(ctx[0], 0);
  cb->Decide(ctx[0], 1);
  if (mb.i_type == I_PCM) return;  // The arithmetic code ends here.
  // This bin tells the type from I_PCM, for which the flush that follows in the writer codes the
  // ending bin instead.
  cb->EndBin();
  // Luma AC is all or nothing here: one bin stands for the 16 blocks, and WriteLuma likewise tests
  // only whether the pattern is zero.
  cb->Decide(ctx[1], mb.i_cbp_luma != 0);
  cb->Decide(ctx[2], mb.i_cbp_chroma != 0);
  if (mb.i_cbp_chroma) cb->Decide(ctx[3], mb.i_cbp_chroma == 2);
  const int mode = h264_mb_pred_mode16x16_fix[mb.i_intra16x16_pred_mode];
  cb->Decide(ctx[4], mode >> 1);
  cb->Decide(ctx[5], mode & 1);
}

// Bins and their number, by the type's number; after them the prefix of intra types.
inline constexpr struct {
  // The low count bits are sent from the highest down: {5, 3} goes out as 1, 0, 1 and {48, 6} as
  // 1, 1, 0, 0, 0, 0.
  uint8_t bins, count;
} kBTypes[24] = {{0, 1},   {4, 3},   {5, 3},   {48, 6},  {49, 6},  {50, 6},  {51, 6},  {52, 6},
                 {53, 6},  {54, 6},  {55, 6},  {62, 6},  {112, 7}, {113, 7}, {114, 7}, {115, 7},
                 {116, 7}, {117, 7}, {118, 7}, {119, 7}, {120, 7}, {121, 7}, {63, 6},  {61, 6}};

// The number indexes kBTypes directly, so it must be below 24; the last entry is followed by the
// bins of WriteIntraType.
template <typename Coder>
void WriteBType(h264_t* h, Coder* cb, int number) {
  const h264_mb_t& mb = h->mb;
  // Neighbours that are missing, skipped or direct leave the context of the first bin as it is.
  const auto counts = [&mb](uint32_t bit, int type) {
    return (mb.i_neighbour & bit) && type != B_SKIP && type != B_DIRECT;
  };
  const int inc = counts(MB_LEFT, mb.i_mb_type_left) + counts(MB_TOP, mb.i_mb_type_top);
  const auto [bins, count] = kBTypes[number];
  // The third bin's context depends on the second bin. In codes of three bins that one is 0, in
  // the longer ones it is 1, so the count is enough to choose.
  const int ctx[7] = {kMbTypeB + inc, kMbTypeB + 3, count == 3 ? kMbTypeB + 5 : kMbTypeB + 4,
                      kMbTypeB + 5,   kMbTypeB + 5, kMbTypeB + 5,
                      kMbTypeB + 5};
  for (int i = 0; i < count; ++i) cb->Decide(ctx[i], (bins >> (count - 1 - i)) & 1);
}

// Takes numbers 0 to 3, which become 0, 100, 101 and 11000. The final bin is shared: it tells 2
// from 1 and is the closing 0 of 3.
template <typename Coder>
void WriteBSubType(Coder* cb, int number) {
  cb->Decide(kSubMbTypeB, number != 0);
  if (number == 0) return;
  cb->Decide(kSubMbTypeB + 1, number == 3);
  if (number == 3) {
    cb->Decide(kSubMbTypeB + 2, 0);
    cb->Decide(kSubMbTypeB + 3, 0);
  }
  cb->Decide(kSubMbTypeB + 3, number == 2);
}

template <typename Coder>
void WriteType(h264_t* h, Coder* cb) {
  const h264_mb_t& mb = h->mb;
  if (h->sh.i_type == SLICE_TYPE_I) {
    const int inc = ((mb.i_neighbour & MB_LEFT) && mb.i_mb_type_left != I_4x4) +
                    ((mb.i_neighbour & MB_TOP) && mb.i_mb_type_top != I_4x4);
    constexpr int c = kMbTypeI;
    return WriteIntraType(h, cb, {c + inc, c + 3, c + 4, c + 5, c + 6, c + 7});
  }
  if (h->sh.i_type == SLICE_TYPE_B) {
    if (!is_intra(mb.i_type))
      return WriteBType(h, cb, h264_b_type_number(mb.i_type, mb.i_partition));
    WriteBType(h, cb, H264_B_8x8_NUMBER + 1);
    constexpr int c = kMbTypeBIntra;
    return WriteIntraType(h, cb, {c, c + 1, c + 2, c + 2, c + 3, c + 3});
  }
  if (is_intra(mb.i_type)) {
    // A first bin of 1 leads over to the intra types, while the P types below begin with 0.
    cb->Decide(kMbTypeP, 1);
    constexpr int c = kMbTypePIntra;
    return WriteIntraType(h, cb, {c, c + 1, c + 2, c + 2, c + 3, c + 3});
  }
  cb->Decide(kMbTypeP, 0);
  // With the leading 0, 16x16 becomes 000, P_8x8 001, 8x16 010 and 16x8 011. The second bin
  // decides which context the third one takes.
  const bool halves = mb.i_type == P_L0 && mb.i_partition != D_16x16;
  cb->Decide(kMbTypeP + 1, halves);
  if (halves) {
    cb->Decide(kMbTypeP + 3, mb.i_partition == D_16x8);
  } else {
    cb->Decide(kMbTypeP + 2, mb.i_type == P_8x8);
  }
}

// Intra macroblocks other than I_16x16 send this flag before their modes, inter ones after their
// coded block pattern, so no macroblock sends it twice.
template <typename Coder>
void WriteTransformSize(h264_t* h, Coder* cb) {
  cb->Decide(kTransformSize8x8Flag + h->mb.cache.i_neighbour_transform_size, h->mb.b_transform_8x8);
}

template <typename Coder>
void WriteIntraMode(Coder* cb, int predicted, int mode) {
  if (mode == predicted) return cb->Decide(kPrevIntraPredModeFlag, 1);
  cb->Decide(kPrevIntraPredModeFlag, 0);
  // The mode can't be the predicted one any more, so modes above it move down by one and the nine
  // modes fit three bins. With 2 predicted, mode 5 becomes 4.
  if (mode > predicted) --mode;
  // The lowest bit goes first: 4 is sent as 0, 0, 1.
  for (int bit = 0; bit < 3; ++bit) cb->Decide(kRemIntraPredMode, (mode >> bit) & 1);
}

template <typename Coder>
void WriteChromaMode(const h264_t* h, Coder* cb) {
  const h264_mb_t& mb = h->mb;
  const int mode = h264_mb_chroma_pred_mode_fix[mb.i_chroma_pred_mode];
  const int inc = ((mb.i_neighbour & MB_LEFT) && mb.chroma_pred_mode[mb.i_mb_left_xy]) +
                  ((mb.i_neighbour & MB_TOP) && mb.chroma_pred_mode[mb.i_mb_top_xy]);
  // Modes 0 to 3 become 0, 10, 110 and 111; the largest needs no 0 at its end. Only the first bin
  // looks at the neighbours.
  cb->Decide(kIntraChromaPredMode + inc, mode > 0);
  if (mode > 0) cb->Decide(kIntraChromaPredMode + 3, mode > 1);
  if (mode > 1) cb->Decide(kIntraChromaPredMode + 3, mode > 2);
}

template <typename Coder>
void WriteIntraModes(h264_t* h, Coder* cb) {
  const h264_mb_t& mb = h->mb;
  if (mb.i_type != I_16x16) {
    if (h->pps.b_transform_8x8_mode) WriteTransformSize(h, cb);
    // With I_8x8 a mode holds for four 4x4 blocks, so just blocks 0, 4, 8 and 12 are visited.
    for (int block = 0; block < 16; block += mb.i_type == I_8x8 ? 4 : 1) {
      const int mode = mb.cache.intra4x4_pred_mode[h264_scan8[block]];
      WriteIntraMode(cb, h264_mb_predict_intra4x4_mode(h, block), h264_mb_pred_mode4x4_fix(mode));
    }
  }
  // With 4:4:4 the chroma planes are coded like luma and have no mode of their own.
  if (mb.i_chroma_format != CHROMA_444) WriteChromaMode(h, cb);
}

// The reference of the partition that starts at 4x4 block idx.
template <typename Coder>
void WriteReference(h264_t* h, Coder* cb, int idx, int list = 0) {
  const h264_mb_t& mb = h->mb;
  // With a single reference there is no choice to tell, and nothing is written.
  if (mb.pic.i_fref[list] <= 1) return;
  const int entry = h264_scan8[idx];
  const bool both = h->sh.i_type == SLICE_TYPE_B;
  // In B slices a direct neighbour doesn't count even if its reference is above 0, as that
  // reference was derived and not sent. The marks in skip have to be right before this runs;
  // WriteBReferences sets those of this macroblock.
  const auto counts = [&](int neighbour) {
    return mb.cache.ref[list][neighbour] > 0 && !(both && mb.cache.skip[neighbour]);
  };
  // Rows of the cache are eight entries wide, so entry - 1 is to the left and entry - 8 above.
  int ctx = counts(entry - 1) + 2 * counts(entry - 8);
  for (int ref = mb.cache.ref[list][entry]; ref > 0; --ref) {
    cb->Decide(kRefIdx + ctx, 1);
    // After the first bin, contexts 0 to 3 lead to 4, and 4 and 5 lead to 5. Reference 3 is thus
    // 1, 1, 1, 0 with the last three in 4, 5, 5.
    ctx = (ctx >> 2) + 4;
  }
  cb->Decide(kRefIdx + ctx, 0);
}

// neighbours: the magnitudes to the left and above, summed.
template <typename Coder>
void WriteMvdComponent(Coder* cb, int base, int neighbours, int difference) {
  constexpr int kPrefix = 9;
  // Sums up to 2 give 0, up to 32 give 1, larger ones 2. These three contexts serve the first bin
  // alone.
  const int inc = (neighbours > 2) + (neighbours > 32);
  const int size = std::abs(difference);
  const uint8_t ctx[kPrefix] = {static_cast<uint8_t>(inc), 3, 4, 5, 6, 6, 6, 6, 6};
  for (int i = 0; i < std::min(size, kPrefix); ++i) cb->Decide(base + ctx[i], 1);
  if (size < kPrefix) {
    cb->Decide(base + ctx[size], 0);
  } else {
    // Nine or more is nine bins of 1 without a closing 0, then the remainder. For -12 that is nine
    // ones, 3 as a code of order 3 (0011) and the sign.
    cb->Golomb(3, size - kPrefix);
  }
  // Zero has no sign, and a reader wouldn't expect one.
  if (size) cb->Sign(difference);
}

// The vector of the partition that starts at 4x4 block idx. width and height count such blocks.
template <int width, int height, typename Coder>
void WriteVector(h264_t* h, Coder* cb, int idx, int list = 0) {
  // Beyond this no context depends on it.
  constexpr int kLargestKept = 66;
  const int entry = h264_scan8[idx];
  int16_t mvp[2];
  // The prediction comes from vectors in the cache, where the macroblock's own vectors and
  // references must already stand.
  h264_mb_predict_mv(h, list, idx, width, mvp);
  const uint8_t(*const mvd)[2] = h->mb.cache.mvd[list];
  uint32_t kept = 0;
  for (int i = 0; i < 2; ++i) {
    const int difference = h->mb.cache.mv[list][entry][i] - mvp[i];
    // The magnitudes next to the partition must be those of blocks already written, which is why
    // partitions go in coding order.
    WriteMvdComponent(cb, kMvd[i], mvd[entry - 1][i] + mvd[entry - 8][i], difference);
    // The horizontal magnitude goes to the low byte, the vertical one to the next. The cap lets
    // each fit its byte, and 66 by itself is already beyond the threshold of 32.
    kept |= static_cast<uint32_t>(std::min(std::abs(difference), kLargestKept)) << (8 * i);
  }
  // Stored over the whole partition before the next vector is written, because that one may have
  // this partition to its left or above.
  h264_macroblock_cache_mvd<width, height>(h, h264_block_x[idx], h264_block_y[idx], list, kept);
}

// Sends the references of list 0 for all parts, then those of list 1. Parts that don't use a list
// are passed over.
template <typename Coder>
void WriteBReferences(h264_t* h, Coder* cb) {
  h264_mb_t& mb = h->mb;
  for (int i8 = 0; i8 < 4; ++i8) {
    // Marks are written for blocks that aren't direct too, so that none stays from an earlier
    // macroblock. This has to be finished before the first WriteReference, which reads the marks.
    const bool direct = mb.i_type == B_8x8 && mb.i_sub_partition[i8] == D_DIRECT_8x8;
    h264_macroblock_cache_rect<2, 2, 1>(&mb.cache.skip[h264_scan8[4 * i8]], direct);
  }
  for (int list = 0; list < 2; ++list) {
    if (mb.i_type == B_8x8) {
      for (int i8 = 0; i8 < 4; ++i8) {
        if (h264_b_block_uses(mb.i_sub_partition[i8], list)) WriteReference(h, cb, 4 * i8, list);
      }
      continue;
    }
    for (int half = 0; half < (mb.i_partition == D_16x16 ? 1 : 2); ++half) {
      // In the order of 4x4 blocks, the lower half starts at block 8 and the right half at block
      // 4.
      if (h264_b_half_uses(mb.i_type, half, list))
        WriteReference(h, cb, mb.i_partition == D_16x8 ? 8 * half : 4 * half, list);
    }
  }
}

template <typename Coder>
void WriteBVectors(h264_t* h, Coder* cb) {
  const h264_mb_t& mb = h->mb;
  // What has no difference counts as one of zero.
  for (int list = 0; list < 2; ++list) h264_macroblock_cache_mvd<4, 4>(h, 0, 0, list, 0);
  // The return comes after the clearing, so that a direct macroblock also leaves zeros for its
  // neighbours.
  if (mb.i_type == B_DIRECT) return;
  if (mb.i_type == B_8x8) {
    // The four types come before the first reference, and the references before the first vector;
    // a reader needs the types to know which of them follow.
    for (int i8 = 0; i8 < 4; ++i8)
      WriteBSubType(cb, h264_b_sub_type_number(mb.i_sub_partition[i8]));
  }
  WriteBReferences(h, cb);
  for (int list = 0; list < 2; ++list) {
    if (mb.i_type == B_8x8) {
      for (int i8 = 0; i8 < 4; ++i8) {
        if (h264_b_block_uses(mb.i_sub_partition[i8], list)) WriteVector<2, 2>(h, cb, 4 * i8, list);
      }
    } else if (mb.i_partition == D_16x16) {
      if (h264_b_half_uses(mb.i_type, 0, list)) WriteVector<4, 4>(h, cb, 0, list);
    } else {
      for (int half = 0; half < 2; ++half) {
        if (!h264_b_half_uses(mb.i_type, half, list)) continue;
        if (mb.i_partition == D_16x8) {
          WriteVector<4, 2>(h, cb, 8 * half, list);
        } else {
          WriteVector<2, 4>(h, cb, 4 * half, list);
        }
      }
    }
  }
}

// 8x8 becomes 1, 8x4 becomes 00, 4x8 becomes 011 and 4x4 becomes 010.
template <typename Coder>
void WritePSubType(Coder* cb, int division) {
  cb->Decide(kSubMbTypeP, division == D_L0_8x8);
  if (division == D_L0_8x8) return;
  cb->Decide(kSubMbTypeP + 1, division != D_L0_8x4);
  if (division != D_L0_8x4) cb->Decide(kSubMbTypeP + 2, division == D_L0_4x8);
}

// Within an 8x8 block, 4x4 block 1 is to the right of block 0 and block 2 below it. Vectors go in
// rising order, since later ones take contexts and predictions from earlier ones.
template <typename Coder>
void WriteSubVectors(h264_t* h, Coder* cb, int i8) {
  const int division = h->mb.i_sub_partition[i8];
  if (division == D_L0_8x8) {
    WriteVector<2, 2>(h, cb, 4 * i8);
  } else if (division == D_L0_8x4) {
    WriteVector<2, 1>(h, cb, 4 * i8);
    WriteVector<2, 1>(h, cb, 4 * i8 + 2);
  } else if (division == D_L0_4x8) {
    WriteVector<1, 2>(h, cb, 4 * i8);
    WriteVector<1, 2>(h, cb, 4 * i8 + 1);
  } else {
    for (int i = 0; i < 4; ++i) WriteVector<1, 1>(h, cb, 4 * i8 + i);
  }
}

// The order is types, then references, then vectors, with the parts in the same sequence each
// time.
template <typename Coder>
void WriteVectors(h264_t* h, Coder* cb) {
  if (h->sh.i_type == SLICE_TYPE_B) return WriteBVectors(h, cb);
  if (h->mb.i_type == P_8x8) {
    for (const int division : h->mb.i_sub_partition) WritePSubType(cb, division);
    for (int i8 = 0; i8 < 4; ++i8) WriteReference(h, cb, 4 * i8);
    for (int i8 = 0; i8 < 4; ++i8) WriteSubVectors(h, cb, i8);
  } else if (h->mb.i_partition == D_16x16) {
    WriteReference(h, cb, 0);
    WriteVector<4, 4>(h, cb, 0);
  } else if (h->mb.i_partition == D_16x8) {
    for (const int block : {0, 8}) WriteReference(h, cb, block);
    for (const int block : {0, 8}) WriteVector<4, 2>(h, cb, block);
  } else {
    for (const int block : {0, 4}) WriteReference(h, cb, block);
    for (const int block : {0, 4}) WriteVector<2, 4>(h, cb, block);
  }
}

template <typename Coder>
void WriteCodedLuma(const h264_t* h, Coder* cb) {
  const int luma = h->mb.i_cbp_luma;
  // A missing neighbour has all bits set, which is what luma wants.
  const int left = h->mb.cache.i_cbp_left;
  const int top = h->mb.cache.i_cbp_top;
  const auto write_luma = [&](int i8, int left_bit, int top_bit) {
    // The context rises for neighbours without levels, the reverse of the other flags here. Having
    // all bits set, a missing neighbour adds nothing.
    cb->Decide(kCodedBlockPatternLuma + !left_bit + 2 * !top_bit, (luma >> i8) & 1);
  };
  // Bits 0 to 3 are top left, top right, bottom left and bottom right. Block 0 therefore looks at
  // the right column of the left macroblock (bit 1) and the bottom row of the one above (bit 2);
  // later blocks also look at bits of this macroblock already sent.
  write_luma(0, left & 2, top & 4);
  write_luma(1, luma & 1, top & 8);
  write_luma(2, left & 8, luma & 1);
  write_luma(3, luma & 4, luma & 2);
}

template <typename Coder>
void WriteCodedChroma(const h264_t* h, Coder* cb) {
  const int chroma = h->mb.i_cbp_chroma;
  const int left = h->mb.cache.i_cbp_left;
  const int top = h->mb.cache.i_cbp_top;
  // Chroma has its two bits above the four of luma. A missing neighbour is negative and must be
  // caught first, as its set bits would otherwise read as 3.
  const int left_chroma = left < 0 ? 0 : (left >> 4) & 3;
  const int top_chroma = top < 0 ? 0 : (top >> 4) & 3;
  cb->Decide(kCodedBlockPatternChroma + (left_chroma != 0) + 2 * (top_chroma != 0), chroma != 0);
  // The second bin tells DC alone (1) from DC with AC (2). Its contexts are four further on and
  // ask whether the neighbours have AC.
  if (chroma) {
    cb->Decide(kCodedBlockPatternChroma + 4 + (left_chroma == 2) + 2 * (top_chroma == 2),
               chroma == 2);
  }
}

template <typename Coder>
void WriteQpDelta(const h264_t* h, Coder* cb) {
  const int delta = h264_macroblock_qp_delta(h);
  const h264_mb_t& mb = h->mb;
  // The first context is raised if the previous macroblock in coding order changed the QP and had
  // something to quantise: it was I_16x16 or has a luma or chroma bit among the low six.
  int ctx = mb.i_last_dqp && mb.i_mb_prev_xy >= 0 &&
            (mb.type[mb.i_mb_prev_xy] == I_16x16 || (mb.cbp[mb.i_mb_prev_xy] & 0x3f));
  // Signs are folded into the count of ones: 1, -1, 2, -2 become 1, 2, 3, 4.
  int bins = 2 * std::abs(delta) - (delta > 0);
  // QPs wrap around, and the shorter way is the one written.
  constexpr int kQps = QP_MAX_SPEC + 1;
  // With 52 QPs, a delta of 27 gives 53 bins and turns into 103 - 53 = 50, which stands for -25.
  // Exactly 52 bins, or -26, stays, as it is in range already.
  if (bins >= kQps - 1 && bins != kQps) bins = 2 * kQps - 1 - bins;
  for (; bins > 0; --bins) {
    cb->Decide(kMbQpDelta + ctx, 1);
    // The first bin is followed by context 2, and the ones after that by 3.
    ctx = 2 + (ctx >> 1);
  }
  cb->Decide(kMbQpDelta + ctx, 0);
}

// Levels in scan order, of which there is at least one.
template <typename Coder>
void WriteLevels(h264_t* h, Coder* cb, int category, const int16_t* levels) {
  // Position of the last level that isn't zero. A block of zeros has none, so callers check a flag
  // or the coded block pattern first.
  const int last = h->quantf.coeff_last[category](levels);
  const Positions positions(category, h->mb.i_chroma_format);
  const int count = positions.count;
  const int significant = kSignificant[category];
  const int last_flag = kLast[category];
  int16_t found[64];
  int n = 0;
  for (int i = 0;; ++i) {
    // The loop gets here only if no last flag was 1, so a reader knows that this level exists and
    // no flags are sent.
    if (i == count - 1) {  // It has to be there.
      found[n++] = levels[i];
      break;
    }
    cb->Decide(significant + positions.significant[i], levels[i] != 0);
    if (!levels[i]) continue;
    found[n++] = levels[i];
    // For levels 3, 0, 1 and then zeros, the pairs are 1 0 for the 3, a single 0 for the zero, and
    // 1 1 for the 1, which ends the map.
    cb->Decide(last_flag + positions.last[i], i == last);
    if (i == last) break;
  }

  const int base = kLevel[category];
  int state = 0;
  // Levels go from the last position back to the first; the contexts count on that order.
  while (n > 0) {
    const int level = found[--n];
    const int size = std::abs(level);
    if (size == 1) {
      cb->Decide(base + kLevelIsOne[state], 0);
      state = kAfterOne[state];
    } else {
      constexpr int kPrefix = 15;
      cb->Decide(base + kLevelIsOne[state], 1);
      const int ctx = base + std::min<int>(kLevelAboveOne[state], positions.most_above_one);
      // Size 2 has no ones here and just the closing 0; size 4 has two ones and a 0. From 15 on
      // there are 13 ones without a 0, then the remainder: size 17 adds the code of 2.
      for (int i = std::min(size, kPrefix) - 2; i > 0; --i) cb->Decide(ctx, 1);
      if (size < kPrefix) {
        cb->Decide(ctx, 0);
      } else {
        cb->Golomb(0, size - kPrefix);
      }
      state = kAfterAboveOne[state];
    }
    cb->Sign(level);
  }
}

// A block with a flag of its own that says whether it has levels.
template <typename Coder>
void WriteBlock(h264_t* h, Coder* cb, int category, int block, const int16_t* levels) {
  const uint8_t* const flag = &h->mb.cache.non_zero_count[h264_scan8[block]];
  // A missing neighbour counts for intra macroblocks only.
  const int mask = is_intra(h->mb.i_type) ? 0xff : 0x7f;
  // A missing neighbour has the bit 0x80 in its entry, which the mask 0x7f removes for inter
  // macroblocks.
  const int inc = ((flag[-1] & mask) != 0) + 2 * ((flag[-8] & mask) != 0);
  // The entry itself is the bin, so it must be 0 or 1 here and not a number of levels.
  cb->Decide(kCodedBlockFlag[category] + inc, *flag);
  if (*flag) WriteLevels(h, cb, category, levels);
}

// The same for DC; bit is the neighbours' flag among their cbp.
template <typename Coder>
void WriteDcBlock(h264_t* h, Coder* cb, int category, int block, int bit, const int16_t* levels) {
  // A negative cbp is a missing neighbour. It is checked before the bit, which would look set in
  // it.
  const auto counts = [h, bit](int cbp) {
    return cbp < 0 ? is_intra(h->mb.i_type) : (cbp & bit) != 0;
  };
  const int flag = h->mb.cache.non_zero_count[h264_scan8[block]];
  const int inc = counts(h->mb.cache.i_cbp_left) + 2 * counts(h->mb.cache.i_cbp_top);
  cb->Decide(kCodedBlockFlag[category] + inc, flag);
  if (flag) WriteLevels(h, cb, category, levels);
}

// With 4:4:4 a large block has a flag as well, as others may have levels where it has none. It
// looks only at large neighbours.
template <typename Coder>
void WriteLargeBlock444(h264_t* h, Coder* cb, int category, int i8) {
  const h264_mb_t& mb = h->mb;
  const uint8_t* const flag = &mb.cache.non_zero_count[h264_scan8[4 * i8]];
  // Inside the macroblock a neighbour is large like this one, and its entry is enough. Outside, it
  // must have the large transform as well, or be I_PCM, whose blocks count as coded.
  const auto counts = [&mb](uint8_t neighbour, bool outside, uint32_t bit, int xy, int type) {
    if (!outside) return neighbour != 0;
    if (!(mb.i_neighbour & bit)) return is_intra(mb.i_type);
    return type == I_PCM || (mb.mb_transform_size[xy] && neighbour);
  };
  // i8 also counts the blocks of earlier planes, but its low two bits still give column and row
  // within a plane.
  const int inc = counts(flag[-1], (i8 & 1) == 0, MB_LEFT, mb.i_mb_left_xy, mb.i_mb_type_left) +
                  2 * counts(flag[-8], (i8 & 2) == 0, MB_TOP, mb.i_mb_top_xy, mb.i_mb_type_top);
  cb->Decide(kCodedBlockFlag[category] + inc, *flag != 0);
  if (*flag) WriteLevels(h, cb, category, h->dct.luma8x8[i8]);
}

// Of a plane that is coded like luma.
template <typename Coder>
void WriteQuadrant(h264_t* h, Coder* cb, int i8, int plane = 0) {
  const h264_mb_t& mb = h->mb;
  // A quadrant whose bit is off sends nothing; a reader takes its levels as zero.
  if (!(mb.i_cbp_luma & (1 << i8))) return;
  const int block8x8 = 4 * plane + i8;
  if (mb.b_transform_8x8) {
    const int category = h264_plane_category(DCT_LUMA_8x8, plane);
    if (mb.i_chroma_format == CHROMA_444) return WriteLargeBlock444(h, cb, category, block8x8);
    // Without 4:4:4 the bit in the pattern is all that announces the block, so it may be set only
    // if there is a level: WriteLevels needs one.
    return WriteLevels(h, cb, category, h->dct.luma8x8[block8x8]);
  }
  const int category = h264_plane_category(DCT_LUMA_4x4, plane);
  for (int i = 4 * block8x8; i < 4 * block8x8 + 4; ++i)
    WriteBlock(h, cb, category, i, h->dct.luma4x4[i]);
}

template <typename Coder>
void WriteLuma(h264_t* h, Coder* cb, int plane = 0) {
  const h264_mb_t& mb = h->mb;
  if (mb.i_type == I_16x16) {
    // The DC block has its flag written even when the pattern is zero, since no part of the type
    // tells whether it has levels.
    WriteDcBlock(h, cb, h264_plane_category(DCT_LUMA_DC, plane), LUMA_DC + plane,
                 H264_CBP_LUMA_DC << plane, h->dct.luma16x16_dc[plane]);
    const int category = h264_plane_category(DCT_LUMA_AC, plane);
    for (int i = 16 * plane; mb.i_cbp_luma && i < 16 * plane + 16; ++i)
      WriteBlock(h, cb, category, i, h->dct.luma4x4[i] + 1);
  } else {
    for (int i8 = 0; i8 < 4; ++i8) WriteQuadrant(h, cb, i8, plane);
  }
}

template <typename Coder>
void WriteChroma(h264_t* h, Coder* cb) {
  const h264_mb_t& mb = h->mb;
  if (mb.i_chroma_format == CHROMA_444) {
    // Planes 1 and 2 follow luma with categories and contexts of their own; i_cbp_luma also covers
    // them.
    WriteLuma(h, cb, 1);
    return WriteLuma(h, cb, 2);
  }
  if (!mb.i_cbp_chroma) return;
  for (int plane = 0; plane < 2; ++plane) {
    // Both DC blocks come before the first AC block. A value of 1 in the pattern means that there
    // is nothing after them.
    WriteDcBlock(h, cb, DCT_CHROMA_DC, CHROMA_DC + plane, H264_CBP_CHROMA_DC << plane,
                 h->dct.chroma_dc[plane]);
  }
  if (mb.i_cbp_chroma != 2) return;
  // Each plane has four blocks with a vertical shift of 1, and eight with none.
  const int blocks = 8 >> mb.chroma_v_shift;
  for (int plane = 1; plane < 3; ++plane) {
    for (int i = 0; i < blocks; ++i) {
      const int block = h264_chroma_block(plane, i);
      WriteBlock(h, cb, DCT_CHROMA_AC, block, h->dct.luma4x4[block] + 1);
    }
  }
}

// What predicts the macroblock: type, modes or vectors.
template <typename Coder>
void WritePrediction(h264_t* h, Coder* cb) {
  WriteType(h, cb);
  // Samples follow as they are, so there are no modes to send.
  if (h->mb.i_type == I_PCM) return;
  if (is_intra(h->mb.i_type)) {
    WriteIntraModes(h, cb);
  } else {
    WriteVectors(h, cb);
  }
}

template <typename Coder>
void WriteTexture(h264_t* h, Coder* cb) {
  const h264_mb_t& mb = h->mb;
  // I_16x16 already has its pattern in the type, and its transform size is fixed.
  if (mb.i_type != I_16x16) {
    WriteCodedLuma(h, cb);
    if (mb.i_chroma_format != CHROMA_444) WriteCodedChroma(h, cb);
    if (!is_intra(mb.i_type) && mb.i_cbp_luma && h264_mb_transform_8x8_allowed(h))
      WriteTransformSize(h, cb);
  }
  // Without levels the QP delta is left out as well. I_16x16 always sends it, because its DC flag
  // follows in any case.
  if (mb.i_cbp_luma || mb.i_cbp_chroma || mb.i_type == I_16x16) {
    WriteQpDelta(h, cb);
    WriteLuma(h, cb);
    WriteChroma(h, cb);
  }
}

}  // namespace OrvanRTC::cabac

#endif  // H264_ENCODER_MACROBLOCK_CABAC_SYNTAX_H_
