// ITU-T G.722 at 64 kbit/s: one byte for two samples at 16 kHz; and its decoder objects.
#ifndef MODULES_AUDIO_CODING_CODECS_G722_G722_H_
#define MODULES_AUDIO_CODING_CODECS_G722_G722_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/audio_coding/codecs/audio_decoder.h"

namespace OrvanRTC {

// One channel in one direction.
struct G722Instance;

int G722_Create(G722Instance** instance);
int G722_Init(G722Instance* instance);  // 0, or -1 for a null instance
// Takes an even number of samples; returns the bytes written, count / 2.
int G722_Encode(G722Instance* instance, const int16_t* samples, int count, uint8_t* output);
// Returns the samples written, 2 * length.
int G722_Decode(G722Instance* instance, const uint8_t* payload, int length, int16_t* output,
                int16_t* speech_type);
void G722_Free(G722Instance* instance);

// A stereo payload is joined by nibbles: one byte with the upper halves of the left and the right
// code, then one with their lower halves.
void G722_JoinStereo(const uint8_t* left, const uint8_t* right, int bytes_per_channel,
                     uint8_t* payload);
void G722_SplitStereo(const uint8_t* payload, int bytes_per_channel, uint8_t* left, uint8_t* right);

struct G722Free {
  void operator()(G722Instance* instance) const { G722_Free(instance); }
};
using G722Handle = std::unique_ptr<G722Instance, G722Free>;

class AudioDecoderG722 : public AudioDecoder {
 public:
  explicit AudioDecoderG722(int codec_type);
  int Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
             SpeechType* speech_type) override;
  int Init() override { return G722_Init(decoder_.get()); }
  int PacketDuration(const uint8_t* encoded, int encoded_len) override;

 private:
  G722Handle decoder_;
};

class AudioDecoderG722Stereo : public AudioDecoder {
 public:
  explicit AudioDecoderG722Stereo(int codec_type);
  int Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
             SpeechType* speech_type) override;
  int Init() override;
  int PacketDuration(const uint8_t* encoded, int encoded_len) override;

 private:
  G722Handle left_;
  G722Handle right_;
  // Kept between calls, so that payloads of one size need no allocation.
  std::vector<uint8_t> bytes_;
  std::vector<int16_t> samples_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_G722_G722_H_
