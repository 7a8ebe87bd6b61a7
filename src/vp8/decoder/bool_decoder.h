// Reads the bits of a partition, each with its own probability.
#ifndef VP8_DECODER_BOOL_DECODER_H_
#define VP8_DECODER_BOOL_DECODER_H_

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "vp8/decoder/vp8_dx.h"

namespace OrvanRTC {

// The unread bytes of a partition. Behind its end come zeros.
struct vp8_partition_bytes {
  const uint8_t* next = nullptr;
  const uint8_t* end = nullptr;
  vp8_decrypt_cb decrypt_cb = nullptr;
  void* decrypt_state = nullptr;
};

// A plain value, so that a loop may work on a copy whose fields stay in registers.
class vp8_bool_decoder {
 public:
  // 1 for a size without data, else 0.
  int Start(const uint8_t* data, size_t size, vp8_decrypt_cb decrypt_cb, void* decrypt_state) {
    *this = vp8_bool_decoder();
    if (size != 0 && !data) return 1;
    bytes_ = {data, data + size, decrypt_cb, decrypt_state};
    Fill();
    return 0;
  }

  // `probability` is that of a 0, in 1/256.
  int Read(int probability) {
    const uint32_t split = 1 + (((range_ - 1) * probability) >> 8);
    if (count_ < 0) Fill();
    const uint64_t big_split = uint64_t{split} << 56;
    const int bit = value_ >= big_split;
    range_ = bit ? range_ - split : split;
    value_ -= bit ? big_split : 0;
    const int shift = std::countl_zero(range_) - 24;
    range_ <<= shift;
    value_ <<= shift;
    count_ -= shift;
    return bit;
  }

  int ReadBit() { return Read(128); }

  int ReadLiteral(int bits) {
    int value = 0;
    while (bits-- > 0) value = value << 1 | ReadBit();
    return value;
  }

  // A magnitude and its sign.
  int ReadSigned(int bits) {
    const int value = ReadLiteral(bits);
    return ReadBit() ? -value : value;
  }

  int ReadTree(const int8_t* tree, const uint8_t* probabilities) {
    int node = 0;
    do {
      node = tree[node + Read(probabilities[node >> 1])];
    } while (node > 0);
    return -node;
  }

  // More was read than there is.
  bool HasOverrun() const { return count_ < kExhausted && count_ > 64; }

 private:
  static constexpr int kExhausted = 1 << 30;

  struct Window {
    uint64_t value;
    int count;
    const uint8_t* next;
  };

  void Fill() {
    const int shift = 48 - count_;  // where the next byte goes
    if (bytes_.end - bytes_.next > 8 && !bytes_.decrypt_cb) {
      const int count = (shift >> 3) + 1;
      uint64_t ahead;
      std::memcpy(&ahead, bytes_.next, 8);
      ahead = __builtin_bswap64(ahead) >> (64 - 8 * count);
      value_ |= ahead << (shift & 7);
      bytes_.next += count;
      count_ += 8 * count;
      return;
    }
    const Window filled = FillSlowly(bytes_, value_, count_);
    value_ = filled.value;
    count_ = filled.count;
    bytes_.next = filled.next;
  }

  // Takes and returns values for the sake of the registers. Near the end, and for encrypted data.
  static Window FillSlowly(vp8_partition_bytes bytes, uint64_t value, int count);

  vp8_partition_bytes bytes_;
  uint64_t value_ = 0;  // the top byte is compared with the split
  int count_ = -8;      // bits below the top byte; raised by kExhausted when all bytes are in
  uint32_t range_ = 255;
};

}  // namespace OrvanRTC

#endif  // VP8_DECODER_BOOL_DECODER_H_
