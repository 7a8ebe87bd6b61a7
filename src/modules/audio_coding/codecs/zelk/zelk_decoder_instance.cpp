// The decoding half of zelk.h.
#include <speex/speex_bits.h>

#include <algorithm>
#include <new>

#include "modules/audio_coding/codecs/silk/decoder.h"
#include "modules/audio_coding/codecs/zelk/high_band.h"
#include "modules/audio_coding/codecs/zelk/zelk.h"

namespace OrvanRTC {

struct ZelkDecoderInstance {
  SilkDecoderState core;
  SilkDecoderControl control;
  ZelkHighBandDecoder high_band;
};

int Zelk_CreateDecoder(ZelkDecoderInstance** decoder, int32_t api_Hz) {
  *decoder = nullptr;
  if (api_Hz != 16000 && api_Hz != 32000) return -1;
  *decoder = new (std::nothrow) ZelkDecoderInstance{};
  if (*decoder == nullptr) return -1;
  // The core handles only the lower half of the band, so it is set to half the output rate.
  SilkDec_Init(&(*decoder)->core);
  (*decoder)->control.api_Hz = api_Hz / 2;
  (*decoder)->control.frames_per_packet = 1;
  (*decoder)->high_band.frame_length = ZelkFrameLength(api_Hz);
  return 0;
}

int Zelk_Decode(ZelkDecoderInstance* decoder, const uint8_t* payload, int32_t length,
                int16_t* output, int16_t* speech_type) {
  *speech_type = 0;
  if (decoder == nullptr || length <= 0) return 0;
  // The core's bytes come first and the fixed-size tail for the high band last, so the core's
  // length follows from the total.
  const int32_t core_length = length - kZelkTailBytes;
  // A payload no longer than the tail, or with too large a core part, is concealed in both bands.
  const bool lost = core_length <= 0 || core_length > kZelkMaxCoreBytes;
  // A payload is one frame. One that announces more must not make the next payload go unread.
  decoder->core.more_frames = 0;
  int16_t low[kZelkMaxBandFrame];
  int16_t sample_count = 0;
  SilkDec_Decode(&decoder->core, &decoder->control, lost, payload, lost ? 0 : core_length, low,
                 &sample_count);

  char tail_bytes[kZelkTailBytes] = {};
  if (!lost) std::copy_n(payload + core_length, kZelkTailBytes, tail_bytes);
  SpeexBits tail;
  // The reader works directly on tail_bytes, so that array has to outlive it, and there is no
  // buffer to destroy.
  speex_bits_set_bit_buffer(&tail, tail_bytes, kZelkTailBytes);
  int16_t high[kZelkMaxBandFrame];
  // Has to follow the core's decoding, because it takes the core's state for this frame. A null
  // tail marks the frame as lost.
  ZelkHighBandDecode(&decoder->high_band, decoder->core, lost ? nullptr : &tail, high);
  ZelkQmfMerge(&decoder->high_band.merge, low, high, decoder->high_band.frame_length, output);
  return decoder->high_band.frame_length;
}

int Zelk_FreeDecoder(ZelkDecoderInstance* decoder) {
  delete decoder;
  return 0;
}

}  // namespace OrvanRTC
