/*
 * Quantises blocks so that squared error plus lambda times bits is small, rather than the error
 * alone. Each h264_quant_*_trellis function keeps a copy of the coefficients, lets h->quantf find
 * the nearest levels, and loads both into a Block. Search then picks for each level the nearest or
 * the one below, with CabacSearch or SearchCavlc as the picture parameter set asks, and Store puts
 * the result back with its signs. The return value says whether a level is left. Where
 * i_psy_trellis is set, h264_psy_trellis_init must have filled the source's coefficients first.
 */
#include "h264_encoder/macroblock/trellis.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "h264_encoder/macroblock/cabac_syntax.h"
#include "h264_encoder/macroblock/cavlc_syntax.h"
#include "h264_encoder/macroblock/counters.h"
#include "h264_encoder/macroblock/quant_tables.h"

namespace OrvanRTC {
namespace {

// Coefficients in scan order, and for each the level that is nearest. Only that one and the one
// below are ever worth a thought.
struct Block {
  // Without a default, like lambda: both must be set before a search. The arrays start out unset
  // too and are filled up to last at least, which is as far as the searches read.
  int category;
  int first = 0;  // 1 for AC blocks.
  int end = 16;
  bool whole = false;  // Has the DC of its samples.
  int64_t lambda;      // of 1/256 bit, 4 fractional bits
  int last = -1;       // non-zero nearest level
  int16_t value[64];
  int16_t nearest[64];  // magnitudes
  uint16_t weight[64];
  // Has 8 fractional bits: 2560 is a step of 10.
  int32_t unquant[64];
  int16_t chosen[64];  // the result

  // Where detail counts as such: how much, the source's coefficients, and their weights.
  int psy = 0;
  // Set by KeepDetail, and read only while psy is not 0.
  int16_t source[64];
  uint16_t psy_weight[64];
};

// Of the squared error, when a coefficient becomes this level.
int64_t Distortion(const Block& block, int i, int level, bool alone) {
  const int value = block.value[i];
  // With a step of 10, unquant 2560, level 3 gives (7680 + 128) >> 8 = 30. A value of -33 then has
  // an error of 3; the sign can be left out, as the error is squared.
  const int rebuilt = static_cast<int>((int64_t{block.unquant[i]} * level + 128) >> 8);
  int error = std::abs(value) - rebuilt;
  // A lone DC reaches the samples as a whole number.
  if (alone && i == 0 && block.whole)
    error = value - (((value < 0 ? -rebuilt : rebuilt) + 8) & ~15);
  // For a lone DC, 30 was rounded to (30 + 8) & ~15 = 32, so a value of 33 has an error of 1 and
  // not 3. A rebuilt 7 becomes 0 and gains nothing.
  int64_t distortion = int64_t{error} * error * block.weight[i];
  if (block.psy && i > 0) {
    // What will be shown has this much of the detail.
    const int prediction = block.source[i] - value;
    // The source less the residual is the prediction; with the rebuilt residual added it is what a
    // decoder shows. The term is subtracted, so the distortion may fall below zero, which does no
    // harm where costs are only compared.
    const int shown = std::abs(prediction + (value < 0 ? -rebuilt : rebuilt));
    distortion -= int64_t{block.psy} * block.psy_weight[i] * shown;
  }
  return distortion;
}

// Arithmetic coding: the best sequence of levels from the last to the first. Which contexts the
// next level takes depends on those before it, as one of eight states says; of all sequences that
// end in the same state only the cheapest can be part of the best.
class CabacSearch {
 public:
  // Good for one Run, as used_ is not set back.
  CabacSearch(const h264_t* h, Block* block)
      : block_(*block),
        contexts_(h->cabac.state),
        positions_(block->category, h->mb.i_chroma_format) {}

