// A real signal of n values is transformed as n/2 complex ones, whose spectrum is then taken apart
// into those of the even and the odd samples.
//
// The complex transform halves polynomials: a block holds the signal modulo x^m - r, and the roots
// of r lead to two blocks of half the size. So every block has one twiddle factor for all of its
// butterflies, the factors are the same for every length, and the results come out in bit-reversed
// order.
#include "common_audio/real_dft.h"

#include <bit>
#include <cmath>
#include <numbers>
#include <utility>

namespace OrvanRTC {
namespace {

// The caller's work areas, filled for one length and used for it and every shorter one.
//   ip[0]: floats in the twiddle table, a quarter of that length; ip[1]: the same for the cosines
//   ip[2...]: reversed numbers of half the index bits
//   w: twiddle factors of the even blocks (cosine, sine), then the cosines of the first quarter
//   turn
struct Tables {
  int* ip;
  float* w;

  const float* Twiddles() const { return w; }
  const float* Cosines() const { return w + ip[0]; }
};

int Reverse(int value, int bits) {
  int reversed = 0;
  for (int bit = 0; bit < bits; ++bit) reversed |= ((value >> bit) & 1) << (bits - 1 - bit);
  return reversed;
}

// Index bits of n/2 complex values.
int IndexBits(int n) { return std::countr_zero(static_cast<unsigned>(n)) - 1; }

void FillTables(int n, Tables tables) {
  const int quarter = n / 4;
  tables.ip[0] = quarter;
  tables.ip[1] = quarter;

  const int half_bits = IndexBits(n) / 2;
  for (int i = 0; i < 1 << half_bits; ++i) tables.ip[2 + i] = Reverse(i, half_bits);

  // Block 2j has the angle of j with its bits mirrored at the point, below a quarter turn.
  int block_bits = 0;
  while (1 << block_bits < quarter / 2) ++block_bits;
  for (int j = 0; j < quarter / 2; ++j) {
    const double angle = 2 * std::numbers::pi * Reverse(j, block_bits) / (1 << block_bits) / 4;
    tables.w[2 * j] = static_cast<float>(std::cos(angle));
    tables.w[2 * j + 1] = static_cast<float>(std::sin(angle));
  }
  float* cosines = tables.w + quarter;
  for (int k = 0; k < quarter; ++k) {
    cosines[k] = static_cast<float>(std::cos(2 * std::numbers::pi * k / n));
  }
}

// Splits a block of 4 * quarter complex values into four of a quarter. w1 is the twiddle factor of
// its second step, w2 = w1 * w1 that of the first.
void SplitInFour(float* block, int quarter, float w1_re, float w1_im) {
  const float w2_re = w1_re * w1_re - w1_im * w1_im;
  const float w2_im = 2 * w1_re * w1_im;
  const float w3_re = w1_re * w2_re - w1_im * w2_im;
  const float w3_im = w1_re * w2_im + w1_im * w2_re;
  float* x0 = block;
  float* x1 = x0 + 2 * quarter;
  float* x2 = x1 + 2 * quarter;
  float* x3 = x2 + 2 * quarter;
  for (int i = 0; i < 2 * quarter; i += 2) {
    const float a1_re = w1_re * x1[i] - w1_im * x1[i + 1];
    const float a1_im = w1_re * x1[i + 1] + w1_im * x1[i];
    const float a2_re = w2_re * x2[i] - w2_im * x2[i + 1];
    const float a2_im = w2_re * x2[i + 1] + w2_im * x2[i];
    const float a3_re = w3_re * x3[i] - w3_im * x3[i + 1];
    const float a3_im = w3_re * x3[i + 1] + w3_im * x3[i];
    const float even_sum_re = x0[i] + a2_re, even_sum_im = x0[i + 1] + a2_im;
    const float even_difference_re = x0[i] - a2_re, even_difference_im = x0[i + 1] - a2_im;
    const float odd_sum_re = a1_re + a3_re, odd_sum_im = a1_im + a3_im;
    const float odd_difference_re = a1_re - a3_re, odd_difference_im = a1_im - a3_im;
    x0[i] = even_sum_re + odd_sum_re;
    x0[i + 1] = even_sum_im + odd_sum_im;
    x1[i] = even_sum_re - odd_sum_re;
    x1[i + 1] = even_sum_im - odd_sum_im;
    x2[i] = even_difference_re - odd_difference_im;
    x2[i + 1] = even_difference_im + odd_difference_re;
    x3[i] = even_difference_re + odd_difference_im;
    x3[i + 1] = even_difference_im - odd_difference_re;
  }
}

void SplitInTwo(float* block, int half) {
  for (int i = 0; i < 2 * half; ++i) {
    const float sum = block[i] + block[2 * half + i];
    block[2 * half + i] = block[i] - block[2 * half + i];
    block[i] = sum;
  }
}

void SwapReversed(float* data, int bits, Tables tables) {
  // The table was made for a length that may be greater, so its entries have more bits.
  const int half_bits = bits / 2;
  const int extra_bits = IndexBits(4 * tables.ip[0]) / 2 - half_bits;
  const int* reversed = tables.ip + 2;
  const int middles = 1 << (bits & 1);
  for (int high = 0; high < 1 << half_bits; ++high) {
    for (int middle = 0; middle < middles; ++middle) {
      for (int low = 0; low < 1 << half_bits; ++low) {
        const int i = (high << (bits - half_bits)) | (middle << half_bits) | low;
        const int j = ((reversed[low] >> extra_bits) << (bits - half_bits)) |
                      (middle << half_bits) | (reversed[high] >> extra_bits);
        if (i < j) {
          std::swap(data[2 * i], data[2 * j]);
          std::swap(data[2 * i + 1], data[2 * j + 1]);
        }
      }
    }
  }
}

// Sum over j of z[j] exp(+2 pi i j k / size) for size = 2^bits complex values.
void ComplexTransform(float* data, int bits, Tables tables) {
  const int size = 1 << bits;
  int blocks = 1;
  if (bits & 1) {
    SplitInTwo(data, size / 2);
    blocks = 2;
  }
  const float* twiddles = tables.Twiddles();
  for (; blocks < size; blocks *= 4) {
    const int block_size = size / blocks;
    for (int block = 0; block < blocks; ++block) {
      SplitInFour(data + 2 * block * block_size, block_size / 4, twiddles[2 * block],
                  twiddles[2 * block + 1]);
    }
  }
  SwapReversed(data, bits, tables);
}

// Spectrum of the n/2 complex values <-> spectrum of the n real ones, without the bins 0 and n/2.
// With sign = 1 forward. With sign = -1 back, the result being conjugated.
void ConvertSpectrum(int n, float* data, Tables tables, float sign) {
  const int quarter = n / 4;
  const int step = tables.ip[1] / quarter;
  const float* cosines = tables.Cosines();
  for (int k = 1; k < quarter; ++k) {
    float* low = data + 2 * k;
    float* high = data + n - 2 * k;
    const float cosine = cosines[k * step];
    const float sine = cosines[(quarter - k) * step];
    // Even and odd samples' parts: half the sum and half the difference with the mirrored
    // conjugate.
    const float even_re = 0.5f * (low[0] + high[0]);
    const float even_im = 0.5f * (low[1] - high[1]);
    const float difference_re = 0.5f * (low[0] - high[0]);
    const float difference_im = 0.5f * (low[1] + high[1]);
    const float odd_re = cosine * difference_im + sign * sine * difference_re;
    const float odd_im = sine * difference_im - sign * cosine * difference_re;
    low[0] = even_re + sign * odd_re;
    low[1] = sign * (even_im + odd_im);
    high[0] = even_re - sign * odd_re;
    high[1] = sign * (odd_im - even_im);
  }
}

}  // namespace

void RealDft(int n, int direction, float* data, int* ip, float* w) {
  const Tables tables = {ip, w};
  if (n >= 4 && n > 4 * ip[0]) FillTables(n, tables);

  if (direction >= 0) {
    if (n >= 4) {
      ComplexTransform(data, IndexBits(n), tables);
      ConvertSpectrum(n, data, tables, 1);
    }
    const float sum = data[0] + data[1];
    data[1] = data[0] - data[1];
    data[0] = sum;
    return;
  }

  const float half_difference = 0.5f * (data[0] - data[1]);
  data[0] = 0.5f * (data[0] + data[1]);
  data[1] = half_difference;
  if (n < 4) return;
  // The inverse is the forward transform between two conjugations; ConvertSpectrum does the first.
  data[1] = -data[1];
  data[n / 2 + 1] = -data[n / 2 + 1];
  ConvertSpectrum(n, data, tables, -1);
  ComplexTransform(data, IndexBits(n), tables);
  for (int i = 1; i < n; i += 2) data[i] = -data[i];
}

}  // namespace OrvanRTC
