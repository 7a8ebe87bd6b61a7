// The rates behind the decoder types.
#include "modules/audio_coding/codecs/audio_decoder.h"

namespace OrvanRTC {

int CodecSampleRateHz(int codec_type) {
  switch (codec_type) {
    case kDecoderPCMu:
    case kDecoderPCMa:
    case kDecoderPCMu_2ch:
    case kDecoderPCMa_2ch:
    case kDecoderPCM16B:
    case kDecoderPCM16B_2ch:
    case kDecoderPCM16B_5ch:
    case kDecoderCNGnb:
    case kDecoderSILK:
    case kDecoderTALV2k:
    case kDecoderTALV4k:
      return 8000;
    case kDecoderPCM16Bwb:
    case kDecoderPCM16Bwb_2ch:
    case kDecoderG722:
    case kDecoderG722_2ch:
    case kDecoderCNGwb:
    case kDecoderOpus:
    case kDecoderOpus_2ch:
    case kDecoderSILKwb:
    case kDecoderZELK:
      return 16000;
    case kDecoderPCM16Bswb32kHz:
    case kDecoderPCM16Bswb32kHz_2ch:
    case kDecoderG7221C_48:
    case kDecoderG7221C_32:
    case kDecoderG7221C_24:
    case kDecoderCNGswb32kHz:
    case kDecoderCNGswb48kHz:  // comfort noise stops at 32 kHz
    case kDecoderOpusSwb:
    case kDecoderDRIM:
      return 32000;
    case kDecoderPCM16Bswb48kHz:
    case kDecoderPCM16Bswb48kHz_2ch:
    case kDecoderOpusFb:
      return 48000;
    default:
      return -1;
  }
}

bool CodecSupported(int codec_type) {
  return CodecSampleRateHz(codec_type) > 0 || codec_type == kDecoderRED ||
         codec_type == kDecoderAVT || codec_type == kDecoderArbitrary;
}

}  // namespace OrvanRTC
