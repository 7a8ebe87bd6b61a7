// The component: one detector for each pair of a captured and a played channel. What is asked and
// set concerns the first of them.
#include <atomic>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/component_factories.h"
#include "modules/audio_processing/ed/exception_detection.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kMinDeviceRate = 8000, kMaxDeviceRate = 96000;

class ExceptionDetectionImpl final : public ExceptionDetectionComponent {
 public:
  using ExceptionDetectionComponent::ExceptionDetectionComponent;

  int32_t set_device_sample_rate_hz(int32_t rate) override {
    if (rate < kMinDeviceRate || rate > kMaxDeviceRate) return kApmBadParameterError;
    std::lock_guard guard(*context_->lock);
    device_sample_rate_hz_ = rate;
    return Initialize();
  }
  int32_t device_sample_rate_hz() const override { return device_sample_rate_hz_; }

  int32_t set_metrics_status(bool enable) override {
    metrics_enabled_ = enable;
    return kApmNoError;
  }
  bool metrics_status() const override { return metrics_enabled_; }
  int32_t set_delay_logging_status(bool enable) override {
    delay_logging_enabled_ = enable;
    if (enable) metrics_enabled_ = true;
    return kApmNoError;
  }
  bool delay_logging_status() const override { return delay_logging_enabled_; }
  int32_t GetDelayMetrics(int32_t* median, int32_t* std, float* third) override;

  int32_t set_detection_mode(int32_t, int32_t mode) override {
    return WithCore([mode](ExceptionDetectionCore* core) {
      core->set_mode(mode);
      return kApmNoError;
    });
  }
  int32_t loudness_overlap_percent() const override {
    return WithCore([](ExceptionDetectionCore* core) { return core->loudness_overlap_percent(); });
  }

  int32_t enable_howling_control(bool enable) override {
    return WithCore([enable](ExceptionDetectionCore* core) {
      core->howling().Enable(enable);
      return kApmNoError;
    });
  }
  int32_t howling_state() override {
    return WithCore([](ExceptionDetectionCore* core) { return core->howling().TakeState(); });
  }
  bool howling_event(float* peak_frequency_hz) override {
    return WithCore([=](ExceptionDetectionCore* core) -> int32_t {
             return core->howling().TakeEvent(peak_frequency_hz);
           }) == 1;
  }
  bool tone_detected() const override {
    return WithCore([](ExceptionDetectionCore* core) -> int32_t {
             return core->howling().is_tone_detected();
           }) == 1;
  }
  int32_t add_history_flag(int32_t flag) override {
    return WithCore([flag](ExceptionDetectionCore* core) {
      core->AddHistoryFlag(flag);
      return kApmNoError;
    });
  }
  void* core_handle() const override {
    std::lock_guard guard(*context_->lock);
    return is_component_enabled() ? first_core() : nullptr;
  }

  int32_t ProcessRenderAudio(AudioBuffer* audio) override;
  int32_t ProcessCaptureAudio(AudioBuffer* audio, float voice_probability) override;

 private:
  ExceptionDetectionCore* first_core() const {
    return num_handles() > 0 ? ExceptionDetection_core(static_cast<ExceptionDetector*>(handle(0)))
                             : nullptr;
  }
  // 0 while disabled.
  template <typename Call>
  int32_t WithCore(Call call) const {
    std::lock_guard guard(*context_->lock);
    if (!is_component_enabled()) return kApmNoError;
    ExceptionDetectionCore* core = first_core();
    return core != nullptr ? call(core) : int32_t{kApmNoHandleError};
  }

  void* CreateHandle() override {
    ExceptionDetector* detector = nullptr;
    ExceptionDetection_Create(&detector);
    return detector;
  }
  int32_t InitializeHandle(void* handle) override {
    return ExceptionDetection_Init(static_cast<ExceptionDetector*>(handle),
                                   context_->sample_rate_hz);
  }
  int32_t ConfigureHandle(void*) override { return kApmNoError; }
  void DestroyHandle(void* handle) override {
    ExceptionDetection_Free(static_cast<ExceptionDetector*>(handle));
  }
  int32_t num_handles_required() const override {
    return context_->num_reverse_channels * context_->num_output_channels;
  }
  int32_t GetHandleError(void* handle) const override;

  std::atomic<int32_t> device_sample_rate_hz_ = 48000;
  std::atomic<bool> metrics_enabled_ = false;
  std::atomic<bool> delay_logging_enabled_ = false;
};

int32_t ExceptionDetectionImpl::GetHandleError(void* handle) const {
  switch (ExceptionDetection_get_error_code(static_cast<ExceptionDetector*>(handle))) {
    case kEdUnsupportedFunctionError:
      return kApmUnsupportedFunctionError;
    case kEdBadParameterError:
      return kApmBadParameterError;
    case kEdBadParameterWarning:
      return kApmBadStreamParameterWarning;
    default:
      return kApmUnspecifiedError;
  }
}

// Nothing here measures delays.
int32_t ExceptionDetectionImpl::GetDelayMetrics(int32_t* median, int32_t* std, float* third) {
  std::lock_guard guard(*context_->lock);
  if (!median || !std || !third) return kApmNullPointerError;
  if (!is_component_enabled() || !metrics_enabled_) return kApmNotEnabledError;
  return first_core() ? kApmUnsupportedFunctionError : kApmNoHandleError;
}

int32_t ExceptionDetectionImpl::ProcessRenderAudio(AudioBuffer* audio) {
  if (!is_component_enabled()) return kApmNoError;
  ENGINE_CHECK(audio->num_channels() == context_->num_reverse_channels);
  int32_t index = 0;
  for (int32_t output = 0; output < context_->num_output_channels; ++output) {
    for (int32_t channel = 0; channel < audio->num_channels(); ++channel) {
      if (index >= num_handles()) return kApmNoHandleError;
      ExceptionDetector* detector = static_cast<ExceptionDetector*>(handle(index++));
      if (ExceptionDetection_BufferFarend(detector, audio->low_band(channel),
                                          audio->samples_per_split_channel()) != 0) {
        return GetHandleError(detector);
      }
    }
  }
  return kApmNoError;
}

int32_t ExceptionDetectionImpl::ProcessCaptureAudio(AudioBuffer* audio, float voice_probability) {
  if (!is_component_enabled()) return kApmNoError;
  if (!context_->was_stream_delay_set) return kApmStreamParameterNotSetError;
  ENGINE_CHECK(audio->num_channels() == context_->num_output_channels);
  int32_t index = 0;
  for (int32_t channel = 0; channel < audio->num_channels(); ++channel) {
    for (int32_t reverse = 0; reverse < context_->num_reverse_channels; ++reverse) {
      if (index >= num_handles()) return kApmNoHandleError;
      ExceptionDetector* detector = static_cast<ExceptionDetector*>(handle(index++));
      if (ExceptionDetection_Process(detector, audio->low_band(channel), audio->high_band(channel),
                                     audio->samples_per_split_channel(), context_->stream_delay_ms,
                                     voice_probability) != 0) {
        const int32_t error = GetHandleError(detector);
        if (error != kApmBadStreamParameterWarning) return error;
      }
    }
  }
  return kApmNoError;
}

}  // namespace

std::unique_ptr<ExceptionDetectionComponent> CreateExceptionDetection(ProcessingContext* context) {
  return std::make_unique<ExceptionDetectionImpl>(context);
}

}  // namespace OrvanRTC
