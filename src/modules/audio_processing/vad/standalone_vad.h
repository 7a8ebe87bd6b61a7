// The common voice activity detector on up to 30 ms at once, as a probability.
#ifndef MODULES_AUDIO_PROCESSING_VAD_STANDALONE_VAD_H_
#define MODULES_AUDIO_PROCESSING_VAD_STANDALONE_VAD_H_

#include <cstdint>
#include <memory>

#include "common_audio/vad/vad.h"
#include "modules/audio_processing/vad/voice_features.h"

namespace OrvanRTC {

class StandaloneVad {
 public:
  static std::unique_ptr<StandaloneVad> Create();  // or null
  ~StandaloneVad() { RtcVad_Free(vad_); }
  StandaloneVad(const StandaloneVad&) = delete;
  StandaloneVad& operator=(const StandaloneVad&) = delete;

  // 10 ms at 16 kHz; a full buffer begins anew. 0, or -1 for another length.
  int32_t AddAudio(const int16_t* samples, int32_t length);

  // Sets one probability for each 10 ms that was added, and empties the buffer. Returns the
  // decision, 0 or 1, or -1 without sound or without room for the result.
  int32_t GetActivity(double* probabilities, int32_t count);

 private:
  explicit StandaloneVad(VadInst* vad) : vad_(vad) {}

  VadInst* const vad_;
  int16_t buffer_[kMaxNumFrames * kLength10Ms];
  int32_t index_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_VAD_STANDALONE_VAD_H_
