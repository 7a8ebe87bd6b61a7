// Finds the pitch period of a block of some 30 ms, which the two classes derived from it remove or
// repeat.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_TIME_STRETCH_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_TIME_STRETCH_H_

#include <cstdint>
#include <vector>

#include "modules/audio_coding/jitter_buffer/audio_multi_vector.h"

namespace OrvanRTC {

class BackgroundNoise;

class TimeStretch {
 public:
  enum ReturnCodes { kSuccess = 0, kSuccessLowEnergy = 1, kNoStretch = 2, kError = -1 };

  TimeStretch(int sample_rate_hz, int num_channels, const BackgroundNoise& background_noise);
  virtual ~TimeStretch() = default;

  // input_length counts the samples of all channels; length_change is in samples per channel.
  ReturnCodes Process(const int16_t* input, int input_length, AudioMultiVector* output,
                      int* length_change);

 protected:
  virtual void PassiveSpeechParameters(int signal_length, int16_t* correlation,
                                       int* peak_index) const = 0;
  virtual ReturnCodes StretchIfAllowed(const int16_t* input, int input_length, int peak_index,
                                       int16_t correlation, bool active_speech,
                                       AudioMultiVector* output) = 0;

  // 15 ms: the point around which a period is removed or repeated.
  int middle() const { return 120 * fs_mult_; }
  // The least that can be stretched, just under 30 ms.
  int min_length() const { return 239 * fs_mult_; }

  static constexpr int16_t kCorrelationThreshold = 14746;  // Q14, 0.9
  const int sample_rate_hz_;
  const int fs_mult_;
  const int num_channels_;
  const int master_channel_ = 0;
  const BackgroundNoise& background_noise_;
  AudioMultiVector period_;  // work areas, kept so that nothing is allocated
  std::vector<int16_t> master_signal_;

 private:
  int FindPitchPeriod(const int16_t* signal, int signal_length, int max_value) const;
  bool IsActiveSpeech(int32_t energy1, int32_t energy2, int peak_index, int scaling) const;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_TIME_STRETCH_H_
