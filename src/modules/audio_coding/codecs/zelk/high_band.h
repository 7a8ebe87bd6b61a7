// The upper half band: an envelope filter and four gains describe it, and the decoder fills it with
// the core's own excitation. Costs 32 bits a frame.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_HIGH_BAND_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_HIGH_BAND_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/decoder_state.h"
#include "modules/audio_coding/codecs/zelk/envelope.h"
#include "modules/audio_coding/codecs/zelk/filter_bank.h"

struct SpeexBits;

namespace OrvanRTC {

inline constexpr int kZelkTailBytes = 4;
inline constexpr int kZelkMaxCoreBytes = 1250;

// Samples of one frame at the caller's rate (16000 or 32000 Hz); each band has half as many.
constexpr int ZelkFrameLength(int32_t api_Hz) { return api_Hz / 50; }

struct ZelkHighBandEncoder {
  ZelkQmfSplitState split;
  int32_t frame_length;
  // 5 ms, the frame before and the current one: the core codes 5 ms behind its input, and so does
  // the high band.
  int16_t history[kZelkMaxBandFrame / 4 + 2 * kZelkMaxBandFrame];
};

struct ZelkHighBandDecoder {
  ZelkQmfMergeState merge;
  int32_t frame_length;
  int32_t previous_nlsf_Q15[kZelkEnvelopeOrder];  // of the last good frame, as is the gain
  int32_t last_gain_Q25;
  int16_t synthesis[kZelkEnvelopeOrder];  // the last output samples, newest last
};

// Parts a frame into its bands; the upper one goes into the history.
void ZelkSplitBands(ZelkHighBandEncoder* state, const int16_t* input, int16_t* low);
// Appends the 32 bits. excitation_levels_Q15 are the core's of the same frame.
void ZelkHighBandEncode(const ZelkHighBandEncoder& state, const int32_t excitation_levels_Q15[4],
                        SpeexBits* bits);

// Writes the upper band of a frame. `bits` stands at the frame's 32 bits; null for a lost frame.
void ZelkHighBandDecode(ZelkHighBandDecoder* state, const SilkDecoderState& core, SpeexBits* bits,
                        int16_t* high);

int32_t ZelkGainLookup(int index);

// The prediction error of x; its first 8 samples are 0. a is an order-8 predictor.
void ZelkHighBandResidual(int16_t* residual, const int16_t* a_Q12, const int16_t* x, int length);
// The inverse; `history` holds the 8 outputs before and after.
void ZelkHighBandSynthesis(int16_t* out, const int16_t* excitation, int16_t* history,
                           const int16_t* a_Q12, int length);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_HIGH_BAND_H_
