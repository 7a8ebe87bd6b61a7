// How both echo controls turn the coherence of a block into gains: one for each of the 65 bins of a
// 128-point spectrum, 1 where no echo is, and lowered the more the clearer the echo has been.
#ifndef MODULES_AUDIO_PROCESSING_UTILITY_ECHO_GAINS_H_
#define MODULES_AUDIO_PROCESSING_UTILITY_ECHO_GAINS_H_

namespace OrvanRTC {

constexpr int kEchoBins = 65;

// First half of the window of a 128-sample block, kSqrtHanning[i] = sin(pi i / 128); the second
// half uses kSqrtHanning[64 - i].
extern const float kSqrtHanning[kEchoBins];
// How far a gain above the preferred one is drawn towards it.
extern const float kWeightCurve[kEchoBins];
// Exponent of a gain, for an overdrive of 1.
extern const float kOverdriveCurve[kEchoBins];

// What the band that speech fills best says of the whole block.
struct PreferredGains {
  float upper;   // three quarters of the gains are not above it
  float middle;  // half of them are not
};
// Of count gains, 24 at most.
PreferredGains FindPreferredGains(const float* gains, int count);

// The exponent for all gains: it rises quickly when the gains have found a new minimum, since then
// the echo is known well, and falls slowly.
struct Overdrive {
  float preferred_min = 1;
  float preferred_local_min = 1;
  bool has_new_min = false;
  int new_min_age = 0;  // blocks
  float target = 2;
  float smoothed = 2;

  // Once a block. mult is the sampling rate / 8000, target_suppression the natural logarithm of the
  // gain to reach at the minimum.
  void Update(float middle_gain, int mult, float target_suppression, float min_overdrive);
};

// Limits the gains to 0..1, then applies both curves.
void ShapeGains(float gains[kEchoBins], float preferred_gain, float overdrive);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_UTILITY_ECHO_GAINS_H_
