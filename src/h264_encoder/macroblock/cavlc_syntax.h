// Macroblocks in variable-length codes, for any taker of bits: the one that writes, or one that
// only counts. It takes up to 32 bits at once (Put) and numbers without and with sign (Ue, Se).
#ifndef H264_ENCODER_MACROBLOCK_CAVLC_SYNTAX_H_
#define H264_ENCODER_MACROBLOCK_CAVLC_SYNTAX_H_

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "h264_encoder/macroblock/encode.h"
#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"
#include "h264_encoder/stream/b_types.h"
#include "h264_encoder/stream/cavlc_tables.h"

namespace OrvanRTC::cavlc {

// Chroma DC doesn't look at its neighbours; its columns come after the four that kColumns can
// give.
inline int ChromaDcColumn(const h264_mb_t& mb) { return mb.i_chroma_format == CHROMA_422 ? 5 : 4; }
// The column by how many coefficients the blocks around have.
inline constexpr uint8_t kColumns[17] = {0, 0, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 3};

template <typename Bits>
void WriteCode(Bits* s, h264_vlc_t code) {
  s->Put(code.i_size, code.i_bits);
}

// How many bits of the next level are sent as they are: ever more as levels grow.
inline int NextSuffixSize(int suffix_size, int magnitude) {
  suffix_size = std::max(suffix_size, 1);
  // Sizes 1, 2 and 3 grow after magnitudes above 3, 6 and 12, up to a size of 6. From 0 it goes to
  // at least 1, so a 5 leads straight from 0 to 2.
  return suffix_size + (magnitude > 3 << (suffix_size - 1) && suffix_size < 6);
}

template <typename Bits>
void WriteLevel(Bits* s, int suffix_size, int level) {
  // Signs are folded in: 1, -1, 2, -2 become 0, 1, 2, 3.
  uint32_t code = static_cast<uint32_t>(2 * std::abs(level) - (level > 0 ? 2 : 1));
  // Without a suffix the code is as many zeros and a 1.
  if (suffix_size == 0 && code < 14) return s->Put(static_cast<int>(code) + 1, 1);
  // Codes 14 to 29 share a prefix of 14 zeros and a 1, and four bits tell which it is.
  if (suffix_size == 0 && code < 30) return s->Put(19, (1 << 4) + (code - 14));
  if (suffix_size > 0 && code >> suffix_size < 15) {
    // With size 2, level -4 has code 7: one zero, a 1 and the suffix 11, so 0111.
    const uint32_t suffix = code & ((1u << suffix_size) - 1);
    s->Put(static_cast<int>(code >> suffix_size) + 1 + suffix_size, (1u << suffix_size) + suffix);
    return;
  }
  // What the shorter forms cover is taken off, so that the escape starts from 0.
  code -= suffix_size == 0 ? 30 : 15u << suffix_size;
  int prefix = 15;
  // A prefix of 15 zeros has 12 bits after it. Remainders from 4096 on take 4096 off and go on
  // with 16 zeros and 13 bits, and so forth.
  for (; code >= 1u << (prefix - 3); ++prefix) code -= 1u << (prefix - 3);
  s->Put(prefix + 1, 1);
  s->Put(prefix - 3, code);
}

// Where the levels stand: how many zeros are among them, then how they are spread.
template <typename Bits>
void WriteZeros(Bits* s, const h264_run_level_t& found, int total, int positions) {
  // A full block has no zeros to tell about, and the tables have no use here.
  if (total == positions) return;
  // Zeros behind the last level don't count: for 3, 0, 1, 0 the last is at 2, and 2 + 1 - 2 levels
  // leaves one.
  int zeros = found.last + 1 - total;
  WriteCode(s, positions == 4   ? h264_total_zeros_dc420[total - 1][zeros]
               : positions == 8 ? h264_total_zeros_dc422[total - 1][zeros]
                                : h264_total_zeros_4x4[total - 1][zeros]);
  auto mask = static_cast<uint32_t>(found.mask);
  // Goes from the last level back. The zeros before the first level are what remains, so that run
  // isn't sent, nor is any once none are left.
  for (int i = 1; i < total && zeros > 0; ++i) {
    const int here = std::bit_width(mask) - 1;
    mask ^= 1u << here;
    const int run = here - std::bit_width(mask);
    WriteCode(s, h264_run_before[std::min(zeros, 7) - 1][run]);
    zeros -= run;
  }
}

// Returns how many levels there are: at least one.
template <typename Bits>
int WriteLevels(const h264_t* h, Bits* s, int category, int column, const int16_t* levels) {
  // The categories of 64 levels have 0, as such blocks arrive here already split into blocks of
  // 16.
  constexpr uint8_t kPositions[H264_BLOCK_CATEGORIES] = {16, 15, 16, 4,  15, 0,  16,
                                                         15, 16, 0,  16, 15, 16, 0};
  h264_run_level_t found;
  const int total = h->quantf.coeff_level_run[category](levels, &found);
  int ones = 0;
  uint32_t signs = 0;
  // Up to three ones at the end of the scan are told by the token and need just a sign, the first
  // of them in the highest bit.
  for (; ones < std::min(total, 3) && std::abs(found.level[ones]) == 1; ++ones)
    signs = 2 * signs + (found.level[ones] < 0);
  WriteCode(s, h264_coeff_token[column][total][ones]);
  // Without ones this puts 0 bits, which the taker has to allow.
  s->Put(ones, signs);

  int suffix_size = total > 10 && ones < 3;
  for (int i = ones; i < total; ++i) {
    const int level = found.level[i];
    // With fewer than three ones in front this can't be another one.
    const int nearer = i == ones && ones < 3 ? (level > 0 ? level - 1 : level + 1) : level;
    WriteLevel(s, suffix_size, nearer);
    // Grows by the true magnitude, not the one brought nearer to zero above.
    suffix_size = NextSuffixSize(suffix_size, std::abs(level));
  }
  const bool tall = category == DCT_CHROMA_DC && h->mb.i_chroma_format == CHROMA_422;
  WriteZeros(s, found, total, tall ? 8 : kPositions[category]);
  return total;
}

inline int Column(const h264_t* h, int block) {
  const uint8_t* const count = &h->mb.cache.non_zero_count[h264_scan8[block]];
  // With both neighbours there, it is their rounded average: 3 and 4 give 4, so column 2. A
  // missing one adds 0x80, and the low seven bits are then the other's number; with both missing
  // they are 0.
  const int sum = count[-1] + count[-8];
  return kColumns[sum < 0x80 ? (sum + 1) >> 1 : sum & 0x7f];
}

template <typename Bits>
void WriteBlock(h264_t* h, Bits* s, int category, int block, int column, const int16_t* levels) {
  // The entry comes in as a flag and leaves as the number of levels. Column of later blocks reads
  // it, so blocks must be written in coding order.
  uint8_t* const count = &h->mb.cache.non_zero_count[h264_scan8[block]];
  if (*count) {
    *count = static_cast<uint8_t>(WriteLevels(h, s, category, column, levels));
  } else {
    WriteCode(s, h264_coeff_token[column][0][0]);
  }
}

// One bit says that the prediction is right. Otherwise a 0 and three bits follow, with modes above
// the predicted one moved down: 5 with 2 predicted is 0100.
template <typename Bits>
void WriteIntraMode(Bits* s, int predicted, int mode) {
  if (mode == predicted) return s->Put(1, 1);
  s->Put(4, static_cast<uint32_t>(mode - (mode > predicted)));
}

template <typename Bits>
void WriteIntra(h264_t* h, Bits* s) {
  const h264_mb_t& mb = h->mb;
  // Intra types come after the inter types of the slice; in P slices those are 0 to 4.
  constexpr uint32_t kFirstType[3] = {5, H264_B_8x8_NUMBER + 1, 0};
  const uint32_t first_type = kFirstType[h->sh.i_type];
  // I_16x16 takes up the 24 numbers from 1 on, so this is the one after them.
  if (mb.i_type == I_PCM) return s->Ue(first_type + 25);
  if (mb.i_type == I_16x16) {
    const int mode = h264_mb_pred_mode16x16_fix[mb.i_intra16x16_pred_mode];
    // Mode 2 with chroma 1 and any luma gives 2 + 4 + 12 = 18, so 19 after the first type.
    s->Ue(first_type + 1 +
          static_cast<uint32_t>(mode + 4 * mb.i_cbp_chroma + 12 * !!mb.i_cbp_luma));
  } else {
    s->Ue(first_type);
    if (h->pps.b_transform_8x8_mode) s->Put(1, static_cast<uint32_t>(mb.b_transform_8x8));
    for (int block = 0; block < 16; block += mb.i_type == I_8x8 ? 4 : 1) {
      const int mode = mb.cache.intra4x4_pred_mode[h264_scan8[block]];
      WriteIntraMode(s, h264_mb_predict_intra4x4_mode(h, block), h264_mb_pred_mode4x4_fix(mode));
    }
  }
  if (mb.i_chroma_format != CHROMA_444) s->Ue(h264_mb_chroma_pred_mode_fix[mb.i_chroma_pred_mode]);
}

// The vector must already be in the cache, along with those around it from which it is predicted.
template <typename Bits>
void WriteVector(h264_t* h, Bits* s, int block, int width, int list = 0) {
  int16_t mvp[2];
  h264_mb_predict_mv(h, list, block, width, mvp);
  const int16_t* const mv = h->mb.cache.mv[list][h264_scan8[block]];
  for (int i = 0; i < 2; ++i) s->Se(mv[i] - mvp[i]);
}

// The reference of the partition that starts at a 4x4 block.
template <typename Bits>
void WriteReference(const h264_t* h, Bits* s, int block, int list = 0) {
  const int references = h->mb.pic.i_fref[list];
  if (references <= 1) return;
  const auto ref = static_cast<uint32_t>(h->mb.cache.ref[list][h264_scan8[block]]);
  if (references == 2) {
    // One inverted bit is enough for two references: 1 stands for reference 0.
    s->Put(1, !ref);
  } else {
    s->Ue(ref);
  }
}

template <typename Bits>
void WriteBInter(h264_t* h, Bits* s) {
  const h264_mb_t& mb = h->mb;
  s->Ue(static_cast<uint32_t>(h264_b_type_number(mb.i_type, mb.i_partition)));
  if (mb.i_type == B_DIRECT) return;
  if (mb.i_type == B_8x8) {
    for (const int sub_partition : mb.i_sub_partition)
      s->Ue(static_cast<uint32_t>(h264_b_sub_type_number(sub_partition)));
  }
  // All references of both lists come before the vectors.
  const auto for_parts = [&mb](auto write) {
    for (int list = 0; list < 2; ++list) {
      if (mb.i_type == B_8x8) {
        for (int i8 = 0; i8 < 4; ++i8) {
          if (h264_b_block_uses(mb.i_sub_partition[i8], list)) write(4 * i8, 2, list);
        }
        continue;
      }
      const int next = mb.i_partition == D_16x8 ? 8 : 4;
      for (int half = 0; half < (mb.i_partition == D_16x16 ? 1 : 2); ++half) {
        // The width is in 4x4 blocks and matters to the prediction of vectors; references ignore
        // it.
        if (h264_b_half_uses(mb.i_type, half, list))
          write(next * half, mb.i_partition == D_8x16 ? 2 : 4, list);
      }
    }
  };
  for_parts([&](int block, int, int list) { WriteReference(h, s, block, list); });
  for_parts([&](int block, int width, int list) { WriteVector(h, s, block, width, list); });
}

// By division of the 8x8 block.
inline constexpr uint8_t kSubTypes[4] = {3, 1, 2, 0};

// A division with width 1 has a second vector to the right (block 1), one with height 1 has one
// below (block 2), and 4x4 has both and block 3.
template <typename Bits>
void WriteSubVectors(h264_t* h, Bits* s, int i8) {
  const int division = h->mb.i_sub_partition[i8];
  const int width = division == D_L0_4x4 || division == D_L0_4x8 ? 1 : 2;
  WriteVector(h, s, 4 * i8, width);
  if (division == D_L0_4x4 || division == D_L0_4x8) WriteVector(h, s, 4 * i8 + 1, width);
  if (division == D_L0_4x4 || division == D_L0_8x4) WriteVector(h, s, 4 * i8 + 2, width);
  if (division == D_L0_4x4) WriteVector(h, s, 4 * i8 + 3, width);
}

template <typename Bits>
void WriteInter(h264_t* h, Bits* s) {
  if (h->sh.i_type == SLICE_TYPE_B) return WriteBInter(h, s);
  if (h->mb.i_type == P_8x8) {
    // A type of its own says that all four have the first reference.
    int farthest = 0;
    for (int i8 = 0; i8 < 4; ++i8)
      farthest = std::max<int>(farthest, h->mb.cache.ref[0][h264_scan8[4 * i8]]);
    // Type 4 leaves the references out altogether, so the loop after the types must not run for
    // it.
    s->Ue(farthest ? 3 : 4);
    for (const int division : h->mb.i_sub_partition)
      s->Ue(static_cast<uint32_t>(kSubTypes[division]));
    for (int i8 = 0; farthest && i8 < 4; ++i8) WriteReference(h, s, 4 * i8);
    for (int i8 = 0; i8 < 4; ++i8) WriteSubVectors(h, s, i8);
  } else if (h->mb.i_partition == D_16x16) {
    s->Ue(0);
    WriteReference(h, s, 0);
    WriteVector(h, s, 0, 4);
  } else if (h->mb.i_partition == D_16x8) {
    s->Ue(1);
    for (const int block : {0, 8}) WriteReference(h, s, block);
    for (const int block : {0, 8}) WriteVector(h, s, block, 4);
  } else {
    s->Ue(2);
    for (const int block : {0, 4}) WriteReference(h, s, block);
    for (const int block : {0, 4}) WriteVector(h, s, block, 2);
  }
}

// Which 8x8 blocks have levels, and what chroma has.
template <typename Bits>
void WriteCodedBlocks(const h264_mb_t& mb, Bits* s, bool intra) {
  // Chroma 2 with luma 5 is 37. The tables give the code number for it, in separate columns for
  // intra and inter.
  const int cbp = mb.i_cbp_chroma << 4 | mb.i_cbp_luma;
  s->Ue(mb.i_chroma_format == CHROMA_444 ? h264_code_of_cbp_444[cbp][!intra]
                                         : h264_code_of_cbp[cbp][!intra]);
}

template <typename Bits>
void WriteQpDelta(h264_t* h, Bits* s) {
  constexpr int kQps = QP_MAX_SPEC + 1;
  int delta = h264_macroblock_qp_delta(h);
  // QPs wrap around.
  if (delta < -kQps / 2) delta += kQps;
  if (delta >= kQps / 2) delta -= kQps;
  s->Se(delta);
}

// Blocks of 64 levels are sent as four of 16, whose flags tell which of them have any.
inline void SplitLargeBlock(h264_t* h, int i8) {
  // The flag of the large block is that of its first small one; the split replaces it with four
  // flags.
  uint8_t* const flags = &h->mb.cache.non_zero_count[h264_scan8[4 * i8]];
  if (*flags) h->zigzagf.interleave_8x8_cavlc(h->dct.luma4x4[4 * i8], h->dct.luma8x8[i8], flags);
}

// Of a plane that is coded like luma.
template <typename Bits>
void WriteQuadrant(h264_t* h, Bits* s, int i8, int plane = 0) {
  // Nothing is sent for the quadrant, and its entries in the cache stay as they are.
  if (!(h->mb.i_cbp_luma & (1 << i8))) return;
  const int first = 16 * plane + 4 * i8;
  for (int i = first; i < first + 4; ++i)
    WriteBlock(h, s, DCT_LUMA_4x4, i, Column(h, i), h->dct.luma4x4[i]);
}

template <typename Bits>
void WriteLuma(h264_t* h, Bits* s, int plane = 0) {
  const h264_mb_t& mb = h->mb;
  const int first = 16 * plane;
  if (mb.i_type == I_16x16) {
    // The DC takes its column from the neighbours of the plane's first block, but keeps its number
    // in an entry of its own, so that the AC blocks don't see it.
    WriteBlock(h, s, DCT_LUMA_DC, LUMA_DC + plane, Column(h, first), h->dct.luma16x16_dc[plane]);
    for (int i = first; mb.i_cbp_luma && i < first + 16; ++i)
      WriteBlock(h, s, DCT_LUMA_AC, i, Column(h, i), h->dct.luma4x4[i] + 1);
    return;
  }
  for (int i8 = 0; i8 < 4; ++i8) WriteQuadrant(h, s, i8, plane);
}

template <typename Bits>
void WriteChroma(h264_t* h, Bits* s) {
  const h264_mb_t& mb = h->mb;
  if (mb.i_chroma_format == CHROMA_444) {
    WriteLuma(h, s, 1);
    return WriteLuma(h, s, 2);
  }
  if (!mb.i_cbp_chroma) return;
  for (int plane = 0; plane < 2; ++plane) {
    WriteBlock(h, s, DCT_CHROMA_DC, CHROMA_DC + plane, ChromaDcColumn(mb), h->dct.chroma_dc[plane]);
  }
  // A value of 1 means DC alone.
  if (mb.i_cbp_chroma != 2) return;
  const int blocks = 8 >> mb.chroma_v_shift;
  for (int plane = 1; plane < 3; ++plane) {
    for (int i = 0; i < blocks; ++i) {
      const int block = h264_chroma_block(plane, i);
      WriteBlock(h, s, DCT_CHROMA_AC, block, Column(h, block), h->dct.luma4x4[block] + 1);
    }
  }
}

// What predicts the macroblock: type, modes or vectors.
template <typename Bits>
void WritePrediction(h264_t* h, Bits* s) {
  if (is_intra(h->mb.i_type)) {
    WriteIntra(h, s);
  } else {
    WriteInter(h, s);
  }
}

// The flags of blocks become their numbers of levels, which the blocks around them need.
template <typename Bits>
void WriteTexture(h264_t* h, Bits* s) {
  const h264_mb_t& mb = h->mb;
  const bool intra = is_intra(mb.i_type);
  if (mb.i_type != I_16x16) {
    WriteCodedBlocks(mb, s, intra);
    // Intra macroblocks have sent this flag with their modes.
    if (!intra && mb.i_cbp_luma && h264_mb_transform_8x8_allowed(h))
      s->Put(1, static_cast<uint32_t>(mb.b_transform_8x8));
  }
  if (mb.i_cbp_luma || mb.i_cbp_chroma || mb.i_type == I_16x16) {
    WriteQpDelta(h, s);
    const int large_blocks = mb.i_chroma_format == CHROMA_444 ? 12 : 4;
    // Has to come before the first block is written, since WriteBlock relies on the small blocks'
    // flags and levels. With 4:4:4 there are three planes of four large blocks.
    for (int i8 = 0; mb.b_transform_8x8 && i8 < large_blocks; ++i8) SplitLargeBlock(h, i8);
    WriteLuma(h, s);
    WriteChroma(h, s);
  }
}

}  // namespace OrvanRTC::cavlc

#endif  // H264_ENCODER_MACROBLOCK_CAVLC_SYNTAX_H_
