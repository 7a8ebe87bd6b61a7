/*
 * Lowers quantised coefficients where the bits saved outweigh the added error. For each block a
 * search runs from the last coefficient back to the first, keeping two candidates per nonzero
 * coefficient, and then walks forward along the cheapest path to write it. The blocks must already
 * be quantised, with qcoeff and eob set. Blocks are handled in coding order, as each one's outcome
 * sets the token context of those to its right and below.
 */
#include "vp8/encoder/macroblock/trellis.h"

#include <cstdint>
#include <cstdlib>

#include "vp8/encoder/macroblock/quantize.h"
#include "vp8/encoder/stream/tokenize.h"

namespace OrvanRTC {
namespace {

struct Cost {
  int64_t rate = 0;
  int64_t error = 0;
};

// A coefficient that is kept, or lowered, and the best way to the end of the block from there.
struct Node {
  // Leaves out the cost of coding `token` itself, which depends on the token before it. The
  // preceding node adds it, or Run for the first.
  Cost cost;
  int next = 16;  // scan position
  int next_choice = 0;
  vp8_token token = END_OF_BLOCK_TOKEN;
  int value = 0;
};

class BlockOptimizer {
 public:
  BlockOptimizer(vp8_macroblock* x, int block, int type)
      : block_(x->block[block]),
        d_(x->xd.block[block]),
        token_costs_(x->costs->token[type]),
        first_(type == 0),
        rddiv_(x->rddiv) {
    // By block type: luma without DC, second order, chroma, luma with DC. An rdmult of 100 becomes
    // 400 for type 0, and 225 in an intra macroblock, where bits weigh less and more coefficients
    // survive.
    static constexpr int kMultipliers[4] = {4, 16, 2, 4};
    rdmult_ = int64_t{x->rdmult} * kMultipliers[type];
    if (x->xd.mode_info_context->ref_frame == INTRA_FRAME) rdmult_ = (rdmult_ * 9) >> 4;
  }

  // `context` of the first token. Answers the end of the block.
  int Run(int context) {
    const int eob = *d_.eob;
    int head = eob;
    nodes_[head][0] = nodes_[head][1] = Node();
    for (int i = eob - 1; i >= first_; --i) {
      // A zero gets no node of its own. The following nodes take it in: their old token is charged
      // in context 0, and ZERO_TOKEN becomes what an earlier coefficient sees next.
      if (d_.qcoeff[kVp8ZigZag[i]] == 0) {
        for (Node& node : nodes_[head]) {
          if (node.token == END_OF_BLOCK_TOKEN) continue;
          node.cost.rate += TokenCost(i + 1, 0, node.token);
          node.token = ZERO_TOKEN;
        }
      } else {
        AddNodes(i, head);
        head = i;
      }
    }
    // The context of the first token comes from the neighbouring blocks, so its cost can be added
    // only now.
    const int start = eob <= first_ ? eob : first_;
    if (start < 16) {
      for (Node& node : nodes_[head]) node.cost.rate += TokenCost(start, context, node.token);
    }
    // On a tie the first candidate wins, which holds the unchanged value.
    return Write(head, IsBetter(nodes_[head][1].cost, nodes_[head][0].cost));
  }

 private:
  int TokenCost(int position, int context, vp8_token token) const {
    return token_costs_[kVp8CoefficientBands[position]][context][token];
  }

  bool IsBetter(const Cost& a, const Cost& b) const {
    const auto rd = [this](const Cost& c) {
      return ((c.rate * rdmult_ + 128) >> 8) + rddiv_ * c.error;
    };
    // Breaks ties by what rounding cut off: rate 300 at rdmult 10 gives 3128, which counts as 12
    // with a remainder of 56.
    const auto remainder = [this](const Cost& c) { return (c.rate * rdmult_ + 128) & 255; };
    const int64_t rd_a = rd(a), rd_b = rd(b);
    return rd_a != rd_b ? rd_a < rd_b : remainder(a) < remainder(b);
  }

  // Coefficient `i` as it is, and one step nearer to zero when it was rounded away from it.
  void AddNodes(int i, int head) {
    const int position = kVp8ZigZag[i];
    const int value = d_.qcoeff[position];
    const int factor = d_.dequant[position];
    const int coefficient = block_.coeff[position];
    const int rebuilt = std::abs(value) * factor;
    // With a step of 10, a coefficient of 27 coded as 3 rebuilds to 30, so 2 is tried as well,
    // with a squared error of 49 instead of 9. Coded as 2 it lies below 27 already, and both
    // candidates are equal.
    const bool rounded_up =
        rebuilt > std::abs(coefficient) && rebuilt < std::abs(coefficient) + factor;
    const int lowered = rounded_up ? value - (value > 0 ? 1 : -1) : value;
    nodes_[i][0] = MakeNode(i, head, value, value * factor - coefficient);
    nodes_[i][1] = MakeNode(i, head, lowered, lowered * factor - coefficient);
  }

