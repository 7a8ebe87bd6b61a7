// What the encoder's own stages find in recorded speech.
#ifndef TOOLS_TRAIN_HVXC_TABLES_SPEECH_ANALYSIS_H_
#define TOOLS_TRAIN_HVXC_TABLES_SPEECH_ANALYSIS_H_

#include <cstdint>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/hvxc/envelope_quantizer.h"
#include "modules/audio_coding/codecs/hvxc/lsp.h"

namespace OrvanRTC {

using Recording = std::vector<int16_t>;  // 8 kHz
std::vector<Recording> LoadRecordings(const std::vector<std::string>& languages);

struct LspFrame {
  float lsf[kHvxcOrder];  // 0..1 scale
  float weights[kHvxcOrder];
  bool is_loud;  // the others only carry the prediction on
};
using LspRun = std::vector<LspFrame>;  // the frames of one recording, in their order
std::vector<LspRun> AnalyseLsps(const std::vector<Recording>& recordings);

struct VoicedFrame {
  float pitch;
  float magnitudes[kHvxcEnhancedHarmonics + 1];
  float bin_weights[kHvxcBins];
  HvxcEnvelope envelope;
};
// The residual, and so the envelope, depends on the LSP tables.
std::vector<VoicedFrame> AnalyseEnvelopes(const HvxcTables& tables,
                                          const std::vector<Recording>& recordings);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_HVXC_TABLES_SPEECH_ANALYSIS_H_
