// Whether the coded frame is voiced, and how clearly: 0 unvoiced, 1 to 3 voiced with less and less
// noise.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_VUV_DECISION_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_VUV_DECISION_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/analysis_window.h"
#include "modules/audio_coding/codecs/hvxc/frame_classifier.h"
#include "modules/audio_coding/codecs/hvxc/pitch_tracker.h"
#include "modules/audio_coding/codecs/hvxc/vuv_rule.h"

namespace OrvanRTC {

inline constexpr int kHvxcVoicingBands = 12;

struct HvxcVuvStage {
  HvxcFrameClassifier classifier;
  int32_t classes[5];  // of the last frames
  float level_threshold;
  HvxcVoicingRule rule;
};

void InitVuvStage(HvxcVuvStage* stage);

// spectrum and magnitudes are those of the residual; pitch is the fine one, and becomes 148 in
// unvoiced frames.
int32_t vuv_decision(const HvxcAnalysisWindow& window, const HvxcPitchEstimate& estimate,
                     const float* spectrum, const float* magnitudes, HvxcVuvStage* stage,
                     float* pitch);

// From one flag a band, lowest first, to the number 0..12 of bands that count as voiced.
int32_t band_voicing_code(const bool* voiced);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_VUV_DECISION_H_
