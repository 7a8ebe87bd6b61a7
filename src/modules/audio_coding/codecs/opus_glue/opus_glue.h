// The engine's way to the Opus library, which always runs at 16 kHz here; and the decoder object.
// Counts of samples are per channel.
#ifndef MODULES_AUDIO_CODING_CODECS_OPUS_GLUE_OPUS_GLUE_H_
#define MODULES_AUDIO_CODING_CODECS_OPUS_GLUE_OPUS_GLUE_H_

#include <cstdint>
#include <memory>

#include "modules/audio_coding/codecs/audio_decoder.h"

namespace OrvanRTC {

struct OpusEncInst;
struct OpusDecInst;

// Functions return -1 on failure; those that only say "done" return 0.

// application: 0 for calls, 1 for general audio.
int Opus_EncoderCreate(OpusEncInst** instance, int channels, int application);
int Opus_Free(OpusEncInst* instance);
// Takes up to 2880 samples; returns the bytes written. In a pause that is 1 once and then 0.
int Opus_Encode(OpusEncInst* instance, const int16_t* samples, int count, int max_bytes,
                uint8_t* output);
int Opus_SetBitRate(OpusEncInst* instance, int bit_rate);

int Opus_DecoderCreate(OpusDecInst** instance, int channels);
int Opus_Free(OpusDecInst* instance);
int Opus_DecoderInit(OpusDecInst* instance);
// Returns the samples written; length 0 conceals a lost payload. The output needs room for 5760.
// speech_type becomes 0 for sound and 2 in a pause.
int Opus_Decode(OpusDecInst* instance, const uint8_t* payload, int length, int16_t* output,
                int16_t* speech_type);
// Decodes the copy of the frame before; returns 0 when there is none.
int Opus_DecodeFec(OpusDecInst* instance, const uint8_t* payload, int length, int16_t* output,
                   int16_t* speech_type);

// 0 when the payload is not valid or carries no such part.
int Opus_DurationEst(const uint8_t* payload, int length);
int Opus_FecDurationEst(const uint8_t* payload, int length);
bool Opus_PacketHasFec(const uint8_t* payload, int length);

struct OpusFree {
  void operator()(OpusEncInst* instance) const { Opus_Free(instance); }
  void operator()(OpusDecInst* instance) const { Opus_Free(instance); }
};
using OpusEncHandle = std::unique_ptr<OpusEncInst, OpusFree>;
using OpusDecHandle = std::unique_ptr<OpusDecInst, OpusFree>;

class AudioDecoderOpus : public AudioDecoder {
 public:
  AudioDecoderOpus(int codec_type, int channels);
  int Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
             SpeechType* speech_type) override;
  int DecodeRedundant(const uint8_t* encoded, int encoded_len, int16_t* decoded,
                      SpeechType* speech_type) override;
  int Init() override;
  int PacketDuration(const uint8_t* encoded, int encoded_len) override;
  int RedundantDuration(const uint8_t* encoded, int encoded_len) override;
  bool PacketHasFec(const uint8_t* encoded, int encoded_len) override;

 private:
  OpusDecHandle decoder_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_OPUS_GLUE_OPUS_GLUE_H_
