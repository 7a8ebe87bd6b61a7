// The first stage of the encoder: the formants of a window, their indices, and what is left of the
// signal without them.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_LPC_LSP_STAGE_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_LPC_LSP_STAGE_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/analysis_window.h"
#include "modules/audio_coding/codecs/hvxc/lsp.h"
#include "modules/audio_coding/codecs/hvxc/tables.h"

namespace OrvanRTC {

struct HvxcLpcLspStage {
  float noise;                      // rms that every window is taken to have at least
  float lsf[kHvxcOrder];            // of the last window, 0..1 scale
  float quantized_lsf[kHvxcOrder];  // the same without enhancement; prediction starts from it
  float preceding[kHvxcOrder];      // the filtered samples before the next window
};

struct HvxcFormants {
  float alpha[kHvxcOrder];  // A(z) = 1 - sum alpha_k z^-k
  // Fractions of the sampling rate.
  float lsf[kHvxcOrder];
  float quantized_lsf[kHvxcOrder];
  float residual[kHvxcWindowSamples];  // the window through the quantised A(z)
};

void InitLpcLspStage(HvxcLpcLspStage* stage);

// indices receives LSP1 to LSP4 and, with enhancement, LSP5.
void lpc_lsp_analysis(const HvxcTables& tables, const HvxcAnalysisWindow& window, bool enhancement,
                      HvxcLpcLspStage* stage, HvxcFormants* formants, int32_t* indices);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_LPC_LSP_STAGE_H_
