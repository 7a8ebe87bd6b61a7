#include "common_audio/resampler/rate_stages.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

#include <type_traits>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

// --- By two --------------------------------------------------------------------------------------

// Two values that go through the same operations side by side, in the elements 0 and 2; the other
// elements hold whatever comes out.
using Pair = int32_t __attribute__((vector_size(16)));

Pair MakePair(int32_t a, int32_t b) { return Pair{a, 0, b, 0}; }

Pair Multiply(Pair a, Pair b) {
#if defined(__SSE2__)
  // The low halves of the unsigned products are those of the signed ones.
  return reinterpret_cast<Pair>(
      _mm_mul_epu32(reinterpret_cast<__m128i>(a), reinterpret_cast<__m128i>(b)));
#else
  return a * b;
#endif
}

// Towards zero; a negative exact multiple comes out one too high.
Pair Shift14(Pair value) {
  return (value >> 14) - (value < 0);  // a true comparison is -1
}

// The two branches of three first-order all-pass sections each. State: the four words of branch A,
// then those of branch B.
class Branches {
 public:
  explicit Branches(int32_t* state) : state_(state) {
    for (int i = 0; i < 4; ++i) words_[i] = MakePair(state[i], state[4 + i]);
  }
  ~Branches() {
    for (int i = 0; i < 4; ++i) {
      state_[i] = words_[i][0];
      state_[4 + i] = words_[i][2];
    }
  }
  Branches(const Branches&) = delete;
  Branches& operator=(const Branches&) = delete;

  // Of an input for branch A and one for branch B.
  Pair Next(Pair value) {
    // Q15
    constexpr Pair kCoefficients[3] = {{3050, 0, 821, 0}, {9368, 0, 6110, 0}, {15063, 0, 12382, 0}};
    const Pair first = words_[0] + Multiply((value - words_[1] + 8192) >> 14, kCoefficients[0]);
    words_[0] = value;
    const Pair second = words_[1] + Multiply(Shift14(first - words_[2]), kCoefficients[1]);
    words_[1] = first;
    words_[3] = words_[2] + Multiply(Shift14(second - words_[3]), kCoefficients[2]);
    words_[2] = second;
    return words_[3];
  }

  int32_t NextMean(Pair value) {
    const Pair halves = Next(value) >> 1;
    return halves[0] + halves[2];
  }

 private:
  int32_t* const state_;
  Pair words_[4];
};

Pair ToQ15(const int16_t* a, const int16_t* b) { return (MakePair(*a, *b) << 15) + 16384; }
Pair ToQ15(const int32_t* a, const int32_t* b) { return MakePair(*a, *b); }

template <typename Out>
Out FromQ15(int32_t value) {
  if constexpr (std::is_same_v<Out, int16_t>) return SaturateToInt16(value >> 15);
  return static_cast<Out>(value >> 15);
}

template <typename In>
void LowPassAny(const In* in, int length, int32_t* out, int32_t* state) {
  // For the even outputs the odd inputs come one late; word 12 holds the last one of the block
  // before.
  Branches for_even(state);
  Branches for_odd(state + 8);
  int32_t previous_odd = state[12];
  for (int i = 0; i < length; i += 2) {
    const Pair inputs = ToQ15(in + i, in + i + 1);
    out[i] = for_even.NextMean(MakePair(previous_odd, inputs[0])) >> 15;
    out[i + 1] = for_odd.NextMean(inputs) >> 15;
    previous_odd = inputs[2];
  }
}

template <typename In, typename Out>
void UpBy2Any(const In* in, int length, Out* out, int32_t* state) {
  Branches branches(state);
  for (int i = 0; i < length; ++i) {
    const Pair outputs = branches.Next(ToQ15(in + i, in + i));
    out[2 * i] = FromQ15<Out>(outputs[2]);
    out[2 * i + 1] = FromQ15<Out>(outputs[0]);
  }
}

// --- By a fraction -------------------------------------------------------------------------------

constexpr int32_t kHalf = 16384;  // rounds the next stage's shift from Q15

template <int kTaps>
int32_t Forward(const int32_t* in, const int16_t (&taps)[kTaps]) {
  int32_t sum = kHalf;
  for (int i = 0; i < kTaps; ++i) sum += taps[i] * in[i];
  return sum;
}

template <int kTaps>
int32_t Backward(const int32_t* in, const int16_t (&taps)[kTaps]) {
  int32_t sum = kHalf;
  for (int i = 0; i < kTaps; ++i) sum += taps[i] * in[-i];
  return sum;
}

constexpr int16_t k48To32[2][8] = {{778, -2050, 1087, 23285, 12903, -3783, 441, 222},
                                   {222, 441, -3783, 12903, 23285, 1087, -2050, 778}};
