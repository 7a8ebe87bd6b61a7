/*
 * Runs the analysis of one speech frame and turns its results into indices. Two windows are kept:
 * the formants, the voicing decision and the noise coding work on the older one, while the pitch
 * estimate looks at the newer. The residual's spectrum then refines the pitch and yields the
 * harmonic magnitudes, which are quantised only in voiced frames.
 */
#include "modules/audio_coding/codecs/hvxc/encoder_core.h"

#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"
#include "modules/audio_coding/codecs/hvxc/envelope_quantizer.h"
#include "modules/audio_coding/codecs/hvxc/harmonic_analysis.h"

namespace OrvanRTC {

void HvxcInit(const HvxcTables& tables, HvxcEncoderCore* core) {
  *core = {};
  // Only the address is kept, so the tables must outlive the core.
  core->tables = &tables;
  InitLpcLspStage(&core->lpc_lsp);
  InitVuvStage(&core->vuv);
}

void AnalyseFrame(const int16_t* samples, bool enhancement, HvxcEncoderCore* core,
                  HvxcFrameAnalysis* analysis, HvxcFrameIndices* indices) {
  // Must precede AdvanceWindow, which changes the newer window.
  core->older = core->newer;
  AdvanceWindow(samples, &core->high_pass, &core->newer);
  lpc_lsp_analysis(*core->tables, core->older, enhancement, &core->lpc_lsp, &analysis->formants,
                   indices->lsp);
  const HvxcPitchEstimate estimate = pitch_estimate(core->newer, core->previous_vuv, &core->pitch);

  float spectrum[kHvxcBins];
  WindowedMagnitudes(analysis->formants.residual, spectrum);
  float pitch = fine_pitch_search(spectrum, estimate.pitch, analysis->magnitudes);
  analysis->vuv =
      vuv_decision(core->older, estimate, spectrum, analysis->magnitudes, &core->vuv, &pitch);
  // Rounded last, because vuv_decision may still change the pitch: 47.3 becomes 47.5, 47.2 becomes
  // 47.
  analysis->pitch = static_cast<float>(hvxc_round(2 * pitch)) / 2;
  core->previous_vuv = analysis->vuv;
}

void hvxc_encode_frame(const int16_t* samples, bool enhancement, HvxcEncoderCore* core,
                       HvxcFrameIndices* indices) {
  *indices = {};
  HvxcFrameAnalysis analysis;
  AnalyseFrame(samples, enhancement, core, &analysis, indices);
  const HvxcFormants& formants = analysis.formants;
  indices->vuv = analysis.vuv;
  vxc_encode(*core->tables, core->older.filtered + kHvxcCodedStart, analysis.vuv, formants.lsf,
             formants.quantized_lsf, enhancement, &core->unvoiced, &indices->noise);
  // Pitch and harmonic indices stay at their cleared values in unvoiced frames.
  if (analysis.vuv == 0) return;
  // The cast drops any fraction; harmonic_vq still gets the half steps.
  indices->pitch = static_cast<int32_t>(analysis.pitch - kHvxcMinPitch);
  harmonic_vq(*core->tables, analysis.magnitudes, analysis.pitch, formants.alpha, enhancement,
              indices);
}

}  // namespace OrvanRTC
