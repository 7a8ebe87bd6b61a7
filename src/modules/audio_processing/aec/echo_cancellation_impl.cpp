// The component: one canceller for each pair of a captured and a played channel.
#include <atomic>

#include "modules/audio_processing/aec/echo_cancellation.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/component_factories.h"
#include "modules/audio_processing/per_channel_pair.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kMinDeviceRate = 8000, kMaxDeviceRate = 96000;
constexpr int32_t kImpreciseDelayOffset = 100;  // ms; a device with it is corrected early

// The settings are written under the context's lock; what is read without it is atomic.
class EchoCancellationImpl final : public PerChannelPair<Aec, EchoCancellationComponent> {
 public:
  using PerChannelPair::PerChannelPair;

  // Refuses to switch on while the mobile echo canceller is enabled, so the two don't run
  // together. Switching off isn't checked against it and goes straight to EnableComponent.
  int32_t Enable(bool enable) override {
    std::lock_guard guard(*context_->lock);
    const EchoControlMobile* mobile = context_->echo_control_mobile;
    if (enable && mobile != nullptr && mobile->is_enabled()) return kApmBadParameterError;
    return EnableComponent(enable);
  }

  // Goes through Set, so the cancellers get the new skew_mode at once. While it is on, each
  // capture block needs a drift value of its own, see ProcessCaptureAudio.
  int32_t enable_drift_compensation(bool enable) override {
    return Set(&drift_compensation_enabled_, enable);
  }
  bool is_drift_compensation_enabled() const override { return drift_compensation_enabled_; }

  // Accepts 8000 to 96000 Hz and leaves the old rate in place for anything else. The rate reaches
  // a canceller only through RtcAec_Init, so Configure wouldn't be enough and everything is
  // initialized again. That also clears a drift that was already set for the coming block.
  int32_t set_device_sample_rate_hz(int32_t rate) override {
    std::lock_guard guard(*context_->lock);
    if (rate < kMinDeviceRate || rate > kMaxDeviceRate) return kApmBadParameterError;
    device_sample_rate_hz_ = rate;
    return Initialize();
  }
  int32_t device_sample_rate_hz() const override { return device_sample_rate_hz_; }

  int32_t set_stream_drift_samples(int32_t drift) override {
    // The value goes in before the flag: no lock is held here, and whoever sees the flag set must
    // find the new drift behind it.
    stream_drift_samples_ = drift;
    was_stream_drift_set_ = true;
    return kApmNoError;
  }
  int32_t stream_drift_samples() const override { return stream_drift_samples_; }

  int32_t enable_nlp(bool enable) override { return Set(&nlp_enabled_, enable); }
  bool is_nlp_enabled() const override { return nlp_enabled_; }

  int32_t set_suppression_level(int32_t level) override {
    // Checked before Set, because the level is handed on unchanged as nlp_mode, which knows 0, 1
    // and 2 only.
    if (level < 0 || level > 2) return kApmBadParameterError;
    return Set(&suppression_level_, level);
  }
  int32_t suppression_level() const override { return suppression_level_; }

  int32_t stream_has_echo() const override { return stream_has_echo_; }
  int32_t stream_far_end_only() const override { return stream_far_end_only_; }
  int32_t stream_has_output_activity() const override { return stream_has_output_activity_; }

  int32_t enable_metrics(bool enable) override { return Set(&metrics_enabled_, enable); }
  bool are_metrics_enabled() const override { return metrics_enabled_; }
  int32_t extra_suppression_level() const override {
    std::lock_guard guard(*context_->lock);
    return RtcAec_GetExtraSuppression(first());
  }
  int32_t GetMetrics(Metrics* metrics) override;

  int32_t enable_delay_logging(bool enable) override {
    return Set(&delay_logging_enabled_, enable);
  }
  bool is_delay_logging_enabled() const override { return delay_logging_enabled_; }

