// What bins cost that arithmetic coding would write, in 1/256 bit.
#ifndef H264_ENCODER_MACROBLOCK_CABAC_ENTROPY_H_
#define H264_ENCODER_MACROBLOCK_CABAC_ENTROPY_H_

#include <cstdint>

namespace OrvanRTC {

constexpr int H264_WHOLE_BIT = 256;

// By state ^ bin.
extern const uint16_t h264_cabac_entropy[128];

// A number of at least 2 in one context, as coefficients and the steps between vectors have it:
// bins of 1, a 0 that ends all but the largest, and the sign. By that number - 1 (14 for all larger
// ones), and state.
struct h264_cabac_unary_t {
  uint16_t size[15][128];
  uint8_t state[15][128];  // that the context has afterwards
};
const h264_cabac_unary_t& h264_cabac_unary();

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_CABAC_ENTROPY_H_
