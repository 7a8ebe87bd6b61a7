// Figures about sound that several tests need.
#ifndef TESTS_MODULES_AUDIO_CODING_SOUND_MEASURES_H_
#define TESTS_MODULES_AUDIO_CODING_SOUND_MEASURES_H_

#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

#include "common_audio/real_dft.h"
#include "common_audio/resampler/push_resampler.h"

namespace OrvanRTC {

// Energy of the part between two frequencies.
inline double BandEnergy(const std::vector<int16_t>& samples, int rate_hz, double from_hz,
                         double to_hz) {
  // Blocks overlap by half: 1024 samples give three, starting at 0, 256 and 512. What doesn't fill
  // a block is left out, and fewer than 512 samples give 0.
  constexpr int kLength = 512;
  // Kept outside the loop with w, so the transforms share both. 16 is the root of 512 / 2.
  int ip[2 + 16] = {};
  float w[kLength / 2];
  double band = 0;
  for (size_t start = 0; start + kLength <= samples.size(); start += kLength / 2) {
    float data[kLength];
    for (int n = 0; n < kLength; ++n) {
      // A window with low side lobes: speech is far weaker above than below.
      const double x = 2 * std::numbers::pi * n / kLength;
      // Nearly 0 at the start of the block and 1 in its middle.
      const double window =
          0.35875 - 0.48829 * std::cos(x) + 0.14128 * std::cos(2 * x) - 0.01168 * std::cos(3 * x);
      data[n] = static_cast<float>(samples[start + n] * window);
    }
    RealDft(kLength, 1, data, ip, w);
    // Bin 0 is skipped, so a constant offset doesn't count even when from_hz is 0.
    for (int k = 1; k < kLength / 2; ++k) {
      const double energy = static_cast<double>(data[2 * k]) * data[2 * k] +
                            static_cast<double>(data[2 * k + 1]) * data[2 * k + 1];
      // At 16 kHz a bin is 31.25 Hz wide, so k = 32 lies at 1000 Hz. Both borders belong to the
      // band.
      const double frequency = static_cast<double>(k) * rate_hz / kLength;
      if (frequency >= from_hz && frequency <= to_hz) band += energy;
    }
  }
  return band;
}

// The same in dB relative to all of the sound.
inline double BandLevelDb(const std::vector<int16_t>& samples, int rate_hz, double from_hz,
                          double to_hz) {
  // The small terms avoid a division by zero and the logarithm of zero. Complete silence therefore
  // gives -30 dB.
  return 10 * std::log10((BandEnergy(samples, rate_hz, from_hz, to_hz) + 1e-12) /
                         (BandEnergy(samples, rate_hz, 0, rate_hz) + 1e-9));
}

inline std::vector<int16_t> Resampled(const std::vector<int16_t>& samples, int from_hz, int to_hz) {
  // One resampler for all blocks, so its state carries over from block to block.
  PushResampler resampler;
  resampler.InitializeIfNeeded(from_hz, to_hz, 1);
  std::vector<int16_t> result;
  std::vector<int16_t> block(to_hz / 100);
  const size_t step = from_hz / 100;
  // A rest shorter than 10 ms is dropped.
  for (size_t start = 0; start + step <= samples.size(); start += step) {
    resampler.Resample(&samples[start], static_cast<int>(step), block.data(),
                       static_cast<int>(block.size()));
    result.insert(result.end(), block.begin(), block.end());
  }
  return result;
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_CODING_SOUND_MEASURES_H_