  Node MakeNode(int i, int head, int value, int64_t difference) const {
    const vp8_coefficient_token& token = vp8_token_of(value);
    Node best;
    for (int choice = 0; choice < 2; ++choice) {
      const Node& successor = nodes_[head][choice];
      Node node = {successor.cost, head, choice, token.token, value};
      // A zero before the end of the block is never written.
      if (value == 0 && successor.token == END_OF_BLOCK_TOKEN) node.token = END_OF_BLOCK_TOKEN;
      // A block that fills all 16 positions has no end token to pay for.
      if (head < 16 && node.token != END_OF_BLOCK_TOKEN) {
        node.cost.rate += TokenCost(i + 1, vp8_token_class(node.token), successor.token);
      }
      if (choice == 0 || IsBetter(node.cost, best.cost)) best = node;
    }
    // Both ways share these two parts, so they are added after the comparison.
    best.cost.rate += token.cost;
    best.cost.error += difference * difference;
    return best;
  }

  int Write(int i, int choice) {
    // A block left without nonzero values ends at first_, thus at 1 for luma without DC.
    int eob = first_;
    while (i < *d_.eob) {
      const Node& node = nodes_[i][choice];
      // Positions between two nodes were zero before and need no writing.
      const int position = kVp8ZigZag[i];
      d_.qcoeff[position] = static_cast<int16_t>(node.value);
      d_.dqcoeff[position] = static_cast<int16_t>(node.value * d_.dequant[position]);
      if (node.value) eob = i + 1;
      i = node.next;
      choice = node.next_choice;
    }
    *d_.eob = static_cast<int8_t>(eob);
    return eob;
  }

  const vp8_block& block_;
  vp8_blockd& d_;
  const int32_t (&token_costs_)[kVp8Bands][kVp8TokenContexts][VP8_TOKENS];
  const int first_;
  int64_t rdmult_;
  const int64_t rddiv_;
  // Indexed by scan position; the 17th entry serves as the end when eob is 16.
  Node nodes_[17][2];
};

// The context is the number of neighbours, above and left, with coefficients: 0 to 2. Type 0
// starts at position 1, so it has some only when its end exceeds 1.
void OptimizeBlock(vp8_macroblock* x, int block, int type, uint8_t* above, uint8_t* left) {
  const int eob = BlockOptimizer(x, block, type).Run(*above + *left);
  *above = *left = eob > (type == 0);
}

void OptimizeLuma(vp8_macroblock* x, vp8_entropy_context* above, vp8_entropy_context* left) {
  const bool has_y2 = !x->xd.mode_info_context->is_4x4;
  for (int i = 0; i < 16; ++i) {
    // Block 6 lies in column 2 and row 1, so it uses above->y[2] and left->y[1].
    OptimizeBlock(x, i, has_y2 ? 0 : 3, &above->y[i & 3], &left->y[i >> 2]);
  }
  if (!has_y2) return;
  OptimizeBlock(x, 24, 1, &above->y2, &left->y2);
  // Lowering may have brought the sum under the limit that the quantiser tested, so it is tested
  // again.
  vp8_drop_small_second_order(&x->xd.block[24]);
}

void OptimizeChroma(vp8_macroblock* x, vp8_entropy_context* above, vp8_entropy_context* left) {
  for (int i = 0; i < 4; ++i) OptimizeBlock(x, 16 + i, 2, &above->u[i & 1], &left->u[i >> 1]);
  for (int i = 0; i < 4; ++i) OptimizeBlock(x, 20 + i, 2, &above->v[i & 1], &left->v[i >> 1]);
}

}  // namespace

void vp8_optimize_mb(vp8_macroblock* x) {
  vp8_optimize_mby(x);
  vp8_optimize_mbuv(x);
}

void vp8_optimize_mby(vp8_macroblock* x) {
  // Without contexts no token can be priced, so the coefficients stay as quantised.
  if (!x->xd.above_context || !x->xd.left_context) return;
  // Works on copies, so the contexts in xd keep their state from before this macroblock.
  vp8_entropy_context above = *x->xd.above_context, left = *x->xd.left_context;
  OptimizeLuma(x, &above, &left);
}

void vp8_optimize_mbuv(vp8_macroblock* x) {
  if (!x->xd.above_context || !x->xd.left_context) return;
  vp8_entropy_context above = *x->xd.above_context, left = *x->xd.left_context;
  OptimizeChroma(x, &above, &left);
}

}  // namespace OrvanRTC
