// Noise, gain and separation settings, recordings and detectors; echo control has a file of its
// own.
#include "chat_engine/audio/che_audio_processing_impl.h"

#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

// Noise suppression: the host's mode numbers for the component's levels 0 to 3.
int32_t LevelOfNsMode(int32_t mode, int32_t current) {
  // Modes 3, 4, 5 and 6 stand for levels 0, 1, 2 and 3, with 4 reached through the default, so
  // these four come back unchanged from NsModeOfLevel. Mode 2 is a second way to ask for level 2
  // and reads back as 5.
  switch (mode) {
    case 0:
      // Mode 0 answers the level that the caller has just read, so it lets a host switch the
      // suppressor on or off without changing its strength.
      return current;
    case 2:
    case 5:
      return 2;
    case 3:
      return 0;
    case 6:
      return 3;
    default:
      // Numbers without a case of their own end here, 1, 4 and negative ones included. An unknown
      // mode is therefore not refused: it gives level 1 and is later reported as 4.
      return 1;
  }
}

// Inverse of LevelOfNsMode for modes 3 to 6, so level 2 gives 5. The host's own number is not
// kept, which is why a mode of 0 or 2 does not read back as such.
int32_t NsModeOfLevel(int32_t level) { return level + 3; }

// Shared by the near-end and far-end getters. The values come from the component itself, so they
// are what is in force and not a copy of the last AgcConfig. The casts narrow to 16 unsigned bits,
// so a value has to lie in 0 to 65535 to come through unchanged.
void ReadAgcConfig(GainControl* gain_control, AgcConfig* config) {
  config->target_level_dbov = static_cast<uint16_t>(gain_control->target_level_dbfs());
  config->compression_gain_db = static_cast<uint16_t>(gain_control->compression_gain_db());
  config->limiter = gain_control->is_limiter_enabled();
}

}  // namespace

// Keeps references only, to the shared data and to the reporter inside it, so both have to outlive
// this object.
ChEAudioProcessingImpl::ChEAudioProcessingImpl(ChESharedData* shared)
    : shared_(*shared), report_(shared->report()) {
  report_.Memory("ChEAudioProcessingImpl::ChEAudioProcessingImpl() - ctor");
}

// Still writes to report_, so the shared data may go only after this has run.
ChEAudioProcessingImpl::~ChEAudioProcessingImpl() {
  report_.Memory("ChEAudioProcessingImpl::~ChEAudioProcessingImpl() - dtor");
}

// Sets two near-end suppressors. The enable flag and the mode steer the main one, while the
// upper-band one depends on kind alone: with enable=false, mode=6 and kind=2 the main one is set
// to level 3 and switched off, and the upper one is on at level 2.
int32_t ChEAudioProcessingImpl::SetNsStatus(bool enable, int32_t mode, int32_t kind) {
  report_.ApiCall("SetNsStatus(enable=%d, mode=%d)", enable, mode);
  if (!report_.RequireInitialized("SetNearendNsStatus")) return -1;
  constexpr char kModeFailed[] = "SetNsStatus() failed to set Ns mode";
  constexpr char kStateFailed[] = "SetNsStatus() failed to set Ns state";
  NoiseSuppression* upper = near().upper_band_noise_suppression();
  NoiseSuppression* main = near().noise_suppression();
  // The chain stops at the first failure, so the order counts: upper level, upper switch, main
  // level. The upper level is fixed at 2 whatever the mode, and it is set even when kind leaves
  // that band off.
  if (report_.Check(upper->set_level(2), kProcessingFailed, kModeFailed) != 0 ||
      report_.Check(upper->Enable(kind == 2), kProcessingFailed, kStateFailed) != 0 ||
      report_.Check(main->set_level(LevelOfNsMode(mode, main->level())), kProcessingFailed,
                    kModeFailed) != 0) {
    // Steps that went through before the failure stay in force; nothing is rolled back.
    return -1;
  }
  // The main suppressor is switched last, so it starts to work with its new level already in
  // place.
  return report_.Check(main->Enable(enable), kProcessingFailed, kStateFailed);
}

