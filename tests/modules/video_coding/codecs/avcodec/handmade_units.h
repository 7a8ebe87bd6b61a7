// H.264 parameter sets, slice headers and SEI messages written by hand, each field as a test wants
// it. There are no pictures behind the headers.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_AVCODEC_HANDMADE_UNITS_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_AVCODEC_HANDMADE_UNITS_H_

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace OrvanRTC::handmade {

using Unit = std::vector<uint8_t>;

// Unit is only another name for a std::vector, so argument lookup does not find this operator from
// outside the namespace; callers there have to write handmade::operator+.
inline Unit operator+(Unit a, const Unit& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

class Bits {
 public:
  // Writes the low count bits of value, the highest first; higher bits are dropped and a count of
  // 0 writes nothing.
  Bits& Fixed(uint64_t value, int count) {
    for (int i = count - 1; i >= 0; --i) bits_.push_back((value >> i & 1) != 0);
    return *this;
  }
  // As many zeros as value + 1 has bits after its first, then value + 1 itself: 3 becomes 4,
  // binary 100, and is written as 00100.
  Bits& Code(uint64_t value) {  // ue(v)
    int length = 0;
    while ((value + 1) >> length > 1) ++length;
    return Fixed(0, length).Fixed(value + 1, length + 1);
  }
  // The negation wraps at a power of two that 8 divides, so the remainder is the number of missing
  // bits: 3 after 13 bits, 0 after 16.
  Bits& AlignWithZeros() { return Fixed(0, static_cast<int>(-bits_.size() % 8)); }
  Bits& Append(const Bits& other) {
    bits_.insert(bits_.end(), other.bits_.begin(), other.bits_.end());
    return *this;
  }

  // With start code, stop bit and emulation prevention.
  Unit InUnit(uint8_t header) const {
    std::vector<bool> bits = bits_;
    // The stop bit comes before the padding, so the last byte is never zero, and a full last byte
    // is followed by another one, 0x80.
    bits.push_back(true);
    bits.resize((bits.size() + 7) / 8 * 8);
    Unit unit = {0, 0, 0, 1, header};
    int zeros = 0;
    for (size_t i = 0; i < bits.size(); i += 8) {
      int byte = 0;
      for (size_t bit = i; bit < i + 8; ++bit) byte = 2 * byte + bits[bit];
      // Two zeros and then a byte up to 3 could pass for a start code, so 0 0 1 is written as 0 0
      // 3 1. The count starts again behind the inserted 3.
      if (zeros == 2 && byte <= 3) unit.push_back(3);
      if (zeros == 2) zeros = 0;
      unit.push_back(static_cast<uint8_t>(byte));
      zeros = byte == 0 ? zeros + 1 : 0;
    }
    return unit;
  }

 private:
  std::vector<bool> bits_;
};

struct SpsFields {
  uint64_t log2_max_frame_num = 4;
  uint64_t order_count_type = 2;  // type 0 counts with 4 bits
  uint64_t reference_frames = 4;
  uint64_t width_in_macroblocks = 4;
};

// With order-count type 0 one more field follows, which gives the count 4 bits; type 1 would need
// fields that are not written here. The picture is three macroblocks high.
inline Unit Sps(const SpsFields& fields = {}) {
  Bits bits;
  bits.Fixed(66, 8).Fixed(0, 8).Fixed(30, 8).Code(0);
  bits.Code(fields.log2_max_frame_num - 4).Code(fields.order_count_type);
  if (fields.order_count_type == 0) bits.Code(0);
  bits.Code(fields.reference_frames).Fixed(0, 1);
  bits.Code(fields.width_in_macroblocks - 1).Code(2);
  return bits.Fixed(0b1100, 4).InUnit(0x67);
}

// slice_groups: what follows from the number of groups less one on.
inline Unit Pps(const Bits& slice_groups = Bits().Code(0)) {
  Bits bits;
  // The two codes behind the slice groups set one reference per list as the default, which Slice
  // overrides when active is not 1.
  bits.Code(0).Code(0).Fixed(0, 2).Append(slice_groups).Code(0).Code(0).Fixed(0, 3);
  return bits.Code(0).Code(0).Code(0).Fixed(0, 3).InUnit(0x68);
}

using Operation = std::pair<int, uint64_t>;  // number and operand

// Tests also fill this by position, as in {'P', 1, false}, so the order of the fields matters.
struct SliceFields {
  char type = 'P';  // or I, B; D for an IDR picture
  int frame_num = 0;
  bool reference = true;
  std::vector<Operation> moves = {};  // within list 0
  std::vector<Operation> memory = {};
  int active = 1;                 // references in each list
  int order_count = -1;           // its low 4 bits, for order-count type 0
  std::vector<int> message = {};  // numbers in the sender's SEI message
};

// Type and size take one byte each, and 255 would mean that more follows, so at most 63 numbers
// fit. Each number is written with its lowest byte first.
inline Unit Sei(int type, const std::vector<int>& numbers) {
  Bits bits;
  bits.Fixed(static_cast<uint64_t>(type), 8).Fixed(4 * numbers.size(), 8);
  for (const int number : numbers) {
    for (int byte = 0; byte < 4; ++byte) bits.Fixed(number >> (8 * byte) & 0xFF, 8);
  }
  return bits.InUnit(6);
}

inline Unit Slice(const SliceFields& fields) {
  const bool idr = fields.type == 'D', predicted = fields.type == 'P' || fields.type == 'B';
  Bits bits;
  bits.Code(0).Code(fields.type == 'P' ? 0 : fields.type == 'B' ? 1 : 7).Code(0);
  // Four bits fit the default log2_max_frame_num only; a parameter set with another value would
  // shift all that follows.
  bits.Fixed(fields.frame_num, 4);
  if (idr) bits.Code(0);
  if (fields.order_count >= 0) bits.Fixed(fields.order_count, 4);
  if (fields.type == 'B') bits.Fixed(0, 1);
  if (predicted) {
    bits.Fixed(fields.active != 1, 1);
    if (fields.active != 1) bits.Code(fields.active - 1);
    if (fields.active != 1 && fields.type == 'B') bits.Code(0);
    bits.Fixed(!fields.moves.empty(), 1);
    for (const auto& [operation, number] : fields.moves) bits.Code(operation).Code(number);
    // Operation 3 ends the list of moves.
    if (!fields.moves.empty()) bits.Code(3);
    if (fields.type == 'B') bits.Fixed(0, 1);
  }
  if (idr) {
    // An IDR picture has just two flags here, so memory only tells whether it becomes a long-term
    // reference; its operations are not written.
    bits.Fixed(0, 1).Fixed(!fields.memory.empty(), 1);
  } else if (fields.reference) {
    bits.Fixed(!fields.memory.empty(), 1);
    for (const auto& [operation, number] : fields.memory) {
      bits.Code(operation);
      // Operation 5 has no operand, while 3 has a second one, the long-term index, which is 0
      // here.
      if (operation != 5) bits.Code(number);
      if (operation == 3) bits.Code(0);
    }
    if (!fields.memory.empty()) bits.Code(0);
  }
  bits.Code(0).Fixed(0, 8);
  const Unit slice =
      bits.InUnit(static_cast<uint8_t>((fields.reference ? 0x60 : 0) + (idr ? 5 : 1)));
  return fields.message.empty() ? slice : Sei(99, fields.message) + slice;
}

}  // namespace OrvanRTC::handmade

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_AVCODEC_HANDMADE_UNITS_H_
