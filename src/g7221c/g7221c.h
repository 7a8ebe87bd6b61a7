// ITU-T G.722.1 Annex C: 32 kHz sound with content up to 14 kHz, in frames of 20 ms. A frame has
// 60, 80 or 120 bytes at 24000, 32000 or 48000 bit/s and no header; its 16-bit code words are
// stored low byte first, in packets as in files. Each instance belongs to one thread at a time.
#ifndef G7221C_G7221C_H_
#define G7221C_G7221C_H_

#include <cstdint>

namespace OrvanRTC {

constexpr int kG7221CFrameSamples = 640;
constexpr int kG7221CMaxFrameBytes = 120;

struct G7221CEncoderInstance;
struct G7221CDecoderInstance;

// 0, or -1 with *encoder null. Encodes only after an init.
int G7221C_CreateEncoder(G7221CEncoderInstance** encoder);
// 0, or -1 for a bit rate other than the three. Drops a frame that is not complete.
int G7221C_EncoderInit(G7221CEncoderInstance* encoder, int32_t bit_rate);
// Collects samples, 640 at most. Returns the bytes of the frame that they complete, 0 while there
// is none, or -1 with nothing taken.
int G7221C_Encode(G7221CEncoderInstance* encoder, const int16_t* samples, int count,
                  uint8_t* output);
int G7221C_FreeEncoder(G7221CEncoderInstance* encoder);  // null is allowed

// 0, or -1 with *decoder null. Decodes only after an init.
int G7221C_CreateDecoder(G7221CDecoderInstance** decoder);
// The 16-bit words of a frame, or -1 for a bit rate other than the three. Forgets what was played.
int G7221C_DecoderInit(G7221CDecoderInstance* decoder, int32_t bit_rate);
// Decodes the first frame of the payload and returns 640, or -1 before an init. In place of a
// damaged or short frame it plays the spectrum of the last good one once more, then silence.
int G7221C_Decode(G7221CDecoderInstance* decoder, const uint8_t* payload, int length,
                  int16_t* output);
int G7221C_FreeDecoder(G7221CDecoderInstance* decoder);  // null is allowed

}  // namespace OrvanRTC

#endif  // G7221C_G7221C_H_
