/*
 * Decides voicing in two stages: soft scores, one of them measured against a tracked background
 * level, are multiplied into one number, and hard limits on the evidence can overrule it.
 * vuv_decide moves the floor first, then scores, decides and stores the result as the previous
 * frame's, so it has to be called once a frame and in order.
 */
#include "modules/audio_coding/codecs/hvxc/vuv_rule.h"

#include <cmath>

namespace OrvanRTC {
namespace {

// Nothing is near a reference of 0, so a cleared candidate matches no level.
bool IsNear(double level, double reference) {
  return level < 1000 && level > 0.83 * reference && level < 1.18 * reference;
}

// Falls from 1 to 0 and is 0.5 at 0; a negative divisor makes it rise with the evidence:
// correlation 0.3 scores 0.5, 0.36 scores 0.73.
float Score(double argument) { return static_cast<float>(1 / (1 + std::exp(argument))); }

// 0..1, 0.5 is undecided.
float VoicingScore(const HvxcVoicingEvidence& evidence, float floor) {
  // The level that scores 0.5: a floor of 100 gives 480, while one above 500 is left out and gives
  // 380.
  const double loud = floor > 500 ? 380 : floor + 380;
  const float correlation = Score((evidence.correlation - 0.3) / -0.06);
  const float level = Score((evidence.level - loud) / -100);
  const float bands = Score((evidence.band_code + 0.55) / -0.4);
  const float crossings =
      evidence.zero_crossings == 0 ? 0 : Score((evidence.zero_crossings - 68) / 17.0);
  // The weights add up to 2, hence the 0.5. Crossings and bands are factors, so either can pull
  // the whole score to 0.
  return static_cast<float>((0.8 * level + 1.2 * correlation) * (crossings * bands) * 0.5);
}

bool Decide(const HvxcVoicingEvidence& evidence, float score, const HvxcVoicingRule& rule) {
  const float level = evidence.level;
  const int32_t crossings = evidence.zero_crossings;
  const float correlation = evidence.correlation;
  if (evidence.frame_class == 0 || level < 35) return false;
  if (crossings < 18 && level > 700) return true;
  if (correlation > 0.65f && crossings < 90 && level > 100) return true;
  if (crossings < 14 && level < 350) return false;
  if (crossings < 12 && level < 620 && correlation < 0.4f) return false;

  // Near 0.5 a jump in level decides first, then the previous decision if its score was clear, and
  // last the harmonics.
  if (score > 0.45f && score < 0.55f) {
    if (level - rule.previous_level > 1500) return true;
    if (level - rule.previous_level < -1500) return false;
    if (rule.previous_score <= 0.45f || rule.previous_score >= 0.55f) return rule.previous_voiced;
    return evidence.voiced_fraction >= 0.1f;
  }
  return score >= 0.55f;
}

}  // namespace

// With the floor at 100, a steady 200 is a miss, then becomes the candidate, and is made the floor
// in its thirteenth frame.
void vuv_level_floor(float level, HvxcLevelFloor* floor) {
  if (level < floor->floor) {
    floor->floor = level;
    floor->misses = 0;
    floor->hits = 0;
  } else if (IsNear(level, floor->candidate)) {
    floor->misses = 0;
    if (floor->hits <= 10) {
      ++floor->hits;
    } else {
      floor->floor = floor->candidate;
      floor->hits = 0;
    }
  } else if (IsNear(level, floor->last_level)) {
    ++floor->hits;
    floor->candidate = floor->last_level;
    floor->misses = 0;
  } else if (floor->misses > 40) {
    // After 41 misses in a row the next unmatched level drops the floor to 0, and the search
    // starts again.
    floor->floor = 0;
    floor->misses = 0;
    floor->hits = 0;
  } else {
    ++floor->misses;
    floor->candidate = 0;
    floor->hits = 0;
  }
  floor->last_level = level;
}

bool vuv_decide(const HvxcVoicingEvidence& evidence, HvxcVoicingRule* rule) {
  vuv_level_floor(evidence.level, &rule->floor);
  const float score = VoicingScore(evidence, rule->floor.floor);
  const bool voiced = Decide(evidence, score, *rule);
  rule->previous_voiced = voiced;
  rule->previous_score = score;
  rule->previous_level = evidence.level;
  return voiced;
}

}  // namespace OrvanRTC
