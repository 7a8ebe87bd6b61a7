#include "modules/audio_coding/codecs/g711/g711.h"

namespace OrvanRTC {
namespace {

int16_t ExpandA(uint8_t code) {
  code ^= 0x55;  // every other bit is sent inverted
  const int segment = (code >> 4) & 7;
  const int mantissa = (code & 0x0F) << 4;
  const int magnitude = segment == 0 ? mantissa + 8 : (mantissa + 0x108) << (segment - 1);
  return static_cast<int16_t>((code & 0x80) ? magnitude : -magnitude);
}

int16_t ExpandU(uint8_t code) {
  code = ~code;
  const int segment = (code >> 4) & 7;
  const int magnitude = ((((code & 0x0F) << 3) + 0x84) << segment) - 0x84;
  return static_cast<int16_t>((code & 0x80) ? -magnitude : magnitude);
}

template <int16_t (*expand)(uint8_t)>
int Decode(const uint8_t* payload, int length, int16_t* output, int16_t* speech_type) {
  if (length < 0) return -1;
  for (int i = 0; i < length; ++i) output[i] = expand(payload[i]);
  *speech_type = 1;
  return length;
}

}  // namespace

int G711_DecodeA(const uint8_t* payload, int length, int16_t* output, int16_t* speech_type) {
  return Decode<ExpandA>(payload, length, output, speech_type);
}

int G711_DecodeU(const uint8_t* payload, int length, int16_t* output, int16_t* speech_type) {
  return Decode<ExpandU>(payload, length, output, speech_type);
}

int AudioDecoderG711::Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
                             SpeechType* speech_type) {
  int16_t type;
  *speech_type = kSpeech;
  return a_law_ ? G711_DecodeA(encoded, encoded_len, decoded, &type)
                : G711_DecodeU(encoded, encoded_len, decoded, &type);
}

int AudioDecoderG711::PacketDuration(const uint8_t*, int encoded_len) {
  return encoded_len / channels();
}

}  // namespace OrvanRTC
