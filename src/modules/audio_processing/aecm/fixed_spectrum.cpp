#include "modules/audio_processing/aecm/fixed_spectrum.h"

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr int kFftOrder = 7;

// Q14; the second half of a span uses kWindow[64 - i].
constexpr int16_t kWindow[kAecmBins] = {
    0,     399,   798,   1196,  1594,  1990,  2386,  2780,  3172,  3562,  3951,  4337,  4720,
    5101,  5478,  5853,  6224,  6591,  6954,  7313,  7668,  8019,  8364,  8705,  9040,  9370,
    9695,  10013, 10326, 10633, 10933, 11227, 11514, 11795, 12068, 12335, 12594, 12845, 13089,
    13325, 13553, 13773, 13985, 14189, 14384, 14571, 14749, 14918, 15079, 15231, 15373, 15506,
    15631, 15746, 15851, 15947, 16034, 16111, 16179, 16237, 16286, 16325, 16354, 16373, 16384};

}  // namespace

FixedTransform::FixedTransform() {
  SplInit();
  fft_.reset(SplRealFftCreate(kFftOrder));
}

void FixedTransform::ToFrequency(const int16_t span[kAecmSpan], FixedSpectrum* spectrum) const {
  // As large as it fits, since the transform divides by its length.
  const int largest = SplMaxAbsW16(span, kAecmSpan);
  const int q = largest == 0 ? 0 : NormShiftW32(largest) - 16;

  int16_t time[kAecmSpan], bins[kAecmSpan + 2];
  for (int i = 0; i < kAecmBlock; ++i) {
    time[i] = static_cast<int16_t>((span[i] * (1 << q) * kWindow[i]) >> 14);
    time[kAecmBlock + i] =
        static_cast<int16_t>((span[kAecmBlock + i] * (1 << q) * kWindow[kAecmBlock - i]) >> 14);
  }
  SplRealFftForward(fft_.get(), time, bins);

  for (int i = 0; i < kAecmBins; ++i) {
    spectrum->re[i] = bins[2 * i];
    spectrum->im[i] = static_cast<int16_t>(-bins[2 * i + 1]);
  }
  spectrum->im[0] = spectrum->im[kAecmBlock] = 0;
  spectrum->q = q;
  spectrum->magnitude_sum = 0;
  for (int i = 0; i < kAecmBins; ++i) {
    const int64_t re = spectrum->re[i], im = spectrum->im[i];
    const int32_t magnitude = SplSqrtFloor(SaturateToInt32(re * re + im * im));
    spectrum->magnitude[i] = static_cast<uint16_t>(magnitude);
    spectrum->magnitude_sum += static_cast<uint32_t>(magnitude);
  }
}

void FixedTransform::ToTime(const FixedSpectrum& spectrum, int16_t tail[kAecmBlock],
                            int16_t block[kAecmBlock]) const {
  int16_t bins[kAecmSpan + 2], time[kAecmSpan];
  for (int i = 0; i < kAecmBins; ++i) {
    bins[2 * i] = spectrum.re[i];
    bins[2 * i + 1] = static_cast<int16_t>(-spectrum.im[i]);
  }
  const int shift = SplRealFftInverse(fft_.get(), bins, time) - spectrum.q;
  for (int i = 0; i < kAecmBlock; ++i) {
    const int32_t rising = (time[i] * kWindow[i] + 8192) >> 14;
    const int32_t falling = (time[kAecmBlock + i] * kWindow[kAecmBlock - i]) >> 14;
    block[i] = SaturateToInt16(ShiftLeftW32(rising, shift) + tail[i]);
    tail[i] = SaturateToInt16(ShiftLeftW32(falling, shift));
  }
}

}  // namespace OrvanRTC