  // Delay logging is switched on along with the correction but stays on when the correction is
  // switched off again. Set takes the same lock a second time on this thread, so the context's
  // lock has to be a recursive one.
  int32_t enable_auto_delay_offset(bool enable) override {
    std::lock_guard guard(*context_->lock);
    if (enable) delay_logging_enabled_ = true;  // it reads the log
    return Set(&auto_delay_offset_enabled_, enable);
  }
  bool is_auto_delay_offset_enabled() const override { return auto_delay_offset_enabled_; }
  // The offset of the context plus the correction that the first canceller has worked out: 100 ms
  // and a shift of -20 ms give 80. Without a canceller the answer is 0, not the bare offset.
  int32_t effective_delay_offset_ms() const override {
    std::lock_guard guard(*context_->lock);
    return first() ? context_->delay_offset_ms + RtcAec_delay_shift_ms(first()) : 0;
  }

  int32_t set_magic_id(int32_t magic_id, int32_t hw_apm, int32_t delay_offset_ms) override {
    std::lock_guard guard(*context_->lock);
    // Kept before the test for an enabled component, so that an offset stated while it is off
    // still decides the delay mode when ConfigureHandle runs later.
    delay_offset_ms_ = delay_offset_ms;
    if (!is_component_enabled()) return kApmNoError;
    if (!first()) return kApmNoHandleError;
    return RtcAec_SetMagicId(first(), magic_id, context_->routing, hw_apm, delay_offset_ms);
  }

  int32_t GetDelayMetrics(int32_t* median, int32_t* std, float* fraction_poor_delays) override;
  int32_t GetEchoQuality(int32_t* erl, int32_t* erle, int32_t* poor_delays,
                         int32_t* delay_quality) override;
  // Null while the component is off, so callers have to test the result. The core belongs to the
  // canceller and mustn't be used after DestroyHandle.
  AecCore* aec_core() const override {
    std::lock_guard guard(*context_->lock);
    return is_component_enabled() ? RtcAec_aec_core(first()) : nullptr;
  }

  int32_t Initialize() override {
    const int32_t error = EchoCancellationComponent::Initialize();
    // A drift set before a successful initialization no longer counts and has to be set again
    // before the next capture block. When the component is off or the base class fails, the flag
    // stays as it was.
    if (error == kApmNoError && is_component_enabled()) was_stream_drift_set_ = false;
    return error;
  }
  int32_t ProcessRenderAudio(AudioBuffer* audio) override;
  int32_t ProcessCaptureAudio(AudioBuffer* audio) override;

 private:
  // The common path of the setters: the value is written and passed on to the cancellers under one
  // hold of the lock, so no block processed under that lock meets a setting that is only half
  // applied. The setting keeps its new value even when Configure answers with an error.
  template <typename Setting, typename Value>
  int32_t Set(Setting* setting, Value value) {
    std::lock_guard guard(*context_->lock);
    *setting = value;
    return Configure();
  }

  void* CreateHandle() override {
    Aec* aec = nullptr;
    RtcAec_Create(&aec);
    return aec;
  }
  // Two rates go in: that of the processed stream and that of the sound card, against which the
  // drift is counted.
  int32_t InitializeHandle(void* handle) override {
    return RtcAec_Init(static_cast<Aec*>(handle), context_->sample_rate_hz, device_sample_rate_hz_);
  }
  int32_t ConfigureHandle(void* handle) override;
  void DestroyHandle(void* handle) override { RtcAec_Free(static_cast<Aec*>(handle)); }
  int32_t GetHandleError(void* handle) const override;
  int32_t ReadStatuses(Aec* aec);

  std::atomic<bool> drift_compensation_enabled_ = false;
  std::atomic<bool> metrics_enabled_ = false;
  std::atomic<bool> nlp_enabled_ = true;
  std::atomic<int32_t> suppression_level_ = 1;
  std::atomic<int32_t> device_sample_rate_hz_ = 48000;
  std::atomic<bool> delay_logging_enabled_ = true;
  std::atomic<bool> auto_delay_offset_enabled_ = false;
  // Not atomic, unlike the settings above. set_magic_id writes it under the lock, so
  // ConfigureHandle has to be called with the lock held too.
  int32_t delay_offset_ms_ = 0;

