/*
 * Runs one window through prediction analysis, conversion to line spectral frequencies,
 * quantisation and inverse filtering. The stage carries the last frequencies, the quantiser's
 * prediction state and ten samples of filter history from window to window, so windows must come
 * in order, after InitLpcLspStage.
 */
#include "modules/audio_coding/codecs/hvxc/lpc_lsp_stage.h"

#include <algorithm>

#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "modules/audio_coding/codecs/hvxc/lpc_analysis.h"
#include "modules/audio_coding/codecs/hvxc/lsp_quantizer.h"

namespace OrvanRTC {
namespace {

// lsf are fractions of the sampling rate.
void PredictionError(const float* lsf, const float* signal, const float* preceding,
                     float* residual) {
  float lsp[kHvxcOrder + 1];
  float alpha[kHvxcOrder + 1];
  std::copy_n(lsf, kHvxcOrder, lsp + 1);
  hvxc_lsp_to_lpc(lsp, alpha);
  float samples[kHvxcOrder + kHvxcWindowSamples];
  std::copy_n(preceding, kHvxcOrder, samples);
  std::copy_n(signal, kHvxcWindowSamples, samples + kHvxcOrder);
  std::copy_n(signal, kHvxcWindowSamples, residual);
  for (int k = 1; k <= kHvxcOrder; ++k) {
    // Delay k reaches k samples back; for the first outputs these come from the preceding ones.
    const float* delayed = samples + kHvxcOrder - k;
    for (int i = 0; i < kHvxcWindowSamples; ++i) residual[i] -= alpha[k] * delayed[i];
  }
}

}  // namespace

// This also sets noise to 0, so a caller that wants a noise floor has to set it afterwards.
void InitLpcLspStage(HvxcLpcLspStage* stage) {
  *stage = {};
  lsp_set_flat(stage->lsf);
  lsp_set_flat(stage->quantized_lsf);
}

void lpc_lsp_analysis(const HvxcTables& tables, const HvxcAnalysisWindow& window, bool enhancement,
                      HvxcLpcLspStage* stage, HvxcFormants* formants, int32_t* indices) {
  abs_lpc_analysis(window.filtered, stage->noise, formants->alpha);
  // Without all ten frequencies the last window's go on.
  float lsf[kHvxcOrder];
  if (pc2lsf(formants->alpha, lsf)) std::copy_n(lsf, kHvxcOrder, stage->lsf);

  float weights[kHvxcOrder];
  lsp_weights(stage->lsf, weights);
  float quantized[kHvxcOrder];
  lsp_quantize(tables, stage->lsf, stage->quantized_lsf, weights, quantized, indices);
  // Saved before the enhancement step, so that the next window's prediction rests only on what the
  // first four indices carry.
  std::copy_n(quantized, kHvxcOrder, stage->quantized_lsf);
  if (enhancement) indices[4] = lsp_enhancement(tables, stage->lsf, weights, quantized);

  for (int i = 0; i < kHvxcOrder; ++i) {
    // Halving turns the 0..1 scale, where 1 is half the sampling rate, into fractions of the full
    // rate: 0.25 becomes 0.125.
    formants->lsf[i] = stage->lsf[i] / 2;
    formants->quantized_lsf[i] = quantized[i] / 2;
  }
  PredictionError(formants->quantized_lsf, window.filtered, stage->preceding, formants->residual);
  // The next window starts 160 samples on, so its history is samples 150 to 159 of this one.
  // PredictionError must have used the old history before this replaces it.
  std::copy_n(window.filtered + kHvxcFrameSamples - kHvxcOrder, kHvxcOrder, stage->preceding);
}

}  // namespace OrvanRTC
