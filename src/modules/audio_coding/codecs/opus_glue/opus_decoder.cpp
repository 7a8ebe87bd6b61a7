/*
 * Fits the Opus functions to the AudioDecoder interface. The object owns one decoder instance, and
 * the decoding calls turn its counts per channel into counts over all channels. The duration and
 * FEC queries read just the packet bytes, so they leave the decoder's state alone and their counts
 * stay per channel.
 */
#include "modules/audio_coding/codecs/opus_glue/opus_glue.h"

namespace OrvanRTC {
namespace {

// All channels' samples of a codec answer that counts one channel's.
int AllChannels(int samples, int channels) { return samples > 0 ? samples * channels : samples; }

AudioDecoder::SpeechType Kind(int16_t codec_speech_type) {
  return codec_speech_type == 2 ? AudioDecoder::kComfortNoise : AudioDecoder::kSpeech;
}

}  // namespace

// A failed creation leaves instance null and decoder_ empty; Decode, DecodeRedundant and Init then
// return -1.
AudioDecoderOpus::AudioDecoderOpus(int codec_type, int channels)
    : AudioDecoder(codec_type, channels) {
  OpusDecInst* instance = nullptr;
  Opus_DecoderCreate(&instance, channels);
  decoder_.reset(instance);
}

int AudioDecoderOpus::Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
                             SpeechType* speech_type) {
  if (!decoder_) return -1;
  // Opus_Decode does not write the type when it fails, so a bad packet is reported as speech.
  int16_t type = 1;
  const int samples = Opus_Decode(decoder_.get(), encoded, encoded_len, decoded, &type);
  *speech_type = Kind(type);
  // 320 samples a channel in stereo become 640; 0 and -1 pass unscaled.
  return AllChannels(samples, channels());
}

int AudioDecoderOpus::DecodeRedundant(const uint8_t* encoded, int encoded_len, int16_t* decoded,
                                      SpeechType* speech_type) {
  if (!decoder_) return -1;
  // A redundant payload repeats a whole packet; there is no other copy in it then.
  if (!Opus_PacketHasFec(encoded, encoded_len)) {
    return Decode(encoded, encoded_len, decoded, speech_type);
  }
  int16_t type = 1;
  const int samples = Opus_DecodeFec(decoder_.get(), encoded, encoded_len, decoded, &type);
  *speech_type = Kind(type);
  return AllChannels(samples, channels());
}

int AudioDecoderOpus::Init() { return Opus_DecoderInit(decoder_.get()); }

int AudioDecoderOpus::PacketDuration(const uint8_t* encoded, int encoded_len) {
  return Opus_DurationEst(encoded, encoded_len);
}

int AudioDecoderOpus::RedundantDuration(const uint8_t* encoded, int encoded_len) {
  return Opus_FecDurationEst(encoded, encoded_len);
}

bool AudioDecoderOpus::PacketHasFec(const uint8_t* encoded, int encoded_len) {
  return Opus_PacketHasFec(encoded, encoded_len);
}

}  // namespace OrvanRTC
