/*
 * Searches a reference frame for the whole-sample vector that best matches one block, scoring
 * places by SAD plus the cost of the vector. The searches share BlockSearch: they propose places,
 * Try keeps the best, and all but the hexagon search answer with FinalScore, a variance with the
 * vector's full cost. vp8_stepped_search repeats the diamond search from ever smaller rings and
 * keeps the best run. Places are in whole samples and centers in eighths. The diamond search needs
 * vp8_init_search_sites to have run, and a vp8_search_window may narrow the limits that the
 * searches read.
 */
#include "vp8/encoder/search/motion_search.h"

#include <algorithm>
#include <cstddef>
#include <limits>

namespace OrvanRTC {
namespace {

constexpr int kLongestSearch = 255;  // whole samples from the center, which vectors can still say

vp8_mv Moved(vp8_mv mv, int rows, int columns) {
  return {static_cast<int16_t>(mv.row + rows), static_cast<int16_t>(mv.col + columns)};
}

// One block against one reference.
class BlockSearch {
 public:
  // Keeps the center in both units: SAD costs compare whole samples, the final cost eighths. x,
  // set and the sample buffers must outlive the object.
  BlockSearch(const vp8_macroblock* x, const vp8_block* b, const vp8_blockd* d, int sadpb,
              const vp8_variance_fn_set* set, vp8_mv center)
      : x_(*x),
        set_(*set),
        source_(*b->base_src + b->src),
        source_stride_(b->src_stride),
        reference_(x->xd.pre.y_buffer + d->offset),
        stride_(x->xd.pre.y_stride),
        sadpb_(sadpb),
        center_(center),
        whole_center_(vp8_whole_samples(center)) {}

  const uint8_t* At(vp8_mv mv) const {
    return reference_ + static_cast<ptrdiff_t>(mv.row) * stride_ + mv.col;
  }
  int Cost(vp8_mv mv) const {
    return vp8_mvsad_err_cost(mv, whole_center_, x_.mv_sad_costs, sadpb_);
  }
  // SAD and cost.
  int Score(vp8_mv mv) const {
    return static_cast<int>(set_.sad(source_, source_stride_, At(mv), stride_,
                                     std::numeric_limits<uint32_t>::max())) +
           Cost(mv);
  }
  // The diamond and refining searches stay one sample short of the limits; the hexagon search may
  // land on them.
  bool IsStrictlyInside(vp8_mv mv) const {
    return mv.row > x_.mv_row_min && mv.row < x_.mv_row_max && mv.col > x_.mv_col_min &&
           mv.col < x_.mv_col_max;
  }
  bool IsInside(vp8_mv mv) const {
    return mv.row >= x_.mv_row_min && mv.row <= x_.mv_row_max && mv.col >= x_.mv_col_min &&
           mv.col <= x_.mv_col_max;
  }

  // Tries `count` places, those that `allow` lets pass, in their order. Answers the index of the
  // last that lowered the score, or -1.
  template <typename Allowed>
  int Try(const vp8_mv* places, int count, const Allowed& allow, int* best_score) const {
    int best = -1;
    const auto consider = [&](int i, uint32_t sad) {
      // A SAD that already reaches the best score is dropped before its cost is looked up, which
      // relies on costs not being negative.
      if (sad >= static_cast<uint32_t>(*best_score)) return;
      const int score = static_cast<int>(sad) + Cost(places[i]);
      // Starting from 500, totals of 480, 510, 470 and 470 leave index 2, as an equal score does
      // not replace.
      if (score >= *best_score) return;
      *best_score = score;
      best = i;
    };
    int i = 0;
    for (; i + 4 <= count; i += 4) {
      // The four-way kernel takes all its places at once, so one forbidden place sends the group
      // through single SADs. Each of those is given the score as it stands by then.
      if (!std::all_of(places + i, places + i + 4, allow)) {
        for (int j = i; j < i + 4; ++j) TryOne(places[j], j, allow, *best_score, consider);
        continue;
      }
      const uint8_t* const references[4] = {At(places[i]), At(places[i + 1]), At(places[i + 2]),
                                            At(places[i + 3])};
      uint32_t sads[4];
      set_.sad_x4d(source_, source_stride_, references, stride_, sads);
      for (int j = 0; j < 4; ++j) consider(i + j, sads[j]);
    }
    for (; i < count; ++i) TryOne(places[i], i, allow, *best_score, consider);
    return best;
  }

