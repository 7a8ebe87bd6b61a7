// Bits, codes and messages as they go into NAL units.
#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <memory>
#include <vector>

#include "h264_encoder/common/bitstream.h"
#include "h264_encoder/control/sei.h"
#include "h264_encoder/kernels/nal_escape.h"
#include "h264_encoder/macroblock/cabac_writer.h"
#include "h264_encoder/stream/nal.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {
namespace {

// Hands the writer an empty stream over 1000 bytes and returns what lies before its write pointer.
// A writer has to end on a byte boundary, by an alignment or by a multiple of 8 bits, for its last
// bits to be among them.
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
              // The codes take 1 + 3 + 3 + 5 = 12 bits, so the trailing one and three zeros fill
              // the low half of the second byte.
              for (const uint32_t value : {0, 1, 2, 3}) bs_write_ue(s, value);
              bs_rbsp_trailing(s);
            }),
            (Bytes{0b10100110, 0b01001000}));
  // 1 010 011 00100 00101
  EXPECT_EQ(Written([](bs_t* s) {
              // Signed values are numbered 0, 1, -1, 2, -2 and then coded as unsigned ones. The 17
              // bits leave seven of the third byte to be filled with ones.
              for (const int32_t value : {0, 1, -1, 2, -2}) bs_write_se(s, value);
              bs_align_1(s);
            }),
            (Bytes{0b10100110, 0b01000010, 0b11111111}));
  // The longest code: 31 zeros and 32 bits.
  EXPECT_EQ(Written([](bs_t* s) {
              // One bit ahead of the 63 bits of the code ends it on a byte boundary, so no
              // alignment is needed.
              bs_write1(s, 0);
              bs_write_ue(s, 0xFFFFFFFE);
            }),
            (Bytes{0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF}));
  EXPECT_EQ(Written([](bs_t* s) {
              // The 32 bits begin at the last bit of the first byte and so reach into five bytes.
              bs_write(s, 7, 0x7F);
              bs_write(s, 32, 0x80000001);
              bs_align_0(s);
            }),
            (Bytes{0xFF, 0, 0, 0, 0x02}));
}

TEST(H264BitWriter, CountsLongMessagesInSteps) {
  // The size 300 is written as 255 + 45, that is 0xFF and 0x2D. With the type, the payload and the
  // trailing byte that makes 1 + 2 + 300 + 1 = 304.
  const std::vector<uint8_t> payload(300, 7);
  const std::vector<uint8_t> message =
      Written([&](bs_t* s) { h264_sei_write(s, payload.data(), 300, 99); });
  ASSERT_EQ(message.size(), 304u);
  EXPECT_EQ(std::vector<uint8_t>(message.begin(), message.begin() + 4),
            (std::vector<uint8_t>{99, 0xFF, 0x2D, 7}));
  EXPECT_EQ(message.back(), 0x80);
}

// The first buffers suit any sane picture; larger ones must not cost what is written already.
TEST(H264NalUnits, OutgrowTheirBuffers) {
  const std::unique_ptr<void, AlignedFree> memory(h264_malloc(sizeof(h264_t)));
  h264_t* const h = static_cast<h264_t*>(memory.get());
  std::memset(memory.get(), 0, sizeof(h264_t));
  h->param.i_width = h->param.i_height = 16;
  h->param.b_annexb = 1;
  h->nal_escape = h264_nal_escape;
  ASSERT_EQ(h264_output_init(h), 0);
  h264_output_start(h);

  constexpr int kUnits = 20;
  constexpr int kSize = 100000;
  for (int unit = 0; unit < kUnits; ++unit) {
    // Room is asked for before each unit, while earlier units are already in the buffer and must
    // survive a move.
    ASSERT_EQ(h264_bitstream_check_buffer(h, kSize), 0);
    h264_nal_start(h, NAL_SEI, NAL_PRIORITY_DISPOSABLE);
    bs_t* const bs = &h->out.bs;
    bs_write(bs, 8, unit + 1);
    // The second half as the arithmetic coder would write it.
    h264_cabac_encode_init(&h->cabac, bs->p, bs->p_end);
    while (h->cabac.p < bs->p + kSize / 2) *h->cabac.p++ = 0xFF;
    // The buffer may move here while the arithmetic coder is in the middle of a unit. Its pointer
    // has to move along with that of the bit writer, since the next loop measures one against the
    // other.
    ASSERT_EQ(h264_bitstream_check_buffer(h, kSize / 2), 0);
    while (h->cabac.p < bs->p + kSize - 1) *h->cabac.p++ = 0xFE;
    bs->p = h->cabac.p;
    ASSERT_EQ(h264_nal_end(h), 0);
  }
  // Each unit has a start code of 3 bytes, a header and its payload, and the first start code is a
  // byte longer. No payload byte is zero, so no escapes add to that.
  ASSERT_EQ(h264_encoder_encapsulate_nals(h, 0), kUnits * (kSize + 4) + 1);
  ASSERT_EQ(h->out.i_nal, kUnits);
  const uint8_t* at = h->nal_buffer;
  for (int unit = 0; unit < kUnits; ++unit) {
    at += unit ? 3 : 4;
    EXPECT_EQ(at[0], NAL_SEI);
    EXPECT_EQ(at[1], unit + 1);
    EXPECT_EQ(at[2], 0xFF);
    EXPECT_EQ(at[kSize / 2 + 1], 0xFF);
    EXPECT_EQ(at[kSize / 2 + 2], 0xFE);
    EXPECT_EQ(at[kSize], 0xFE);
    at += 1 + kSize;
  }
  h264_output_delete(h);
}

}  // namespace
}  // namespace OrvanRTC
