#include "modules/audio_coding/receive/acm_resampler.h"

#include <algorithm>

#include "system_wrappers/log_message.h"

namespace OrvanRTC {

int ACMResampler::Resample10Msec(const int16_t* in_audio, int in_freq_hz, int out_freq_hz,
                                 int num_audio_channels, int out_capacity_samples,
                                 int16_t* out_audio) {
  const int in_length = in_freq_hz / 100 * num_audio_channels;
  if (in_freq_hz == out_freq_hz) {
    if (out_capacity_samples < in_length) return -1;
    std::copy_n(in_audio, in_length, out_audio);
    return in_length / num_audio_channels;
  }
  if (resampler_.InitializeIfNeeded(in_freq_hz, out_freq_hz, num_audio_channels) != 0) {
    ENGINE_LOG(kLogError) << "InitializeIfNeeded failed: in_freq_hz=" << in_freq_hz
                          << ", out_freq_hz=" << out_freq_hz
                          << ", num_audio_channels=" << num_audio_channels;
    return -1;
  }
  const int out_length = resampler_.Resample(in_audio, in_length, out_audio, out_capacity_samples);
  if (out_length == -1) {
    ENGINE_LOG(kLogError) << "Resample failed: in_audio=" << in_audio << ", in_length=" << in_length
                          << ", out_audio=" << out_audio
                          << ", out_capacity_samples=" << out_capacity_samples;
    return -1;
  }
  return out_length / num_audio_channels;
}

}  // namespace OrvanRTC
