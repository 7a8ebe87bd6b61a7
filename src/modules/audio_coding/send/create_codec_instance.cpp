// The one place that knows the encoder wrappers of all codecs: a new codec gets its line here.
#include "modules/audio_coding/send/acm_speech.h"
#include "modules/audio_coding/send/acm_waveform.h"
#include "modules/audio_coding/send/codec_database.h"

namespace OrvanRTC {

std::unique_ptr<ACMGenericCodec> ACMCodecDB::CreateCodecInstance(const CodecInst& codec) {
  const int id = ReceiverCodecNumber(codec);
  switch (id) {
    case 0:
    case 1:
    case 2:
      return std::make_unique<ACMPCM16B>(id);
    case 3:
    case 4:
      return std::make_unique<ACMG722>(id);
    case 5:
    case 6:
    case 7:
      return std::make_unique<ACMG722_1C>(id);
    case 8:
    case 9:
    case 10:
      return std::make_unique<ACMOpus>(id);
    case 11:
    case 12:
    case 13:
      return std::make_unique<ACMCNG>(id);
    case kRedId:
      return std::make_unique<ACMRED>(id);
    case 15:
    case 16:
      return std::make_unique<ACMSILK>(id);
    case 17:
    case 18:
      return std::make_unique<ACMZelk>(id);
    case 19:
    case 20:
      return std::make_unique<ACMHVXC>(id);
    default:
      return nullptr;
  }
}

}  // namespace OrvanRTC