  bool Run() {
    // Each path carries its own copy of the level contexts, because its levels adapt them in their
    // own way. The contexts for significance and last are read as they were at the start and do
    // not adapt during the search.
    const uint8_t* const levels = contexts_ + cabac::kLevel[block_.category];
    for (Path& path : now_) path.cost = kNone;
    now_[0] = {};
    // Entry 0 is a zero level that points to itself, so a walk that reaches it reads zeros from
    // there on.
    choices_[0] = {};
    std::copy_n(levels, kLevelContexts, now_[0].contexts);
    for (int i = block_.last; i >= block_.first; --i) {
      FindBinCosts(i);
      if (block_.nearest[i]) {
        ChooseLevel(i);
      } else {
        // A zero here has the same distortion on all paths, so that is left out. State 0 pays no
        // bits either: zeros above the last level are not coded.
        for (int state = 1; state < kStates; ++state) {
          Path& path = now_[state];
          if (path.cost == kNone) continue;
          path.cost += Rate(zero_);
          path.choice = Remember(path.choice, 0);
        }
      }
    }
    const Path* const best = std::min_element(
        now_, now_ + kStates, [](const Path& a, const Path& b) { return a.cost < b.cost; });
    // State 0 has no level at all. It also wins a tie, as min_element returns the first. Nothing
    // is written to chosen then, and Store clears the levels.
    if (best == now_) return false;
    // Paths were built from the last position down, so the links lead from the first position up.
    int choice = best->choice;
    for (int i = block_.first; i <= block_.last; ++i) {
      block_.chosen[i] = static_cast<int16_t>(choices_[choice].level);
      choice = choices_[choice].next;
    }
    return true;
  }

 private:
  static constexpr int kStates = 8;  // 0: no level yet
  static constexpr int kLevelContexts = 10;
  static constexpr int64_t kNone = INT64_MAX;

  struct Path {
    int64_t cost;
    int choice;  // that of the lowest position so far
    uint8_t contexts[kLevelContexts];
  };
  struct Choice {
    uint16_t next;  // that of the position above; 0 for none, from where on all is zero
    uint16_t level;
  };

  // Drops the 4 fractional bits of lambda: a size of 256, one bit, at a lambda of 16 costs 256.
  int64_t Rate(int size) const { return (size * block_.lambda) >> 4; }

  // Entries are never changed once made, so paths can share their tails. A position adds at most
  // two for each of the eight states, which is what choices_ has room for.
  int Remember(int next, int level) {
    choices_[++used_] = {static_cast<uint16_t>(next), static_cast<uint16_t>(level)};
    return used_;
  }

  // Whether there is a level here, and whether it is the last.
  void FindBinCosts(int i) {
    const int place = i - block_.first;
    zero_ = level_ = last_level_ = 0;
    // The last place has no flags of its own: when it is reached without an earlier last level,
    // its level is implied, and the costs stay 0.
    if (i == block_.end - 1) return;
    const int significant =
        contexts_[cabac::kSignificant[block_.category] + positions_.significant[place]];
    const int last = contexts_[cabac::kLast[block_.category] + positions_.last[place]];
    // The state as it is gives the cost of a 0, with its lowest bit flipped that of a 1. A level
    // takes a 1 for significance, then a 0 if others follow in scan order or a 1 if it is the
    // last.
    zero_ = h264_cabac_entropy[significant];
    level_ = h264_cabac_entropy[significant ^ 1] + h264_cabac_entropy[last];
    last_level_ = h264_cabac_entropy[significant ^ 1] + h264_cabac_entropy[last ^ 1];
  }

