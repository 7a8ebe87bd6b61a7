// The component: one mobile echo control for each pair of a captured and a played channel.
#include <array>
#include <atomic>
#include <cstring>
#include <memory>
#include <optional>

#include "modules/audio_processing/aecm/echo_control_mobile.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/per_channel_pair.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kHeadset = 0, kSpeakerphone = 3, kLoudSpeakerphone = 4;

// The settings are written under the context's lock; what is read without it is atomic.
class EchoControlMobileImpl final : public PerChannelPair<AecMobile, EchoControlMobileComponent> {
 public:
  using PerChannelPair::PerChannelPair;

  int32_t Enable(bool enable) override {
    std::lock_guard guard(*context_->lock);
    const EchoCancellation* desktop = context_->echo_cancellation;
    if (enable && desktop != nullptr && desktop->is_enabled()) return kApmBadParameterError;
    return EnableComponent(enable);
  }

  int32_t set_routing_mode(int32_t mode) override {
    if (mode < kHeadset || mode > kLoudSpeakerphone) return kApmBadParameterError;
    std::lock_guard guard(*context_->lock);
    routing_mode_ = mode;
    return Configure();
  }
  int32_t enable_comfort_noise(bool enable) override {
    std::lock_guard guard(*context_->lock);
    comfort_noise_enabled_ = enable;
    return Configure();
  }
  bool is_comfort_noise_enabled() const override { return comfort_noise_enabled_; }
  int32_t set_magic_id(int32_t magic_id) override {
    std::lock_guard guard(*context_->lock);
    magic_id_ = magic_id;
    return Configure();
  }

  int32_t status() const override { return status_; }
  int32_t extra_suppression_level() const override {
    std::lock_guard guard(*context_->lock);
    return RtcAecm_GetExtraSuppression(first());
  }

  int32_t SetEchoPath(const void* echo_path, size_t size) override;
  int32_t GetEchoPath(void* echo_path, size_t size) const override;

  int32_t ProcessRenderAudio(AudioBuffer* audio) override;
  int32_t ProcessCaptureAudio(AudioBuffer* audio) override;

 private:
  void* CreateHandle() override {
    AecMobile* aecm = nullptr;
    RtcAecm_Create(&aecm);
    return aecm;
  }
  int32_t InitializeHandle(void* handle) override {
    AecMobile* aecm = static_cast<AecMobile*>(handle);
    const int32_t result = RtcAecm_Init(aecm, context_->sample_rate_hz);
    if (result != 0 || !external_echo_path_) return result;
    return RtcAecm_InitEchoPath(aecm, external_echo_path_->data(), external_echo_path_->size());
  }
  int32_t ConfigureHandle(void* handle) override {
    return RtcAecm_set_config(static_cast<AecMobile*>(handle),
                              {.comfort_noise = comfort_noise_enabled_,
                               .echo_mode = routing_mode_,
                               .quiet_earpiece = routing_mode_ == kHeadset,
                               .magic_id = magic_id_});
  }
  void DestroyHandle(void* handle) override { RtcAecm_Free(static_cast<AecMobile*>(handle)); }
  int32_t GetHandleError(void* handle) const override;

  int32_t routing_mode_ = kSpeakerphone;
  int32_t magic_id_ = 0;
  std::atomic<bool> comfort_noise_enabled_ = true;
  std::optional<std::array<uint8_t, kAecmEchoPathBytes>> external_echo_path_;
  std::atomic<int32_t> status_ = 0;  // of the last capture block
};

int32_t EchoControlMobileImpl::GetHandleError(void* handle) const {
  switch (RtcAecm_get_error_code(static_cast<AecMobile*>(handle))) {
    case kAecmUnsupportedFunctionError:
      return kApmUnsupportedFunctionError;
    case kAecmNullPointerError:
      return kApmNullPointerError;
    case kAecmBadParameterError:
      return kApmBadParameterError;
    case kAecmBadParameterWarning:
      return kApmBadStreamParameterWarning;
    default:
      return kApmUnspecifiedError;
  }
}

int32_t EchoControlMobileImpl::SetEchoPath(const void* echo_path, size_t size) {
  std::lock_guard guard(*context_->lock);
  if (echo_path == nullptr) return kApmNullPointerError;
  if (size != kAecmEchoPathBytes) return kApmBadParameterError;
  std::memcpy(external_echo_path_.emplace().data(), echo_path, size);
  return Initialize();
}

int32_t EchoControlMobileImpl::GetEchoPath(void* echo_path, size_t size) const {
  std::lock_guard guard(*context_->lock);
  if (echo_path == nullptr) return kApmNullPointerError;
  if (size != kAecmEchoPathBytes) return kApmBadParameterError;
  if (!is_component_enabled()) return kApmNotEnabledError;
  if (!first()) return kApmNoHandleError;
  return RtcAecm_GetEchoPath(first(), echo_path, size) == 0 ? kApmNoError : GetHandleError(first());
}

int32_t EchoControlMobileImpl::ProcessRenderAudio(AudioBuffer* audio) {
  if (!is_component_enabled()) return kApmNoError;
  ENGINE_CHECK(audio->num_channels() == context_->num_reverse_channels);
  return ForEachPair([&](AecMobile* aecm, int32_t, int32_t played) {
    const int32_t result =
        RtcAecm_BufferFarend(aecm, audio->low_band(played), audio->samples_per_split_channel(),
                             context_->debug_recording);
    return result == 0 ? kApmNoError : GetHandleError(aecm);
  });
}

int32_t EchoControlMobileImpl::ProcessCaptureAudio(AudioBuffer* audio) {
  if (!is_component_enabled()) return kApmNoError;
  if (!context_->was_stream_delay_set) return kApmStreamParameterNotSetError;
  ENGINE_CHECK(audio->num_channels() == context_->num_output_channels);
  status_ = 0;
  return ForEachPair([&](AecMobile* aecm, int32_t captured, int32_t) {
    int16_t* low = audio->low_band(captured);
    int16_t* high = audio->high_band(captured);
    int32_t status = 0;
    if (RtcAecm_Process(aecm, low, nullptr, low, audio->samples_per_split_channel(),
                        context_->stream_delay_ms, high, high, context_->debug_recording) != 0 ||
        RtcAecm_get_status(aecm, &status) != 0) {
      return GetHandleError(aecm);
    }
    status_ = status;
    return int32_t{kApmNoError};
  });
}

}  // namespace

std::unique_ptr<EchoControlMobileComponent> CreateEchoControlMobile(ProcessingContext* context) {
  return std::make_unique<EchoControlMobileImpl>(context);
}

}  // namespace OrvanRTC
