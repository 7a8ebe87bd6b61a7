/*
 * Filters one frame of speech in place through a tilt tap and a pole-zero section for each
 * segment, then scales it back to its input energy. A second chain with the preceding segment's
 * coefficients covers the start of the frame, and the two are crossfaded. Signal memory, last
 * coefficients and gain pass to the next frame in HvxcPostfilter.
 */
#include "modules/audio_coding/codecs/hvxc/postfilter.h"

#include <algorithm>
#include <cmath>

#include "common/numbers.h"
#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"

namespace OrvanRTC {
namespace {

// One pole-zero section over part of a frame; the arrays go on before their start with the ten
// samples that precede it.
void RunChain(const HvxcPostfilterSegment& segment, const float* inputs, int count,
              float* outputs) {
  float moving_average[kHvxcFrameSamples];
  for (int n = 0; n < count; ++n) moving_average[n] = inputs[n];
  for (int k = 0; k < kHvxcOrder; ++k) {
    // Reads inputs[-10] onwards, so the caller has to place the history directly in front.
    for (int n = 0; n < count; ++n) moving_average[n] += segment.numerator[k] * inputs[n - 1 - k];
  }
  for (int n = 0; n < count; ++n) {
    float sum = moving_average[n];
    for (int k = kHvxcOrder - 1; k >= 0; --k) sum -= segment.denominator[k] * outputs[n - 1 - k];
    outputs[n] = sum;
  }
}

float Energy(const float* samples) {
  float energy = 0;
  for (int n = 0; n < kHvxcFrameSamples; ++n) energy += samples[n] * samples[n];
  return energy;
}

}  // namespace

HvxcPostfilterSegment MakePostfilterSegment(const float* a, float tilt, float numerator,
                                            float denominator) {
  HvxcPostfilterSegment segment;
  segment.tilt = tilt;
  float numerator_power = 1;
  float denominator_power = 1;
  for (int k = 0; k < kHvxcOrder; ++k) {
    // The power grows before it is used: a factor of 0.5 scales a[0] by 0.5 and a[1] by 0.25.
    segment.numerator[k] = a[k] * (numerator_power *= numerator);
    segment.denominator[k] = a[k] * (denominator_power *= denominator);
  }
  return segment;
}

void RunPostfilter(const HvxcPostfilterSegment* segments, int segment_count, int ramp,
                   HvxcPostfilter* filter, float* samples) {
  constexpr int kHistory = kHvxcOrder;
  constexpr int kTotal = kHistory + kHvxcFrameSamples;
  float inputs[kTotal];
  float outputs[kTotal];
  // A second chain lags one segment behind in its coefficients. It starts from the memory of the
  // first one: with a memory of its own, every frame would begin with a click.
  float lagging_outputs[kTotal];
  std::copy_n(filter->inputs, kHistory, inputs);
  std::copy_n(filter->outputs, kHistory, outputs);
  std::copy_n(filter->outputs, kHistory, lagging_outputs);

  // segment_count has to divide 160, or the last samples would never be filtered.
  const int length = kHvxcFrameSamples / segment_count;
  const HvxcPostfilterSegment* previous = &filter->last_segment;
  for (int s = 0; s < segment_count; ++s) {
    const int start = s * length;
    for (int n = start; n < start + length; ++n) {
      const float before = n == 0 ? filter->last_sample : samples[n - 1];
      inputs[kHistory + n] = samples[n] + segments[s].tilt * before;
    }
    const float* input = inputs + kHistory + start;
    RunChain(segments[s], input, length, outputs + kHistory + start);
    if (start < ramp) {
      // A ramp of 80 over segments of 40 runs this twice in full; a ramp of 20 in a single segment
      // of 160 runs 20 samples.
      RunChain(*previous, input, std::min(length, ramp), lagging_outputs + kHistory + start);
    }
    previous = &segments[s];
  }

  constexpr float kAudibleEnergy = 2560;
  const float output_energy = Energy(outputs + kHistory);
  // Below a mean square of 16 the frame is muted, which also avoids dividing by almost nothing.
  const float gain =
      output_energy >= kAudibleEnergy ? std::sqrt(Energy(samples) / output_energy) : 0;
  // Has to be read before the next loop overwrites the samples.
  filter->last_sample = samples[kHvxcFrameSamples - 1];
  for (int n = 0; n < kHvxcFrameSamples; ++n) samples[n] = gain * outputs[kHistory + n];
  for (int n = 0; n < ramp; ++n) {
    const float weight = static_cast<float>(n) / static_cast<float>(ramp);
    // At n = 0 the old coefficients and gain count fully; a quarter into the ramp the new ones
    // weigh 0.25.
    samples[n] = weight * samples[n] + (1 - weight) * filter->gain * lagging_outputs[kHistory + n];
  }

  filter->gain = gain;
  filter->last_segment = *previous;
  std::copy_n(inputs + kHvxcFrameSamples, kHistory, filter->inputs);
  // Stored before the gain, so that level changes stay out of the recursion.
  std::copy_n(outputs + kHvxcFrameSamples, kHistory, filter->outputs);
  FlushDenormals(&filter->last_sample, 1);
  FlushDenormals(filter->inputs, kHistory);
  FlushDenormals(filter->outputs, kHistory);
}

}  // namespace OrvanRTC
