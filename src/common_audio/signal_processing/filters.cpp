// Moving-average and autoregressive filters in Q12, decimation, and the Hanning window.
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "common/numbers.h"
#include "common_audio/signal_processing/routine_table.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

// From Q12 with rounding; the limits keep the result within 16 bits.
int16_t RoundQ12(int32_t value) {
  // The upper limit plus 2048 is 134217727, which shifts to 32767; one more would give 32768 and
  // wrap to -32768 in the cast.
  return static_cast<int16_t>((std::clamp(value, -134217728, 134215679) + 2048) >> 12);
}

const std::array<int16_t, 256> kHanningTable = [] {
  std::array<int16_t, 256> table;
  for (int i = 0; i < 256; ++i) {
    const double sine = std::sin(std::numbers::pi * (i + 1) / 512);
    table[i] = static_cast<int16_t>(std::lround(16384 * sine * sine));
  }
  return table;
}();

// Keeps the last state_length values of what was state and output in a row.
void SaveState(const int16_t* out, int length, int16_t* state, int state_length) {
  // A block shorter than the state first moves the older values down. With 10 kept values and 4
  // new ones, state[4 .. 9] goes to state[0 .. 5] and the new ones fill the last four places.
  if (length < state_length) std::copy(state + length, state + state_length, state);
  const int fresh = std::min(length, state_length);
  std::copy_n(out + length - fresh, fresh, state + state_length - fresh);
}

}  // namespace

void SplFilterMAQ12(const int16_t* in, int16_t* out, const int16_t* b, int b_length, int length) {
  // Tap by tap over many outputs, which the compiler turns into vector instructions.
  constexpr int kBlock = 64;
  // Later blocks read earlier input as history, so out must not overwrite in. Only the finished
  // sum is clamped; the partial sums have to fit 32 bits.
  for (int begin = 0; begin < length; begin += kBlock) {
    const int count = std::min(kBlock, length - begin);
    int32_t sums[kBlock] = {};
    for (int j = 0; j < b_length; ++j) {
      const int16_t* samples = in + begin - j;
      for (int i = 0; i < count; ++i) sums[i] += b[j] * samples[i];
    }
    for (int i = 0; i < count; ++i) out[begin + i] = RoundQ12(sums[i]);
  }
}

void SplFilterARFastQ12(const int16_t* in, int16_t* out, const int16_t* a, int a_length,
                        int length) {
  const int coefficients_length = a_length;
  const int data_length = length;
  ENGINE_CHECK(coefficients_length > 1);
  ENGINE_CHECK(data_length > 0);
  for (int i = 0; i < length; ++i) {
    int32_t sum = a[0] * in[i];
    // Feeds back the rounded and limited outputs, so each sample has to be finished before the
    // next one starts.
    for (int j = a_length - 1; j > 0; --j) sum -= a[j] * out[i - j];
    out[i] = RoundQ12(sum);
  }
}

int SplFilterAR(const int16_t* a, int a_length, const int16_t* in, int length, int16_t* state,
                int state_length, int16_t* state_low, int state_low_length, int16_t* out,
                int16_t* out_low, int /*out_low_length*/) {
  for (int i = 0; i < length; ++i) {
    int32_t sum = in[i] * 4096;
    int32_t sum_low = 0;
    for (int j = 1; j < a_length; ++j) {
      const int earlier = i - j;
      // The state ends with the latest output and needs at least a_length - 1 values. a[0] is not
      // read and counts as 1.0.
      sum -= a[j] * (earlier >= 0 ? out[earlier] : state[state_length + earlier]);
      sum_low -= a[j] * (earlier >= 0 ? out_low[earlier] : state_low[state_low_length + earlier]);
    }
    sum += sum_low >> 12;
    out[i] = static_cast<int16_t>((sum + 2048) >> 12);
    // Keeps what the rounding removed for the feedback of later samples: a sum of 10000 gives an
    // output of 2 and a low part of 10000 - 8192 = 1808.
    out_low[i] = static_cast<int16_t>(sum - out[i] * 4096);
  }
  SaveState(out, length, state, state_length);
  SaveState(out_low, length, state_low, state_low_length);
  return length;
}

namespace portable {

int DownsampleFast(const int16_t* in, int in_length, int16_t* out, int out_length,
                   const int16_t* coefficients, int coefficient_count, int factor, int delay) {
  if (out_length <= 0 || coefficient_count <= 0 ||
      in_length < factor * (out_length - 1) + delay + 1) {
    return -1;
  }
  for (int k = 0; k < out_length; ++k) {
    const int16_t* newest = in + delay + k * factor;
    int32_t sum = 2048;
    for (int j = 0; j < coefficient_count; ++j) sum += coefficients[j] * newest[-j];
    out[k] = SaturateToInt16(sum >> 12);
  }
  return 0;
}

}  // namespace portable

void SplHanningWindow(int16_t* out, int size) {
  const int32_t step = SplDivW32ByW16(0x40000000, static_cast<int16_t>(size));
  // Starts half a table entry low, or a quarter for long windows, so that the last index stays
  // below 256: size 256 has a step of exactly one entry and ends at 255.5. The clamp below serves
  // sizes above 1024, whose first step is smaller than the offset.
  int32_t index = size <= 512 ? -2097152 : -1048576;  // Q22
  for (int i = 0; i < size; ++i) {
    index += step;
    out[i] = kHanningTable[std::max(index, 0) >> 22];
  }
}

}  // namespace OrvanRTC
