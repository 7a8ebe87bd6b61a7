#include "modules/audio_coding/codecs/g722/g722.h"

#include <algorithm>
#include <new>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr int kTaps = 12;  // of each half of the 24-tap filter that splits and joins the bands

// The even and the odd taps, for lines that hold the oldest value first; 8192 is unity.
constexpr int16_t kEvenTaps[kTaps] = {-11, 53, -156, 362, -805, 3876, 951, -210, 32, 12, -11, 3};
constexpr int16_t kOddTaps[kTaps] = {3, -11, 12, 32, -210, 951, 3876, -805, 362, -156, 53, -11};

// The last values of both halves, oldest first.
struct FilterLine {
  int16_t even[kTaps];
  int16_t odd[kTaps];
};

void Push(int16_t* line, int32_t value) {
  std::copy(line + 1, line + kTaps, line);
  line[kTaps - 1] = static_cast<int16_t>(value);
}

int32_t Filter(const int16_t* line, const int16_t* taps) {
  int32_t sum = 0;
  for (int i = 0; i < kTaps; ++i) sum += line[i] * taps[i];
  return sum;
}

// Decision levels of the lower band's quantiser.
constexpr int kLowLevels = 29;
constexpr int32_t kLowLevel[kLowLevels + 1] = {
    0,   35,  72,  110, 150,  190,  233,  276,  323,  370,  422,  473,  530,  587,  650,
    714, 786, 858, 940, 1023, 1121, 1219, 1339, 1458, 1612, 1765, 1980, 2195, 2557, 2919};
constexpr int32_t kHighLevel = 564;

// Differences that the codes stand for, in units of the scale factor, Q15. The coder adapts by the
// lower band's upper four bits, so that it may lose the other two on the way.
constexpr int32_t kLowDifference[64] = {
    -136,   -136,   -136,  -136,  -24808, -21904, -19008, -16704, -14984, -13512, -12280,
    -11192, -10232, -9360, -8576, -7856,  -7192,  -6576,  -6000,  -5456,  -4944,  -4464,
    -4008,  -3576,  -3168, -2776, -2400,  -2032,  -1688,  -1360,  -1040,  -728,   24808,
    21904,  19008,  16704, 14984, 13512,  12280,  11192,  10232,  9360,   8576,   7856,
    7192,   6576,   6000,  5456,  4944,   4464,   4008,   3576,   3168,   2776,   2400,
    2032,   1688,   1360,  1040,  728,    432,    136,    -432,   -136};
constexpr int32_t kLowCoarseDifference[16] = {0,     -20456, -12896, -8968, -6288, -4240,
                                              -2584, -1200,  20456,  12896, 8968,  6288,
                                              4240,  2584,   1200,   0};
constexpr int32_t kHighDifference[4] = {-7408, -1616, 7408, 1616};

// How the logarithmic scale factor follows each code (the lower band's without its last two bits).
constexpr int32_t kLowScaleStep[16] = {-60,  3042, 1198, 538, 334, 172, 58,  -30,
                                       3042, 1198, 538,  334, 172, 58,  -30, -60};
constexpr int32_t kHighScaleStep[4] = {798, -214, 798, -214};

// 2048 * 2^(i / 32)
constexpr int32_t kExponential[32] = {
    2048, 2093, 2139, 2186, 2233, 2282, 2332, 2383, 2435, 2489, 2543, 2599, 2656, 2714, 2774, 2834,
    2896, 2960, 3025, 3091, 3158, 3228, 3298, 3371, 3444, 3520, 3597, 3676, 3756, 3838, 3922, 4008};

int32_t Limit(int32_t value) { return std::clamp(value, -32768, 32767); }
bool SameSign(int32_t a, int32_t b) { return (a ^ b) >= 0; }

// Adaptive predictor and quantiser step of one band.
struct Band {
  int32_t estimate = 0;
  int32_t zero_estimate = 0;  // the part of the estimate that comes from past differences
  int32_t log_scale = 0;
  int32_t scale;
  int32_t pole[2] = {};
  int32_t zero[6] = {};
  int32_t differences[6] = {};  // doubled, newest first
  int32_t signals[2] = {};      // doubled, newest first
  int32_t partials[2] = {};     // newest first

  explicit Band(int32_t initial_scale) : scale(initial_scale) {}

  int32_t Difference(int32_t factor) const { return (scale * factor) >> 15; }

