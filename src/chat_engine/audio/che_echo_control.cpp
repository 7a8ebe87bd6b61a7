// The echo part of the processing settings: one of two cancellers, and its figures.
#include "chat_engine/audio/che_audio_processing_impl.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kInvalidArgument = 8005;
constexpr int32_t kMobileMode = 4;

}  // namespace

int32_t ChEAudioProcessingImpl::SetEcStatus(bool enable, int32_t mode) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetEcStatus(enable=%d, mode=%d)", enable, mode);
  if (!shared_.statistics().RequireInitialized("SetEcStatus")) return -1;
  if (mode < 0 || mode > kMobileMode) {
    shared_.statistics().SetLastError(kInvalidArgument, kTraceError,
                                      "SetEcStatus() invalid EC mode");
    return -1;
  }
  const bool desktop = mode == 0 ? desktop_canceller_selected_.load() : mode != kMobileMode;
  const int32_t result =
      desktop ? SwitchDesktopCanceller(enable, mode) : SwitchMobileControl(enable);
  if (result == 0) desktop_canceller_selected_ = desktop;
  return result;
}

int32_t ChEAudioProcessingImpl::SwitchDesktopCanceller(bool enable, int32_t mode) {
  EchoCancellation* echo = near().echo_cancellation();
  if (enable) {
    if (Check(near().echo_control_mobile()->Enable(false),
              "SetEcStatus() failed to disable AECM") != 0) {
      return -1;
    }
    if (near().echo_control_mobile()->is_enabled()) {
      Warn("SetEcStatus() disable AECM before enabling AEC");
    }
  }
  if (Check(echo->Enable(enable), "SetEcStatus() failed to set AEC state") != 0) return -1;
  return mode == 2 ? Check(echo->set_suppression_level(2),
                           "SetEcStatus() failed to set aggressiveness to high")
                   : Check(echo->set_suppression_level(1),
                           "SetEcStatus() failed to set aggressiveness to moderate");
}

int32_t ChEAudioProcessingImpl::SwitchMobileControl(bool enable) {
  if (enable) {
    if (Check(near().echo_cancellation()->Enable(false), "SetEcStatus() failed to disable AEC") !=
        0) {
      return -1;
    }
    if (near().echo_cancellation()->is_enabled()) {
      Warn("SetEcStatus() disable AEC before enabling AECM");
    }
  }
  return Check(near().echo_control_mobile()->Enable(enable),
               "SetEcStatus() failed to set AECM state");
}

int32_t ChEAudioProcessingImpl::GetEcStatus(bool* enabled, int32_t* mode) {
  if (!Begin("GetEcStatus()", "GetEcStatus")) return -1;
  const bool desktop = desktop_canceller_selected_;
  *enabled = desktop ? near().echo_cancellation()->is_enabled()
                     : near().echo_control_mobile()->is_enabled();
  *mode = desktop ? 3 : kMobileMode;
  Trace::Add(kTraceInfo, kModuleAudioEngine, shared_.instance_id(),
             "GetEcStatus() => enabled=%i, mode=%i", *enabled, *mode);
  return 0;
}

int32_t ChEAudioProcessingImpl::EnableDriftCompensation(bool enable) {
  ENGINE_LOG(kLogInfo) << "OrvanRTC::ChEAudioProcessingImpl::EnableDriftCompensation"
                       << ": "
                       << "enable"
                       << "=" << enable;
  if (shared_.statistics().RequireInitialized("EnableDriftCompensation")) {
    Warn("Drift compensation is not supported on this platform.");
  }
  return -1;
}

bool ChEAudioProcessingImpl::DriftCompensationEnabled() {
  ENGINE_LOG(kLogInfo) << "OrvanRTC::ChEAudioProcessingImpl::DriftCompensationEnabled"
                       << ": ";
  return shared_.statistics().RequireInitialized("DriftCompensationEnabled") &&
         near().echo_cancellation()->is_drift_compensation_enabled();
}

int32_t ChEAudioProcessingImpl::SetDelayOffsetMs(int32_t offset) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetDelayOffsetMs(offset = %d)", offset);
  return near().set_delay_offset_ms(offset);
}

int32_t ChEAudioProcessingImpl::DelayOffsetMs() {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(), "DelayOffsetMs()");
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
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "EnableAutoDelayOffset(enable = %d)", enable);
  return near().echo_cancellation()->enable_auto_delay_offset(enable);
}

bool ChEAudioProcessingImpl::AutoDelayOffsetEnabled() {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(), "AutoDelayOffsetEnabled()");
  return near().echo_cancellation()->is_auto_delay_offset_enabled();
}

