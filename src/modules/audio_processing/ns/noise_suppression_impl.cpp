// The component: one suppressor for each captured channel.
#include <algorithm>
#include <atomic>
#include <cmath>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/component_factories.h"
#include "modules/audio_processing/ns/noise_suppressor_core.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

class NoiseSuppressionImpl final : public NoiseSuppressionComponent {
 public:
  using NoiseSuppressionComponent::NoiseSuppressionComponent;

  // ConfigureHandle reads level_, so the new level has to be stored before Configure is called. A
  // level outside 0 to 3 is refused and the old one stays.
  int32_t set_level(int32_t level) override {
    std::lock_guard guard(*context_->lock);
    if (level < 0 || level > 3) return kApmBadParameterError;
    level_ = level;
    return Configure();
  }
  int32_t level() const override { return level_; }
  float speech_probability() const override { return -4; }  // the core has none for the whole

  const float* noise_estimate(int32_t* count) override;
  int32_t snr_score() const override;
  int32_t noise_score() const override;

  int32_t ProcessCaptureAudio(AudioBuffer* audio) override { return Process(audio, false); }
  int32_t ProcessUpperBand(AudioBuffer* audio) override { return Process(audio, true); }

 private:
  NoiseSuppressorCore* core(int32_t channel) const {
    return static_cast<NoiseSuppressorCore*>(handle(channel));
  }

  void* CreateHandle() override {
    NoiseSuppressorCore* core = nullptr;
    // The result can be ignored: when the allocation fails, core is left null, and that null is
    // what the caller gets.
    NoiseSuppressorCore_Create(&core);
    return core;
  }
  // Each successful initialisation builds a new suppressor with the policy of level 0, so
  // ConfigureHandle has to follow before level_ takes effect.
  int32_t InitializeHandle(void* handle) override {
    return NoiseSuppressorCore_Init(static_cast<NoiseSuppressorCore*>(handle),
                                    context_->sample_rate_hz);
  }
  int32_t ConfigureHandle(void* handle) override {
    return NoiseSuppressorCore_SetPolicy(static_cast<NoiseSuppressorCore*>(handle), level_);
  }
  void DestroyHandle(void* handle) override {
    NoiseSuppressorCore_Free(static_cast<NoiseSuppressorCore*>(handle));
  }
  int32_t num_handles_required() const override { return context_->num_output_channels; }
  int32_t GetHandleError(void*) const override { return kApmUnspecifiedError; }

  int32_t Process(AudioBuffer* audio, bool upper_band_only);

  // Atomic because level() reads it without the lock that set_level holds.
  std::atomic<int32_t> level_ = 1;
  float noise_estimate_[num_freq()] = {};
};

// Works in place, channel by channel. A failure ends the loop at once, so the channels before it
// are already processed and those after it are untouched.
int32_t NoiseSuppressionImpl::Process(AudioBuffer* audio, bool upper_band_only) {
  if (!is_component_enabled()) return kApmNoError;
  ENGINE_CHECK(audio->samples_per_split_channel() <= 160);
  // Each channel index is also used as a handle index, so the two counts have to agree.
  ENGINE_CHECK(audio->num_channels() == num_handles());
  for (int32_t channel = 0; channel < num_handles(); ++channel) {
    int16_t* upper_band = audio->high_band(channel);
    int16_t* band = upper_band_only ? upper_band : audio->low_band(channel);
    if (NoiseSuppressorCore_Process(core(channel), band, upper_band, band, upper_band) != 0) {
      return GetHandleError(core(channel));
    }
  }
  return kApmNoError;
}

// The result points into this object and is overwritten by the next call. Without handles, or
// before any core is initialised, all values are 0.
const float* NoiseSuppressionImpl::noise_estimate(int32_t* count) {
  std::lock_guard guard(*context_->lock);
  *count = num_freq();
  std::fill_n(noise_estimate_, num_freq(), 0.0f);
  for (int32_t channel = 0; channel < num_handles(); ++channel) {
    int32_t q;
    const uint32_t* noise = NoiseSuppressorCore_NoiseEstimate(core(channel), &q);
    if (noise == nullptr) continue;
    // Undoes the Q format and divides by the number of channels in one factor, so the sums below
    // come out as means.
    const float scale = std::ldexp(1.0f, -q) / static_cast<float>(num_handles());
    for (int32_t i = 0; i < num_freq(); ++i) {
      noise_estimate_[i] += static_cast<float>(noise[i]) * scale;
    }
  }
  return noise_estimate_;
}

// Maps the mean statistic to a logarithmic score: the lower clamp, 0.005, gives 1, a mean of 1
// gives 102, and the upper clamp, 31, gives 255. Without handles the score is 255.
int32_t NoiseSuppressionImpl::snr_score() const {
  std::lock_guard guard(*context_->lock);
  float mean = 0;
  for (int32_t channel = 0; channel < num_handles(); ++channel) {
    mean += NoiseSuppressorCore_SnrStatistic(core(channel)) / static_cast<float>(num_handles());
  }
  if (num_handles() == 0) mean = 31;
  mean = std::clamp(mean, 0.005f, 31.0f);
  return static_cast<int32_t>(std::log(8.225806 * mean + 1) * 45.985905);
}

int32_t NoiseSuppressionImpl::noise_score() const {
  constexpr double kQuiet = 17.5;
  std::lock_guard guard(*context_->lock);
  double energy = 0;
  for (int32_t channel = 0; channel < num_handles(); ++channel) {
    energy += NoiseSuppressorCore_NoiseStatistic(core(channel)) / num_handles();
  }
  // The logarithm is taken only of large energies, so 0 never reaches it. The floor of 17.5 keeps
  // loudness - 16 at 1.5 or more and the score at 39 or more; an energy of 100000000 gives 83.
  const double loudness = energy >= 39000000 ? std::max(std::log(energy), kQuiet) : kQuiet;
  return static_cast<int32_t>(std::log(loudness - 16) * 93.8 + 1);
}

}  // namespace

std::unique_ptr<NoiseSuppressionComponent> CreateNoiseSuppression(ProcessingContext* context) {
  return std::make_unique<NoiseSuppressionImpl>(context);
}

}  // namespace OrvanRTC
