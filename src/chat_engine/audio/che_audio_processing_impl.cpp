// Noise, gain and separation settings, recordings and detectors; echo control has a file of its
// own.
#include "chat_engine/audio/che_audio_processing_impl.h"

#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kProcessingFailed = 8097;
constexpr int32_t kDeviceModuleFailed = 10028;

// Noise suppression: the host's mode numbers for the component's levels 0 to 3.
int32_t LevelOfNsMode(int32_t mode, int32_t current) {
  switch (mode) {
    case 0:
      return current;
    case 2:
    case 5:
      return 2;
    case 3:
      return 0;
    case 6:
      return 3;
    default:
      return 1;
  }
}

int32_t NsModeOfLevel(int32_t level) { return level + 3; }

void ReadAgcConfig(GainControl* gain_control, AgcConfig* config) {
  config->target_level_dbov = static_cast<uint16_t>(gain_control->target_level_dbfs());
  config->compression_gain_db = static_cast<uint16_t>(gain_control->compression_gain_db());
  config->limiter = gain_control->is_limiter_enabled();
}

}  // namespace

ChEAudioProcessingImpl::ChEAudioProcessingImpl(ChESharedData* shared) : shared_(*shared) {
  Trace::Add(kTraceMemory, kModuleAudioEngine, shared_.instance_id(),
             "ChEAudioProcessingImpl::ChEAudioProcessingImpl() - ctor");
}

ChEAudioProcessingImpl::~ChEAudioProcessingImpl() {
  Trace::Add(kTraceMemory, kModuleAudioEngine, shared_.instance_id(),
             "ChEAudioProcessingImpl::~ChEAudioProcessingImpl() - dtor");
}

bool ChEAudioProcessingImpl::Begin(const char* trace, const char* operation) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(), "%s", trace);
  return shared_.statistics().RequireInitialized(operation);
}

int32_t ChEAudioProcessingImpl::Check(int32_t result, const char* message) {
  if (result == 0) return 0;
  shared_.statistics().SetLastError(kProcessingFailed, kTraceError, message);
  return -1;
}

void ChEAudioProcessingImpl::Warn(const char* message) {
  shared_.statistics().SetLastError(kProcessingFailed, kTraceWarning, message);
}

int32_t ChEAudioProcessingImpl::SetNsStatus(bool enable, int32_t mode, int32_t kind) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetNsStatus(enable=%d, mode=%d)", enable, mode);
  if (!shared_.statistics().RequireInitialized("SetNearendNsStatus")) return -1;
  constexpr char kModeFailed[] = "SetNsStatus() failed to set Ns mode";
  constexpr char kStateFailed[] = "SetNsStatus() failed to set Ns state";
  NoiseSuppression* upper = near().upper_band_noise_suppression();
  NoiseSuppression* main = near().noise_suppression();
  if (Check(upper->set_level(2), kModeFailed) != 0 ||
      Check(upper->Enable(kind == 2), kStateFailed) != 0 ||
      Check(main->set_level(LevelOfNsMode(mode, main->level())), kModeFailed) != 0) {
    return -1;
  }
  return Check(main->Enable(enable), kStateFailed);
}

int32_t ChEAudioProcessingImpl::GetNsStatus(bool* enabled, int32_t* mode) {
  if (!Begin("GetNsStatus(enabled=?, mode=?)", "GetNearendNsStatus")) return -1;
  *enabled = near().noise_suppression()->is_enabled();
  *mode = NsModeOfLevel(near().noise_suppression()->level());
  Trace::Add(kTraceInfo, kModuleAudioEngine, shared_.instance_id(),
             "GetNsStatus() => enabled=% d, mode=%d", *enabled, *mode);
  return 0;
}