int32_t ChEAudioProcessingImpl::SetAECMMode(int32_t route_mode, bool comfort_noise,
                                            int32_t magic_id) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(), "SetAECMMode(mode = %d)",
             route_mode);
  if (!shared_.statistics().RequireInitialized("SetAecmMode")) return -1;
  EchoControlMobile* echo = near().echo_control_mobile();
  if (Check(echo->set_routing_mode(route_mode), "SetAECMMode() failed to set AECM routing mode") !=
          0 ||
      Check(echo->enable_comfort_noise(comfort_noise),
            "SetAECMMode() failed to set comfort noise state for AECM") != 0) {
    return -1;
  }
  return Check(echo->set_magic_id(magic_id),
               "SetAECMMode() failed to set magic ID for near-end AECM");
}

int32_t ChEAudioProcessingImpl::SetEcMetricsStatus(bool enable) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, shared_.instance_id(),
             "SetEcMetricsStatus(enable=%d)", enable);
  if (!shared_.statistics().RequireInitialized("SetEcMetricsStatus")) return -1;
  EchoCancellation* echo = near().echo_cancellation();
  return Check(echo->enable_metrics(enable) != 0 || echo->enable_delay_logging(enable) != 0,
               "SetEcMetricsStatus() unable to set EC metrics mode");
}

int32_t ChEAudioProcessingImpl::GetEcMetricsStatus(bool* enabled) {
  if (!Begin("GetEcMetricsStatus(enabled=?)", "GetEcMetricsStatus")) return -1;
  EchoCancellation* echo = near().echo_cancellation();
  if (Check(echo->are_metrics_enabled() != echo->is_delay_logging_enabled(),
            "GetEcMetricsStatus() delay logging and echo mode are not the same") != 0) {
    return -1;
  }
  *enabled = echo->are_metrics_enabled();
  Trace::Add(kTraceInfo, kModuleAudioEngine, shared_.instance_id(),
             "GetEcMetricsStatus() => enabled=%d", *enabled);
  return 0;
}

int32_t ChEAudioProcessingImpl::GetEchoMetrics(int32_t* erl, int32_t* erle, int32_t* rerl,
                                               int32_t* a_nlp) {
  if (!Begin("GetEchoMetrics(ERL=?, ERLE=?, RERL=?, A_NLP=?)", "GetEchoMetrics")) return -1;
  if (!near().echo_cancellation()->is_enabled()) {
    Warn("GetEchoMetrics() AudioProcessingModule AEC is not enabled");
    return -1;
  }
  EchoCancellation::Metrics metrics;
  if (near().echo_cancellation()->GetMetrics(&metrics) != 0) {
    Trace::Add(kTraceError, kModuleAudioEngine, shared_.instance_id(),
               "GetEchoMetrics(), AudioProcessingModule metrics error");
    return -1;
  }
  *erl = metrics.echo_return_loss.instant;
  *erle = metrics.echo_return_loss_enhancement.instant;
  *rerl = metrics.residual_echo_return_loss.instant;
  *a_nlp = metrics.a_nlp.instant;
  Trace::Add(kTraceInfo, kModuleAudioEngine, shared_.instance_id(),
             "GetEchoMetrics() => ERL=%d, ERLE=%d, RERL=%d, A_NLP=%d", *erl, *erle, *rerl, *a_nlp);
  return 0;
}

int32_t ChEAudioProcessingImpl::GetEcDelayMetrics(int32_t* median, int32_t* std) {
  if (!Begin("GetEcDelayMetrics(median=?, std=?)", "GetEcDelayMetrics")) return -1;
  if (!near().echo_cancellation()->is_enabled()) {
    Warn("GetEcDelayMetrics() AudioProcessingModule AEC is not enabled");
    return -1;
  }
  float fraction = 0;
  if (near().echo_cancellation()->GetDelayMetrics(median, std, &fraction) != 0) {
    Trace::Add(kTraceError, kModuleAudioEngine, shared_.instance_id(),
               "GetEcDelayMetrics(), AudioProcessingModule delay-logging error");
    return -1;
  }
  Trace::Add(kTraceInfo, kModuleAudioEngine, shared_.instance_id(),
             "GetEcDelayMetrics() => delay_median=%d, delay_std=%d, delay_frac = %f, "
             "delay_offset=%d",
             *median, *std, static_cast<double>(fraction), near().delay_offset_ms());
  return 0;
}

}  // namespace OrvanRTC
