// The encoding half of silk.h.
#include <new>

#include "modules/audio_coding/codecs/silk/silk.h"
#include "modules/audio_coding/codecs/silk/silk_encoder.h"

namespace OrvanRTC {

struct SilkEncoderInstance {
  SilkEncoderState state;
  SilkEncoderControl control;
};

int Silk_CreateEncoder(SilkEncoderInstance** encoder, int32_t api_Hz, int32_t bit_rate) {
  *encoder = new (std::nothrow) SilkEncoderInstance;
  // If the allocation fails, *encoder is left null, which Silk_Free accepts, since deleting null
  // does nothing.
  if (*encoder == nullptr) return -1;
  SilkEncoderControl& control = (*encoder)->control;
  // Has to come before the assignments below, because it writes its own settings into control.
  SilkEnc_Init(&(*encoder)->state, &control);
  control.api_Hz = api_Hz;
  control.max_internal_Hz = api_Hz;
  // 20 ms in samples at the API rate: 16000 / 1000 * 20 = 320.
  control.packet_size = api_Hz / 1000 * 20;
  control.bit_rate = bit_rate;
  control.complexity = 2;
  return 0;
}

int Silk_Encode(SilkEncoderInstance* encoder, const int16_t* input, int32_t sample_count,
                int32_t byte_budget, int32_t* primary_bytes, uint8_t* output) {
  int32_t byte_count = byte_budget;
  const int status = SilkEnc_Encode(&encoder->state, encoder->control, input, sample_count, output,
                                    &byte_count, primary_bytes);
  // Any failure becomes -1; 0 means that the input was taken but no packet is complete yet.
  return status == kSilkEncOk ? byte_count : -1;
}

int Silk_Free(SilkEncoderInstance* encoder) {
  delete encoder;
  return 0;
}

}  // namespace OrvanRTC
