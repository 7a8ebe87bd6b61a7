// The decoder object of SILK.
#ifndef MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_SILK_H_
#define MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_SILK_H_

#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/codecs/silk/silk.h"

namespace OrvanRTC {

// Owns one decoder instance, whose sample rate is fixed at construction from the table of codec
// types. It conceals lost frames itself, which HasPlc announces to the caller.
class AudioDecoderSilk : public AudioDecoder {
 public:
  explicit AudioDecoderSilk(int codec_type) : AudioDecoder(codec_type) {
    Silk_CreateDecoder(&decoder_, CodecSampleRateHz(codec_type));
  }
  ~AudioDecoderSilk() override {
    if (decoder_) Silk_Free(decoder_);
  }

  int Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
             SpeechType* speech_type) override {
    // Preset to speech, so that a call that leaves the type alone counts as speech, as does any
    // value other than comfort noise.
    int16_t type = kSpeech;
    // Without an instance the result is -1 and the type stays speech.
    const int samples = decoder_ ? Silk_Decode(decoder_, encoded, encoded_len, decoded, &type) : -1;
    *speech_type = type == kComfortNoise ? kComfortNoise : kSpeech;
    return samples;
  }
  int Init() override { return 0; }
  bool HasPlc() const override { return true; }
  int DecodePlc(int num_frames, int16_t* decoded) override {
    // The codec takes the buffer before the number of frames, the other way round from this
    // method.
    return decoder_ ? Silk_DecodePlc(decoder_, decoded, num_frames) : -1;
  }

 private:
  SilkDecoderInstance* decoder_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_SILK_H_
