// Requests that the facade passes on to one interface of the audio engine.
#include "chat_engine/audio/audio_facade_impl.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace(kModuleChatEngine);
constexpr int32_t kBothChannels = 2;

}  // namespace

int32_t AudioFacadeImpl::setBweStatus(bool enable) {
  return base_ ? base_->SetBweEnable(enable) : 0;
}

int32_t AudioFacadeImpl::setTransientSuppression(bool enable) {
  return processing_ ? processing_->SetNearendTransSuppStatus(enable) : 0;
}

int32_t AudioFacadeImpl::setListeningEnhancement(bool enable) {
  return processing_ ? processing_->SetDownlinkCompressionStatus(enable) : 0;
}

int32_t AudioFacadeImpl::setMicrophoneBoost(int32_t level) {
  if (processing_) processing_->SetMicrophoneBoostLevel(level);
  return 0;
}

int32_t AudioFacadeImpl::setMicSensitivity(int32_t value) {
  kTrace.ApiCall("setMicSensitivity, Gain = %d dB", 2 * value);
  if (value < 0 || value > 10) {
    kTrace.Warning("setMicSensitivity failed, legal values are between [0, 10]");
    return -1;
  }
  AgcConfig config;
  if (!processing_ || processing_->GetAgcConfig(&config) != 0) return -1;
  config.compression_gain_db = static_cast<uint16_t>(2 * value);
  processing_->SetAgcConfig(config);
  return 0;
}

// A muted microphone hears no feedback, and its level is nobody's business.
int32_t AudioFacadeImpl::setMuteStatus(bool mute) {
  muted_ = mute;
  if (processing_) processing_->EnableNearEndExceptionDetection(!mute);
  if (base_) base_->SuppressCaptureLevelReport(mute);
  kTrace.Info("setMuteStatus, muted: %s", mute ? "On" : "Off");
  return 0;
}

int32_t AudioFacadeImpl::setMuteOutput(bool mute) {
  if (base_) base_->SetMuteOutput(mute);
  kTrace.Info("setMuteOutput, muted: %s", mute ? "true" : "false");
  return 0;
}

int32_t AudioFacadeImpl::setStereoRecording(bool enable) {
  stereo_recording_ = enable;
  return 0;
}

int32_t AudioFacadeImpl::setStereoPlayout(bool enable) {
  stereo_playout_ = enable;
  return 0;
}

int32_t AudioFacadeImpl::setVideoEnabled() {
  video_enabled_ = true;
  return 0;
}

int32_t AudioFacadeImpl::startFileAsRecording(const char* file, int32_t) {
  return base_ ? base_->SetCaptureTestFile(file) : -1;
}

int32_t AudioFacadeImpl::startFileAsPlayout(const char* file, int32_t cycles, bool inject,
                                            bool replace) {
  if (!base_) return -1;
  return cycles == 0 ? 0 : base_->StartRenderFarendAudioFile(file, cycles, inject, replace);
}

int32_t AudioFacadeImpl::stopFileAsPlayout() {
  return base_ ? base_->StopRenderFarendAudioFile() : -1;
}

int32_t AudioFacadeImpl::pauseFileAsPlayout(bool pause) {
  return base_ ? base_->PauseRenderFarendAudioFile(pause) : -1;
}

int32_t AudioFacadeImpl::setFileAsPlayoutReplace(int32_t replace) {
  return base_ ? base_->SetRenderFarendAudioFileMode(replace) : -1;
}

int32_t AudioFacadeImpl::setFileAsPlayoutVolume(int32_t volume) {
  return base_ ? base_->SetRenderFarendAudioFileVolume(volume) : -1;
}

int32_t AudioFacadeImpl::startDebugRecording(const char* file) {
  return processing_ ? processing_->StartDebugRecording(file) : -1;
}

int32_t AudioFacadeImpl::stopDebugRecording() {
  return processing_ ? processing_->StopDebugRecording() : -1;
}

int32_t AudioFacadeImpl::StartRecording(int32_t (ChEAudioProcessing::*start)(const char*),
                                        const char* file, const char* operation) {
  // With the external device nothing passes the processing that records.
  const int32_t result =
      processing_ && !ProfileUsesExternalAudioDevice() ? (processing_->*start)(file) : -1;
  if (result != 0) {
    kTrace.Error("AudioEngine %s failed, ret = %d", operation, result);
  }
  return result;
}

int32_t AudioFacadeImpl::startCallRecording(const char* file) {
  return StartRecording(&ChEAudioProcessing::StartCallRecording, file, "startCallRecording");
}

