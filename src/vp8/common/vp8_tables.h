// The constant tables and trees of the stream format.
//
// Trees are pairs, one a node: an entry above 0 is the index of the next pair, any other a leaf,
// minus its value. The pair at index i is coded with the probability number i / 2 of its list.
#ifndef VP8_COMMON_VP8_TABLES_H_
#define VP8_COMMON_VP8_TABLES_H_

#include <cstdint>

namespace OrvanRTC {

enum vp8_token : uint8_t {
  ZERO_TOKEN,
  ONE_TOKEN,
  TWO_TOKEN,
  THREE_TOKEN,
  FOUR_TOKEN,
  CATEGORY1_TOKEN,  // and five more
  END_OF_BLOCK_TOKEN = 11,
  VP8_TOKENS
};

constexpr int kVp8BlockTypes = 4;  // luma without DC, second-order, chroma, luma with DC
constexpr int kVp8Bands = 8;
constexpr int kVp8TokenContexts = 3;
constexpr int kVp8TokenNodes = VP8_TOKENS - 1;
using vp8_token_probs = uint8_t[kVp8BlockTypes][kVp8Bands][kVp8TokenContexts][kVp8TokenNodes];

// Where the 19 probabilities of a vector component stand.
enum {
  kVp8VectorIsLong = 0,
  kVp8VectorSign = 1,
  kVp8VectorShort = 2,  // nodes of the short tree
  kVp8VectorLong = 9,   // bits 0..9
  kVp8VectorProbs = 19,
  kVp8VectorLongBits = 10,
};

// Of the six categories: the smallest magnitude, and how many extra bits say how much more it is.
constexpr int kVp8CategoryBase[6] = {5, 7, 11, 19, 35, 67};
constexpr int kVp8CategoryBits[6] = {1, 2, 3, 4, 5, 11};

// DC quantiser steps by quantiser index.
extern const uint8_t kVp8DcSteps[128];
// AC quantiser steps by quantiser index.
extern const uint16_t kVp8AcSteps[128];

// By position in scan order.
extern const uint8_t kVp8CoefficientBands[16];
// Scan position to raster position.
extern const uint8_t kVp8ZigZag[16];
// After a ZERO token it is entered at index 2, as no end of block can follow.
extern const int8_t kVp8TokenTree[22];
// By category, most significant bit first.
extern const uint8_t kVp8ExtraBitProbs[6][11];
// By block type, band, context and tree node.
extern const vp8_token_probs kVp8DefaultTokenProbs;
// The same.
extern const vp8_token_probs kVp8TokenUpdateProbs;

extern const int8_t kVp8SegmentTree[6];

// Of key frames.
extern const int8_t kVp8KeyLumaModeTree[8];
extern const uint8_t kVp8KeyLumaModeProbs[4];
// Of inter frames.
extern const int8_t kVp8LumaModeTree[8];
extern const uint8_t kVp8DefaultLumaModeProbs[4];
// Of all frames.
extern const int8_t kVp8ChromaModeTree[6];
extern const uint8_t kVp8KeyChromaModeProbs[3];
extern const uint8_t kVp8DefaultChromaModeProbs[3];
extern const int8_t kVp8SubBlockModeTree[18];
// Of inter frames.
extern const uint8_t kVp8SubBlockModeProbs[9];
// By the modes above and to the left.
extern const uint8_t kVp8KeySubBlockModeProbs[10][10][9];

extern const int8_t kVp8InterModeTree[8];
// By count of the near-vector search, and tree node.
extern const uint8_t kVp8ModeContexts[6][4];
extern const int8_t kVp8PartitioningTree[6];
extern const uint8_t kVp8PartitioningProbs[3];
// By partitioning: the part that each 4x4 block belongs to.
extern const uint8_t kVp8PartOfBlock[4][16];
extern const int8_t kVp8SubVectorTree[6];
// By context, see vp8_mv_cont.
extern const uint8_t kVp8SubVectorProbs[5][3];
// Magnitudes 0..7 of a vector component.
extern const int8_t kVp8ShortVectorTree[14];
// Row component, column component.
extern const uint8_t kVp8DefaultVectorProbs[2][19];
extern const uint8_t kVp8VectorUpdateProbs[2][19];

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VP8_TABLES_H_
