/*
 * Keeps a running mean and mean square for each luma sample, in which a new value weighs 77 of
 * 256. A sample is replaced by its mean while the variance and its squared distance from that mean
 * are both below 75; otherwise it stays as it is, though the history still takes it in.
 */
#include "modules/video_processing/denoising.h"

#include <cstddef>

namespace OrvanRTC {
namespace {

constexpr uint32_t kNewWeight = 77;  // of 256
constexpr uint32_t kOldWeight = 256 - kNewWeight;
constexpr int32_t kMostVariance = 75 * 256;

}  // namespace

int32_t Denoising::ProcessFrame(I420VideoFrame* frame) {
  const auto width = static_cast<size_t>(frame->Width());
  const auto height = static_cast<size_t>(frame->Height());
  // A new size starts from zeros: a first value of 100 moves the mean to about 30 and is left
  // alone.
  if (history_.size() != width * height) history_.assign(width * height, {});

  int32_t replaced = 0;
  Sample* sample = history_.data();
  for (size_t y = 0; y < height; ++y) {
    uint8_t* row = frame->Buffer(kYPlane) + static_cast<ptrdiff_t>(y) * frame->Stride(kYPlane);
    for (size_t x = 0; x < width; ++x, ++sample) {
      const uint32_t value = row[x];
      sample->mean = (kNewWeight * 256 * value + kOldWeight * sample->mean) >> 8;
      sample->moment = (kNewWeight * 256 * value * value + kOldWeight * sample->moment) >> 8;
      const auto variance =
          static_cast<int32_t>(sample->moment - ((sample->mean * sample->mean) >> 8));
      const uint32_t difference = 256 * value - sample->mean;  // its square does not need the sign
      const uint32_t square = difference * difference & ~0xFFu;
      if (variance < kMostVariance && square < uint32_t{kMostVariance} * 256) {
        row[x] = static_cast<uint8_t>(sample->mean >> 8);
        ++replaced;
      }
    }
  }
  return replaced;
}

}  // namespace OrvanRTC
