/*
 * Passes over the first five samples, then stores the recent maximum with each frame, so reading
 * it costs nothing.
 */
#include "modules/video_coding/main/timing/codec_timer.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kIgnoredSamples = 5;

}  // namespace

void VCMCodecTimer::AddDecodeTime(int32_t decode_ms, int64_t now_ms) {
  if (ignored_samples_ < kIgnoredSamples) {
    ++ignored_samples_;
    return;
  }
  slowest_.Add(decode_ms, now_ms);
  required_ms_ = slowest_.Get(now_ms);
}

}  // namespace OrvanRTC
