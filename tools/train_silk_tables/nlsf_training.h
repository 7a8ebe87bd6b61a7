// Trains the multi-stage codebooks for line spectral frequencies.
#ifndef TOOLS_TRAIN_SILK_TABLES_NLSF_TRAINING_H_
#define TOOLS_TRAIN_SILK_TABLES_NLSF_TRAINING_H_

#include <vector>

#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

// What the quantiser was given for one frame; what the order leaves over is 0.
struct NlsfFrame {
  float nlsf[kSilkMaxOrder];
  float weights[kSilkMaxOrder];
  float mu;
};

// Replaces the codebook of one order (10 or 16) and signal type, with its probabilities.
void TrainNlsfCodebook(SilkTables* tables, int order, int signal_type,
                       const std::vector<NlsfFrame>& frames);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_SILK_TABLES_NLSF_TRAINING_H_
