// Replaces lost frames, and hides the joints to the good ones.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_CONCEALMENT_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_CONCEALMENT_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/decoder_state.h"

namespace OrvanRTC {

// Lost: makes a frame from the last good ones and stores its lag in params. Good: learns from it.
void SilkConceal(SilkDecoderState* state, SilkFrameParams* params, int16_t* out, int length,
                 bool lost);

// Fades a good frame in when it is louder than the concealed one before it.
void SilkConcealGlue(SilkDecoderState* state, int16_t* out, int length);

// Learns the background from good frames without speech, and adds it to concealed frames.
void SilkComfortNoise(SilkDecoderState* state, const SilkFrameParams& params, int16_t* out,
                      int length);

void SilkConcealReset(SilkDecoderState* state);
void SilkComfortNoiseReset(SilkDecoderState* state);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_CONCEALMENT_H_