int32_t ChEAudioProcessingImpl::SetBssTargetAngle(float degrees) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetBssTargetAngle(angle = %f degree)", static_cast<double>(degrees));
  if (!shared_.statistics().RequireInitialized("SetBssTargetAngle")) return -1;
  return Check(near().blind_source_separation()->set_target_angle(degrees),
               "SetBssTargetAngle() failed to set target angle");
}

int32_t ChEAudioProcessingImpl::SetBssMicrophoneSpacing(float centimetres) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetBssMicrophoneSpacing(spacing = %f cm)", static_cast<double>(centimetres));
  if (!shared_.statistics().RequireInitialized("SetBssMicrophoneSpacing")) return -1;
  return Check(near().blind_source_separation()->set_microphone_spacing(centimetres),
               "SetBssMicrophoneSpacing() failed to set mic spacing");
}

int32_t ChEAudioProcessingImpl::SetBssDoaTrackingStatus(bool enable) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetBssDoaTrackingStatus(enable = %d)", enable);
  if (!shared_.statistics().RequireInitialized("SetBssDoaTrackingStatus")) return -1;
  return Check(near().blind_source_separation()->set_doa_tracking(enable),
               "SetBssDoaTrackingStatus() failed to switch DOA tracking");
}

int32_t ChEAudioProcessingImpl::SetBssStatus(bool enable) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(), "SetBssStatus(enable=%d)",
             enable);
  if (!shared_.statistics().RequireInitialized("SetNearendBssStatus")) return -1;
  return Check(near().blind_source_separation()->Enable(enable),
               "SetBssStatus() failed to set BSS state");
}

int32_t ChEAudioProcessingImpl::GetBssStatus(bool* enabled) {
  if (!Begin("GetBssStatus(enabled=?)", "GetNearendBssStatus")) return -1;
  *enabled = near().blind_source_separation()->is_enabled();
  return 0;
}

int32_t ChEAudioProcessingImpl::SetDownlinkCompressionStatus(bool enable) {
  if (!Begin("SetDownlinkCompressionStatus()", "SetDownlinkCompressionStatus")) return -1;
  return near().set_render_compression(enable);
}

int32_t ChEAudioProcessingImpl::SetNearendTransSuppStatus(bool enable) {
  if (!Begin("SetNearendTransSuppStatus()", "SetNearendTransSuppStatus")) return -1;
  return near().set_transient_suppression(enable);
}

int32_t ChEAudioProcessingImpl::GetNearendTransSuppStatus(bool* enabled) {
  if (!Begin("GetNearendTransSuppStatus(enabled=?)", "GetNearendTransSuppStatus")) return -1;
  *enabled = near().transient_suppression_enabled();
  return 0;
}

int32_t ChEAudioProcessingImpl::SetAgcStatus(bool enable, int32_t mode) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetAgcStatus(enable=%d, mode=%d)", enable, mode);
  if (!shared_.statistics().RequireInitialized("SetNearendAgcStatus")) return -1;
  GainControl* gain_control = near().gain_control();
  if (Check(gain_control->set_compression_gain_db(6),
            "SetAgcStatus() failed to set Agc CompressionGaindB") != 0 ||
      Check(gain_control->set_mode(mode), "SetAgcStatus() failed to set Agc mode") != 0 ||
      Check(gain_control->Enable(enable), "SetAgcStatus() failed to set Agc state") != 0) {
    return -1;
  }
  if (mode != GainControl::kFixedDigital && shared_.device()->SetAGC(enable) != 0) {
    shared_.statistics().SetLastError(kDeviceModuleFailed, kTraceWarning,
                                      "SetAgcStatus() failed to set Agc mode");
  }
  return 0;
}

int32_t ChEAudioProcessingImpl::GetAgcStatus(bool* enabled, int32_t* mode) {
  if (!Begin("GetAgcStatus(enabled=?, mode=?)", "GetNearendAgcStatus")) return -1;
  *enabled = near().gain_control()->is_enabled();
  *mode = near().gain_control()->mode();
  Trace::Add(kTraceInfo, kModuleAudioEngine, shared_.instance_id(),
             "GetAgcStatus() => enabled=%d, mode=%d", *enabled, *mode);
  return 0;
}

