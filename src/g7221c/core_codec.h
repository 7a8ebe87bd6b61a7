// Coefficients to the code words of a frame and back.
#ifndef G7221C_CORE_CODEC_H_
#define G7221C_CORE_CODEC_H_

#include <cstdint>

#include "g7221c/bit_stream.h"
#include "g7221c/frame_layout.h"

namespace OrvanRTC {

// The coefficients are 2^shift times too large. Fills bits / 16 words.
void G7221CCoreEncode(int bits, const int16_t* coefficients, int shift, uint16_t* words);

// Signs for coefficients that were not sent.
class G7221CNoise {
 public:
  uint16_t Draw();

 private:
  uint16_t seeds_[4] = {1, 1, 1, 1};
};

struct G7221CSpectrum {
  int16_t coefficients[kFrameSize] = {};
  int shift = 0;  // the coefficients are 2^shift times too large
};

enum G7221CFrameError {
  kFillingIsDamaged = 1,  // also: there is no frame to read
  kFrameIsTooShort = 2,
  kPowerIsOutOfRange = 4,
};

// Reads a frame, unless error is set already. In place of a damaged one comes last_good, which is
// then silent; a good one becomes last_good.
void G7221CCoreDecode(G7221CBitReader* reader, G7221CNoise* noise, int error,
                      G7221CSpectrum* last_good, G7221CSpectrum* spectrum);

}  // namespace OrvanRTC

#endif  // G7221C_CORE_CODEC_H_
