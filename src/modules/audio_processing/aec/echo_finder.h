// Finds how far the echo lies behind the far end: at that delay, and at no other, the phases of
// what the microphone hears keep step with those of what was played. A tenth of a second of speech
// is enough; a tone that lasts never tells.
#ifndef MODULES_AUDIO_PROCESSING_AEC_ECHO_FINDER_H_
#define MODULES_AUDIO_PROCESSING_AEC_ECHO_FINDER_H_

#include "modules/audio_processing/aec/echo_filter.h"

namespace OrvanRTC {

class EchoFinder {
 public:
  // Blocks by which the echo may lie behind the far end as it is read now, or ahead of it.
  static constexpr int kMostBehind = 100, kMostAhead = 100;

  void Begin();
  // Once a block, with windowed spectra: the near end, then the far end of every delay, or null
  // where that is not at hand.
  void AddNear(const EchoSpectrum& near);
  void AddFar(int blocks_behind, const EchoSpectrum* far);
  // After them. False while no delay stands out.
  bool Find(int* blocks_behind);
  // For an echo that was found there: is it the one that the filter has learnt, and how many
  // samples later does it come now? 0 when it hasn't moved, and when it is another one.
  bool IsKnown(const EchoFilter& filter, int blocks_behind, int* samples_later) const;

 private:
  static constexpr int kFirstBin = 3, kBins = 32;
  static constexpr int kDelays = kMostAhead + 1 + kMostBehind;

  struct Comparison {
    float re[kBins] = {}, im[kBins] = {};  // cross spectrum
    float far_power[kBins] = {};
  };
  float Likeness(const Comparison& comparison) const;  // 0..1
  void Fit(const EchoFilter& filter, int blocks_later, float fit[kEchoSpan]) const;

  float near_re_[kBins] = {}, near_im_[kBins] = {}, near_power_[kBins] = {};
  Comparison comparisons_[kDelays];
  int blocks_ = 0;
  int best_ = 0, steady_looks_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_ECHO_FINDER_H_
