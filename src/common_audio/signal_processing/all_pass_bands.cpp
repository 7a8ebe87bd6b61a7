// Two bands out of one and back, and conversion to half and double rate. All are made of branches
// of three first-order all-pass sections.
#include <array>

#include "common/numbers.h"
#include "common_audio/signal_processing/signal_processing.h"

namespace OrvanRTC {
namespace {

// value * coefficient / 65536, rounded down.
int32_t Scale(int32_t value, uint16_t coefficient) {
  // The product needs up to 48 bits, hence the 64-bit step; the result is no larger in magnitude
  // than value, so it fits again.
  return static_cast<int32_t>((int64_t{value} * coefficient) >> 16);
}

// Runs three sections in series, each giving last input + coefficient * (input - last output). One
// section's output is the next one's input, so four remembered values serve all three.
class AllPassBranch {
 public:
  using Coefficients = std::array<uint16_t, 3>;  // Q16
  using Memory = std::array<int32_t, 4>;         // last input, last output of each section

  AllPassBranch(const Coefficients& coefficients, const Memory& memory)
      : coefficients_(coefficients), memory_(memory) {}

  int32_t Next(int32_t value) {
    for (int section = 0; section < 3; ++section) {
      // memory_[section + 1] still holds this section's previous output here, as the next pass is
      // what overwrites it. The difference can need 33 bits and is therefore saturated. From zero
      // memory, 1024 with coefficient 6418 gives 100.
      const int32_t output =
          memory_[section] +
          Scale(SaturateToInt32(int64_t{value} - memory_[section + 1]), coefficients_[section]);
      memory_[section] = value;
      value = output;
    }
    memory_[3] = value;
    return value;
  }

  const Memory& memory() const { return memory_; }

 private:
  const Coefficients coefficients_;
  Memory memory_;
};

constexpr AllPassBranch::Coefficients kQmfBranch1 = {6418, 36982, 57261};
constexpr AllPassBranch::Coefficients kQmfBranch2 = {21333, 49062, 63010};
constexpr AllPassBranch::Coefficients kByTwoBranch1 = {12199, 37471, 60255};
constexpr AllPassBranch::Coefficients kByTwoBranch2 = {3284, 24441, 49528};

// The two-band filter's state has input and output of each section, so two values stand twice.
AllPassBranch::Memory LoadQmf(const int32_t* state) {
  // Entries 2 and 4 repeat 1 and 3, so they are skipped here, but SaveQmf writes them to keep the
  // layout complete.
  return {state[0], state[1], state[3], state[5]};
}
void SaveQmf(const AllPassBranch& branch, int32_t* state) {
  const auto& memory = branch.memory();
  for (int section = 0; section < 3; ++section) {
    state[2 * section] = memory[section];
    state[2 * section + 1] = memory[section + 1];
  }
}

AllPassBranch::Memory LoadByTwo(const int32_t* state) {
  return {state[0], state[1], state[2], state[3]};
}
void SaveByTwo(const AllPassBranch& branch, int32_t* state) {
  for (int i = 0; i < 4; ++i) state[i] = branch.memory()[i];
}

}  // namespace

void SplQmfAnalysis(const int16_t* in, int16_t* low_band, int16_t* high_band, int32_t* state1,
                    int32_t* state2) {
  AllPassBranch odd(kQmfBranch1, LoadQmf(state1));
  AllPassBranch even(kQmfBranch2, LoadQmf(state2));
  for (int i = 0; i < kSplQmfBlock / 2; ++i) {
    const int32_t from_odd = odd.Next(in[2 * i + 1] * 1024);
    const int32_t from_even = even.Next(in[2 * i] * 1024);
    // The samples were scaled by 1024, so shifting by 11 removes the scale and halves the sum;
    // adding 1024 first rounds it. A sum of 3072 stands for 1.5 and gives 2.
    low_band[i] = SaturateToInt16((from_odd + from_even + 1024) >> 11);
    high_band[i] = SaturateToInt16((from_odd - from_even + 1024) >> 11);
  }
  SaveQmf(odd, state1);
  SaveQmf(even, state2);
}

void SplQmfSynthesis(const int16_t* low_band, const int16_t* high_band, int16_t* out,
                     int32_t* state1, int32_t* state2) {
  // The branches are swapped against SplQmfAnalysis. Low plus high restores the output of its odd
  // branch, made with kQmfBranch1, and now passes kQmfBranch2; the difference does the reverse.
  // Both halves have then gone through the same two filters and stay aligned.
  AllPassBranch sum(kQmfBranch2, LoadQmf(state1));
  AllPassBranch difference(kQmfBranch1, LoadQmf(state2));
  for (int i = 0; i < kSplQmfBlock / 2; ++i) {
    const int32_t from_sum = sum.Next((low_band[i] + high_band[i]) * 1024);
    const int32_t from_difference = difference.Next((low_band[i] - high_band[i]) * 1024);
    out[2 * i] = SaturateToInt16((from_difference + 512) >> 10);
    out[2 * i + 1] = SaturateToInt16((from_sum + 512) >> 10);
  }
  SaveQmf(sum, state1);
  SaveQmf(difference, state2);
}

// The first four numbers of state belong to the branch for even samples, the last four to the one
// for odd samples. A last sample without a partner is not read.
void SplDownsampleBy2(const int16_t* in, int length, int16_t* out, int32_t* state) {
  AllPassBranch even(kByTwoBranch1, LoadByTwo(state));
  AllPassBranch odd(kByTwoBranch2, LoadByTwo(state + 4));
  for (int i = 0; i < length / 2; ++i) {
    const int32_t sum = even.Next(in[2 * i] * 1024) + odd.Next(in[2 * i + 1] * 1024);
    out[i] = SaturateToInt16((sum + 1024) >> 11);
  }
  SaveByTwo(even, state);
  SaveByTwo(odd, state + 4);
}

// Each input goes through both branches, and each branch supplies one of the two outputs, so out
// needs 2 * length samples. It must not be the same array as in, because writing a pair would
// overwrite input not yet read.
void SplUpsampleBy2(const int16_t* in, int length, int16_t* out, int32_t* state) {
  AllPassBranch odd(kByTwoBranch1, LoadByTwo(state));
  AllPassBranch even(kByTwoBranch2, LoadByTwo(state + 4));
  for (int i = 0; i < length; ++i) {
    const int32_t value = in[i] * 1024;
    // Nothing is summed here, so the shift only removes the factor 1024, and 512 is the half that
    // rounds.
    out[2 * i] = SaturateToInt16((even.Next(value) + 512) >> 10);
    out[2 * i + 1] = SaturateToInt16((odd.Next(value) + 512) >> 10);
  }
  SaveByTwo(odd, state);
  SaveByTwo(even, state + 4);
}

}  // namespace OrvanRTC
