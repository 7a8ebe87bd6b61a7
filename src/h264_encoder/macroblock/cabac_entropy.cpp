/*
 * Prices bins by context state and, from that, tabulates whole unary codes so that a caller can
 * look up a level's cost in one step. For each code length and starting state, the second table
 * gives the total size, sign included, and the state left behind. It is built on the first call
 * from the entropy table and the state transitions, and later calls share it.
 */
#include "h264_encoder/macroblock/cabac_entropy.h"

#include "h264_encoder/kernels/cabac.h"

namespace OrvanRTC {

// Indexed by state ^ bin, so the lowest bit of a state names its cheaper bin: in state 5, a 1
// reads entry 4 and costs 8, a 0 reads entry 5 and costs 1430.
const uint16_t h264_cabac_entropy[128] = {
    7,   1469, 7,   1449, 8,   1430, 8,   1411, 9,   1392, 9,   1372, 10,  1353, 10,  1334,
    11,  1315, 11,  1295, 12,  1276, 12,  1257, 13,  1238, 14,  1218, 15,  1199, 15,  1180,
    16,  1161, 17,  1141, 18,  1122, 19,  1103, 20,  1084, 21,  1064, 22,  1045, 24,  1026,
    25,  1007, 26,  987,  28,  968,  29,  949,  31,  930,  33,  910,  35,  891,  37,  872,
    39,  853,  41,  833,  43,  814,  46,  795,  48,  776,  51,  756,  54,  737,  57,  718,
    60,  699,  64,  679,  68,  660,  72,  641,  76,  622,  80,  602,  85,  583,  90,  564,
    96,  545,  102, 525,  108, 506,  115, 487,  122, 468,  130, 448,  139, 429,  148, 410,
    157, 391,  168, 371,  180, 352,  192, 333,  206, 314,  221, 295,  238, 275,  256, 256};

const h264_cabac_unary_t& h264_cabac_unary() {
  static const h264_cabac_unary_t table = [] {
    constexpr int kLongest = 14;
    h264_cabac_unary_t unary = {};
    for (int length = 0; length <= kLongest; ++length) {
      for (int start = 0; start < 128; ++start) {
        int size = H264_WHOLE_BIT;  // the sign
        int state = start;
        const auto code = [&](int bin) {
          // The price belongs to the state before the bin, so it is added before the transition.
          size += h264_cabac_entropy[state ^ bin];
          state = cabac_state_transition_table[state][bin];
        };
        // Length 3 codes 1, 1, 0. Length 14 is thirteen ones with no closing zero, and length 0
        // codes no bin and keeps the state.
        for (int i = 1; i < length; ++i) code(1);
        if (length > 0 && length < kLongest) code(0);
        unary.size[length][start] = static_cast<uint16_t>(size);
        unary.state[length][start] = static_cast<uint8_t>(state);
      }
    }
    return unary;
  }();
  return table;
}

}  // namespace OrvanRTC
