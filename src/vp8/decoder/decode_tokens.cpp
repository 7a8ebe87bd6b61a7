// Reads the coefficients of macroblocks.
#include "vp8/decoder/vp8_decoder.h"

namespace OrvanRTC {
namespace {

using BandProbs = uint8_t[kVp8Bands][kVp8TokenContexts][kVp8TokenNodes];

int ReadCategory(vp8_bool_decoder& decoder, int category) {
  int extra = 0;
  for (int i = 0; i < kVp8CategoryBits[category]; ++i) {
    // Bits come highest first: 1, 0, 1 gives 5, which is added to the base of the category.
    extra = extra << 1 | decoder.Read(kVp8ExtraBitProbs[category][i]);
  }
  return kVp8CategoryBase[category] + extra;
}

// From the node after ONE on.
int ReadLargeValue(vp8_bool_decoder& decoder, const uint8_t* p) {
  if (!decoder.Read(p[3])) {
    if (!decoder.Read(p[4])) return 2;
    return 3 + decoder.Read(p[5]);
  }
  if (!decoder.Read(p[6])) return ReadCategory(decoder, decoder.Read(p[7]));
  const int upper = decoder.Read(p[8]);
  // Categories 2 to 5: upper 1 and then a 0 bit give 2 + 2 + 0 = 4.
  return ReadCategory(decoder, 2 + 2 * upper + decoder.Read(p[9 + upper]));
}

// From scan position `i` on. Returns one past the last token's position.
int ReadBlock(vp8_bool_decoder& decoder, const BandProbs& probs, int context, int i,
              int16_t* coefficients) {
  const uint8_t* p = probs[kVp8CoefficientBands[i]][context];
  while (decoder.Read(p[0])) {  // else the block ends
    // After a zero the block cannot end, so p[0] is not read again until a non-zero value has
    // come. A run of zeros may still reach position 16.
    while (!decoder.Read(p[1])) {
      if (++i == 16) return 16;
      p = probs[kVp8CoefficientBands[i]][0];
    }
    const bool is_one = !decoder.Read(p[2]);
    const int value = is_one ? 1 : ReadLargeValue(decoder, p);
    coefficients[kVp8ZigZag[i]] = static_cast<int16_t>(decoder.ReadBit() ? -value : value);
    if (++i == 16) return 16;
    // The next context is 0 after a zero, 1 after a one and 2 after anything larger.
    p = probs[kVp8CoefficientBands[i]][is_one ? 1 : 2];
  }
  return i;
}

}  // namespace

bool vp8_decode_mb_tokens(vp8_bool_decoder* shared_decoder, const vp8_token_probs& probs,
                          vp8_macroblockd* xd) {
  // The copy is stored back only at the end, so nothing else may read from the shared decoder
  // meanwhile.
  vp8_bool_decoder decoder = *shared_decoder;
  vp8_entropy_context& above = *xd->above_context;
  vp8_entropy_context& left = *xd->left_context;
  int16_t* coefficients = xd->qcoeff;
  int8_t* eobs = xd->eobs;
  bool any = false;

  const auto read = [&](int type, int first, uint8_t* a, uint8_t* l, int block) {
    const int eob = ReadBlock(decoder, probs[type], *a + *l, first, coefficients + 16 * block);
    // With first = 1 an empty block counts 1, not 0; comparing with first keeps it out of the
    // contexts and the result.
    eobs[block] = static_cast<int8_t>(eob);
    *a = *l = eob > first;
    any |= eob > first;
  };

  const bool has_y2 = !xd->mode_info_context->is_4x4;
  if (has_y2) read(1, 0, &above.y2, &left.y2, 24);
  const int luma_type = has_y2 ? 0 : 3;
  // has_y2 doubles as the start position: 1 skips the first coefficient, which the second-order
  // block supplies.
  for (int i = 0; i < 16; ++i) read(luma_type, has_y2, &above.y[i & 3], &left.y[i >> 2], i);
  for (int i = 0; i < 4; ++i) read(2, 0, &above.u[i & 1], &left.u[i >> 1], 16 + i);
  for (int i = 0; i < 4; ++i) read(2, 0, &above.v[i & 1], &left.v[i >> 1], 20 + i);

  *shared_decoder = decoder;
  return any;
}

}  // namespace OrvanRTC
