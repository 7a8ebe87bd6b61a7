// Comfort noise with the colour of the background that was heard, made without the sender's help.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_BACKGROUND_GENERATOR_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_BACKGROUND_GENERATOR_H_

#include <cstdint>
#include <memory>

namespace OrvanRTC {

class AudioMultiVector;
class SyncBuffer;

class BackgroundGenerator {
 public:
  BackgroundGenerator();
  ~BackgroundGenerator();

  int Init();
  // The next noise is faded into the end of the sync buffer.
  void Reset();
  void SetFade(bool fade);
  // PostDecodeVad::activity_class() of the block that Analyze gets next.
  void SetVoiceClass(int voice_class);

  int Analyze(const int16_t* samples, int count, int sample_rate_hz);
  // Replaces output by noise; 0, or -1 when a vector is missing.
  int GenerateNoise(int requested_samples, int overlap_length, AudioMultiVector* output,
                    SyncBuffer* sync_buffer);
  // Adds noise to what output holds.
  int AddNoise(int requested_samples, int overlap_length, AudioMultiVector* output,
               SyncBuffer* sync_buffer);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_BACKGROUND_GENERATOR_H_
