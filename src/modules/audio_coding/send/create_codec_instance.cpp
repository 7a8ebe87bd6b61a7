// The one place that knows the encoder wrappers of all codecs: a new kind gets its line here.
#include "modules/audio_coding/send/acm_speech.h"
#include "modules/audio_coding/send/acm_waveform.h"
#include "modules/audio_coding/send/codec_database.h"

namespace OrvanRTC {

std::unique_ptr<ACMGenericCodec> ACMCodecDB::CreateCodecInstance(const CodecInst& codec) {
  const int id = ReceiverCodecNumber(codec);
  switch (Kind(id)) {
    case CodecKind::kL16:
      return std::make_unique<ACMPCM16B>(id);
    case CodecKind::kG722:
      return std::make_unique<ACMG722>(id);
    case CodecKind::kG7221c:
      return std::make_unique<ACMG722_1C>(id);
    case CodecKind::kOpus:
      return std::make_unique<ACMOpus>(id);
    case CodecKind::kComfortNoise:
      return std::make_unique<ACMCNG>(id);
    case CodecKind::kRedundancy:
      return std::make_unique<ACMRED>(id);
    case CodecKind::kSilk:
      return std::make_unique<ACMSILK>(id);
    case CodecKind::kZelk:
      return std::make_unique<ACMZelk>(id);
    case CodecKind::kHvxc:
      return std::make_unique<ACMHVXC>(id);
    case CodecKind::kNone:
      break;
  }
  return nullptr;
}

}  // namespace OrvanRTC
