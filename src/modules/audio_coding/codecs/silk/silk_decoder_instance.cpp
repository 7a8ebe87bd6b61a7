// The decoding half of silk.h.
#include <new>

#include "modules/audio_coding/codecs/silk/decoder.h"
#include "modules/audio_coding/codecs/silk/silk.h"

namespace OrvanRTC {

struct SilkDecoderInstance {
  SilkDecoderState state;
  SilkDecoderControl control;
};

namespace {

int Decode(SilkDecoderInstance* decoder, bool lost, const uint8_t* payload, int32_t length,
           int16_t* output) {
  int16_t sample_count = 0;
  const int status = SilkDec_Decode(&decoder->state, &decoder->control, lost, payload, length,
                                    output, &sample_count);
  return status == kSilkDecOk ? sample_count : -1;
}

}  // namespace

int Silk_CreateDecoder(SilkDecoderInstance** decoder, int32_t api_Hz) {
  *decoder = new (std::nothrow) SilkDecoderInstance{};
  if (*decoder == nullptr) return -1;
  SilkDec_Init(&(*decoder)->state);
  (*decoder)->control.api_Hz = api_Hz;
  return 0;
}

int Silk_Decode(SilkDecoderInstance* decoder, const uint8_t* payload, int32_t length,
                int16_t* output, int16_t* speech_type) {
  *speech_type = 0;
  // A payload is one frame here. One that announces more is damaged or foreign, and must not
  // make the next payload go unread.
  decoder->state.more_frames = 0;
  return Decode(decoder, false, payload, length, output);
}

int Silk_DecodePlc(SilkDecoderInstance* decoder, int16_t* output, int32_t /*frame_count*/) {
  return Decode(decoder, true, nullptr, 0, output);
}

int Silk_Free(SilkDecoderInstance* decoder) {
  delete decoder;
  return 0;
}

}  // namespace OrvanRTC
