// Bits in buffers, and the place of every field in a frame.
#include "modules/audio_coding/codecs/hvxc/bit_stream.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/hvxc/frame_format.h"
#include "tests/modules/audio_coding/codecs/hvxc/reports_text.h"

namespace OrvanRTC {
namespace {

struct FreeBuffer {
  void operator()(BsBuffer* buffer) const { BsFreeBuffer(buffer); }
};
using Buffer = std::unique_ptr<BsBuffer, FreeBuffer>;

// A buffer whose bits count up in fields of 5: 0, 1, 2 ...
Buffer Counting(int fields, int size = 480) {
  Buffer buffer(BsAllocBuffer(size));
  BsStream stream = BsOpenBufferWrite(buffer.get());
  // Five bits hold 0 to 31, so more than 32 fields would make BsPutBit refuse the value.
  for (int i = 0; i < fields; ++i) EXPECT_EQ(kBsOk, BsPutBit(&stream, i, 5));
  EXPECT_EQ(kBsOk, BsClose(&stream, true));
  return buffer;
}

// Expects the read to succeed. A failure is recorded but does not stop the test, and the value is
// then whatever BsGetBit left, 0 at the start.
uint32_t Read(BsStream* stream, int count) {
  uint32_t value = 0;
  EXPECT_EQ(kBsOk, BsGetBit(stream, &value, count));
  return value;
}

TEST(HvxcBitStreamTest, FieldsOfEveryWidthComeBack) {
  // The widths 32 down to 1 add up to 528 bits and fill the buffer exactly. The field of width 0
  // comes last, so it also has to succeed with no room left.
  Buffer buffer(BsAllocBuffer(32 * 33 / 2));
  BsStream out = BsOpenBufferWrite(buffer.get());
  for (int width = 32; width >= 0; --width) {
    // The mask is built in 64 bits because shifting a 32-bit 1 by 32 is undefined. Width 32 keeps
    // the whole pattern and width 0 gives 0. As the widths shrink by one, the fields start at
    // changing places within a byte.
    ASSERT_EQ(kBsOk, BsPutBit(&out, 0x9e3779b9u & ((uint64_t{1} << width) - 1), width));
  }
  EXPECT_EQ(32 * 33 / 2, BsBufferNumBit(buffer.get()));
  BsStream in = BsOpenBufferRead(buffer.get());
  for (int width = 32; width >= 0; --width) {
    ASSERT_EQ(0x9e3779b9u & ((uint64_t{1} << width) - 1), Read(&in, width)) << width;
  }
}

TEST(HvxcBitStreamTest, BuffersMoveAtAnyOffset) {
  const Buffer source = Counting(9);
  for (int offset : {0, 5, 10, 40}) {
    Buffer part(BsAllocBuffer(480));
    BsStream in = BsOpenBufferRead(source.get());
    // Moves the read position directly. The offsets are multiples of 5, so the copy begins with a
    // whole field: offset 10 leaves 35 bits, the fields 2 to 8.
    in.currentBit = offset;
    ASSERT_EQ(kBsOk, BsGetBuffer(&in, part.get(), 45 - offset));

    Buffer joined(BsAllocBuffer(480));
    BsStream out = BsOpenBufferWrite(joined.get());
    // Three bits in front make the copied buffer start in the middle of a byte.
    BsPutBit(&out, 1, 3);
    ASSERT_EQ(kBsOk, BsPutBuffer(&out, part.get()));
    BsStream check = BsOpenBufferRead(joined.get());
    EXPECT_EQ(1u, Read(&check, 3));
    for (int i = offset / 5; i < 9; ++i) EXPECT_EQ(static_cast<uint32_t>(i), Read(&check, 5));
  }
}

TEST(HvxcBitStreamTest, ClosingDropsWhatWasRead) {
  for (int fields_read : {0, 1, 3, 8}) {
    const Buffer buffer = Counting(8);
    BsStream first = BsOpenBufferRead(buffer.get());
    for (int i = 0; i < fields_read; ++i) Read(&first, 5);
    // Closing a read stream with true removes the bits already read from the buffer itself. After
    // 3 fields, 25 of 40 bits remain and the next reader starts with the value 3. Reading 0 or 8
    // fields covers the ends, where nothing goes or nothing stays.
    ASSERT_EQ(kBsOk, BsClose(&first, true));
    ASSERT_EQ(40 - 5 * fields_read, BsBufferNumBit(buffer.get()));
    BsStream rest = BsOpenBufferRead(buffer.get());
    for (int i = fields_read; i < 8; ++i) EXPECT_EQ(static_cast<uint32_t>(i), Read(&rest, 5));
  }
}

TEST(HvxcBitStreamTest, FailuresLeaveThePositionAndSpeak) {
  ReportsText reports;
  const Buffer buffer = Counting(3, 16);  // 15 of 16 bits
  const Buffer other(BsAllocBuffer(8));
  BsStream in = BsOpenBufferRead(buffer.get());
  in.currentBit = 8;
  // A second stream on the same buffer, in write mode, placed behind the 15 bits so that one bit
  // is free.
  BsStream out = {true, buffer.get(), 15};
  uint32_t value = 0;
  uint8_t byte = 0;
  // The call under test runs while the arguments are evaluated, so its report is already there
  // when the body takes it. The positions are checked each time because a failed call must neither
  // consume nor add bits.
  const auto check = [&](int32_t expected, int32_t status, const std::string& text) {
    EXPECT_EQ(expected, status);
    EXPECT_NE(std::string::npos, reports.Take().find(text)) << text;
    EXPECT_EQ(8, in.currentBit);
    EXPECT_EQ(15, BsBufferNumBit(buffer.get()));
  };
  // Only bits 8 to 14 are left, which is 7 of the 8 asked for. Running out of data is kBsShort,
  // while misuse is kBsError.
  check(kBsShort, BsGetBit(&in, &value, 8),
        "WARNING: BsReadByte: not enough bits left in stream\n");
  check(kBsError, BsGetBit(&out, &value, 1), "ERROR[1]: BsGetBit: stream not in read mode\n");
  check(kBsError, BsGetBit(&in, &value, 33), "BsGetBit: number of bits out of range (33)");
  check(kBsError, BsGetBitChar(&in, &byte, 9), "BsGetBitChar: number of bits out of range (9)");
  check(kBsError, BsGetBitInt(&in, &value, 17), "BsGetBitInt: number of bits out of range (17)");
  check(kBsError, BsGetBuffer(&in, buffer.get(), 1), "BsGetBuffer: can not get buffer from itself");
  check(kBsError, BsGetBuffer(&in, other.get(), 9), "BsGetBuffer: number of bits out of range (9)");
  check(kBsError, BsPutBit(&in, 1, 1), "BsPutBit: stream not in write mode");
  // 8 is 1000 in binary and needs four bits.
  check(kBsError, BsPutBit(&out, 8, 3), "BsPutBit: data requires more than 3 bits (0x8)");
  check(kBsError, BsPutBuffer(&out, buffer.get()), "BsPutBuffer: can not put buffer into itself");
  check(kBsError, BsRemoveBufferOffset(buffer.get(), 16), "BsRemoveBufferOffset: error reading");

  // After all the failures the last free bit can still be written. The next one finds the buffer
  // full, and the count stays at 16.
  EXPECT_EQ(kBsOk, BsPutBit(&out, 1, 1));
  EXPECT_EQ(kBsShort, BsPutBit(&out, 1, 1));
  EXPECT_EQ(16, BsBufferNumBit(buffer.get()));
}

// One field at a time is set to its highest value: those bits and no others are 1.
TEST(HvxcFrameFormatTest, EveryFieldHasItsPlace) {
  struct Field {
    int first_bit, width;
    int32_t* value;
  };
  HvxcFrameIndices frame;
  HvxcNoiseIndices& noise = frame.noise;
  // These fields have the same place in voiced and unvoiced frames. Bits 18 and 19 hold vuv, which
  // decides how bits 20 to 39 and 48 to 79 are divided. Together the lists cover all 80 bits.
  const std::vector<Field> common = {{0, 5, &frame.lsp[0]},
                                     {5, 7, &frame.lsp[1]},
                                     {12, 5, &frame.lsp[2]},
                                     {17, 1, &frame.lsp[3]},
                                     {40, 8, &frame.lsp[4]}};
  std::vector<Field> voiced = {{20, 7, &frame.pitch},
                               {27, 4, &frame.envelope_shape[0]},
                               {31, 4, &frame.envelope_shape[1]},
                               {35, 5, &frame.envelope_gain},
                               {48, 7, &frame.envelope_enhancement[0]},
                               {55, 10, &frame.envelope_enhancement[1]},
                               {65, 9, &frame.envelope_enhancement[2]},
                               {74, 6, &frame.envelope_enhancement[3]}};
  std::vector<Field> unvoiced = {{20, 6, &noise.shape[0]},
                                 {26, 4, &noise.gain[0]},
                                 {30, 6, &noise.shape[1]},
                                 {36, 4, &noise.gain[1]}};
  for (int i = 0; i < 4; ++i) {
    unvoiced.push_back({48 + 8 * i, 5, &noise.enhancement_shape[i]});
    unvoiced.push_back({53 + 8 * i, 3, &noise.enhancement_gain[i]});
  }
  voiced.insert(voiced.end(), common.begin(), common.end());
  unvoiced.insert(unvoiced.end(), common.begin(), common.end());

  for (int vuv : {0, 1, 2, 3}) {
    for (const Field& field : vuv == 0 ? unvoiced : voiced) {
      // Clears the frame in place, so the pointers in the field lists stay valid.
      frame = {};
      frame.vuv = vuv;
      const int32_t highest = (1 << field.width) - 1;
      *field.value = highest;
      uint8_t bytes[10];
      pack_bits_fixed(frame, kHvxcRate4000, bytes);
      for (int bit = 0; bit < 80; ++bit) {
        bool expected = bit >= field.first_bit && bit < field.first_bit + field.width;
        // The two vuv bits are set along with any field, higher bit first: vuv 2 puts 1 in bit 18
        // and 0 in bit 19.
        if (bit == 18 || bit == 19) expected = vuv >> (19 - bit) & 1;
        // Bits count from the top of each byte: bit 10 is found in bytes[1] after a shift by 5.
        ASSERT_EQ(expected, bytes[bit / 8] >> (7 - bit % 8) & 1) << field.first_bit << " " << bit;
      }
      // The base layer stands alone in the first five bytes.
      for (int32_t rate_mode : {kHvxcRate4000, kHvxcRate2000}) {
        // The frame still holds the highest value when the lower rate is unpacked, so the expected
        // 0 shows that UnpackFrame clears the fields from bit 40 on instead of leaving old ones.
        UnpackFrame(bytes, rate_mode, &frame);
        const bool sent = rate_mode == kHvxcRate4000 || field.first_bit < 40;
        EXPECT_EQ(sent ? highest : 0, *field.value);
        EXPECT_EQ(vuv, frame.vuv);
      }
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
