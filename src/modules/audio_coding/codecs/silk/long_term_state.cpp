#include "modules/audio_coding/codecs/silk/long_term_state.h"

#include <algorithm>

#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

void RebuildLongTermState(int32_t* state_end, int32_t scale, const int16_t* output, int position,
                          const int16_t* lpc_Q12, int order, int lag) {
  int16_t whitened[2 * kSilkMaxFrame];
  // The longest lags at 12 kHz begin before the history, which counts as silence.
  const int begin = std::max(position - lag - order - 2, 0);
  const int length = position - begin;
  MaPredictionFilter(output + begin, lpc_Q12, whitened, length, order);
  const int16_t* whitened_end = whitened + length;
  for (int i = 1; i <= lag + 2; ++i) state_end[-i] = SMULWB(scale, whitened_end[-i]);
}

}  // namespace OrvanRTC
