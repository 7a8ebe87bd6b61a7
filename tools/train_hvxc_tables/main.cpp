// Trains the codebooks of the HVXC codec on recorded speech, judges them on a voice that they never
// met, and writes them if they are good:
//
//   train_hvxc_tables src/modules/audio_coding/codecs/hvxc/tables.cpp
//
// The speech: the recorded voices of Debian's asterisk-core-sounds-*-g722 packages (see their
// copyright files).
#include <cstdio>
#include <memory>

#include "tools/train_hvxc_tables/envelope_training.h"
#include "tools/train_hvxc_tables/judge.h"
#include "tools/train_hvxc_tables/lsp_training.h"
#include "tools/train_hvxc_tables/noise_shapes.h"
#include "tools/train_hvxc_tables/table_file.h"

using namespace OrvanRTC;

int main(int argc, char** argv) {
  if (argc != 2) {
    fprintf(stderr, "usage: %s OUTPUT.cpp\n", argv[0]);
    return 2;
  }
  const auto tables = std::make_unique<HvxcTables>();
  MakeNoiseTables(tables.get());
  const std::vector<Recording> recordings = LoadRecordings({"en", "it", "ru"});
  std::vector<LspRun> lsps = AnalyseLsps(recordings);
  TrainLsps(lsps, tables.get());
  TrainEnvelopes(AnalyseEnvelopes(*tables, recordings), tables.get());

  if (!PrintFigures(Judge(*tables, LoadRecordings({"fr"})))) {
    fprintf(stderr, "not good enough: nothing was written\n");
    return 1;
  }
  if (!WriteTables(*tables, argv[1])) {
    fprintf(stderr, "cannot write %s\n", argv[1]);
    return 1;
  }
  return 0;
}
