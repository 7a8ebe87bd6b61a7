/*
 * Sorts a window into one of three voicing classes by its spectral level, the balance between low
 * and high bins, and how evenly the level runs through the window. frame_classifier takes these
 * measures and applies its rules in order, so an earlier match wins. Between calls it keeps only
 * the count of steady windows.
 */
#include "modules/audio_coding/codecs/hvxc/frame_classifier.h"

#include <algorithm>
#include <cmath>

#include "modules/audio_coding/codecs/hvxc/analysis_window.h"

namespace OrvanRTC {
namespace {

float Energy(const float* values, int count) {
  float sum = 0;
  for (int i = 0; i < count; ++i) sum += values[i] * values[i];
  return sum;
}

// How much the level of the window's 32 blocks varies, relative to their mean.
float LevelVariation(const float* samples) {
  constexpr int kBlock = 8;
  constexpr int kBlocks = kHvxcWindowSamples / kBlock;
  float levels[kBlocks];
  float mean = 0;
  for (int i = 0; i < kBlocks; ++i) {
    levels[i] = std::sqrt(Energy(samples + kBlock * i, kBlock) / kBlock);
    mean += levels[i] / kBlocks;
  }
  // Close to zero the division below would magnify tiny differences or divide by 0. The fixed 0.1
  // makes such a window count as steady.
  if (mean <= 0.001f) return 0.1f;
  float variance = 0;
  for (const float level : levels) variance += (level - mean) * (level - mean) / kBlocks;
  return std::sqrt(variance) / mean;
}

bool IsSilent(const float* samples) {
  double sum = 0;
  double squares = 0;
  for (int i = 0; i < kHvxcWindowSamples; ++i) {
    sum += samples[i];
    squares += static_cast<double>(samples[i]) * samples[i];
  }
  const double mean = sum / kHvxcWindowSamples;
  // Rounding down puts the real limit just below 8. The mean is taken out, so a constant offset
  // alone counts as silence.
  return std::floor(std::sqrt(std::max(0.0, squares / kHvxcWindowSamples - mean * mean))) <= 7.5;
}

}  // namespace

HvxcFrameClass frame_classifier(const float* magnitudes, const float* samples,
                                HvxcFrameClassifier* classifier) {
  const float low = Energy(magnitudes, kHvxcBins / 2);
  const float high = Energy(magnitudes + kHvxcBins / 2, kHvxcBins / 2);
  float ratio = low > 0 ? 20.0f : 0.0f;
  if (high > 0) ratio = low / high;
  const float level = std::sqrt((low + high) / kHvxcBins);

  const float variation = LevelVariation(samples);
  classifier->steady_windows = variation < 0.4f ? std::min(classifier->steady_windows + 1, 5) : 0;
  const bool steady = classifier->steady_windows >= 1;

  if (IsSilent(samples) || (ratio < 5 && level < 550 && steady)) return {0, level};
  // A window of level 580 that is not silent gets 2 at a variation of 0.3, but 1 at 0.42.
  if ((level < 550 && variation < 0.45f) || (level < 600 && variation < 0.4f)) return {2, level};
  return {1, level};
}

}  // namespace OrvanRTC
