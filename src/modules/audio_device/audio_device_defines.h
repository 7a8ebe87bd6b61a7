// What the audio device module, its devices and the audio engine hand to each other.
#ifndef MODULES_AUDIO_DEVICE_AUDIO_DEVICE_DEFINES_H_
#define MODULES_AUDIO_DEVICE_AUDIO_DEVICE_DEFINES_H_

#include <chat_engine/audio_events.h>

#include <cstdint>

namespace OrvanRTC {

// Bytes of a device's name or id text, with its terminating zero; UTF-8.
constexpr int kDeviceTextSize = 128;

// 10 ms of 16-bit stereo at 96 kHz: the largest block that devices and engine exchange.
constexpr uint32_t kMaxDeviceBlockBytes = 3840;

enum AudioLayer : int32_t {
  kPlatformDefaultAudio = 0,
  kWindowsWaveAudio = 1,
  kWindowsCoreAudio = 2,
  kLinuxAlsaAudio = 3,
  kDummyAudio = 5,
};

// Selects a device by its role instead of an index.
enum WindowsDeviceType : int32_t {
  kDefaultCommunicationDevice = -1,
  kDefaultDevice = -2,
};

enum BufferType : int32_t {
  kFixedBufferSize = 0,     // the playout threshold is given in milliseconds
  kAdaptiveBufferSize = 1,  // the device adapts it
};

enum ChannelType : int32_t {
  kChannelLeft = 0,
  kChannelRight = 1,
  kChannelBoth = 2,
};

enum AudioDeviceErrorCode : int32_t {
  kRecordingError = 0,
  kPlayoutError = 1,
};

enum AudioDeviceWarningCode : int32_t {
  kRecordingWarning = 2,
  kPlayoutWarning = 3,
};

// Hears about devices once a second, from the module's process thread.
class AudioDeviceObserver {
 public:
  virtual void OnErrorIsReported(int32_t code) = 0;
  virtual void OnWarningIsReported(int32_t code) = 0;
  virtual void OnDeviceChange() = 0;
  virtual void OnDataSourceChange(int32_t source) = 0;
  virtual ~AudioDeviceObserver() = default;
  virtual void OnReportsDone() {}  // each time, also without any report
};

// Takes recorded blocks and gives playout blocks, on the device's threads. Samples are interleaved
// 16-bit; bytes_per_sample covers one sample of all channels.
class AudioTransport {
 public:
  // delay_ms: of playout and recording together. new_mic_level (0..255) is 0 when the microphone's
  // level is to stay. -1 on failure.
  virtual int32_t OnRecordedData(const void* samples, uint32_t samples_per_channel,
                                 uint8_t bytes_per_sample, uint8_t channels,
                                 uint32_t sample_rate_hz, uint32_t delay_ms, int32_t clock_drift,
                                 uint32_t current_mic_level, bool key_pressed,
                                 uint32_t& new_mic_level) = 0;

  // samples_out: per channel. 0 on success.
  virtual int32_t NeedMorePlayData(uint32_t samples_per_channel, uint8_t bytes_per_sample,
                                   uint8_t channels, uint32_t sample_rate_hz, void* samples,
                                   uint32_t& samples_out) = 0;

  // What the system plays, when loopback runs.
  virtual int32_t OnLoopbackData(const void* samples, uint32_t samples_per_channel,
                                 uint8_t bytes_per_sample, uint8_t channels,
                                 uint32_t sample_rate_hz) = 0;
  virtual ~AudioTransport() = default;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_AUDIO_DEVICE_DEFINES_H_
