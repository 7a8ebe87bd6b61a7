// One captured 10 ms block on its way from the device to the encoder.
#ifndef CHAT_ENGINE_AUDIO_CAPTURE_PATH_H_
#define CHAT_ENGINE_AUDIO_CAPTURE_PATH_H_

#include <atomic>
#include <cstdint>

#include "chat_engine/audio/capture_test_file.h"
#include "chat_engine/audio/engine_callbacks.h"
#include "chat_engine/audio/shared_data.h"
#include "common/host_object.h"
#include "common_audio/audio_frame.h"
#include "common_audio/audio_level.h"
#include "common_audio/resampler/push_resampler.h"

namespace OrvanRTC {

// Everything but the settings belongs to the capture thread.
class CapturePath {
 public:
  CapturePath(ChESharedData* shared, HostObject<AudioEngineObserver>* observer)
      : shared_(*shared), observer_(*observer) {}

  // The device module's call; answers the new microphone level, 0 when it is to stay.
  uint32_t OnRecordedBlock(const int16_t* samples, uint32_t samples_per_channel, uint8_t channels,
                           uint32_t sample_rate_hz, uint32_t delay_ms, int32_t clock_drift,
                           uint32_t mic_level);

  // Counted by the engine base, published with the other figures of a processed block.
  struct Counters {
    std::atomic<int32_t> playout_calls{0};
    std::atomic<int32_t> framed{0};  // frames handed to the payload writer
    std::atomic<int32_t> silent_frames{0};
  };
  Counters& counters() { return counters_; }
  CaptureTestFile& test_file() { return test_file_; }
  AudioLevel& level() { return level_; }
  void SetDualChannelProcessing(bool enable) { dual_channel_ = enable; }
  void SetLevelReport(int32_t interval_blocks) { report_interval_ = interval_blocks; }
  void SuppressLevelReport(bool suppress) { suppress_report_ = suppress; }

 private:
  void DescribeExternalBlock(uint32_t samples_per_channel, uint8_t channels, uint32_t rate);
  bool ProcessCapturedAudio(const int16_t* samples, uint32_t samples_per_channel, uint8_t channels,
                            uint32_t rate, uint32_t delay_ms, int32_t drift, uint32_t mic_level,
                            uint32_t* new_mic_level);
  bool GenerateAudioFrame(const int16_t* samples, uint32_t samples_per_channel, uint8_t channels,
                          uint32_t rate);
  void ConfigureProcessing(uint32_t delay_ms, int32_t drift, int32_t level);
  void ReportLevel();
  void PublishStatistics();
  void CheckPace();
  int32_t EncodeAndSend();

  ChESharedData& shared_;
  HostObject<AudioEngineObserver>& observer_;
  CaptureTestFile test_file_;
  AudioLevel level_;
  Counters counters_;

  std::atomic<bool> dual_channel_{false};
  std::atomic<bool> suppress_report_{false};
  std::atomic<int32_t> report_interval_{-1};  // in blocks; -1: off

  AudioFrame frame_;  // the processed block; its level is measured with the next one
  PushResampler resampler_;
  uint32_t send_timestamp_ = 0;
  int32_t smoothed_level_ = 0;
  int32_t level_blocks_ = 0;
  int32_t last_proposed_level_ = 0;
  uint32_t last_device_level_ = 0;
  int32_t howling_state_ = 0;
  int32_t recorded_calls_ = 0;
  int32_t checked_calls_ = 0;
  int64_t checked_time_ms_ = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CAPTURE_PATH_H_
