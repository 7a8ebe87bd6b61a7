// Codes the excitation of unvoiced frames: the noise shapes that, sent through the frame's filter,
// sound most like it.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_UNVOICED_CODER_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_UNVOICED_CODER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/frame_format.h"
#include "modules/audio_coding/codecs/hvxc/lsp.h"
#include "modules/audio_coding/codecs/hvxc/tables.h"

namespace OrvanRTC {

inline constexpr int kVxcResponse = 12;  // taps of the perceptual weighting

// What the filters remember between subframes, newest value last.
struct VxcMemory {
  float weighting_inputs[kVxcResponse - 1];
  float excitation[kVxcResponse - 1];
  float weighted_synthesis[kHvxcOrder];
};

struct HvxcUnvoicedCoder {
  VxcMemory base;
  float synthesis[kHvxcOrder];
  VxcMemory enhancement;
};

// Codes the 160 samples of an unvoiced frame; a voiced one only ends the run of unvoiced frames.
// Both LSF sets are fractions of the sampling rate.
void vxc_encode(const HvxcTables& tables, const float* samples, int32_t vuv, const float* lsf,
                const float* quantized_lsf, bool enhancement, HvxcUnvoicedCoder* coder,
                HvxcNoiseIndices* indices);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_UNVOICED_CODER_H_
