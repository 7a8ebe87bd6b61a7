// Reads the syntax elements of an H.264 unit. An error sticks: a parser asks Failed() before it
// trusts what it read.
#ifndef MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_BIT_STRING_H_
#define MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_BIT_STRING_H_

#include <cstddef>
#include <cstdint>
#include <span>

namespace OrvanRTC {

// Behind the end every element reads as 0.
class BitString {
 public:
  explicit BitString(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  // At most 32 bits, the most significant first.
  uint32_t ReadBits(int count) {
    if (!Advance(static_cast<uint64_t>(count))) return 0;
    const size_t start = position_ - static_cast<size_t>(count);
    uint64_t window = 0;  // 40 bits from the byte of the first one
    for (size_t i = start / 8; i < start / 8 + 5; ++i) {
      window = window << 8 | (i < bytes_.size() ? bytes_[i] : 0);
    }
    const int behind = 40 - static_cast<int>(start % 8) - count;
    return static_cast<uint32_t>(window >> behind & ((uint64_t{1} << count) - 1));
  }

  bool ReadFlag() { return ReadBits(1) != 0; }

  // Exponential Golomb codes, ue(v) and se(v); 33 bits hold the largest.
  uint64_t ReadUnsigned() {
    int zeros = 0;
    while (!failed_ && !ReadFlag()) ++zeros;
    if (zeros > 32) failed_ = true;
    return failed_ ? 0 : (uint64_t{1} << zeros) - 1 + ReadBits(zeros);
  }
  int64_t ReadSigned() {
    const uint64_t code = ReadUnsigned();
    const auto size = static_cast<int64_t>((code + 1) / 2);
    return code % 2 == 1 ? size : -size;
  }
  // Of a range that begins at 0; anything above it is an error.
  int ReadUpTo(int largest) {
    const uint64_t value = ReadUnsigned();
    if (value > static_cast<uint64_t>(largest)) failed_ = true;
    return failed_ ? 0 : static_cast<int>(value);
  }

  void Skip(uint64_t bits) { Advance(bits); }
  bool Failed() const { return failed_; }

 private:
  bool Advance(uint64_t bits) {
    if (failed_ || bits > 8 * uint64_t{bytes_.size()} - position_) {
      failed_ = true;
      return false;
    }
    position_ += static_cast<size_t>(bits);
    return true;
  }

  std::span<const uint8_t> bytes_;
  size_t position_ = 0;  // in bits
  bool failed_ = false;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_BIT_STRING_H_
