// 10 ms blocks from one rate to another, for both sides of the module.
#ifndef MODULES_AUDIO_CODING_RECEIVE_ACM_RESAMPLER_H_
#define MODULES_AUDIO_CODING_RECEIVE_ACM_RESAMPLER_H_

#include <cstdint>

#include "common_audio/resampler/push_resampler.h"

namespace OrvanRTC {

// Not thread-safe. Keep one for each stream: it holds the filters' history.
class ACMResampler {
 public:
  // The capacity counts the samples of all channels. Answers samples per channel, or -1.
  int Resample10Msec(const int16_t* in_audio, int in_freq_hz, int out_freq_hz,
                     int num_audio_channels, int out_capacity_samples, int16_t* out_audio);

 private:
  PushResampler resampler_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_RECEIVE_ACM_RESAMPLER_H_