// Reads the main suppressor only, so an upper band switched on through kind does not show here.
// Both pointers must be valid, and they are left untouched when the answer is -1.
int32_t ChEAudioProcessingImpl::GetNsStatus(bool* enabled, int32_t* mode) {
  if (!report_.Begin("GetNsStatus(enabled=?, mode=?)", "GetNearendNsStatus")) return -1;
  *enabled = near().noise_suppression()->is_enabled();
  *mode = NsModeOfLevel(near().noise_suppression()->level());
  report_.Info("GetNsStatus() => enabled=% d, mode=%d", *enabled, *mode);
  return 0;
}

// The angle goes on as it is given, with no range test here. If the component refuses it, that
// becomes kProcessingFailed. Separation itself is not switched on by this.
int32_t ChEAudioProcessingImpl::SetBssTargetAngle(float degrees) {
  report_.ApiCall("SetBssTargetAngle(angle = %f degree)", static_cast<double>(degrees));
  if (!report_.RequireInitialized("SetBssTargetAngle")) return -1;
  return report_.Check(near().blind_source_separation()->set_target_angle(degrees),
                       kProcessingFailed, "SetBssTargetAngle() failed to set target angle");
}

// As with the angle, the component decides which distances it accepts. The unit is centimetres and
// no conversion takes place.
int32_t ChEAudioProcessingImpl::SetBssMicrophoneSpacing(float centimetres) {
  report_.ApiCall("SetBssMicrophoneSpacing(spacing = %f cm)", static_cast<double>(centimetres));
  if (!report_.RequireInitialized("SetBssMicrophoneSpacing")) return -1;
  return report_.Check(near().blind_source_separation()->set_microphone_spacing(centimetres),
                       kProcessingFailed, "SetBssMicrophoneSpacing() failed to set mic spacing");
}

// Changes only the tracking flag of the separation component; whether separation runs at all is up
// to SetBssStatus.
int32_t ChEAudioProcessingImpl::SetBssDoaTrackingStatus(bool enable) {
  report_.ApiCall("SetBssDoaTrackingStatus(enable = %d)", enable);
  if (!report_.RequireInitialized("SetBssDoaTrackingStatus")) return -1;
  return report_.Check(near().blind_source_separation()->set_doa_tracking(enable),
                       kProcessingFailed,
                       "SetBssDoaTrackingStatus() failed to switch DOA tracking");
}

int32_t ChEAudioProcessingImpl::SetBssStatus(bool enable) {
  report_.ApiCall("SetBssStatus(enable=%d)", enable);
  if (!report_.RequireInitialized("SetNearendBssStatus")) return -1;
  return report_.Check(near().blind_source_separation()->Enable(enable), kProcessingFailed,
                       "SetBssStatus() failed to set BSS state");
}

// Answers the on/off state that SetBssStatus sets. Angle, spacing and tracking have no getter in
// this class.
int32_t ChEAudioProcessingImpl::GetBssStatus(bool* enabled) {
  if (!report_.Begin("GetBssStatus(enabled=?)", "GetNearendBssStatus")) return -1;
  *enabled = near().blind_source_separation()->is_enabled();
  return 0;
}

// The switch belongs to the near-end module although it concerns the render side. The module's
// result goes back as it is, without passing through Check.
int32_t ChEAudioProcessingImpl::SetDownlinkCompressionStatus(bool enable) {
  if (!report_.Begin("SetDownlinkCompressionStatus()", "SetDownlinkCompressionStatus")) return -1;
  return near().set_render_compression(enable);
}

// Like the downlink compression, this hands back the module's own result and does not turn it into
// kProcessingFailed.
int32_t ChEAudioProcessingImpl::SetNearendTransSuppStatus(bool enable) {
  if (!report_.Begin("SetNearendTransSuppStatus()", "SetNearendTransSuppStatus")) return -1;
  return near().set_transient_suppression(enable);
}

int32_t ChEAudioProcessingImpl::GetNearendTransSuppStatus(bool* enabled) {
  if (!report_.Begin("GetNearendTransSuppStatus(enabled=?)", "GetNearendTransSuppStatus")) {
    return -1;
  }
  *enabled = near().transient_suppression_enabled();
  return 0;
}

