/*
 * Works out which probabilities fit a frame's statistics, estimates the bits they save, and writes
 * those worth sending. The estimate runs first: it leaves the fitting token probabilities and
 * their branch counts in the compressor, and the coefficient writer reads them from there without
 * computing them again. Writers also store what they send in the frame context, so that whatever
 * is coded or priced afterwards uses the values the decoder will have. With independent partitions
 * the contexts of a band are judged together, otherwise each node is judged by itself.
 */
#include "vp8/encoder/stream/frame_probabilities.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <limits>

#include "vp8/encoder/stream/tree_coding.h"

namespace OrvanRTC {
namespace {

struct ReferenceProbs {
  uint8_t intra, last, golden;
};

// Scaled to 1..255, as a probability of 0 can't be coded: 1 of 4 gives 1 * 255 / 4 = 63, and 0 of
// 4 gives 1. An empty whole has no ratio, so the caller supplies the answer for it.
uint8_t Share(uint64_t part, uint64_t whole, uint8_t without_whole) {
  if (whole == 0) return without_whole;
  return static_cast<uint8_t>(std::max<uint64_t>(part * 255 / whole, 1));
}

// Follows the order of the coded decisions: intra or inter, then last or distant, then golden or
// altref. Counts of 10 intra, 60 last, 20 golden and 10 altref make 30 distant and 90 inter, which
// gives 25, 170 and 170.
ReferenceProbs FittingReferenceProbs(const uint32_t* counts) {
  const uint64_t distant = uint64_t{counts[GOLDEN_FRAME]} + counts[ALTREF_FRAME];
  const uint64_t inter = distant + counts[LAST_FRAME];
  return {Share(counts[INTRA_FRAME], counts[INTRA_FRAME] + inter, 1),
          Share(counts[LAST_FRAME], inter, 128), Share(counts[GOLDEN_FRAME], distant, 128)};
}

// In 1/256 bits, like the costs it adds up; the caller divides.
int64_t ReferenceBits(const uint32_t* counts, const ReferenceProbs& probs) {
  int32_t costs[VP8_REFERENCE_FRAMES];
  vp8_calc_ref_frame_costs(costs, probs.intra, probs.last, probs.golden);
  int64_t total = 0;
  for (int i = 0; i < VP8_REFERENCE_FRAMES; ++i) total += int64_t{counts[i]} * costs[i];
  return total;
}

bool HasIndependentPartitions(const vp8_comp* cpi) {
  return (cpi->config.error_resilient_mode & VP8_INDEPENDENT_PARTITIONS) != 0;
}

// Calls visit(type, band, context).
template <typename Visit>
void VisitContexts(const Visit& visit) {
  for (int type = 0; type < kVp8BlockTypes; ++type) {
    for (int band = 0; band < kVp8Bands; ++band) {
      for (int context = 0; context < kVp8TokenContexts; ++context) visit(type, band, context);
    }
  }
}

// Whole bits, the cost of sending the new probability considered.
int64_t Savings(const uint32_t counts[2], int current, int renewed, int update_prob) {
  // The new value takes 8 bits, and its flag becomes a 1 where a 0 would have been written anyway.
  // Only a positive result is worth sending.
  return vp8_branch_cost(counts, current) - vp8_branch_cost(counts, renewed) -
         (8 + ((vp8_cost_one(update_prob) - vp8_cost_zero(update_prob)) >> 8));
}

// Relies on what FindProbs stored for this context, so that has to run first for the same frame.
int64_t NodeSavings(const vp8_comp* cpi, int type, int band, int context, int node) {
  return Savings(cpi->frame_branch_counts[type][band][context][node],
                 cpi->common.fc.token_probs[type][band][context][node],
                 cpi->frame_token_probs[type][band][context][node],
                 kVp8TokenUpdateProbs[type][band][context][node]);
}

// With independent partitions a key frame says all that differs, as no frame may lean on another.
bool MustSend(const vp8_comp* cpi, int type, int band, int context, int node) {
  return cpi->common.frame_type == VP8_KEY_FRAME &&
         cpi->common.fc.token_probs[type][band][context][node] !=
             cpi->frame_token_probs[type][band][context][node];
}

// Of a node in its three contexts, which then share one probability.
int64_t SharedSavings(const vp8_comp* cpi, int type, int band, int node) {
  int64_t sum = 0;
  for (int context = 0; context < kVp8TokenContexts; ++context) {
    sum += NodeSavings(cpi, type, band, context, node);
  }
  return sum;
}

// Stores the branch counts next to the probabilities, because NodeSavings prices the old and the
// new probability with the same counts.
void FindProbs(vp8_comp* cpi, int type, int band, int context, const uint32_t* counts) {
  vp8_tree_probs_from_distribution(VP8_TOKENS, kVp8TokenTree,
                                   cpi->frame_token_probs[type][band][context],
                                   cpi->frame_branch_counts[type][band][context], counts);
}

int64_t TokenSavings(vp8_comp* cpi) {
  int64_t savings = 0;
  VisitContexts([&](int type, int band, int context) {
    FindProbs(cpi, type, band, context, cpi->mb.statistics.token[type][band][context]);
    for (int node = 0; node < kVp8TokenNodes; ++node) {
      // A node that would lose is not sent, so it adds 0 here, in line with the writer's own
      // condition.
      savings += std::max<int64_t>(NodeSavings(cpi, type, band, context, node), 0);
    }
  });
  return savings;
}

// Token counts of the default probabilities, 2^20 tokens a context. They take the place of a key
// frame's own, so that its probabilities don't depend on what it shows.
void DefaultCounts(const uint8_t* probs, int node, uint32_t count, uint32_t* counts) {
  // The tree holds two entries for each node, hence half the index for its probability. The other
  // branch gets the remainder instead of a rounded product of its own, so the shares add up to
  // exactly `count`.
  const auto zeros = static_cast<uint32_t>(uint64_t{count} * probs[node >> 1] / 256);
  for (int bit = 0; bit < 2; ++bit) {
    const int entry = kVp8TokenTree[node + bit];
    const uint32_t share = bit ? count - zeros : zeros;
    // A positive entry is the index of a further node; the others are negated tokens. 0 is
    // therefore token 0, as no branch leads back to the root.
    if (entry > 0) {
      DefaultCounts(probs, entry, share, counts);
    } else {
      counts[-entry] = share;
    }
  }
}

// Pools the counts of a band's contexts and gives each context the same fitting probabilities. A
// token's context comes from neighbouring blocks, which may lie in another partition, so the
// probability must not depend on it.
int64_t IndependentTokenSavings(vp8_comp* cpi) {
  const bool key_frame = cpi->common.frame_type == VP8_KEY_FRAME;
  int64_t savings = 0;
  for (int type = 0; type < kVp8BlockTypes; ++type) {
    for (int band = 0; band < kVp8Bands; ++band) {
      uint32_t sums[VP8_TOKENS] = {};
      for (int context = 0; context < kVp8TokenContexts; ++context) {
        uint32_t counts[VP8_TOKENS];
        if (key_frame) {
          DefaultCounts(kVp8DefaultTokenProbs[type][band][context], 0, 1 << 20, counts);
        } else {
          std::memcpy(counts, cpi->mb.statistics.token[type][band][context], sizeof(counts));
        }
        for (int token = 0; token < VP8_TOKENS; ++token) {
          // The sum stops at the largest 32-bit value, as wrapping round would turn a frequent
          // token into a rare one.
          sums[token] = static_cast<uint32_t>(std::min<uint64_t>(
              uint64_t{sums[token]} + counts[token], std::numeric_limits<uint32_t>::max()));
        }
      }
      for (int context = 0; context < kVp8TokenContexts; ++context) {
        FindProbs(cpi, type, band, context, sums);
      }
      for (int node = 0; node < kVp8TokenNodes; ++node) {
        if (key_frame) {
          for (int context = 0; context < kVp8TokenContexts; ++context) {
            if (MustSend(cpi, type, band, context, node)) {
              // These are sent whether they pay or not, so a loss is counted too.
              savings += NodeSavings(cpi, type, band, context, node);
            }
          }
        } else {
          savings += std::max<int64_t>(SharedSavings(cpi, type, band, node), 0);
        }
      }
    }
  }
  return savings;
}

// Sends all probabilities of a tree or none, behind a single flag. A tree of `modes` leaves has
// modes - 1 nodes, so the local arrays allow at most five modes.
void WriteModeProbs(vp8_boolean_encoder* bc, int modes, const int8_t* tree, uint8_t* current,
                    const uint32_t* counts) {
  uint8_t renewed[4];
  uint32_t branches[4][2];
  vp8_tree_probs_from_distribution(modes, tree, renewed, branches, counts);
  int64_t old_cost = 0, new_cost = 0;
  for (int i = 0; i < modes - 1; ++i) {
    old_cost += vp8_branch_cost(branches[i], current[i]);
    new_cost += vp8_branch_cost(branches[i], renewed[i]);
  }
  const bool update = new_cost + (modes - 1) * 256 < old_cost;
  vp8_write_bool(bc, update, 128);
  if (!update) return;
  for (int i = 0; i < modes - 1; ++i) {
    // The context has to follow what is sent, as the modes written later are coded with it.
    current[i] = renewed[i];
    vp8_write_literal(bc, renewed[i], 8);
  }
}

}  // namespace

// Each reference pays for the decisions on its way: one for intra, two for last, three for golden
// and altref. This has to match the order in FittingReferenceProbs.
void vp8_calc_ref_frame_costs(int32_t costs[VP8_REFERENCE_FRAMES], int prob_intra, int prob_last,
                              int prob_golden) {
  const int inter = vp8_cost_one(prob_intra);
  const int distant = inter + vp8_cost_one(prob_last);
  costs[INTRA_FRAME] = vp8_cost_zero(prob_intra);
  costs[LAST_FRAME] = inter + vp8_cost_zero(prob_last);
  costs[GOLDEN_FRAME] = distant + vp8_cost_zero(prob_golden);
  costs[ALTREF_FRAME] = distant + vp8_cost_one(prob_golden);
}

// Without any counts the results are 1, 128 and 128.
void vp8_ref_frame_counts_to_probs(vp8_comp* cpi) {
  const ReferenceProbs probs = FittingReferenceProbs(cpi->mb.statistics.reference);
  cpi->prob_intra = probs.intra;
  cpi->prob_last = probs.last;
  cpi->prob_golden = probs.golden;
}

// Besides its answer this leaves the token probabilities and branch counts that
// vp8_write_coef_prob_updates needs, so it must be called before that one. Key frames have no
// references to choose from and count tokens only.
int vp8_estimate_entropy_savings(vp8_comp* cpi) {
  int64_t savings = 0;
  if (cpi->common.frame_type != VP8_KEY_FRAME) {
    const uint32_t* const counts = cpi->mb.statistics.reference;
    const ReferenceProbs current = {cpi->prob_intra, cpi->prob_last, cpi->prob_golden};
    // Reference costs are in 1/256 bits, while the token savings added below are whole bits
    // already.
    savings =
        (ReferenceBits(counts, current) - ReferenceBits(counts, FittingReferenceProbs(counts))) /
        256;
  }
  savings += HasIndependentPartitions(cpi) ? IndependentTokenSavings(cpi) : TokenSavings(cpi);
  return static_cast<int>(savings);
}

void vp8_write_coef_prob_updates(vp8_comp* cpi, vp8_boolean_encoder* bc) {
  vp8_token_probs& probs = cpi->common.fc.token_probs;
  const bool independent = HasIndependentPartitions(cpi);
  cpi->probability_updates = 0;
  cpi->probability_update_bits = 0;
  for (int type = 0; type < kVp8BlockTypes; ++type) {
    for (int band = 0; band < kVp8Bands; ++band) {
      // Decided before the first is written: savings are those over the present probabilities.
      int64_t shared[kVp8TokenNodes] = {};
      for (int node = 0; independent && node < kVp8TokenNodes; ++node) {
        shared[node] = SharedSavings(cpi, type, band, node);
      }
      for (int context = 0; context < kVp8TokenContexts; ++context) {
        for (int node = 0; node < kVp8TokenNodes; ++node) {
          // Taken before the probability is overwritten below, as afterwards there would be no
          // difference left to measure.
          const int64_t savings = NodeSavings(cpi, type, band, context, node);
          // A positive shared saving sends the node in every context, even where one alone would
          // lose, so that all end up with the same probability.
          const bool update = independent
                                  ? shared[node] > 0 || MustSend(cpi, type, band, context, node)
                                  : savings > 0;
          vp8_write_bool(bc, update, kVp8TokenUpdateProbs[type][band][context][node]);
          if (!update) continue;
          const uint8_t renewed = cpi->frame_token_probs[type][band][context][node];
          probs[type][band][context][node] = renewed;
          vp8_write_literal(bc, renewed, 8);
          ++cpi->probability_updates;
          // Can lower the sum, as a forced or shared update may cost more than it saves.
          cpi->probability_update_bits += static_cast<int32_t>(savings);
        }
      }
    }
  }
}

void vp8_write_intra_mode_prob_updates(vp8_comp* cpi, vp8_boolean_encoder* bc) {
  vp8_frame_context& fc = cpi->common.fc;
  const vp8_frame_statistics& statistics = cpi->mb.statistics;
  WriteModeProbs(bc, 5, kVp8LumaModeTree, fc.luma_mode_probs, statistics.luma_mode);
  WriteModeProbs(bc, 4, kVp8ChromaModeTree, fc.chroma_mode_probs, statistics.chroma_mode);
}

// Has to run again once the frame context changes, or modes would be priced with outdated
// probabilities.
void vp8_init_mode_costs(vp8_comp* cpi) {
  const vp8_frame_context& fc = cpi->common.fc;
  vp8_cost_tables& costs = cpi->costs;
  for (int above = 0; above < VP8_INTRA_SUB_BLOCK_MODES; ++above) {
    for (int left = 0; left < VP8_INTRA_SUB_BLOCK_MODES; ++left) {
      vp8_cost_tokens(costs.key_sub_block_mode[above][left], kVp8KeySubBlockModeProbs[above][left],
                      kVp8SubBlockModeTree);
    }
  }
  // The trees share one numbering of modes.
  vp8_cost_tokens(costs.sub_block_mode, fc.sub_block_mode_probs, kVp8SubBlockModeTree);
  vp8_cost_tokens(costs.sub_block_mode, fc.sub_vector_probs, kVp8SubVectorTree);
  // Key frames use fixed tables, so only the inter entries depend on the frame context.
  vp8_cost_tokens(costs.luma_mode[VP8_KEY_FRAME], kVp8KeyLumaModeProbs, kVp8KeyLumaModeTree);
  vp8_cost_tokens(costs.luma_mode[VP8_INTER_FRAME], fc.luma_mode_probs, kVp8LumaModeTree);
  vp8_cost_tokens(costs.chroma_mode[VP8_KEY_FRAME], kVp8KeyChromaModeProbs, kVp8ChromaModeTree);
  vp8_cost_tokens(costs.chroma_mode[VP8_INTER_FRAME], fc.chroma_mode_probs, kVp8ChromaModeTree);
}

}  // namespace OrvanRTC
