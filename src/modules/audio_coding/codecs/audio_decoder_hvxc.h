// The decoder object of TALV.
#ifndef MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_HVXC_H_
#define MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_HVXC_H_

#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"

namespace OrvanRTC {

// Owns one decoder instance. PacketDuration is not overridden, so the duration counts as unknown
// and the caller provides room for kMaxFrameSize samples.
class AudioDecoderHvxc : public AudioDecoder {
 public:
  explicit AudioDecoderHvxc(int codec_type) : AudioDecoder(codec_type) {
    Hvxc_CreateDecoder(&decoder_);
  }
  ~AudioDecoderHvxc() override { Hvxc_FreeDecoder(decoder_); }

  int Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
             SpeechType* speech_type) override {
    *speech_type = kSpeech;
    int16_t type = 0;
    // The decoder takes the length as 16 bits, where 40000 would turn into -25536.
    if (encoded_len > INT16_MAX) return -1;
    return Hvxc_Decode(decoder_, encoded, static_cast<int16_t>(encoded_len), decoded, &type);
  }
  int Init() override {
    // The codec type alone picks the bit rate; anything but the 4k type runs at 2000.
    return Hvxc_DecoderInit(decoder_, codec_type() == kDecoderTALV4k ? 4000 : 2000);
  }

 private:
  HvxcDecoderCell* decoder_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_HVXC_H_
