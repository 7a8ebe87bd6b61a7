// Writes the codec's data file.
#ifndef TOOLS_TRAIN_HVXC_TABLES_TABLE_FILE_H_
#define TOOLS_TRAIN_HVXC_TABLES_TABLE_FILE_H_

#include <string>

#include "modules/audio_coding/codecs/hvxc/tables.h"

namespace OrvanRTC {

bool WriteTables(const HvxcTables& tables, const std::string& path);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_HVXC_TABLES_TABLE_FILE_H_
