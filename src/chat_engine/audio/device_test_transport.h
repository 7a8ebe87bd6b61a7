// Takes the engine's place at the sound devices while they are tested.
#ifndef CHAT_ENGINE_AUDIO_DEVICE_TEST_TRANSPORT_H_
#define CHAT_ENGINE_AUDIO_DEVICE_TEST_TRANSPORT_H_

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "chat_engine/audio/capture_test_file.h"
#include "chat_engine/audio/engine_callbacks.h"
#include "chat_engine/file/audio_file.h"
#include "common/host_object.h"
#include "common/sample_queue.h"
#include "common_audio/audio_frame.h"
#include "common_audio/audio_level.h"
#include "common_audio/resampler/push_resampler.h"
#include "modules/audio_device/audio_device_defines.h"

namespace OrvanRTC {

// Host threads, one at a time, prepare what the device threads then do under the lock.
class DeviceTestTransport : public AudioTransport {
 public:
  explicit DeviceTestTransport(HostObject<JitterStatisticsCallback>* listener)
      : listener_(*listener) {}
  ~DeviceTestTransport() override { StopRecording(); }

  // The microphone's level, each time after one more block than the interval has.
  void SetReportInterval(int32_t interval_ms);
  void ReportLevels(bool report);

  // At most 10 s, as a coded file of 48000 bit/s. 0, or -1 when it cannot be opened.
  int32_t StartRecording(const char* file);
  // Writes the recording, which may take a while.
  bool StopRecording();  // false when the file is not whole

  // Plays in a loop. 0, or 1 when it cannot be opened.
  int32_t PlayMediaFile(const char* file);
  // Plays once. 0, or -1 when it cannot be opened.
  int32_t PlayCodedFile(const char* file, int32_t bit_rate);
  void StopFile();

  int32_t OnRecordedData(const void* samples, uint32_t samples_per_channel,
                         uint8_t bytes_per_sample, uint8_t channels, uint32_t sample_rate_hz,
                         uint32_t delay_ms, int32_t clock_drift, uint32_t current_mic_level,
                         bool key_pressed, uint32_t& new_mic_level) override;
  int32_t NeedMorePlayData(uint32_t samples_per_channel, uint8_t bytes_per_sample, uint8_t channels,
                           uint32_t sample_rate_hz, void* samples, uint32_t& samples_out) override;
  int32_t OnLoopbackData(const void*, uint32_t, uint8_t, uint8_t, uint32_t) override { return 0; }

 private:
  int32_t Record(const int16_t* samples, int32_t samples_per_channel, int32_t channels,
                 int32_t sample_rate_hz);
  bool MeasureLevel(const int16_t* samples, int32_t samples_per_channel, int32_t channels);

  HostObject<JitterStatisticsCallback>& listener_;
  std::mutex lock_;

  bool reports_levels_ = false;
  int32_t report_interval_ = 0;  // blocks
  int32_t blocks_ = 0;           // since the last report
  int32_t smoothed_level_ = 0;
  AudioLevel level_;
  AudioFrame frame_;

  bool is_recording_ = false;       // when not, the host's thread has the rest to itself
  std::vector<int16_t> recording_;  // mono at 32 kHz
  std::optional<PushResampler> recording_resampler_;  // a new one each time
  std::unique_ptr<AudioFileWriter> writer_;

  std::unique_ptr<AudioFileReader> coded_file_;  // null: the other one plays, if there is one
  SampleQueue decoded_;
  PushResampler playout_resampler_;
  CaptureTestFile media_file_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_DEVICE_TEST_TRANSPORT_H_
