/*
 * Smooths the power of both ends and, over rounds of 1250 counted blocks, works out in what share
 * of the loud near blocks the far end was loud too. Smoothing goes on while nothing is counted, so
 * counting starts from current values.
 */
#include "modules/audio_processing/exception_detection/loudness_overlap.h"

namespace OrvanRTC {
namespace {

constexpr int kBlocks = 1250;
constexpr int kLeastNearBlocks = 251;
constexpr float kLoudPower = 1e7;  // 35 dB of the magnitude

// The floor keeps silence away from denormal numbers.
float Smooth(float old, float in) { return 0.9f * old + 0.1f * in + 1e-12f; }

}  // namespace

void LoudnessOverlap::Add(float near_power, float far_power, bool counts) {
  near_power_ = Smooth(near_power_, near_power);
  far_power_ = Smooth(far_power_, far_power);
  if (!counts) return;
  if (near_power_ > kLoudPower) {
    ++near_blocks_;
    if (far_power_ > kLoudPower) ++both_blocks_;
  }
  if (++blocks_ < kBlocks) return;
  percent_ = near_blocks_ < kLeastNearBlocks ? 1 : 100 * both_blocks_ / near_blocks_;
  blocks_ = near_blocks_ = both_blocks_ = 0;
}

}  // namespace OrvanRTC
