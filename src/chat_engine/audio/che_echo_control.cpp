// The echo part of the processing settings: one of two cancellers, and its figures.
#include "chat_engine/audio/che_audio_processing_impl.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

// Switches between the desktop echo canceller and the mobile echo control of the near-end
// processing, and reads their settings and figures. SetEcStatus picks one of the two from the
// mode, turns the other off before enabling it, and records the choice in
// desktop_canceller_selected_ for GetEcStatus and for later calls with mode 0. The echo and delay
// figures exist only for the desktop canceller and are refused while it is off. Metrics and delay
// logging are treated as one switch.
constexpr int32_t kMobileMode = 4;

}  // namespace

int32_t ChEAudioProcessingImpl::SetEcStatus(bool enable, int32_t mode) {
  report_.ApiCall("SetEcStatus(enable=%d, mode=%d)", enable, mode);
  if (!report_.RequireInitialized("SetEcStatus")) return -1;
  if (mode < 0 || mode > kMobileMode) {
    return report_.Fail(kInvalidArgument, "SetEcStatus() invalid EC mode");
  }
  // Mode 0 stays with the canceller chosen last, 1 to 3 mean the desktop one and 4 the mobile one.
  // After a successful call with mode 4, SetEcStatus(false, 0) therefore switches off the mobile
  // control.
  const bool desktop = mode == 0 ? desktop_canceller_selected_.load() : mode != kMobileMode;
  const int32_t result =
      desktop ? SwitchDesktopCanceller(enable, mode) : SwitchMobileControl(enable);
  // Stored only after success, so a failed switch does not change what mode 0 and GetEcStatus
  // refer to.
  if (result == 0) desktop_canceller_selected_ = desktop;
  return result;
}

int32_t ChEAudioProcessingImpl::SwitchDesktopCanceller(bool enable, int32_t mode) {
  EchoCancellation* echo = near().echo_cancellation();
  // The two cancellers must not run together, so the mobile one goes off first and a failure there
  // ends the switch. When disabling, the other one is left alone.
  if (enable) {
    if (report_.Check(near().echo_control_mobile()->Enable(false), kProcessingFailed,
                      "SetEcStatus() failed to disable AECM") != 0) {
      return -1;
    }
    // The call above succeeded, so a control that still says it is on brings only a warning and
    // the switch continues.
    if (near().echo_control_mobile()->is_enabled()) {
      report_.Warn(kProcessingFailed, "SetEcStatus() disable AECM before enabling AEC");
    }
  }
  if (report_.Check(echo->Enable(enable), kProcessingFailed,
                    "SetEcStatus() failed to set AEC state") != 0)
    return -1;
  // Mode 2 alone asks for the high level; 0, 1 and 3 get the moderate one. The level is set even
  // when the canceller has just been disabled.
  return mode == 2 ? report_.Check(echo->set_suppression_level(2), kProcessingFailed,
                                   "SetEcStatus() failed to set aggressiveness to high")
                   : report_.Check(echo->set_suppression_level(1), kProcessingFailed,
                                   "SetEcStatus() failed to set aggressiveness to moderate");
}

// The counterpart of SwitchDesktopCanceller, with the roles exchanged. It has no suppression level
// to set, so it needs no mode.
int32_t ChEAudioProcessingImpl::SwitchMobileControl(bool enable) {
  if (enable) {
    if (report_.Check(near().echo_cancellation()->Enable(false), kProcessingFailed,
                      "SetEcStatus() failed to disable AEC") != 0) {
      return -1;
    }
    if (near().echo_cancellation()->is_enabled()) {
      report_.Warn(kProcessingFailed, "SetEcStatus() disable AEC before enabling AECM");
    }
  }
  return report_.Check(near().echo_control_mobile()->Enable(enable), kProcessingFailed,
                       "SetEcStatus() failed to set AECM state");
}

