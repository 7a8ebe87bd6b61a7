#include "modules/audio_processing/compression/compression.h"

#include <algorithm>
#include <cmath>

#include "modules/audio_processing/sample_conversion.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

// Per sample, from full scale to the threshold: backwards in 0.2 s, forwards in 1 s at 32000 Hz.
const float kAttack = std::exp(std::log(0.316227766f) / (0.2f * 32000 + 0.5f));
const float kRelease = std::exp(std::log(0.316227766f) / (32000 + 0.5f));
constexpr int32_t kSamplesToHold = 100;

}  // namespace

void Compression::set_ratio(float ratio) {
  ENGINE_CHECK(ratio != 1.0f);
  exponent_ = 1 - 1 / ratio;
}

void Compression::FollowEnvelope(const float* block, int32_t count) {
  float envelope = envelope_;
  for (int32_t i = 0; i < count; ++i) {
    const float magnitude = std::abs(block[i]);
    quiet_samples_ = magnitude >= kThreshold ? 0 : std::min(quiet_samples_ + 1, kSamplesToHold);
    if (quiet_samples_ < kSamplesToHold) {
      envelope = std::max({envelope * kRelease, kThreshold, magnitude});
    }
    current_[i] = envelope;
  }
  envelope_ = envelope;
}

// Lets the envelope rise ahead of what is to come, back into the block that is about to go out.
void Compression::LookAhead(int32_t count) {
  float envelope = envelope_;
  for (int32_t i = count - 1; i >= 0; --i) {
    envelope = current_[i] = std::max({envelope * kAttack, kThreshold, current_[i]});
  }
  for (int32_t i = count - 1; i >= 1; --i) {
    envelope = std::max(envelope * kAttack, kThreshold);
    if (previous_[i] >= envelope) return;
    previous_[i] = envelope;
  }
  // The rise would have had to begin earlier: it starts from where the block does.
  envelope = previous_[0];
  for (int32_t i = 1; i < count; ++i) {
    envelope /= kAttack;
    if (previous_[i] <= envelope) return;
    previous_[i] = envelope;
  }
}

void Compression::Process(int16_t* samples, int32_t count) {
  if (count <= 0 || count > kMaxBlock) return;
  float block[kMaxBlock];
  std::transform(samples, samples + count, block, SampleToFloat);
  if (is_first_block_) {
    for (int32_t i = 0; i < count; ++i) envelope_ = std::max(envelope_, std::abs(block[i]));
  }
  FollowEnvelope(block, count);
  LookAhead(count);

  if (!is_first_block_) {
    for (int32_t i = 0; i < count; ++i) {
      gain_ = 0.25f * std::pow(1 / previous_[i], exponent_) + 0.75f * gain_;
      samples[i] = FloatToSample(gain_ * stored_[i]);
    }
  }
  std::copy_n(block, count, stored_);
  std::swap(previous_, current_);
  is_first_block_ = false;
}

}  // namespace OrvanRTC
