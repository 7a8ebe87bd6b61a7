#include "modules/video_processing/brightness_detection.h"

#include <cmath>
#include <cstddef>
#include <numeric>

namespace OrvanRTC {
namespace {

constexpr uint32_t kFramesBeforeWarning = 2;

struct Percentiles {
  int p05 = 0;
  int median = 140;
  int p95 = 255;
};

Percentiles FindPercentiles(const FrameStats& stats) {
  Percentiles found;
  const float pixels = static_cast<float>(stats.num_pixels);
  uint32_t count = 0;
  for (int bin = 0; bin < 256; ++bin) {
    count += stats.hist[bin];
    const float below = static_cast<float>(count);
    if (below >= 0.95f * pixels) break;
    if (below < 0.05f * pixels) found.p05 = bin;
    if (below < 0.5f * pixels) found.median = bin;
    found.p95 = bin;
  }
  return found;
}

float StandardDeviation(const I420VideoFrame& frame, const FrameStats& stats) {
  float sum = 0;
  for (int y = 0; y < frame.Height(); y += 1 << stats.subsampling_height) {
    const uint8_t* row = frame.Buffer(kYPlane) + ptrdiff_t{y} * frame.Stride(kYPlane);
    for (int x = 0; x < frame.Width(); x += 1 << stats.subsampling_width) {
      const float difference = static_cast<float>(row[x]) - static_cast<float>(stats.mean);
      sum += difference * difference;
    }
  }
  return std::sqrt(sum / static_cast<float>(stats.num_pixels));
}

}  // namespace

BrightnessWarning BrightnessDetection::ProcessFrame(const I420VideoFrame& frame,
                                                    const FrameStats& stats) {
  const auto share = [&](int first, int end) {
    return static_cast<float>(std::accumulate(stats.hist + first, stats.hist + end, 0u)) /
           static_cast<float>(stats.num_pixels);
  };
  const float lows = share(0, 20);
  const float highs = share(230, 256);
  if (highs >= 0.4f) {
    ++bright_frames_;
    dark_frames_ = 0;
  } else if (stats.mean >= 90 && stats.mean <= 170) {
    bright_frames_ = dark_frames_ = 0;
  } else {
    const float deviation = StandardDeviation(frame, stats);
    const Percentiles p = FindPercentiles(stats);
    const bool dark = deviation < 55 && p.p05 < 50 &&
                      (p.median < 60 || stats.mean < 80 || p.p95 < 130 || lows > 0.2f);
    const bool bright = deviation < 52 && p.p95 > 200 && p.median > 160 &&
                        (p.median > 185 || stats.mean > 185 || p.p05 > 140 || highs > 0.25f);
    dark_frames_ = dark ? dark_frames_ + 1 : 0;
    bright_frames_ = bright ? bright_frames_ + 1 : 0;
  }
  if (dark_frames_ > kFramesBeforeWarning) return kDarkWarning;
  return bright_frames_ > kFramesBeforeWarning ? kBrightWarning : kNoWarning;
}

}  // namespace OrvanRTC
