// Codes the magnitudes of a voiced frame's harmonics as an envelope of 44 points, and what that
// misses of the lowest 14 harmonics.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_ENVELOPE_QUANTIZER_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_ENVELOPE_QUANTIZER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/analysis_window.h"
#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"
#include "modules/audio_coding/codecs/hvxc/frame_format.h"
#include "modules/audio_coding/codecs/hvxc/tables.h"

namespace OrvanRTC {

inline constexpr int kHvxcEnhancedHarmonics = 14;

// How much an error is heard, for each of the 128 bins of the spectrum; alpha is the frame's
// predictor.
void envelope_weighting(const float* alpha, float* weights);

struct HvxcEnvelope {
  float points[kHvxcEnvelopePoints];
  float weights[kHvxcEnvelopePoints];
};

// magnitudes[0] is not used. pitch is a multiple of 0.5.
void MeasureEnvelope(const float* magnitudes, float pitch, const float* bin_weights,
                     HvxcEnvelope* envelope);

struct HvxcEnvelopeCode {
  int32_t shape[2];
  int32_t gain;
  float exact_gain;                   // before it was quantised
  float points[kHvxcEnvelopePoints];  // what the decoder gets
};
void shape_gain_vq(const HvxcTables& tables, const HvxcEnvelope& envelope, HvxcEnvelopeCode* code);

// What the coded envelope misses of harmonics 1..14; harmonics that the frame does not have count
// nothing.
struct HvxcEnvelopeRest {
  float values[kHvxcEnhancedHarmonics];
  float weights[kHvxcEnhancedHarmonics];
};
void MeasureRest(const float* magnitudes, float pitch, const float* bin_weights,
                 const HvxcEnvelopeCode& code, HvxcEnvelopeRest* rest);
void split_vq(const HvxcTables& tables, const HvxcEnvelopeRest& rest, int32_t* indices);

// Fills the envelope indices of a voiced frame. pitch is a multiple of 0.5.
void harmonic_vq(const HvxcTables& tables, const float* magnitudes, float pitch, const float* alpha,
                 bool enhancement, HvxcFrameIndices* indices);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_ENVELOPE_QUANTIZER_H_
