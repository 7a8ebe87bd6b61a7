// Removes one pitch period by fading it into the next one.
#include "modules/audio_coding/jitter_buffer/accelerate.h"

#include "system_wrappers/check.h"

namespace OrvanRTC {

TimeStretch::ReturnCodes Accelerate::Process(const int16_t* input, int input_length,
                                             AudioMultiVector* output, int* samples_removed) {
  // input_length counts the samples of all channels together, min_length() those of one. Input
  // that is too short passes through whole.
  if (input_length / num_channels_ < min_length()) {
    output->AppendInterleaved(input, input_length);
    return kError;
  }
  return TimeStretch::Process(input, input_length, output, samples_removed);
}

int Accelerate::SetCorrelationThreshold(int16_t threshold) {
  // kCorrelationThreshold is the strictest setting: a caller can make removal during active speech
  // easier, but not harder than that.
  if (threshold < 0 || threshold > kCorrelationThreshold) return -1;
  correlation_threshold_ = threshold;
  return 0;
}

// A correlation of 0 does not block the removal, as StretchIfAllowed compares it only for active
// speech. The peak index stays as the caller set it.
void Accelerate::PassiveSpeechParameters(int /*signal_length*/, int16_t* correlation,
                                         int* /*peak_index*/) const {
  *correlation = 0;
}

TimeStretch::ReturnCodes Accelerate::StretchIfAllowed(const int16_t* input, int input_length,
                                                      int peak_index, int16_t correlation,
                                                      bool active_speech,
                                                      AudioMultiVector* output) {
  if (active_speech && correlation <= correlation_threshold_) {
    output->AppendInterleaved(input, input_length);
    return kNoStretch;
  }
  // The fade reaches back peak_index samples into the middle() samples already appended, so it
  // must not be longer than those.
  ENGINE_CHECK(peak_index <= middle());
  const int kept = middle() * num_channels_;
  const int period = peak_index * num_channels_;
  output->AppendInterleaved(input, kept);
  period_.Clear();
  // With middle() at 120 and a peak_index of 100, samples 20 to 119 fade into 120 to 219 and the
  // rest follows from 220, so each channel loses 100 samples.
  period_.AppendInterleaved(input + kept, period);
  output->CrossFade(period_, peak_index);
  output->AppendInterleaved(input + kept + period, input_length - kept - period);
  return active_speech ? kSuccess : kSuccessLowEnergy;
}

std::unique_ptr<Accelerate> AccelerateFactory::Create(
    int sample_rate_hz, int num_channels, const BackgroundNoise& background_noise) const {
  return std::make_unique<Accelerate>(sample_rate_hz, num_channels, background_noise);
}

}  // namespace OrvanRTC
