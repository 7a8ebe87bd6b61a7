/*
 * Shrinks a picture plane by plane with fixed ratios, chosen separately for width and height, and
 * turns squared error into decibels. Each source row is first scaled horizontally into a small
 * scratch picture; once a band of rows is there, it is scaled vertically into the destination. The
 * scratch rows are shared by all three planes, one after the other, so two calls must not use the
 * same scratch picture at once.
 */
#include "vp8/encoder/control/frame_scaler.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>

#include "vp8/common/vp8_scalers.h"

namespace OrvanRTC {
namespace {

// `in` samples or rows become `out`.
struct Ratio {
  int in, out;
  // Rounds up, so a partial group at the end still gives a sample: 641 at 5 to 4 becomes 513.
  int Scaled(int size) const { return (size * out + in - 1) / in; }
};

struct LineScaler {
  Ratio ratio;
  void (*scale)(const uint8_t* source, uint32_t source_width, uint8_t* dest, uint32_t dest_width);
};
struct BandScaler {
  Ratio ratio;
  void (*scale)(const uint8_t* source, int source_pitch, uint8_t* dest, int dest_pitch,
                uint32_t dest_width);
};

void CopyLine(const uint8_t* source, uint32_t source_width, uint8_t* dest, uint32_t) {
  std::memcpy(dest, source, source_width);
}
// A band is a single row here, so the pitches don't matter.
void CopyBand(const uint8_t* source, int, uint8_t* dest, int, uint32_t dest_width) {
  std::memcpy(dest, source, dest_width);
}

// By scaling mode.
constexpr LineScaler kLineScalers[4] = {{{1, 1}, CopyLine},
                                        {{5, 4}, vp8_horizontal_line_5_4_scale},
                                        {{5, 3}, vp8_horizontal_line_5_3_scale},
                                        {{2, 1}, vp8_horizontal_line_2_1_scale}};
constexpr BandScaler kBandScalers[4] = {{{1, 1}, CopyBand},
                                        {{5, 4}, vp8_vertical_band_5_4_scale},
                                        {{5, 3}, vp8_vertical_band_5_3_scale},
                                        {{2, 1}, vp8_vertical_band_2_1_scale_i}};

struct Plane {
  uint8_t* samples;
  int stride, width, height;

  uint8_t* Row(int row) const { return samples + static_cast<ptrdiff_t>(row) * stride; }
};

void ScalePlane(const Plane& source, const Plane& dest, const Plane& temp, const LineScaler& line,
                const BandScaler& band) {
  const int width = std::min(line.ratio.Scaled(source.width), dest.width);
  const int height = std::min(band.ratio.Scaled(source.height), dest.height);
  // Row 0 is the one above the band.
  line.scale(source.Row(0), source.width, temp.Row(0), width);
  // Bands are read whole. With 12 source rows at 5 to 4, the third band starts at row 10 and reads
  // up to row 14, which is why the source needs borders.
  for (int from = 0, to = 0; to < height; from += band.ratio.in, to += band.ratio.out) {
    for (int i = 0; i < band.ratio.in; ++i) {
      line.scale(source.Row(from + i), source.width, temp.Row(i + 1), width);
    }
    band.scale(temp.Row(1), temp.stride, dest.Row(to), dest.stride, width);
    // The band's last row becomes the row above the next band, so the vertical filter sees no
    // seam.
    std::memcpy(temp.Row(0), temp.Row(band.ratio.in), width);
  }

  // The last column and row may lean on samples beyond the source.
  if (width < dest.width) {
    for (int row = 0; row < height; ++row) {
      uint8_t* const samples = dest.Row(row);
      // With 5 scaled columns in a destination of 8, columns 4 to 7 all take the value of column
      // 3.
      std::memset(samples + width - 1, samples[std::max(width - 2, 0)], dest.width - width + 1);
    }
  }
  if (height < dest.height) {
    const uint8_t* const last = dest.Row(std::max(height - 2, 0));
    // The same for rows. The lower bound of 1 keeps a single scaled row from being copied onto
    // itself.
    for (int row = std::max(height - 1, 1); row < dest.height; ++row) {
      std::memcpy(dest.Row(row), last, dest.width);
    }
  }
}

}  // namespace

void vp8_scale_frame(const yv12_buffer_config* source, yv12_buffer_config* destination,
                     yv12_buffer_config* temp, int horizontal_mode, int vertical_mode) {
  // The modes index the tables directly and must lie in 0 to 3.
  const LineScaler& line = kLineScalers[horizontal_mode];
  const BandScaler& band = kBandScalers[vertical_mode];
  const Plane scratch = {temp->y_buffer, temp->y_stride, temp->y_width, temp->y_height};
  ScalePlane(
      {source->y_buffer, source->y_stride, source->y_width, source->y_height},
      {destination->y_buffer, destination->y_stride, destination->y_width, destination->y_height},
      scratch, line, band);
  for (const auto plane : {&yv12_buffer_config::u_buffer, &yv12_buffer_config::v_buffer}) {
    ScalePlane({source->*plane, source->uv_stride, source->uv_width, source->uv_height},
               {destination->*plane, destination->uv_stride, destination->uv_width,
                destination->uv_height},
               scratch, line, band);
  }
}

double vp8_mse_to_psnr(double samples, double peak, double squared_error) {
  // Identical pictures would divide by zero. Otherwise, 100 samples with a peak of 255 and a
  // squared error of 6502.5 give 30 dB.
  if (squared_error <= 0) return 100;
  return std::min(10 * std::log10(samples * peak * peak / squared_error), 100.0);
}

}  // namespace OrvanRTC
