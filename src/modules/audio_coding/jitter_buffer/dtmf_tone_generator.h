// The pair of tones of a telephone key.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_DTMF_TONE_GENERATOR_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_DTMF_TONE_GENERATOR_H_

#include <cstdint>

namespace OrvanRTC {

class AudioMultiVector;

class DtmfToneGenerator {
 public:
  enum Result { kNotInitialized = -1, kParameterError = -2, kMultiChannelsNotSupported = -3 };

  int Init(int sample_rate_hz, int event, int attenuation_db);
  void Reset() { initialized_ = false; }
  // Returns num_samples, or a Result.
  int Generate(int num_samples, AudioMultiVector* output);
  bool initialized() const { return initialized_; }

 private:
  bool initialized_ = false;
  int low_coefficient_ = 0;
  int high_coefficient_ = 0;
  int amplitude_ = 0;
  int16_t low_history_[2] = {};
  int16_t high_history_[2] = {};
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_DTMF_TONE_GENERATOR_H_
