// The parameters of one frame and how they lie in its 40 or 80 bits. The first 40 bits of a
// 4000 bit/s frame are a complete 2000 bit/s frame.
#ifndef MODULES_AUDIO_CODING_CODECS_HVXC_FRAME_FORMAT_H_
#define MODULES_AUDIO_CODING_CODECS_HVXC_FRAME_FORMAT_H_

#include <cstdint>

namespace OrvanRTC {

// Values of the header's rate mode that this codec speaks.
enum HvxcRateMode : int32_t { kHvxcRate2000 = 0, kHvxcRate4000 = 1 };

inline constexpr float kHvxcUnvoicedPitch = 148.0f;  // lag of frames that have none
inline constexpr int kHvxcMinPitch = 20;             // lag of pitch index 0

struct HvxcNoiseIndices {
  int32_t shape[2];              // 6 bits, of the two 10 ms halves
  int32_t gain[2];               // 4 bits
  int32_t enhancement_shape[4];  // 5 bits, of the four 5 ms quarters; 4000 bit/s
  int32_t enhancement_gain[4];   // 3 bits
};

struct HvxcFrameIndices {
  // LSP1 (5 bits), LSP2 (7), LSP3 (5), LSP4 (1: predicted), LSP5 (8: 4000 bit/s).
  int32_t lsp[5];
  int32_t vuv;  // 0 unvoiced; 1, 2, 3 voiced with a noise share that falls

  // Voiced frames.
  int32_t pitch;                    // 7 bits; lag - 20
  int32_t envelope_shape[2];        // 4 bits
  int32_t envelope_gain;            // 5 bits
  int32_t envelope_enhancement[4];  // 7, 10, 9, 6 bits; 4000 bit/s

  HvxcNoiseIndices noise;  // unvoiced frames
};

// Writes 5 or 10 bytes. Each field takes the lowest bits of its value.
void pack_bits_fixed(const HvxcFrameIndices& indices, int32_t rate_mode, uint8_t* frame);

// Reads 5 or 10 bytes. Fields that the frame does not carry are 0.
void UnpackFrame(const uint8_t* frame, int32_t rate_mode, HvxcFrameIndices* indices);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_HVXC_FRAME_FORMAT_H_
