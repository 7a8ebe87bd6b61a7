// The state of the long-term predictor, as decoder and quantisers rebuild it for a voiced frame.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_LONG_TERM_STATE_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_LONG_TERM_STATE_H_

#include <cstdint>

namespace OrvanRTC {

// Whitens the samples output[0 ... position - 1] with the short-term predictor and writes the last
// lag + 2 of them, times scale, before `state_end`. order is 10 or 16.
void RebuildLongTermState(int32_t* state_end, int32_t scale, const int16_t* output, int position,
                          const int16_t* lpc_Q12, int order, int lag);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_LONG_TERM_STATE_H_
