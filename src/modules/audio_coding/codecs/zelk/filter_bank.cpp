/*
 * Splits a signal into two half-rate bands and joins two such bands again, with one symmetric
 * 64-tap filter. Its even and odd taps are run separately over the samples; the sum of both
 * results is the low band, the difference the high band. Merging runs the same two halves over
 * each band and interleaves the outputs. Each direction carries its history from frame to frame in
 * its own state, so frames must come in order.
 */
#include "modules/audio_coding/codecs/zelk/filter_bank.h"

#include <algorithm>

#include "modules/audio_coding/codecs/zelk/signal_routines.h"

namespace OrvanRTC {
namespace {

constexpr int kPhaseTaps = kZelkQmfTaps / 2;

// The second half repeats the first one backwards.
constexpr int16_t kZelkQmfFilter[kPhaseTaps] = {2,    -7,    -7,   18,   15,    -39,   -25,  75,
                                                35,   -130,  -41,  212,  38,    -327,  -17,  483,
                                                -32,  -689,  124,  956,  -283,  -1307, 543,  1780,
                                                -973, -2467, 1733, 3633, -3339, -6409, 9059, 30153};

// The even and the odd taps, last one first, so that samples and taps run in the same direction.
struct Phases {
  int16_t even[kPhaseTaps];
  int16_t odd[kPhaseTaps];
};
// By symmetry tap 62 equals tap 1, so even[0] is -7, and odd is even read backwards.
constexpr Phases kPhases = [] {
  Phases phases = {};
  for (int q = 0; q < kPhaseTaps / 2; ++q) {
    phases.even[kPhaseTaps - 1 - q] = phases.odd[q] = kZelkQmfFilter[2 * q];
    phases.odd[kPhaseTaps - 1 - q] = phases.even[q] = kZelkQmfFilter[2 * q + 1];
  }
  return phases;
}();

// newest is the last of the samples that the phase covers. No sum leaves 32 bits.
int64_t Filter(const int16_t (&phase)[kPhaseTaps], const int16_t* newest) {
  return InnerProduct(phase, newest - (kPhaseTaps - 1), kPhaseTaps);
}

int16_t RoundAndLimit(int64_t sum_Q15) {
  // Adds a half before the shift, so 1.5 becomes 2 and -1.5 becomes -1.
  return static_cast<int16_t>(std::clamp<int64_t>((sum_Q15 + 16384) >> 15, -32767, 32767));
}

}  // namespace

void ZelkQmfSplit(ZelkQmfSplitState* state, const int16_t* in, int length, int16_t* low,
                  int16_t* high) {
  // Every other sample, history first. The odd ones are a sample behind the even ones.
  int16_t even[kPhaseTaps - 1 + kZelkMaxBandFrame];
  int16_t odd[kPhaseTaps + kZelkMaxBandFrame];
  for (int i = 0; i < kPhaseTaps; ++i) odd[i] = state->memory[2 * i];
  for (int i = 0; i < kPhaseTaps - 1; ++i) even[i] = state->memory[2 * i + 1];
  for (int i = 0; i < length / 2; ++i) {
    // The 64 taps add up to about 2 in Q15, and halving the input makes up for that: a steady 1000
    // gives 1000 in the low band and 0 in the high one.
    even[kPhaseTaps - 1 + i] = static_cast<int16_t>(in[2 * i] >> 1);
    odd[kPhaseTaps + i] = static_cast<int16_t>(in[2 * i + 1] >> 1);
  }
  // Saved before any output is written, because the low band may overwrite the input. length must
  // be at least 63.
  for (int i = 0; i < kZelkQmfTaps - 1; ++i) {
    state->memory[i] = static_cast<int16_t>(in[length - kZelkQmfTaps + 1 + i] >> 1);
  }
  for (int k = 0; k < length / 2; ++k) {
    const int64_t even_sum = Filter(kPhases.even, even + kPhaseTaps - 1 + k);
    const int64_t odd_sum = Filter(kPhases.odd, odd + kPhaseTaps - 1 + k);
    low[k] = RoundAndLimit(even_sum + odd_sum);
    high[k] = RoundAndLimit(even_sum - odd_sum);
  }
}

void ZelkQmfMerge(ZelkQmfMergeState* state, const int16_t* low, const int16_t* high, int length,
                  int16_t* out) {
  const int band = length / 2;
  int16_t l[kPhaseTaps + kZelkMaxBandFrame];
  int16_t h[kPhaseTaps + kZelkMaxBandFrame];
  // Both bands are copied and the history is saved before the first output, as `out` may be the
  // low band. This also works for a band shorter than the history, which then keeps some older
  // samples.
  std::copy_n(state->low, kPhaseTaps, l);
  std::copy_n(state->high, kPhaseTaps, h);
  std::copy_n(low, band, l + kPhaseTaps);
  std::copy_n(high, band, h + kPhaseTaps);
  std::copy_n(l + band, kPhaseTaps, state->low);
  std::copy_n(h + band, kPhaseTaps, state->high);
  for (int n = 0; n < band; ++n) {
    const int16_t* const newest_low = l + kPhaseTaps + n;
    const int16_t* const newest_high = h + kPhaseTaps + n;
    out[2 * n] =
        RoundAndLimit(Filter(kPhases.even, newest_low) - Filter(kPhases.even, newest_high));
    out[2 * n + 1] =
        RoundAndLimit(Filter(kPhases.odd, newest_low) + Filter(kPhases.odd, newest_high));
  }
}

}  // namespace OrvanRTC
