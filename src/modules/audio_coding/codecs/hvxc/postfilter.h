// The postfilter of the synthesised speech: it deepens the valleys between the formants and keeps
// the level.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_POSTFILTER_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_POSTFILTER_H_

#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "modules/audio_coding/codecs/hvxc/lsp.h"

namespace OrvanRTC {

// Coefficients 1..10 of the numerator and the denominator, and a one-tap filter that runs first.
struct HvxcPostfilterSegment {
  float tilt;
  float numerator[kHvxcOrder];
  float denominator[kHvxcOrder];
};

// a holds coefficients 1..10 of A(z); the filter is A(z / numerator) / A(z / denominator).
HvxcPostfilterSegment MakePostfilterSegment(const float* a, float tilt, float numerator,
                                            float denominator);

struct HvxcPostfilter {
  HvxcPostfilterSegment last_segment;
  float last_sample;  // of the tilt filter's input
  float inputs[kHvxcOrder];
  float outputs[kHvxcOrder];
  float gain;
};

// Filters 160 samples, which the segments share in equal parts. Over the first `ramp` samples,
// which end with a segment or within the first one, the output moves from the previous frame's gain
// and from the coefficients of the segment before.
void RunPostfilter(const HvxcPostfilterSegment* segments, int segment_count, int ramp,
                   HvxcPostfilter* filter, float* samples);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_POSTFILTER_H_
