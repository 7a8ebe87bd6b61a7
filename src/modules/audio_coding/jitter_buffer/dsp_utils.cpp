// Gain ramps, cross-fades, lag searches and peak finding on 16-bit signals.
#include "modules/audio_coding/jitter_buffer/dsp_utils.h"

#include <algorithm>
#include <cstdlib>

#include "common/numbers.h"
#include "common_audio/signal_processing/signal_processing.h"

namespace OrvanRTC {
namespace {

// Where a peak may lie between its neighbours, as rows of kParabola, by fs_mult.
constexpr uint8_t kFitPositions8k[] = {0, 8, 16};
constexpr uint8_t kFitPositions16k[] = {0, 4, 8, 12, 16};
constexpr uint8_t kFitPositions32k[] = {0, 2, 4, 6, 8, 10, 12, 14, 16};
constexpr uint8_t kFitPositions48k[] = {0, 1, 3, 4, 5, 7, 8, 9, 11, 12, 13, 15, 16};

// Row 8 of kParabola is the middle point itself, and it stands at entry fs_mult of these lists,
// which have 2 * fs_mult + 1 entries. ParabolicFit relies on this when it looks up fs_mult +
// offset for offsets from -fs_mult to fs_mult.
const uint8_t* FitPositions(int fs_mult) {
  switch (fs_mult) {
    case 1:
      return kFitPositions8k;
    case 2:
      return kFitPositions16k;
    case 4:
      return kFitPositions32k;
    default:
      return kFitPositions48k;
  }
}

// The limit of a position, then the weights (of 256) of curvature and slope in its value.
constexpr int16_t kParabola[17][3] = {
    {120, 32, 64},   {140, 44, 75},   {150, 50, 80},   {160, 57, 85},   {180, 72, 96},
    {200, 89, 107},  {210, 98, 112},  {220, 108, 117}, {240, 128, 128}, {260, 150, 139},
    {270, 162, 144}, {280, 174, 149}, {300, 200, 160}, {320, 228, 171}, {330, 242, 176},
    {340, 257, 181}, {360, 288, 192}};

// The factor is the sample rate over 4000. The coefficients add up to about 4096, so the level of
// the signal hardly changes.
struct DownsampleFilter {
  int taps;
  int factor;
  int delay;
  int16_t coefficients[7];  // Q12
};
constexpr DownsampleFilter kDownsample8k = {3, 2, 2, {1229, 1638, 1229}};
constexpr DownsampleFilter kDownsample16k = {5, 4, 3, {614, 819, 1229, 819, 614}};
constexpr DownsampleFilter kDownsample32k = {7, 8, 4, {584, 512, 625, 667, 625, 512, 584}};
constexpr DownsampleFilter kDownsample48k = {7, 12, 4, {1019, 390, 427, 440, 427, 390, 1019}};

const DownsampleFilter* DownsampleFilterFor(int sample_rate_hz) {
  switch (sample_rate_hz) {
    case 8000:
      return &kDownsample8k;
    case 16000:
      return &kDownsample16k;
    case 32000:
      return &kDownsample32k;
    case 48000:
      return &kDownsample48k;
    default:
      return nullptr;
  }
}

}  // namespace

namespace DspUtils {

// The shares of a and b add up to 16384. The share reached is written back, so a second call
// continues where the first stopped: 16384 falling by 128 over 64 samples leaves 8192. The caller
// keeps length * step within *mix_factor, or the share of a turns negative. With step 0 the mix
// stays constant.
void CrossFade(const int16_t* a, const int16_t* b, int length, int16_t* mix_factor, int16_t step,
               int16_t* output) {
  const int factor = *mix_factor;
  for (int i = 0; i < length; ++i) {
    const int share = factor - i * step;
    output[i] = static_cast<int16_t>((a[i] * share + b[i] * (16384 - share) + 8192) >> 14);
  }
  *mix_factor = static_cast<int16_t>(factor - length * step);
}

void MuteSignal(int16_t* signal, int slope, int length) {
  // The 32 is half a Q14 unit, so that the shift by 6 rounds instead of cutting off.
  int factor = (16384 << 6) + 32;  // Q20
  for (int i = 0; i < length; ++i) {
    signal[i] = static_cast<int16_t>(((factor >> 6) * signal[i] + 8192) >> 14);
    factor = std::max(factor - slope, 0);
  }
}

int ApplyGainRamp(const int16_t* input, int length, int factor, int step, int16_t* output) {
  int fine_factor = (factor << 6) + 32;  // Q20
  for (int i = 0; i < length; ++i) {
    output[i] = static_cast<int16_t>((factor * input[i] + 8192) >> 14);
    // The gain moves in Q20 because one step may be less than a Q14 unit: a step of 64 adds
    // exactly one unit per sample, so 8192 becomes 8292 after 100 samples. The first sample still
    // gets the factor passed in.
    fine_factor = std::max(fine_factor + step, 0);
    factor = std::min(fine_factor >> 6, 16384);
  }
  return factor;
}

// Between calls just the Q14 part of the factor survives; its fraction starts again at one half.
void UnmuteSignal(const int16_t* input, int length, int16_t* factor, int step, int16_t* output) {
  *factor = static_cast<int16_t>(ApplyGainRamp(input, length, *factor, step, output));
}

int DownsampleHistory(int sample_rate_hz) {
  const DownsampleFilter* const filter = DownsampleFilterFor(sample_rate_hz);
  return filter != nullptr ? filter->taps - 1 : 0;
}

// The input begins with DownsampleHistory samples that feed the filter, and input_length includes
// them. For 124 outputs at 8000 Hz that makes 124 * 2 + 2 = 250 samples.
int DownsampleTo4k(const int16_t* input, int input_length, int output_length, int sample_rate_hz,
                   bool compensate_delay, int16_t* output) {
  const DownsampleFilter* const filter = DownsampleFilterFor(sample_rate_hz);
  if (filter == nullptr) return -1;
  const int history = filter->taps - 1;
  return SplDownsampleFast(input + history, input_length - history, output, output_length,
                           filter->coefficients, filter->taps, filter->factor,
                           compensate_delay ? filter->delay : 0);
}

int32_t ScaledEnergy(const int16_t* signal, int length, int shift) {
  int64_t energy = 0;
  // A square fits an int, and the 64-bit sum can't overflow before it is saturated. Squares below
  // 1 << shift count as 0.
  for (int i = 0; i < length; ++i) energy += (signal[i] * signal[i]) >> shift;
  return SaturateToInt32(energy);
}

void ScaleSaturated(const int16_t* input, int length, int gain, int shift, int16_t* output) {
  // Shift 0 needs its own case, as 1 << -1 is undefined.
  const int rounding = shift > 0 ? 1 << (shift - 1) : 0;
  for (int i = 0; i < length; ++i) {
    const int value = (input[i] * gain + rounding) >> shift;
    output[i] = static_cast<int16_t>(std::clamp<int>(value, INT16_MIN, INT16_MAX));
  }
}

void FadeInto(const int16_t* next, int length, int16_t* played) {
  // Dividing by length + 1 keeps both ends of the fade short of 0 and 1. Five samples give a step
  // of 5461 and shares of next from 5461 to 27305.
  const int step = (32768 + (length + 1) / 2) / (length + 1);  // Q15
  for (int i = 0; i < length; ++i) {
    const int share = (i + 1) * step;
    played[i] = static_cast<int16_t>((played[i] * (32768 - share) + next[i] * share + 16384) >> 15);
  }
}

int LagOfMinDistortion(const int16_t* signal, int min_lag, int max_lag, int length,
                       int32_t* distortion) {
  int best_lag = -1;
  *distortion = INT32_MAX;
  for (int lag = min_lag; lag <= max_lag; ++lag) {
    const int16_t* const earlier = signal - lag;
    int32_t sum = 0;
    for (int i = 0; i < length; ++i) sum += std::abs(signal[i] - earlier[i]);
    // On a tie the shorter lag stays, since a later one must be strictly better.
    if (sum < *distortion) {
      *distortion = sum;
      best_lag = lag;
    }
  }
  return best_lag;
}

void FindPeaks(int16_t* data, int length, int num_peaks, int fs_mult, int* peak_indices,
               int16_t* peak_values) {
  // With several peaks the last value is left out of the search, so that data[index + 1] still
  // lies inside the array.
  const int searched = num_peaks == 1 ? length : length - 1;
  for (int peak = 0; peak < num_peaks; ++peak) {
    const int index = SplMaxIndexW16(data, searched);
    peak_indices[peak] = index;
    // A peak at the very start has no left neighbour to fit a parabola through.
    if (index <= 0) {
      peak_indices[peak] = 0;
      peak_values[peak] = data[0];
    } else if (index < searched - 1 || data[index] > data[index + 1]) {
      ParabolicFit(&data[index - 1], fs_mult, &peak_indices[peak], &peak_values[peak]);
    } else {
      // A plateau at the end: the peak lies between the last two values.
      peak_indices[peak] = (2 * index + 1) * fs_mult;
      peak_values[peak] = static_cast<int16_t>((data[index] + data[index + 1]) >> 1);
    }
    if (peak < num_peaks - 1) {
      // Clears two values on both sides, so that the next round doesn't find the flank of the same
      // peak. A peak at 10 clears 8 to 12.
      std::fill(data + std::max(0, index - 2), data + std::min(searched, index + 2) + 1, 0);
    }
  }
}

// Puts a parabola through three points at x = 0, 1 and 2: points[0] + (slope * x + curvature * x *
// x) / 2. Its top is at -slope / (2 * curvature), and the limits in kParabola are 240 * x, so
// comparing slope * 120 with -curvature * limit finds the nearest position without a division.
void ParabolicFit(const int16_t* points, int fs_mult, int* index, int16_t* value) {
  const int slope = 4 * points[1] - 3 * points[0] - points[2];
  const int curvature = points[0] + points[2] - 2 * points[1];
  const int target = slope * 120;
  const uint8_t* const positions = FitPositions(fs_mult);
  const int low = kParabola[positions[fs_mult - 1]][0];
  const int high = kParabola[positions[fs_mult]][0];
  // Halfway between the middle point and the position before it. From start to start + step the
  // middle point is nearest and the offset stays 0, as it does for three equal points.
  const int start = (low + high) / 2;
  const int step = high - low;

  const int full_rate_index = *index * 2 * fs_mult;
  int offset = 0;
  if (target < -curvature * start) {
    offset = -1;
    for (int limit = start - step; offset != -fs_mult && target <= -curvature * limit;
         limit -= step) {
      --offset;
    }
  } else if (target > -curvature * (start + step)) {
    // Points 100, 200, 150 give slope 350, curvature -150 and target 42000. With fs_mult 2, start
    // is 210 and step 60: 42000 is above 150 * 270 but below 150 * 330, so the offset is 1 and the
    // value 201.
    offset = 1;
    for (int limit = start + 2 * step; offset != fs_mult && target >= -curvature * limit;
         limit += step) {
      ++offset;
    }
  }
  *index = full_rate_index + offset;
  if (offset == 0) {
    *value = points[1];
    return;
  }
  const int16_t* const weights = kParabola[positions[fs_mult + offset]];
  *value =
      static_cast<int16_t>((weights[1] * curvature + weights[2] * slope + 256 * points[0]) / 256);
}

}  // namespace DspUtils
}  // namespace OrvanRTC