// Sets the near-end gain control and then lets the gain of the recording device follow it. InitAPM
// has the same two steps, so both places must agree on which modes use the device.
int32_t ChEAudioProcessingImpl::SetAgcStatus(bool enable, int32_t mode) {
  report_.ApiCall("SetAgcStatus(enable=%d, mode=%d)", enable, mode);
  if (!report_.RequireInitialized("SetNearendAgcStatus")) return -1;
  GainControl* gain_control = near().gain_control();
  // A mode that is set begins anew, which takes seconds in which the voice is too quiet.
  const bool goes_on = enable && gain_control->is_enabled() && gain_control->mode() == mode;
  // Each call puts the compression gain back to 6, so a host that wants another value calls
  // SetAgcConfig after this and not before. When the gain control already runs in mode 1 and
  // (true, 1) comes, goes_on is true and set_mode is skipped; (true, 2) or (false, 1) sets the
  // mode.
  if (report_.Check(gain_control->set_compression_gain_db(6), kProcessingFailed,
                    "SetAgcStatus() failed to set Agc CompressionGaindB") != 0 ||
      report_.Check(goes_on ? 0 : gain_control->set_mode(mode), kProcessingFailed,
                    "SetAgcStatus() failed to set Agc mode") != 0 ||
      report_.Check(gain_control->Enable(enable), kProcessingFailed,
                    "SetAgcStatus() failed to set Agc state") != 0) {
    return -1;
  }
  // The device is asked in the modes other than fixed digital. Its refusal is only a warning and
  // the call still answers 0, since the software gain control is set by then.
  if (mode != GainControl::kFixedDigital && shared_.device()->SetAGC(enable) != 0) {
    report_.Warn(kDeviceModuleFailed, "SetAgcStatus() failed to set Agc mode");
  }
  return 0;
}

// Answers from the gain control alone, so a device that refused its part in SetAgcStatus does not
// show here.
int32_t ChEAudioProcessingImpl::GetAgcStatus(bool* enabled, int32_t* mode) {
  if (!report_.Begin("GetAgcStatus(enabled=?, mode=?)", "GetNearendAgcStatus")) return -1;
  *enabled = near().gain_control()->is_enabled();
  *mode = near().gain_control()->mode();
  report_.Info("GetAgcStatus() => enabled=%d, mode=%d", *enabled, *mode);
  return 0;
}

// Applies target level, compression gain and limiter in this order and stops at the first refusal,
// with the earlier values already in force. The target level is passed on with its number
// unchanged, although the two names give different units.
int32_t ChEAudioProcessingImpl::SetAgcConfig(const AgcConfig& config) {
  if (!report_.Begin("SetAgcConfig()", "SetNearendAgcConfig")) return -1;
  GainControl* gain_control = near().gain_control();
  if (report_.Check(
          gain_control->set_target_level_dbfs(config.target_level_dbov), kProcessingFailed,
          "SetAgcConfig() failed to set target peak |level| (or envelope) of the Agc") != 0 ||
      report_.Check(
          gain_control->set_compression_gain_db(config.compression_gain_db), kProcessingFailed,
          "SetAgcConfig() failed to set the range in |gain| the digital compression stage may "
          "apply") != 0) {
    return -1;
  }
  return report_.Check(gain_control->enable_limiter(config.limiter), kProcessingFailed,
                       "SetAgcConfig() failed to set hard limiter to the signal");
}

// Fills the config from the running component, so it also shows values that came from elsewhere
// than SetAgcConfig, such as the gain that SetAgcStatus sets.
int32_t ChEAudioProcessingImpl::GetAgcConfig(AgcConfig* config) {
  if (!report_.Begin("GetAgcConfig(config=?)", "GetNearendAgcConfig")) return -1;
  ReadAgcConfig(near().gain_control(), config);
  return 0;
}

// The boost is a setting of the level estimator, not of the gain control or the device, so it is
// independent of SetAgcStatus. The result is passed back as it is.
int32_t ChEAudioProcessingImpl::SetMicrophoneBoostLevel(int32_t level) {
  if (!report_.Begin("SetMicrophoneBoostLevel()", "SetMicrophoneBoostLevel")) return -1;
  return near().level_estimator()->set_boost(level);
}

