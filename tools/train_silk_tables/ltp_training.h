// Trains the three codebooks for long-term prediction.
#ifndef TOOLS_TRAIN_SILK_TABLES_LTP_TRAINING_H_
#define TOOLS_TRAIN_SILK_TABLES_LTP_TRAINING_H_

#include <vector>

#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

// What the quantiser was given for one voiced frame.
struct LtpFrame {
  float taps[4][5];
  float weights[4][5][5];
  float mu;
};

void TrainLtpCodebooks(SilkTables* tables, const std::vector<LtpFrame>& frames);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_SILK_TABLES_LTP_TRAINING_H_
