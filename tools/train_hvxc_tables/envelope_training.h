// Trains the codebooks of voiced frames.
#ifndef TOOLS_TRAIN_HVXC_TABLES_ENVELOPE_TRAINING_H_
#define TOOLS_TRAIN_HVXC_TABLES_ENVELOPE_TRAINING_H_

#include <vector>

#include "tools/train_hvxc_tables/speech_analysis.h"

namespace OrvanRTC {

void TrainEnvelopes(const std::vector<VoicedFrame>& frames, HvxcTables* tables);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_HVXC_TABLES_ENVELOPE_TRAINING_H_
