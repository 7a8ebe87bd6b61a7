/*
 * Checks which settings and stream values the echo cancellation component insists on, and when it
 * hands out its figures. The tests set fields of the fixture's context_ by hand, call Capture() or
 * a getter on echo_, and compare the code that comes back. Each test is one long sequence on one
 * component, so what an earlier line switched on still counts further down.
 */
#include "../echo_component_test.h"

namespace OrvanRTC {
namespace {

// Only is_enabled() matters: while it answers true, the other control's Enable(true) is refused.
class MobileThatIsOn final : public EchoControlMobile {
 public:
  int32_t Enable(bool) override { return 0; }
  bool is_enabled() const override { return true; }
  int32_t set_routing_mode(int32_t) override { return 0; }
  int32_t enable_comfort_noise(bool) override { return 0; }
  bool is_comfort_noise_enabled() const override { return false; }
  int32_t set_magic_id(int32_t) override { return 0; }
  int32_t status() const override { return 0; }
  int32_t extra_suppression_level() const override { return 0; }
  int32_t SetEchoPath(const void*, size_t) override { return 0; }
  int32_t GetEchoPath(void*, size_t) const override { return 0; }
};

using EchoCancellationImplTest =
    EchoComponentTest<EchoCancellationComponent, CreateEchoCancellation>;

TEST_F(EchoCancellationImplTest, NeedsWhatItIsNotGiven) {
  EXPECT_EQ(Capture(), 0);  // disabled
  MobileThatIsOn mobile;
  context_.echo_control_mobile = &mobile;
  EXPECT_EQ(echo_->Enable(true), kApmBadParameterError);
  EXPECT_FALSE(echo_->is_enabled());
  // The object is local to the test, so the context must let go of it; it also ends the refusal.
  context_.echo_control_mobile = nullptr;
  ASSERT_EQ(echo_->Enable(true), 0);

  EXPECT_EQ(Capture(), kApmStreamParameterNotSetError);
  context_.was_stream_delay_set = true;
  EXPECT_EQ(Capture(), 0);
  context_.stream_delay_ms = 700;  // a warning, which is passed over
  EXPECT_EQ(Capture(), 0);
  EXPECT_EQ(echo_->enable_drift_compensation(true), 0);
  EXPECT_EQ(Capture(), kApmStreamParameterNotSetError);
  echo_->set_stream_drift_samples(2);
  EXPECT_EQ(Capture(), 0);
  // One drift figure serves one capture; without a new one the next fails.
  EXPECT_EQ(Capture(), kApmStreamParameterNotSetError);
}

TEST_F(EchoCancellationImplTest, AnswersWithFiguresOnlyWhileItHasThem) {
  EchoCancellation::Metrics metrics;
  int32_t a, b, c, d;
  float poor;
  EXPECT_EQ(echo_->GetMetrics(nullptr), kApmNullPointerError);
  EXPECT_EQ(echo_->GetMetrics(&metrics), kApmNotEnabledError);
  EXPECT_EQ(echo_->GetDelayMetrics(&a, &b, &poor), kApmNotEnabledError);
  EXPECT_EQ(echo_->effective_delay_offset_ms(), 0);
  EXPECT_EQ(echo_->aec_core(), nullptr);

  ASSERT_EQ(echo_->Enable(true), 0);
  EXPECT_EQ(echo_->GetMetrics(&metrics), kApmNotEnabledError);
  EXPECT_EQ(echo_->GetEchoQuality(&a, &b, &c, &d), kApmNotEnabledError);
  // The outputs are written even though the call fails.
  EXPECT_EQ(a, -1);
  EXPECT_EQ(echo_->enable_delay_logging(false), 0);
  EXPECT_EQ(echo_->enable_metrics(true), 0);
  EXPECT_EQ(echo_->GetDelayMetrics(&a, &b, &poor), kApmNotEnabledError);
  EXPECT_EQ(echo_->enable_auto_delay_offset(true), 0);  // needs the log
  EXPECT_EQ(echo_->GetMetrics(&metrics), 0);
  EXPECT_EQ(metrics.echo_return_loss.average, -100);
  // The log was set to off above; the automatic offset brings it along.
  EXPECT_EQ(echo_->GetDelayMetrics(&a, &b, &poor), 0);
  EXPECT_EQ(echo_->GetEchoQuality(&a, &b, &c, &d), 0);
  EXPECT_EQ(a, -100);
  context_.delay_offset_ms = 30;
  EXPECT_EQ(echo_->effective_delay_offset_ms(), 30);
  EXPECT_NE(echo_->aec_core(), nullptr);

  // A refused value leaves the setting as it was: level 1 and 48000 Hz stay.
  EXPECT_EQ(echo_->set_suppression_level(3), kApmBadParameterError);
  EXPECT_EQ(echo_->suppression_level(), 1);
  EXPECT_EQ(echo_->set_device_sample_rate_hz(7999), kApmBadParameterError);
  EXPECT_EQ(echo_->device_sample_rate_hz(), 48000);
}

}  // namespace
}  // namespace OrvanRTC
