// The component: one detector for each pair of a captured and a played channel. What is asked and
// set concerns the first of them.
#include <atomic>
#include <memory>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/exception_detection/exception_detection.h"
#include "modules/audio_processing/per_channel_pair.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kMinDeviceRate = 8000, kMaxDeviceRate = 96000;

// The base class keeps one detector per pair; this class adds the settings and queries. Those that
// reach into a core take the module's lock through WithCore, while the status flags are atomics
// and need no lock.
class ExceptionDetectionImpl final
    : public PerChannelPair<ExceptionDetector, ExceptionDetectionComponent> {
 public:
  using PerChannelPair::PerChannelPair;

  // A rate out of range is refused before anything changes. The new rate is stored first and then
  // everything is initialized again, all under the lock; the detectors themselves run at the rate
  // of the context, not at this one.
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
    // Delay logging brings the metrics with it, but switching it off leaves them on.
    if (enable) metrics_enabled_ = true;
    return kApmNoError;
  }
  bool delay_logging_status() const override { return delay_logging_enabled_; }
  int32_t GetDelayMetrics(int32_t* median, int32_t* std, float* third) override;

  // The first argument is ignored. While the component is disabled the mode is not kept, although
  // the answer is still kApmNoError.
  int32_t set_detection_mode(int32_t, int32_t mode) override {
    return WithCore([mode](ExceptionDetectionCore* core) {
      core->set_mode(mode);
      return kApmNoError;
    });
  }
  // Moves only while the core is in kOverlapMode. A 0 can mean disabled as well as no overlap.
  int32_t loudness_overlap_percent() const override {
    return WithCore([](ExceptionDetectionCore* core) { return core->loudness_overlap_percent(); });
  }

  int32_t enable_howling_control(bool enable) override {
    return WithCore([enable](ExceptionDetectionCore* core) {
      core->howling().Enable(enable);
      return kApmNoError;
    });
  }
  // Reading clears the count of lowered pieces, so two callers would take them from each other.
  int32_t howling_state() override {
    return WithCore([](ExceptionDetectionCore* core) { return core->howling().TakeState(); });
  }
  bool howling_event(float* peak_frequency_hz) override {
    return WithCore([=](ExceptionDetectionCore* core) -> int32_t {
             // Comparing with 1 keeps a nonzero error code from turning into true. While disabled
             // or without a core, the frequency is not written.
             return core->howling().TakeEvent(peak_frequency_hz);
           }) == 1;
  }
  bool tone_detected() const override {
    return WithCore([](ExceptionDetectionCore* core) -> int32_t {
             return core->howling().is_tone_detected();
           }) == 1;
  }
  // What the other side says of its own sound, for whoever examines a call; nothing here reads it.
  // It comes with the packets, on threads that must not wait for the module's lock.
  int32_t add_history_flag(int32_t flag) override {
    // The atomic increment gives each thread a slot of its own. The 51st flag lands in slot 0
    // again and replaces the oldest, and as the counter is unsigned the index stays below 50 even
    // after it wraps.
    far_end_flags_[next_flag_++ % kFlags] = flag;
    return kApmNoError;
  }
  // Lends out the core of the first pair, or null while disabled. The lock covers the lookup, not
  // what the caller does with the pointer afterwards.
  void* core_handle() const override {
    std::lock_guard guard(*context_->lock);
    return is_component_enabled() ? ExceptionDetection_core(first()) : nullptr;
  }

  int32_t ProcessRenderAudio(AudioBuffer* audio) override;
  int32_t ProcessCaptureAudio(AudioBuffer* audio, float voice_probability) override;

 private:
  // 0 while disabled.
  template <typename Call>
  int32_t WithCore(Call call) const {
    // The lock comes before the check, so that the component cannot be switched off by another
    // holder of the lock between the check and the call.
    std::lock_guard guard(*context_->lock);
    if (!is_component_enabled()) return kApmNoError;
    ExceptionDetectionCore* core = ExceptionDetection_core(first());
    return core != nullptr ? call(core) : int32_t{kApmNoHandleError};
  }

  void* CreateHandle() override {
    // Stays null if nothing is created, and null is then what the base class gets.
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
  int32_t GetHandleError(void* handle) const override;

  // Atomic because the getter reads it without the lock.
  std::atomic<int32_t> device_sample_rate_hz_ = 48000;
  std::atomic<bool> metrics_enabled_ = false;
  std::atomic<bool> delay_logging_enabled_ = false;
  static constexpr uint32_t kFlags = 50;
  std::atomic<int32_t> far_end_flags_[kFlags] = {};
  std::atomic<uint32_t> next_flag_ = 0;
};

// Asks the detector for its last error, so it has to be called right after a call on the same
// detector has failed. Codes without a counterpart become kApmUnspecifiedError.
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
  // The checks go from the caller's mistake to the component's state: null pointers, then disabled
  // or without metrics, then no core. The three outputs are never written.
  if (!median || !std || !third) return kApmNullPointerError;
  if (!is_component_enabled() || !metrics_enabled_) return kApmNotEnabledError;
  return ExceptionDetection_core(first()) ? kApmUnsupportedFunctionError : kApmNoHandleError;
}

int32_t ExceptionDetectionImpl::ProcessRenderAudio(AudioBuffer* audio) {
  if (!is_component_enabled()) return kApmNoError;
  ENGINE_CHECK(audio->num_channels() == context_->num_reverse_channels);
  // Each detector gets the played channel of its own pair, so one played channel is buffered once
  // for every captured channel it is paired with.
  return ForEachPair([&](ExceptionDetector* detector, int32_t, int32_t played) {
    const int32_t result = ExceptionDetection_BufferFarend(detector, audio->low_band(played),
                                                           audio->samples_per_split_channel());
    return result == 0 ? kApmNoError : GetHandleError(detector);
  });
}

int32_t ExceptionDetectionImpl::ProcessCaptureAudio(AudioBuffer* audio, float voice_probability) {
  if (!is_component_enabled()) return kApmNoError;
  // Asked only after the enabled check, so a host that does not use the component need not set a
  // delay.
  if (!context_->was_stream_delay_set) return kApmStreamParameterNotSetError;
  ENGINE_CHECK(audio->num_channels() == context_->num_output_channels);
  return ForEachPair([&](ExceptionDetector* detector, int32_t captured, int32_t) {
    const int32_t result = ExceptionDetection_Process(
        detector, audio->low_band(captured), audio->high_band(captured),
        audio->samples_per_split_channel(), context_->stream_delay_ms, voice_probability);
    const int32_t error = result == 0 ? kApmNoError : GetHandleError(detector);
    // A warning about a stream parameter does not fail the capture; other errors are passed on.
    return error == kApmBadStreamParameterWarning ? int32_t{kApmNoError} : error;
  });
}

}  // namespace

std::unique_ptr<ExceptionDetectionComponent> CreateExceptionDetection(ProcessingContext* context) {
  return std::make_unique<ExceptionDetectionImpl>(context);
}

}  // namespace OrvanRTC
