// Plays decoded audio, smoothly after concealment and comfort noise.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_NORMAL_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_NORMAL_H_

#include <cstdint>

#include "modules/audio_coding/jitter_buffer/audio_multi_vector.h"
#include "modules/audio_coding/jitter_buffer/operations.h"

namespace OrvanRTC {

class BackgroundNoise;
class DecoderDatabase;
class Expand;

class Normal {
 public:
  Normal(int fs_hz, DecoderDatabase* decoder_database, const BackgroundNoise& background_noise,
         Expand* expand);

  // length counts the samples of all channels and is returned; output must be empty.
  int Process(const int16_t* decoded, int length, Modes last_mode, int16_t* external_mute_factors,
              AudioMultiVector* output);
  // After concealment the level rises for a while, also through samples that are stretched instead.
  void ContinueRamp(int16_t* decoded, int length, int channels,
                    int16_t* external_mute_factors) const;

 private:
  void JoinToConcealment(int16_t* external_mute_factors, AudioMultiVector* output);
  // Q14, below unity when the audio is louder than the background.
  int MuteFactor(const int16_t* samples, int length, int channel) const;
  // Fades from the given samples (silence without) into the output.
  void FadeIn(const int16_t* from, int16_t* samples, int length) const;

  const int fs_hz_;
  const int fs_mult_;
  DecoderDatabase* const decoder_database_;
  const BackgroundNoise& background_noise_;
  Expand* const expand_;
  AudioMultiVector expanded_;  // a work area, kept so that nothing is allocated
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_NORMAL_H_
