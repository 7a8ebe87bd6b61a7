// Voice detection on decoded audio.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_POST_DECODE_VAD_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_POST_DECODE_VAD_H_

#include <cstdint>

#include "modules/audio_coding/codecs/audio_decoder.h"

namespace OrvanRTC {

struct VadInst;

class PostDecodeVad {
 public:
  enum ActivityClass { kNormalSpeech = 0, kFaintSpeech = 1, kNoSpeech = 2 };

  PostDecodeVad() = default;
  PostDecodeVad(const PostDecodeVad&) = delete;
  PostDecodeVad& operator=(const PostDecodeVad&) = delete;
  ~PostDecodeVad();

  void Enable();
  void Disable() { enabled_ = false; }
  void Init(int sample_rate_hz);

  // length counts all samples of the block.
  void Update(const int16_t* signal, int length, AudioDecoder::SpeechType speech_type,
              bool sid_frame, int sample_rate_hz);

  bool enabled() const { return enabled_; }
  bool running() const { return running_; }
  bool active_speech() const { return active_speech_; }
  int activity_class() const { return activity_class_; }

 private:
  void Restart();

  bool enabled_ = false;
  bool running_ = false;
  bool active_speech_ = true;
  int sid_interval_counter_ = 0;
  VadInst* detector_ = nullptr;
  int activity_class_ = kNormalSpeech;
  int sample_rate_hz_ = 32000;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_POST_DECODE_VAD_H_
