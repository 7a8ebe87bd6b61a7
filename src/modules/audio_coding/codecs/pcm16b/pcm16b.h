// 16-bit linear PCM in network byte order (L16), and its decoder object.
#ifndef MODULES_AUDIO_CODING_CODECS_PCM16B_PCM16B_H_
#define MODULES_AUDIO_CODING_CODECS_PCM16B_PCM16B_H_

#include <cstdint>

#include "modules/audio_coding/codecs/audio_decoder.h"

namespace OrvanRTC {

// Returns the samples written; an odd last byte is ignored.
int Pcm16b_Decode(const uint8_t* payload, int length, int16_t* output, int16_t* speech_type);
// Returns the bytes written, two for each sample.
int Pcm16b_Encode(const int16_t* samples, int count, uint8_t* output);

class AudioDecoderPcm16B : public AudioDecoder {
 public:
  using AudioDecoder::AudioDecoder;
  int Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
             SpeechType* speech_type) override;
  int Init() override { return 0; }
  int PacketDuration(const uint8_t* encoded, int encoded_len) override;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_PCM16B_PCM16B_H_
