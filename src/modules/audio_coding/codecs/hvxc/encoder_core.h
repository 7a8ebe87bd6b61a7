// Turns 20 ms of speech into the indices of one frame: runs the analysis stages in their order and
// keeps what they remember.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_ENCODER_CORE_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_ENCODER_CORE_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/analysis_window.h"
#include "modules/audio_coding/codecs/hvxc/frame_format.h"
#include "modules/audio_coding/codecs/hvxc/lpc_lsp_stage.h"
#include "modules/audio_coding/codecs/hvxc/parameter_decoder.h"
#include "modules/audio_coding/codecs/hvxc/pitch_tracker.h"
#include "modules/audio_coding/codecs/hvxc/tables.h"
#include "modules/audio_coding/codecs/hvxc/unvoiced_coder.h"
#include "modules/audio_coding/codecs/hvxc/vuv_decision.h"

namespace OrvanRTC {

// The coded frame lies in the older window and starts 208 samples before the newest input; the
// newer window shows the pitch tracker how the speech goes on.
struct HvxcEncoderCore {
  const HvxcTables* tables;
  HvxcAnalysisWindow older;
  HvxcAnalysisWindow newer;
  HvxcHighPass high_pass;
  int32_t previous_vuv;
  HvxcLpcLspStage lpc_lsp;
  HvxcPitchTracker pitch;
  HvxcVuvStage vuv;
  HvxcUnvoicedCoder unvoiced;
};

void HvxcInit(const HvxcTables& tables, HvxcEncoderCore* core);

// What the stages find in a frame before its excitation is coded.
struct HvxcFrameAnalysis {
  HvxcFormants formants;
  int32_t vuv;
  float pitch;  // a multiple of 0.5; 148 in unvoiced frames
  float magnitudes[kHvxcHarmonics];
};
// Also fills the LSP indices.
void AnalyseFrame(const int16_t* samples, bool enhancement, HvxcEncoderCore* core,
                  HvxcFrameAnalysis* analysis, HvxcFrameIndices* indices);

// With enhancement the frame gets the indices of the 4000 bit/s layer too.
void hvxc_encode_frame(const int16_t* samples, bool enhancement, HvxcEncoderCore* core,
                       HvxcFrameIndices* indices);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_ENCODER_CORE_H_
