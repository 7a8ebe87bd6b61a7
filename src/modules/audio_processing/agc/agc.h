// Measures how far the loudness of speech is from what is wanted.
#ifndef MODULES_AUDIO_PROCESSING_AGC_AGC_H_
#define MODULES_AUDIO_PROCESSING_AGC_AGC_H_

#include <cstdint>

#include "modules/audio_processing/agc/histogram.h"
#include "modules/audio_processing/vad/voice_activity_detector.h"

namespace OrvanRTC {

// Virtual for the tests of the manager, which puts its decisions on this.
class Agc {
 public:
  Agc();
  virtual ~Agc() = default;

  // The share of samples at either end of the 16-bit range; length is above 0.
  virtual float AnalyzePreproc(const int16_t* audio, int32_t length);
  // 10 ms; 0.
  virtual int32_t Process(const int16_t* audio, int32_t length, int32_t sample_rate_hz);
  // True when enough speech was heard; `error` is then the gain in dB that is missing, and the
  // measurement begins anew.
  virtual bool GetRmsErrorDb(int32_t* error);
  virtual void Reset();

  virtual int32_t set_target_level_dbfs(int32_t level);  // -99..-1, else -1 is returned
  virtual int32_t target_level_dbfs() const { return target_level_dbfs_; }
  virtual float voice_probability() const { return vad_.last_voice_probability(); }

 private:
  double target_level_loudness_;
  int32_t target_level_dbfs_;
  Histogram histogram_;
  VoiceActivityDetector vad_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AGC_AGC_H_
