#include "modules/audio_processing/compression/gain_component.h"

#include <algorithm>
#include <cstdlib>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/processing_component.h"
#include "modules/audio_processing/sample_conversion.h"

namespace OrvanRTC {

void GainComponent::Process(AudioBuffer* audio, float voice_probability,
                            bool echo_canceller_enabled, bool output_activity) {
  constexpr int32_t kSpeakerphone = 3;
  constexpr int32_t kBlocksToHold = 10;
  constexpr float kSpeechGain = 0.8f;
  constexpr float kLeastGain = 0.1f;
  if (!echo_canceller_enabled || context_->routing != kSpeakerphone || !is_enabled_) return;

  int16_t* samples = audio->data(0);
  const int32_t count = audio->samples_per_channel();
  int32_t magnitudes = 0;
  for (int32_t i = 0; i < count; ++i) magnitudes += std::abs(samples[i]);
  const bool is_onset = voice_probability > previous_probability_ &&
                        static_cast<float>(magnitudes) > 0.08f * static_cast<float>(count);
  previous_probability_ = voice_probability;
  if (output_activity && !previous_activity_) held_blocks_ = kBlocksToHold;
  previous_activity_ = output_activity;

  float target = voice_probability;
  if ((is_onset && voice_probability > 0.1f) || held_blocks_ > 0) {
    target = std::max(target, kSpeechGain);
  }
  if (held_blocks_ > 0) --held_blocks_;

  float step = 0.0001f;
  for (int32_t i = 0; i < count; ++i) {
    if (target > gain_) {
      gain_ = 0.8f * gain_ + 0.2f * target;
    } else {
      step = std::max(step * (1 - target), 1e-30f);  // denormals are slow
      gain_ = (1 - step) * gain_ + step * target;
    }
    gain_ = std::max(gain_, kLeastGain);
    samples[i] = RoundToSample(static_cast<float>(samples[i]) * gain_);
  }
}

}  // namespace OrvanRTC
