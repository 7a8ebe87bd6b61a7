/*
 * Rates each picture by how far its luma samples lie from their neighbours, and by how much they
 * differ from the picture before. The sums come from the kernels picked at construction; this code
 * chooses the rows and turns sums into ratios. A change of size drops all history, so motion is
 * measured from the second picture of a size on. The result points to a member that the next call
 * rewrites.
 */
#include "modules/video_processing/content_analysis.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

namespace OrvanRTC {
namespace {

constexpr int kBorder = 8;
// At 33, 17 columns and rows remain inside the borders, enough for one block of 16 samples, so the
// count in MeasureMotion is not 0.
constexpr int kSmallestSide = 33;

// Both sides must reach a limit: 1920 x 1080 uses every fourth row, but 1080 x 1920 every second.
int RowStep(int width, int height) {
  if (height > 1079 && width > 1919) return 4;
  return height > 575 && width > 703 ? 2 : 1;
}

// Rounded down to whole blocks, as the kernels need: a width of 100 leaves 84 and gives 80.
int SamplesInRow(int width) { return (width - 2 * kBorder) / 16 * 16; }

}  // namespace

const VideoContentMetrics* ContentAnalysis::ComputeContentMetrics(const I420VideoFrame& frame) {
  if (frame.IsZeroSize()) return nullptr;
  if (frame.Width() != width_ || frame.Height() != height_) {
    Release();
    width_ = frame.Width();
    height_ = frame.Height();
    row_step_ = RowStep(width_, height_);
  }
  if (std::min(width_, height_) < kSmallestSide) return nullptr;
  MeasureDetail(frame);
  // Must come before KeepLuma, which overwrites the picture to compare with.
  if (!first_frame_) MeasureMotion(frame);
  KeepLuma(frame);
  first_frame_ = false;
  return &metrics_;
}

void ContentAnalysis::Release() {
  previous_ = {};
  width_ = height_ = 0;
  first_frame_ = true;
  metrics_ = {};
}

void ContentAnalysis::MeasureDetail(const I420VideoFrame& frame) {
  const ptrdiff_t stride = frame.Stride(kYPlane);
  SpatialSums sums;
  for (int y = kBorder; y < height_ - kBorder; y += row_step_) {
    kernels_.spatial(frame.Buffer(kYPlane) + y * stride + kBorder, stride, SamplesInRow(width_),
                     &sums);
  }
  // An all-black picture has no detail.
  const auto share = [&](uint64_t difference) {
    return sums.samples == 0 ? 0.0f
                             : static_cast<float>(difference) / static_cast<float>(sums.samples);
  };
  // The shifts undo the factors four and two of the sums. Dividing by the luma sum makes the error
  // relative to brightness.
  metrics_.spatial_prediction_error = share(sums.both >> 2);
  metrics_.spatial_prediction_error_horizontal = share(sums.horizontal >> 1);
  metrics_.spatial_prediction_error_vertical = share(sums.vertical >> 1);
}

void ContentAnalysis::MeasureMotion(const I420VideoFrame& frame) {
  const ptrdiff_t stride = frame.Stride(kYPlane);
  const int samples_in_row = SamplesInRow(width_);
  TemporalSums sums;
  double count = 0;
  for (int y = kBorder; y < height_ - kBorder; y += row_step_) {
    kernels_.temporal(frame.Buffer(kYPlane) + y * stride + kBorder,
                      previous_.data() + ptrdiff_t{y} * width_ + kBorder, samples_in_row, &sums);
    count += samples_in_row;
  }
  metrics_.motion_magnitude = 0;
  if (sums.difference == 0) return;
  const double mean = static_cast<double>(sums.samples) / count;
  // The variance: the mean of the squares less the square of the mean.
  const double contrast = static_cast<double>(sums.squares) / count - mean * mean;
  if (contrast > 0) {
    // The mean change in units of the standard deviation: a change of 5 at a variance of 100 gives
    // 0.5.
    metrics_.motion_magnitude =
        static_cast<float>(static_cast<double>(sums.difference) / count / std::sqrt(contrast));
  }
}

// Stores the rows without the padding of the stride, so that row y starts at y * width_.
void ContentAnalysis::KeepLuma(const I420VideoFrame& frame) {
  previous_.resize(static_cast<size_t>(width_) * static_cast<size_t>(height_));
  const uint8_t* row = frame.Buffer(kYPlane);
  for (auto kept = previous_.begin(); kept != previous_.end(); kept += width_) {
    std::copy_n(row, width_, kept);
    row += frame.Stride(kYPlane);
  }
}

}  // namespace OrvanRTC
