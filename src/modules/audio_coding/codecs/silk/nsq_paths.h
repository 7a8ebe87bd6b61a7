// The competing paths of the delayed-decision quantiser. Each row holds one value of all four
// paths, so that the paths run as the lanes of one vector.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_NSQ_PATHS_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_NSQ_PATHS_H_

#include <cstdint>

#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

inline constexpr int kNsqPaths = 4;
inline constexpr int kNsqMaxDelay = 32;
// Keeps a path out of every comparison that follows.
inline constexpr int32_t kNsqPathPenalty = INT32_MAX >> 4;

using NsqRow = int32_t[kNsqPaths];

struct alignas(16) NsqPaths {
  NsqRow synthesis_Q14[kNsqMaxDelay + 160];  // the first 32 carry over between subframes
  // What each path decided for the last samples, newest at `position`.
  struct Decision {
    NsqRow seed;
    NsqRow value_Q10;
    NsqRow reconstruction_Q10;
    NsqRow excitation_Q16;  // with the long-term prediction
    NsqRow shaping_Q10;
  } decisions[kNsqMaxDelay];
  NsqRow feedback_Q14[16];
  NsqRow lf_ar_Q12;
  NsqRow seed;
  NsqRow initial_seed;
  NsqRow cost_Q10;
  int32_t decision_gain_Q16[kNsqMaxDelay];
  int32_t position;
  int32_t samples;  // since the frame's start or since all was settled

  int Winner(int count) const {
    int winner = 0;
    for (int k = 1; k < count; ++k) {
      if (cost_Q10[k] < cost_Q10[winner]) winner = k;
    }
    return winner;
  }
};

// What stays the same for all samples of one subframe.
struct NsqSubframe {
  const int32_t* input_Q10;
  int32_t length;
  int32_t paths;
  int32_t delay;
  bool voiced;
  int32_t lag;
  const int16_t* prediction_Q12;
  int32_t lpc_order;
  const int16_t* ltp_Q14;
  const int16_t* shaping_Q13;
  int32_t shaping_order;
  int32_t warping_Q16;
  int32_t harmonic_Q14[2];  // outer taps, centre tap
  int32_t tilt_Q14;
  int32_t lf_shaping_Q14;
  int32_t gain_Q16;
  int32_t lambda_Q10;
  int32_t offset_Q10;
};

// Where decided samples go; each points to the subframe's first sample.
struct NsqOutput {
  int8_t* pulses;
  int16_t* output;
  int32_t* shaping_Q10;
  int32_t* ltp_Q16;
};

struct NsqTable {
  void (*quantize_subframe)(const NsqSubframe& subframe, const NsqOutput& out, NsqPaths* paths);
};
void InitNsq(NsqTable* table, CpuFeatures features);

// Writes what `path` decided `age` samples ago as sample `index`.
void WriteNsqDecision(const NsqPaths& paths, int path, int age, const NsqOutput& out, int index);

void QuantizeSubframeSse41(const NsqSubframe& subframe, const NsqOutput& out, NsqPaths* paths);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_NSQ_PATHS_H_
