// The decoder object of ZELK and DRIM.
#ifndef MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_ZELK_H_
#define MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_ZELK_H_

#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/codecs/zelk/zelk.h"

namespace OrvanRTC {

// Owns one decoder instance for either codec. What tells them apart here is the sample rate,
// looked up by codec type at construction.
class AudioDecoderZelk : public AudioDecoder {
 public:
  explicit AudioDecoderZelk(int codec_type) : AudioDecoder(codec_type) {
    Zelk_CreateDecoder(&decoder_, CodecSampleRateHz(codec_type));
  }
  ~AudioDecoderZelk() override { Zelk_FreeDecoder(decoder_); }

  int Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
             SpeechType* speech_type) override {
    // Starts as speech, so the caller gets a valid type even if the decoder sets none. Values
    // other than comfort noise are reported as speech too.
    int16_t type = kSpeech;
    const int samples = Zelk_Decode(decoder_, encoded, encoded_len, decoded, &type);
    *speech_type = type == kComfortNoise ? kComfortNoise : kSpeech;
    return samples;
  }
  int Init() override { return 0; }

 private:
  ZelkDecoderInstance* decoder_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_ZELK_H_
