// The module: it owns the components, runs the capture through them and feeds them the playout.
#ifndef MODULES_AUDIO_PROCESSING_AUDIO_PROCESSING_IMPL_H_
#define MODULES_AUDIO_PROCESSING_AUDIO_PROCESSING_IMPL_H_

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/audio_processing.h"
#include "modules/audio_processing/capture_injection.h"
#include "modules/audio_processing/component_factories.h"
#include "modules/audio_processing/compression/gain_component.h"
#include "modules/audio_processing/loudness_meter.h"
#include "modules/audio_processing/recordings.h"
#include "modules/audio_processing/waiting_playout.h"

namespace OrvanRTC {

// One lock, context_.lock, guards both signal paths and the settings; it is held for one block at a
// time. The playout doesn't wait for a captured block, unless its sound is to be changed. What is
// read without it is atomic; recordings_ and waiting_playout_ have locks of their own.
class AudioProcessingImpl final : public AudioProcessing {
 public:
  AudioProcessingImpl(int32_t id, AudioFileWriterFactory writer_factory);
  ~AudioProcessingImpl() override;

  int32_t ChangeId(int32_t id) override;
  int32_t TimeUntilNextProcess() override { return -1; }
  int32_t Process() override { return -1; }

  int32_t Initialize() override;
  void ApplyOptions(const Options&) override {}
  int32_t set_sample_rate_hz(int32_t rate) override;
  int32_t sample_rate_hz() const override { return sample_rate_hz_; }
  int32_t set_num_channels(int32_t input, int32_t output) override;
  int32_t num_input_channels() const override;
  int32_t num_output_channels() const override;
  int32_t set_num_reverse_channels(int32_t channels) override;
  int32_t num_reverse_channels() const override;
  int32_t set_capture_muted(bool muted) override;
  void set_magic_id_and_routing(int32_t magic_id, int32_t routing) override;
  int32_t magic_id() const override { return magic_id_; }
  int32_t routing() const override { return context_.routing; }
  void set_use_adaptive_gain(bool use) override { use_adaptive_gain_ = use; }

  int32_t ProcessStream(AudioFrame* frame) override;
  int32_t AnalyzeReverseStream(AudioFrame* frame) override;
  void FeedRenderLoudness(const AudioFrame* frame) override;
  int32_t ApplyRenderGain(AudioFrame* frame) override;
  int32_t render_capture_balance() const override { return render_capture_balance_; }
  int32_t set_render_capture_balance(int32_t balance) override;
  int32_t PushNearEndTap(const int16_t* samples, int32_t samples_per_channel) override;
  int32_t PushFarEndTap(const int16_t* samples, int32_t samples_per_channel) override;
  int32_t InjectCaptureAudio(const int16_t* samples, int32_t count, int32_t sample_rate_hz,
                             int32_t mode) override;
  bool is_call_recording() const override { return recordings_.IsRunning(Recordings::kCall); }
  bool is_near_end_recording() const override {
    return recordings_.IsRunning(Recordings::kNearEnd);
  }
  bool is_far_end_recording() const override { return recordings_.IsRunning(Recordings::kFarEnd); }

  int32_t set_stream_delay_ms(int32_t delay_ms) override;
  int32_t stream_delay_ms() const override { return context_.stream_delay_ms; }
  int32_t set_delay_offset_ms(int32_t offset_ms) override;
  int32_t delay_offset_ms() const override { return context_.delay_offset_ms; }

  int32_t StartDebugRecording(const char* name) override;
  int32_t StopDebugRecording() override;
  int32_t StartCallRecording(const char* path) override;
  int32_t StopCallRecording() override;
  int32_t StartNearEndRecording(const char* path) override;
  int32_t StopNearEndRecording() override;
  int32_t StartFarEndRecording(const char* path) override;
  int32_t StopFarEndRecording() override;
  int32_t set_render_compression(bool enable) override;
  int32_t set_transient_suppression(bool enable) override;
  bool transient_suppression_enabled() const override;

