// Measures the capture as it leaves the processing, and makes it louder when the host asks for it.
#include <algorithm>
#include <atomic>
#include <cmath>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/component_factories.h"
#include "modules/audio_processing/loudness_meter.h"
#include "modules/audio_processing/sample_conversion.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kMaxBoost = 8;
constexpr float kMaxLimiterGain = 4;

// How much of a sample the limiter takes away, in steps of 1/32 of full scale.
constexpr int32_t kLimiterSteps = 128;
// 129 entries reach from 0 to 4 times full scale. At 4 the reduction of 0.751238 leaves 0.995, so
// even the loudest input stays below full scale.
constexpr float kReduction[kLimiterSteps + 1] = {
    0.057728f,  0.057896f,  0.0583997f, 0.0592385f, 0.0604113f, 0.0619165f, 0.0637522f, 0.065916f,
    0.0684051f, 0.0712162f, 0.0743456f, 0.0777894f, 0.0815429f, 0.0856014f, 0.0899595f, 0.0946117f,
    0.0995518f, 0.104774f,  0.11027f,   0.116035f,  0.12206f,   0.128337f,  0.13486f,   0.141618f,
    0.148605f,  0.15581f,   0.163225f,  0.170841f,  0.178647f,  0.186635f,  0.194794f,  0.203114f,
    0.211585f,  0.220196f,  0.228938f,  0.237798f,  0.246768f,  0.255835f,  0.264989f,  0.27422f,
    0.283516f,  0.292867f,  0.302262f,  0.31169f,   0.321141f,  0.330604f,  0.340068f,  0.349524f,
    0.358961f,  0.36837f,   0.37774f,   0.387062f,  0.396327f,  0.405525f,  0.414648f,  0.423688f,
    0.432635f,  0.441482f,  0.450222f,  0.458847f,  0.467351f,  0.475726f,  0.483967f,  0.492068f,
    0.500025f,  0.507831f,  0.515482f,  0.522975f,  0.530306f,  0.537472f,  0.544471f,  0.551299f,
    0.557957f,  0.564442f,  0.570754f,  0.576892f,  0.582858f,  0.588651f,  0.594273f,  0.599726f,
    0.605013f,  0.610134f,  0.615095f,  0.619897f,  0.624546f,  0.629045f,  0.6334f,    0.637615f,
    0.641695f,  0.645647f,  0.649476f,  0.653189f,  0.656791f,  0.660291f,  0.663694f,  0.667007f,
    0.670238f,  0.673393f,  0.676479f,  0.679503f,  0.682472f,  0.685393f,  0.688271f,  0.691113f,
    0.693923f,  0.696708f,  0.699472f,  0.702218f,  0.70495f,   0.707671f,  0.710381f,  0.713082f,
    0.715773f,  0.718452f,  0.721117f,  0.723764f,  0.726386f,  0.728976f,  0.731525f,  0.734022f,
    0.736454f,  0.738806f,  0.741061f,  0.743198f,  0.745195f,  0.747027f,  0.748667f,  0.750082f,
    0.751238f,
};

// A sample of 8000 with a gain of 4 has the value 0.977 and the position 31.25. A quarter of the
// way from entry 31 to entry 32 the reduction is 0.2052, which leaves about 0.776. The gain must
// not exceed 4, or values run past the table.
void AmplifyAndLimit(int16_t* samples, int32_t count, float gain) {
  for (int32_t i = 0; i < count; ++i) {
    const float value = gain * static_cast<float>(samples[i]) / 32768;
    const float position = std::min(std::abs(value) * 32, float{kLimiterSteps});
    const int32_t step = static_cast<int32_t>(position);
    // At the last step there is no next entry, so the step is its own neighbour.
    const int32_t next = std::min(step + 1, kLimiterSteps);
    const float reduction = kReduction[step] + (kReduction[next] - kReduction[step]) *
                                                   (position - static_cast<float>(step));
    samples[i] = FloatToSample((1 - reduction) * value);
  }
}

class LevelEstimatorImpl final : public LevelEstimatorComponent {
 public:
  using LevelEstimatorComponent::LevelEstimatorComponent;

  // Takes the level since the last call and starts afresh. The lock keeps the meter from being
  // read while another holder of the lock changes it.
  int32_t RMS() override {
    std::lock_guard guard(*context_->lock);
    if (!is_enabled()) return kApmNotEnabledError;
    return static_cast<LoudnessMeter*>(handle(0))->TakeLevel();
  }
  int32_t extra_level() override { return is_enabled() ? 0 : kApmNotEnabledError; }
  int32_t block_level() const override { return block_level_; }
  int32_t set_boost(int32_t factor) override {
    // Only the upper end is limited; 0, 1 and negative factors all leave the sound alone, as the
    // boost is applied only above 1.
    boost_ = std::min(factor, kMaxBoost);
    return kApmNoError;
  }

  int32_t ProcessCaptureAudio(AudioBuffer* audio) override;

 private:
  void* CreateHandle() override { return new LoudnessMeter; }
  int32_t InitializeHandle(void* handle) override {
    *static_cast<LoudnessMeter*>(handle) = {};
    return 0;
  }
  int32_t ConfigureHandle(void*) override { return 0; }
  void DestroyHandle(void* handle) override { delete static_cast<LoudnessMeter*>(handle); }
  // One meter is enough, because only channel 0 is boosted and measured.
  int32_t num_handles_required() const override { return 1; }
  int32_t GetHandleError(void*) const override { return kApmUnspecifiedError; }

  std::atomic<uint8_t> block_level_ = 0;
  std::atomic<int32_t> boost_ = 0;  // 0 and 1: none
};

int32_t LevelEstimatorImpl::ProcessCaptureAudio(AudioBuffer* audio) {
  if (!is_enabled()) return kApmNoError;
  int16_t* samples = audio->data(0);
  const int32_t count = audio->samples_per_channel();
  // Read once, so that both passes agree even if the host sets another factor meanwhile.
  const auto boost = static_cast<float>(boost_.load());
  if (boost > 1) AmplifyAndLimit(samples, count, std::min(boost, kMaxLimiterGain));
  // The limiter takes a gain of at most 4, so a larger boost is split: 6 becomes 4 and then 1.5,
  // each pass with its own limiting.
  if (boost > kMaxLimiterGain) AmplifyAndLimit(samples, count, boost / kMaxLimiterGain);

  uint32_t energy = 0;
  for (int32_t i = 0; i < count; ++i) {
    // The loudest sample gives 2^22 after the shift, so 1023 of them fit into 32 bits. Samples
    // below 16 in size add nothing.
    energy += static_cast<uint32_t>(samples[i] * samples[i]) >> 8;
  }
  // Silence is set apart because its logarithm is not finite. An energy of 1000 gives 0 and a
  // million gives 120; the clamp below keeps the rest within a byte.
  const double level = energy == 0 ? 0 : 40 * std::log10(static_cast<double>(energy)) - 120;
  block_level_ = static_cast<uint8_t>(std::clamp(level, 0.0, 255.0));
  // The factor 256 undoes the shift. A muted block adds no energy but its samples still count,
  // which lowers the mean.
  static_cast<LoudnessMeter*>(handle(0))->Add(audio->is_muted() ? 0 : energy * 256.0, count);
  return kApmNoError;
}

}  // namespace

std::unique_ptr<LevelEstimatorComponent> CreateLevelEstimator(ProcessingContext* context) {
  return std::make_unique<LevelEstimatorImpl>(context);
}

}  // namespace OrvanRTC
