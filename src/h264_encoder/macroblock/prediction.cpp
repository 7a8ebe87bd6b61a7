// Inter prediction of macroblocks, and the vectors that are predicted for them.
#include "h264_encoder/macroblock/prediction.h"

#include <algorithm>
#include <cstdlib>

#include "h264_encoder/macroblock/macroblock_cache.h"

namespace OrvanRTC {
namespace {

// A neighbour's reference and vector.
struct Neighbour {
  // Negative where the list isn't used; -2 says that the neighbour is missing, and the predictors
  // test for exactly that value.
  int ref;
  const int16_t* mv;
};

Neighbour At(const h264_mb_cache_t& cache, int list, int entry) {
  return {cache.ref[list][entry], cache.mv[list][entry]};
}

// The smaller of a and b bounds c from below, the larger from above: 3, 9 and 5 give max(3, min(9,
// 5)) = 5.
int16_t Median(int16_t a, int16_t b, int16_t c) {
  return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

// a is left, b above, c above right (or left, where that is missing).
void PredictFrom(const Neighbour& a, const Neighbour& b, const Neighbour& c, int ref,
                 int16_t mvp[2]) {
  // A single neighbour with the wanted reference decides alone; several of them are put through
  // the median.
  const int same = (a.ref == ref) + (b.ref == ref) + (c.ref == ref);
  if (same == 1) {
    h264_copy_mv(mvp, a.ref == ref ? a.mv : b.ref == ref ? b.mv : c.mv);
  } else if (same == 0 && b.ref == -2 && c.ref == -2 && a.ref != -2) {
    // Both places above are missing, so the left vector counts alone although its reference
    // differs.
    h264_copy_mv(mvp, a.mv);
  } else {
    mvp[0] = Median(a.mv[0], b.mv[0], c.mv[0]);
    mvp[1] = Median(a.mv[1], b.mv[1], c.mv[1]);
  }
}

// x, y, width and height count 4x4 blocks.
struct Place {
  int x, y, width, height;
};

// Where a prediction reads: four pointers per plane, so planes[4] is where chroma begins, and a
// position in quarter luma samples. Chroma counts in eighths: mvy 6 is 1.5 luma rows, which is 6 /
// 8 of a row in 4:2:0 and, doubled, 12 / 8 rows in 4:2:2.
struct Source {
  const uint8_t* const* planes;
  int mvx, mvy;  // from the macroblock's corner

  // Of U (1) and V (2) with 4:4:4 only.
  const uint8_t* const* Planes(int plane) const { return planes + 4 * plane; }
  // In eighths of chroma rows.
  int ChromaMvy(const h264_mb_t& mb) const { return 2 * mvy >> mb.chroma_v_shift; }
};

// Where the chroma of a place begins in a buffer.
int ChromaOffset(const h264_mb_t& mb, const Place& place, int stride) {
  return (4 * place.y >> mb.chroma_v_shift) * stride + (4 * place.x >> mb.chroma_h_shift);
}

Source SourceOf(const h264_t* h, int list, const Place& place) {
  const h264_mb_t& mb = h->mb;
  const int entry = H264_SCAN8_0 + place.x + 8 * place.y;
  const int16_t* const mv = mb.cache.mv[list][entry];
  // Clamped first, moved to the place after: the limits hold for the vector itself. A block is 4
  // samples or 16 quarters wide, so mv 5 at x = 2 becomes 5 + 32 = 37. The cache keeps the
  // unclamped vector.
  return {mb.pic.p_fref[list][mb.cache.ref[list][entry]],
          std::clamp<int>(mv[0], mb.mv_min[0], mb.mv_max[0]) + 16 * place.x,
          std::clamp<int>(mv[1], mb.mv_min[1], mb.mv_max[1]) + 16 * place.y};
}

// Only predictions from list 0 have weights of their own.
void PredictFromOne(h264_t* h, int list, const Place& place) {
  const h264_mb_t& mb = h->mb;
  const auto [x, y, width, height] = place;
  const Source source = SourceOf(h, list, place);
  // Zeroed entries have no weight_fn, so predictions from list 1 skip the weighting of chroma
  // below.
  constexpr h264_weight_t kNoWeights[3] = {};
  const int ref = mb.cache.ref[list][H264_SCAN8_0 + x + 8 * y];
  const h264_weight_t* const weight = list == 0 ? h->sh.weight[ref] : kNoWeights;
  h->mc.mc_luma(mb.pic.p_fdec[0] + 4 * y * FDEC_STRIDE + 4 * x, FDEC_STRIDE, source.planes,
                mb.pic.i_stride[0], source.mvx, source.mvy, 4 * width, 4 * height, &weight[0]);

  const int offset = ChromaOffset(mb, place, FDEC_STRIDE);
  if (mb.i_chroma_format == CHROMA_444) {
    for (int plane = 1; plane < 3; ++plane) {
      h->mc.mc_luma(mb.pic.p_fdec[plane] + offset, FDEC_STRIDE, source.Planes(plane),
                    mb.pic.i_stride[1], source.mvx, source.mvy, 4 * width, 4 * height,
                    &weight[plane]);
    }
    return;
  }
  const int rows = 4 * height >> mb.chroma_v_shift;
  h->mc.mc_chroma(mb.pic.p_fdec[1] + offset, mb.pic.p_fdec[2] + offset, FDEC_STRIDE,
                  source.planes[4], mb.pic.i_stride[1], source.mvx, source.ChromaMvy(mb), 2 * width,
                  rows);
  // mc_chroma takes no weights, so they are applied in place afterwards. The functions are indexed
  // by chroma width / 4: 2, 4 and 8 samples give 0, 1 and 2.
  for (int plane = 1; plane < 3; ++plane) {
    uint8_t* const block = mb.pic.p_fdec[plane] + offset;
    if (weight[plane].weight_fn)
      weight[plane].weight_fn[width >> 1](block, FDEC_STRIDE, block, FDEC_STRIDE, &weight[plane],
                                          rows);
  }
}

void PredictFromBoth(h264_t* h, const Place& place) {
  constexpr int kStride = 16;
  const h264_mb_t& mb = h->mb;
  const auto [x, y, width, height] = place;
  // A width or height other than 4 counts as 2 here. That holds because h264_mb_mc_8x8 splits
  // blocks further only in P_8x8, which predicts from one list.
  const int size = width == 4 ? (height == 4 ? PIXEL_16x16 : PIXEL_16x8)
                              : (height == 4 ? PIXEL_8x16 : PIXEL_8x8);
  constexpr h264_weight_t kNoWeight = {};
  const int entry = H264_SCAN8_0 + x + 8 * y;
  const int weight = mb.bipred_weight[mb.cache.ref[0][entry]][mb.cache.ref[1][entry]];
  const Source sources[2] = {SourceOf(h, 0, place), SourceOf(h, 1, place)};
  alignas(64) uint8_t buffer[2][16 * kStride];
  const int planes = mb.i_chroma_format == CHROMA_444 ? 3 : 1;
  for (int plane = 0; plane < planes; ++plane) {
    const uint8_t* from[2];
    // get_ref takes the stride by address and returns a pointer of its own, so avg has to use from
    // and stride as the call leaves them, not buffer and kStride.
    ptrdiff_t stride[2] = {kStride, kStride};
    for (int list = 0; list < 2; ++list) {
      const Source& source = sources[list];
      from[list] =
          h->mc.get_ref(buffer[list], &stride[list], source.Planes(plane), mb.pic.i_stride[0],
                        source.mvx, source.mvy, 4 * width, 4 * height, &kNoWeight);
    }
    h->mc.avg[size](mb.pic.p_fdec[plane] + 4 * y * FDEC_STRIDE + 4 * x, FDEC_STRIDE, from[0],
                    stride[0], from[1], stride[1], weight);
  }
  if (planes == 3) return;

  // U on the left, V on the right.
  for (int list = 0; list < 2; ++list) {
    // Chroma is interleaved in the reference. U and V of one list, at most 8 columns each, share
    // the 16 columns of its buffer.
    const Source& source = sources[list];
    h->mc.mc_chroma(buffer[list], buffer[list] + 8, kStride, source.planes[4], mb.pic.i_stride[1],
                    source.mvx, source.ChromaMvy(mb), 2 * width, 4 * height >> mb.chroma_v_shift);
  }
  const int offset = ChromaOffset(mb, place, FDEC_STRIDE);
  for (int plane = 1; plane < 3; ++plane) {
    const int side = 8 * (plane - 1);
    h->mc.avg[mb.luma2chroma_pixel[size]](mb.pic.p_fdec[plane] + offset, FDEC_STRIDE,
                                          buffer[0] + side, kStride, buffer[1] + side, kStride,
                                          weight);
  }
}

// Looks at the top left entry alone, so the whole block must have one reference and vector per
// list. List 1 isn't tested when list 0 has none: at least one of them must be used.
void PredictBlock(h264_t* h, int x, int y, int width, int height) {
  const int entry = H264_SCAN8_0 + x + 8 * y;
  const h264_mb_cache_t& cache = h->mb.cache;
  const Place place = {x, y, width, height};
  if (cache.ref[0][entry] < 0) {
    PredictFromOne(h, 1, place);
  } else if (cache.ref[1][entry] < 0) {
    PredictFromOne(h, 0, place);
  } else {
    PredictFromBoth(h, place);
  }
}

void ClippedSkipVector(const h264_mb_t& mb, int* mvx, int* mvy) {
  *mvx = std::clamp<int>(mb.cache.pskip_mv[0], mb.mv_min[0], mb.mv_max[0]);
  *mvy = std::clamp<int>(mb.cache.pskip_mv[1], mb.mv_min[1], mb.mv_max[1]);
}

}  // namespace

void h264_mb_mc_8x8(h264_t* h, int i8) {
  const int x = 2 * (i8 & 1);
  const int y = i8 & 2;
  // i_sub_partition is read for P_8x8 only; in other types an 8x8 block is predicted whole.
  // D_L0_4x8 gives width 1 and height 2, so the loops predict two blocks side by side.
  const int division = h->mb.i_type == P_8x8 ? int{h->mb.i_sub_partition[i8]} : int{D_L0_8x8};
  const int width = division == D_L0_4x4 || division == D_L0_4x8 ? 1 : 2;
  const int height = division == D_L0_4x4 || division == D_L0_8x4 ? 1 : 2;
  for (int part_y = 0; part_y < 2; part_y += height) {
    for (int part_x = 0; part_x < 2; part_x += width)
      PredictBlock(h, x + part_x, y + part_y, width, height);
  }
}

void h264_mb_mc(h264_t* h) {
  switch (h->mb.i_partition) {
    case D_8x8:
      for (int i8 = 0; i8 < 4; ++i8) h264_mb_mc_8x8(h, i8);
      break;
    case D_16x16:
      PredictBlock(h, 0, 0, 4, 4);
      break;
    case D_16x8:
      PredictBlock(h, 0, 0, 4, 2);
      PredictBlock(h, 0, 2, 4, 2);
      break;
    case D_8x16:
      PredictBlock(h, 0, 0, 2, 4);
      PredictBlock(h, 2, 0, 2, 4);
      break;
  }
}

void h264_mb_mc_pskip_luma(h264_t* h) {
  const h264_mb_pic_t& pic = h->mb.pic;
  int mvx, mvy;
  ClippedSkipVector(h->mb, &mvx, &mvy);
  h->mc.mc_luma(pic.p_fdec[0], FDEC_STRIDE, pic.p_fref[0][0], pic.i_stride[0], mvx, mvy, 16, 16,
                &h->sh.weight[0][0]);
}

void h264_mb_mc_pskip_chroma(h264_t* h) {
  const h264_mb_t& mb = h->mb;
  const h264_mb_pic_t& pic = mb.pic;
  int mvx, mvy;
  ClippedSkipVector(mb, &mvx, &mvy);
  const Source source = {pic.p_fref[0][0], mvx, mvy};
  if (mb.i_chroma_format == CHROMA_444) {
    for (int plane = 1; plane < 3; ++plane) {
      h->mc.mc_luma(pic.p_fdec[plane], FDEC_STRIDE, source.Planes(plane), pic.i_stride[1], mvx, mvy,
                    16, 16, &h->sh.weight[0][plane]);
    }
    return;
  }
  const int rows = 16 >> mb.chroma_v_shift;
  // Tests the clamped vector. At zero there is nothing to interpolate, and the interleaved samples
  // need only be copied apart. Weights follow in both cases.
  if (mvx || mvy) {
    h->mc.mc_chroma(pic.p_fdec[1], pic.p_fdec[2], FDEC_STRIDE, source.planes[4], pic.i_stride[1],
                    mvx, source.ChromaMvy(mb), 8, rows);
  } else {
    h->mc.load_deinterleave_chroma_fdec(pic.p_fdec[1], source.planes[4], pic.i_stride[1], rows);
  }
  for (int plane = 1; plane < 3; ++plane) {
    const h264_weight_t& weight = h->sh.weight[0][plane];
    uint8_t* const block = pic.p_fdec[plane];
    if (weight.weight_fn)
      weight.weight_fn[8 >> 2](block, FDEC_STRIDE, block, FDEC_STRIDE, &weight, rows);
  }
}

void h264_mb_predict_mv(const h264_t* h, int list, int idx, int width, int16_t mvp[2]) {
  const h264_mb_t& mb = h->mb;
  // The cache has rows of 8 entries: -1 is left, -8 above, -8 + width above right and -9 above
  // left.
  const int entry = h264_scan8[idx];
  const int ref = mb.cache.ref[list][entry];
  const Neighbour a = At(mb.cache, list, entry - 1);
  const Neighbour b = At(mb.cache, list, entry - 8);
  // Blocks one wide fall back at position 3 of an 8x8 block, blocks two wide from position 2: the
  // lower 8x4 at idx 2 would look at block 4, which is coded later, so above left stands in.
  Neighbour c = At(mb.cache, list, entry - 8 + width);
  // Some blocks come before the one above to their right.
  if ((idx & 3) >= 2 + (width & 1) || c.ref == -2) c = At(mb.cache, list, entry - 9);

  // The upper half prefers the vector above, the lower one the left, but only if that neighbour
  // has the same reference. Otherwise the common rule follows.
  if (mb.i_partition == D_16x8) {
    const Neighbour& preferred = idx == 0 ? b : a;
    if (preferred.ref == ref) return h264_copy_mv(mvp, preferred.mv);
  } else if (mb.i_partition == D_8x16) {
    // The right half takes c as settled before, so this may be the entry above left.
    const Neighbour& preferred = idx == 0 ? a : c;
    if (preferred.ref == ref) return h264_copy_mv(mvp, preferred.mv);
  }
  PredictFrom(a, b, c, ref, mvp);
}

// The reference is an argument, so it can be tried without being in the cache; only entries
// outside the macroblock are read.
void h264_mb_predict_mv_16x16(const h264_t* h, int list, int ref, int16_t mvp[2]) {
  const h264_mb_cache_t& cache = h->mb.cache;
  Neighbour c = At(cache, list, H264_SCAN8_0 - 8 + 4);
  if (c.ref == -2) c = At(cache, list, H264_SCAN8_0 - 9);
  PredictFrom(At(cache, list, H264_SCAN8_0 - 1), At(cache, list, H264_SCAN8_0 - 8), c, ref, mvp);
}

void h264_mb_predict_mv_pskip(const h264_t* h, int16_t mv[2]) {
  // A missing neighbour, or one that stays still in reference 0, forces zero even if the other
  // moves: left with reference 0 and (0, 0), above with (12, 4), give (0, 0).
  for (const int entry : {H264_SCAN8_0 - 1, H264_SCAN8_0 - 8}) {
    const Neighbour neighbour = At(h->mb.cache, 0, entry);
    if (neighbour.ref == -2 || (neighbour.ref == 0 && h264_pack_mv(neighbour.mv) == 0)) {
      mv[0] = mv[1] = 0;
      return;
    }
  }
  h264_mb_predict_mv_16x16(h, 0, 0, mv);
}

int h264_mb_predict_intra4x4_mode(const h264_t* h, int block) {
  const int8_t* const mode = &h->mb.cache.intra4x4_pred_mode[h264_scan8[block]];
  // The lower number wins, so a negative mode on either side is enough to turn the result into DC.
  const int predicted =
      std::min(h264_mb_pred_mode4x4_fix(mode[-1]), h264_mb_pred_mode4x4_fix(mode[-8]));
  return predicted < 0 ? int{I_PRED_4x4_DC} : predicted;
}

void h264_mb_predict_mv_ref16x16(const h264_t* h, int list, int ref, int16_t mvc[9][2],
                                 int* count) {
  const h264_mb_t& mb = h->mb;
  // There is no bounds check: 1 direct, 1 from half resolution, 4 neighbours and 3 from the
  // earlier picture make exactly 9. Another candidate needs a larger mvc in the callers too.
  // Duplicates stay in.
  int n = 0;
  const auto add = [&](const int16_t mv[2]) { h264_copy_mv(mvc[n++], mv); };

  // In B pictures the direct prediction has left its vectors.
  const int corner = h264_scan8[12];
  if (h->sh.i_type == SLICE_TYPE_B && mb.cache.ref[list][corner] == ref)
    add(mb.cache.mv[list][corner]);

  // What the search at half resolution found in the same reference.
  const int distance = std::abs(h->fenc->i_frame - h->fref[list][0]->i_frame);
  // The distance is measured to the first reference of the list, so the result fits no other.
  // Distance 1 is kept in entry 0.
  if (ref == 0 && distance >= 1 && distance <= h->frames.i_distance) {
    const int16_t(*const mvs)[2] = h->fenc->lowres_mvs[list][distance - 1];
    // 0x7fff in the first vector marks a distance without search results.
    if (mvs[0][0] != 0x7fff) {
      const int16_t* const mv = mvs[mb.i_mb_xy];
      const int16_t doubled[2] = {static_cast<int16_t>(2 * mv[0]), static_cast<int16_t>(2 * mv[1])};
      add(doubled);
    }
  }

  // Entry -1 is a zero vector.
  const int16_t(*const mvr)[2] = mb.mvr[list][ref];
  add(mvr[mb.i_mb_left_xy]);
  add(mvr[mb.i_mb_top_xy]);
  add(mvr[mb.i_mb_topleft_xy]);
  add(mvr[mb.i_mb_topright_xy]);

  // How the same place moved in the picture before, by the time that has passed.
  const h264_frame_t* const before = h->fref[0][0];
  if (before->i_ref[0] > 0) {
    // Fixed point with 8 fraction bits: a POC distance of 4 and an inv_ref_poc of 128 give 512,
    // twice the motion, and 3 becomes (1536 + 128) >> 8 = 6.
    const int scale = (h->fdec->i_poc - h->fref[list][ref]->i_poc) * before->inv_ref_poc;
    const auto add_scaled = [&](int xy) {
      const int16_t* const mv = before->mv16x16[xy];
      const int16_t scaled[2] = {static_cast<int16_t>((mv[0] * scale + 128) >> 8),
                                 static_cast<int16_t>((mv[1] * scale + 128) >> 8)};
      add(scaled);
    };
    add_scaled(mb.i_mb_xy);
    // Right and below aren't coded yet in this picture, so the earlier one is asked. At the
    // picture's edges there is no such macroblock.
    if (mb.i_mb_x < mb.i_mb_width - 1) add_scaled(mb.i_mb_xy + 1);
    if (mb.i_mb_y < mb.i_mb_height - 1) add_scaled(mb.i_mb_xy + mb.i_mb_stride);
  }
  *count = n;
}

}  // namespace OrvanRTC
