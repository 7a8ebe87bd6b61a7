#include "modules/audio_processing/utility/real_fft128.h"

#include <cmath>
#include <numbers>

namespace OrvanRTC {
namespace {

constexpr int kHalf =
    64;  // the even and odd samples together are one complex signal of this length

// e^(2 pi i angle), split.
struct Twiddles {
  // For the first and second pass, by the index of the output (1..3) and of the butterfly.
  float first_re[3][16], first_im[3][16];
  float second_re[3][4], second_im[3][4];
  // 1/128 of a turn each: from the complex signal to the real one.
  float real_re[kHalf], real_im[kHalf];

  Twiddles() {
    constexpr double kTurn = 2 * std::numbers::pi;
    for (int output = 0; output < 3; ++output) {
      for (int i = 0; i < 16; ++i) {
        first_re[output][i] = static_cast<float>(std::cos(kTurn * (output + 1) * i / 64));
        first_im[output][i] = static_cast<float>(std::sin(kTurn * (output + 1) * i / 64));
      }
      for (int i = 0; i < 4; ++i) {
        second_re[output][i] = static_cast<float>(std::cos(kTurn * (output + 1) * i / 16));
        second_im[output][i] = static_cast<float>(std::sin(kTurn * (output + 1) * i / 16));
      }
    }
    for (int i = 0; i < kHalf; ++i) {
      real_re[i] = static_cast<float>(std::cos(kTurn * i / 128));
      real_im[i] = static_cast<float>(std::sin(kTurn * i / 128));
    }
  }
};
const Twiddles kTwiddles;

struct Complex {
  float re, im;
};

inline Complex Multiply(Complex a, float re, float im) {
  return {a.re * re - a.im * im, a.re * im + a.im * re};
}

// Four points, positive exponent.
inline void Butterfly(const float* re, const float* im, int stride, Complex out[4]) {
  const Complex sum02 = {re[0] + re[2 * stride], im[0] + im[2 * stride]};
  const Complex difference02 = {re[0] - re[2 * stride], im[0] - im[2 * stride]};
  const Complex sum13 = {re[stride] + re[3 * stride], im[stride] + im[3 * stride]};
  const Complex difference13 = {re[stride] - re[3 * stride], im[stride] - im[3 * stride]};
  out[0] = {sum02.re + sum13.re, sum02.im + sum13.im};
  out[1] = {difference02.re - difference13.im, difference02.im + difference13.re};
  out[2] = {sum02.re - sum13.re, sum02.im - sum13.im};
  out[3] = {difference02.re + difference13.im, difference02.im - difference13.re};
}

// 64 complex points with e^(+2 pi i jk / 64), in three passes of four-point butterflies whose
// outputs fall into order by themselves. With re and im exchanged it is the inverse.
void ComplexFft64(float* re, float* im) {
  const Twiddles& t = kTwiddles;
  float re2[kHalf], im2[kHalf];
  for (int i = 0; i < 16; ++i) {
    Complex out[4];
    Butterfly(re + i, im + i, 16, out);
    re2[4 * i] = out[0].re;
    im2[4 * i] = out[0].im;
    for (int k = 1; k < 4; ++k) {
      const Complex turned = Multiply(out[k], t.first_re[k - 1][i], t.first_im[k - 1][i]);
      re2[4 * i + k] = turned.re;
      im2[4 * i + k] = turned.im;
    }
  }
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      Complex out[4];
      Butterfly(re2 + 4 * i + j, im2 + 4 * i + j, 16, out);
      re[16 * i + j] = out[0].re;
      im[16 * i + j] = out[0].im;
      for (int k = 1; k < 4; ++k) {
        const Complex turned = Multiply(out[k], t.second_re[k - 1][i], t.second_im[k - 1][i]);
        re[16 * i + 4 * k + j] = turned.re;
        im[16 * i + 4 * k + j] = turned.im;
      }
    }
  }
  for (int i = 0; i < 16; ++i) {
    Complex out[4];
    Butterfly(re + i, im + i, 16, out);
    for (int k = 0; k < 4; ++k) {
      re2[16 * k + i] = out[k].re;
      im2[16 * k + i] = out[k].im;
    }
  }
  for (int i = 0; i < kHalf; ++i) re[i] = re2[i];
  for (int i = 0; i < kHalf; ++i) im[i] = im2[i];
}

}  // namespace

void RealFft128Forward(float a[128]) {
  const Twiddles& t = kTwiddles;
  float re[kHalf + 1], im[kHalf + 1];
  for (int i = 0; i < kHalf; ++i) {
    re[i] = a[2 * i];
    im[i] = a[2 * i + 1];
  }
  ComplexFft64(re, im);
  re[kHalf] = re[0];
  im[kHalf] = im[0];
  a[0] = re[0] + im[0];
  a[1] = re[0] - im[0];
  // The spectra of the even and of the odd samples, the latter turned by one sample.
  for (int k = 1; k < kHalf; ++k) {
    const float even_re = 0.5f * (re[k] + re[kHalf - k]);
    const float even_im = 0.5f * (im[k] - im[kHalf - k]);
    const float odd_re = 0.5f * (im[k] + im[kHalf - k]);
    const float odd_im = -0.5f * (re[k] - re[kHalf - k]);
    a[2 * k] = even_re + odd_re * t.real_re[k] - odd_im * t.real_im[k];
    a[2 * k + 1] = even_im + odd_re * t.real_im[k] + odd_im * t.real_re[k];
  }
}

void RealFft128Inverse(float a[128]) {
  const Twiddles& t = kTwiddles;
  float bin_re[kHalf + 1], bin_im[kHalf + 1], re[kHalf], im[kHalf];
  for (int k = 1; k < kHalf; ++k) {
    bin_re[k] = a[2 * k];
    bin_im[k] = a[2 * k + 1];
  }
  re[0] = 0.5f * (a[0] + a[1]);
  im[0] = 0.5f * (a[0] - a[1]);
  for (int k = 1; k < kHalf; ++k) {
    const float even_re = 0.5f * (bin_re[k] + bin_re[kHalf - k]);
    const float even_im = 0.5f * (bin_im[k] - bin_im[kHalf - k]);
    const float turned_re = 0.5f * (bin_re[k] - bin_re[kHalf - k]);
    const float turned_im = 0.5f * (bin_im[k] + bin_im[kHalf - k]);
    const float odd_re = turned_re * t.real_re[k] + turned_im * t.real_im[k];
    const float odd_im = turned_im * t.real_re[k] - turned_re * t.real_im[k];
    re[k] = even_re - odd_im;
    im[k] = even_im + odd_re;
  }
  ComplexFft64(im, re);
  for (int i = 0; i < kHalf; ++i) {
    a[2 * i] = re[i];
    a[2 * i + 1] = im[i];
  }
}

}  // namespace OrvanRTC
