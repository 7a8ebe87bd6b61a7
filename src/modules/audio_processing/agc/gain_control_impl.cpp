// The component: one gain control for each captured channel, and the compressor of the playout.
#include <atomic>
#include <numeric>
#include <vector>

#include "modules/audio_processing/agc/analog_agc.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/component_factories.h"
#include "modules/audio_processing/compression/compression.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kHighestLevel = 65535;

// The settings are written under the context's lock; what is read without it is atomic.
class GainControlImpl final : public GainControlComponent {
 public:
  using GainControlComponent::GainControlComponent;

  int32_t set_stream_analog_level(int32_t level) override {
    std::lock_guard guard(*context_->lock);
    was_analog_level_set_ = true;
    if (level < minimum_capture_level_ || level > maximum_capture_level_) {
      return kApmBadParameterError;
    }
    if (mode_ == kAdaptiveAnalog && level != analog_capture_level_) {
      capture_levels_.assign(capture_levels_.size(), level);
    }
    analog_capture_level_ = level;
    return kApmNoError;
  }
  int32_t stream_analog_level() override { return analog_capture_level_; }

  int32_t set_mode(int32_t mode) override {
    std::lock_guard guard(*context_->lock);
    if (mode < kAdaptiveAnalog || mode > kFixedDigital) return kApmBadParameterError;
    mode_ = mode;
    return Initialize();
  }
  int32_t mode() const override { return mode_; }

  int32_t set_target_level_dbfs(int32_t level) override {
    return Set(&target_level_dbfs_, level, 31);
  }
  int32_t target_level_dbfs() const override { return target_level_dbfs_; }
  int32_t set_compression_gain_db(int32_t gain) override {
    return Set(&compression_gain_db_, gain, 90);
  }
  int32_t compression_gain_db() const override { return compression_gain_db_; }
  int32_t enable_limiter(bool enable) override {
    std::lock_guard guard(*context_->lock);
    limiter_enabled_ = enable;
    return Configure();
  }
  bool is_limiter_enabled() const override { return limiter_enabled_; }

  int32_t set_analog_level_limits(int32_t minimum, int32_t maximum) override {
    std::lock_guard guard(*context_->lock);
    if (minimum < 0 || maximum > kHighestLevel || maximum < minimum) return kApmBadParameterError;
    minimum_capture_level_ = minimum;
    maximum_capture_level_ = maximum;
    return Initialize();
  }
  int32_t analog_level_minimum() const override { return minimum_capture_level_; }
  int32_t analog_level_maximum() const override { return maximum_capture_level_; }
  bool stream_is_saturated() const override { return stream_is_saturated_; }

  int32_t Initialize() override {
    const int32_t error = GainControlComponent::Initialize();
    if (error != kApmNoError || num_handles() == 0) return error;
    analog_capture_level_ = (maximum_capture_level_ - minimum_capture_level_) >> 1;
    capture_levels_.assign(num_handles(), analog_capture_level_);
    was_analog_level_set_ = false;
    return kApmNoError;
  }

  int32_t AnalyzeCaptureAudio(AudioBuffer* audio) override;
  int32_t ProcessCaptureAudio(AudioBuffer* audio) override;
  int32_t ProcessRenderAudio(AudioBuffer* audio) override;

  int32_t set_render_compression_ratio(float ratio) override {
    if (ratio <= 1) return kApmNoError;
    if (render_compressor_) {
      render_compressor_->set_ratio(ratio);
    } else {
      render_compressor_ = std::make_unique<Compression>(ratio);
    }
    return kApmNoError;
  }
  int32_t CompressRenderAudio(AudioBuffer* audio) override {
    if (!render_compressor_) return kApmUnspecifiedError;
    render_compressor_->Process(audio->data(0), audio->samples_per_channel());
    return kApmNoError;
  }

 private:
  AnalogAgc* agc(int32_t channel) const { return static_cast<AnalogAgc*>(handle(channel)); }

  int32_t Set(std::atomic<int32_t>* setting, int32_t value, int32_t maximum) {
    std::lock_guard guard(*context_->lock);
    if (value < 0 || value > maximum) return kApmBadParameterError;
    *setting = value;
    return Configure();
  }

  bool HasEcho() const;

