#include "common_audio/resampler/rate_stages.h"

#include <type_traits>

#include "common_audio/numbers.h"

namespace OrvanRTC {
namespace {

// --- By two --------------------------------------------------------------------------------------

constexpr int32_t kBranchA[3] = {3050, 9368, 15063};  // Q15, as all coefficients here
constexpr int32_t kBranchB[3] = {821, 6110, 12382};

int32_t ToQ15(int16_t value) { return value * 32768 + 16384; }
int32_t ToQ15(int32_t value) { return value; }

// Towards zero; a negative exact multiple comes out one too high.
int32_t Shift14(int32_t value) {
  const int32_t shifted = value >> 14;
  return shifted < 0 ? shifted + 1 : shifted;
}

// Three first-order all-pass sections. Holds its four state words in registers during a block.
class Cascade {
 public:
  Cascade(const int32_t (&coefficients)[3], int32_t* state)
      : coefficients_(coefficients),
        state_(state),
        s0_(state[0]),
        s1_(state[1]),
        s2_(state[2]),
        s3_(state[3]) {}
  ~Cascade() {
    state_[0] = s0_;
    state_[1] = s1_;
    state_[2] = s2_;
    state_[3] = s3_;
  }
  Cascade(const Cascade&) = delete;
  Cascade& operator=(const Cascade&) = delete;

  int32_t Next(int32_t value) {
    const int32_t first = s0_ + ((value - s1_ + 8192) >> 14) * coefficients_[0];
    s0_ = value;
    const int32_t second = s1_ + Shift14(first - s2_) * coefficients_[1];
    s1_ = first;
    s3_ = s2_ + Shift14(second - s3_) * coefficients_[2];
    s2_ = second;
    return s3_;
  }

 private:
  const int32_t (&coefficients_)[3];
  int32_t* const state_;
  int32_t s0_, s1_, s2_, s3_;
};

int32_t Mean(int32_t a, int32_t b) { return (a >> 1) + (b >> 1); }

template <typename Out>
Out FromQ15(int32_t value) {
  if constexpr (std::is_same_v<Out, int16_t>) return SaturateToInt16(value >> 15);
  return static_cast<Out>(value >> 15);
}

template <typename In>
void LowPassAny(const In* in, int length, int32_t* out, int32_t* state) {
  // The odd input before this block; the last cascade keeps its last input there.
  int32_t previous_odd = state[12];
  Cascade late_odd(kBranchA, state);
  Cascade early_even(kBranchB, state + 4);
  Cascade late_even(kBranchA, state + 8);
  Cascade early_odd(kBranchB, state + 12);
  for (int i = 0; i < length / 2; ++i) {
    const int32_t even = ToQ15(in[2 * i]);
    const int32_t odd = ToQ15(in[2 * i + 1]);
    out[2 * i] = Mean(late_odd.Next(previous_odd), early_even.Next(even)) >> 15;
    out[2 * i + 1] = Mean(late_even.Next(even), early_odd.Next(odd)) >> 15;
    previous_odd = odd;
  }
}

template <typename In, typename Out>
void UpBy2Any(const In* in, int length, Out* out, int32_t* state) {
  Cascade even(kBranchB, state);
  Cascade odd(kBranchA, state + 4);
  for (int i = 0; i < length; ++i) {
    const int32_t value = ToQ15(in[i]);
    out[2 * i] = FromQ15<Out>(even.Next(value));
    out[2 * i + 1] = FromQ15<Out>(odd.Next(value));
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
  Cascade even(kBranchA, state);
  Cascade odd(kBranchB, state + 4);
  for (int i = 0; i < length / 2; ++i) {
    out[i] = Mean(even.Next(ToQ15(in[2 * i])), odd.Next(ToQ15(in[2 * i + 1])));
  }
}

void DownBy2(const int32_t* in, int length, int16_t* out, int32_t* state) {
  Cascade even(kBranchA, state);
  Cascade odd(kBranchB, state + 4);
  for (int i = 0; i < length / 2; ++i) {
    out[i] = FromQ15<int16_t>(Mean(even.Next(in[2 * i]), odd.Next(in[2 * i + 1])));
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
