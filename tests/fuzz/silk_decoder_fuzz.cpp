// Bad payloads for the decoders of SILK.
#include "modules/audio_coding/codecs/silk/silk.h"
#include "tests/fuzz/decoder_fuzz.h"

namespace OrvanRTC {
namespace {

// For both decoder types, encodes speech in frames of 20 ms, for instance 320 samples at 16 kHz,
// and hands the intact payloads to ExpectDecoderSurvives. A full frame and -1 both count as a
// proper answer, so a payload may be refused.
TEST(SilkDecoderFuzz, SurvivesBadPayloadsAndPlaysOn) {
  for (int codec_type : {kDecoderSILK, kDecoderSILKwb}) {
    const int rate_Hz = CodecSampleRateHz(codec_type);
    const int frame = rate_Hz / 50;
    SilkEncoderInstance* encoder = nullptr;
    Silk_CreateEncoder(&encoder, rate_Hz, rate_Hz);
    const std::vector<Payload> good =
        CodedSpeech(rate_Hz, frame, [&](const int16_t* input, uint8_t* payload) {
          int32_t primary_bytes = 0;
          return Silk_Encode(encoder, input, frame, 1024, &primary_bytes, payload);
        });
    Silk_Free(encoder);
    ExpectDecoderSurvives(codec_type, good, frame, [frame](const Payload&, int samples) {
      return samples == frame || samples == -1;
    });
  }
}

}  // namespace
}  // namespace OrvanRTC
