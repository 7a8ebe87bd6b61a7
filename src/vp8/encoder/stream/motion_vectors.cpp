/*
 * Codes motion vector differences, prices them for the search and renews the probabilities of
 * their parts. A component is a flag for long values, a magnitude and a sign; writing, pricing and
 * counting all follow this split, so a change to one has to be made in the others. Once a frame's
 * vectors are counted, the new probabilities are chosen and sent, and the cost tables of the
 * changed components are rebuilt from them. Costs and histograms are addressed from their middle,
 * so that negative values index them directly.
 */
#include "vp8/encoder/stream/motion_vectors.h"

#include <cmath>
#include <cstdlib>
#include <cstring>

#include "vp8/common/vp8_near_vectors.h"
#include "vp8/encoder/stream/tree_coding.h"
#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {
namespace {

constexpr int kShortValues = 8;
// Long values are written in this order. Bit 3 comes last, and only when a higher one is set, as a
// long value without any must have it.
constexpr int kLongBitOrder[] = {0, 1, 2, 9, 8, 7, 6, 5, 4};
constexpr int kImpliedBit = 3;

// Holds for long values only. 9 is 1001 in binary: no bit above 3 is set, so bit 3 is left out and
// the decoder adds it. For 20, or 10100, bit 4 is set and bit 3 is written as 0.
bool HasImpliedBit(int magnitude) { return magnitude < 16; }

// The magnitude serves as its own path, top bit first: 5 takes the branches 1, 0, 1.
vp8_tree_path ShortPath(int magnitude) {
  return {static_cast<uint8_t>(magnitude), 3};  // the tree is complete
}

void WriteComponent(vp8_boolean_encoder* bc, int value, const uint8_t* p) {
  const int magnitude = std::abs(value);
  const bool is_long = magnitude >= kShortValues;
  vp8_write_bool(bc, is_long, p[kVp8VectorIsLong]);
  if (is_long) {
    const auto write_bit = [&](int bit) {
      vp8_write_bool(bc, ((magnitude >> bit) & 1) != 0, p[kVp8VectorLong + bit]);
    };
    for (const int bit : kLongBitOrder) write_bit(bit);
    if (!HasImpliedBit(magnitude)) write_bit(kImpliedBit);
  } else {
    vp8_write_tree(bc, kVp8ShortVectorTree, p + kVp8VectorShort, ShortPath(magnitude));
    // Zero has no sign. A long value is at least 8, so it always goes on to the sign below.
    if (magnitude == 0) return;
  }
  vp8_write_bool(bc, value < 0, p[kVp8VectorSign]);
}

// Without the sign.
int ComponentCost(int magnitude, const uint8_t* p) {
  if (magnitude < kShortValues) {
    return vp8_cost_zero(p[kVp8VectorIsLong]) +
           vp8_tree_cost(kVp8ShortVectorTree, p + kVp8VectorShort, ShortPath(magnitude));
  }
  int cost = vp8_cost_one(p[kVp8VectorIsLong]);
  const auto add_bit = [&](int bit) {
    cost += vp8_cost_bit(p[kVp8VectorLong + bit], ((magnitude >> bit) & 1) != 0);
  };
  for (const int bit : kLongBitOrder) add_bit(bit);
  if (!HasImpliedBit(magnitude)) add_bit(kImpliedBit);
  return cost;
}

// Fills 2 * kVp8LargestVector + 1 entries. Both signs share the cost of the magnitude, which is
// computed once; zero pays for no sign.
void BuildCosts(int32_t* costs, const uint8_t* p) {
  int32_t* const middle = costs + kVp8LargestVector;
  middle[0] = ComponentCost(0, p);
  for (int i = 1; i <= kVp8LargestVector; ++i) {
    const int cost = ComponentCost(i, p);
    middle[i] = cost + vp8_cost_zero(p[kVp8VectorSign]);
    middle[-i] = cost + vp8_cost_one(p[kVp8VectorSign]);
  }
}

struct BranchCounts {
  uint32_t of[kVp8VectorProbs][2];
};

// Turns a histogram of values into counts of each decision's 0s and 1s. With 3 vectors at 5 and 2
// at -5, the sign gets 3 and 2, the short branch gets 5, and short value 5 is counted 5 times for
// the tree.
BranchCounts CountBranches(const uint32_t* histogram) {
  BranchCounts branches = {};
  const uint32_t* const middle = histogram + kVp8LargestVector;
  uint32_t short_values[kShortValues] = {middle[0]};
  branches.of[kVp8VectorIsLong][0] = middle[0];
  for (int i = 1; i <= kVp8LargestVector; ++i) {
    const uint32_t count = middle[i] + middle[-i];
    if (count == 0) continue;
    branches.of[kVp8VectorSign][0] += middle[i];
    branches.of[kVp8VectorSign][1] += middle[-i];
    branches.of[kVp8VectorIsLong][i >= kShortValues] += count;
    if (i < kShortValues) {
      short_values[i] += count;
      continue;
    }
    for (int bit = 0; bit < kVp8VectorLongBits; ++bit) {
      branches.of[kVp8VectorLong + bit][(i >> bit) & 1] += count;
    }
  }
  vp8_tree_branch_counts(kVp8ShortVectorTree, branches.of + kVp8VectorShort, short_values);
  return branches;
}

// Probabilities travel as seven bits: even, or 1.
uint8_t SevenBitProbability(const uint32_t counts[2], uint8_t without_counts) {
  const uint64_t total = uint64_t{counts[0]} + counts[1];
  if (total == 0) return without_counts;
  // Counts of 3 and 1 give 3 * 255 / 4 = 191, made even as 190; it is sent as 95 and doubled by
  // the decoder. A result of 0 becomes 1, which is sent as 0.
  const auto x = static_cast<uint8_t>(uint64_t{counts[0]} * 255 / total & ~uint64_t{1});
  return x ? x : 1;
}

// True when one of them changed.
bool WriteComponentProbs(vp8_boolean_encoder* bc, uint8_t* current, const uint8_t* defaults,
                         const uint8_t* update_probs, const uint32_t* histogram) {
  const BranchCounts branches = CountBranches(histogram);
  bool changed = false;
  for (int i = 0; i < kVp8VectorProbs; ++i) {
    const uint8_t renewed = SevenBitProbability(branches.of[i], defaults[i]);
    const int u = update_probs[i];
    const int64_t saved =
        vp8_branch_cost(branches.of[i], current[i]) - vp8_branch_cost(branches.of[i], renewed);
    // Savings are whole bits, so more than 6 means at least the 7 bits of the value, plus the
    // rounded extra price of a set flag over a clear one.
    const bool update = saved > 6 + ((vp8_cost_one(u) - vp8_cost_zero(u) + 128) >> 8);
    vp8_write_bool(bc, update, u);
    if (!update) continue;
    current[i] = renewed;
    vp8_write_literal(bc, renewed >> 1, 7);
    changed = true;
  }
  return changed;
}

}  // namespace

