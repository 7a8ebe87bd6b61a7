// The engine's side of a sound device: a transport that plays a tone and keeps what it hears.
#ifndef TESTS_MODULES_AUDIO_DEVICE_WIN_DEVICE_CALL_H_
#define TESTS_MODULES_AUDIO_DEVICE_WIN_DEVICE_CALL_H_

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "modules/audio_device/audio_device_buffer.h"
#include "modules/audio_device/audio_device_generic.h"
#include "system_wrappers/sleep.h"

namespace OrvanRTC {

struct RecordedBlocks {
  // Of the last one:
  uint32_t frames = 0;
  uint32_t rate = 0;
  uint32_t mic_level = 0;
  // Of all:
  uint32_t first_mic_level = 0;
  bool key = false;
};

class TestTransport final : public AudioTransport {
 public:
  int32_t OnRecordedData(const void* samples, uint32_t samples_per_channel, uint8_t,
                         uint8_t channels, uint32_t sample_rate_hz, uint32_t, int32_t,
                         uint32_t mic_level, bool key_pressed, uint32_t& new_mic_level) override {
    const auto* first = static_cast<const int16_t*>(samples);
    std::lock_guard guard(lock_);
    recorded_.insert(recorded_.end(), first, first + samples_per_channel * channels);
    blocks_.frames = samples_per_channel;
    blocks_.rate = sample_rate_hz;
    blocks_.mic_level = mic_level;
    if (recorded_blocks == 0) blocks_.first_mic_level = mic_level;
    blocks_.key = blocks_.key || key_pressed;
    new_mic_level = wanted_mic_level.exchange(0);
    ++recorded_blocks;
    return 0;
  }

  int32_t NeedMorePlayData(uint32_t samples_per_channel, uint8_t, uint8_t channels,
                           uint32_t sample_rate_hz, void* samples, uint32_t& samples_out) override {
    auto* out = static_cast<int16_t*>(samples);
    for (uint32_t i = 0; i < samples_per_channel; ++i, ++played_frames_) {
      const double phase = 2 * M_PI * 1000 * played_frames_ / sample_rate_hz;
      const auto value = static_cast<int16_t>(std::lrint(10000 * std::sin(phase)));
      std::fill_n(out + i * channels, channels, value);
    }
    samples_out = samples_per_channel;
    ++played_blocks;
    return 0;
  }

  int32_t OnLoopbackData(const void* samples, uint32_t samples_per_channel, uint8_t,
                         uint8_t channels, uint32_t) override {
    const auto* first = static_cast<const int16_t*>(samples);
    std::lock_guard guard(lock_);
    loopback_.insert(loopback_.end(), first, first + samples_per_channel * channels);
    return 0;
  }

  // What was recorded since the last call.
  std::vector<int16_t> Take() {
    std::lock_guard guard(lock_);
    return std::exchange(recorded_, {});
  }
  std::vector<int16_t> TakeLoopback() {
    std::lock_guard guard(lock_);
    return std::exchange(loopback_, {});
  }
  RecordedBlocks Blocks() {
    std::lock_guard guard(lock_);
    return blocks_;
  }

  std::atomic<int> recorded_blocks = 0;
  std::atomic<int> played_blocks = 0;
  std::atomic<uint32_t> wanted_mic_level = 0;

 private:
  std::mutex lock_;  // guards the next three
  std::vector<int16_t> recorded_;
  std::vector<int16_t> loopback_;
  RecordedBlocks blocks_;
  int64_t played_frames_ = 0;  // playout thread
};

// A device as the module holds it.
template <typename Device>
class DeviceCall {
 public:
  DeviceCall() : device(Device::Create(Tracer{kModuleAudioDevice})) {
    buffer->RegisterAudioCallback(&transport);
    device->AttachAudioBuffer(buffer);
    device->Init();
    device->SetPlayoutDevice(kDefaultDevice);
    device->SetRecordingDevice(kDefaultDevice);
  }
  ~DeviceCall() {
    device->Terminate();
    buffer->RegisterAudioCallback(nullptr);
  }

  int32_t StartPlayout() { return device->InitPlayout() == 0 ? device->StartPlayout() : -2; }
  int32_t StartRecording() { return device->InitRecording() == 0 ? device->StartRecording() : -2; }

  // False when the blocks do not come within 20 seconds.
  static bool WaitFor(const std::atomic<int>& blocks, int count) {
    for (int i = 0; i < 4000 && blocks < count; ++i) SleepMs(5);
    return blocks >= count;
  }

  TestTransport transport;
  const std::shared_ptr<AudioDeviceBuffer> buffer = std::make_shared<AudioDeviceBuffer>();
  const std::shared_ptr<Device> device;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_DEVICE_WIN_DEVICE_CALL_H_
