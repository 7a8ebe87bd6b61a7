/*
 * Turns four subframes of signal into eight line spectral frequencies and codes them as one number
 * built from a row of each of two tables. The first stage picks the nearest coarse row, the second
 * the correction that best fits what remains. The quantiser ends by running the lookup on its own
 * index, so its caller gets the values that the index alone gives. Nothing is kept between calls.
 */
#include "modules/audio_coding/codecs/zelk/envelope.h"

#include <algorithm>

#include "modules/audio_coding/codecs/silk/fixed_point.h"
#include "modules/audio_coding/codecs/silk/nlsf.h"
#include "modules/audio_coding/codecs/zelk/filter_bank.h"
#include "modules/audio_coding/codecs/zelk/linear_prediction.h"

namespace OrvanRTC {
namespace {

constexpr int kOrder = kZelkEnvelopeOrder;

// The first of the nearest rows. The weights of the first stage are all the same.
template <int kRows>
int Nearest(const int16_t (&rows)[kRows][kOrder], const int32_t* x, const int32_t* weights) {
  // SMULWW drops 16 bits of the square, so a frequency that is off by less than 256 adds nothing:
  // 200 * 200 >> 16 is 0, while 588 * 588 >> 16 is 5. Rows can therefore tie, and the strict
  // comparison below keeps the lower one.
  int nearest = 0;
  int32_t smallest = INT32_MAX;
  for (int row = 0; row < kRows; ++row) {
    int32_t distance = 0;
    for (int k = 0; k < kOrder; ++k) {
      const int32_t difference = x[k] - rows[row][k];
      distance += weights[k] * SMULWW(difference, difference);
    }
    if (distance < smallest) {
      smallest = distance;
      nearest = row;
    }
  }
  return nearest;
}

}  // namespace

// The position of a row is the upper part of the index, so a change of order changes what existing
// indices mean.
const int16_t kZelkEnvelopeStage2[16][kOrder] = {{588, 296, -411, -121, 821, 199, -185, 14},
                                                 {-558, -588, 777, 389, -32, -383, 261, -18},
                                                 {-256, -410, 368, 27, 715, 450, -15, 316},
                                                 {396, 253, -164, -455, -140, -190, -73, -782},
                                                 {-69, 555, 108, -442, -571, 670, 117, 142},
                                                 {-866, 838, 136, 161, 11, -223, -109, 1},
                                                 {554, 398, 692, 205, 67, -252, -113, 73},
                                                 {-315, -562, -887, -155, 54, -8, 212, 59},
                                                 {375, 237, -234, 226, 59, 185, 734, 344},
                                                 {-40, -355, 183, -132, -654, -543, -340, 64},
                                                 {-248, -161, -101, 316, 274, 430, -70, -742},
                                                 {31, -141, -55, -401, -19, 238, -838, 152},
                                                 {33, -305, 120, 97, -621, 419, 406, -122},
                                                 {181, -86, -422, 805, -45, -324, -283, 101},
                                                 {-8, 3, 24, 4, 32, -7, -3, -14},
                                                 {-58, 43, -92, -566, 123, -544, 294, 410}};

void ZelkEnvelopeAnalysis(int32_t* nlsf_Q15, const int16_t* x, int subframe_length) {
  constexpr int kMaxBlock = kZelkMaxBandFrame / 4 + kOrder;
  // Each block starts 8 samples before its subframe, so neighbours overlap by 8 and x must hold 4
  // * subframe_length + 8 samples. The buffer has room for subframes of up to 80.
  const int block = subframe_length + kOrder;
  int16_t blocks[4 * kMaxBlock];
  for (int i = 0; i < 4; ++i) std::copy_n(x + i * subframe_length, block, blocks + i * block);
  int32_t interpolation = 0;
  ZelkEnc_FindLpc(nlsf_Q15, &interpolation, nullptr, false, kOrder, blocks, block);
}

void ZelkEnvelopeWeights(int32_t* weights, const int32_t* nlsf_Q15) {
  int16_t weights_Q6[kOrder];
  ZelkEnc_NlsfWeights(weights_Q6, nlsf_Q15, kOrder);
  std::copy_n(weights_Q6, kOrder, weights);
}

int ZelkEnvelopeSecondStage(const int32_t* difference_Q15, const int32_t* weights) {
  return Nearest(kZelkEnvelopeStage2, difference_Q15, weights);
}

int ZelkEnvelopeQuantize(int32_t* nlsf_Q15) {
  constexpr int32_t kEven[kOrder] = {64, 64, 64, 64, 64, 64, 64, 64};
  const int row = Nearest(kZelkEnvelopeStage1, nlsf_Q15, kEven);
  int32_t weights[kOrder];
  int32_t difference_Q15[kOrder];
  // The weights come from the unquantised frequencies, so this has to precede the lookup, which
  // overwrites them.
  ZelkEnvelopeWeights(weights, nlsf_Q15);
  for (int k = 0; k < kOrder; ++k) difference_Q15[k] = nlsf_Q15[k] - kZelkEnvelopeStage1[row][k];
  // Row 10 with correction 3 gives 3 * 256 + 10 = 778; the lookup gets them back as 778 % 256 and
  // 778 / 256.
  const int index = ZelkEnvelopeSecondStage(difference_Q15, weights) * kZelkEnvelopeRows + row;
  ZelkEnvelopeLookup(nlsf_Q15, index);
  return index;
}

void ZelkEnvelopeLookup(int32_t* nlsf_Q15, int index) {
  const int16_t* const row = kZelkEnvelopeStage1[index % kZelkEnvelopeRows];
  const int16_t* const correction = kZelkEnvelopeStage2[index / kZelkEnvelopeRows];
  for (int k = 0; k < kOrder; ++k) nlsf_Q15[k] = row[k] + correction[k];
  ZelkEnvelopeSpace(nlsf_Q15);
}

void ZelkEnvelopeSpace(int32_t* nlsf_Q15) {
  // Nine gaps for eight frequencies: one below the first, seven between them and one above the
  // last. 1000 is about 3% of the Q15 range.
  constexpr int16_t kSpacing_Q15[kOrder + 1] = {1000, 1000, 1000, 1000, 1000,
                                                1000, 1000, 1000, 1000};
  NlsfStabilize(nlsf_Q15, kSpacing_Q15, kOrder);
}

}  // namespace OrvanRTC