int32_t ChEAudioProcessingImpl::GetEcStatus(bool* enabled, int32_t* mode) {
  if (!report_.Begin("GetEcStatus()", "GetEcStatus")) return -1;
  // Read once, so the flag and the mode describe the same canceller. The exact desktop mode is not
  // kept: one set with mode 2 reads back as 3.
  const bool desktop = desktop_canceller_selected_;
  *enabled = desktop ? near().echo_cancellation()->is_enabled()
                     : near().echo_control_mobile()->is_enabled();
  *mode = desktop ? 3 : kMobileMode;
  report_.Info("GetEcStatus() => enabled=%i, mode=%i", *enabled, *mode);
  return 0;
}

int32_t ChEAudioProcessingImpl::EnableDriftCompensation(bool enable) {
  ENGINE_LOG(kLogInfo) << "OrvanRTC::ChEAudioProcessingImpl::EnableDriftCompensation"
                       << ": "
                       << "enable"
                       << "=" << enable;
  // The answer is -1 whether the engine is initialized or not; the check only decides whether the
  // warning is given.
  if (report_.RequireInitialized("EnableDriftCompensation")) {
    report_.Warn(kProcessingFailed, "Drift compensation is not supported on this platform.");
  }
  return -1;
}

bool ChEAudioProcessingImpl::DriftCompensationEnabled() {
  ENGINE_LOG(kLogInfo) << "OrvanRTC::ChEAudioProcessingImpl::DriftCompensationEnabled"
                       << ": ";
  // False can mean that compensation is off or that the engine is not initialized.
  return report_.RequireInitialized("DriftCompensationEnabled") &&
         near().echo_cancellation()->is_drift_compensation_enabled();
}

int32_t ChEAudioProcessingImpl::SetDelayOffsetMs(int32_t offset) {
  report_.ApiCall("SetDelayOffsetMs(offset = %d)", offset);
  // The processing module's own result is returned, without a check that the engine is
  // initialized.
  return near().set_delay_offset_ms(offset);
}

int32_t ChEAudioProcessingImpl::DelayOffsetMs() {
  report_.ApiCall("DelayOffsetMs()");
  return near().delay_offset_ms();
}

int32_t ChEAudioProcessingImpl::SetAecDeviceParameters(int32_t magic_id, int32_t hw_apm,
                                                       int32_t delay_offset_ms) {
  return near().echo_cancellation()->set_magic_id(magic_id, hw_apm, delay_offset_ms);
}

int32_t ChEAudioProcessingImpl::EnableNlp(bool enable) {
  return near().echo_cancellation()->enable_nlp(enable);
}

int32_t ChEAudioProcessingImpl::EnableAutoDelayOffset(bool enable) {
  report_.ApiCall("EnableAutoDelayOffset(enable = %d)", enable);
  return near().echo_cancellation()->enable_auto_delay_offset(enable);
}

bool ChEAudioProcessingImpl::AutoDelayOffsetEnabled() {
  report_.ApiCall("AutoDelayOffsetEnabled()");
  return near().echo_cancellation()->is_auto_delay_offset_enabled();
}

int32_t ChEAudioProcessingImpl::SetAECMMode(int32_t route_mode, bool comfort_noise,
                                            int32_t magic_id) {
  report_.ApiCall("SetAECMMode(mode = %d)", route_mode);
  if (!report_.RequireInitialized("SetAecmMode")) return -1;
  EchoControlMobile* echo = near().echo_control_mobile();
  // The steps run in order and stop at the first failure. Settings made before it stay: if comfort
  // noise fails, the new routing mode remains.
  if (report_.Check(echo->set_routing_mode(route_mode), kProcessingFailed,
                    "SetAECMMode() failed to set AECM routing mode") != 0 ||
      report_.Check(echo->enable_comfort_noise(comfort_noise), kProcessingFailed,
                    "SetAECMMode() failed to set comfort noise state for AECM") != 0) {
    return -1;
  }
  return report_.Check(echo->set_magic_id(magic_id), kProcessingFailed,
                       "SetAECMMode() failed to set magic ID for near-end AECM");
}

