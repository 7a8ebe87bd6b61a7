/*
 * Checks how a codec setting is turned into a row number of the codec table, for sending and for
 * receiving. Each case runs one setting through both lookups: the sender's answers with the row or
 * with a negative code that depends on what is wrong, the receiver's with the row or -1. Asking
 * for a row outside the table must leave the caller's setting alone.
 */
#include "modules/audio_coding/send/codec_database.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "modules/audio_coding/send/generic_codec.h"

namespace OrvanRTC {
namespace {

CodecInst Setting(int type, const char* name, int rate_hz, int packet, int channels, int rate) {
  CodecInst codec = {type, "", rate_hz, packet, channels, rate};
  // Cut at the size of the field, so a long name fills it without a closing zero, as the last case
  // needs.
  std::copy_n(name, std::min(strlen(name), sizeof(codec.plname)), codec.plname);
  return codec;
}

TEST(CodecDatabaseTest, ChecksSettings) {
  struct Case {
    const char* name;
    CodecInst codec;
    int number;
    // The receiver's lookup passes over payload type and packet size: type 128 gives -30 when
    // sending but row 0 here.
    int receiver_number;
  };
  const Case cases[] = {
      {"any case", Setting(1, "l16", 16000, 640, 1, 256000), 1, 1},
      {"stereo row", Setting(1, "G722", 16000, 960, 2, 64000), 4, 4},
      {"Opus in stereo", Setting(1, "opus", 16000, 320, 2, 16000), 8, 8},
      {"but only its plain row", Setting(1, "OPUSSWB", 32000, 640, 2, 25000), -10, -1},
      {"rate picks the row", Setting(1, "G7221c", 32000, 640, 1, 24000), 7, 7},
      {"any rate is for receivers", Setting(1, "G7221c", 32000, 640, 1, -1), -50, 5},
      {"comfort noise needs no size", Setting(1, "CN", 16000, 0, 1, -1), 12, 12},
      {"a codec does", Setting(1, "SILKWB", 16000, 0, 1, -1), -40, 16},
      {"wrong size", Setting(1, "L16", 8000, 100, 1, 128000), -40, 0},
      {"payload type too big", Setting(128, "L16", 8000, 80, 1, 128000), -30, 0},
      {"negative payload type", Setting(-1, "L16", 8000, 80, 1, 128000), -30, 0},
      {"unknown", Setting(0, "PCMU", 8000, 160, 1, 64000), -10, -1},
      {"no closing zero", Setting(1, "L16                             L16", 8000, 80, 1, 128000),
       -10, -1},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(c.number, ACMCodecDB::CodecNumber(c.codec));
    EXPECT_EQ(c.receiver_number, ACMCodecDB::ReceiverCodecNumber(c.codec));
  }

  CodecInst untouched = Setting(5, "x", 1, 2, 3, 4);
  EXPECT_EQ(-1, ACMCodecDB::Codec(21, &untouched));
  EXPECT_EQ(-1, ACMCodecDB::Codec(-1, &untouched));
  EXPECT_EQ(5, untouched.pltype);
}

}  // namespace
}  // namespace OrvanRTC
