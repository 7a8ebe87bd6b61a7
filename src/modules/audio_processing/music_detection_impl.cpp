// The switch for music detection. No sound reaches the detector, so it never finds any music.
#include "modules/audio_processing/component_factories.h"
#include "modules/audio_processing/music_detection.h"

namespace OrvanRTC {
namespace {

class MusicDetectionImpl final : public MusicDetectionComponent {
 public:
  using MusicDetectionComponent::MusicDetectionComponent;
  float music_probability() const override { return 0; }

 private:
  // Ownership leaves as a bare pointer, which DestroyHandle casts back and deletes.
  void* CreateHandle() override {
    MusicDetector* detector = nullptr;
    return MusicDetection_Create(&detector) == 0 ? detector : nullptr;
  }
  int32_t InitializeHandle(void* handle) override {
    // The detector takes 16000, 32000 and 48000 Hz only, so a context at 8000 Hz gets -1 here. A
    // second call at an unchanged rate leaves the state as it is.
    return MusicDetection_Init(static_cast<MusicDetector*>(handle), context_->sample_rate_hz);
  }
  int32_t ConfigureHandle(void*) override { return 0; }
  void DestroyHandle(void* handle) override {
    MusicDetection_Free(static_cast<MusicDetector*>(handle));
  }
  // One detector is enough whatever the number of channels, since no channel is handed to it.
  int32_t num_handles_required() const override { return 1; }
  int32_t GetHandleError(void*) const override { return kApmUnspecifiedError; }
};

}  // namespace

std::unique_ptr<MusicDetectionComponent> CreateMusicDetection(ProcessingContext* context) {
  return std::make_unique<MusicDetectionImpl>(context);
}

}  // namespace OrvanRTC
