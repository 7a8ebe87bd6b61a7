// The bits of a frame: 16-bit words, filled and read from their highest bit down.
#ifndef G7221C_BIT_STREAM_H_
#define G7221C_BIT_STREAM_H_

#include <cstdint>

#include "g7221c/code_tables.h"
#include "g7221c/frame_layout.h"

namespace OrvanRTC {

class G7221CBitReader {
 public:
  // The words stay the caller's.
  G7221CBitReader(const uint16_t* words, int bits) : words_(words), bits_(bits) {}

  // Negative after reading past the end.
  int bits_left() const { return bits_ - position_; }

  // Past the end there are zeros.
  int Bit() {
    const int at = position_++;
    return at < bits_ ? words_[at / 16] >> (15 - at % 16) & 1 : 0;
  }

  int Bits(int count) {
    int value = 0;
    while (count-- > 0) value = 2 * value + Bit();
    return value;
  }

  int Entry(const PrefixCode& code) {
    int node = 0;
    do {
      node = code.children[node][Bit()];
    } while (node > 0);
    return ~node;
  }

 private:
  const uint16_t* const words_;
  const int bits_;
  int position_ = 0;
};

class G7221CBitWriter {
 public:
  // Fills whole words; what was not written comes out as 1 bits.
  G7221CBitWriter(uint16_t* words, int bits) : words_(words), bits_(bits) {
    for (int i = 0; i < bits / 16; ++i) words[i] = 0xFFFF;
  }

  int bits_left() const { return bits_ - position_; }

  // Drops what does not fit.
  void Write(uint32_t value, int count) {
    for (int bit = count - 1; bit >= 0 && position_ < bits_; --bit, ++position_) {
      if ((value >> bit & 1) == 0) words_[position_ / 16] ^= 0x8000 >> position_ % 16;
    }
  }

 private:
  uint16_t* const words_;
  const int bits_;
  int position_ = 0;
};

}  // namespace OrvanRTC

#endif  // G7221C_BIT_STREAM_H_