  void ChooseLevel(int i) {
    // now_ is written while the old paths are still being read, hence the copy.
    std::copy_n(now_, kStates, before_);
    for (Path& path : now_) path.cost = kNone;
    const int nearest = block_.nearest[i];
    for (int state = 0; state < kStates; ++state) {
      const Path& path = before_[state];
      if (path.cost == kNone) continue;
      for (const int level : {nearest - 1, nearest}) {
        // In state 0 all higher places are zero, so a level at place 0 would be a lone DC.
        const int64_t cost = path.cost + Distortion(block_, i, level, state == 0);
        if (level == 0) {
          Path* const next = &now_[state];
          const int64_t total = cost + (state == 0 ? 0 : Rate(zero_));
          if (total >= next->cost) continue;
          *next = path;
          next->cost = total;
          // State 0 stores no entry, as its choice stays 0 until the first level is taken.
          if (state > 0) next->choice = Remember(path.choice, 0);
        } else {
          TakeLevel(path, state, level, cost);
        }
      }
    }
  }

  void TakeLevel(const Path& path, int state, int level, int64_t cost) {
    constexpr int kPrefix = 15;
    const int one = cabac::kLevelIsOne[state];
    // The cap keeps to the contexts that the category has.
    const int above_one = std::min<int>(cabac::kLevelAboveOne[state], positions_.most_above_one);
    // Levels from 15 on share the longest prefix and add a suffix: level 20 has length 14 and a
    // suffix for 5.
    const int length = std::min(level, kPrefix) - 1;
    // The search runs backwards, so the first level that a path takes is the last one in the
    // stream.
    int size = state == 0 ? last_level_ : level_;
    if (level == 1) {
      size += h264_cabac_entropy[path.contexts[one]] + H264_WHOLE_BIT;
    } else {
      size += h264_cabac_entropy[path.contexts[one] ^ 1] +
              unary_.size[length][path.contexts[above_one]];
      if (level >= kPrefix)
        size += bs_size_ue(static_cast<uint32_t>(level - kPrefix)) * H264_WHOLE_BIT;
    }
    Path* const next = &now_[level == 1 ? cabac::kAfterOne[state] : cabac::kAfterAboveOne[state]];
    const int64_t total = cost + Rate(size);
    // On a tie the path that came first stays.
    if (total >= next->cost) return;
    *next = path;
    next->cost = total;
    next->choice = Remember(path.choice, level);
    // Adapts the path's copy just as coding the level would: first the bin that tells 1 from more,
    // then the bins of the prefix.
    next->contexts[one] = cabac_state_transition_table[path.contexts[one]][level > 1];
    if (level > 1) next->contexts[above_one] = unary_.state[length][path.contexts[above_one]];
  }