  void* CreateHandle() override { return AnalogAgc_Create(); }
  int32_t InitializeHandle(void* handle) override {
    return AnalogAgc_Init(static_cast<AnalogAgc*>(handle), minimum_capture_level_,
                          maximum_capture_level_, mode_, context_->sample_rate_hz);
  }
  int32_t ConfigureHandle(void* handle) override {
    return AnalogAgc_SetConfig(static_cast<AnalogAgc*>(handle),
                               {target_level_dbfs_, compression_gain_db_, limiter_enabled_});
  }
  void DestroyHandle(void* handle) override { AnalogAgc_Free(static_cast<AnalogAgc*>(handle)); }
  int32_t num_handles_required() const override { return context_->num_output_channels; }
  int32_t GetHandleError(void*) const override { return kApmUnspecifiedError; }

  std::atomic<int32_t> mode_ = kAdaptiveAnalog;
  std::atomic<int32_t> minimum_capture_level_ = 0;
  std::atomic<int32_t> maximum_capture_level_ = 255;
  std::atomic<bool> limiter_enabled_ = true;
  std::atomic<int32_t> target_level_dbfs_ = 3;
  std::atomic<int32_t> compression_gain_db_ = 9;
  std::vector<int32_t> capture_levels_;            // one for each handle
  std::atomic<int32_t> analog_capture_level_ = 0;  // set by the caller, then computed
  bool was_analog_level_set_ = false;              // for the block at hand
  std::atomic<bool> stream_is_saturated_ = false;
  std::unique_ptr<Compression> render_compressor_;
};

int32_t GainControlImpl::AnalyzeCaptureAudio(AudioBuffer* audio) {
  if (!is_enabled() || mode_ == kFixedDigital) return kApmNoError;
  for (int32_t i = 0; i < num_handles(); ++i) {
    int16_t* low = audio->low_band(i);
    int16_t* high = audio->high_band(i);
    const int32_t count = audio->samples_per_split_channel();
    const int32_t error = mode_ == kAdaptiveAnalog
                              ? AnalogAgc_AddMic(agc(i), low, high, count)
                              : AnalogAgc_VirtualMic(agc(i), low, high, count,
                                                     analog_capture_level_, &capture_levels_[i]);
    if (error != 0) return GetHandleError(agc(i));
  }
  return kApmNoError;
}

// Echo must not raise the level, nor other voices than the one that is looked for.
bool GainControlImpl::HasEcho() const {
  const EchoControlMobile* mobile = context_->echo_control_mobile;
  const EchoCancellation* desktop = context_->echo_cancellation;
  const BlindSourceSeparation* separation = context_->blind_source_separation;
  if (separation && separation->is_enabled() && separation->target_absent()) return true;
  if (mobile && mobile->is_enabled()) return mobile->status() != 0;
  return desktop && desktop->is_enabled() && desktop->stream_has_echo() != 0;
}

int32_t GainControlImpl::ProcessCaptureAudio(AudioBuffer* audio) {
  if (!is_enabled()) return kApmNoError;
  if (mode_ == kAdaptiveAnalog && !was_analog_level_set_) return kApmStreamParameterNotSetError;
  bool is_saturated = false;
  const bool echo = HasEcho();
  for (int32_t i = 0; i < num_handles(); ++i) {
    int16_t* low = audio->low_band(i);
    int16_t* high = audio->high_band(i);
    bool warning = false;
    const int32_t error =
        AnalogAgc_Process(agc(i), low, high, audio->samples_per_split_channel(), low, high,
                          capture_levels_[i], &capture_levels_[i], echo, &warning);
    if (error != 0) return GetHandleError(agc(i));
    is_saturated = is_saturated || warning;
  }
  stream_is_saturated_ = is_saturated;
  if (mode_ == kAdaptiveAnalog) {
    const int64_t sum = std::accumulate(capture_levels_.begin(), capture_levels_.end(), int64_t{0});
    analog_capture_level_ = static_cast<int32_t>(sum / num_handles());
  }
  was_analog_level_set_ = false;
  return kApmNoError;
}

int32_t GainControlImpl::ProcessRenderAudio(AudioBuffer* audio) {
  if (!is_enabled()) return kApmNoError;
  const int16_t* samples = audio->low_band(0);
  if (audio->num_channels() > 1) {
    audio->MixLowPassToMono();
    samples = audio->mixed_low_band();
  }
  for (int32_t i = 0; i < num_handles(); ++i) {
    if (AnalogAgc_AddFarend(agc(i), samples, audio->samples_per_split_channel()) != 0) {
      return GetHandleError(agc(i));
    }
  }
  return kApmNoError;
}

}  // namespace

std::unique_ptr<GainControlComponent> CreateGainControl(ProcessingContext* context) {
  return std::make_unique<GainControlImpl>(context);
}

}  // namespace OrvanRTC