bool vp8_find_near_mvs_bias(const vp8_macroblockd* xd, const vp8_mode_info* here,
                            vp8_mv vectors[2][VP8_MODES], vp8_mv best[2], int counts[4],
                            vp8_reference_frame reference,
                            const bool sign_bias[VP8_REFERENCE_FRAMES]) {
  const bool bias = sign_bias[reference];
  vp8_mv* const found[] = {&vectors[bias][NEARESTMV], &vectors[bias][NEARMV], &best[bias]};
  vp8_mv* const negated[] = {&vectors[!bias][NEARESTMV], &vectors[!bias][NEARMV], &best[!bias]};
  vp8_find_near_mvs(xd, here, found[0], found[1], found[2], counts, reference, sign_bias);
  // Negated before either is clamped: the room on opposite sides of a macroblock differs, so the
  // negative of a clamped vector could still lie beyond the border.
  for (int i = 0; i < 3; ++i) {
    negated[i]->row = static_cast<int16_t>(-found[i]->row);
    negated[i]->col = static_cast<int16_t>(-found[i]->col);
    vp8_clamp_mv_to_umv_border(found[i], xd);
    vp8_clamp_mv_to_umv_border(negated[i], xd);
  }
  return bias;
}

// Row before column. Vectors are kept in steps half as large as those of the stream, so a
// difference of 6 is written as 3.
void vp8_write_mv(vp8_boolean_encoder* bc, vp8_mv difference,
                  const uint8_t contexts[2][kVp8VectorProbs]) {
  WriteComponent(bc, difference.row >> 1, contexts[0]);
  WriteComponent(bc, difference.col >> 1, contexts[1]);
}

// Belongs before the frame's vectors, which are coded with the renewed probabilities. A component
// without changes keeps its cost table, as rebuilding one prices every possible value.
void vp8_write_mv_probs(vp8_comp* cpi, vp8_boolean_encoder* bc) {
  auto& probs = cpi->common.fc.vector_probs;
  bool changed[2];
  for (int i = 0; i < 2; ++i) {
    changed[i] = WriteComponentProbs(bc, probs[i], kVp8DefaultVectorProbs[i],
                                     kVp8VectorUpdateProbs[i], cpi->mb.statistics.mv[i]);
  }
  vp8_build_mv_cost_table(&cpi->costs, probs, changed[0], changed[1]);
}

// A table whose flag is false keeps its old contents, so the flag must be set whenever that
// component's probabilities were replaced.
void vp8_build_mv_cost_table(vp8_cost_tables* costs, const uint8_t contexts[2][kVp8VectorProbs],
                             bool rows, bool columns) {
  if (rows) BuildCosts(costs->mv[0], contexts[0]);
  if (columns) BuildCosts(costs->mv[1], contexts[1]);
}

// A fixed curve, independent of the frame's probabilities: 1 costs 512 * (3 + 0.6) = 1843, and
// each doubling adds 512. Zero needs a value of its own, as it has no logarithm.
void vp8_init_mv_sad_costs(vp8_cost_tables* costs) {
  int32_t* const middle = costs->mv_sad[0] + kVp8LargestVector;
  middle[0] = 300;
  for (int i = 1; i <= kVp8LargestVector; ++i) {
    middle[i] = middle[-i] = static_cast<int32_t>(512 * (std::log2(8.0 * i) + 0.6));
  }
  std::memcpy(costs->mv_sad[1], costs->mv_sad[0], sizeof(costs->mv_sad[0]));
}

}  // namespace OrvanRTC
