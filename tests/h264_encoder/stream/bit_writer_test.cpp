// Bits, codes and messages as they go into NAL units.
#include <gtest/gtest.h>

#include <cstdint>
#include <vector>

#include "h264_encoder/common/bitstream.h"
#include "h264_encoder/stream/parameter_sets.h"

namespace OrvanRTC {
namespace {

template <typename Write>
std::vector<uint8_t> Written(Write write) {
  std::vector<uint8_t> room(1000);
  bs_t s;
  bs_init(&s, room.data(), room.size());
  write(&s);
  room.resize(s.p - s.p_start);
  return room;
}

TEST(H264BitWriter, WritesCodesOfEveryLength) {
  using Bytes = std::vector<uint8_t>;
  // 1 010 011 00100, then padding.
  EXPECT_EQ(Written([](bs_t* s) {
              for (const uint32_t value : {0, 1, 2, 3}) bs_write_ue(s, value);
              bs_rbsp_trailing(s);
            }),
            (Bytes{0b10100110, 0b01001000}));
  // 1 010 011 00100 00101
  EXPECT_EQ(Written([](bs_t* s) {
              for (const int32_t value : {0, 1, -1, 2, -2}) bs_write_se(s, value);
              bs_align_1(s);
            }),
            (Bytes{0b10100110, 0b01000010, 0b11111111}));
  // The longest code: 31 zeros and 32 bits.
  EXPECT_EQ(Written([](bs_t* s) {
              bs_write1(s, 0);
              bs_write_ue(s, 0xFFFFFFFE);
            }),
            (Bytes{0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF}));
  EXPECT_EQ(Written([](bs_t* s) {
              bs_write(s, 7, 0x7F);
              bs_write(s, 32, 0x80000001);
              bs_align_0(s);
            }),
            (Bytes{0xFF, 0, 0, 0, 0x02}));
}

TEST(H264BitWriter, CountsLongMessagesInSteps) {
  const std::vector<uint8_t> payload(300, 7);
  const std::vector<uint8_t> message =
      Written([&](bs_t* s) { h264_sei_write(s, payload.data(), 300, 99); });
  ASSERT_EQ(message.size(), 304u);
  EXPECT_EQ(std::vector<uint8_t>(message.begin(), message.begin() + 4),
            (std::vector<uint8_t>{99, 0xFF, 0x2D, 7}));
  EXPECT_EQ(message.back(), 0x80);
}

}  // namespace
}  // namespace OrvanRTC
