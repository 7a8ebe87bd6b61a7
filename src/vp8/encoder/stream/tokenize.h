// From quantised coefficients to the tokens that the stream is made of.
#ifndef VP8_ENCODER_STREAM_TOKENIZE_H_
#define VP8_ENCODER_STREAM_TOKENIZE_H_

#include <array>
#include <cstdint>

#include "vp8/common/vp8_tables.h"
#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

constexpr int kVp8LargestCoefficient = 2048;
constexpr int kVp8MacroblockTokens = 384;  // at most

struct vp8_coefficient_token {
  int16_t extra;  // extra bits * 2 + sign
  int16_t cost;   // of these, in 1/256 bit
  vp8_token token;
};
extern const std::array<vp8_coefficient_token, 2 * kVp8LargestCoefficient + 1>
    kVp8CoefficientTokens;
inline const vp8_coefficient_token& vp8_token_of(int coefficient) {
  return kVp8CoefficientTokens[coefficient + kVp8LargestCoefficient];
}

// The context that a token leaves for the next one of its block.
inline int vp8_token_class(vp8_token token) {
  return token == ZERO_TOKEN ? 0 : token == ONE_TOKEN ? 1 : 2;
}

// Writes the macroblock's tokens and moves `token` on; sets mb_skip_coeff, the entropy contexts and
// the statistics.
void vp8_tokenize_mb(const vp8_comp* cpi, vp8_macroblock* x, vp8_token_record** token);
// One end of block for each block.
void vp8_stuff_mb(vp8_macroblock* x, vp8_token_record** token);
bool vp8_mb_is_skippable(const vp8_macroblockd* xd, bool has_y2);
void vp8_clear_mb_contexts(vp8_macroblockd* xd);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_STREAM_TOKENIZE_H_
