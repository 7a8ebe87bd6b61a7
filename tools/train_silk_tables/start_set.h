// Tables made without any speech. The codec works with them, at poor quality; training starts here.
#ifndef TOOLS_TRAIN_SILK_TABLES_START_SET_H_
#define TOOLS_TRAIN_SILK_TABLES_START_SET_H_

#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {

void MakeSilkStartSet(SilkTables* tables);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_SILK_TABLES_START_SET_H_
