#include "modules/audio_coding/codecs/silk/gain_quantizer.h"

#include <algorithm>

#include "modules/audio_coding/codecs/silk/integer_routines.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kOffset = 2176;  // of the logarithm, in 1/128 octaves
constexpr int32_t kScale_Q16 = 2420;
constexpr int32_t kInverseScale_Q16 = 1774673;
constexpr int kLevels = 64;
constexpr int kMinDelta = -4;
constexpr int kMaxDelta = 40;

int32_t GainOfIndex(int32_t index) {
  return Log2Lin(std::min(SMULWB(kInverseScale_Q16, index) + kOffset, 3967));
}

}  // namespace

void SilkEnc_QuantizeGains(int32_t indices[4], int32_t gains_Q16[4], int32_t* last_index,
                           bool conditional) {
  int32_t last = *last_index;
  for (int k = 0; k < 4; ++k) {
    int32_t index = SMULWB(kScale_Q16, ApproxLog2(std::max(gains_Q16[k], 1)) - kOffset);
    if (index < last) ++index;  // hysteresis
    if (k == 0 && !conditional) {
      index = std::max(Limit(index, 0, kLevels - 1), last + kMinDelta);
      last = index;
      indices[0] = index;
    } else {
      const int32_t delta = Limit(index - last, kMinDelta, kMaxDelta);
      last += delta;
      indices[k] = delta - kMinDelta;
    }
    gains_Q16[k] = GainOfIndex(last);
  }
  *last_index = last;
}

void GainsDequant(int32_t gains_Q16[4], const int32_t indices[4], int32_t* last_index,
                  bool conditional) {
  for (int k = 0; k < 4; ++k) {
    *last_index = k == 0 && !conditional ? indices[0] : *last_index + indices[k] + kMinDelta;
    gains_Q16[k] = GainOfIndex(*last_index);
  }
}

}  // namespace OrvanRTC
