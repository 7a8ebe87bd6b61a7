// ITU-T G.711, decoding only: one byte a sample, A-law or µ-law; and its decoder objects.
#ifndef MODULES_AUDIO_CODING_CODECS_G711_G711_H_
#define MODULES_AUDIO_CODING_CODECS_G711_G711_H_

#include <cstdint>

#include "modules/audio_coding/codecs/audio_decoder.h"

namespace OrvanRTC {

// Return the samples written, one for each byte; -1 for a negative length.
int G711_DecodeA(const uint8_t* payload, int length, int16_t* output, int16_t* speech_type);
int G711_DecodeU(const uint8_t* payload, int length, int16_t* output, int16_t* speech_type);

class AudioDecoderG711 : public AudioDecoder {
 public:
  AudioDecoderG711(int codec_type, int channels, bool a_law)
      : AudioDecoder(codec_type, channels), a_law_(a_law) {}
  int Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
             SpeechType* speech_type) override;
  int Init() override { return 0; }
  int PacketDuration(const uint8_t* encoded, int encoded_len) override;

 private:
  const bool a_law_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_G711_G711_H_
