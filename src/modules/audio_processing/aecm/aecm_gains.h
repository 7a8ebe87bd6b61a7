// How much of each frequency the mobile echo control lets through.
#ifndef MODULES_AUDIO_PROCESSING_AECM_AECM_GAINS_H_
#define MODULES_AUDIO_PROCESSING_AECM_AECM_GAINS_H_

#include <cstdint>

#include "modules/audio_processing/aecm/aecm_detector.h"
#include "modules/audio_processing/aecm/fixed_spectrum.h"
#include "modules/audio_processing/utility/echo_gains.h"

namespace OrvanRTC {

static_assert(kAecmBins == kEchoBins);

// How much the near end is like the far end, in each bin: 0 not at all, 1 the same.
class AecmCoherence {
 public:
  AecmCoherence();
  void Update(const FixedSpectrum& far, const FixedSpectrum& near);

  float bins[kAecmBins] = {};
  float mean = 0;  // in the bins of speech

 private:
  float cross_re_[kAecmBins] = {}, cross_im_[kAecmBins] = {};
  float near_power_[kAecmBins], far_power_[kAecmBins];
};

// What the near end still sounds like when the coherent part is gone.
struct AecmRemainder {
  float high_band_level = 0;
  float high_to_low = 1;  // levels of the upper and the lower half of the spectrum
  float near_to_far = 1;  // long-term log energies
};

// Seen from outside while the gain control asks whether the level it hears may be trusted.
enum AecmStatus { kAecmUndecided = 0, kAecmFarEnd = 1, kAecmNearEnd = 2, kAecmBothEnds = 3 };

// Adapts the gains to who is talking, to the route and to the device model. The status stays as it
// is where the rules say nothing of it.
void RtcAecm_DecideGains(const AecmRemainder& remainder, AecmDetector* detector, AecmStatus* status,
                         float gains[kAecmBins]);

class AecmGains {
 public:
  explicit AecmGains(int rate_factor) : rate_factor_(rate_factor) {}  // 1 at 8000 Hz, else 2

  // gains are in Q14.
  void SuppressionGains(const FixedSpectrum& near, const AecmCoherence& coherence,
                        AecmDetector* detector, int16_t gains[kAecmBins]);
  AecmStatus status() const { return status_; }
  int ExtraSuppressionLevel() const;  // dB

 private:
  void MeasureRemainder(const FixedSpectrum& near, const AecmDetector& detector,
                        const float gains[kAecmBins]);

  int rate_factor_;
  Overdrive overdrive_;
  float low_band_level_ = 0;
  AecmRemainder remainder_;
  AecmStatus status_ = kAecmUndecided;
  float power_before_ = 0, power_after_ = 0;
};

// For the band above 8000 Hz, which is not analysed: 0..1.
float RtcAecm_HighBandGain(const AecmDetector& detector);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AECM_AECM_GAINS_H_
