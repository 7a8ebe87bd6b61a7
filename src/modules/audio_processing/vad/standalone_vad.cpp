/*
 * Gathers blocks of 10 ms and has the common detector judge them together, giving each block the
 * same probability.
 */
#include "modules/audio_processing/vad/standalone_vad.h"

#include <algorithm>
#include <iterator>

namespace OrvanRTC {

std::unique_ptr<StandaloneVad> StandaloneVad::Create() {
  constexpr int kLeastNoise = 3;
  VadInst* vad = nullptr;
  if (RtcVad_Create(&vad) != 0) return nullptr;
  // Owned from here on, so that a failed setup below still frees the instance.
  std::unique_ptr<StandaloneVad> detector(new StandaloneVad(vad));
  if (RtcVad_Init(vad) != 0 || RtcVad_SetMode(vad, kLeastNoise) != 0) return nullptr;
  return detector;
}

int32_t StandaloneVad::AddAudio(const int16_t* samples, int32_t length) {
  if (length != kLength10Ms) return -1;
  // Without GetActivity in between, a fourth block drops the three before it.
  if (index_ + length > static_cast<int32_t>(std::size(buffer_))) index_ = 0;
  std::copy_n(samples, length, buffer_ + index_);
  index_ += length;
  return 0;
}

int32_t StandaloneVad::GetActivity(double* probabilities, int32_t count) {
  const int32_t frames = index_ / kLength10Ms;
  if (frames == 0 || count < frames) return -1;
  const int32_t activity = RtcVad_Process(vad_, kVadRateHz, buffer_, index_);
  // After a failure the sound stays in the buffer.
  if (activity < 0) return -1;
  // Activity alone does not tell a voice from other sounds.
  std::fill_n(probabilities, frames, activity == 0 ? 0.01 : 0.5);
  index_ = 0;
  return activity;
}

}  // namespace OrvanRTC