int32_t ChEAudioProcessingImpl::SetAgcConfig(const AgcConfig& config) {
  if (!Begin("SetAgcConfig()", "SetNearendAgcConfig")) return -1;
  GainControl* gain_control = near().gain_control();
  if (Check(gain_control->set_target_level_dbfs(config.target_level_dbov),
            "SetAgcConfig() failed to set target peak |level| (or envelope) of the Agc") != 0 ||
      Check(gain_control->set_compression_gain_db(config.compression_gain_db),
            "SetAgcConfig() failed to set the range in |gain| the digital compression stage may "
            "apply") != 0) {
    return -1;
  }
  return Check(gain_control->enable_limiter(config.limiter),
               "SetAgcConfig() failed to set hard limiter to the signal");
}

int32_t ChEAudioProcessingImpl::GetAgcConfig(AgcConfig* config) {
  if (!Begin("GetAgcConfig(config=?)", "GetNearendAgcConfig")) return -1;
  ReadAgcConfig(near().gain_control(), config);
  return 0;
}

int32_t ChEAudioProcessingImpl::SetMicrophoneBoostLevel(int32_t level) {
  if (!Begin("SetMicrophoneBoostLevel()", "SetMicrophoneBoostLevel")) return -1;
  return near().level_estimator()->set_boost(level);
}

int32_t ChEAudioProcessingImpl::SetAPMMagicIDRouting(int32_t magic_id, int32_t routing) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetAPMMagicIDRouting(magic_id = %d, routing = %d)", magic_id, routing);
  near().set_magic_id_and_routing(magic_id, routing);
  return 0;
}

int32_t ChEAudioProcessingImpl::SetExceptionDetectionParameters(int32_t value, int32_t mode) {
  return near().exception_detection()->set_detection_mode(value, mode);
}

int32_t ChEAudioProcessingImpl::EnableHighPassFilter(bool enable) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(), "EnableHighPassFilter(%d)",
             enable);
  return Check(near().high_pass_filter()->Enable(enable), "HighPassFilter::Enable() failed.");
}

bool ChEAudioProcessingImpl::IsHighPassFilterEnabled() {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(), "IsHighPassFilterEnabled()");
  return near().high_pass_filter()->is_enabled();
}

int32_t ChEAudioProcessingImpl::SetFarendNsStatus(bool enable, int32_t mode) {
  if (!shared_.statistics().RequireInitialized("SetFarendNsStatus")) return -1;
  Trace::Add(kTraceDebugInfo, kModuleAudioEngine, shared_.instance_id(),
             "SetFarendNsStatus(enable=%d, mode=%d)", enable, mode);
  NoiseSuppression* suppression = far().upper_band_noise_suppression();
  return Check(suppression->set_level(LevelOfNsMode(mode, suppression->level())) != 0 ||
                   suppression->Enable(enable) != 0,
               "SetFarendAgcStatus() failed to set Ns level");
}

int32_t ChEAudioProcessingImpl::GetRxNsStatus(bool* enabled, int32_t* mode) {
  if (!Begin("GetRxNsStatus(enable=?, mode=?)", "GetFarendNsStatus")) return -1;
  *enabled = far().upper_band_noise_suppression()->is_enabled();
  *mode = NsModeOfLevel(far().upper_band_noise_suppression()->level());
  Trace::Add(kTraceInfo, kModuleAudioEngine, shared_.instance_id(),
             "GetRxNsStatus() => enabled=%d, mode=%d", *enabled, *mode);
  return 0;
}

