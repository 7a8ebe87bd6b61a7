// What every component of the audio processing shares: what it knows of the module that owns it,
// and the life of its handles, one state of its signal core for each channel (or one in all).
#ifndef MODULES_AUDIO_PROCESSING_PROCESSING_COMPONENT_H_
#define MODULES_AUDIO_PROCESSING_PROCESSING_COMPONENT_H_

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "system_wrappers/critical_section_wrapper.h"

namespace OrvanRTC {

class BlindSourceSeparation;
class EchoCancellation;
class EchoControlMobile;

// The module as its components see it. The module fills it in; a test may do so itself.
struct ProcessingContext {
  // Guards both signal paths, all settings of components and the plain members here.
  const std::unique_ptr<CriticalSectionWrapper> lock = CriticalSectionWrapper::Create();

  // What the buffers hold, which is 32000 also while the module passes 48000 Hz through.
  int32_t sample_rate_hz = 16000;        // 8000, 16000 or 32000
  int32_t split_sample_rate_hz = 16000;  // of the low band
  int32_t num_input_channels = 1;
  int32_t num_output_channels = 1;
  int32_t num_reverse_channels = 1;
  bool debug_recording = false;  // the debug dumps are open

  std::atomic<int32_t> stream_delay_ms = 0;        // 0..500
  std::atomic<bool> was_stream_delay_set = false;  // for the capture block at hand
  std::atomic<int32_t> delay_offset_ms = 0;
  // 0 headset, 1 earpiece, 2 headset without microphone, 3 speakerphone, 4 loudspeaker
  std::atomic<int32_t> routing = 1;

  // Components whose state others ask for; null until they are made.
  EchoCancellation* echo_cancellation = nullptr;
  EchoControlMobile* echo_control_mobile = nullptr;
  BlindSourceSeparation* blind_source_separation = nullptr;
};

// Called under the lock, except is_component_enabled. The owner calls Destroy before deletion.
class ProcessingComponent {
 public:
  explicit ProcessingComponent(ProcessingContext* context) : context_(context) {}
  virtual ~ProcessingComponent();
  ProcessingComponent(const ProcessingComponent&) = delete;
  ProcessingComponent& operator=(const ProcessingComponent&) = delete;

  // Makes missing handles, then initialises and configures all of them; nothing while disabled.
  virtual int32_t Initialize();
  int32_t Destroy();

  bool is_component_enabled() const { return active_; }

 protected:
  // Hands the settings to every handle.
  virtual int32_t Configure();
  // Enabled only when the handles could be made and initialised; disabling keeps them.
  int32_t EnableComponent(bool enable);

  void* handle(int32_t index) const;
  int32_t num_handles() const { return num_handles_; }

  virtual void* CreateHandle() = 0;  // or null
  // 0, or anything else for a failure, whose code GetHandleError then tells.
  virtual int32_t InitializeHandle(void* handle) = 0;
  virtual int32_t ConfigureHandle(void* handle) = 0;
  virtual void DestroyHandle(void* handle) = 0;
  virtual int32_t num_handles_required() const = 0;
  virtual int32_t GetHandleError(void* handle) const = 0;

  ProcessingContext* const context_;

 private:
  std::vector<void*> handles_;  // only grows; those beyond num_handles_required_ wait for later
  bool initialized_ = false;
  bool enabled_ = false;              // as asked for
  std::atomic<bool> active_ = false;  // follows enabled_ once the handles are ready
  int32_t num_handles_required_ = 0;
  int32_t num_handles_ = 0;
};

// A component with its public interface: Component<VoiceDetection>.
template <typename Interface>
class Component : public Interface, public ProcessingComponent {
 public:
  using ProcessingComponent::ProcessingComponent;

  int32_t Enable(bool enable) override {
    std::lock_guard guard(*context_->lock);
    return EnableComponent(enable);
  }
  bool is_enabled() const override { return is_component_enabled(); }
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_PROCESSING_COMPONENT_H_
