/*
 * Puts single code bytes through the A-law and u-law decoders and compares each sample with the
 * expected one. A negative length must give -1, even with null pointers.
 */
#include "modules/audio_coding/codecs/g711/g711.h"

#include <gtest/gtest.h>

namespace OrvanRTC {
namespace {

TEST(G711Test, ExpandsByTheStandardsTables) {
  struct Case {
    bool a_law;
    uint8_t code;
    int16_t sample;
  };
  // Both signs of the smallest and the largest step and of one between.
  const Case cases[] = {
      {true, 0xD5, 8},      {true, 0x55, -8},      {true, 0xAA, 32256}, {true, 0x2A, -32256},
      {true, 0xC5, 264},    {true, 0x45, -264},    {false, 0xFF, 0},    {false, 0x7F, 0},
      {false, 0x80, 32124}, {false, 0x00, -32124}, {false, 0xEF, 132},  {false, 0x6F, -132},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << (c.a_law ? "A " : "u ") << static_cast<int>(c.code));
    // Starts at 1, which no case expects, so a decoder that writes nothing fails even where 0 is
    // right.
    int16_t sample = 1;
    int16_t type = 0;
    EXPECT_EQ(1, (c.a_law ? G711_DecodeA : G711_DecodeU)(&c.code, 1, &sample, &type));
    EXPECT_EQ(c.sample, sample);
    EXPECT_EQ(1, type);
  }
  EXPECT_EQ(-1, G711_DecodeA(nullptr, -1, nullptr, nullptr));
}

}  // namespace
}  // namespace OrvanRTC
