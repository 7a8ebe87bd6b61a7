// From predictor coefficients to line spectral frequencies, and from those to indices. All
// frequencies are on the 0..1 scale, where 1 is half the sampling rate.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_LSP_QUANTIZER_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_LSP_QUANTIZER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/tables.h"

namespace OrvanRTC {

// The ten frequencies of A(z) = 1 - sum alpha_k z^-k, ascending; alpha[0] is alpha_1. False, after
// a warning, when it finds fewer than ten.
bool pc2lsf(const float* alpha, float* frequencies);

// How much an error of each frequency is heard.
void lsp_weights(const float* frequencies, float* weights);

// Codes ten frequencies in 18 bits. Gives LSP1 to LSP4 and the vector that the decoder gets, from
// which it predicts the next one.
void lsp_quantize(const HvxcTables& tables, const float* target, const float* previous,
                  const float* weights, float* quantized, int32_t* indices);

// Brings the quantised vector closer to the target and returns LSP5.
int32_t lsp_enhancement(const HvxcTables& tables, const float* target, const float* weights,
                        float* quantized);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_LSP_QUANTIZER_H_
