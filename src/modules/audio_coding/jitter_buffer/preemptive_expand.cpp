// Plays one pitch period twice, faded into itself.
#include "modules/audio_coding/jitter_buffer/preemptive_expand.h"

#include <algorithm>

#include "system_wrappers/check.h"

namespace OrvanRTC {

TimeStretch::ReturnCodes PreemptiveExpand::Process(const int16_t* input, int input_length,
                                                   int old_data_length, AudioMultiVector* output,
                                                   int* samples_added) {
  old_data_length_per_channel_ = old_data_length;
  const int length = input_length / num_channels_;
  if (length < min_length() || old_data_length >= length - overlap_samples_) {
    output->AppendInterleaved(input, input_length);
    return kError;
  }
  return TimeStretch::Process(input, input_length, output, samples_added);
}

void PreemptiveExpand::PassiveSpeechParameters(int signal_length, int16_t* correlation,
                                               int* peak_index) const {
  *correlation = 0;
  *peak_index = std::min(*peak_index, signal_length - old_data_length_per_channel_);
}

TimeStretch::ReturnCodes PreemptiveExpand::StretchIfAllowed(const int16_t* input, int input_length,
                                                            int peak_index, int16_t correlation,
                                                            bool active_speech,
                                                            AudioMultiVector* output) {
  ENGINE_CHECK(old_data_length_per_channel_ >= 0);
  const bool allowed =
      correlation > kCorrelationThreshold && old_data_length_per_channel_ <= middle();
  if (active_speech && !allowed) {
    output->AppendInterleaved(input, input_length);
    return kNoStretch;
  }
  // What was played already can't change.
  const int kept = std::max(old_data_length_per_channel_, middle()) * num_channels_;
  const int period = peak_index * num_channels_;
  output->AppendInterleaved(input, kept + period);
  period_.Clear();
  period_.AppendInterleaved(input + kept - period, period);
  output->CrossFade(period_, peak_index);
  output->AppendInterleaved(input + kept, input_length - kept);
  return active_speech ? kSuccess : kSuccessLowEnergy;
}

std::unique_ptr<PreemptiveExpand> PreemptiveExpandFactory::Create(
    int sample_rate_hz, int num_channels, const BackgroundNoise& background_noise,
    int overlap_samples) const {
  return std::make_unique<PreemptiveExpand>(sample_rate_hz, num_channels, background_noise,
                                            overlap_samples);
}

}  // namespace OrvanRTC
