// Follows the talker's pitch. Each window's pitch is decided one frame late, between the frame
// before it and the one after it.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_PITCH_TRACKER_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_PITCH_TRACKER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/analysis_window.h"
#include "modules/audio_coding/codecs/hvxc/frame_classifier.h"
#include "modules/audio_coding/codecs/hvxc/pitch_candidates.h"

namespace OrvanRTC {

// The pitch that this talker comes back to; 0 is unknown.
struct HvxcTypicalPitch {
  float pitch;
  float previous_pitch;  // the one before it
  bool confirmed;        // by the last frame
  float last_top_lag;
  int32_t misses;  // frames since it was found
  int32_t silent_frames;
};

struct HvxcPitchTracker {
  HvxcFrameClassifier classifier;
  HvxcTypicalPitch typical;
  HvxcPitchRecord before;  // of the frame before the coded one
  HvxcPitchCandidate coded;
  HvxcPitchCandidate newest;
};

struct HvxcPitchEstimate {
  float pitch;        // of the coded frame; 148 when it has none
  float correlation;  // of the coded frame
  float strength;     // how periodic the newest window is above 3100 Hz
};

// Takes the newest window; the coded frame is that of the window before it. previous_vuv belongs to
// the frame before the coded one.
HvxcPitchEstimate pitch_estimate(const HvxcAnalysisWindow& newest, int32_t previous_vuv,
                                 HvxcPitchTracker* tracker);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_PITCH_TRACKER_H_