int32_t ChEAudioProcessingImpl::SetEcMetricsStatus(bool enable) {
  report_.ApiCall("SetEcMetricsStatus(enable=%d)", enable);
  if (!report_.RequireInitialized("SetEcMetricsStatus")) return -1;
  EchoCancellation* echo = near().echo_cancellation();
  // Both are switched together because GetEcMetricsStatus accepts only equal states. If metrics
  // fail, delay logging is not touched; the caller's check sees just 0 or 1, not the module's
  // code.
  return report_.Check(echo->enable_metrics(enable) != 0 || echo->enable_delay_logging(enable) != 0,
                       kProcessingFailed, "SetEcMetricsStatus() unable to set EC metrics mode");
}

int32_t ChEAudioProcessingImpl::GetEcMetricsStatus(bool* enabled) {
  if (!report_.Begin("GetEcMetricsStatus(enabled=?)", "GetEcMetricsStatus")) return -1;
  EchoCancellation* echo = near().echo_cancellation();
  // Two different states have no single answer, so this counts as a failure and *enabled is not
  // written.
  if (report_.Check(echo->are_metrics_enabled() != echo->is_delay_logging_enabled(),
                    kProcessingFailed,
                    "GetEcMetricsStatus() delay logging and echo mode are not the same") != 0) {
    return -1;
  }
  *enabled = echo->are_metrics_enabled();
  report_.Info("GetEcMetricsStatus() => enabled=%d", *enabled);
  return 0;
}

int32_t ChEAudioProcessingImpl::GetEchoMetrics(int32_t* erl, int32_t* erle, int32_t* rerl,
                                               int32_t* a_nlp) {
  if (!report_.Begin("GetEchoMetrics(ERL=?, ERLE=?, RERL=?, A_NLP=?)", "GetEchoMetrics")) return -1;
  // Under mobile control the desktop canceller is off, so the call fails there and leaves the four
  // outputs unwritten.
  if (!near().echo_cancellation()->is_enabled()) {
    report_.Warn(kProcessingFailed, "GetEchoMetrics() AudioProcessingModule AEC is not enabled");
    return -1;
  }
  // Of each figure only the instant value is handed out.
  EchoCancellation::Metrics metrics;
  if (near().echo_cancellation()->GetMetrics(&metrics) != 0) {
    report_.Error("GetEchoMetrics(), AudioProcessingModule metrics error");
    return -1;
  }
  *erl = metrics.echo_return_loss.instant;
  *erle = metrics.echo_return_loss_enhancement.instant;
  *rerl = metrics.residual_echo_return_loss.instant;
  *a_nlp = metrics.a_nlp.instant;
  report_.Info("GetEchoMetrics() => ERL=%d, ERLE=%d, RERL=%d, A_NLP=%d", *erl, *erle, *rerl,
               *a_nlp);
  return 0;
}

int32_t ChEAudioProcessingImpl::GetEcDelayMetrics(int32_t* median, int32_t* std) {
  if (!report_.Begin("GetEcDelayMetrics(median=?, std=?)", "GetEcDelayMetrics")) return -1;
  if (!near().echo_cancellation()->is_enabled()) {
    report_.Warn(kProcessingFailed, "GetEcDelayMetrics() AudioProcessingModule AEC is not enabled");
    return -1;
  }
  float fraction = 0;
  // The figures come from delay logging, which SetEcMetricsStatus switches. The module writes the
  // median and the deviation straight into the caller's variables.
  if (near().echo_cancellation()->GetDelayMetrics(median, std, &fraction) != 0) {
    report_.Error("GetEcDelayMetrics(), AudioProcessingModule delay-logging error");
    return -1;
  }
  // The fraction has no output parameter and appears only in this log line, as does the delay
  // offset in use.
  report_.Info(
      "GetEcDelayMetrics() => delay_median=%d, delay_std=%d, delay_frac = %f, "
      "delay_offset=%d",
      *median, *std, static_cast<double>(fraction), near().delay_offset_ms());
  return 0;
}

}  // namespace OrvanRTC
