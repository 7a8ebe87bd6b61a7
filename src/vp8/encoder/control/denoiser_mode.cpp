/*
 * Compares still macroblocks with the denoiser's running average and keeps smoothed noise and
 * quantiser figures in the denoiser itself from call to call. After twenty usable samples these
 * decide, together with the bit rate, whether the mode changes, and are then cleared for the next
 * round. The denoiser must exist.
 */
#include "vp8/encoder/control/denoiser_mode.h"

#include <cstddef>

#include "vp8/encoder/macroblock/temporal_denoiser.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

constexpr int kSamplesForDecision = 20;
constexpr uint32_t kSmallMeanDifference = 256;

struct Noise {
  int64_t sum = 0;
  int blocks = 0;
};

// From still macroblocks, by what they differ from their denoised past; every fourth is looked at.
Noise MeasureNoise(const vp8_comp* cpi) {
  alignas(16) static constexpr uint8_t kFlat[16] = {};
  const vp8_common& cm = cpi->common;
  const yv12_buffer_config& source = *cpi->Source;
  const yv12_buffer_config& average = cpi->temporal_denoiser->running_average[INTRA_FRAME];
  const int still = 12 / cpi->config.number_of_layers;
  Noise noise;
  for (int row = 0; row < cm.mb_rows; row += 2) {
    for (int column = 0; column < cm.mb_cols; column += 2) {
      if (cpi->consec_zero_last[row * cm.mb_cols + column] < still) continue;
      const uint8_t* const samples =
          source.y_buffer + static_cast<ptrdiff_t>(16 * row) * source.y_stride + 16 * column;
      const uint8_t* const denoised =
          average.y_buffer + static_cast<ptrdiff_t>(16 * row) * average.y_stride + 16 * column;
      uint32_t sse = 0;
      // The variance is the squared error less the part due to the mean, so the difference below
      // is that part: under 256 for 256 pixels, the mean is off by less than one level.
      const uint32_t variance =
          vp8_kernels.variance16x16(samples, source.y_stride, denoised, average.y_stride, &sse);
      if (sse - variance >= kSmallMeanDifference) continue;
      ++noise.blocks;
      uint32_t unused;
      // A stride of 0 reads the same flat row 16 times, which leaves the source's own variance.
      const uint32_t texture =
          vp8_kernels.variance16x16(samples, source.y_stride, kFlat, 0, &unused);
      if (texture > 0) noise.sum += sse / texture;
    }
  }
  return noise;
}

int64_t TopBandwidth(const vp8_comp* cpi) {
  const int layers = cpi->config.number_of_layers;
  return layers > 1 ? cpi->layers[layers - 1].target_bandwidth : cpi->rc.target_bandwidth;
}

}  // namespace

void vp8_adaptive_denoiser_mode(vp8_comp* cpi) {
  vp8_denoiser& denoiser = *cpi->temporal_denoiser;
  const Noise noise = MeasureNoise(cpi);
  const int64_t total = noise.sum * (cpi->rc.framerate < 25 ? 80 : 100) / 100;
  // Too little noise or too few still blocks leave the averages and the count alone. Of 396
  // macroblocks at least 25 must qualify.
  if (total <= 0 || noise.blocks <= cpi->common.mb_count / 16) return;

  // Eight fraction bits: a total of 30 from 20 blocks gives 384, or 1.5.
  const auto average = static_cast<int32_t>(total * 256 / noise.blocks);
  denoiser.noise_sum = (3 * denoiser.noise_sum + average) / 4;
  denoiser.q_average = (3 * denoiser.q_average + cpi->common.base_qindex) / 4;
  if (++denoiser.noise_count < kSamplesForDecision) return;

  const int64_t bandwidth = TopBandwidth(cpi);
  if (denoiser.mode == VP8_DENOISE_AGGRESSIVE) {
    // Any one of three signs ends the aggressive mode, while all three must agree to begin it.
    if (denoiser.noise_sum < denoiser.aggressive_threshold ||
        denoiser.q_average > denoiser.q_threshold_down || bandwidth < denoiser.bitrate_threshold) {
      vp8_denoiser_set_parameters(&denoiser, VP8_DENOISE_ALL);
    }
  } else if (denoiser.noise_sum > denoiser.aggressive_threshold &&
             denoiser.q_average < denoiser.q_threshold_up &&
             bandwidth > denoiser.bitrate_threshold) {
    vp8_denoiser_set_parameters(&denoiser, VP8_DENOISE_AGGRESSIVE);
  }
  denoiser.noise_sum = denoiser.noise_count = denoiser.q_average = 0;
}

}  // namespace OrvanRTC
