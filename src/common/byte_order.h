// Reads and writes numbers in packets and files. An error sticks: a parser reads all its fields and
// asks once at its end whether they were there.
#ifndef COMMON_BYTE_ORDER_H_
#define COMMON_BYTE_ORDER_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

namespace OrvanRTC {

enum class ByteOrder { kBigEndian, kLittleEndian };

template <ByteOrder kOrder>
class ByteReader {
 public:
  explicit ByteReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  // Behind the end every number reads as 0 and every block as empty, and Failed() turns true.
  uint8_t Read8() { return static_cast<uint8_t>(Read(1)); }
  uint16_t Read16() { return static_cast<uint16_t>(Read(2)); }
  uint32_t Read24() { return static_cast<uint32_t>(Read(3)); }
  uint32_t Read32() { return static_cast<uint32_t>(Read(4)); }

  std::span<const uint8_t> ReadBytes(size_t count) {
    if (failed_ || count > Remaining()) {
      failed_ = true;
      return {};
    }
    position_ += count;
    return bytes_.subspan(position_ - count, count);
  }

  void Skip(size_t count) { ReadBytes(count); }

  size_t Position() const { return position_; }
  size_t Remaining() const { return bytes_.size() - position_; }
  bool Failed() const { return failed_; }

 private:
  uint64_t Read(int count) {
    uint64_t value = 0;
    int shift = kOrder == ByteOrder::kBigEndian ? 8 * (count - 1) : 0;
    for (const uint8_t byte : ReadBytes(static_cast<size_t>(count))) {
      value |= static_cast<uint64_t>(byte) << shift;
      shift += kOrder == ByteOrder::kBigEndian ? -8 : 8;
    }
    return value;
  }

  std::span<const uint8_t> bytes_;
  size_t position_ = 0;
  bool failed_ = false;
};

template <ByteOrder kOrder>
class ByteWriter {
 public:
  explicit ByteWriter(std::span<uint8_t> room) : room_(room) {}

  // What has no room is not written, nor is anything after it, and Failed() turns true.
  void Write8(uint8_t value) { Write(value, 1); }
  void Write16(uint16_t value) { Write(value, 2); }
  void Write24(uint32_t value) { Write(value, 3); }
  void Write32(uint32_t value) { Write(value, 4); }

  void WriteBytes(std::span<const uint8_t> bytes) {
    if (Reserve(bytes.size())) std::copy(bytes.begin(), bytes.end(), room_.begin() + position_);
    if (!failed_) position_ += bytes.size();
  }

  size_t Position() const { return position_; }
  size_t Remaining() const { return room_.size() - position_; }
  std::span<uint8_t> Written() const { return room_.first(position_); }
  bool Failed() const { return failed_; }

 private:
  bool Reserve(size_t count) {
    if (count > Remaining()) failed_ = true;
    return !failed_;
  }

  void Write(uint64_t value, int count) {
    if (!Reserve(static_cast<size_t>(count))) return;
    for (int i = 0; i < count; ++i) {
      const int shift = 8 * (kOrder == ByteOrder::kBigEndian ? count - 1 - i : i);
      room_[position_++] = static_cast<uint8_t>(value >> shift);
    }
  }

  std::span<uint8_t> room_;
  size_t position_ = 0;
  bool failed_ = false;
};

using BigEndianReader = ByteReader<ByteOrder::kBigEndian>;
using BigEndianWriter = ByteWriter<ByteOrder::kBigEndian>;
using LittleEndianReader = ByteReader<ByteOrder::kLittleEndian>;
using LittleEndianWriter = ByteWriter<ByteOrder::kLittleEndian>;

}  // namespace OrvanRTC

#endif  // COMMON_BYTE_ORDER_H_