int32_t AudioFacadeImpl::startNearEndRecording(const char* file) {
  return StartRecording(&ChEAudioProcessing::StartNearEndRecording, file, "startNearEndRecording");
}

int32_t AudioFacadeImpl::startFarEndRecording(const char* file) {
  return StartRecording(&ChEAudioProcessing::StartFarEndRecording, file, "startFarEndRecording");
}

int32_t AudioFacadeImpl::stopCallRecording() {
  return processing_ ? processing_->StopCallRecording() : -1;
}

int32_t AudioFacadeImpl::stopNearEndRecording() {
  return processing_ ? processing_->StopNearEndRecording() : -1;
}

int32_t AudioFacadeImpl::stopFarEndRecording() {
  return processing_ ? processing_->StopFarEndRecording() : -1;
}

int32_t AudioFacadeImpl::startRecapPlaying() { return base_ ? base_->StartRecapPlaying() : 0; }

int32_t AudioFacadeImpl::setRecapInterval(int32_t interval_ms) {
  return base_ ? base_->SetRecapFunctionEnable(interval_ms) : 0;
}

int32_t AudioFacadeImpl::setJitterBufferMaximumPlayoutDelay(int32_t delay_ms) {
  if (!base_) return 0;
  kTrace.Info("setJitterBufferMaximumPlayoutDelay delay(%d)", delay_ms);
  return base_->SetJitterBufferMaximumPlayoutDelay(0, delay_ms);
}

int32_t AudioFacadeImpl::setJitterBufferMinimumPlayoutDelay(int32_t delay_ms) {
  if (!base_) return 0;
  kTrace.Info("setJitterBufferMinimumPlayoutDelay delay(%d)", delay_ms);
  return base_->SetJitterBufferMinimumPlayoutDelay(0, delay_ms);
}

int32_t AudioFacadeImpl::setJitterBufferMaxPlayoutDelayWithUid(uint32_t uid, int32_t delay_ms) {
  if (!base_) return 0;
  kTrace.Info("setJitterBufferMaxPlayoutDelayWithUid delay(%d) uid %u", delay_ms, uid);
  return base_->SetJitterBufferMaximumPlayoutDelay(uid, delay_ms);
}

int32_t AudioFacadeImpl::setJitterBufferMinPlayoutDelayWithUid(uint32_t uid, int32_t delay_ms) {
  if (!base_) return 0;
  kTrace.Info("setJitterBufferMinPlayoutDelayWithUid delay(%d) uid %u", delay_ms, uid);
  return base_->SetJitterBufferMinimumPlayoutDelay(uid, delay_ms);
}

int32_t AudioFacadeImpl::setExternalJitterInfo(uint32_t uid, int32_t jitter, bool video_received) {
  if (ProfileBool("receiveMode", false)) {
    kTrace.Debug("setExternalJitterInfo ignored in video broadcast mode");
    return 0;
  }
  return base_ ? base_->SetExternalJitterInfo(uid, jitter, video_received) : 0;
}

int32_t AudioFacadeImpl::getPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) {
  if (!timestamp) return -1;
  if (base_) base_->GetPlayerPlayoutTimestamp(uid, timestamp);
  return 1;
}

int32_t AudioFacadeImpl::setVolumeReportEnable(int32_t interval_ms, int32_t smoothing) {
  return base_ ? base_->SetVolumeReportEnable(interval_ms, smoothing) : 0;
}

int32_t AudioFacadeImpl::setAudioDeviceLayer(int32_t layer) {
  return hardware_ ? hardware_->SetAudioDeviceLayer(layer) : -1;
}

int32_t AudioFacadeImpl::getNumOfRecordingDevices(int32_t* count) {
  return hardware_ ? hardware_->GetNumOfRecordingDevices(count) : -1;
}

int32_t AudioFacadeImpl::getNumOfPlayoutDevices(int32_t* count) {
  return hardware_ ? hardware_->GetNumOfPlayoutDevices(count) : -1;
}

int32_t AudioFacadeImpl::getRecordingDeviceName(int32_t index, char* name, char* id) {
  return hardware_ ? hardware_->GetRecordingDeviceName(index, name, id) : -1;
}

int32_t AudioFacadeImpl::getPlayoutDeviceName(int32_t index, char* name, char* id) {
  return hardware_ ? hardware_->GetPlayoutDeviceName(index, name, id) : -1;
}

int32_t AudioFacadeImpl::getRecordingDeviceStatus(bool* available) {
  return hardware_ ? hardware_->GetRecordingDeviceStatus(available) : -1;
}

