/*
 * Converts between 16-bit samples and byte pairs with the high byte first, whatever the byte order
 * of the machine.
 */
#include "modules/audio_coding/codecs/pcm16b/pcm16b.h"

namespace OrvanRTC {

int Pcm16b_Decode(const uint8_t* payload, int length, int16_t* output, int16_t* speech_type) {
  const int samples = length / 2;
  for (int i = 0; i < samples; ++i) {
    // 0xFF 0xFE makes 65534, which the cast turns into -2.
    output[i] = static_cast<int16_t>(payload[2 * i] << 8 | payload[2 * i + 1]);
  }
  *speech_type = 1;
  return samples;
}

int Pcm16b_Encode(const int16_t* samples, int count, uint8_t* output) {
  for (int i = 0; i < count; ++i) {
    output[2 * i] = static_cast<uint8_t>(samples[i] >> 8);
    output[2 * i + 1] = static_cast<uint8_t>(samples[i]);
  }
  return 2 * count;
}

int AudioDecoderPcm16B::Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
                               SpeechType* speech_type) {
  // Needed for the call but dropped: the object reports kSpeech for each packet.
  int16_t type;
  *speech_type = kSpeech;
  return Pcm16b_Decode(encoded, encoded_len, decoded, &type);
}

int AudioDecoderPcm16B::PacketDuration(const uint8_t*, int encoded_len) {
  // Per channel, unlike the count from Decode: 640 bytes of stereo are 160.
  return encoded_len / (2 * channels());
}

}  // namespace OrvanRTC
