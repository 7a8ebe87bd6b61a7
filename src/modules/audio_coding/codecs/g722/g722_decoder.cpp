// Stereo payloads, and the decoder objects of the jitter buffer.
#include "modules/audio_coding/codecs/g722/g722.h"

namespace OrvanRTC {
namespace {

G722Handle CreateInstance() {
  G722Instance* instance = nullptr;
  G722_Create(&instance);
  return G722Handle(instance);
}

}  // namespace

void G722_JoinStereo(const uint8_t* left, const uint8_t* right, int bytes_per_channel,
                     uint8_t* payload) {
  for (int i = 0; i < bytes_per_channel; ++i) {
    payload[2 * i] = static_cast<uint8_t>((left[i] & 0xF0) | (right[i] >> 4));
    payload[2 * i + 1] = static_cast<uint8_t>((left[i] << 4) | (right[i] & 0x0F));
  }
}

void G722_SplitStereo(const uint8_t* payload, int bytes_per_channel, uint8_t* left,
                      uint8_t* right) {
  for (int i = 0; i < bytes_per_channel; ++i) {
    const uint8_t upper = payload[2 * i];
    const uint8_t lower = payload[2 * i + 1];
    left[i] = static_cast<uint8_t>((upper & 0xF0) | (lower >> 4));
    right[i] = static_cast<uint8_t>((upper << 4) | (lower & 0x0F));
  }
}

AudioDecoderG722::AudioDecoderG722(int codec_type)
    : AudioDecoder(codec_type, 1), decoder_(CreateInstance()) {}

int AudioDecoderG722::Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
                             SpeechType* speech_type) {
  if (!decoder_ || encoded_len < 0) return -1;
  int16_t type;
  *speech_type = kSpeech;
  return G722_Decode(decoder_.get(), encoded, encoded_len, decoded, &type);
}

int AudioDecoderG722::PacketDuration(const uint8_t*, int encoded_len) { return 2 * encoded_len; }

AudioDecoderG722Stereo::AudioDecoderG722Stereo(int codec_type)
    : AudioDecoder(codec_type, 2), left_(CreateInstance()), right_(CreateInstance()) {}

int AudioDecoderG722Stereo::Init() {
  return G722_Init(right_.get()) == 0 ? G722_Init(left_.get()) : -1;
}

int AudioDecoderG722Stereo::Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
                                   SpeechType* speech_type) {
  if (!left_ || !right_ || encoded_len < 0) return -1;
  const int half = encoded_len / 2;
  bytes_.resize(2 * half);
  samples_.resize(4 * half);
  uint8_t* right_bytes = bytes_.data() + half;
  int16_t* right_samples = samples_.data() + 2 * half;
  G722_SplitStereo(encoded, half, bytes_.data(), right_bytes);

  int16_t type;
  const int count = G722_Decode(left_.get(), bytes_.data(), half, samples_.data(), &type);
  G722_Decode(right_.get(), right_bytes, half, right_samples, &type);
  for (int i = 0; i < count; ++i) {
    decoded[2 * i] = samples_[i];
    decoded[2 * i + 1] = right_samples[i];
  }
  *speech_type = kSpeech;
  return 2 * count;
}

int AudioDecoderG722Stereo::PacketDuration(const uint8_t*, int encoded_len) {
  return encoded_len;  // two samples a byte, half the bytes for each channel
}

}  // namespace OrvanRTC