int32_t ChEAudioProcessingImpl::SetFarendAgcStatus(bool enable, int32_t mode) {
  if (!shared_.statistics().RequireInitialized("SetFarendAgcStatus")) return -1;
  Trace::Add(kTraceDebugInfo, kModuleAudioEngine, shared_.instance_id(),
             "Channel::SetRxAgcStatus(enable=%d, mode=%d)", enable, mode);
  if (Check(far().gain_control()->set_mode(mode), "SetRxAgcStatus() failed to set Agc mode") != 0) {
    return -1;
  }
  return Check(far().gain_control()->Enable(enable), "SetRxAgcStatus() failed to set Agc state");
}

int32_t ChEAudioProcessingImpl::GetFarendAgcStatus(bool* enabled, int32_t* mode) {
  if (!shared_.statistics().RequireInitialized("GetFarendAgcStatus")) return -1;
  Trace::Add(kTraceDebugInfo, kModuleAudioEngine, shared_.instance_id(),
             "Channel::GetRxAgcStatus(enable=?, mode=?)");
  *enabled = far().gain_control()->is_enabled();
  *mode = far().gain_control()->mode();
  return 0;
}

int32_t ChEAudioProcessingImpl::SetFarendAgcConfig(const AgcConfig& config) {
  if (!shared_.statistics().RequireInitialized("SetFarendAgcConfig")) return -1;
  Trace::Add(kTraceDebugInfo, kModuleAudioEngine, shared_.instance_id(),
             "Channel::SetRxAgcConfig()");
  GainControl* gain_control = far().gain_control();
  if (Check(gain_control->set_target_level_dbfs(config.target_level_dbov),
            "SetRxAgcConfig() failed to set target peak |level|(or envelope) of the Agc") != 0 ||
      Check(gain_control->set_compression_gain_db(config.compression_gain_db),
            "SetRxAgcConfig() failed to set the range in |gain| the digital compression stage may "
            "apply") != 0) {
    return -1;
  }
  return Check(gain_control->enable_limiter(config.limiter),
               "SetRxAgcConfig() failed to set hard limiter to the signal");
}

int32_t ChEAudioProcessingImpl::GetFarendAgcConfig(AgcConfig* config) {
  if (!shared_.statistics().RequireInitialized("GetFarendAgcConfig")) return -1;
  Trace::Add(kTraceDebugInfo, kModuleAudioEngine, shared_.instance_id(),
             "Channel::GetRxAgcConfig(config=?)");
  ReadAgcConfig(far().gain_control(), config);
  Trace::Add(kTraceInfo, kModuleAudioEngine, shared_.instance_id(),
             "GetRxAgcConfig() => targetLeveldBOv=%u, digitalCompressionGaindB=%u, "
             "limiterEnable=%d",
             config->target_level_dbov, config->compression_gain_db, config->limiter);
  return 0;
}

int32_t ChEAudioProcessingImpl::DeRegisterFarendVadObserver() {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "DeRegisterFarendVadObserver()");
  return -1;
}

int32_t ChEAudioProcessingImpl::EnableVoiceDetection(bool enable) {
  if (!shared_.statistics().RequireInitialized("EnableVoiceDetection")) return -1;
  near().set_use_adaptive_gain(enable);
  return 0;
}

int32_t ChEAudioProcessingImpl::StartDebugRecording(const char* file) {
  return Begin("StartDebugRecording()", "StartDebugRecording") ? near().StartDebugRecording(file)
                                                               : -1;
}

int32_t ChEAudioProcessingImpl::StopDebugRecording() {
  return Begin("StopDebugRecording()", "StopDebugRecording") ? near().StopDebugRecording() : -1;
}

int32_t ChEAudioProcessingImpl::StartCallRecording(const char* file) {
  return Begin("StartCallRecording()", "StartCallRecording") ? near().StartCallRecording(file) : -1;
}

int32_t ChEAudioProcessingImpl::StopCallRecording() {
  return Begin("StopCallRecording()", "StopCallRecording") ? near().StopCallRecording() : -1;
}

int32_t ChEAudioProcessingImpl::StartNearEndRecording(const char* file) {
  return Begin("StartNearEndRecording()", "StartNearEndRecording")
             ? near().StartNearEndRecording(file)
             : -1;
}

