// The ZELK codec as the audio coding module uses it: 20 ms frames of speech at 16000 Hz (ZELK) or
// 32000 Hz (DRIM). The lower half of the band is a SILK stream, the upper half costs 32 bits a
// frame. Each instance belongs to one thread at a time.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_ZELK_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_ZELK_H_

#include <cstdint>

namespace OrvanRTC {

struct ZelkEncoderInstance;
struct ZelkDecoderInstance;

struct ZelkEncoderConfig {
  int32_t coding_mode;  // 0 to 3: cheapest, cheap, middle, best
  int32_t bit_rate;     // bit/s, both bands
  int32_t api_Hz;       // 16000 or 32000
  int32_t dtx;
};

// Settings of a running encoder; a new value counts from the next frame on.
enum ZelkControlId : int32_t {
  kZelkSetCoreApiRate = 1,
  kZelkSetMaxInternalRate = 2,  // Hz; 0 is the highest that the core's input has use for
  kZelkSetPacketMs = 3,         // only 20
  kZelkSetLossPercent = 4,
  kZelkSetInbandFec = 5,
  kZelkSetDtx = 6,
  kZelkSetComplexity = 7,  // 0 to 2
  kZelkSetCoreBitRate = 8,
  kZelkSetWarping = 9,
  kZelkSetFirstFrame = 10,
  // Fixed at creation: other values are refused.
  kZelkSetEnvelopeOrder = 11,
  kZelkSetFrameLength = 12,
  kZelkSetBandLength = 13,
  kZelkSetSubframeLength = 14,
};

// 0, or -1 with *encoder null. low_cpu trades quality for speed.
int Zelk_CreateEncoder(ZelkEncoderInstance** encoder, int32_t api_Hz, int32_t bit_rate,
                       int32_t low_cpu);
int Zelk_CreateEncoder(ZelkEncoderInstance** encoder, const ZelkEncoderConfig& config);

// Takes one frame. Returns the bytes of the payload, 0 in a pause, or -1 with the output untouched.
// *dtx_refresh is 1 for a frame that interrupts a long pause.
int Zelk_Encode(ZelkEncoderInstance* encoder, const int16_t* input, int32_t sample_count,
                int32_t max_bytes, uint8_t* output, int16_t* dtx_refresh);

int Zelk_SetDtx(ZelkEncoderInstance* encoder, int32_t enable);
// 0, or -1 for an unknown id or a refused value.
int Zelk_EncoderControl(ZelkEncoderInstance* encoder, int32_t id, int32_t value);

// 0, or -1 with *decoder null.
int Zelk_CreateDecoder(ZelkDecoderInstance** decoder, int32_t api_Hz);

// Writes one frame and returns its samples; what cannot be decoded is concealed. An empty payload
// gives 0 samples.
int Zelk_Decode(ZelkDecoderInstance* decoder, const uint8_t* payload, int32_t length,
                int16_t* output, int16_t* speech_type);

int Zelk_FreeEncoder(ZelkEncoderInstance* encoder);
int Zelk_FreeDecoder(ZelkDecoderInstance* decoder);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_ZELK_H_
