// The processing settings over the near-end and the far-end processing module.
#ifndef CHAT_ENGINE_AUDIO_CHE_AUDIO_PROCESSING_IMPL_H_
#define CHAT_ENGINE_AUDIO_CHE_AUDIO_PROCESSING_IMPL_H_

#include <atomic>

#include "chat_engine/audio/che_audio_processing.h"
#include "chat_engine/audio/shared_data.h"

namespace OrvanRTC {

// Turns the host's settings into calls on two processing modules, near() and far(), and reads the
// getters' answers back from them, so the settings themselves live in the modules and not here. A
// usual call is logged through report_, refused when the engine is not initialised, passed to one
// component, and its failure recorded as the last error. Some switches skip the test for
// initialisation, and what they set can then be overwritten by the defaults that the engine's Init
// puts in place. A setter with several steps stops at the first failure and keeps the steps
// already done.
class ChEAudioProcessingImpl : public ChEAudioProcessing {
 public:
  int32_t SetNsStatus(bool enable, int32_t mode, int32_t kind) override;
  int32_t GetNsStatus(bool* enabled, int32_t* mode) override;
  int32_t SetBssTargetAngle(float degrees) override;
  int32_t SetBssMicrophoneSpacing(float centimetres) override;
  int32_t SetBssDoaTrackingStatus(bool enable) override;
  int32_t SetBssStatus(bool enable) override;
  int32_t GetBssStatus(bool* enabled) override;
  int32_t SetDownlinkCompressionStatus(bool enable) override;
  int32_t SetNearendTransSuppStatus(bool enable) override;
  int32_t GetNearendTransSuppStatus(bool* enabled) override;
  int32_t SetAgcStatus(bool enable, int32_t mode) override;
  int32_t GetAgcStatus(bool* enabled, int32_t* mode) override;
  int32_t SetAgcConfig(const AgcConfig& config) override;
  int32_t GetAgcConfig(AgcConfig* config) override;
  int32_t SetMicrophoneBoostLevel(int32_t level) override;
  int32_t SetAPMMagicIDRouting(int32_t magic_id, int32_t routing) override;
  int32_t SetEcStatus(bool enable, int32_t mode) override;
  int32_t GetEcStatus(bool* enabled, int32_t* mode) override;
  int32_t EnableDriftCompensation(bool enable) override;
  bool DriftCompensationEnabled() override;
  int32_t SetDelayOffsetMs(int32_t offset) override;
  int32_t DelayOffsetMs() override;
  int32_t SetAecDeviceParameters(int32_t magic_id, int32_t hw_apm,
                                 int32_t delay_offset_ms) override;
  int32_t SetExceptionDetectionParameters(int32_t value, int32_t mode) override;
  int32_t EnableNlp(bool enable) override;
  int32_t EnableAutoDelayOffset(bool enable) override;
  bool AutoDelayOffsetEnabled() override;
  int32_t SetAECMMode(int32_t route_mode, bool comfort_noise, int32_t magic_id) override;
  int32_t EnableHighPassFilter(bool enable) override;
  bool IsHighPassFilterEnabled() override;
  int32_t SetFarendNsStatus(bool enable, int32_t mode) override;
  int32_t GetRxNsStatus(bool* enabled, int32_t* mode) override;
  int32_t SetFarendAgcStatus(bool enable, int32_t mode) override;
  int32_t GetFarendAgcStatus(bool* enabled, int32_t* mode) override;
  int32_t SetFarendAgcConfig(const AgcConfig& config) override;
  int32_t GetFarendAgcConfig(AgcConfig* config) override;
  // Refuses whatever observer comes and does not keep the pointer, so the caller need not keep it
  // alive or take it off again.
  int32_t RegisterFarendVadObserver(void*) override { return -1; }
  int32_t DeRegisterFarendVadObserver() override;
  int32_t EnableVoiceDetection(bool enable) override;
  int32_t SetEcMetricsStatus(bool enable) override;
  int32_t GetEcMetricsStatus(bool* enabled) override;
  int32_t GetEchoMetrics(int32_t* erl, int32_t* erle, int32_t* rerl, int32_t* a_nlp) override;
  int32_t GetEcDelayMetrics(int32_t* median, int32_t* std) override;
  int32_t StartDebugRecording(const char* file) override;
  int32_t StopDebugRecording() override;
  int32_t StartCallRecording(const char* file) override;
  int32_t StopCallRecording() override;
  int32_t StartNearEndRecording(const char* file) override;
  int32_t StopNearEndRecording() override;
  int32_t StartFarEndRecording(const char* file) override;
  int32_t StopFarEndRecording() override;
  int32_t EnableNearEndMusicDetection(bool enable) override;
  bool IsNearEndMusicDetection() override;
  int32_t EnableNearEndExceptionDetection(bool enable) override;
  bool IsNearEndExceptionDetection() override;
  int32_t SetHowlingControl(bool enable) override;
  int32_t SetTypingDetectionStatus(bool enable) override;
  int32_t GetTypingDetectionStatus(bool* enabled) override;
  int32_t TimeSinceLastTyping(int32_t* seconds) override;
  int32_t SetTypingDetectionParameters(int32_t time_window, int32_t cost_per_typing,
                                       int32_t reporting_threshold, int32_t penalty_decay,
                                       int32_t type_event_delay) override;
  int32_t EnableStereoChannelSwapping(bool enable) override;
  bool IsStereoChannelSwappingEnabled() override;

 protected:
  // Protected, so an object comes into being only as part of a derived class, which supplies the
  // shared data and has to keep it alive.
  explicit ChEAudioProcessingImpl(ChESharedData* shared);
  // Protected as well: code outside cannot delete through a pointer to this class.
  ~ChEAudioProcessingImpl() override;

 private:
  // Fetched from the shared data on each use and dereferenced without a test, so the module has to
  // exist whenever a setting is called, also before Init.
  AudioProcessing& near() { return *shared_.near_end(); }
  // The same holds for the far-end module. It has its own components, so a far-end setting leaves
  // the near-end one of the same kind alone.
  AudioProcessing& far() { return *shared_.far_end(); }
  int32_t SwitchDesktopCanceller(bool enable, int32_t mode);
  int32_t SwitchMobileControl(bool enable);

  // Not owned. As a reference it is bound once in the constructor and cannot be pointed at other
  // shared data later.
  ChESharedData& shared_;
  // Belongs to the shared data, so last errors recorded here are seen by whoever else uses that
  // reporter.
  Reporter& report_;
  // Atomic, so one thread can read it while another writes it without a lock. That covers this
  // flag alone, not its agreement with settings in the modules.
  std::atomic<bool> desktop_canceller_selected_{true};
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_AUDIO_PROCESSING_IMPL_H_
