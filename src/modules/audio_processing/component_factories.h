// The stages that audio processing is made of, as the module calls them, and one function that
// makes each. A directory implements its own; it includes this header, processing_component.h and
// audio_buffer.h and links `processing_base`, where sample_conversion.h is as well.
//
//   class EchoCancellationImpl final : public EchoCancellationComponent { ... };
//   std::unique_ptr<EchoCancellationComponent> CreateEchoCancellation(ProcessingContext* context) {
//     return std::make_unique<EchoCancellationImpl>(context);
//   }
#ifndef MODULES_AUDIO_PROCESSING_COMPONENT_FACTORIES_H_
#define MODULES_AUDIO_PROCESSING_COMPONENT_FACTORIES_H_

#include <cstdint>
#include <memory>

#include "modules/audio_processing/audio_processing.h"
#include "modules/audio_processing/processing_component.h"

namespace OrvanRTC {

class AudioBuffer;

// All Process and Analyze functions run under the context's lock, one 10 ms block a call. They
// answer 0 or an AudioProcessingError, and do nothing while the component is disabled.

template <typename Interface>
class CaptureComponent : public Component<Interface> {
 public:
  using Component<Interface>::Component;
  virtual int32_t ProcessCaptureAudio(AudioBuffer* audio) = 0;
};

// Also listens to what is played.
template <typename Interface>
class RenderAndCaptureComponent : public CaptureComponent<Interface> {
 public:
  using CaptureComponent<Interface>::CaptureComponent;
  virtual int32_t ProcessRenderAudio(AudioBuffer* audio) = 0;
};

// aec/echo_cancellation_impl
using EchoCancellationComponent = RenderAndCaptureComponent<EchoCancellation>;
std::unique_ptr<EchoCancellationComponent> CreateEchoCancellation(ProcessingContext* context);

// aecm/echo_control_mobile_impl
using EchoControlMobileComponent = RenderAndCaptureComponent<EchoControlMobile>;
std::unique_ptr<EchoControlMobileComponent> CreateEchoControlMobile(ProcessingContext* context);

// agc/gain_control_impl
class GainControlComponent : public RenderAndCaptureComponent<GainControl> {
 public:
  using RenderAndCaptureComponent::RenderAndCaptureComponent;
  virtual int32_t AnalyzeCaptureAudio(AudioBuffer* audio) = 0;
  // A ratio of 1 or less changes nothing.
  virtual int32_t set_render_compression_ratio(float ratio) = 0;
  // Compresses channel 0 in place; -1 before a ratio was set.
  virtual int32_t CompressRenderAudio(AudioBuffer* audio) = 0;
};
std::unique_ptr<GainControlComponent> CreateGainControl(ProcessingContext* context);

// How the adaptive gain manager reads and moves the microphone level, 0..255.
class VolumeCallbacks {
 public:
  virtual ~VolumeCallbacks() = default;
  virtual void SetMicVolume(int32_t level) = 0;
  virtual int32_t GetMicVolume() = 0;  // negative: not known
};

// agc/gain_control_wrapper: what the module hands out as its gain control.
class GainControlWithVolume : public GainControl, public VolumeCallbacks {};
std::unique_ptr<GainControlWithVolume> CreateGainControlWrapper(GainControl* gain_control);

// agc/agc_manager_direct
class AdaptiveGainManager {
 public:
  virtual ~AdaptiveGainManager() = default;
  virtual int32_t Initialize() = 0;
  virtual void SetCaptureMuted(bool muted) = 0;
  // The capture as it came, its channels interleaved.
  virtual void AnalyzePreProcess(const int16_t* audio, int32_t num_channels,
                                 int32_t samples_per_channel) = 0;
  virtual void Process(const int16_t* audio, int32_t length, int32_t sample_rate_hz) = 0;
  virtual float voice_probability() const = 0;
};
std::unique_ptr<AdaptiveGainManager> CreateAdaptiveGainManager(GainControl* gain_control,
                                                               VolumeCallbacks* volume,
                                                               int32_t startup_min_level);

// ns/noise_suppression_impl
class NoiseSuppressionComponent : public CaptureComponent<NoiseSuppression> {
 public:
  using CaptureComponent::CaptureComponent;
  virtual int32_t ProcessUpperBand(AudioBuffer* audio) = 0;
};
std::unique_ptr<NoiseSuppressionComponent> CreateNoiseSuppression(ProcessingContext* context);

// bss/blind_source_separation_impl
using BlindSourceSeparationComponent = CaptureComponent<BlindSourceSeparation>;
std::unique_ptr<BlindSourceSeparationComponent> CreateBlindSourceSeparation(
    ProcessingContext* context);

// ed/exception_detection_impl
class ExceptionDetectionComponent : public Component<ExceptionDetection> {
 public:
  using Component::Component;
  virtual int32_t ProcessRenderAudio(AudioBuffer* audio) = 0;
  virtual int32_t ProcessCaptureAudio(AudioBuffer* audio, float voice_probability) = 0;
};
std::unique_ptr<ExceptionDetectionComponent> CreateExceptionDetection(ProcessingContext* context);

// high_pass_filter_impl, level_estimator_impl, voice_detection_impl and music_detection_impl
using HighPassFilterComponent = CaptureComponent<HighPassFilter>;
std::unique_ptr<HighPassFilterComponent> CreateHighPassFilter(ProcessingContext* context);
using LevelEstimatorComponent = CaptureComponent<LevelEstimator>;
std::unique_ptr<LevelEstimatorComponent> CreateLevelEstimator(ProcessingContext* context);
using VoiceDetectionComponent = CaptureComponent<VoiceDetection>;
std::unique_ptr<VoiceDetectionComponent> CreateVoiceDetection(ProcessingContext* context);
using MusicDetectionComponent = Component<MusicDetection>;  // hears nothing yet
std::unique_ptr<MusicDetectionComponent> CreateMusicDetection(ProcessingContext* context);

// transient/transient_suppressor: works on the capture after the components. It reads the routing
// from the context.
class TransientSuppression {
 public:
  virtual ~TransientSuppression() = default;
  // Rates in Hz of the full band and of the band in which clicks are looked for.
  virtual int32_t Initialize(int32_t sample_rate_hz, int32_t detection_rate_hz,
                             int32_t num_channels) = 0;
  virtual void set_enabled(bool enable) = 0;
  virtual bool is_enabled() const = 0;
  virtual int32_t Process(AudioBuffer* audio, float voice_probability, bool echo_canceller_enabled,
                          bool far_end_only) = 0;
};
std::unique_ptr<TransientSuppression> CreateTransientSuppressor(const ProcessingContext* context);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_COMPONENT_FACTORIES_H_
