// Fixed-point Fourier transform of complex values, and the transform of real signals built on it.
#include <array>
#include <cmath>
#include <new>
#include <numbers>
#include <utility>

#include "common/numbers.h"
#include "common_audio/signal_processing/routine_table.h"

namespace OrvanRTC {

// Transforms complex data in place with radix-2 stages that expect bit-reversed input, so the
// reordering has to run first. Each forward stage halves the values, while the inverse shifts only
// as far as the current peak demands and returns the total. The real transforms run both steps on
// a stack buffer of complex values and use the symmetry of the spectrum to pass only half of it;
// their handle holds nothing but the order. All stages take their twiddle factors from one sine
// table.
struct SplRealFft {
  int32_t order;
};

namespace {

constexpr int kMaxFftSize = 1 << kSplMaxFftOrder;

// Q15; the cosine of an index is the sine a quarter turn (256 entries) later.
const std::array<int16_t, kMaxFftSize> kSineTable = [] {
  std::array<int16_t, kMaxFftSize> table;
  for (int i = 0; i < kMaxFftSize; ++i) {
    table[i] = static_cast<int16_t>(32767 * std::sin(2 * std::numbers::pi * i / kMaxFftSize));
  }
  return table;
}();

constexpr int ReverseBits(int value, int bits) {
  int reversed = 0;
  for (int bit = 0; bit < bits; ++bit) reversed |= ((value >> bit) & 1) << (bits - 1 - bit);
  return reversed;
}

struct Swap {
  int16_t low;
  int16_t high;
};

// The pairs to exchange for a frequent size.
template <int kStages, int kPairs>
constexpr std::array<Swap, kPairs> MakeSwapList() {
  std::array<Swap, kPairs> list = {};
  int count = 0;
  for (int i = 0; i < 1 << kStages; ++i) {
    const int reversed = ReverseBits(i, kStages);
    // Takes each pair once and skips indices that equal their own reversal; a second exchange
    // would undo the first.
    if (i < reversed) {
      list[count++] = {static_cast<int16_t>(i), static_cast<int16_t>(reversed)};
    }
  }
  return list;
}
// Of 128 indices, 16 read the same reversed, which leaves 112 or 56 pairs; of 256 it is 240 or 120
// pairs. With too small a count the constant evaluation would write past the array, which does not
// compile.
constexpr auto kSwaps7 = MakeSwapList<7, 56>();
constexpr auto kSwaps8 = MakeSwapList<8, 120>();

void SwapValues(int16_t* data, int i, int j) {
  std::swap(data[2 * i], data[2 * j]);
  std::swap(data[2 * i + 1], data[2 * j + 1]);
}

// Runs one stage of butterflies over 2^stages values. Combine takes a part of the first value, the
// same part of the second and that of the second times its twiddle factor (Q15 products,
// unrounded); it leaves their sum and their difference.
template <typename Combine>
void RunStage(int16_t* data, int stages, int stage, int twiddle_sign, Combine combine) {
  const int half = 1 << stage;
  const int size = 1 << stages;
  int16_t twiddles_re[kMaxFftSize / 2];
  int16_t twiddles_im[kMaxFftSize / 2];
  for (int m = 0; m < half; ++m) {
    // Spreads the angles of this stage over half a turn of the 1024-entry table. Stage 2 with m =
    // 1 gives 1 << 7 = 128, an eighth of a turn. The angle stays below 512, so the cosine's offset
    // of 256 cannot leave the table.
    const int angle = m << (kSplMaxFftOrder - 1 - stage);
    twiddles_re[m] = kSineTable[angle + kMaxFftSize / 4];
    twiddles_im[m] = static_cast<int16_t>(twiddle_sign * kSineTable[angle]);
  }
  for (int begin = 0; begin < size; begin += 2 * half) {
    int16_t* __restrict first = data + 2 * begin;
    int16_t* __restrict second = first + 2 * half;
    for (int m = 0; m < half; ++m) {
      // Both parts are read before the first combine, which overwrites the real part that the
      // imaginary product still needs.
      const int32_t re = second[2 * m], im = second[2 * m + 1];
      const int32_t wr = twiddles_re[m], wi = twiddles_im[m];
      combine(first[2 * m], second[2 * m], wr * re - wi * im);
      combine(first[2 * m + 1], second[2 * m + 1], wr * im + wi * re);
    }
  }
}

}  // namespace

void SplComplexBitReverse(int16_t* data, int stages) {
  if (stages == 7) {
    for (const Swap& swap : kSwaps7) SwapValues(data, swap.low, swap.high);
  } else if (stages == 8) {
    for (const Swap& swap : kSwaps8) SwapValues(data, swap.low, swap.high);
  } else {
    for (int i = 1; i < 1 << stages; ++i) {
      const int reversed = ReverseBits(i, stages);
      if (i < reversed) SwapValues(data, i, reversed);
    }
  }
}

int SplComplexFft(int16_t* data, int stages, int mode) {
  if (stages > kSplMaxFftOrder) return -1;
  for (int stage = 0; stage < stages; ++stage) {
    if (mode == 0) {
      RunStage(data, stages, stage, -1, [](int16_t& first, int16_t& second, int32_t product) {
        const int32_t value = first;
        const int32_t turned = product >> 15;
        second = static_cast<int16_t>((value - turned) >> 1);
        first = static_cast<int16_t>((value + turned) >> 1);
      });
    } else {
      RunStage(data, stages, stage, -1, [](int16_t& first, int16_t& second, int32_t product) {
        // Works with 14 extra fraction bits; 16384 is half of the final divisor 2^15, which
        // includes the halving. With first = 3 and a product of 0 this gives 2, where mode 0 gives
        // 1.
        const int32_t value = first * 16384 + 16384;
        const int32_t turned = (product + 1) >> 1;
        second = static_cast<int16_t>((value - turned) >> 15);
        first = static_cast<int16_t>((value + turned) >> 15);
      });
    }
  }
  return 0;
}

int SplComplexIfft(int16_t* data, int stages, int mode) {
  if (stages > kSplMaxFftOrder) return -1;
  int scale = 0;
  for (int stage = 0; stage < stages; ++stage) {
    // Just enough room for the growth of this stage, at most 1 + sqrt(2).
    const int largest = SplMaxAbsW16(data, 2 << stages);
    // 13573 * 2.414 is about 32768, so a larger peak needs one shift and a peak above 27146 needs
    // two. A peak of 20000 can grow to 48284, which one shift brings to 24142.
    const int shift = largest > 27146 ? 2 : largest > 13573 ? 1 : 0;
    scale += shift;
    if (mode == 0) {
      RunStage(data, stages, stage, 1, [shift](int16_t& first, int16_t& second, int32_t product) {
        const int32_t value = first;
        const int32_t turned = product >> 15;
        second = static_cast<int16_t>((value - turned) >> shift);
        first = static_cast<int16_t>((value + turned) >> shift);
      });
    } else {
      const int32_t round = 8192 << shift;
      RunStage(data, stages, stage, 1,
               [shift, round](int16_t& first, int16_t& second, int32_t product) {
                 const int32_t value = first * 16384 + round;
                 const int32_t turned = (product + 1) >> 1;
                 second = static_cast<int16_t>((value - turned) >> (14 + shift));
                 first = static_cast<int16_t>((value + turned) >> (14 + shift));
               });
    }
  }
  return scale;
}

namespace portable {

SplRealFft* RealFftCreate(int order) {
  // This bound keeps the stack buffers of the real transforms large enough, and with such an order
  // the complex transforms never return -1.
  if (order < 0 || order > kSplMaxFftOrder) return nullptr;
  return new (std::nothrow) SplRealFft{order};
}

void RealFftFree(SplRealFft* fft) { delete fft; }

int RealFftForward(const SplRealFft* fft, const int16_t* real_in, int16_t* complex_out) {
  int16_t buffer[2 * kMaxFftSize];
  const int size = 1 << fft->order;
  for (int i = 0; i < size; ++i) {
    buffer[2 * i] = real_in[i];
    buffer[2 * i + 1] = 0;
  }
  SplComplexBitReverse(buffer, fft->order);
  const int result = SplComplexFft(buffer, fft->order, 1);
  for (int i = 0; i < size + 2; ++i) complex_out[i] = buffer[i];
  return result;
}

int RealFftInverse(const SplRealFft* fft, const int16_t* complex_in, int16_t* real_out) {
  int16_t buffer[2 * kMaxFftSize];
  const int size = 1 << fft->order;
  for (int i = 0; i < size + 2; ++i) buffer[i] = complex_in[i];
  // The upper half of a real signal's spectrum is the conjugate of the lower.
  for (int bin = size / 2 + 1; bin < size; ++bin) {
    // For 8 samples, bins 5, 6 and 7 come from bins 3, 2 and 1.
    buffer[2 * bin] = complex_in[2 * (size - bin)];
    buffer[2 * bin + 1] = static_cast<int16_t>(-complex_in[2 * (size - bin) + 1]);
  }
  SplComplexBitReverse(buffer, fft->order);
  const int scale = SplComplexIfft(buffer, fft->order, 1);
  for (int i = 0; i < size; ++i) real_out[i] = buffer[2 * i];
  return scale;
}

}  // namespace portable
}  // namespace OrvanRTC
