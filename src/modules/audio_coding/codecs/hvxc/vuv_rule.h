// Decides from the gathered evidence whether a frame is voiced.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_VUV_RULE_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_VUV_RULE_H_

#include <cstdint>

namespace OrvanRTC {

struct HvxcVoicingEvidence {
  int32_t frame_class;     // 0: no voicing
  float level;             // of the spectrum
  int32_t zero_crossings;  // in the coded frame
  float correlation;       // at its pitch
  int32_t band_code;       // 0..12: how far up the bands are voiced
  float voiced_fraction;   // of its harmonics
};

// The level of the background: falls at once, rises to a level that keeps coming back.
struct HvxcLevelFloor {
  float floor;
  float candidate;
  float last_level;
  int32_t misses;
  int32_t hits;
};

struct HvxcVoicingRule {
  bool previous_voiced;
  float previous_score;
  float previous_level;
  HvxcLevelFloor floor;
};

void vuv_level_floor(float level, HvxcLevelFloor* floor);

bool vuv_decide(const HvxcVoicingEvidence& evidence, HvxcVoicingRule* rule);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_VUV_RULE_H_
