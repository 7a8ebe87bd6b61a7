// The decoder object of G.722.1 Annex C.
#ifndef MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_G7221C_H_
#define MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_G7221C_H_

#include "g7221c/g7221c.h"
#include "modules/audio_coding/codecs/audio_decoder.h"

namespace OrvanRTC {

// Owns one mono decoder instance. The constructor only creates it; the bit rate is set in Init, so
// Init has to come before the first Decode.
class AudioDecoderG7221C : public AudioDecoder {
 public:
  explicit AudioDecoderG7221C(int codec_type) : AudioDecoder(codec_type) {
    G7221C_CreateDecoder(&decoder_);
  }
  ~AudioDecoderG7221C() override { G7221C_FreeDecoder(decoder_); }

  int Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
             SpeechType* speech_type) override {
    *speech_type = kSpeech;
    // If creation left no instance, decoding reports an error instead of passing null on.
    return decoder_ ? G7221C_Decode(decoder_, encoded, encoded_len, decoded) : -1;
  }
  int Init() override {
    // Each type other than the first two falls through to 24000, so a further rate needs its own
    // branch here.
    const int32_t bit_rate = codec_type() == kDecoderG7221C_48   ? 48000
                             : codec_type() == kDecoderG7221C_32 ? 32000
                                                                 : 24000;
    return decoder_ && G7221C_DecoderInit(decoder_, bit_rate) >= 0 ? 0 : -1;
  }
  // Every payload counts as one frame of fixed size, whatever its bytes.
  int PacketDuration(const uint8_t*, int) override { return kG7221CFrameSamples; }

 private:
  G7221CDecoderInstance* decoder_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_G7221C_H_
