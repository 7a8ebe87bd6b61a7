// How well a set of tables codes a voice.
#ifndef TOOLS_TRAIN_HVXC_TABLES_JUDGE_H_
#define TOOLS_TRAIN_HVXC_TABLES_JUDGE_H_

#include <vector>

#include "tools/train_hvxc_tables/speech_analysis.h"

namespace OrvanRTC {

// All in dB.
struct Figures {
  // Distance of the coded formants from the true ones.
  double lsp_distortion;
  double enhanced_lsp_distortion;
  // Weighted signal to error.
  double envelope;
  double harmonics;  // 1 to 14
  double enhanced_harmonics;
};
Figures Judge(const HvxcTables& tables, const std::vector<Recording>& recordings);

// Prints the figures beside their limits; false when one misses its limit.
bool PrintFigures(const Figures& figures);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_HVXC_TABLES_JUDGE_H_
