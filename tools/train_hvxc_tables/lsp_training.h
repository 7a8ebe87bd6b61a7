// Trains the LSP codebooks.
#ifndef TOOLS_TRAIN_HVXC_TABLES_LSP_TRAINING_H_
#define TOOLS_TRAIN_HVXC_TABLES_LSP_TRAINING_H_

#include <vector>

#include "tools/train_hvxc_tables/speech_analysis.h"

namespace OrvanRTC {

void TrainLsps(std::vector<LspRun>& runs, HvxcTables* tables);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_HVXC_TABLES_LSP_TRAINING_H_
