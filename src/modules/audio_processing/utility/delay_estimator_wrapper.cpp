/*
 * Turns magnitude spectra into words of 32 bits and hands them to the binary delay estimator. Far
 * and near end each own a set of running thresholds, so a difference in loudness between them does
 * not matter. A far spectrum ends up in the shared history, a near spectrum is compared with that
 * history at once and yields the delay. Bad arguments are turned away before thresholds or
 * histories move.
 */
#include "modules/audio_processing/utility/delay_estimator_wrapper.h"

#include <algorithm>
#include <new>

#include "modules/audio_processing/utility/delay_estimator.h"

namespace OrvanRTC {
namespace {

constexpr int kBandFirst = 12;
constexpr int kBandLast = 43;
constexpr int kBands = kBandLast - kBandFirst + 1;  // the bits of a word

// Compares each band with its own running mean.
template <typename Value>
class SpectrumThresholds {
 public:
  // Clears the means and the flag, so the next block with sound sets the starting level again.
  void Reset() { *this = {}; }

  // next is called with a band's index and answers its value.
  template <typename Next>
  uint32_t ToBinary(Next next) {
    Value values[kBands];
    for (int i = 0; i < kBands; ++i) values[i] = next(kBandFirst + i);
    if (!initialized_) {
      // Starting at half the first value spares the means a long climb from 0. Silent blocks leave
      // the flag unset; a band that is 0 in the first block with sound starts from 0.
      for (int i = 0; i < kBands; ++i) {
        if (values[i] <= 0) continue;
        means_[i] = values[i] / 2;
        initialized_ = true;
      }
    }
    uint32_t word = 0;
    for (int i = 0; i < kBands; ++i) {
      // The mean moves before the comparison: a value of 6400 against 3200 raises it by 50 to
      // 3250, and the bit is set. As an integer, a difference below 64 moves nothing.
      means_[i] += (values[i] - means_[i]) / 64;  // towards 0 also for integers
      // Unsigned, as the last band lands in bit 31. A band equal to its mean gives 0, so silence
      // from the start gives an empty word.
      word |= uint32_t{values[i] > means_[i]} << i;
    }
    return word;
  }

 private:
  Value means_[kBands] = {};
  bool initialized_ = false;
};

// Integer and float means are kept apart because their scales differ.
struct BinarySpectrum {
  SpectrumThresholds<int32_t> fixed;  // Q15
  SpectrumThresholds<float> real;

  void Reset() {
    fixed.Reset();
    real.Reset();
  }
  uint32_t FromFix(const uint16_t* spectrum, int q_domain) {
    // Brings every q_domain to Q15, so it may change between blocks without upsetting the means.
    // The largest value, 65535 << 15, still fits in 31 bits.
    return fixed.ToBinary(
        [=](int bin) { return static_cast<int32_t>(spectrum[bin]) << (15 - q_domain); });
  }
  uint32_t FromFloat(const float* spectrum) {
    return real.ToBinary([=](int bin) { return spectrum[bin]; });
  }
};

}  // namespace

struct DelayEstimatorFarend {
  DelayEstimatorFarend(int size, int history_size) : spectrum_size(size), binary(history_size) {}

  int spectrum_size;
  BinarySpectrum spectrum;
  BinaryDelayEstimatorFarend binary;
};

struct DelayEstimator {
  // Takes over the far end's spectrum size, so near spectra must have the same one, and keeps a
  // pointer into the far end.
  DelayEstimator(const DelayEstimatorFarend& farend, int lookahead)
      : spectrum_size(farend.spectrum_size), binary(&farend.binary, lookahead) {}

  int spectrum_size;
  BinarySpectrum spectrum;
  BinaryDelayEstimator binary;
};

namespace {

template <typename Handle>
bool Accepts(const Handle* handle, const void* spectrum, int size, int q_domain) {
  // The handle is tested first because its size is read next. The range of q_domain keeps the
  // shift in FromFix between 0 and 15; float callers pass 0 to satisfy it.
  return handle && spectrum && size == handle->spectrum_size && q_domain >= 0 && q_domain <= 15;
}

}  // namespace

DelayEstimatorFarend* Rtc_CreateDelayEstimatorFarend(int spectrum_size, int history_size) try {
  // Bin 43 is read, hence 44 values at least.
  if (spectrum_size <= kBandLast || history_size < 2) return nullptr;
  return new DelayEstimatorFarend(spectrum_size, history_size);
} catch (const std::bad_alloc&) {
  return nullptr;
}

void Rtc_FreeDelayEstimatorFarend(DelayEstimatorFarend* farend) { delete farend; }

int Rtc_InitDelayEstimatorFarend(DelayEstimatorFarend* farend) {
  if (farend == nullptr) return -1;
  // Estimators that read this far end keep their means and last delay; they are initialised
  // separately.
  InitBinaryDelayEstimatorFarend(&farend->binary);
  farend->spectrum.Reset();
  return 0;
}

int Rtc_AddFarSpectrumFix(DelayEstimatorFarend* farend, const uint16_t* spectrum, int size,
                          int q_domain) {
  if (!Accepts(farend, spectrum, size, q_domain)) return -1;
  AddBinaryFarSpectrum(&farend->binary, farend->spectrum.FromFix(spectrum, q_domain));
  return 0;
}

int Rtc_AddFarSpectrumFloat(DelayEstimatorFarend* farend, const float* spectrum, int size) {
  if (!Accepts(farend, spectrum, size, 0)) return -1;
  AddBinaryFarSpectrum(&farend->binary, farend->spectrum.FromFloat(spectrum));
  return 0;
}

DelayEstimator* Rtc_CreateDelayEstimator(DelayEstimatorFarend* farend, int max_lookahead) try {
  if (farend == nullptr || max_lookahead < 0) return nullptr;
  return new DelayEstimator(*farend, max_lookahead);
} catch (const std::bad_alloc&) {
  return nullptr;
}

void Rtc_FreeDelayEstimator(DelayEstimator* estimator) { delete estimator; }

int Rtc_InitDelayEstimator(DelayEstimator* estimator) {
  if (estimator == nullptr) return -1;
  InitBinaryDelayEstimator(&estimator->binary);
  estimator->spectrum.Reset();
  return 0;
}

int Rtc_DelayEstimatorProcessFix(DelayEstimator* estimator, const uint16_t* near_spectrum, int size,
                                 int q_domain) {
  if (!Accepts(estimator, near_spectrum, size, q_domain)) return -1;
  return ProcessBinarySpectrum(&estimator->binary,
                               estimator->spectrum.FromFix(near_spectrum, q_domain));
}

int Rtc_DelayEstimatorProcessFloat(DelayEstimator* estimator, const float* near_spectrum,
                                   int size) {
  if (!Accepts(estimator, near_spectrum, size, 0)) return -1;
  return ProcessBinarySpectrum(&estimator->binary, estimator->spectrum.FromFloat(near_spectrum));
}

int Rtc_LastDelay(const DelayEstimator* estimator) {
  return estimator == nullptr ? -1 : estimator->binary.last_delay;
}

int Rtc_LastDelayQuality(const DelayEstimator* estimator) {
  // The probability ages up to 32768, so the difference is cut at 0. A mean of 12 differing bits,
  // 6144, gives a quality of 10240.
  return estimator == nullptr ? 0 : std::max(0, 16384 - estimator->binary.last_delay_probability);
}

}  // namespace OrvanRTC