// Asks for no initialised engine and answers 0 whatever the values are, so the host learns nothing
// here about numbers that do not suit.
int32_t ChEAudioProcessingImpl::SetAPMMagicIDRouting(int32_t magic_id, int32_t routing) {
  report_.ApiCall("SetAPMMagicIDRouting(magic_id = %d, routing = %d)", magic_id, routing);
  near().set_magic_id_and_routing(magic_id, routing);
  return 0;
}

// Neither logs nor asks for an initialised engine; the detector's own result is the answer.
int32_t ChEAudioProcessingImpl::SetExceptionDetectionParameters(int32_t value, int32_t mode) {
  return near().exception_detection()->set_detection_mode(value, mode);
}

// Can be called before Init, but the Init that follows switches this filter on in InitAPM, so a
// false has to be set after Init to last.
int32_t ChEAudioProcessingImpl::EnableHighPassFilter(bool enable) {
  report_.ApiCall("EnableHighPassFilter(%d)", enable);
  return report_.Check(near().high_pass_filter()->Enable(enable), kProcessingFailed,
                       "HighPassFilter::Enable() failed.");
}

// A bool leaves no room for an error, so this answers from the component in every state of the
// engine.
bool ChEAudioProcessingImpl::IsHighPassFilterEnabled() {
  report_.ApiCall("IsHighPassFilterEnabled()");
  return near().high_pass_filter()->is_enabled();
}

// Works on the upper-band suppressor of the far-end module, where SetNsStatus works on both
// near-end ones. A refused level skips Enable, so the on/off state then stays as it was. Check
// gets 1 for either failure, not the component's own code.
int32_t ChEAudioProcessingImpl::SetFarendNsStatus(bool enable, int32_t mode) {
  if (!report_.RequireInitialized("SetFarendNsStatus")) return -1;
  report_.DebugInfo("SetFarendNsStatus(enable=%d, mode=%d)", enable, mode);
  NoiseSuppression* suppression = far().upper_band_noise_suppression();
  return report_.Check(suppression->set_level(LevelOfNsMode(mode, suppression->level())) != 0 ||
                           suppression->Enable(enable) != 0,
                       kProcessingFailed, "SetFarendAgcStatus() failed to set Ns level");
}

// Reads the same upper-band component that SetFarendNsStatus writes. InitFarEndProcessing sets it
// to level 1 and off, so right after a successful Init this answers false and mode 1 + 3 = 4.
int32_t ChEAudioProcessingImpl::GetRxNsStatus(bool* enabled, int32_t* mode) {
  if (!report_.Begin("GetRxNsStatus(enable=?, mode=?)", "GetFarendNsStatus")) return -1;
  *enabled = far().upper_band_noise_suppression()->is_enabled();
  *mode = NsModeOfLevel(far().upper_band_noise_suppression()->level());
  report_.Info("GetRxNsStatus() => enabled=%d, mode=%d", *enabled, *mode);
  return 0;
}

// Unlike SetAgcStatus, this sets the mode on each call, also when it is the one already running,
// leaves the compression gain alone and does not touch the device.
int32_t ChEAudioProcessingImpl::SetFarendAgcStatus(bool enable, int32_t mode) {
  if (!report_.RequireInitialized("SetFarendAgcStatus")) return -1;
  report_.DebugInfo("Channel::SetRxAgcStatus(enable=%d, mode=%d)", enable, mode);
  if (report_.Check(far().gain_control()->set_mode(mode), kProcessingFailed,
                    "SetRxAgcStatus() failed to set Agc mode") != 0) {
    return -1;
  }
  // Reached only with the mode accepted, so a refused mode leaves the on/off state as it was.
  return report_.Check(far().gain_control()->Enable(enable), kProcessingFailed,
                       "SetRxAgcStatus() failed to set Agc state");
}

int32_t ChEAudioProcessingImpl::GetFarendAgcStatus(bool* enabled, int32_t* mode) {
  if (!report_.RequireInitialized("GetFarendAgcStatus")) return -1;
  report_.DebugInfo("Channel::GetRxAgcStatus(enable=?, mode=?)");
  *enabled = far().gain_control()->is_enabled();
  *mode = far().gain_control()->mode();
  return 0;
}