int32_t AudioFacadeImpl::getPlayoutDeviceStatus(bool* available) {
  return hardware_ ? hardware_->GetPlayoutDeviceStatus(available) : -1;
}

int32_t AudioFacadeImpl::setRecordingDevice(const char* id) {
  if (!hardware_ || !id) return -1;
  SetProfile("recordingDevice", id);
  const bool stereo = stereo_recording_ && ProfileBool("bssOn", false);
  const int32_t result = hardware_->SetRecordingDevice(id, kBothChannels, stereo);
  if (result == 0) base_->SetTestRecordingDevice(id);
  return result;
}

int32_t AudioFacadeImpl::setRecordingDeviceByIndex(int32_t index) {
  if (!hardware_) return -1;
  SetProfile("recordingDevice", index);
  const int32_t result = hardware_->SetRecordingDevice(index, kBothChannels, stereo_recording_);
  char id[kAudioDeviceNameSize] = {};
  if (result == 0 && hardware_->GetCurrentRecordingDevice(id) == 0) {
    base_->SetTestRecordingDevice(index < 0 ? "" : id);
  }
  return result;
}

int32_t AudioFacadeImpl::setPlayoutDevice(const char* id) {
  if (!hardware_ || !id) return -1;
  SetProfile("playoutDevice", id);
  const int32_t result = hardware_->SetPlayoutDevice(id);
  if (result == 0) base_->SetTestPlayoutDevice(id);
  return result;
}

int32_t AudioFacadeImpl::setPlayoutDeviceByIndex(int32_t index) {
  if (!hardware_) return -1;
  SetProfile("playoutDevice", index);
  const int32_t result = hardware_->SetPlayoutDevice(index);
  char id[kAudioDeviceNameSize] = {};
  if (result == 0 && hardware_->GetCurrentPlayoutDevice(id) == 0) {
    base_->SetTestPlayoutDevice(index < 0 ? "" : id);
  }
  return result;
}

int32_t AudioFacadeImpl::getCurrentRecordingDevice(char* id) {
  return hardware_ ? hardware_->GetCurrentRecordingDevice(id) : -1;
}

int32_t AudioFacadeImpl::getCurrentPlayoutDevice(char* id) {
  return hardware_ ? hardware_->GetCurrentPlayoutDevice(id) : -1;
}

int32_t AudioFacadeImpl::setLoudspeakerStatus(bool enable) {
  speaker_on_ = enable;
  if (!in_call_) return -1;
  return hardware_->SetLoudspeakerStatus(enable);
}

int32_t AudioFacadeImpl::notifyRouting(int32_t route) {
  return hardware_ ? hardware_->NotifyLoudspeakerStatus(route == 3 || route == 4) : -1;
}

int32_t AudioFacadeImpl::setSpeakerVolume(int32_t volume) {
  return hardware_ ? hardware_->SetSpeakerVolume(static_cast<uint32_t>(volume)) : -1;
}

int32_t AudioFacadeImpl::setMicrophoneVolume(int32_t volume) {
  return hardware_ ? hardware_->SetMicrophoneVolume(static_cast<uint32_t>(volume)) : -1;
}

int32_t AudioFacadeImpl::getSpeakerVolume(int32_t* volume) {
  uint32_t value = 0;
  if (!volume || !hardware_ || hardware_->GetSpeakerVolume(&value) != 0) return -1;
  *volume = static_cast<int32_t>(value);
  return 0;
}

int32_t AudioFacadeImpl::getMicrophoneVolume(int32_t* volume) {
  uint32_t value = 0;
  if (!volume || !hardware_ || hardware_->GetMicrophoneVolume(&value) != 0) return -1;
  *volume = static_cast<int32_t>(value);
  return 0;
}

int32_t AudioFacadeImpl::setScaledSpeakerVolume(int32_t volume) {
  return volume_ ? volume_->SetSpeakerVolume(static_cast<uint32_t>(volume)) : -1;
}

int32_t AudioFacadeImpl::setScaledMicVolume(int32_t volume) {
  return volume_ ? volume_->SetMicVolume(static_cast<uint32_t>(volume)) : -1;
}

int32_t AudioFacadeImpl::setExternalDevice(bool enable) {
  SetProfile("audioSampleRate", enable ? 32000 : 0);
  SetProfile("useAudioExternalDevice", enable);
  return hardware_ ? hardware_->UseExternalDevice(enable) : -1;
}

int32_t AudioFacadeImpl::doSetMode() {
  if (!engine_) return -1;
  SetProfile("postponeAudioModeSetup", false);
  hardware_->SetAudioMode(ProfileInt("audioMode", 3));
  return 0;
}

}  // namespace OrvanRTC