  // Of the capture block at hand.
  std::atomic<int32_t> stream_drift_samples_ = 0;
  // Makes one drift value serve one block: set_stream_drift_samples raises it, a capture block
  // without error and Initialize lower it.
  std::atomic<bool> was_stream_drift_set_ = false;
  std::atomic<int32_t> stream_has_echo_ = 0;
  std::atomic<int32_t> stream_far_end_only_ = 0;
  std::atomic<int32_t> stream_has_output_activity_ = 0;
};

// Builds the whole configuration anew from the settings, so one changed setting is sent together
// with all the others. The delay mode comes from two of them: without automatic offset it is 0;
// with it, an offset of 100 ms gives 2 and any other, say 60, gives 1.
int32_t EchoCancellationImpl::ConfigureHandle(void* handle) {
  const bool is_early = delay_offset_ms_ == kImpreciseDelayOffset;
  const AecConfig config = {.nlp_enabled = nlp_enabled_,
                            .delay_mode = !auto_delay_offset_enabled_ ? 0
                                          : is_early                  ? 2
                                                                      : 1,
                            .nlp_mode = suppression_level_,
                            .skew_mode = drift_compensation_enabled_,
                            .metrics_mode = metrics_enabled_,
                            .delay_logging = delay_logging_enabled_};
  return RtcAec_set_config(static_cast<Aec*>(handle), config);
}

// To be asked right after a call on the same handle has failed, since the canceller states its
// reason separately. Codes without a case, such as those for a null pointer or a missing
// initialization, become the unspecified error.
int32_t EchoCancellationImpl::GetHandleError(void* handle) const {
  switch (RtcAec_get_error_code(static_cast<Aec*>(handle))) {
    case kAecUnsupportedFunctionError:
      return kApmUnsupportedFunctionError;
    case kAecBadParameterError:
      return kApmBadParameterError;
    case kAecBadParameterWarning:
      return kApmBadStreamParameterWarning;
    default:
      return kApmUnspecifiedError;
  }
}

// Queues the played block in every canceller, so a played channel is buffered once for each
// captured channel it is paired with. Only the low band is handed over; the high band of the far
// end isn't used.
int32_t EchoCancellationImpl::ProcessRenderAudio(AudioBuffer* audio) {
  if (!is_component_enabled()) return kApmNoError;
  ENGINE_CHECK(audio->num_channels() == context_->num_reverse_channels);
  return ForEachPair([&](Aec* aec, int32_t, int32_t played) {
    const int32_t result =
        RtcAec_BufferFarend(aec, audio->low_band(played), audio->samples_per_split_channel());
    return result == 0 ? kApmNoError : GetHandleError(aec);
  });
}

int32_t EchoCancellationImpl::ProcessCaptureAudio(AudioBuffer* audio) {
  if (!is_component_enabled()) return kApmNoError;
  // Both tests come before the statuses and the audio are touched, so a block refused here stays
  // as it was and the statuses still tell of the one before.
  if (!context_->was_stream_delay_set) return kApmStreamParameterNotSetError;
  if (drift_compensation_enabled_ && !was_stream_drift_set_) return kApmStreamParameterNotSetError;
  ENGINE_CHECK(audio->num_channels() == context_->num_output_channels);

  // Cleared once for the block, not once for each pair, because ReadStatuses adds to them with a
  // bitwise or.
  stream_has_echo_ = 0;
  stream_far_end_only_ = 0;
  stream_has_output_activity_ = 0;
  const int32_t error = ForEachPair([&](Aec* aec, int32_t captured, int32_t) {
    int16_t* low = audio->low_band(captured);
    int16_t* high = audio->high_band(captured);
    // Works in place: the same bands are input and output. Where several played channels are
    // paired with one captured channel, a later canceller gets what the earlier one left and
    // removes its own echo from that.
    if (RtcAec_Process(aec, low, high, low, high, audio->samples_per_split_channel(),
                       context_->stream_delay_ms, stream_drift_samples_) != 0) {
      const int32_t handle_error = GetHandleError(aec);
      // With the warning the block was processed all the same, so its statuses are read as usual
      // and the caller sees no error.
      if (handle_error != kApmBadStreamParameterWarning) return handle_error;
    }
    return ReadStatuses(aec);
  });
  // The drift is used up by a block that succeeded. After an error it still counts for the next
  // call.
  if (error == kApmNoError) was_stream_drift_set_ = false;
  return error;
}

