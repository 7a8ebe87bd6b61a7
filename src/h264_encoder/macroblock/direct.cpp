// Direct prediction of B macroblocks.
#include <algorithm>
#include <cstdlib>

#include "h264_encoder/macroblock/macroblock_cache.h"
#include "h264_encoder/macroblock/prediction.h"

namespace OrvanRTC {
namespace {

// What the next reference has at this place, for an 8x8 block: the vector of its outer corner.
struct Colocated {
  int8_t ref[2];
  const int16_t* mv[2];
};

// Picks the 4x4 block in the outer corner of the macroblock: i8 = 1 gives x = 1 and y = 0, so
// column 3 of row 0, and i8 = 3 gives column 3 of row 3.
Colocated At(const h264_t* h, int i8) {
  const h264_mb_t& mb = h->mb;
  const h264_frame_t* const next = h->fref[1][0];
  const int x = i8 & 1;
  const int y = i8 >> 1;
  const int block8 = mb.i_b8_xy + x + y * mb.i_b8_stride;
  const int block4 = mb.i_b4_xy + 3 * x + 3 * y * mb.i_b4_stride;
  // Only B pictures have a second list.
  const bool both = next->i_type == H264_TYPE_B || next->i_type == H264_TYPE_BREF;
  // A reference of -1 marks list 1 as unused, so check ref before following the vector of the same
  // list.
  return {{next->ref[0][block8], both ? next->ref[1][block8] : int8_t{-1}},
          {next->mv[0][block4], next->mv[1][block4]}};
}

bool ColocatedIsIntra(const h264_t* h) { return is_intra(h->fref[1][0]->mb_type[h->mb.i_mb_xy]); }

void SetBlock(h264_t* h, int i8, int list, const int16_t mv[2]) {
  h264_macroblock_cache_mv<2, 2>(h, 2 * (i8 & 1), i8 & 2, list, mv);
}

// The movement between the references, shared out by time.
bool PredictTemporal(h264_t* h) {
  constexpr int16_t kStill[2] = {};
  // Reference 0 and no movement are the whole answer for an intra macroblock. For the others the
  // loop below replaces the vectors and the list 0 references, while list 1 stays at reference 0.
  for (int list = 0; list < 2; ++list) {
    h264_macroblock_cache_ref<4, 4>(h, 0, 0, list, 0);
    h264_macroblock_cache_mv<4, 4>(h, 0, 0, list, kStill);
  }
  if (ColocatedIsIntra(h)) return true;
  for (int i8 = 0; i8 < 4; ++i8) {
    const Colocated colocated = At(h, i8);
    // Giving up here or below can leave the cache partly filled, so its contents count only when
    // the result is true.
    if (colocated.ref[0] < 0) return false;
    // The next picture may have had references that this one hasn't.
    const int ref = h->mb.map_col_to_list0[colocated.ref[0]];
    if (ref < 0) return false;
    int16_t mv[2][2];
    for (int i = 0; i < 2; ++i) {
      const int whole = colocated.mv[0][i];
      // With a scale of 128 and a vector of 6, list 0 gets (768 + 128) >> 8 = 3 and list 1 gets 3
      // - 6 = -3. The two always differ by the whole vector.
      mv[0][i] = static_cast<int16_t>((h->mb.dist_scale_factor[ref][0] * whole + 128) >> 8);
      mv[1][i] = static_cast<int16_t>(mv[0][i] - whole);
    }
    h264_macroblock_cache_ref<2, 2>(h, 2 * (i8 & 1), i8 & 2, 0, ref);
    for (int list = 0; list < 2; ++list) SetBlock(h, i8, list, mv[list]);
  }
  return true;
}

// As the neighbours move; what stood still in the next reference does so here.
bool PredictSpatial(h264_t* h) {
  const h264_mb_cache_t& cache = h->mb.cache;
  int ref[2];
  int16_t mv[2][2];
  for (int list = 0; list < 2; ++list) {
    const int8_t* const refs = &cache.ref[list][H264_SCAN8_0];
    // An entry of -2 above and to the right makes the one above and to the left stand in for it.
    const int corner = refs[-8 + 4] == -2 ? refs[-9] : refs[-8 + 4];
    // Any reference is better than none.
    const auto best = std::min({static_cast<uint8_t>(refs[-1]), static_cast<uint8_t>(refs[-8]),
                                static_cast<uint8_t>(corner)});
    // Read as unsigned, -1 and -2 are 255 and 254 and lose to a real index: -1, 0 and 2 give 0. If
    // none is real, -2 may win and is raised to -1.
    ref[list] = std::max<int>(static_cast<int8_t>(best), -1);
    mv[list][0] = mv[list][1] = 0;
    if (ref[list] >= 0) h264_mb_predict_mv_16x16(h, list, ref[list], mv[list]);
  }
  const bool nothing = ref[0] < 0 && ref[1] < 0;
  for (int list = 0; list < 2; ++list) {
    // When neither list has a reference, both use reference 0 with the zero vectors set above.
    h264_macroblock_cache_ref<4, 4>(h, 0, 0, list, nothing ? 0 : ref[list]);
    h264_macroblock_cache_mv<4, 4>(h, 0, 0, list, mv[list]);
  }
  if (nothing || ColocatedIsIntra(h)) return true;
  for (int i8 = 0; i8 < 4; ++i8) {
    const Colocated colocated = At(h, i8);
    // List 1 is looked at only where the block has no list 0 reference.
    const int list = colocated.ref[0] < 0;
    if (colocated.ref[list] != 0) continue;
    const int16_t* const moved = colocated.mv[list];
    // Up to one quarter sample in each direction still counts as standing still.
    if (std::abs(moved[0]) > 1 || std::abs(moved[1]) > 1) continue;
    constexpr int16_t kStill[2] = {};
    for (int k = 0; k < 2; ++k) {
      // A list that points to another reference keeps its predicted vector, even if the block
      // stood still.
      if (ref[k] == 0) SetBlock(h, i8, k, kStill);
    }
  }
  return true;
}

}  // namespace

// Fills the cache with the direct prediction and keeps a copy per 8x8 block, which
// h264_mb_load_mv_direct8x8 can put back later. On false the copy is left as it was.
bool h264_mb_predict_mv_direct16x16(h264_t* h, bool* changed) {
  if (h->param.analyse.i_direct_mv_pred == H264_DIRECT_NONE) return false;
  if (!(h->sh.b_direct_spatial_mv_pred ? PredictSpatial(h) : PredictTemporal(h))) return false;
  h264_mb_cache_t& cache = h->mb.cache;
  // Pairs of 8x8 blocks that differ.
  bool across = false;
  bool along = false;
  if (changed) *changed = false;
  for (int list = 0; list < 2; ++list) {
    // The first entry stands for its whole 8x8 block, because both predictions write vectors and
    // references in units of at least that size.
    const auto differ = [&](int a, int b) {
      return cache.ref[list][h264_scan8[4 * a]] != cache.ref[list][h264_scan8[4 * b]] ||
             h264_pack_mv(cache.mv[list][h264_scan8[4 * a]]) !=
                 h264_pack_mv(cache.mv[list][h264_scan8[4 * b]]);
    };
    across |= differ(0, 1) || differ(2, 3);
    along |= differ(0, 2) || differ(1, 3);
    for (int i8 = 0; i8 < 4; ++i8) {
      const int entry = h264_scan8[4 * i8];
      int16_t* const mv = cache.direct_mv[list][i8];
      if (changed) {
        *changed |= cache.direct_ref[list][i8] != cache.ref[list][entry] ||
                    h264_pack_mv(mv) != h264_pack_mv(cache.mv[list][entry]);
      }
      // This must follow the comparison above, which needs the values of the previous call.
      h264_copy_mv(mv, cache.mv[list][entry]);
      cache.direct_ref[list][i8] = cache.ref[list][entry];
    }
  }
  // Differences only between left and right leave two columns, 8x16; only between top and bottom,
  // two rows, 16x8.
  cache.i_direct_partition = across ? (along ? D_8x8 : D_8x16) : along ? D_16x8 : D_16x16;
  h->mb.i_partition = cache.i_direct_partition;
  return true;
}

// Needs an earlier successful h264_mb_predict_mv_direct16x16 for this macroblock, since it only
// copies what that one stored.
void h264_mb_load_mv_direct8x8(h264_t* h, int i8) {
  const h264_mb_cache_t& cache = h->mb.cache;
  for (int list = 0; list < 2; ++list) {
    h264_macroblock_cache_ref<2, 2>(h, 2 * (i8 & 1), i8 & 2, list, cache.direct_ref[list][i8]);
    SetBlock(h, i8, list, cache.direct_mv[list][i8]);
  }
}

}  // namespace OrvanRTC