constexpr int16_t k32To24[3][8] = {{767, -2362, 2434, 24406, 10620, -3838, 721, 90},
                                   {386, -381, -2646, 19062, 19062, -2646, -381, 386},
                                   {90, 721, -3838, 10620, 24406, 2434, -2362, 767}};

// Both blocks below are symmetric: one row serves an output forward and its mirror image backward.
struct Row {
  int16_t taps[9];
  int forward;   // first input
  int backward;  // first input, going down
};
constexpr Row k44To32[3] = {
    {{117, -669, 2245, -6183, 26267, 13529, -3245, 845, -138}, 0, 17},
    {{-101, 612, -2283, 8532, 29790, -5138, 1789, -524, 91}, 2, 15},
    {{50, -292, 1016, -3064, 32010, 3933, -1147, 315, -53}, 3, 14},
};
constexpr int16_t k44To32Middle[9] = {-156, 974, -3863, 18603, 21691, -6246, 2353, -712, 126};
constexpr Row k32To22[5] = {
    {{127, -712, 2359, -6333, 23456, 16775, -3695, 945, -154}, 0, 22},
    {{-39, 230, -830, 2785, 32366, -2324, 760, -218, 38}, 2, 20},
    {{117, -663, 2222, -6133, 26634, 13070, -3174, 831, -137}, 3, 19},
    {{-77, 457, -1677, 5958, 31175, -4136, 1405, -408, 71}, 5, 17},
    {{98, -560, 1900, -5406, 29240, 9423, -2480, 663, -110}, 6, 16},
};

int32_t Keep(int32_t value) { return value; }

template <typename Out, typename Finish>
void From32To22Any(const int32_t* in, int blocks, Out* out, Finish finish) {
  for (int block = 0; block < blocks; ++block, in += 16, out += 11) {
    out[0] = finish(in[3] * 32768 + kHalf);
    for (int i = 0; i < 5; ++i) {
      out[1 + i] = finish(Forward(in + k32To22[i].forward, k32To22[i].taps));
      out[10 - i] = finish(Backward(in + k32To22[i].backward, k32To22[i].taps));
    }
  }
}

}  // namespace

void DownBy2(const int16_t* in, int length, int32_t* out, int32_t* state) {
  Branches branches(state);
  for (int i = 0; i < length / 2; ++i) {
    out[i] = branches.NextMean(ToQ15(in + 2 * i, in + 2 * i + 1));
  }
}

void DownBy2(const int32_t* in, int length, int16_t* out, int32_t* state) {
  Branches branches(state);
  for (int i = 0; i < length / 2; ++i) {
    out[i] = FromQ15<int16_t>(branches.NextMean(ToQ15(in + 2 * i, in + 2 * i + 1)));
  }
}

void LowPass(const int16_t* in, int length, int32_t* out, int32_t* state) {
  LowPassAny(in, length, out, state);
}
void LowPass(const int32_t* in, int length, int32_t* out, int32_t* state) {
  LowPassAny(in, length, out, state);
}

void UpBy2(const int16_t* in, int length, int32_t* out, int32_t* state) {
  UpBy2Any(in, length, out, state);
}
void UpBy2(const int32_t* in, int length, int16_t* out, int32_t* state) {
  UpBy2Any(in, length, out, state);
}

void From48To32(const int32_t* in, int blocks, int32_t* out) {
  for (int block = 0; block < blocks; ++block, in += 3, out += 2) {
    for (int i = 0; i < 2; ++i) out[i] = Forward(in + i, k48To32[i]);
  }
}

void From32To24(const int32_t* in, int blocks, int32_t* out) {
  for (int block = 0; block < blocks; ++block, in += 4, out += 3) {
    for (int i = 0; i < 3; ++i) out[i] = Forward(in + i, k32To24[i]);
  }
}

void From44To32(const int32_t* in, int blocks, int32_t* out) {
  for (int block = 0; block < blocks; ++block, in += 11, out += 8) {
    out[0] = in[3] * 32768 + kHalf;
    for (int i = 0; i < 3; ++i) {
      out[1 + i] = Forward(in + k44To32[i].forward, k44To32[i].taps);
      out[7 - i] = Backward(in + k44To32[i].backward, k44To32[i].taps);
    }
    out[4] = Forward(in + 5, k44To32Middle);
  }
}

void From32To22(const int32_t* in, int blocks, int32_t* out) {
  From32To22Any(in, blocks, out, Keep);
}
void From32To22(const int32_t* in, int blocks, int16_t* out) {
  From32To22Any(in, blocks, out, FromQ15<int16_t>);
}

}  // namespace OrvanRTC
