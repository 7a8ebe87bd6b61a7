// Measures how well a set of tables carries a voice.
#ifndef TOOLS_TRAIN_SILK_TABLES_JUDGE_H_
#define TOOLS_TRAIN_SILK_TABLES_JUDGE_H_

#include <string>
#include <vector>

#include "tools/train_silk_tables/speech_run.h"

namespace OrvanRTC {

// Over the frames with clear speech.
struct Figures {
  double bytes_per_frame;
  double distortion_dB;       // of the spectral envelope, by the NLSF quantiser
  double outliers;            // share of frames that are off by more than 2 dB
  double pitch_gain_dB;       // prediction gain with quantised taps
  double best_pitch_gain_dB;  // and before they were quantised
  double snr_dB;              // mean of the frames' values
};

// Those that depend on the rate.
struct Limits {
  double least_bytes, most_bytes;
  double least_snr_dB;
};

Figures Judge(const SilkTables& tables, const std::vector<Speech>& minutes, RunSettings settings);

// Prints the figures; false when one lies outside its limits.
bool Report(const std::string& title, const Figures& figures, const Limits& limits);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_SILK_TABLES_JUDGE_H_
