/*
 * Turns one macroblock's quantised coefficients into token records and counts each record in the
 * statistics. vp8_tokenize_mb checks first whether there is anything to code; if not, it writes no
 * records, or one end of block per block when mb_no_coeff_skip is off. Otherwise VisitBlocks hands
 * the blocks to a TokenWriter in stream order. The above and left flags carry context between
 * blocks, so they have to be kept up for skipped macroblocks too.
 */
#include "vp8/encoder/stream/tokenize.h"

#include <cstdlib>
#include <initializer_list>

#include "vp8/encoder/stream/tree_coding.h"

namespace OrvanRTC {
namespace {

constexpr int kCategories = 6;

// Finds the last category whose base is not above the magnitude, so the bases must ascend. With
// VP8's bases 5, 7, 11, ... a magnitude of 8 gives index 1.
int CategoryOf(int magnitude) {
  int category = 0;
  while (category + 1 < kCategories && magnitude >= kVp8CategoryBase[category + 1]) ++category;
  return category;
}

int ExtraBitsCost(int category, int value) {
  const uint8_t* const probs = kVp8ExtraBitProbs[category];
  // The bits are counted first because the first probability belongs to the most significant one;
  // a row ends at a zero or after 11 entries.
  int bits = 0;
  while (bits < 11 && probs[bits]) ++bits;
  int cost = 0;
  for (int i = 0; i < bits; ++i) {
    cost += vp8_cost_bit(probs[i], ((value >> (bits - 1 - i)) & 1) != 0);
  }
  return cost;
}

vp8_coefficient_token TokenOf(int coefficient) {
  const int magnitude = std::abs(coefficient);
  const int sign = coefficient < 0;
  if (magnitude == 0) return {0, 0, ZERO_TOKEN};
  const int sign_cost = vp8_cost_bit(128, sign != 0);
  if (magnitude <= FOUR_TOKEN) {
    return {static_cast<int16_t>(sign), static_cast<int16_t>(sign_cost),
            static_cast<vp8_token>(magnitude)};
  }
  const int category = CategoryOf(magnitude);
  const int extra = magnitude - kVp8CategoryBase[category];
  // The sign takes the lowest bit: -8 is 1 above base 7, so it is stored as 2 * 1 + 1 = 3.
  return {static_cast<int16_t>(2 * extra + sign),
          static_cast<int16_t>(ExtraBitsCost(category, extra) + sign_cost),
          static_cast<vp8_token>(CATEGORY1_TOKEN + category)};
}

class TokenWriter {
 public:
  TokenWriter(vp8_macroblock* x, vp8_token_record* token) : x_(*x), token_(token) {}

  void Block(int block, int type, int first, uint8_t* above, uint8_t* left) {
    const int eob = x_.xd.eobs[block];
    // The sum of both flags, 0 to 2, must be taken before they are overwritten for the next
    // blocks.
    int context = *above + *left;
    *above = *left = eob > first;
    if (eob <= first) {
      Write(type, first, context, END_OF_BLOCK_TOKEN, 0, false);
      return;
    }
    const int16_t* const coefficients = x_.xd.block[block].qcoeff;
    bool after_zero = false;
    for (int i = first; i < eob; ++i) {
      const vp8_coefficient_token& token = vp8_token_of(coefficients[kVp8ZigZag[i]]);
      Write(type, i, context, token.token, token.extra, after_zero);
      context = vp8_token_class(token.token);
      // No end of block can follow a ZERO, so the next record is marked to leave that branch out.
      after_zero = token.token == ZERO_TOKEN;
    }
    // A block that reaches position 15 needs no end mark. With a second-order block the most is
    // thus 16 + 16 * 15 + 8 * 16 = 384 records.
    if (eob < 16) Write(type, eob, context, END_OF_BLOCK_TOKEN, 0, false);
  }

  void Empty(int type, int first, uint8_t* above, uint8_t* left) {
    Write(type, first, *above + *left, END_OF_BLOCK_TOKEN, 0, false);
    *above = *left = 0;
  }

  vp8_token_record* End() const { return token_; }

