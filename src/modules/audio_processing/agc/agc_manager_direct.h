// Brings captured speech to one loudness with the microphone's level and a digital gain.
#ifndef MODULES_AUDIO_PROCESSING_AGC_AGC_MANAGER_DIRECT_H_
#define MODULES_AUDIO_PROCESSING_AGC_AGC_MANAGER_DIRECT_H_

#include <cstdint>
#include <memory>

#include "modules/audio_processing/agc/agc.h"
#include "modules/audio_processing/component_factories.h"

namespace OrvanRTC {

// Runs under the lock of the audio processing module. Levels are 0..255.
class AgcManagerDirect final : public AdaptiveGainManager {
 public:
  AgcManagerDirect(GainControl* gain_control, VolumeCallbacks* volume_callbacks,
                   int32_t startup_min_level, std::unique_ptr<Agc> agc = std::make_unique<Agc>());

  int32_t Initialize() override;  // only the first call does anything
  void SetCaptureMuted(bool muted) override;
  void AnalyzePreProcess(const int16_t* audio, int32_t num_channels,
                         int32_t samples_per_channel) override;
  void Process(const int16_t* audio, int32_t length, int32_t sample_rate_hz) override;
  float voice_probability() const override { return agc_->voice_probability(); }

 private:
  void CheckVolumeAndReset();
  void SetMaxLevel(int32_t level);
  void SetLevel(int32_t new_level);
  void UpdateGain();
  void UpdateCompressor();

  const std::unique_ptr<Agc> agc_;
  GainControl* const gain_control_;
  VolumeCallbacks* const volume_callbacks_;

  int32_t frames_since_clipped_;
  int32_t level_ = 0;  // believed to be in force
  int32_t max_level_;
  int32_t max_compression_gain_;
  int32_t target_compression_;     // dB, as the next two
  int32_t compression_;            // given to the gain control
  float compression_accumulator_;  // on its way to the target
  bool capture_muted_ = false;
  bool check_volume_on_next_process_ = true;
  bool startup_ = true;
  const int32_t startup_min_level_;
  bool initialized_ = false;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AGC_AGC_MANAGER_DIRECT_H_