// The far-end twin of SetAgcConfig, with the same order and the same partial effect on failure. It
// leaves the gain control's mode and switch to SetFarendAgcStatus.
int32_t ChEAudioProcessingImpl::SetFarendAgcConfig(const AgcConfig& config) {
  if (!report_.RequireInitialized("SetFarendAgcConfig")) return -1;
  report_.DebugInfo("Channel::SetRxAgcConfig()");
  GainControl* gain_control = far().gain_control();
  if (report_.Check(
          gain_control->set_target_level_dbfs(config.target_level_dbov), kProcessingFailed,
          "SetRxAgcConfig() failed to set target peak |level|(or envelope) of the Agc") != 0 ||
      report_.Check(
          gain_control->set_compression_gain_db(config.compression_gain_db), kProcessingFailed,
          "SetRxAgcConfig() failed to set the range in |gain| the digital compression stage may "
          "apply") != 0) {
    return -1;
  }
  return report_.Check(gain_control->enable_limiter(config.limiter), kProcessingFailed,
                       "SetRxAgcConfig() failed to set hard limiter to the signal");
}

int32_t ChEAudioProcessingImpl::GetFarendAgcConfig(AgcConfig* config) {
  if (!report_.RequireInitialized("GetFarendAgcConfig")) return -1;
  report_.DebugInfo("Channel::GetRxAgcConfig(config=?)");
  ReadAgcConfig(far().gain_control(), config);
  // Logged after the read, so the line shows the values in force. The caller's struct must be
  // valid, as it is both filled and read here.
  report_.Info(
      "GetRxAgcConfig() => targetLeveldBOv=%u, digitalCompressionGaindB=%u, "
      "limiterEnable=%d",
      config->target_level_dbov, config->compression_gain_db, config->limiter);
  return 0;
}

// Answers -1 like RegisterFarendVadObserver, which keeps no observer that could be taken off.
int32_t ChEAudioProcessingImpl::DeRegisterFarendVadObserver() {
  report_.ApiCall("DeRegisterFarendVadObserver()");
  return -1;
}

// Switches the adaptive gain of the near-end module and leaves its voice detection component
// alone; that one is driven by SetTypingDetectionStatus. The setter gives no result to pass on, so
// an initialised engine gets 0.
int32_t ChEAudioProcessingImpl::EnableVoiceDetection(bool enable) {
  if (!report_.RequireInitialized("EnableVoiceDetection")) return -1;
  near().set_use_adaptive_gain(enable);
  return 0;
}

// If Begin refuses, the module is not called and no file is touched. Otherwise the module's result
// is the answer, as in the other recording methods below.
int32_t ChEAudioProcessingImpl::StartDebugRecording(const char* file) {
  return report_.Begin("StartDebugRecording()", "StartDebugRecording")
             ? near().StartDebugRecording(file)
             : -1;
}

int32_t ChEAudioProcessingImpl::StopDebugRecording() {
  return report_.Begin("StopDebugRecording()", "StopDebugRecording") ? near().StopDebugRecording()
                                                                     : -1;
}

int32_t ChEAudioProcessingImpl::StartCallRecording(const char* file) {
  return report_.Begin("StartCallRecording()", "StartCallRecording")
             ? near().StartCallRecording(file)
             : -1;
}

int32_t ChEAudioProcessingImpl::StopCallRecording() {
  return report_.Begin("StopCallRecording()", "StopCallRecording") ? near().StopCallRecording()
                                                                   : -1;
}

int32_t ChEAudioProcessingImpl::StartNearEndRecording(const char* file) {
  return report_.Begin("StartNearEndRecording()", "StartNearEndRecording")
             ? near().StartNearEndRecording(file)
             : -1;
}

int32_t ChEAudioProcessingImpl::StopNearEndRecording() {
  return report_.Begin("StopNearEndRecording()", "StopNearEndRecording")
             ? near().StopNearEndRecording()
             : -1;
}

