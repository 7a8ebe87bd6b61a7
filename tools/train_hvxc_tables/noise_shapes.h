// The excitation of unvoiced frames: sparse noise, made by rule.
#ifndef TOOLS_TRAIN_HVXC_TABLES_NOISE_SHAPES_H_
#define TOOLS_TRAIN_HVXC_TABLES_NOISE_SHAPES_H_

#include "modules/audio_coding/codecs/hvxc/tables.h"

namespace OrvanRTC {

void MakeNoiseTables(HvxcTables* tables);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_HVXC_TABLES_NOISE_SHAPES_H_