// Joins the statuses of all pairs: if one canceller reports 0 and the next 1, the stream has 1.
// All three are read before any is joined, so a failed read adds nothing.
int32_t EchoCancellationImpl::ReadStatuses(Aec* aec) {
  int32_t has_echo = 0, far_only = 0, output_activity = 0;
  if (RtcAec_get_echo_status(aec, &has_echo) != 0 ||
      RtcAec_get_far_only_status(aec, &far_only) != 0 ||
      RtcAec_get_output_activity(aec, &output_activity) != 0) {
    return GetHandleError(aec);
  }
  stream_has_echo_ |= has_echo;
  stream_far_end_only_ |= far_only;
  stream_has_output_activity_ |= output_activity;
  return kApmNoError;
}

int32_t EchoCancellationImpl::GetMetrics(Metrics* metrics) {
  std::lock_guard guard(*context_->lock);
  if (metrics == nullptr) return kApmNullPointerError;
  if (!is_component_enabled() || !metrics_enabled_) return kApmNotEnabledError;
  if (!first()) return kApmNoHandleError;
  AecMetrics values;
  if (RtcAec_GetMetrics(first(), &values) != 0) return GetHandleError(first());
  // Both structures are filled by position, so the members of Statistic and of Metrics have to
  // keep the order used here.
  const auto convert = [](const AecLevel& level) {
    return Statistic{level.instant, level.average, level.maximum, level.minimum};
  };
  *metrics = {convert(values.rerl), convert(values.erl), convert(values.erle),
              convert(values.a_nlp)};
  return kApmNoError;
}

int32_t EchoCancellationImpl::GetDelayMetrics(int32_t* median, int32_t* std,
                                              float* fraction_poor_delays) {
  std::lock_guard guard(*context_->lock);
  if (!median || !std || !fraction_poor_delays) return kApmNullPointerError;
  if (!is_component_enabled() || !delay_logging_enabled_) return kApmNotEnabledError;
  if (!first()) return kApmNoHandleError;
  if (RtcAec_GetDelayMetrics(first(), median, std, fraction_poor_delays) != 0) {
    return GetHandleError(first());
  }
  return kApmNoError;
}

int32_t EchoCancellationImpl::GetEchoQuality(int32_t* erl, int32_t* erle, int32_t* poor_delays,
                                             int32_t* delay_quality) {
  // The outputs become -1 as soon as the pointers are known to be good, so every later error
  // leaves them at -1. Both metrics and delay logging have to be on.
  std::lock_guard guard(*context_->lock);
  if (!erl || !erle || !poor_delays || !delay_quality) return kApmNullPointerError;
  *erl = *erle = *poor_delays = *delay_quality = -1;
  if (!is_component_enabled() || !delay_logging_enabled_ || !metrics_enabled_) {
    return kApmNotEnabledError;
  }
  if (!first()) return kApmNoHandleError;

  AecMetrics metrics;
  // Read into locals first, so a failure halfway doesn't leave some outputs filled. The fraction
  // is then given in thousandths plus one: 0.25 becomes 251, and 0 becomes 1. The quality is a
  // tenth of the Q14 value: 16384, which is 1.0, becomes 1638.
  int32_t median = 0, std = 0, delay_ms = 0, quality = 0;
  float fraction_poor = 0;
  if (RtcAec_GetMetrics(first(), &metrics) != 0 ||
      RtcAec_GetDelayMetrics(first(), &median, &std, &fraction_poor) != 0 ||
      RtcAec_GetDelayEstimate(first(), &delay_ms, &quality) != 0) {
    return GetHandleError(first());
  }
  *erl = metrics.erl.average;
  *erle = metrics.erle.average;
  *poor_delays = static_cast<int32_t>(fraction_poor * 1000 + 1);
  *delay_quality = quality / 10;
  return kApmNoError;
}

}  // namespace

// The component keeps using the context, its lock included, so the context has to outlive it.
std::unique_ptr<EchoCancellationComponent> CreateEchoCancellation(ProcessingContext* context) {
  return std::make_unique<EchoCancellationImpl>(context);
}

}  // namespace OrvanRTC