  // The variance, with the full cost of the vector.
  int FinalScore(vp8_mv mv, const int32_t* const costs[2]) const {
    uint32_t sse;
    const uint32_t variance = set_.variance(source_, source_stride_, At(mv), stride_, &sse);
    // On another scale than SAD scores, so the two must not be compared. The center in eighths
    // matches the converted vector.
    return static_cast<int>(variance) +
           vp8_mv_err_cost(vp8_in_eighths(mv), center_, costs, x_.errorperbit);
  }

 private:
  template <typename Allowed, typename Consider>
  void TryOne(vp8_mv place, int i, const Allowed& allow, int limit,
              const Consider& consider) const {
    if (!allow(place)) return;
    consider(i,
             set_.sad(source_, source_stride_, At(place), stride_, static_cast<uint32_t>(limit)));
  }

  const vp8_macroblock& x_;
  const vp8_variance_fn_set& set_;
  const uint8_t* const source_;
  const int source_stride_;
  const uint8_t* const reference_;
  const int stride_;
  const int sadpb_;
  const vp8_mv center_, whole_center_;
};

}  // namespace

void vp8_clamp_to_limits(const vp8_macroblock* x, vp8_mv* mv) {
  // The vector must be in whole samples like the limits, and each minimum no larger than its
  // maximum, as std::clamp requires.
  mv->row = static_cast<int16_t>(std::clamp<int>(mv->row, x->mv_row_min, x->mv_row_max));
  mv->col = static_cast<int16_t>(std::clamp<int>(mv->col, x->mv_col_min, x->mv_col_max));
}

void vp8_init_search_sites(vp8_macroblock* x, int stride, bool diamond) {
  static constexpr int kDirections[8][2] = {{-1, 0},  {1, 0},  {0, -1}, {0, 1},
                                            {-1, -1}, {-1, 1}, {1, -1}, {1, 1}};
  x->sites_per_step = diamond ? 4 : 8;
  x->ss_count = 0;
  const auto add = [&](int row, int column) {
    x->ss[x->ss_count++] = {{static_cast<int16_t>(row), static_cast<int16_t>(column)},
                            row * stride + column};
  };
  add(0, 0);
  // Rings of length 128 down to 1 make eight; with the center that is 33 sites for the diamond and
  // 65 otherwise, which x->ss must hold.
  for (int length = 128; length > 0; length /= 2) {
    for (int i = 0; i < x->sites_per_step; ++i) {
      add(kDirections[i][0] * length, kDirections[i][1] * length);
    }
  }
}

int vp8_mvsad_err_cost(vp8_mv mv, vp8_mv reference, const int32_t* const costs[2], int weight) {
  // Differences can be negative, so each pointer must aim inside its table, at the entry for zero.
  // Adding 128 rounds: a sum of 300 with weight 10 gives 3128 >> 8 = 12.
  return ((costs[0][mv.row - reference.row] + costs[1][mv.col - reference.col]) * weight + 128) >>
         8;
}

int vp8_mv_err_cost(vp8_mv mv, vp8_mv reference, const int32_t* const costs[2], int weight) {
  return ((costs[0][(mv.row - reference.row) >> 1] + costs[1][(mv.col - reference.col) >> 1]) *
              weight +
          128) >>
         8;
}

int vp8_mv_bit_cost(vp8_mv mv, vp8_mv reference, const int32_t* const costs[2], int weight) {
  // Divides by 128 without rounding: a sum of 300 with weight 96 gives 225, where vp8_mv_err_cost
  // gives 113.
  return ((costs[0][(mv.row - reference.row) >> 1] + costs[1][(mv.col - reference.col) >> 1]) *
          weight) >>
         7;
}

int vp8_diamond_search_sad(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, const vp8_mv* start,
                           vp8_mv* best, int step, int sadpb, int* num00,
                           const vp8_variance_fn_set* set, const int32_t* const costs[2],
                           const vp8_mv* center) {
  const BlockSearch search(x, b, d, sadpb, set, *center);
  vp8_mv here = *start;
  vp8_clamp_to_limits(x, &here);
  const vp8_mv clamped_start = here;
  int score = search.Score(here);
  *num00 = 0;
  const int sites = x->sites_per_step;
  // Entry 0 is the center, so a ring starts at step * sites + 1. With four sites, step 2 begins at
  // entry 9, the ring of length 32.
  for (int first = step * sites + 1; first + sites <= x->ss_count; first += sites) {
    vp8_mv places[8];
    for (int i = 0; i < sites; ++i) {
      const vp8_mv site = x->ss[first + i].mv;
      places[i] = Moved(here, site.row, site.col);
    }
    const int winner = search.Try(
        places, sites, [&](vp8_mv mv) { return search.IsStrictlyInside(mv); }, &score);
    if (winner >= 0) {
      here = places[winner];
    } else if (here == clamped_start) {
      // Counts rings that left the search at its start; vp8_stepped_search uses it to pass over
      // runs that would repeat them.
      ++*num00;
    }
  }
  *best = here;
  return search.FinalScore(here, costs);
}

int vp8_refining_search_sad(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, vp8_mv* mv, int sadpb,
                            int range, const vp8_variance_fn_set* set,
                            const int32_t* const costs[2], const vp8_mv* center) {
  const BlockSearch search(x, b, d, sadpb, set, *center);
  // The start is not clamped here, so the block at mv must already be readable.
  int score = search.Score(*mv);
  for (int i = 0; i < range; ++i) {
    const vp8_mv places[4] = {Moved(*mv, -1, 0), Moved(*mv, 0, -1), Moved(*mv, 0, 1),
                              Moved(*mv, 1, 0)};
    const int winner = search.Try(
        places, 4, [&](vp8_mv place) { return search.IsStrictlyInside(place); }, &score);
    if (winner < 0) break;
    *mv = places[winner];
  }
  return search.FinalScore(*mv, costs);
}

int vp8_full_search_sad(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, const vp8_mv* start,
                        int sadpb, int distance, const vp8_variance_fn_set* set,
                        const int32_t* const costs[2], const vp8_mv* center) {
  const BlockSearch search(x, b, d, sadpb, set, *center);
  vp8_mv best = *start;
  int score = search.Score(best);
  // The end is exclusive: distance 16 around 0 covers -16 to 15, and a place on the upper limit is
  // left out.
  const int last_row = std::min(start->row + distance, x->mv_row_max);
  const int last_column = std::min(start->col + distance, x->mv_col_max);
  for (int row = std::max(start->row - distance, x->mv_row_min); row < last_row; ++row) {
    for (int column = std::max(start->col - distance, x->mv_col_min); column < last_column;
         ++column) {
      const vp8_mv place = {static_cast<int16_t>(row), static_cast<int16_t>(column)};
      if (search.Try(
              &place, 1, [](vp8_mv) { return true; }, &score) == 0)
        best = place;
    }
  }
  // The result goes to the block, in whole samples, as there is no output parameter.
  d->bmi.mv = best;
  return search.FinalScore(best, costs);
}

int vp8_hex_search(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, vp8_mv start, vp8_mv* best,
                   int search_param, int sadpb, const vp8_variance_fn_set* set, vp8_mv center) {
  // Around the center, against the clock; the next three continue in the direction of the last.
  static constexpr int kHexagon[6][2] = {{-1, -2}, {1, -2}, {2, 0}, {1, 2}, {-1, 2}, {-2, 0}};
  static constexpr int kRanges[6] = {127, 63, 31, 15, 6, 4};
  constexpr int kFineSteps = 8;

  const BlockSearch search(x, b, d, sadpb, set, center);
  const auto is_inside = [&](vp8_mv mv) { return search.IsInside(mv); };
  vp8_mv here = start;
  vp8_clamp_to_limits(x, &here);
  int score = search.Score(here);

  // From search_param 6 on the hexagon is passed over and only the single-sample steps run.
  const int range = search_param < 6 ? kRanges[search_param] : 0;
  int direction = -1;
  for (int i = 0; i < range; ++i) {
    vp8_mv places[6];
    const int count = direction < 0 ? 6 : 3;
    // After a move in direction 2 only 1, 2 and 3 are new; the others are the old center and two
    // places considered before.
    const int first = direction < 0 ? 0 : (direction + 5) % 6;
    for (int j = 0; j < count; ++j) {
      const auto& offset = kHexagon[(first + j) % 6];
      places[j] = Moved(here, offset[0], offset[1]);
    }
    const int winner = search.Try(places, count, is_inside, &score);
    if (winner < 0) break;
    here = places[winner];
    direction = (first + winner) % 6;
  }

  for (int i = 0; i < kFineSteps; ++i) {
    const vp8_mv places[4] = {Moved(here, 0, -1), Moved(here, -1, 0), Moved(here, 1, 0),
                              Moved(here, 0, 1)};
    const int winner = search.Try(places, 4, is_inside, &score);
    if (winner < 0) break;
    here = places[winner];
  }
  *best = here;
  return score;
}

vp8_stepped_result vp8_stepped_search(vp8_macroblock* x, vp8_block* b, vp8_blockd* d, vp8_mv start,
                                      vp8_mv* best, int step, int further_steps, int sadpb,
                                      const vp8_variance_fn_set* set, vp8_mv center) {
  int unmoved;
  const auto search = [&](int from, vp8_mv* result) {
    return vp8_kernels.diamond_search_sad(x, b, d, &start, result, from, sadpb, &unmoved, set,
                                          x->mv_costs, &center);
  };
  vp8_stepped_result result = {search(step, best), true};
  // Steps that did not move the search the first time would not now.
  int n = unmoved;
  int skips = 0;
  if (n > further_steps) result.wants_refinement = false;
  while (n < further_steps) {
    ++n;
    // Rings that failed around the start would fail there again. If the run at n = 3 reports 2,
    // runs 4 and 5 are skipped and 6 is next.
    if (skips > 0) {
      --skips;
      continue;
    }
    vp8_mv other;
    const int score = search(step + n, &other);
    skips = unmoved;
    // With 5 further steps, a run at n = 3 that reports 3 covers all the rest, so no refinement is
    // asked for.
    if (skips > further_steps - n) result.wants_refinement = false;
    if (score < result.score) {
      result.score = score;
      *best = other;
    }
  }
  return result;
}

vp8_search_window::vp8_search_window(vp8_macroblock* x, vp8_mv center)
    : x_(*x),
      col_min_(x->mv_col_min),
      col_max_(x->mv_col_max),
      row_min_(x->mv_row_min),
      row_max_(x->mv_row_max) {
  // The lower end rounds up and the upper down, so both stay within 255 samples of the center: col
  // 10 gives at most -253 to 256, which is 2034 and 2038 eighths away, under 2040.
  x_.mv_col_min = std::max(x_.mv_col_min, ((center.col + 7) >> 3) - kLongestSearch);
  x_.mv_col_max = std::min(x_.mv_col_max, (center.col >> 3) + kLongestSearch);
  x_.mv_row_min = std::max(x_.mv_row_min, ((center.row + 7) >> 3) - kLongestSearch);
  x_.mv_row_max = std::min(x_.mv_row_max, (center.row >> 3) + kLongestSearch);
}

vp8_search_window::~vp8_search_window() {
  // The saved limits come back when the window goes out of scope, so nested windows must end in
  // reverse order.
  x_.mv_col_min = col_min_;
  x_.mv_col_max = col_max_;
  x_.mv_row_min = row_min_;
  x_.mv_row_max = row_max_;
}

}  // namespace OrvanRTC
