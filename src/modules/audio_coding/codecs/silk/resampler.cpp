/*
 * Changes the sample rate by running one main stage, picked from the ratio of the rates, with
 * optional halving before it and doubling after it for rates above 48000 Hz. SilkResamplerInit
 * chooses the stages, batch sizes and step; SilkResample then works through the input batch by
 * batch. The filter memories stay in the state between calls, so successive calls continue one
 * signal and one state serves one stream. The two pitch down-samplers at the end stand apart and
 * keep their memory on the stack.
 */
#include "modules/audio_coding/codecs/silk/resampler.h"

#include <algorithm>
#include <numeric>

#include "modules/audio_coding/codecs/silk/fixed_point.h"
#include "modules/audio_coding/codecs/silk/resampler_tables.h"

namespace OrvanRTC {
namespace {

constexpr int kMinHz = 8000;
constexpr int kMaxHz = 192000;
constexpr int32_t kInitialised = 123456789;
// Enough for 10 ms at the main stage, whose input is at most 48000 Hz: 192000 >> 2 is 48000, and a
// hundredth of that is 480.
constexpr int kMaxBatch = 480;
constexpr int kFirHistory = 12;
constexpr int kInterpolationHistory = 6;

// Three all-pass sections and a notch for each of the two output phases.
void UpsampleHighQuality(int32_t* s, int16_t* out, const int16_t* in, int length) {
  const auto phase = [](int32_t v, int32_t* first, int32_t* second, int32_t* own, int32_t* other,
                        int32_t first_coefficient, int32_t second_coefficient) {
    int32_t y = v - *first;
    int32_t t = SMULWB(y, first_coefficient);
    const int32_t a = *first + t;
    *first = v + t;
    y = a - *second;
    // A coefficient above one half does not fit in 16 signed bits, so it is stored less 65536 and
    // y is added back: -31809 stands for 33727 / 65536, about 0.515.
    t = SMLAWB(y, y, second_coefficient);
    int32_t b = *second + t;
    *second = a + t;
    b = SMLAWB(b, *other, 13107);
    b = SMLAWB(b, *own, -3604);
    const int32_t c = SMLAWB(b, *own, 7864);
    *other = b - *other;
    // The 256 is half of 1 << 9 and rounds the shift.
    return SAT16(SMLAWB(256, c, 28508) >> 9);
  };
  for (int i = 0; i < length; ++i) {
    const int32_t v = in[i] * 1024;
    // The phases share s[4] and s[5] crosswise: this one updates s[5], which the next reads as its
    // own, and the next updates s[4] for the following input. The even output must therefore come
    // first.
    out[2 * i] = phase(v, &s[0], &s[1], &s[4], &s[5], 4280, -31809);
    out[2 * i + 1] = phase(v, &s[2], &s[3], &s[5], &s[4], 16295, -11521);
  }
}

// Writes each output `repeat` times: 1 doubles the rate, 2 makes it four times as high.
void UpsampleLowQuality(int32_t* s, int16_t* out, const int16_t* in, int length, int repeat) {
  // Two all-pass branches see the same input and give one output phase each. With two inputs and a
  // repeat of 2, eight samples are written.
  for (int i = 0; i < length; ++i) {
    const int32_t v = in[i] * 1024;
    int32_t y = v - s[0];
    int32_t t = SMULWB(y, 8102);
    out = std::fill_n(out, repeat, SAT16(RSHIFT_ROUND(s[0] + t, 10)));
    s[0] = v + t;
    y = v - s[1];
    t = SMLAWB(y, y, -28753);
    out = std::fill_n(out, repeat, SAT16(RSHIFT_ROUND(s[1] + t, 10)));
    s[1] = v + t;
  }
}

// One output of the half-band filter from two Q10 inputs.
int16_t HalfBand(int32_t* s, int32_t x0_Q10, int32_t x1_Q10) {
  // Each of the two inputs passes its own all-pass branch and the results are added. The sum has
  // twice the gain of one branch, so the final shift is 11 and not 10: a steady 1000 becomes
  // 2048000, and 1000 again.
  int32_t y = x0_Q10 - s[0];
  int32_t t = SMLAWB(y, y, -25727);
  int32_t sum = s[0] + t;
  s[0] = x0_Q10 + t;
  y = x1_Q10 - s[1];
  t = SMULWB(y, 9872);
  sum += s[1] + t;
  s[1] = x1_Q10 + t;
  return SAT16(RSHIFT_ROUND(sum, 11));
}

void Downsample4(int32_t* s, int16_t* out, const int16_t* in, int length) {
  // Pairs are averaged before the half-band filter halves the rate once more: (100 + 102) * 512 is
  // 101 in Q10. Up to three samples at the end that do not fill a group of four are ignored.
  for (int i = 0; i + 3 < length; i += 4) {
    *out++ = HalfBand(s, (in[i] + in[i + 1]) * 512, (in[i + 2] + in[i + 3]) * 512);
  }
}

// The fourth-order filter before interpolation down from rates in 441ths.
void ArmaFilter(int32_t* s, const int16_t* c, int16_t* out, const int16_t* in, int length) {
  for (int i = 0; i < length; ++i) {
    const int32_t v = in[i] * 256;
    const int32_t a = v + (s[0] << 2);
    const int32_t b = a + (s[2] << 2);
    // s[0] and s[2] need the old s[1] and s[3], so those are overwritten afterwards. The states
    // are held at a quarter of the signal's scale, hence the shifts by two.
    s[0] = SMLAWB(SMLAWB(s[1], v, c[0]), a, c[2]);
    s[2] = SMLAWB(SMLAWB(s[3], a, c[1]), b, c[4]);
    s[1] = SMLAWB(v >> 2, a, c[3]);
    s[3] = SMLAWB(a >> 2, b, c[5]);
    out[i] = SAT16(SMLAWB(128, b, c[6]) >> 8);
  }
}

// Second-order all-pole filter; Q8 out, Q14 coefficients.
void ArFilter(int32_t* s, const int16_t* a_Q14, int32_t* out_Q8, const int16_t* in, int length) {
  for (int i = 0; i < length; ++i) {
    const int32_t y = s[0] + in[i] * 256;
    out_Q8[i] = y;
    // The shift by 2 and the 16 bits dropped by SMULWB together divide by 1 << 14, which matches
    // the Q14 coefficients.
    s[0] = s[1] + SMULWB(y << 2, a_Q14[0]);
    s[1] = SMULWB(y << 2, a_Q14[1]);
  }
}

// Brings each batch to an intermediate signal, filtered or doubled, then reads it at fractional
// positions with six taps. The last six intermediate samples move to the front of the buffer, so
// the next batch or call has its history.
int16_t* Interpolate(SilkResamplerState* state, int16_t* out, const int16_t* in, int length) {
  int16_t buffer[kInterpolationHistory + 2 * kMaxBatch];
  std::copy_n(state->fir, kInterpolationHistory, buffer);
  while (length > 0) {
    const int batch = std::min(length, state->batch);
    int16_t* const fresh = buffer + kInterpolationHistory;
    if (state->doubled == 0) {
      ArmaFilter(state->iir, state->coefficients, fresh, in, batch);
    } else if (state->high_quality_up2 != 0) {
      UpsampleHighQuality(state->iir, fresh, in, batch);
    } else {
      UpsampleLowQuality(state->iir, fresh, in, batch, 1);
    }
    const int count = batch << state->doubled;
    // The position restarts at 0 for each batch, so the batch length and the rounding of step_Q16
    // decide how many samples come out. From 8000 to 12000 Hz, 80 inputs are doubled to 160, and a
    // step of 87382 gives 120 outputs.
    for (int32_t position = 0; position < count << 16; position += state->step_Q16) {
      const int16_t* x = buffer + (position >> 16);
      const int row = ((position & 0xFFFF) * kSilkFractions) >> 16;
      const int16_t* left = kSilkFractionalDelay[row];
      // The table holds half of each filter; the other half is the mirrored row, read backwards.
      const int16_t* right = kSilkFractionalDelay[kSilkFractions - 1 - row];
      const int32_t sum = x[0] * left[0] + x[1] * left[1] + x[2] * left[2] + x[3] * right[2] +
                          x[4] * right[1] + x[5] * right[0];
      *out++ = SAT16(RSHIFT_ROUND(sum, 15));
    }
    std::copy_n(buffer + count, kInterpolationHistory, buffer);
    in += batch;
    length -= batch;
  }
  std::copy_n(buffer, kInterpolationHistory, state->fir);
  return out;
}

int16_t* DownsampleFir(SilkResamplerState* state, int16_t* out, const int16_t* in, int length) {
  const int halved = state->doubled;
  const int phases = state->phases;
  // The table starts with the two coefficients of ArFilter; the FIR taps follow.
  const int16_t* taps = state->coefficients + 2;
  int32_t buffer[kFirHistory + kMaxBatch];
  std::copy_n(state->fir, kFirHistory, buffer);
  // When halving, a single leftover sample cannot form a pair, so the loop stops at one instead of
  // zero.
  while (length > halved) {
    int batch = std::min(length, state->batch);
    int count = batch;
    if (halved != 0) {
      int16_t half[kMaxBatch / 2];
      count = batch / 2;
      batch = 2 * count;
      SilkDownsample2(state->down2, half, in, batch);
      ArFilter(state->iir, state->coefficients, buffer + kFirHistory, half, count);
    } else {
      ArFilter(state->iir, state->coefficients, buffer + kFirHistory, in, count);
    }
    for (int32_t position = 0; position < count << 16; position += state->step_Q16) {
      const int32_t* x = buffer + (position >> 16);
      int32_t sum = 0;
      if (phases == 1) {
        // The single phase is symmetric, so samples at equal distance from the centre share a tap
        // and six products cover twelve samples.
        for (int t = 0; t < 6; ++t) sum += SMULWB(x[t] + x[11 - t], taps[t]);
      } else {
        // For 4 to 3 the step is 87382, so the second output has fraction 21846, and 21846 * 3 >>
        // 16 selects phase 1. A step rounded down would have selected phase 0.
        const int phase = ((position & 0xFFFF) * phases) >> 16;
        const int16_t* left = taps + 6 * phase;
        const int16_t* right = taps + 6 * (phases - 1 - phase);
        for (int t = 0; t < 6; ++t) sum += SMULWB(x[t], left[t]) + SMULWB(x[11 - t], right[t]);
      }
      *out++ = SAT16(RSHIFT_ROUND(sum, 6));
    }
    std::copy_n(buffer + count, kFirHistory, buffer);
    in += batch;
    length -= batch;
  }
  std::copy_n(buffer, kFirHistory, state->fir);
  return out;
}

void RunMainStage(SilkResamplerState* state, int16_t* out, const int16_t* in, int length) {
  using Stage = SilkResamplerState::Stage;
  switch (state->stage) {
    case Stage::kCopy:
      std::copy_n(in, length, out);
      break;
    case Stage::kUp2HighQuality:
      UpsampleHighQuality(state->iir, out, in, length);
      break;
    case Stage::kInterpolate:
      Interpolate(state, out, in, length);
      break;
    case Stage::kDownFir:
      DownsampleFir(state, out, in, length);
      break;
  }
}

int HalvingStages(int hz) { return hz > 96000 ? 2 : hz > 48000 ? 1 : 0; }

// factor * out == multiple * in, and what then brings the rate down.
struct FirRow {
  int factor, multiple;
  int phases, halved;
  const int16_t* table;
};
// The last two rows halve first and reuse a smaller ratio's table: 48000 to 8000 Hz goes through
// 24000 and then 1 to 3.
constexpr FirRow kFirRows[] = {{4, 3, 3, 0, kSilkFir3To4}, {3, 2, 2, 0, kSilkFir2To3},
                               {2, 1, 1, 0, kSilkFir1To2}, {8, 3, 3, 0, kSilkFir3To8},
                               {3, 1, 1, 0, kSilkFir1To3}, {4, 1, 1, 1, kSilkFir1To2},
                               {6, 1, 1, 1, kSilkFir1To3}};

void ChooseMainStage(SilkResamplerState* state, int in_Hz, int out_Hz) {
  using Stage = SilkResamplerState::Stage;
  if (out_Hz == in_Hz) {
    state->stage = Stage::kCopy;
    return;
  }
  if (out_Hz == 2 * in_Hz) {
    state->stage = Stage::kUp2HighQuality;
    return;
  }
  for (const FirRow& row : kFirRows) {
    if (row.factor * out_Hz == row.multiple * in_Hz) {
      state->stage = Stage::kDownFir;
      state->phases = row.phases;
      state->doubled = row.halved;
      state->coefficients = row.table;
      return;
    }
  }
  // The ArmaRow ratios leave doubled at 0, which makes Interpolate filter at the input rate. Other
  // ratios double the input first.
  state->stage = Stage::kInterpolate;
  for (const SilkArmaRow& row : kSilkArmaRows) {
    if (441 * out_Hz == row.multiple * in_Hz) {
      state->coefficients = row.coefficients;
      return;
    }
  }
  state->doubled = 1;
  state->high_quality_up2 = in_Hz <= 24000;
}

// The smallest Q16 ratio numerator / denominator whose product with the denominator does not fall
// short of the numerator.
int32_t RatioQ16(int numerator, int denominator, int exact_bits) {
  // Starts from a quotient cut to exact_bits and counts up. Rounding up matters: 8000 / 96000
  // gives 5462, and 960 inputs then yield 80 outputs, where 5461 would yield 79.
  int32_t ratio =
      static_cast<int32_t>((static_cast<int64_t>(numerator) << exact_bits) / denominator)
      << (16 - exact_bits);
  while (SMULWW(ratio, denominator) < numerator) ++ratio;
  return ratio;
}

}  // namespace

int SilkResamplerInit(SilkResamplerState* state, int in_Hz, int out_Hz) {
  *state = {};
  // The state is already cleared here, so after a rejected rate SilkResample refuses it too.
  if (in_Hz < kMinHz || in_Hz > kMaxHz || out_Hz < kMinHz || out_Hz > kMaxHz) return -1;

  state->pre_stages = HalvingStages(in_Hz);
  state->post_stages = HalvingStages(out_Hz);
  if (state->pre_stages + state->post_stages > 0) {
    state->ratio_Q16 = RatioQ16(out_Hz, in_Hz, 13);
    // Taken before the rates are shifted, since the outer loop counts samples at the caller's
    // input rate.
    state->outer_batch = in_Hz / 100;
    in_Hz >>= state->pre_stages;
    out_Hz >>= state->post_stages;
  }

  state->batch = in_Hz / 100;
  if (in_Hz % 100 != 0) {
    // A batch holds whole cycles of the two rates where they fit, so restarting the position loses
    // nothing: 11025 to 8000 Hz has a cycle of 441 inputs for 320 outputs.
    const int cycle = in_Hz / std::gcd(in_Hz, out_Hz);
    state->batch = cycle > kMaxBatch ? kMaxBatch : kMaxBatch / cycle * cycle;
  }

  ChooseMainStage(state, in_Hz, out_Hz);
  // doubled means upsampling in one stage and halving in the other, so it scales opposite sides of
  // the step. For 48000 to 8000 Hz the step is 48000 / 16000, or 3 halved samples.
  const int up = state->stage == SilkResamplerState::Stage::kInterpolate ? state->doubled : 0;
  const int down = state->stage == SilkResamplerState::Stage::kDownFir ? state->doubled : 0;
  state->step_Q16 = RatioQ16(in_Hz << up, out_Hz << down, 14);
  state->initialised = kInitialised;
  return 0;
}

int SilkResample(SilkResamplerState* state, int16_t* out, const int16_t* in, int length) {
  if (state->initialised != kInitialised) return -1;
  if (state->pre_stages + state->post_stages == 0) {
    RunMainStage(state, out, in, length);
    return 0;
  }
  while (length > 0) {
    const int batch = std::min(length, state->outer_batch);
    const int produced = SMULWB(state->ratio_Q16, batch);
    int16_t slower[kMaxBatch];
    const int16_t* source = in;
    if (state->pre_stages > 0) {
      if (state->pre_stages == 1) {
        SilkDownsample2(state->pre_down, slower, in, batch);
      } else {
        Downsample4(state->pre_down, slower, in, batch);
      }
      source = slower;
    }
    if (state->post_stages > 0) {
      int16_t unfinished[2 * kMaxBatch];
      RunMainStage(state, unfinished, source, batch >> state->pre_stages);
      // The number of post stages doubles as the repeat count: 1 gives twice the samples, 2 gives
      // four times, which restores the count that was shifted down.
      UpsampleLowQuality(state->post_up, out, unfinished, produced >> state->post_stages,
                         state->post_stages);
    } else {
      RunMainStage(state, out, source, batch >> state->pre_stages);
    }
    in += batch;
    out += produced;
    length -= batch;
  }
  return 0;
}

void SilkDownsample2(int32_t state[2], int16_t* out, const int16_t* in, int length) {
  for (int i = 0; i + 1 < length; i += 2) *out++ = HalfBand(state, in[i] * 1024, in[i + 1] * 1024);
}

void SilkDownsample12To8(int16_t* out, const int16_t* in, int length) {
  static constexpr int16_t kAr_Q14[2] = {-2797, -6507};
  static constexpr int kHistory = 4;
  // Four zeros stand in for earlier samples, and the array limits length to 960.
  int32_t buffer[kHistory + 960] = {};
  int32_t state[2] = {};
  ArFilter(state, kAr_Q14, buffer + kHistory, in, length);
  // Three inputs give two outputs, so 120 samples become 80. The second output uses the taps of
  // the first in reverse, one sample later.
  for (const int32_t* b = buffer; b + 3 <= buffer + length; b += 3) {
    const int32_t y0 =
        SMULWB(b[0], 4697) + SMULWB(b[1], 10739) + SMULWB(b[2], 8276) + SMULWB(b[3], 1567);
    const int32_t y1 =
        SMULWB(b[1], 1567) + SMULWB(b[2], 8276) + SMULWB(b[3], 10739) + SMULWB(b[4], 4697);
    *out++ = SAT16(RSHIFT_ROUND(y0, 6));
    *out++ = SAT16(RSHIFT_ROUND(y1, 6));
  }
}

void SilkDownsample24To8(int16_t* out, const int16_t* in, int length) {
  static constexpr int16_t kAr_Q14[2] = {16777, -9792};
  static constexpr int kHistory = 6;
  int32_t buffer[kHistory + 960] = {};
  int32_t state[2] = {};
  ArFilter(state, kAr_Q14, buffer + kHistory, in, length);
  // Three inputs give one output through six symmetric taps, so 240 samples become 80.
  for (const int32_t* b = buffer; b + 3 <= buffer + length; b += 3) {
    const int32_t y =
        SMULWB(b[0] + b[5], 890) + SMULWB(b[1] + b[4], 1614) + SMULWB(b[2] + b[3], 2148);
    *out++ = SAT16(RSHIFT_ROUND(y, 6));
  }
}

}  // namespace OrvanRTC
