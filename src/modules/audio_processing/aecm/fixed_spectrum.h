// Fixed-point spectra of short overlapping spans, and the way back from them.
#ifndef MODULES_AUDIO_PROCESSING_AECM_FIXED_SPECTRUM_H_
#define MODULES_AUDIO_PROCESSING_AECM_FIXED_SPECTRUM_H_

#include <cstdint>
#include <memory>

#include "common_audio/signal_processing/signal_processing.h"

namespace OrvanRTC {

constexpr int kAecmBlock = 64;  // samples
constexpr int kAecmSpan = 2 * kAecmBlock;
constexpr int kAecmBins = kAecmBlock + 1;  // bin k is at k * rate / 128 Hz

struct FixedSpectrum {
  int16_t re[kAecmBins] = {}, im[kAecmBins] = {};
  uint16_t magnitude[kAecmBins] = {};
  uint32_t magnitude_sum = 0;
  int q = 0;  // 0..14: everything above is 2^q times as large as it should be
};

class FixedTransform {
 public:
  FixedTransform();
  bool is_ready() const { return fft_ != nullptr; }

  // The previous block and the current one.
  void ToFrequency(const int16_t span[kAecmSpan], FixedSpectrum* spectrum) const;
  // Leaves the magnitudes aside. tail is what the previous block left for this one.
  void ToTime(const FixedSpectrum& spectrum, int16_t tail[kAecmBlock],
              int16_t block[kAecmBlock]) const;

 private:
  struct Free {
    void operator()(SplRealFft* fft) const { SplRealFftFree(fft); }
  };
  std::unique_ptr<SplRealFft, Free> fft_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AECM_FIXED_SPECTRUM_H_
