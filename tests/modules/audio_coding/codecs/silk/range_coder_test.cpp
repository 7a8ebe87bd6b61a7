/*
 * Sends random symbols through the range coder and back, then tries the edges of a payload: an
 * empty stream, wrong final bits, bad lengths and a full buffer. One SilkRangeCoder serves as
 * encoder and decoder in turn, set up anew by SilkRc_EncInit or SilkRc_DecInit. Calls do not
 * return failures here; the tests read them from rc->error.
 */
#include "modules/audio_coding/codecs/silk/range_coder.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <vector>

namespace OrvanRTC {
namespace {

// Closes the stream and returns the payload as a copy, because the caller sets up the same coder
// for decoding next.
std::vector<uint8_t> Finish(SilkRangeCoder* rc) {
  int32_t bytes = 0;
  SilkRc_Length(rc, &bytes);
  SilkRc_EncFinish(rc);
  return {rc->buffer, rc->buffer + bytes};
}

TEST(SilkRangeCoderTest, SymbolsOfAnyProbabilityComeBackFromAnyStart) {
  // The rare first and last symbols bring long carries and narrow intervals.
  const uint16_t kLopsided[] = {0, 16, 65000, 65519, 65535};
  // A quarter for each symbol, so each costs about 2 bits.
  const uint16_t kEven[] = {0, 16384, 32768, 49152, 65535};
  const uint16_t kBinary[] = {0, 65500, 65535};
  const struct {
    const uint16_t* cdf;
    int symbols;
  } kTables[] = {{kLopsided, 4}, {kEven, 4}, {kBinary, 2}};

  std::mt19937 random(1);
  const auto rc = std::make_unique<SilkRangeCoder>();
  for (int stream = 0; stream < 2000; ++stream) {
    // The count can be 0, so streams without a symbol are covered too.
    const int count = static_cast<int>(random() % 1200);
    const int rare = static_cast<int>(random() % 64);  // percent
    std::vector<int> tables, symbols;
    SilkRc_EncInit(rc.get());
    for (int i = 0; i < count; ++i) {
      tables.push_back(random() % 3);
      const auto& table = kTables[tables.back()];
      const bool any = static_cast<int>(random() % 100) < rare;
      // Otherwise the widest symbol is sent: 0 in kBinary, with 65500 of 65535, or 1 in kLopsided,
      // with 64984. `rare` thus sets how often a stream leaves the well-trodden path.
      symbols.push_back(any ? random() % table.symbols : table.cdf == kBinary ? 0 : 1);
      SilkRc_Encode(rc.get(), symbols.back(), table.cdf);
    }
    ASSERT_EQ(0, rc->error);
    const std::vector<uint8_t> payload = Finish(rc.get());

    SilkRc_DecInit(rc.get(), payload.data(), static_cast<int>(payload.size()));
    for (int i = 0; i < count; ++i) {
      const auto& table = kTables[tables[i]];
      // The start is only where the search in the table begins; it must not change the symbol that
      // is found.
      const int start = static_cast<int>(random() % table.symbols);
      ASSERT_EQ(symbols[i], SilkRc_Decode(rc.get(), table.cdf, start)) << stream << ", " << i;
    }
    int32_t used = 0;
    SilkRc_Length(rc.get(), &used);
    // The decoder must have used exactly the bytes that the encoder counted.
    ASSERT_EQ(payload.size(), static_cast<size_t>(used));
    SilkRc_CheckEnd(rc.get());
    ASSERT_EQ(0, rc->error);
  }
}

TEST(SilkRangeCoderTest, EdgesOfAPayload) {
  const uint16_t kEven[] = {0, 16384, 32768, 49152, 65535};
  const auto rc = std::make_unique<SilkRangeCoder>();

  SilkRc_EncInit(rc.get());
  EXPECT_EQ((std::vector<uint8_t>{0x7F}), Finish(rc.get()));

  // Unused bits of the last byte must be ones.
  const uint8_t kBadEnd = 0x7E;
  // 0x7E differs from the 0x7F of an empty stream only in its last bit, which is a zero.
  SilkRc_DecInit(rc.get(), &kBadEnd, 1);
  SilkRc_CheckEnd(rc.get());
  EXPECT_EQ(kSilkRcBadEnd, rc->error);

  // What stood behind an earlier, longer payload is not read.
  const std::vector<uint8_t> ones(kSilkMaxPayload, 0xFF);
  std::vector<int> symbols[2];
  // Both rounds decode the same two bytes, the second after a payload of ones has filled the
  // coder. Twenty symbols of 2 bits need 40 bits, so the decoder runs well past the 16 it was
  // given.
  for (int earlier = 0; earlier < 2; ++earlier) {
    if (earlier == 1) SilkRc_DecInit(rc.get(), ones.data(), kSilkMaxPayload);
    const uint8_t kShort[] = {0x35, 0x91};
    SilkRc_DecInit(rc.get(), kShort, 2);
    for (int i = 0; i < 20; ++i) symbols[earlier].push_back(SilkRc_Decode(rc.get(), kEven, 2));
  }
  EXPECT_EQ(symbols[0], symbols[1]);

  for (int length : {-1, kSilkMaxPayload + 1}) {
    SilkRc_DecInit(rc.get(), ones.data(), length);
    EXPECT_EQ(kSilkRcPayloadTooLarge, rc->error);
  }

  // A full buffer stops the encoder for good.
  SilkRc_EncInit(rc.get());
  // Four symbols fill a byte, so the first 4 * kSilkMaxPayload fill the buffer and the other 100
  // ask for about 25 bytes more. The error must still stand after the last one.
  for (int i = 0; i < 4 * kSilkMaxPayload + 100; ++i) SilkRc_Encode(rc.get(), 3, kEven);
  EXPECT_EQ(kSilkRcWriteBeyondBuffer, rc->error);
}

}  // namespace
}  // namespace OrvanRTC
