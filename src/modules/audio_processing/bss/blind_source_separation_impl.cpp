// The component: one core for the two channels of a capture.
#include <algorithm>
#include <atomic>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/bss/bss.h"
#include "modules/audio_processing/component_factories.h"

namespace OrvanRTC {
namespace {

// The ratio starts at 1 and keeps nine tenths of itself with each block that is not silent. Even
// if nothing came through, it would take 12 such blocks to fall below this, as 0.9 to the 12th is
// 0.28.
constexpr float kTargetAbsentRatio = 0.3f;

class BlindSourceSeparationImpl final : public BlindSourceSeparationComponent {
 public:
  using BlindSourceSeparationComponent::BlindSourceSeparationComponent;

  int32_t set_level(int32_t level) override {
    std::lock_guard guard(*context_->lock);
    if (level == -1) return kApmBadParameterError;
    level_ = level;
    return Configure();
  }
  int32_t level() const override { return level_; }

  bool target_absent() const override {
    // Without a handle there is no core to ask, and the target counts as present.
    std::lock_guard guard(*context_->lock);
    return num_handles() > 0 && Bss_Ratio(core()) < kTargetAbsentRatio;
  }
  // Settings of the core last until its next initialisation.
  int32_t set_target_angle(float degrees) override {
    std::lock_guard guard(*context_->lock);
    // While the component is disabled the value is not kept, yet the call reports success. Set it
    // after enabling, and again after each initialisation, because Bss_Init builds a new state.
    return is_component_enabled() ? Bss_SetTargetAngle(core(), degrees) : kApmNoError;
  }
  int32_t set_microphone_spacing(float centimetres) override {
    std::lock_guard guard(*context_->lock);
    return is_component_enabled() ? Bss_SetMicSpacing(core(), centimetres) : kApmNoError;
  }
  int32_t set_doa_tracking(bool enable) override {
    std::lock_guard guard(*context_->lock);
    return is_component_enabled() ? Bss_SetDoaTracking(core(), enable) : kApmNoError;
  }

  // Takes no lock, because ProcessCapture already holds it around the components. Anything but two
  // channels of 160 samples in the lower band passes unchanged and without an error.
  int32_t ProcessCaptureAudio(AudioBuffer* audio) override {
    if (!is_component_enabled() || audio->num_channels() != 2) return kApmNoError;
    if (audio->samples_per_split_channel() != kBssBlock) return kApmNoError;
    int16_t* left = audio->low_band(0);
    // Input and output may share the left channel, since the core copies both inputs into its
    // history before it writes.
    if (Bss_Process(core(), left, audio->low_band(1), left) != 0) return GetHandleError(core());
    // The core gives one signal, so the right channel becomes a copy of the left.
    std::copy_n(left, kBssBlock, audio->low_band(1));
    if (audio->high_band(0) != nullptr) {
      // The upper band is not separated. The left one replaces the right one so that both channels
      // stay alike there too.
      std::copy_n(audio->high_band(0), kBssBlock, audio->high_band(1));
    }
    return kApmNoError;
  }

 private:
  Bss* core() const { return static_cast<Bss*>(handle(0)); }

  void* CreateHandle() override {
    Bss* core = nullptr;
    Bss_Create(&core);
    return core;
  }
  int32_t InitializeHandle(void* handle) override { return Bss_Init(static_cast<Bss*>(handle)); }
  int32_t ConfigureHandle(void*) override { return 0; }
  void DestroyHandle(void* handle) override { Bss_Free(static_cast<Bss*>(handle)); }
  int32_t num_handles_required() const override { return 1; }
  int32_t GetHandleError(void*) const override { return kApmUnspecifiedError; }

  // Atomic because level() reads it without the lock.
  std::atomic<int32_t> level_ = 1;
};

}  // namespace

std::unique_ptr<BlindSourceSeparationComponent> CreateBlindSourceSeparation(
    ProcessingContext* context) {
  return std::make_unique<BlindSourceSeparationImpl>(context);
}

}  // namespace OrvanRTC