  // max_log_scale and octaves set the largest and the unit scale factor.
  void Adapt(int32_t difference, int32_t scale_step, int32_t max_log_scale, int octaves) {
    log_scale = std::clamp(((log_scale * 32512) >> 15) + scale_step, 0, max_log_scale);
    scale = 4 * ShiftRightW32(kExponential[(log_scale >> 6) & 31], octaves - (log_scale >> 11));

    const int32_t partial = Limit(difference + zero_estimate);
    const int32_t signal = Limit(estimate + difference);
    const bool same = SameSign(partial, partials[0]);
    const int32_t turn = same ? std::min(-Limit(4 * pole[0]), 32767) : Limit(4 * pole[0]);
    pole[1] = std::clamp(Limit((turn >> 7) + (SameSign(partial, partials[1]) ? 128 : -128) +
                               ((pole[1] * 32512) >> 15)),
                         -12288, 12288);
    const int32_t limit = 15360 - pole[1];
    pole[0] = std::clamp(Limit((same ? 192 : -192) + ((pole[0] * 32640) >> 15)), -limit, limit);

    const int32_t gain = difference == 0 ? 0 : 128;
    for (int i = 0; i < 6; ++i) {
      zero[i] =
          Limit((SameSign(difference, differences[i]) ? gain : -gain) + ((zero[i] * 32640) >> 15));
    }

    std::copy_backward(differences, differences + 5, differences + 6);
    differences[0] = Limit(2 * difference);
    signals[1] = signals[0];
    signals[0] = Limit(2 * signal);
    partials[1] = partials[0];
    partials[0] = partial;

    zero_estimate = 0;
    for (int i = 5; i >= 0; --i) {
      zero_estimate = Limit(zero_estimate + ((zero[i] * differences[i]) >> 15));
    }
    estimate = Limit(Limit(((pole[0] * signals[0]) >> 15) + ((pole[1] * signals[1]) >> 15)) +
                     zero_estimate);
  }
};

}  // namespace

struct G722Instance {
  FilterLine line = {};
  Band low{32};
  Band high{8};

  void AdaptLow(int code) {
    low.Adapt(low.Difference(kLowCoarseDifference[code >> 2]), kLowScaleStep[code >> 2], 18432, 8);
  }
  void AdaptHigh(int code) {
    high.Adapt(high.Difference(kHighDifference[code]), kHighScaleStep[code], 22528, 10);
  }
};

namespace {

int QuantiseLow(const Band& band, int32_t signal) {
  const int32_t difference = Limit(signal - band.estimate);
  const int32_t magnitude = difference >= 0 ? difference : -difference - 1;
  int interval = 1;
  while (interval <= kLowLevels && magnitude >= (kLowLevel[interval] * 8 * band.scale) >> 15) {
    ++interval;
  }
  if (difference >= 0) return 62 - interval;
  return interval < 3 ? 64 - interval : 34 - interval;
}

int QuantiseHigh(const Band& band, int32_t signal) {
  const int32_t difference = Limit(signal - band.estimate);
  const int32_t magnitude = difference >= 0 ? difference : -difference - 1;
  const bool small = magnitude < (kHighLevel * 8 * band.scale) >> 15;
  return (difference >= 0 ? 2 : 0) + (small ? 1 : 0);
}

int32_t Reconstruct(const Band& band, int32_t factor) {
  return std::clamp(band.estimate + band.Difference(factor), -16384, 16383);
}

}  // namespace

int G722_Create(G722Instance** instance) {
  *instance = new (std::nothrow) G722Instance;
  return *instance ? 0 : -1;
}

int G722_Init(G722Instance* instance) {
  if (!instance) return -1;
  *instance = G722Instance();
  return 0;
}

void G722_Free(G722Instance* instance) { delete instance; }

int G722_Encode(G722Instance* instance, const int16_t* samples, int count, uint8_t* output) {
  G722Instance& state = *instance;
  for (int i = 0; i < count / 2; ++i) {
    Push(state.line.odd, samples[2 * i]);
    Push(state.line.even, samples[2 * i + 1]);
    const int32_t even = Filter(state.line.even, kEvenTaps);
    const int32_t odd = Filter(state.line.odd, kOddTaps);

    const int low = QuantiseLow(state.low, (even + odd) >> 14);
    state.AdaptLow(low);
    const int high = QuantiseHigh(state.high, (even - odd) >> 14);
    state.AdaptHigh(high);
    output[i] = static_cast<uint8_t>(high << 6 | low);
  }
  return count / 2;
}

int G722_Decode(G722Instance* instance, const uint8_t* payload, int length, int16_t* output,
                int16_t* speech_type) {
  G722Instance& state = *instance;
  for (int i = 0; i < length; ++i) {
    const int low = payload[i] & 0x3F;
    const int high = payload[i] >> 6;
    const int32_t low_signal = Reconstruct(state.low, kLowDifference[low]);
    const int32_t high_signal = Reconstruct(state.high, kHighDifference[high]);
    state.AdaptLow(low);
    state.AdaptHigh(high);

    Push(state.line.even, low_signal - high_signal);
    Push(state.line.odd, low_signal + high_signal);
    output[2 * i] = SaturateToInt16(Filter(state.line.even, kEvenTaps) >> 11);
    output[2 * i + 1] = SaturateToInt16(Filter(state.line.odd, kOddTaps) >> 11);
  }
  *speech_type = 1;
  return 2 * length;
}

}  // namespace OrvanRTC
