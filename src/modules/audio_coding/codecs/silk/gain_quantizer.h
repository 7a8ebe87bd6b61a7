// The gain quantiser: 64 levels of about 1.37 dB, coded as differences.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_GAIN_QUANTIZER_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_GAIN_QUANTIZER_H_

#include <cstdint>

namespace OrvanRTC {

// conditional: the frame is not the first of its packet. gains_Q16 become the quantised values.
void SilkEnc_QuantizeGains(int32_t indices[4], int32_t gains_Q16[4], int32_t* last_index,
                           bool conditional);

// The running index is not limited: a damaged payload can drive it anywhere.
void GainsDequant(int32_t gains_Q16[4], const int32_t indices[4], int32_t* last_index,
                  bool conditional);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_GAIN_QUANTIZER_H_
