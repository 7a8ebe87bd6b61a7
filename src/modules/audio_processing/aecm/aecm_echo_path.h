// How loud each frequency of the loudspeaker comes back through the microphone. Two paths are kept:
// one that always learns and one that is stored whenever the learning one has proved better.
#ifndef MODULES_AUDIO_PROCESSING_AECM_AECM_ECHO_PATH_H_
#define MODULES_AUDIO_PROCESSING_AECM_AECM_ECHO_PATH_H_

#include <cstdint>

#include "modules/audio_processing/aecm/fixed_spectrum.h"

namespace OrvanRTC {

class AecmEchoPath {
 public:
  // Sums over the magnitudes of a far-end block, all in its Q-domain; echoes also in Q12.
  struct LinearEnergies {
    uint32_t far = 0, far_high = 0;  // high: from bin 8 on
    int64_t adaptive_echo = 0, stored_echo = 0;
  };

  explicit AecmEchoPath(int rate_hz);  // with a usual path for 8000 or 16000 Hz

  // 65 gains in Q12.
  void Load(const int16_t path[kAecmBins]);
  const int16_t* stored() const { return stored_; }

  LinearEnergies CalcLinearEnergies(const FixedSpectrum& far) const;

  // The log energies of the block: of the near end, and as both paths would have it. Once a block,
  // before UpdateChannel.
  void AddLogEnergies(int near, int adaptive_echo, int stored_echo);
  // The learning path starts far too loud: an eighth of it.
  void ScaleDown();

  // Learns from a block of the near end that may hold the echo of this far end; its step is 2^-step
  // and nothing is learnt with 0. Stores the result at once, or only when it is better.
  void UpdateChannel(const FixedSpectrum& far, const FixedSpectrum& near, int step, int far_log,
                     bool store_at_once);

 private:
  static constexpr int kCompared = 20;  // blocks
  struct LogEnergies {
    int near = 0, adaptive_echo = 0, stored_echo = 0;
  };

  void Adapt(const FixedSpectrum& far, const FixedSpectrum& near, int step);
  void CompareChannels();
  void StoreAdaptiveChannel();
  void ResetAdaptiveChannel();

  int16_t stored_[kAecmBins];         // Q12
  int16_t adaptive_[kAecmBins];       // Q12
  int32_t adaptive_fine_[kAecmBins];  // Q28, not negative once it has learnt
  LogEnergies recent_[kCompared];     // the newest first
  int blocks_since_check_ = 0;
  int adaptive_error_ = 0, stored_error_ = 0;  // at the last check
  int store_threshold_ = 0;                    // the adaptive error must be below
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AECM_AECM_ECHO_PATH_H_
