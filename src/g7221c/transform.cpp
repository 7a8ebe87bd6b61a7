// Two things here could not be confirmed against another codec: kCoefficientScale, and the phase of
// the transform, which Fold and Unfold decide.
#include "g7221c/transform.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "g7221c/basic_operators.h"

namespace OrvanRTC {
namespace {

constexpr int kHalf = kFrameSize / 2;
constexpr int kCoreSize = 10;
constexpr int kStages = 6;  // from 640 down to 10

// One unit of a coefficient, in samples, for an orthonormal transform. Half of it is 6 dB.
constexpr double kCoefficientScale = 1.0 / 32;

// What the integer stages multiply by; the windows make up for the rest.
constexpr double kAnalysisCore = 0.2;   // and each stage halves
constexpr double kSynthesisCore = 1.6;  // and the first stage halves
constexpr double kSynthesisOutput = 4;

int16_t Scaled(double value, double unit) {
  return static_cast<int16_t>(std::lround(std::min(value * unit, 32767.0)));
}

struct Tables {
  int16_t analysis_window[kFrameSize];
  int16_t synthesis_window[kFrameSize];
  int16_t analysis_core[kCoreSize][kCoreSize];   // Q15
  int16_t synthesis_core[kCoreSize][kCoreSize];  // Q14
  // Q15; the angles of the stage with length n begin at n / 2 - kCoreSize.
  int16_t cosine[kFrameSize];
  int16_t sine[kFrameSize];

