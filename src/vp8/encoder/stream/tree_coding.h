// Values that are coded along trees (see vp8_tables.h): writing them, what they cost, and the
// probabilities that fit them. Costs are in 1/256 bit.
#ifndef VP8_ENCODER_STREAM_TREE_CODING_H_
#define VP8_ENCODER_STREAM_TREE_CODING_H_

#include <cstdint>

#include "vp8/encoder/stream/boolean_encoder.h"

namespace OrvanRTC {

// Of a 0, by its probability; a 1 costs what stands at 255 - probability.
extern const int32_t kVp8BitCosts[256];
inline int vp8_cost_zero(int probability) { return kVp8BitCosts[probability]; }
inline int vp8_cost_one(int probability) { return kVp8BitCosts[255 - probability]; }
inline int vp8_cost_bit(int probability, bool bit) {
  return kVp8BitCosts[bit ? 255 - probability : probability];
}
// Of `counts` zeros and ones, in whole bits.
inline int64_t vp8_branch_cost(const uint32_t counts[2], int probability) {
  return (int64_t{counts[0]} * vp8_cost_zero(probability) +
          int64_t{counts[1]} * vp8_cost_one(probability)) >>
         8;
}

// The way to a leaf: `length` bits, the first one most significant.
struct vp8_tree_path {
  uint8_t bits;
  uint8_t length;
};
// Fills paths[value] for every leaf.
void vp8_tree_paths(vp8_tree_path* paths, const int8_t* tree);

void vp8_write_tree(vp8_boolean_encoder* bc, const int8_t* tree, const uint8_t* probs,
                    vp8_tree_path path);
int vp8_tree_cost(const int8_t* tree, const uint8_t* probs, vp8_tree_path path);

// costs[value] of every leaf below `start_node`, an index of the tree.
void vp8_cost_tokens(int32_t* costs, const uint8_t* probs, const int8_t* tree, int start_node = 0);

// That fits counts of zeros and ones: 1..255, 128 without any.
uint8_t vp8_probability_of(const uint32_t counts[2]);
// How often the branches of each node were taken, from the counts of the leaves.
void vp8_tree_branch_counts(const int8_t* tree, uint32_t branch_counts[][2],
                            const uint32_t* counts);
// The same with the probabilities that fit; the tree has `values` leaves.
void vp8_tree_probs_from_distribution(int values, const int8_t* tree, uint8_t* probs,
                                      uint32_t branch_counts[][2], const uint32_t* counts);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_STREAM_TREE_CODING_H_
