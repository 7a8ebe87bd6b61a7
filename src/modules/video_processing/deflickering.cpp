/*
 * Records the mean luma and the time of each frame, and searches about a second of them for a
 * pulsing that fits lamps on the mains. When it is found, the luma quantiles of the frame are
 * pulled towards those of recent corrected frames and the picture is remapped through a byte
 * table. AddMean must succeed before DetectFlicker runs, since it sets the count that is divided
 * by and the frame rate that the search steps with. The quantile history moves on just for frames
 * that reach the correction.
 */
#include "modules/video_processing/deflickering.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <numeric>

namespace OrvanRTC {
namespace {

constexpr int kRowStep = 8;
constexpr uint32_t kMostSamples = 2097151;
constexpr uint32_t kTicksPerSecond = 90000;

// Frequencies x 16
constexpr int32_t kLowestFlicker = 2 * 16;
// Lamps pulse at twice the mains frequency of 50 or 60 Hz.
constexpr int32_t kBands[] = {100 * 16, 120 * 16};
constexpr int32_t kBandWidth = 39;
constexpr int32_t kDeadZone = 10 * 16;  // luma x 16

constexpr uint32_t kProbabilities[] = {102,  205,  410,  614,  819,  1024,
                                       1229, 1434, 1638, 1843, 1946, 1987};  // of 2048
constexpr int32_t kMaximumWeights[] = {64,  72,  80,  88,  96,  104, 112,
                                       120, 128, 128, 128, 128, 128, 128};  // of 128
constexpr uint8_t kEvenQuantiles[] = {0,   13,  26,  51,  76,  102, 128,
                                      153, 179, 204, 229, 242, 247, 255};

template <typename Array>
void MakeRoomForNewest(Array& history) {
  // Copies from the back because the ranges overlap. The oldest entry is lost, and the first keeps
  // its old value until the caller overwrites it.
  std::copy_backward(history.begin(), history.end() - 1, history.end());
}

// x 16; 0 when no time has passed.
uint32_t FrameRate(uint32_t intervals, uint32_t ticks) {
  // At most 31 intervals come in, so the product stays within 32 bits. One interval of 3000 ticks
  // gives 480, which is 30 frames a second.
  return ticks == 0 ? 0 : intervals * 16 * kTicksPerSecond / ticks;
}

}  // namespace

void Deflickering::Reset() {
  used_means_ = 0;
  means_.fill(0);
  timestamps_.fill(0);
  frame_rate_ = 0;
  Quantiles even;
  std::copy(std::begin(kEvenQuantiles), std::end(kEvenQuantiles), even.begin());
  // Evenly spread quantiles stand in for past frames and take part in the targets until real ones
  // push them out.
  quantile_history_.fill(even);
}

// True when there are enough means to look for flicker.
bool Deflickering::AddMean(uint32_t timestamp, const FrameStats& stats) {
  MakeRoomForNewest(means_);
  MakeRoomForNewest(timestamps_);
  // Widened first, as sixteen times the sum may not fit 32 bits.
  means_[0] = static_cast<int32_t>(uint64_t{stats.sum} * 16 / stats.num_pixels);
  timestamps_[0] = timestamp;

  const auto rate_since = [&](uint32_t intervals) {
    const uint32_t earlier = timestamps_[intervals];
    // The unsigned difference stays right when the RTP timestamp wraps around.
    return earlier == 0 ? 0 : FrameRate(intervals, timestamp - earlier);
  };
  uint32_t rate = rate_since(kMeans - 1);
  // While the history is not full, the newest interval alone gives the rate.
  if (timestamps_[kMeans - 1] == 0) rate = rate_since(1);
  used_means_ = rate == 0 ? 1 : rate >> 4;
  // From 32 frames a second on, a second does not fit the history and no flicker is looked for.
  if (used_means_ >= kMeans) used_means_ = 0;
  if (used_means_ < 2) return false;
  const uint32_t refined = rate_since(used_means_ - 1);
  frame_rate_ = static_cast<int32_t>(refined ? refined : rate_since(1));
  // An empty slot at the far end means that less than a second has been gathered.
  const bool full = timestamps_[used_means_ - 1] != 0;
  return full && frame_rate_ > 0;
}

bool Deflickering::DetectFlicker() const {
  const auto count = static_cast<int32_t>(used_means_);
  const int32_t mean =
      (std::accumulate(means_.begin(), means_.begin() + count, 0) + count / 2) / count;
  const auto side = [&](int32_t value) {
    return value >= mean + kDeadZone ? 1 : value <= mean - kDeadZone ? -1 : 0;
  };
  uint32_t crossings = 0;
  int state = side(means_[0]);
  for (int i = 1; i < count; ++i) {
    const int current = side(means_[i]);
    // After a start inside the dead zone, the first value outside it counts as a crossing. Later
    // values inside the zone leave the state as it is.
    if (state == 0) state = -current;
    if (current != 0 && state + current == 0) {
      ++crossings;
      state = current;
    }
  }
  const uint32_t ticks = timestamps_[0] - timestamps_[used_means_ - 1];
  if (ticks == 0) return false;
  // A period has two crossings, hence 8 rather than 16: 20 crossings in 90000 ticks give 160, or
  // 10 Hz.
  const auto frequency = static_cast<int32_t>(crossings * 8 * kTicksPerSecond / ticks);
  if (frequency <= kLowestFlicker) return false;

  // The camera sees the light's frequency folded at multiples of its own.
  for (int32_t multiple = frame_rate_;; multiple += frame_rate_) {
    // At 30 frames a second (480), a pulsing of 10 Hz (160) matches at the third multiple: 1440 +
    // 160 = 1600, the 100 Hz band.
    for (const int32_t candidate : {multiple - frequency, multiple + frequency}) {
      for (const int32_t band : kBands) {
        if (std::abs(candidate - band) <= kBandWidth) return true;
      }
      // The frame rate is above 0 here, so the candidates grow and the loop ends at this limit.
      if (candidate > kBands[1] + kBandWidth) return false;
    }
  }
}

int32_t Deflickering::ProcessFrame(const Tracer& tracer, I420VideoFrame* frame, FrameStats* stats) {
  if (!AddMean(frame->Timestamp(), *stats) || !DetectFlicker()) return kVideoProcessingOk;

  const auto width = static_cast<uint32_t>(frame->Width());
  const int height = frame->Height();
  const ptrdiff_t stride = frame->Stride(kYPlane);
  uint8_t* const luma = frame->Buffer(kYPlane);
  const uint64_t samples =
      uint64_t{width} * static_cast<uint32_t>((height + kRowStep - 1) / kRowStep);
  if (samples > kMostSamples) {
    tracer.Error("Subsampled number of pixels too large");
    return kVideoProcessingGeneralError;
  }
  std::array<uint32_t, 256> histogram = {};
  for (int y = 0; y < height; y += kRowStep) {
    for (uint32_t x = 0; x < width; ++x) ++histogram[luma[y * stride + x]];
  }
  Quantiles quantiles = {};
  // With the ends fixed at 0 and 255, the segments below fill the whole mapping.
  quantiles.back() = 255;
  uint32_t below = 0;  // samples up to `value`
  int value = -1;
  for (int i = 1; i < kQuantiles - 1; ++i) {
    // The probabilities stay below 2048, so the rank is below the number of samples and the search
    // ends by 255. For 10000 samples the middle rank is 5000: the first value with more than 5000
    // samples up to it.
    const auto rank = static_cast<uint32_t>((samples * kProbabilities[i - 1]) >> 11);
    while (below <= rank) below += histogram[++value];
    quantiles[i] = static_cast<uint8_t>(value);
  }
  MakeRoomForNewest(quantile_history_);
  quantile_history_[0] = quantiles;

  // Towards the quantiles of the last half second
  const int rows = std::min(15, (frame_rate_ + 32) >> 5);
  std::array<int32_t, kQuantiles> targets;  // x 128
  for (int i = 0; i < kQuantiles; ++i) {
    int32_t highest = 0;
    int32_t lowest = 255;
    for (int row = 0; row < rows; ++row) {
      highest = std::max<int32_t>(highest, quantile_history_[row][i]);
      lowest = std::min<int32_t>(lowest, quantile_history_[row][i]);
    }
    // Dark quantiles aim between the extremes and bright ones at the highest. A weight of 72 with
    // 40 and 30 gives 4560, or about 35.6.
    targets[i] = kMaximumWeights[i] * highest + (128 - kMaximumWeights[i]) * lowest;
  }
  std::array<uint8_t, 256> mapping;
  for (int i = 1; i < kQuantiles; ++i) {
    const int distance = quantiles[i] - quantiles[i - 1];
    // Equal quantiles have no distance to divide by; the loop then writes the single value they
    // share.
    const int32_t step = distance ? (targets[i] - targets[i - 1]) / distance : 0;
    int32_t mapped = targets[i - 1];
    for (int x = quantiles[i - 1]; x <= quantiles[i]; ++x, mapped += step) {
      mapping[x] = static_cast<uint8_t>((mapped + 64) >> 7);
    }
  }
  // Every row is rewritten, not just the sampled ones, so the statistics no longer describe the
  // picture and are cleared.
  for (int y = 0; y < height; ++y) {
    for (uint32_t x = 0; x < width; ++x) luma[y * stride + x] = mapping[luma[y * stride + x]];
  }
  *stats = {};
  return kVideoProcessingOk;
}

}  // namespace OrvanRTC
