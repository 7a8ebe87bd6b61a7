// From the indices of a received frame to the speech parameters that the synthesis works on.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_PARAMETER_DECODER_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_PARAMETER_DECODER_H_

#include <cstdint>

#include "modules/audio_coding/codecs/hvxc/frame_format.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "modules/audio_coding/codecs/hvxc/lsp.h"

namespace OrvanRTC {

// Harmonic 0 is unused; harmonics beyond the pitch's own number are 0.
inline constexpr int kHvxcHarmonics = 128;

struct HvxcDecodedFrame {
  int32_t vuv;
  float pitch;  // lag in samples
  float amplitudes[kHvxcHarmonics];
  float lsp[kHvxcOrder];  // fractions of the sampling rate
  HvxcNoiseIndices noise;
};

struct HvxcParameterDecoder {
  HvxcDecodedFrame older;
  HvxcDecodedFrame newer;
  float previous_lsp[kHvxcOrder];  // 0..1 scale, without enhancement; prediction starts from it
  float previous_level;            // of the spectral envelope
};

void InitParameterDecoder(HvxcParameterDecoder* decoder);

// The newer frame becomes the older one. pitch_scale multiplies the lag. A bad frame repeats the
// parameters of the one before.
void DecodeParameters(const uint8_t* frame, int32_t rate_mode, float pitch_scale, bool bad_frame,
                      HvxcParameterDecoder* decoder);

// The excitation of an unvoiced frame, 160 samples; zeros for a voiced one.
void DecodeNoiseExcitation(const HvxcDecodedFrame& frame, int32_t rate_mode, float* excitation);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_PARAMETER_DECODER_H_
