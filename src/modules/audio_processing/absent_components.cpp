// Stand-ins for components that are not built yet: their setters answer 0 and they leave the sound
// as it is. Whoever adds a component deletes its section here.
#include "modules/audio_processing/component_factories.h"

namespace OrvanRTC {
namespace {

// Answers the handle methods for a component that has no state. It asks for 0 handles and creates
// none, so there is nothing to initialise, configure or destroy. Deriving from Base lets callers
// hold it like a real component.
template <typename Base>
class Absent : public Base {
 public:
  using Base::Base;

 protected:
  void* CreateHandle() override { return nullptr; }
  int32_t InitializeHandle(void*) override { return 0; }
  int32_t ConfigureHandle(void*) override { return 0; }
  void DestroyHandle(void*) override {}
  int32_t num_handles_required() const override { return 0; }
  // There is no handle to ask for its last error, so the answer is fixed and does not depend on
  // the argument.
  int32_t GetHandleError(void*) const override { return kApmUnspecifiedError; }
};

}  // namespace

// --- aecm ----------------------------------------------------------------------------------------

namespace {
// Settings are accepted but not kept: after enable_comfort_noise(true), which answers 0,
// is_comfort_noise_enabled still says false.
class AbsentEchoControlMobile final : public Absent<EchoControlMobileComponent> {
 public:
  using Absent::Absent;
  int32_t set_routing_mode(int32_t) override { return 0; }
  int32_t enable_comfort_noise(bool) override { return 0; }
  bool is_comfort_noise_enabled() const override { return false; }
  int32_t set_magic_id(int32_t) override { return 0; }
  int32_t status() const override { return 0; }
  int32_t extra_suppression_level() const override { return 0; }
  int32_t SetEchoPath(const void*, size_t) override { return 0; }
  // Answers an error because the caller's buffer stays unwritten; with 0 its old content would
  // pass for an echo path.
  int32_t GetEchoPath(void*, size_t) const override { return kApmNotEnabledError; }
  int32_t ProcessRenderAudio(AudioBuffer*) override { return 0; }
  int32_t ProcessCaptureAudio(AudioBuffer*) override { return 0; }
};
}  // namespace

// The context goes through the inherited constructors to the component's base. The caller owns the
// result and sees only the base type.
std::unique_ptr<EchoControlMobileComponent> CreateEchoControlMobile(ProcessingContext* context) {
  return std::make_unique<AbsentEchoControlMobile>(context);
}

// --- ed ------------------------------------------------------------------------------------------

namespace {
class AbsentExceptionDetection final : public Absent<ExceptionDetectionComponent> {
 public:
  using Absent::Absent;
  int32_t set_device_sample_rate_hz(int32_t) override { return 0; }
  // A fixed rate, whatever set_device_sample_rate_hz was given.
  int32_t device_sample_rate_hz() const override { return 48000; }
  int32_t set_metrics_status(bool) override { return 0; }
  bool metrics_status() const override { return false; }
  int32_t set_delay_logging_status(bool) override { return 0; }
  bool delay_logging_status() const override { return false; }
  int32_t set_detection_mode(int32_t, int32_t) override { return 0; }
  int32_t loudness_overlap_percent() const override { return 0; }
  // None of the three outputs is written, so the caller must look at the result before using them.
  int32_t GetDelayMetrics(int32_t*, int32_t*, float*) override { return kApmNotEnabledError; }
  int32_t enable_howling_control(bool) override { return 0; }
  int32_t howling_state() override { return 0; }
  // The float is left as it was; false tells the caller that it holds no value.
  bool howling_event(float*) override { return false; }
  int32_t add_history_flag(int32_t) override { return 0; }
  bool tone_detected() const override { return false; }
  // Null, as no core exists: whoever asks for it must check before use.
  void* core_handle() const override { return nullptr; }
  int32_t ProcessRenderAudio(AudioBuffer*) override { return 0; }
  int32_t ProcessCaptureAudio(AudioBuffer*, float) override { return 0; }
};
}  // namespace

std::unique_ptr<ExceptionDetectionComponent> CreateExceptionDetection(ProcessingContext* context) {
  return std::make_unique<AbsentExceptionDetection>(context);
}

}  // namespace OrvanRTC