// The near-end module makes this recording too, so start and stop both go to near() and the
// far-end module is not involved.
int32_t ChEAudioProcessingImpl::StartFarEndRecording(const char* file) {
  return report_.Begin("StartFarEndRecording()", "StartFarEndRecording")
             ? near().StartFarEndRecording(file)
             : -1;
}

int32_t ChEAudioProcessingImpl::StopFarEndRecording() {
  return report_.Begin("StopFarEndRecording()", "StopFarEndRecording")
             ? near().StopFarEndRecording()
             : -1;
}

// Does not ask for an initialised engine, so the detector can be chosen before Init; InitAPM
// leaves this one alone.
int32_t ChEAudioProcessingImpl::EnableNearEndMusicDetection(bool enable) {
  report_.ApiCall("EnableNearEndMusicDetection enable = %d", enable);
  return report_.Check(near().music_detection()->Enable(enable), kProcessingFailed,
                       "MusicDetection::Enable() failed.");
}

bool ChEAudioProcessingImpl::IsNearEndMusicDetection() {
  report_.ApiCall("IsNearEndMusicDetection");
  return near().music_detection()->is_enabled();
}

// InitAPM switches this detector on, so a false that is set before Init is lost when Init runs.
int32_t ChEAudioProcessingImpl::EnableNearEndExceptionDetection(bool enable) {
  report_.ApiCall("EnableNearEndExceptionDetection enable = %d", enable);
  return report_.Check(near().exception_detection()->Enable(enable), kProcessingFailed,
                       "ExceptionDetection::Enable() failed.");
}

bool ChEAudioProcessingImpl::IsNearEndExceptionDetection() {
  report_.ApiCall("IsNearEndExceptionDetection");
  return near().exception_detection()->is_enabled();
}

// Howling control is a separate switch inside the exception detector. It does not change what
// IsNearEndExceptionDetection answers from, and the detector's result goes back without passing
// through Check.
int32_t ChEAudioProcessingImpl::SetHowlingControl(bool enable) {
  report_.Info("SetHowlingControl enable = %d", enable);
  return near().exception_detection()->enable_howling_control(enable);
}

// Typing detection rests on the near-end voice detection, which this switches and then sets to the
// lowest likelihood. Both steps run for false as well as for true.
int32_t ChEAudioProcessingImpl::SetTypingDetectionStatus(bool enable) {
  if (!report_.Begin("SetTypingDetectionStatus()", "SetTypingDetectionStatus")) return -1;
  if (near().voice_detection()->Enable(enable) != 0) {
    report_.Warn(kProcessingFailed, "SetTypingDetectionStatus() failed to set VAD state");
    return -1;
  }
  // By now the detector is already switched. If this step fails, the host gets -1 although
  // GetTypingDetectionStatus reads the new state.
  if (near().voice_detection()->set_likelihood(0) != 0) {
    report_.Warn(kProcessingFailed,
                 "SetTypingDetectionStatus() failed to set VAD likelihood to low");
    return -1;
  }
  return 0;
}

int32_t ChEAudioProcessingImpl::GetTypingDetectionStatus(bool* enabled) {
  if (!report_.Begin("GetTypingDetectionStatus()", "GetTypingDetectionStatus")) return -1;
  *enabled = near().voice_detection()->is_enabled();
  return 0;
}

// No device tells when a key was last pressed.
int32_t ChEAudioProcessingImpl::TimeSinceLastTyping(int32_t*) {
  // The result of Begin makes no difference, as the answer is -1 either way. The output is not
  // written, so a caller must not read it.
  report_.Begin("TimeSinceLastTyping()", "TimeSinceLastTyping");
  return -1;
}

// The five values are left unnamed because none is used; a host has to take the -1 as not
// supported.
int32_t ChEAudioProcessingImpl::SetTypingDetectionParameters(int32_t, int32_t, int32_t, int32_t,
                                                             int32_t) {
  report_.Begin("SetTypingDetectionParameters()", "SetTypingDetectionParameters");
  return -1;
}

// Accepts the wish and logs it, but keeps nothing. IsStereoChannelSwappingEnabled goes on
// answering false after a true here, in spite of the 0.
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
