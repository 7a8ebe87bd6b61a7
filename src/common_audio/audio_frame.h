// One block of interleaved 16-bit sound, normally 10 ms, as it travels between the engine's parts.
#ifndef COMMON_AUDIO_AUDIO_FRAME_H_
#define COMMON_AUDIO_AUDIO_FRAME_H_

#include <cstdint>

namespace OrvanRTC {

class AudioFrame {
 public:
  static constexpr int kMaxDataSizeSamples = 3840;
  static constexpr uint32_t kEnergyNotComputed = 0xFFFFFFFF;

  enum SpeechType : int32_t {
    kNormalSpeech = 0,
    kConcealment = 1,
    kComfortNoise = 2,
    kConcealmentAndComfortNoise = 3,
    kUndefinedSpeech = 4,
  };
  enum VoiceActivity : int32_t { kVoiceActive = 0, kVoicePassive = 1, kVoiceUndetermined = 2 };

  AudioFrame() = default;
  virtual ~AudioFrame() = default;

  // Copies every field and the valid samples only.
  void CopyFrom(const AudioFrame& source);

  // Truncates towards zero and does not saturate: the factor is meant to lie between 0 and 1.
  AudioFrame& operator*=(float factor);
  // Mixes with saturation; frames of another shape change nothing, an empty frame takes a copy.
  AudioFrame& operator+=(const AudioFrame& other);
  AudioFrame& operator>>=(int shift);

  int32_t id_ = -1;         // of the producer, for trace lines
  uint32_t timestamp_ = 0;  // of the first sample, in samples
  int16_t data_[kMaxDataSizeSamples] = {};
  int32_t samples_per_channel_ = 0;
  int32_t sample_rate_hz_ = 0;
  int32_t num_channels_ = 1;  // 2: left, right, left, right, ...
  int32_t speech_type_ = kUndefinedSpeech;
  int32_t vad_activity_ = kVoiceUndetermined;
  uint32_t energy_ = kEnergyNotComputed;
  float mix_weight_ = 0;  // how noisy this user is; a conference turns the noisier ones down
};

constexpr int kMaxDataSizeSamples = AudioFrame::kMaxDataSizeSamples;

namespace AudioFrameOps {

// In place; -1 when the frame is not mono or the pairs would not fit.
int MonoToStereo(AudioFrame* frame);

// Both return the samples per channel. Source and destination may not overlap, except that
// StereoToMonoSamples works in place.
int MonoToStereoSamples(const int16_t* source, int samples_per_channel, int16_t* destination);
int StereoToMonoSamples(const int16_t* source, int samples_per_channel, int16_t* destination);

}  // namespace AudioFrameOps
}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_AUDIO_FRAME_H_
