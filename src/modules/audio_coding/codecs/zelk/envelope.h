// The spectral envelope of the high band: eight line spectral frequencies (NLSF, Q15 of half the
// band's rate), quantised in two stages to 12 bits.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_ENVELOPE_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_ENVELOPE_H_

#include <cstdint>

namespace OrvanRTC {

inline constexpr int kZelkEnvelopeOrder = 8;
inline constexpr int kZelkEnvelopeRows = 256;

// Written by tools/train_zelk_envelope.
extern const int16_t kZelkEnvelopeStage1[kZelkEnvelopeRows][kZelkEnvelopeOrder];
extern const int16_t kZelkEnvelopeStage2[16][kZelkEnvelopeOrder];

// The envelope of four subframes, led by 8 samples of history.
void ZelkEnvelopeAnalysis(int32_t* nlsf_Q15, const int16_t* x, int subframe_length);

// Returns the index; `nlsf` becomes its quantised value.
int ZelkEnvelopeQuantize(int32_t* nlsf_Q15);
void ZelkEnvelopeLookup(int32_t* nlsf_Q15, int index);

// Moves the frequencies of a row and its correction apart: where two of them touch, the filter
// whistles.
void ZelkEnvelopeSpace(int32_t* nlsf_Q15);

// How much each frequency matters to the second stage.
void ZelkEnvelopeWeights(int32_t* weights, const int32_t* nlsf_Q15);
// The row that makes up best for what the first stage is off by.
int ZelkEnvelopeSecondStage(const int32_t* difference_Q15, const int32_t* weights);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_ENVELOPE_H_
