// Settings of echo, noise and gain control and of the recordings.
#ifndef CHAT_ENGINE_AUDIO_CHE_AUDIO_PROCESSING_H_
#define CHAT_ENGINE_AUDIO_CHE_AUDIO_PROCESSING_H_

#include <cstdint>

#include "chat_engine/audio/audio_engine.h"

namespace OrvanRTC {

struct AgcConfig {
  uint16_t target_level_dbov = 0;
  uint16_t compression_gain_db = 0;
  bool limiter = false;
};

class ChEAudioProcessing : public CountedInterface {
 public:
  static ChEAudioProcessing* GetInterface(AudioEngine* engine);

  // Noise suppression modes: 0 unchanged, 1 default, 3 (weak) to 6 (strongest).
  virtual int32_t SetNsStatus(bool enable, int32_t mode, int32_t kind) = 0;
  virtual int32_t GetNsStatus(bool* enabled, int32_t* mode) = 0;
  virtual int32_t SetBssTargetAngle(float degrees) = 0;
  virtual int32_t SetBssMicrophoneSpacing(float centimetres) = 0;
  virtual int32_t SetBssDoaTrackingStatus(bool enable) = 0;
  virtual int32_t SetBssStatus(bool enable) = 0;
  virtual int32_t GetBssStatus(bool* enabled) = 0;
  virtual int32_t SetDownlinkCompressionStatus(bool enable) = 0;
  virtual int32_t SetNearendTransSuppStatus(bool enable) = 0;
  virtual int32_t GetNearendTransSuppStatus(bool* enabled) = 0;
  virtual int32_t SetAgcStatus(bool enable, int32_t mode) = 0;
  virtual int32_t GetAgcStatus(bool* enabled, int32_t* mode) = 0;
  virtual int32_t SetAgcConfig(const AgcConfig& config) = 0;
  virtual int32_t GetAgcConfig(AgcConfig* config) = 0;
  virtual int32_t SetMicrophoneBoostLevel(int32_t level) = 0;
  virtual int32_t SetAPMMagicIDRouting(int32_t magic_id, int32_t routing) = 0;
  // Modes: 0 unchanged, 1 to 3 desktop canceller, 4 mobile control.
  virtual int32_t SetEcStatus(bool enable, int32_t mode) = 0;
  virtual int32_t GetEcStatus(bool* enabled, int32_t* mode) = 0;
  virtual int32_t EnableDriftCompensation(bool enable) = 0;
  virtual bool DriftCompensationEnabled() = 0;
  virtual int32_t SetDelayOffsetMs(int32_t offset) = 0;
  virtual int32_t DelayOffsetMs() = 0;
  virtual int32_t SetAecDeviceParameters(int32_t magic_id, int32_t hw_apm,
                                         int32_t delay_offset_ms) = 0;
  virtual int32_t SetExceptionDetectionParameters(int32_t value, int32_t mode) = 0;
  virtual int32_t EnableNlp(bool enable) = 0;
  virtual int32_t EnableAutoDelayOffset(bool enable) = 0;
  virtual bool AutoDelayOffsetEnabled() = 0;
  virtual int32_t SetAECMMode(int32_t route_mode, bool comfort_noise, int32_t magic_id) = 0;
  virtual int32_t EnableHighPassFilter(bool enable) = 0;
  virtual bool IsHighPassFilterEnabled() = 0;
  virtual int32_t SetFarendNsStatus(bool enable, int32_t mode) = 0;
  virtual int32_t GetRxNsStatus(bool* enabled, int32_t* mode) = 0;
  virtual int32_t SetFarendAgcStatus(bool enable, int32_t mode) = 0;
  virtual int32_t GetFarendAgcStatus(bool* enabled, int32_t* mode) = 0;
  virtual int32_t SetFarendAgcConfig(const AgcConfig& config) = 0;
  virtual int32_t GetFarendAgcConfig(AgcConfig* config) = 0;
  virtual int32_t RegisterFarendVadObserver(void* observer) = 0;
  virtual int32_t DeRegisterFarendVadObserver() = 0;
  virtual int32_t EnableVoiceDetection(bool enable) = 0;
  virtual int32_t SetEcMetricsStatus(bool enable) = 0;
  virtual int32_t GetEcMetricsStatus(bool* enabled) = 0;
  virtual int32_t GetEchoMetrics(int32_t* erl, int32_t* erle, int32_t* rerl, int32_t* a_nlp) = 0;
  virtual int32_t GetEcDelayMetrics(int32_t* median, int32_t* std) = 0;
  virtual int32_t StartDebugRecording(const char* file) = 0;
  virtual int32_t StopDebugRecording() = 0;
  virtual int32_t StartCallRecording(const char* file) = 0;
  virtual int32_t StopCallRecording() = 0;
  virtual int32_t StartNearEndRecording(const char* file) = 0;
  virtual int32_t StopNearEndRecording() = 0;
  virtual int32_t StartFarEndRecording(const char* file) = 0;
  virtual int32_t StopFarEndRecording() = 0;
  virtual int32_t EnableNearEndMusicDetection(bool enable) = 0;
  virtual bool IsNearEndMusicDetection() = 0;
  virtual int32_t EnableNearEndExceptionDetection(bool enable) = 0;
  virtual bool IsNearEndExceptionDetection() = 0;
  virtual int32_t SetHowlingControl(bool enable) = 0;
  virtual int32_t SetTypingDetectionStatus(bool enable) = 0;
  virtual int32_t GetTypingDetectionStatus(bool* enabled) = 0;
  virtual int32_t TimeSinceLastTyping(int32_t* seconds) = 0;
  virtual int32_t SetTypingDetectionParameters(int32_t time_window, int32_t cost_per_typing,
                                               int32_t reporting_threshold, int32_t penalty_decay,
                                               int32_t type_event_delay) = 0;
  virtual int32_t EnableStereoChannelSwapping(bool enable) = 0;
  virtual bool IsStereoChannelSwappingEnabled() = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_AUDIO_PROCESSING_H_
