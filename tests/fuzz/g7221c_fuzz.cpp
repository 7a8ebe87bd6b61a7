// Bad payloads for the decoders of the 14 kHz codec.
#include "g7221c/g7221c.h"
#include "tests/fuzz/decoder_fuzz.h"

namespace OrvanRTC {
namespace {

// For each of three bit rates, encodes speech into intact payloads, frees the encoder and hands
// the payloads to ExpectDecoderSurvives with the matching decoder type. The predicate holds just
// for a full frame of kG7221CFrameSamples, so it does not take an error code as a proper answer.
TEST(G7221CFuzz, SurvivesBadPayloadsAndPlaysOn) {
  const struct {
    int type, bit_rate;
  } codecs[] = {{kDecoderG7221C_24, 24000}, {kDecoderG7221C_32, 32000}, {kDecoderG7221C_48, 48000}};
  for (const auto& codec : codecs) {
    G7221CEncoderInstance* encoder = nullptr;
    G7221C_CreateEncoder(&encoder);
    G7221C_EncoderInit(encoder, codec.bit_rate);
    const std::vector<Payload> good =
        CodedSpeech(32000, kG7221CFrameSamples, [&](const int16_t* input, uint8_t* payload) {
          return G7221C_Encode(encoder, input, kG7221CFrameSamples, payload);
        });
    G7221C_FreeEncoder(encoder);
    ExpectDecoderSurvives(codec.type, good, kG7221CFrameSamples, [](const Payload&, int samples) {
      return samples == kG7221CFrameSamples;
    });
  }
}

}  // namespace
}  // namespace OrvanRTC
