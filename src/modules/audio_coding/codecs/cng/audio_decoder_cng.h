// The decoder object of comfort noise. It only holds the state: the jitter buffer makes the noise
// itself, so there is nothing to decode.
#ifndef MODULES_AUDIO_CODING_CODECS_CNG_AUDIO_DECODER_CNG_H_
#define MODULES_AUDIO_CODING_CODECS_CNG_AUDIO_DECODER_CNG_H_

#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/codecs/cng/cng.h"

namespace OrvanRTC {

class AudioDecoderCng : public AudioDecoder {
 public:
  explicit AudioDecoderCng(int codec_type) : AudioDecoder(codec_type) {
    Cng_CreateDecoder(&state_);
  }
  ~AudioDecoderCng() override { Cng_Free(state_); }
  int Decode(const uint8_t*, int, int16_t*, SpeechType*) override { return -1; }
  int Init() override { return state_ ? Cng_InitDecoder(state_) : -1; }
  int IncomingPacket(const uint8_t*, int, uint16_t, uint32_t, uint32_t) override { return -1; }
  CngDecoder* cng_state() override { return state_; }

 private:
  CngDecoder* state_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_CNG_AUDIO_DECODER_CNG_H_
