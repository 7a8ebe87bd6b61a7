/*
 * Walks binary trees stored as arrays of pairs, to find the paths to leaves, write them, add up
 * their costs and fit probabilities to counts. A positive entry is the index of the next pair;
 * zero or below is a leaf holding its negated value. The pair at index n has its probability, that
 * of a 0, at n >> 1. Paths made once by vp8_tree_paths steer vp8_write_tree and vp8_tree_cost,
 * while the recursive helpers cover all leaves below a node.
 */
#include "vp8/encoder/stream/tree_coding.h"

#include <algorithm>

namespace OrvanRTC {
namespace {

// Sets the entries of this tree's leaves and leaves the others alone, so two trees with different
// values can fill one array. Bits are shifted in from the right: the way 1, 1, 0 becomes bits 6,
// length 3. A path can have 8 bits at most.
void FindPaths(vp8_tree_path* paths, const int8_t* tree, int node, vp8_tree_path here) {
  for (int bit = 0; bit < 2; ++bit) {
    const vp8_tree_path next = {static_cast<uint8_t>(here.bits << 1 | bit),
                                static_cast<uint8_t>(here.length + 1)};
    const int entry = tree[node + bit];
    if (entry > 0) {
      FindPaths(paths, tree, entry, next);
    } else {
      paths[-entry] = next;
    }
  }
}

void AddCosts(int32_t* costs, const uint8_t* probs, const int8_t* tree, int node, int cost) {
  for (int bit = 0; bit < 2; ++bit) {
    const int entry = tree[node + bit];
    // Costs add up along the way: a 0 and then a 1, both at probability 128, cost 255 + 257 = 512,
    // or two bits.
    const int sum = cost + vp8_cost_bit(probs[node >> 1], bit != 0);
    if (entry > 0) {
      AddCosts(costs, probs, tree, entry, sum);
    } else {
      costs[-entry] = sum;
    }
  }
}

// The count of all leaves below a node.
uint32_t CountBranches(const int8_t* tree, int node, uint32_t branch_counts[][2],
                       const uint32_t* counts) {
  uint32_t* const branches = branch_counts[node >> 1];
  for (int bit = 0; bit < 2; ++bit) {
    const int entry = tree[node + bit];
    branches[bit] = entry > 0 ? CountBranches(tree, entry, branch_counts, counts) : counts[-entry];
  }
  return branches[0] + branches[1];
}

}  // namespace

// max(1, floor(256 * log2(256 / p)) - 1)
const int32_t kVp8BitCosts[256] = {
    2047, 2047, 1791, 1641, 1535, 1452, 1385, 1328, 1279, 1235, 1196, 1161, 1129, 1099, 1072, 1046,
    1023, 1000, 979,  959,  940,  922,  905,  888,  873,  858,  843,  829,  816,  803,  790,  778,
    767,  755,  744,  733,  723,  713,  703,  693,  684,  675,  666,  657,  649,  641,  632,  625,
    617,  609,  602,  594,  587,  580,  573,  566,  560,  553,  547,  541,  534,  528,  522,  516,
    511,  505,  499,  494,  488,  483,  477,  472,  467,  462,  457,  452,  447,  442,  437,  433,
    428,  423,  419,  414,  410,  406,  401,  397,  393,  389,  385,  381,  376,  372,  369,  365,
    361,  357,  353,  349,  346,  342,  338,  335,  331,  328,  324,  321,  317,  314,  310,  307,
    304,  301,  297,  294,  291,  288,  285,  281,  278,  275,  272,  269,  266,  263,  260,  257,
    255,  252,  249,  246,  243,  240,  238,  235,  232,  229,  227,  224,  221,  219,  216,  214,
    211,  208,  206,  203,  201,  198,  196,  193,  191,  189,  186,  184,  181,  179,  177,  174,
    172,  170,  167,  165,  163,  161,  158,  156,  154,  152,  150,  148,  145,  143,  141,  139,
    137,  135,  133,  131,  129,  127,  125,  122,  120,  118,  116,  114,  113,  111,  109,  107,
    105,  103,  101,  99,   97,   95,   93,   92,   90,   88,   86,   84,   82,   81,   79,   77,
    75,   73,   72,   70,   68,   66,   65,   63,   61,   60,   58,   56,   54,   53,   51,   49,
    48,   46,   45,   43,   41,   40,   38,   36,   35,   33,   32,   30,   29,   27,   25,   24,
    22,   21,   19,   18,   16,   15,   13,   12,   10,   9,    7,    6,    4,    3,    1,    1};

void vp8_tree_paths(vp8_tree_path* paths, const int8_t* tree) { FindPaths(paths, tree, 0, {}); }

void vp8_write_tree(vp8_boolean_encoder* bc, const int8_t* tree, const uint8_t* probs,
                    vp8_tree_path path) {
  int node = 0;
  // The path must come from the same tree. After its last bit `node` holds a leaf entry, which is
  // no longer used as an index.
  for (int i = path.length - 1; i >= 0; --i) {
    const bool bit = (path.bits >> i) & 1;
    vp8_write_bool(bc, bit, probs[node >> 1]);
    node = tree[node + bit];
  }
}

int vp8_tree_cost(const int8_t* tree, const uint8_t* probs, vp8_tree_path path) {
  int cost = 0;
  int node = 0;
  for (int i = path.length - 1; i >= 0; --i) {
    const bool bit = (path.bits >> i) & 1;
    cost += vp8_cost_bit(probs[node >> 1], bit);
    node = tree[node + bit];
  }
  return cost;
}

// Branches above start_node are not charged, and leaves that are not below it keep whatever costs
// held before.
void vp8_cost_tokens(int32_t* costs, const uint8_t* probs, const int8_t* tree, int start_node) {
  AddCosts(costs, probs, tree, start_node, 0);
}

uint8_t vp8_probability_of(const uint32_t counts[2]) {
  const uint64_t total = uint64_t{counts[0]} + counts[1];
  if (total == 0) return 128;
  // Rounds to the nearest 1/256: counts of 3 and 1 give (768 + 2) / 4 = 192. The clamp keeps
  // one-sided counts codable, as zeros alone would give 256 and ones alone 0. 64 bits are needed
  // because counts from 2^24 on would overflow 32 when multiplied.
  return static_cast<uint8_t>(
      std::clamp<uint64_t>((uint64_t{counts[0]} * 256 + total / 2) / total, 1, 255));
}

void vp8_tree_branch_counts(const int8_t* tree, uint32_t branch_counts[][2],
                            const uint32_t* counts) {
  CountBranches(tree, 0, branch_counts, counts);
}

void vp8_tree_probs_from_distribution(int values, const int8_t* tree, uint8_t* probs,
                                      uint32_t branch_counts[][2], const uint32_t* counts) {
  vp8_tree_branch_counts(tree, branch_counts, counts);
  // A binary tree with n leaves has n - 1 inner nodes, hence one probability fewer than values.
  for (int i = 0; i < values - 1; ++i) probs[i] = vp8_probability_of(branch_counts[i]);
}

}  // namespace OrvanRTC