int32_t ChEAudioProcessingImpl::StopNearEndRecording() {
  return Begin("StopNearEndRecording()", "StopNearEndRecording") ? near().StopNearEndRecording()
                                                                 : -1;
}

int32_t ChEAudioProcessingImpl::StartFarEndRecording(const char* file) {
  return Begin("StartFarEndRecording()", "StartFarEndRecording") ? near().StartFarEndRecording(file)
                                                                 : -1;
}

int32_t ChEAudioProcessingImpl::StopFarEndRecording() {
  return Begin("StopFarEndRecording()", "StopFarEndRecording") ? near().StopFarEndRecording() : -1;
}

int32_t ChEAudioProcessingImpl::EnableNearEndMusicDetection(bool enable) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "EnableNearEndMusicDetection enable = %d", enable);
  return Check(near().music_detection()->Enable(enable), "MusicDetection::Enable() failed.");
}

bool ChEAudioProcessingImpl::IsNearEndMusicDetection() {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(), "IsNearEndMusicDetection");
  return near().music_detection()->is_enabled();
}

int32_t ChEAudioProcessingImpl::EnableNearEndExceptionDetection(bool enable) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "EnableNearEndExceptionDetection enable = %d", enable);
  return Check(near().exception_detection()->Enable(enable),
               "ExceptionDetection::Enable() failed.");
}

bool ChEAudioProcessingImpl::IsNearEndExceptionDetection() {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "IsNearEndExceptionDetection");
  return near().exception_detection()->is_enabled();
}

int32_t ChEAudioProcessingImpl::SetHowlingControl(bool enable) {
  Trace::Add(kTraceInfo, kModuleAudioEngine, shared_.instance_id(), "SetHowlingControl enable = %d",
             enable);
  return near().exception_detection()->enable_howling_control(enable);
}

int32_t ChEAudioProcessingImpl::SetTypingDetectionStatus(bool enable) {
  if (!Begin("SetTypingDetectionStatus()", "SetTypingDetectionStatus")) return -1;
  if (near().voice_detection()->Enable(enable) != 0) {
    Warn("SetTypingDetectionStatus() failed to set VAD state");
    return -1;
  }
  if (near().voice_detection()->set_likelihood(0) != 0) {
    Warn("SetTypingDetectionStatus() failed to set VAD likelihood to low");
    return -1;
  }
  return 0;
}

int32_t ChEAudioProcessingImpl::GetTypingDetectionStatus(bool* enabled) {
  if (!Begin("GetTypingDetectionStatus()", "GetTypingDetectionStatus")) return -1;
  *enabled = near().voice_detection()->is_enabled();
  return 0;
}

// No device tells when a key was last pressed.
int32_t ChEAudioProcessingImpl::TimeSinceLastTyping(int32_t*) {
  Begin("TimeSinceLastTyping()", "TimeSinceLastTyping");
  return -1;
}

int32_t ChEAudioProcessingImpl::SetTypingDetectionParameters(int32_t, int32_t, int32_t, int32_t,
                                                             int32_t) {
  Begin("SetTypingDetectionParameters()", "SetTypingDetectionParameters");
  return -1;
}

int32_t ChEAudioProcessingImpl::EnableStereoChannelSwapping(bool enable) {
  ENGINE_LOG(kLogInfo) << "OrvanRTC::ChEAudioProcessingImpl::EnableStereoChannelSwapping"
                       << ": "
                       << "enable"
                       << "=" << enable;
  return 0;
}

bool ChEAudioProcessingImpl::IsStereoChannelSwappingEnabled() {
  ENGINE_LOG(kLogInfo) << "OrvanRTC::ChEAudioProcessingImpl::IsStereoChannelSwappingEnabled"
                       << ": ";
  return false;
}

}  // namespace OrvanRTC
