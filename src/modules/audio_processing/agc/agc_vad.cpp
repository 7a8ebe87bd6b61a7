#include "modules/audio_processing/agc/agc_vad.h"

#include <algorithm>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kMaxUpdates = 250;
constexpr int32_t kMaxLogRatio = 2048;

// The energy of 10 ms at 4 kHz without its low end.
int32_t Energy(AgcVad* vad, const int16_t* samples, int32_t count) {
  int64_t energy = 0;
  for (int sub_frame = 0; sub_frame < 10; ++sub_frame) {
    int16_t at_8_khz[8], at_4_khz[4];
    if (count == 160) {
      for (int i = 0; i < 8; ++i) {
        at_8_khz[i] = static_cast<int16_t>((samples[2 * i] + samples[2 * i + 1]) >> 1);
      }
      samples += 16;
    } else {
      std::copy_n(samples, 8, at_8_khz);
      samples += 8;
    }
    SplDownsampleBy2(at_8_khz, 8, at_4_khz, vad->downsampling_state);
    for (int32_t sample : at_4_khz) {
      const int32_t out = sample + vad->high_pass_state;
      vad->high_pass_state = (600 * out >> 10) - sample;
      energy += int64_t{out} * out >> 6;
    }
  }
  return SaturateToInt32(energy);
}

// Rounding can leave a variance (Q8) below the squared mean (Q10); the deviation is 0 then.
int32_t Deviation(int32_t variance, int32_t mean) {
  const int64_t difference = (int64_t{variance} << 12) - int64_t{mean} * mean;
  return SplSqrtFloor(static_cast<int32_t>(std::clamp<int64_t>(difference, 0, INT32_MAX)));
}

}  // namespace

void AgcVad_Process(AgcVad* vad, const int16_t* samples, int32_t count) {
  const int32_t energy = Energy(vad, samples, count);
  const int32_t zeros = energy == 0 ? 31 : NormShiftU32(energy);
  const int32_t level = (15 - zeros) * 2048;
  const int32_t square = level * level >> 12;  // Q8

  if (vad->updates < kMaxUpdates) ++vad->updates;
  vad->mean_short_term = (15 * vad->mean_short_term + level) >> 4;
  vad->variance_short_term = (15 * vad->variance_short_term + square) >> 4;
  vad->deviation_short_term = Deviation(vad->variance_short_term, vad->mean_short_term);

  const int32_t weight = vad->updates;
  vad->mean_long_term = (weight * vad->mean_long_term + level) / (weight + 1);
  vad->variance_long_term = (weight * vad->variance_long_term + square) / (weight + 1);
  vad->deviation_long_term = Deviation(vad->variance_long_term, vad->mean_long_term);

  // Without any deviation, as in digital silence, nothing is unusual.
  const int32_t difference = level - vad->mean_long_term;
  const int32_t deviation = vad->deviation_long_term;
  const int32_t unusual = deviation == 0 ? 0 : difference * 1024 / deviation;
  vad->log_ratio =
      std::clamp((3 * unusual + 13 * vad->log_ratio) >> 4, -kMaxLogRatio, kMaxLogRatio);
}

}  // namespace OrvanRTC
