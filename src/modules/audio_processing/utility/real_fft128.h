// Real Fourier transform of 128 values, in place: that of RealDft, but twice as fast. The tables
// are made when the library loads.
#ifndef MODULES_AUDIO_PROCESSING_UTILITY_REAL_FFT128_H_
#define MODULES_AUDIO_PROCESSING_UTILITY_REAL_FFT128_H_

namespace OrvanRTC {

// a[0] becomes the sum and a[1] the term of half the sampling rate; for 0 < k < 64
// a[2k] = sum of x[j] cos(2 pi j k / 128) and a[2k + 1] = sum of x[j] sin(2 pi j k / 128).
void RealFft128Forward(float a[128]);

// Back from there; the values come out 64 times as large.
void RealFft128Inverse(float a[128]);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_UTILITY_REAL_FFT128_H_
