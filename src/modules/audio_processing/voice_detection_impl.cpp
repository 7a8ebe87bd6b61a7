// Tells whether a captured block holds speech, and marks the frame with it.
#include <atomic>

#include "common_audio/audio_frame.h"
#include "common_audio/vad/vad.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/component_factories.h"

namespace OrvanRTC {
namespace {

// Each captured block gets its activity from the detector or, for one block, from a decision set
// from outside; both pass through has_voice_. The getters and set_has_voice take no lock, hence
// the atomics.
class VoiceDetectionImpl final : public VoiceDetectionComponent {
 public:
  using VoiceDetectionComponent::VoiceDetectionComponent;

  bool has_voice() const override { return has_voice_; }
  int32_t set_has_voice(bool has_voice) override {
    // Stored before the flag, so that a capture thread that sees the flag also sees this value.
    has_voice_ = has_voice;
    was_decided_outside_ = true;
    return kApmNoError;
  }
  int32_t set_likelihood(int32_t likelihood) override {
    std::lock_guard guard(*context_->lock);
    if (likelihood < 0 || likelihood > 3) return kApmBadParameterError;
    // Stored first because ConfigureHandle reads it.
    likelihood_ = likelihood;
    return Configure();
  }
  int32_t likelihood() const override { return likelihood_; }
  int32_t set_frame_size_ms(int32_t size) override {
    std::lock_guard guard(*context_->lock);
    return size == kFrameSizeMs ? Initialize() : int32_t{kApmBadParameterError};
  }
  int32_t frame_size_ms() const override { return kFrameSizeMs; }

  int32_t Initialize() override {
    const int32_t error = VoiceDetectionComponent::Initialize();
    // A successful start drops an outside decision that still waits; a failed one leaves it.
    if (error == kApmNoError) was_decided_outside_ = false;
    return error;
  }

  int32_t ProcessCaptureAudio(AudioBuffer* audio) override {
    if (!is_enabled()) return kApmNoError;
    // The exchange uses the decision up, so the block after it goes to the detector again. While
    // the component is disabled, the return above leaves the decision waiting.
    if (!was_decided_outside_.exchange(false)) {
      const int16_t* samples = audio->low_band(0);
      // The single detector takes one channel, so several are mixed first.
      if (audio->num_channels() > 1) {
        audio->MixLowPassToMono();
        samples = audio->mixed_low_band();
      }
      const int decision =
          RtcVad_Process(static_cast<VadInst*>(handle(0)), context_->split_sample_rate_hz, samples,
                         audio->samples_per_split_channel());
      // Any other result is a failure: has_voice_ keeps its last value and the block's activity is
      // not set.
      if (decision != 0 && decision != 1) return kApmUnspecifiedError;
      has_voice_ = decision == 1;
    }
    audio->set_activity(has_voice_ ? AudioFrame::kVoiceActive : AudioFrame::kVoicePassive);
    return kApmNoError;
  }

 private:
  static constexpr int32_t kFrameSizeMs = 10;

  void* CreateHandle() override {
    VadInst* detector = nullptr;
    return RtcVad_Create(&detector) == 0 ? detector : nullptr;
  }
  int32_t InitializeHandle(void* handle) override {
    return RtcVad_Init(static_cast<VadInst*>(handle));
  }
  int32_t ConfigureHandle(void* handle) override {
    // The scales run opposite ways: likelihood 0 gives mode 3, the strictest about speech, and the
    // default of 1 gives mode 2.
    return RtcVad_SetMode(static_cast<VadInst*>(handle), 3 - likelihood_);
  }
  void DestroyHandle(void* handle) override { RtcVad_Free(static_cast<VadInst*>(handle)); }
  int32_t num_handles_required() const override { return 1; }
  int32_t GetHandleError(void*) const override { return kApmUnspecifiedError; }

  std::atomic<bool> has_voice_ = false;
  std::atomic<bool> was_decided_outside_ = false;  // for the next block
  std::atomic<int32_t> likelihood_ = 1;            // 0..3, of taking a block for speech
};

}  // namespace

std::unique_ptr<VoiceDetectionComponent> CreateVoiceDetection(ProcessingContext* context) {
  return std::make_unique<VoiceDetectionImpl>(context);
}

}  // namespace OrvanRTC
