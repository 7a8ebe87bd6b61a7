// Which class decodes which type. The one place that knows the decoders of all codecs: a new codec
// gets its lines here.
#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/codecs/audio_decoder_g7221c.h"
#include "modules/audio_coding/codecs/audio_decoder_hvxc.h"
#include "modules/audio_coding/codecs/audio_decoder_silk.h"
#include "modules/audio_coding/codecs/audio_decoder_zelk.h"
#include "modules/audio_coding/codecs/cng/audio_decoder_cng.h"
#include "modules/audio_coding/codecs/g711/g711.h"
#include "modules/audio_coding/codecs/g722/g722.h"
#include "modules/audio_coding/codecs/opus_glue/opus_glue.h"
#include "modules/audio_coding/codecs/pcm16b/pcm16b.h"

namespace OrvanRTC {

std::unique_ptr<AudioDecoder> CreateAudioDecoder(int codec_type) {
  switch (codec_type) {
    case kDecoderPCMu:
      return std::make_unique<AudioDecoderG711>(codec_type, 1, false);
    case kDecoderPCMa:
      return std::make_unique<AudioDecoderG711>(codec_type, 1, true);
    case kDecoderPCMu_2ch:
      return std::make_unique<AudioDecoderG711>(codec_type, 2, false);
    case kDecoderPCMa_2ch:
      return std::make_unique<AudioDecoderG711>(codec_type, 2, true);
    case kDecoderPCM16B:
    case kDecoderPCM16Bwb:
    case kDecoderPCM16Bswb32kHz:
    case kDecoderPCM16Bswb48kHz:
      return std::make_unique<AudioDecoderPcm16B>(codec_type, 1);
    case kDecoderPCM16B_2ch:
    case kDecoderPCM16Bwb_2ch:
    case kDecoderPCM16Bswb32kHz_2ch:
    case kDecoderPCM16Bswb48kHz_2ch:
      return std::make_unique<AudioDecoderPcm16B>(codec_type, 2);
    case kDecoderPCM16B_5ch:
      return std::make_unique<AudioDecoderPcm16B>(codec_type, 5);
    case kDecoderG722:
      return std::make_unique<AudioDecoderG722>(codec_type);
    case kDecoderG722_2ch:
      return std::make_unique<AudioDecoderG722Stereo>(codec_type);
    case kDecoderG7221C_48:
    case kDecoderG7221C_32:
    case kDecoderG7221C_24:
      return std::make_unique<AudioDecoderG7221C>(codec_type);
    case kDecoderCNGnb:
    case kDecoderCNGwb:
    case kDecoderCNGswb32kHz:
    case kDecoderCNGswb48kHz:
      return std::make_unique<AudioDecoderCng>(codec_type);
    case kDecoderOpus:
    case kDecoderOpusSwb:
    case kDecoderOpusFb:
      return std::make_unique<AudioDecoderOpus>(codec_type, 1);
    case kDecoderOpus_2ch:
      return std::make_unique<AudioDecoderOpus>(codec_type, 2);
    case kDecoderSILK:
    case kDecoderSILKwb:
      return std::make_unique<AudioDecoderSilk>(codec_type);
    case kDecoderZELK:
    case kDecoderDRIM:
      return std::make_unique<AudioDecoderZelk>(codec_type);
    case kDecoderTALV2k:
    case kDecoderTALV4k:
      return std::make_unique<AudioDecoderHvxc>(codec_type);
    default:
      return nullptr;
  }
}

}  // namespace OrvanRTC