  Block& block_;
  const uint8_t* const contexts_;
  const cabac::Positions positions_;
  const h264_cabac_unary_t& unary_ = h264_cabac_unary();
  int zero_ = 0;
  int level_ = 0;
  int last_level_ = 0;
  Path now_[kStates];
  Path before_[kStates];
  int used_ = 0;
  Choice choices_[1 + 2 * kStates * 64];
};

// With variable-length codes each level depends on all others. From a fair start, the change that
// gains most is made until none gains.
bool SearchCavlc(const h264_t* h, int column, Block* block) {
  alignas(32) int16_t levels[16] = {};
  int64_t gain[16] = {};  // of the nearest level over the one below
  bool is_nearest[16];
  // Keeps levels and is_nearest in step; levels has signs, since the writer needs them.
  const auto set = [&](int i, bool nearest) {
    is_nearest[i] = nearest;
    const int level = block->nearest[i] - !nearest;
    levels[i] = static_cast<int16_t>(block->value[i] < 0 ? -level : level);
  };
  // With unquant 2560, a step of 10, and a nearest level of 2, the limit lies at 17.5: a value of
  // 18 starts at 2, one of 17 at 1.
  for (int i = block->first; i <= block->last; ++i) {
    const int nearest = block->nearest[i];
    if (nearest == 0) continue;
    gain[i] = Distortion(*block, i, nearest - 1, false) - Distortion(*block, i, nearest, false);
    // The nearest only where it is nearer by far: beyond three quarters of the step.
    const int64_t three_quarters = int64_t{block->unquant[i]} * (4 * nearest - 1) / 4;
    set(i, 256 * int64_t{std::abs(block->value[i])} >= three_quarters);
  }
  // The whole block is written to a counter instead of the stream, since one level can change the
  // codes of the others. A block without levels still costs its token.
  const auto rate = [&] {
    CavlcCounter counter;
    if (std::any_of(levels + block->first, levels + 16, [](int level) { return level != 0; })) {
      cavlc::WriteLevels(h, &counter, block->category, column, levels + block->first);
    } else {
      cavlc::WriteCode(&counter, h264_coeff_token[column][0][0]);
    }
    return (counter.size() * block->lambda) >> 4;
  };
  for (int64_t now = rate();;) {
    int best = -1;
    int64_t best_cost = now;
    int64_t best_rate = 0;
    for (int i = block->first; i <= block->last; ++i) {
      // Either there is no level here, or its change is already made, or both levels are equally
      // good.
      if (gain[i] == 0) continue;
      const bool nearest = is_nearest[i];
      set(i, !nearest);
      const int64_t changed = rate();
      set(i, nearest);
      // Leaving the nearest level adds its gain to the distortion, going to it takes the gain
      // away. If now is 5000 and the new rate 4200, losing a gain of 600 gives 4800 and is worth
      // it.
      const int64_t cost = changed + (nearest ? gain[i] : -gain[i]);
      if (cost >= best_cost) continue;
      best = i;
      best_cost = cost;
      best_rate = changed;
    }
    if (best < 0) break;
    set(best, !is_nearest[best]);
    gain[best] = 0;  // Not back again.
    // Only the rate is kept, as costs are relative to the present distortion. The loop ends
    // because each position changes at most once.
    now = best_rate;
  }
  bool any = false;
  for (int i = block->first; i <= block->last; ++i) {
    block->chosen[i] = static_cast<int16_t>(std::abs(levels[i]));
    any |= levels[i] != 0;
  }
  return any;
}

int64_t Lambda(const h264_t* h, int list) {
  // The list alone tells the kind of block; for the chroma planes of 4:4:4 it may be a chroma list
  // though the transform is that of luma.
  const bool intra = list == CQM_4IY || list == CQM_4IC;
  const bool chroma = list == CQM_4IC || list == CQM_4PC;
  return h->mb.i_trellis_lambda2[chroma][intra];
}

// `dct` holds the nearest levels, `original` the coefficients.
void Load(const int16_t* dct, const int16_t* original, const uint8_t* scan, Block* block) {
  for (int i = block->first; i < block->end; ++i) {
    block->value[i] = original[scan[i]];
    block->nearest[i] = static_cast<int16_t>(std::abs(dct[scan[i]]));
    // Ends as the highest place with a level, or stays -1. Callers must set first and end before.
    if (block->nearest[i]) block->last = i;
  }
}

bool Store(bool any, const Block& block, const uint8_t* scan, int16_t* dct) {
  // Places above last are zero from the quantiser already, and a DC below first is not touched.
  // The sign comes from the coefficient, as chosen holds magnitudes.
  for (int i = block.first; i <= block.last; ++i) {
    const int level = any ? block.chosen[i] : 0;
    dct[scan[i]] = static_cast<int16_t>(block.value[i] < 0 ? -level : level);
  }
  return any;
}

bool Search(const h264_t* h, int column_block, Block* block) {
  if (h->pps.b_cabac) return CabacSearch(h, block).Run();
  const int column = block->category == DCT_CHROMA_DC ? cavlc::ChromaDcColumn(h->mb)
                                                      : cavlc::Column(h, column_block);
  return SearchCavlc(h, column, block);
}

void FillDcScales(const h264_t* h, int list, int qp, Block* block) {
  std::fill_n(block->weight, block->end, uint16_t{256});
  // Twice the step, to match the callers, who quantise DCs with half the multiplier. The weights
  // are equal because no DC shows more than another.
  std::fill_n(block->unquant, block->end, 2 * h->unquant4_mf[list][qp][0]);
}

template <typename Weight>
void KeepDetail(const h264_t* h, const int16_t* source, const uint8_t* scan, Weight weight,
                Block* block) {
  // Needs Load before it, as it fills the arrays only up to last.
  block->psy = h->mb.i_psy_trellis;
  for (int i = block->first; i <= block->last; ++i) {
    block->source[i] = source[scan[i]];
    block->psy_weight[i] = static_cast<uint16_t>(weight(scan[i]));
  }
}

}  // namespace

bool h264_quant_4x4_trellis(h264_t* h, int16_t dct[16], int list, int qp, int category, int block) {
  alignas(32) int16_t original[16];
  std::memcpy(original, dct, sizeof(original));
  if (!h->quantf.quant_4x4(dct, h->quant4_mf[list][qp], h->quant4_bias0[list][qp])) return false;
  Block job;
  job.category = category;
  // Categories with 15 coefficients leave out the DC, so the scan starts at 1 and no DC is ever
  // alone.
  job.first = cabac::kCoefficients[category] == 15;
  job.whole = job.first == 0;
  job.lambda = Lambda(h, list);
  Load(dct, original, h264_zigzag_scan4, &job);
  // The quantiser looks at all 16 places and may have found nothing but the DC of an AC block.
  if (job.last < 0) return false;
  for (int i = job.first; i <= job.last; ++i) {
    job.weight[i] = static_cast<uint16_t>(h264_dct4_weight(h264_zigzag_scan4[i]));
    job.unquant[i] = h->unquant4_mf[list][qp][h264_zigzag_scan4[i]];
  }
  // Source coefficients exist for the first plane alone, whose blocks are 0 to 15.
  if (h->mb.i_psy_trellis && block < 16)
    KeepDetail(h, h->mb.pic.fenc_dct4[block], h264_zigzag_scan4, h264_dct4_detail_weight, &job);
  return Store(Search(h, block, &job), job, h264_zigzag_scan4, dct);
}

bool h264_quant_8x8_trellis(h264_t* h, int16_t dct[64], int list, int qp, int i8) {
  alignas(32) int16_t original[64];
  std::memcpy(original, dct, sizeof(original));
  if (!h->quantf.quant_8x8(dct, h->quant8_mf[list][qp], h->quant8_bias0[list][qp])) return false;
  Block job;
  job.category = h264_plane_category(DCT_LUMA_8x8, i8 >> 2);
  job.end = 64;
  job.whole = true;
  job.lambda = Lambda(h, list);
  Load(dct, original, h264_zigzag_scan8, &job);
  for (int i = 0; i <= job.last; ++i) {
    job.weight[i] = static_cast<uint16_t>(h264_dct8_weight(h264_zigzag_scan8[i]));
    job.unquant[i] = h->unquant8_mf[list][qp][h264_zigzag_scan8[i]];
  }
  if (h->mb.i_psy_trellis && i8 < 4)
    KeepDetail(h, h->mb.pic.fenc_dct8[i8], h264_zigzag_scan8, h264_dct8_detail_weight, &job);
  if (h->pps.b_cabac) return Store(Search(h, 0, &job), job, h264_zigzag_scan8, dct);

  // Variable-length codes take every fourth level as a block of its own.
  bool any = false;
  uint8_t* const counts = h->mb.cache.non_zero_count;
  for (int part = 0; part < 4; ++part) {
    Block quarter;
    quarter.category = DCT_LUMA_4x4;
    quarter.lambda = job.lambda;
    quarter.psy = job.psy;
    for (int i = 0; i < 16 && 4 * i + part <= job.last; ++i) {
      // Part 1 takes the places 1, 5, 9 and so on. If job.last is 10, part 3 has just 3 and 7, and
      // the loop ends at i = 2.
      const int from = 4 * i + part;
      quarter.value[i] = job.value[from];
      quarter.nearest[i] = job.nearest[from];
      quarter.weight[i] = job.weight[from];
      quarter.unquant[i] = job.unquant[from];
      if (quarter.psy) {
        quarter.source[i] = job.source[from];
        quarter.psy_weight[i] = job.psy_weight[from];
      }
      if (quarter.nearest[i]) quarter.last = i;
    }
    const int block = 4 * i8 + part;
    const bool found = quarter.last >= 0 && Search(h, block, &quarter);
    for (int i = 0; 4 * i + part <= job.last; ++i)
      job.chosen[4 * i + part] = found && i <= quarter.last ? quarter.chosen[i] : int16_t{0};
    // A provisional count, there while the later parts find their column from their neighbours.
    // All four are cleared below, so the caller has to set the real ones.
    counts[h264_scan8[block]] = found;
    any |= found;
  }
  for (int part = 0; part < 4; ++part) counts[h264_scan8[4 * i8 + part]] = 0;
  return Store(any, job, h264_zigzag_scan8, dct);
}

// Runs on the 16 DCs of one plane. Half the multiplier with twice the bias doubles the step and
// keeps the rounding in proportion.
bool h264_quant_luma_dc_trellis(h264_t* h, int16_t dct[16], int qp, int plane) {
  const int list = plane ? CQM_4IC : CQM_4IY;
  alignas(32) int16_t original[16];
  std::memcpy(original, dct, sizeof(original));
  if (!h->quantf.quant_4x4_dc(dct, h->quant4_mf[list][qp][0] >> 1,
                              h->quant4_bias0[list][qp][0] << 1)) {
    return false;
  }
  Block job;
  job.category = h264_plane_category(DCT_LUMA_DC, plane);
  job.lambda = Lambda(h, list);
  Load(dct, original, h264_zigzag_scan4, &job);
  FillDcScales(h, list, qp, &job);
  return Store(Search(h, 16 * plane, &job), job, h264_zigzag_scan4, dct);
}

bool h264_quant_chroma_dc_trellis(h264_t* h, int16_t* dct, int list, int qp) {
  const bool tall = h->mb.i_chroma_format == CHROMA_422;
  const int count = tall ? 8 : 4;
  alignas(32) int16_t original[8];
  std::memcpy(original, dct, count * sizeof(*dct));
  int levels = 0;
  for (int i = 0; i < count; i += 4) {
    // Combined with |= so that the second four of 4:2:2 are quantised even when the first have
    // levels.
    levels |= h->quantf.quant_2x2_dc(dct + i, h->quant4_mf[list][qp][0] >> 1,
                                     h->quant4_bias0[list][qp][0] << 1);
  }
  if (!levels) return false;
  const uint8_t* const scan = tall ? h264_scan_dc422 : h264_scan_dc420;
  Block job;
  job.category = DCT_CHROMA_DC;
  // Sets which place counts as the last: 3 in 4:2:0, 7 in 4:2:2.
  job.end = count;
  job.lambda = Lambda(h, list);
  Load(dct, original, scan, &job);
  FillDcScales(h, list, qp, &job);
  return Store(Search(h, 0, &job), job, scan, dct);
}

// Taking the difference to a black block leaves the transform of the source itself. Without
// both_transforms only the array for the present b_transform_8x8 is filled, so a later switch of
// the transform needs another call.
void h264_psy_trellis_init(h264_t* h, bool both_transforms) {
  alignas(32) static constexpr uint8_t kBlack[16 * FDEC_STRIDE] = {};
  h264_mb_pic_t& pic = h->mb.pic;
  if (both_transforms || h->mb.b_transform_8x8)
    h->dctf.sub16x16_dct8(pic.fenc_dct8, pic.p_fenc[0], kBlack);
  if (both_transforms || !h->mb.b_transform_8x8)
    h->dctf.sub16x16_dct(pic.fenc_dct4, pic.p_fenc[0], kBlack);
}

}  // namespace OrvanRTC
