// The gain control that the module hands out. It keeps the microphone level, which the host sets
// before a block and reads after it, for the adaptive manager to change in between.
#include <atomic>

#include "modules/audio_processing/component_factories.h"

namespace OrvanRTC {
namespace {

class GainControlWrapper final : public GainControlWithVolume {
 public:
  explicit GainControlWrapper(GainControl* gain_control) : gain_control_(gain_control) {}

  int32_t set_stream_analog_level(int32_t level) override {
    volume_ = level;
    return gain_control_->set_stream_analog_level(level);
  }
  int32_t stream_analog_level() override { return volume_; }

  // The manager sets a mode on the component alone: the host reads back its own.
  int32_t set_mode(int32_t mode) override {
    mode_ = mode;
    return gain_control_->set_mode(mode);
  }
  int32_t mode() const override { return mode_; }

  int32_t Enable(bool enable) override { return gain_control_->Enable(enable); }
  bool is_enabled() const override { return gain_control_->is_enabled(); }
  int32_t set_target_level_dbfs(int32_t level) override {
    return gain_control_->set_target_level_dbfs(level);
  }
  int32_t target_level_dbfs() const override { return gain_control_->target_level_dbfs(); }
  int32_t set_compression_gain_db(int32_t gain) override {
    return gain_control_->set_compression_gain_db(gain);
  }
  int32_t compression_gain_db() const override { return gain_control_->compression_gain_db(); }
  int32_t enable_limiter(bool enable) override { return gain_control_->enable_limiter(enable); }
  bool is_limiter_enabled() const override { return gain_control_->is_limiter_enabled(); }
  int32_t set_analog_level_limits(int32_t minimum, int32_t maximum) override {
    return gain_control_->set_analog_level_limits(minimum, maximum);
  }
  int32_t analog_level_minimum() const override { return gain_control_->analog_level_minimum(); }
  int32_t analog_level_maximum() const override { return gain_control_->analog_level_maximum(); }
  bool stream_is_saturated() const override { return gain_control_->stream_is_saturated(); }

  void SetMicVolume(int32_t level) override { volume_ = level; }
  int32_t GetMicVolume() override { return volume_; }

 private:
  GainControl* const gain_control_;
  std::atomic<int32_t> volume_ = 0;
  std::atomic<int32_t> mode_ = kFixedDigital;
};

}  // namespace

std::unique_ptr<GainControlWithVolume> CreateGainControlWrapper(GainControl* gain_control) {
  return std::make_unique<GainControlWrapper>(gain_control);
}

}  // namespace OrvanRTC
