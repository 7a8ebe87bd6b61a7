/*
 * Brings each 10 ms chunk to 16 kHz and feeds it to the feature extraction and, where present, the
 * standalone detector. Every third chunk completes a block: its silence flag either settles the
 * probabilities or lets the pitch detector refine them. The other chunks leave both result arrays
 * empty.
 */
#include "modules/audio_processing/vad/voice_activity_detector.h"

#include <algorithm>

#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

constexpr double kSilenceProbability = 0.01;
constexpr double kNeutralProbability = 0.5;

}  // namespace

VoiceActivityDetector::VoiceActivityDetector(const MixtureModel& noise, const MixtureModel& speech)
    : pitch_based_vad_(noise, speech) {
  // Blocks come on the capture thread, which must not allocate.
  probabilities_.reserve(kMaxNumFrames);
  rms_.reserve(kMaxNumFrames);
}

void VoiceActivityDetector::ProcessChunk(const int16_t* audio, int32_t length,
                                         int32_t sample_rate_hz) {
  ENGINE_CHECK(length == sample_rate_hz / 100);
  ENGINE_CHECK(length <= kMaxLength);
  int16_t resampled[kLength10Ms];
  const int16_t* resampled_ptr = audio;
  if (sample_rate_hz != kVadRateHz) {
    ENGINE_CHECK(resampler_.ResetIfNeeded(sample_rate_hz, kVadRateHz, kResamplerSynchronous) == 0);
    // Replaces `length` with the number of samples written, which the check below needs to be
    // exactly 10 ms.
    resampler_.Push(audio, length, resampled, kLength10Ms, &length);
    resampled_ptr = resampled;
  }
  ENGINE_CHECK(length == kLength10Ms);

  if (standalone_vad_) ENGINE_CHECK(standalone_vad_->AddAudio(resampled_ptr, length) == 0);
  ENGINE_CHECK(audio_processing_.ExtractFeatures(resampled_ptr, length, &features_) == 0);
  rms_.assign(features_.rms, features_.rms + features_.num_frames);
  // Without a standalone detector these neutral values leave the pitch detector's own finding
  // unchanged.
  probabilities_.assign(features_.num_frames, kNeutralProbability);
  if (features_.num_frames == 0) return;

  if (features_.silence) {
    // The standalone detector is not asked here; its full buffer begins anew with the next chunk,
    // so both stay in step.
    std::fill(probabilities_.begin(), probabilities_.end(), kSilenceProbability);
  } else {
    if (standalone_vad_) {
      ENGINE_CHECK(standalone_vad_->GetActivity(probabilities_.data(), features_.num_frames) >= 0);
    }
    pitch_based_vad_.VoicingProbability(features_, probabilities_.data());
  }
  last_voice_probability_ = static_cast<float>(probabilities_.back());
}

}  // namespace OrvanRTC