  EchoCancellation* echo_cancellation() override { return echo_cancellation_.get(); }
  EchoControlMobile* echo_control_mobile() override { return echo_control_mobile_.get(); }
  GainControl* gain_control() override;
  HighPassFilter* high_pass_filter() override { return high_pass_filter_.get(); }
  LevelEstimator* level_estimator() override { return level_estimator_.get(); }
  NoiseSuppression* upper_band_noise_suppression() override { return upper_band_noise_.get(); }
  NoiseSuppression* noise_suppression() override { return noise_suppression_.get(); }
  VoiceDetection* voice_detection() override { return voice_detection_.get(); }
  BlindSourceSeparation* blind_source_separation() override { return separation_.get(); }
  MusicDetection* music_detection() override { return music_detection_.get(); }
  ExceptionDetection* exception_detection() override { return exception_detection_.get(); }

  int32_t loudness(int32_t index) override;

 private:
  enum Meter { kNoise, kSpeechIn, kSpeechOut, kPlayout, kLoudnessSize };

  int32_t InitializeLocked();
  void MakeLaterStages();

  int32_t ProcessCapture(AudioFrame* frame);
  int32_t AnalyzePlayed(AudioFrame* frame);  // these two under the lock
  void AnalyzeWaitingPlayout();
  int32_t CheckFormat(const AudioFrame& frame, int32_t num_channels) const;
  void TapUnprocessed(const AudioFrame& frame);
  bool IsDataProcessed() const;
  // The components in their order; the first error ends the block.
  int32_t RunComponents(AudioBuffer* audio, bool adaptive_gain);
  void RunLaterStages(AudioBuffer* audio);

  ProcessingContext context_;
  int32_t id_;
  std::atomic<int32_t> sample_rate_hz_ = 16000;  // also 48000
  std::atomic<int32_t> magic_id_ = 0;
  std::atomic<bool> use_adaptive_gain_ = true;
  std::atomic<int32_t> render_capture_balance_ = 0;  // playout blocks less capture blocks
  bool is_capture_muted_ = false;
  std::atomic<bool> compresses_render_ = false;

  std::unique_ptr<EchoCancellationComponent> echo_cancellation_;
  std::unique_ptr<EchoControlMobileComponent> echo_control_mobile_;
  std::unique_ptr<GainControlComponent> gain_control_;
  std::unique_ptr<HighPassFilterComponent> high_pass_filter_;
  std::unique_ptr<LevelEstimatorComponent> level_estimator_;
  std::unique_ptr<NoiseSuppressionComponent> upper_band_noise_;
  std::unique_ptr<NoiseSuppressionComponent> noise_suppression_;
  std::unique_ptr<VoiceDetectionComponent> voice_detection_;
  std::unique_ptr<BlindSourceSeparationComponent> separation_;
  std::unique_ptr<MusicDetectionComponent> music_detection_;
  std::unique_ptr<ExceptionDetectionComponent> exception_detection_;
  std::vector<ProcessingComponent*> components_;  // all of these, in this order

  std::unique_ptr<GainControlWithVolume> gain_control_wrapper_;
  std::unique_ptr<AdaptiveGainManager> adaptive_gain_manager_;
  std::unique_ptr<TransientSuppression> transient_suppressor_;
  std::unique_ptr<GainComponent> gain_component_;

  std::unique_ptr<AudioBuffer> render_audio_;
  std::unique_ptr<AudioBuffer> capture_audio_;
  LoudnessMeter loudness_[kLoudnessSize];  // that of the playout under playout_meter_lock_
  std::mutex playout_meter_lock_;
  WaitingPlayout waiting_playout_;
  AudioFrame waiting_block_;
  CaptureInjection injection_;
  Recordings recordings_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AUDIO_PROCESSING_IMPL_H_