 private:
  void Write(int type, int position, int context, vp8_token token, int extra,
             bool skip_end_of_block) {
    const int band = kVp8CoefficientBands[position];
    ++x_.statistics.token[type][band][context][token];
    *token_++ = {static_cast<uint16_t>((type * kVp8Bands + band) * kVp8TokenContexts + context),
                 static_cast<int16_t>(extra), token, skip_end_of_block};
  }

  vp8_macroblock& x_;
  vp8_token_record* token_;
};

// Calls visit(block, type, first position, above flag, left flag) in the order of the stream.
template <typename Visit>
void VisitBlocks(vp8_macroblockd* xd, const Visit& visit) {
  vp8_entropy_context& above = *xd->above_context;
  vp8_entropy_context& left = *xd->left_context;
  const bool has_y2 = !xd->mode_info_context->is_4x4;
  if (has_y2) visit(24, 1, 0, &above.y2, &left.y2);
  const int luma_type = has_y2 ? 0 : 3;
  // Above flags go by column, left flags by row: block 6 uses above.y[2] and left.y[1]. has_y2
  // also serves as the first position, 1 when block 24 holds the DC values.
  for (int i = 0; i < 16; ++i) visit(i, luma_type, has_y2, &above.y[i & 3], &left.y[i >> 2]);
  for (int i = 0; i < 4; ++i) visit(16 + i, 2, 0, &above.u[i & 1], &left.u[i >> 1]);
  for (int i = 0; i < 4; ++i) visit(20 + i, 2, 0, &above.v[i & 1], &left.v[i >> 1]);
}

}  // namespace

// Made at the start of the program, from tables that need no start.
const std::array<vp8_coefficient_token, 2 * kVp8LargestCoefficient + 1> kVp8CoefficientTokens = [] {
  std::array<vp8_coefficient_token, 2 * kVp8LargestCoefficient + 1> tokens;
  for (int i = -kVp8LargestCoefficient; i <= kVp8LargestCoefficient; ++i) {
    tokens[i + kVp8LargestCoefficient] = TokenOf(i);
  }
  return tokens;
}();

bool vp8_mb_is_skippable(const vp8_macroblockd* xd, bool has_y2) {
  // With a second-order block, the first coefficients of luma blocks stand there.
  const int luma_limit = has_y2 ? 1 : 0;
  for (int i = 0; i < 16; ++i) {
    if (xd->eobs[i] > luma_limit) return false;
  }
  for (int i = 16; i < 24 + has_y2; ++i) {
    if (xd->eobs[i] > 0) return false;
  }
  return true;
}

// The y2 flags survive a macroblock without a second-order block, so that the next one with such a
// block finds the state left by the last that had one.
void vp8_clear_mb_contexts(vp8_macroblockd* xd) {
  for (vp8_entropy_context* const context : {xd->above_context, xd->left_context}) {
    const uint8_t y2 = xd->mode_info_context->is_4x4 ? context->y2 : 0;
    *context = {};
    context->y2 = y2;
  }
}

void vp8_stuff_mb(vp8_macroblock* x, vp8_token_record** token) {
  TokenWriter writer(x, *token);
  VisitBlocks(&x->xd, [&](int, int type, int first, uint8_t* above, uint8_t* left) {
    writer.Empty(type, first, above, left);
  });
  *token = writer.End();
}

void vp8_tokenize_mb(const vp8_comp* cpi, vp8_macroblock* x, vp8_token_record** token) {
  vp8_mode_info* const info = x->xd.mode_info_context;
  info->mb_skip_coeff = vp8_mb_is_skippable(&x->xd, !info->is_4x4);
  if (!info->mb_skip_coeff) {
    TokenWriter writer(x, *token);
    VisitBlocks(&x->xd, [&](int block, int type, int first, uint8_t* above, uint8_t* left) {
      writer.Block(block, type, first, above, left);
    });
    *token = writer.End();
  } else if (cpi->common.mb_no_coeff_skip) {
    // WriteSkipProbability derives its probability from this count. No block is visited here, so
    // the flags need clearing separately.
    ++x->statistics.skip_true;
    vp8_clear_mb_contexts(&x->xd);
  } else {
    vp8_stuff_mb(x, token);
  }
}

}  // namespace OrvanRTC