  Tables() {
    constexpr double kPi = std::numbers::pi;
    const double norm = std::sqrt(2.0 / kFrameSize);
    const double analysis = norm * kCoefficientScale * (1 << kStages) / kAnalysisCore;
    const double synthesis = norm / kCoefficientScale / (kSynthesisCore / 2) / kSynthesisOutput;
    for (int n = 0; n < kFrameSize; ++n) {
      const double window = std::sin(kPi * (n + 0.5) / (2 * kFrameSize));
      analysis_window[n] = Scaled(analysis * window, 32768);
      synthesis_window[n] = Scaled(synthesis * window, 32768);
    }
    for (int k = 0; k < kCoreSize; ++k) {
      for (int j = 0; j < kCoreSize; ++j) {
        const double cosine_kj = std::cos(kPi / kCoreSize * (j + 0.5) * (k + 0.5));
        analysis_core[k][j] = Scaled(kAnalysisCore * cosine_kj, 32768);
        synthesis_core[k][j] = Scaled(kSynthesisCore * cosine_kj, 16384);
      }
    }
    for (int n = 2 * kCoreSize; n <= kFrameSize; n *= 2) {
      for (int k = 0; k < n / 2; ++k) {
        const double angle = kPi * (2 * k + 1) / (4 * n);
        cosine[n / 2 - kCoreSize + k] = Scaled(std::cos(angle), 32768);
        sine[n / 2 - kCoreSize + k] = Scaled(std::sin(angle), 32768);
      }
    }
  }
};

const Tables& GetTables() {
  static const Tables tables;
  return tables;
}

// A cosine transform of type IV is two of half the length, of the sums and of the differences of
// neighbours, whose results are then rotated against each other. Each half stays in its block.

// Every second odd sum is rounded up, the others down, which keeps the sound free of a bias.
void SplitHalved(int length, const int16_t* input, int16_t* output) {
  for (int block = 0; block < kFrameSize; block += length) {
    for (int j = 0; j < length / 2; ++j) {
      const int low = input[block + 2 * j] + j % 2;
      const int high = input[block + 2 * j + 1];
      output[block + j] = static_cast<int16_t>((low + high) >> 1);
      output[block + length - 1 - j] = static_cast<int16_t>((low - high) >> 1);
    }
  }
}

void SplitSaturated(int length, const int16_t* input, int16_t* output) {
  for (int block = 0; block < kFrameSize; block += length) {
    for (int j = 0; j < length / 2; ++j) {
      const int16_t low = input[block + 2 * j];
      const int16_t high = input[block + 2 * j + 1];
      output[block + j] = add(low, high);
      output[block + length - 1 - j] = sub(low, high);
    }
  }
}

// The matrix has 16 - whole_bits fractional bits.
void Core(const int16_t (&matrix)[kCoreSize][kCoreSize], int whole_bits, const int16_t* input,
          int16_t* output) {
  for (int block = 0; block < kFrameSize; block += kCoreSize) {
    for (int k = 0; k < kCoreSize; ++k) {
      int32_t sum = 0;
      for (int j = 0; j < kCoreSize; ++j) sum = L_mac0(sum, matrix[k][j], input[block + j]);
      output[block + k] = round(L_shl(sum, whole_bits));
    }
  }
}

void Join(int length, const int16_t* input, int16_t* output) {
  const int16_t* cosine = GetTables().cosine + length / 2 - kCoreSize;
  const int16_t* sine = GetTables().sine + length / 2 - kCoreSize;
  for (int block = 0; block < kFrameSize; block += length) {
    for (int k = 0; k < length / 2; ++k) {
      const int16_t a = input[block + k];
      const int16_t b =
          k % 2 == 0 ? input[block + length / 2 + k] : negate(input[block + length / 2 + k]);
      output[block + k] = round(L_mac(L_mult(cosine[k], a), sine[k], b));
      output[block + length - 1 - k] = round(L_mac(L_mult(negate(sine[k]), a), cosine[k], b));
    }
  }
}

// The values are used up.
void CosineTransform(bool analysis, int16_t* values, int16_t* result) {
  int16_t* from = values;
  int16_t* to = result;
  for (int length = kFrameSize; length > kCoreSize; length /= 2, std::swap(from, to)) {
    if (analysis || length == kFrameSize) {
      SplitHalved(length, from, to);
    } else {
      SplitSaturated(length, from, to);
    }
  }
  if (analysis) {
    Core(GetTables().analysis_core, 1, from, to);
  } else {
    Core(GetTables().synthesis_core, 2, from, to);
  }
  std::swap(from, to);
  for (int length = 2 * kCoreSize; length <= kFrameSize; length *= 2, std::swap(from, to)) {
    Join(length, from, to);
  }
}

// Two frames to one.
void Fold(const int16_t* previous, const int16_t* current, int16_t* folded) {
  const int16_t* window = GetTables().analysis_window;
  for (int n = 0; n < kHalf; ++n) {
    const int below = kHalf - 1 - n;
    const int above = kHalf + n;
    const int last = kFrameSize - 1 - n;
    folded[n] =
        round(L_mac(L_mult(window[below], previous[below]), window[above], previous[above]));
    folded[kHalf + n] =
        round(L_mac(L_mult(window[last], current[n]), negate(window[n]), current[last]));
  }
}

// The other way: the second half of the unwindowed frame waits for the next one.
void Unfold(const int16_t* unwindowed, const int16_t* overlap, int16_t* samples) {
  const int16_t* window = GetTables().synthesis_window;
  for (int n = 0; n < kHalf; ++n) {
    const int below = kHalf - 1 - n;
    const int above = kHalf + n;
    const int last = kFrameSize - 1 - n;
    samples[n] =
        round(L_shl(L_mac(L_mult(window[n], unwindowed[below]), window[last], overlap[n]), 2));
    samples[above] = round(L_shl(
        L_mac(L_mult(window[above], unwindowed[n]), negate(window[below]), overlap[below]), 2));
  }
}

// As far up as the transform of such samples surely fits.
int AnalysisShift(const int16_t* folded) {
  int16_t peak = 0;
  int32_t total = 0;
  for (int n = 0; n < kFrameSize; ++n) {
    peak = std::max(peak, abs_s(folded[n]));
    total = L_add(total, abs_s(folded[n]));
  }
  int shift = 0;
  if (peak < 14000) {
    const int16_t size = shr(mult(peak < 438 ? peak + 1 : peak, 9587), 4);
    shift = size == 0 ? 9 : norm_s(size) - 6;
  }
  return peak < total >> 7 ? shift - 1 : shift;
}

}  // namespace

int G7221CMltAnalysis(const int16_t* samples, int16_t* history, int16_t* coefficients) {
  int16_t folded[kFrameSize];
  Fold(history, samples, folded);
  std::copy(samples, samples + kFrameSize, history);
  const int shift = AnalysisShift(folded);
  for (int16_t& value : folded) value = shl(value, shift);
  CosineTransform(true, folded, coefficients);
  return shift;
}

void G7221CMltSynthesis(const int16_t* coefficients, int shift, int16_t* overlap,
                        int16_t* samples) {
  int16_t values[kFrameSize];
  int16_t unwindowed[kFrameSize];
  std::copy(coefficients, coefficients + kFrameSize, values);
  CosineTransform(false, values, unwindowed);
  for (int16_t& value : unwindowed) value = shr(value, shift);
  Unfold(unwindowed, overlap, samples);
  std::copy(unwindowed + kHalf, unwindowed + kFrameSize, overlap);
}

}  // namespace OrvanRTC
