// Lengthens audio by one pitch period.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_PREEMPTIVE_EXPAND_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_PREEMPTIVE_EXPAND_H_

#include <cstdint>
#include <memory>

#include "modules/audio_coding/jitter_buffer/time_stretch.h"

namespace OrvanRTC {

class PreemptiveExpand : public TimeStretch {
 public:
  PreemptiveExpand(int sample_rate_hz, int num_channels, const BackgroundNoise& background_noise,
                   int overlap_samples)
      : TimeStretch(sample_rate_hz, num_channels, background_noise),
        overlap_samples_(overlap_samples) {}

  // old_data_length: samples per channel at the front that were played already. samples_added is
  // written unless the block is too short (kError).
  ReturnCodes Process(const int16_t* input, int input_length, int old_data_length,
                      AudioMultiVector* output, int* samples_added);

 protected:
  void PassiveSpeechParameters(int signal_length, int16_t* correlation,
                               int* peak_index) const override;
  ReturnCodes StretchIfAllowed(const int16_t* input, int input_length, int peak_index,
                               int16_t correlation, bool active_speech,
                               AudioMultiVector* output) override;

 private:
  int old_data_length_per_channel_ = -1;
  const int overlap_samples_;
};

struct PreemptiveExpandFactory {
  virtual ~PreemptiveExpandFactory() = default;
  virtual std::unique_ptr<PreemptiveExpand> Create(int sample_rate_hz, int num_channels,
                                                   const BackgroundNoise& background_noise,
                                                   int overlap_samples) const;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_PREEMPTIVE_EXPAND_H_
