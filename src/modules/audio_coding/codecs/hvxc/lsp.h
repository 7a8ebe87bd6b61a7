// What both sides do with line spectral pairs. Two scales are in use: 0..1 (1 is half the sampling
// rate) in quantisation, fractions of the sampling rate (0..0.5) everywhere else.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_LSP_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_LSP_H_

namespace OrvanRTC {

inline constexpr int kHvxcOrder = 10;
inline constexpr float kLspPrediction = 0.7f;
inline constexpr float kLspMinSpacing = 1.0f / 64;  // 0..1 scale

// Fractions of the sampling rate to the predictor coefficients of A(z) = 1 - sum alpha_k z^-k. Both
// arrays have 11 elements, of which 1..10 are used.
void hvxc_lsp_to_lpc(const float* lsp, float* alpha);

// Sorts and spaces a vector in place, 0..1 scale.
void lsp_stabilize(float* vector, float min_spacing, int count);

// Adds a row of the 4000 bit/s enhancement to ten LSPs (0..1 scale) and restores their order.
void lsp_add_enhancement(float* lsp, const float* row);

// What prediction starts from before the first frame: i / 11.
void lsp_set_flat(float* lsp);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_LSP_H_
