// Discrete Fourier transform of real signals in single precision.
#ifndef COMMON_AUDIO_REAL_DFT_H_
#define COMMON_AUDIO_REAL_DFT_H_

namespace OrvanRTC {

// Transforms n values in place; n is a power of two, at least 2.
//
// Forward (direction >= 0): data[0] is the sum, data[1] the term of half the sampling rate, and for
// 0 < k < n/2 data[2k] = sum of x[j] cos(2 pi j k / n), data[2k + 1] = sum of x[j] sin(2 pi j k /
// n). Inverse (direction < 0): back from there, scaled by n/2.
//
// The work areas belong to the caller. ip has at least 2 + sqrt(n / 2) entries and ip[0] is 0
// before the first call, which fills the tables; w has at least n / 2 entries.
void RealDft(int n, int direction, float* data, int* ip, float* w);

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_REAL_DFT_H_
