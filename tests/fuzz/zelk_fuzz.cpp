// Bad payloads for the decoders of ZELK and DRIM.
#include "modules/audio_coding/codecs/zelk/zelk.h"
#include "tests/fuzz/decoder_fuzz.h"

namespace OrvanRTC {
namespace {

TEST(ZelkFuzz, SurvivesBadPayloadsAndPlaysOn) {
  for (int codec_type : {kDecoderZELK, kDecoderDRIM}) {
    const int rate_Hz = CodecSampleRateHz(codec_type);
    // 20 ms of samples, for example 320 at 16 kHz.
    const int frame = rate_Hz / 50;
    ZelkEncoderInstance* encoder = nullptr;
    Zelk_CreateEncoder(&encoder, rate_Hz, codec_type == kDecoderZELK ? 9600 : 18000, 0);
    const std::vector<Payload> good =
        CodedSpeech(rate_Hz, frame, [&](const int16_t* input, uint8_t* payload) {
          int16_t refresh = 0;
          return Zelk_Encode(encoder, input, frame, 1300, payload, &refresh);
        });
    // The callback above uses the encoder, so it is freed only once all the speech is coded.
    Zelk_FreeEncoder(encoder);
    // Every payload that is not empty must yield exactly one full frame, however damaged it is; an
    // empty one yields nothing.
    ExpectDecoderSurvives(codec_type, good, frame, [frame](const Payload& payload, int samples) {
      return samples == (payload.empty() ? 0 : frame);
    });
  }
}

}  // namespace
}  // namespace OrvanRTC
