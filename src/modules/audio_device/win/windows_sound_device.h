// What the devices over Core Audio and over the wave calls have in common.
#ifndef MODULES_AUDIO_DEVICE_WIN_WINDOWS_SOUND_DEVICE_H_
#define MODULES_AUDIO_DEVICE_WIN_WINDOWS_SOUND_DEVICE_H_

#include <atomic>
#include <memory>

#include "modules/audio_device/audio_device_generic.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// What the device's threads measure and report. A thread may outlive its device and keeps this.
struct SoundStatus {
  // After each recorded block: time is measured by the system's counter.
  void AddRecordingTime(int64_t time);

  std::atomic<int32_t> playout_delay_ms = 0;
  std::atomic<int32_t> recording_delay_ms = 0;
  std::atomic<int64_t> playout_time = 0;  // spent in callbacks since the last recorded block
  std::atomic<float> cpu_load = 0;        // share of real time that goes to callbacks
  std::atomic<bool> playout_error = false;
  std::atomic<bool> recording_error = false;
};

class WindowsSoundDevice : public AudioDeviceGeneric {
 public:
  bool Initialized() const override { return initialized_; }

  int32_t SetAGC(bool enable) override;
  bool AGC() const override { return agc_; }
  int32_t StereoPlayoutIsAvailable(bool* available) override;
  int32_t StereoRecordingIsAvailable(bool* available) override;
  int32_t SetPlayoutBuffer(BufferType type, uint16_t size_ms) override;
  int32_t PlayoutBuffer(BufferType* type, uint16_t* size_ms) const override;
  int32_t PlayoutDelay(uint16_t* delay_ms) const override;
  int32_t RecordingDelay(uint16_t* delay_ms) const override;
  int32_t CPULoad(uint16_t* load) const override;

  bool PlayoutError() const override { return status_->playout_error; }
  bool RecordingError() const override { return status_->recording_error; }
  void ClearPlayoutError() override { status_->playout_error = false; }
  void ClearRecordingError() override { status_->recording_error = false; }

 protected:
  explicit WindowsSoundDevice(Tracer trace) : trace_(trace) {}

  // What PlayoutBuffer answers while the device adapts it.
  virtual uint16_t AdaptedBufferMs() const = 0;
  uint16_t FixedBufferMs() const {  // 0: the device adapts it
    return buffer_type_ == kFixedBufferSize ? fixed_buffer_ms_.load() : 0;
  }

  const Tracer trace_;
  std::atomic<bool> initialized_ = false;
  const std::shared_ptr<SoundStatus> status_ = std::make_shared<SoundStatus>();

 private:
  std::atomic<bool> agc_ = false;
  std::atomic<BufferType> buffer_type_ = kAdaptiveBufferSize;
  std::atomic<uint16_t> fixed_buffer_ms_ = 80;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_WINDOWS_SOUND_DEVICE_H_
