// Damaged and invented frames through the VP8 decoder, in both modes.
#include <gtest/gtest.h>

#include <cstdint>
#include <random>
#include <vector>

#include "tests/fuzz/damaged.h"
#include "tests/fuzz/fuzz_setting.h"
#include "tests/vp8/vp8_streams.h"

namespace OrvanRTC {
namespace {

// The frames of each noise stream stay in order in the list, although the fuzz loop picks from it
// at random.
std::vector<Vp8Frame> GoodFrames() {
  std::vector<Vp8Frame> frames = {FromHex(kStandardFrame)};
  for (const HandMadeFrame& frame : HandMadeFrames()) frames.push_back(FromHex(frame.hex));
  for (const NoiseStream& stream : NoiseStreams()) {
    for (Vp8Frame& frame : stream.Bytes()) frames.push_back(std::move(frame));
  }
  return frames;
}

// Reads every sample, so that the sanitizer sees them all.
uint32_t Fetch(TestDecoder* decoder) {
  const vid_image_t* const output = decoder->Output();
  return output ? DigestOf(*output) : 0;
}

// Noise names frames that nobody has; one that is there takes the name.
void HoldReferenceOf(const Vp8Frame& frame, TestDecoder* decoder) {
  // Leaves key frames alone, whose lowest bit is 0, as well as frames too short for the reads
  // below and a decoder that has no state yet.
  if (frame.size() < 10 || !(frame[0] & 1) || !vp8_decoder_of(&decoder->context)) return;
  const size_t start = frame[3] == 0x9d && frame[4] == 0x01 && frame[5] == 0x2a ? 10 : 3;
  vp8_bool_decoder header;
  header.Start(frame.data() + start, frame.size() - start, nullptr, nullptr);
  // The header starts with 28 bits of the frame's number and 8 bits of distance to its reference.
  // Number 100 with distance 3 refers to 96, and the last frame is renamed to that.
  const int id = header.ReadLiteral(28);
  vp8_common& cm = decoder->Common();
  cm.yv12_fb[cm.lst_fb_idx].frame_id = id - header.ReadLiteral(8) - 1;
}

void ExpectSurvival(uint32_t flags, const char* key_frame, uint32_t threads) {
  const std::vector<Vp8Frame> good = GoodFrames();
  std::mt19937 random(static_cast<uint32_t>(FuzzSetting("FUZZ_SEED", 1)));
  const uint64_t rounds = FuzzSetting("FUZZ_PAYLOADS", 5000);
  TestDecoder decoder(flags, threads);
  uint64_t decoded = 0;
  for (uint64_t round = 0; round < rounds; ++round) {
    Vp8Frame frame = good[random() % good.size()];
    if (random() % 4 != 0) frame = Damaged(std::move(frame), random);
    // Bytes 6 to 9 are width and height, low byte first. Height is held below 256, and becomes 40
    // once the width reaches 256.
    if (frame.size() >= 10 && frame[3] == 0x9d) {  // large pictures take time, long ones suffice
      frame[9] = 0;
      if (frame[7] != 0) frame[8] = 40;
    }
    if (flags & VID_CODEC_FRAME_ID_MODE && random() % 8 != 0) HoldReferenceOf(frame, &decoder);
    decoded += decoder.Decode(frame) == VID_CODEC_OK;
    Fetch(&decoder);
  }
  // If nearly all frames were refused, the rounds would hardly test more than the header checks.
  // With 5,000 rounds more than 250 must decode.
  EXPECT_GT(decoded, rounds / 20);

  // The decoder is not reset, so one good key frame has to be enough to replace all that the
  // damage left.
  ASSERT_EQ(VID_CODEC_OK, decoder.Decode(FromHex(key_frame)));
  const yv12_buffer_config& shown = *decoder.Shown();
  for (int i = 0; i < shown.y_width; ++i) ASSERT_EQ(133, shown.y_buffer[i]);
  EXPECT_NE(0u, Fetch(&decoder));
}

TEST(Vp8DecoderFuzz, StandardMode) { ExpectSurvival(VID_CODEC_STANDARD_MODE, kStandardFrame, 1); }

TEST(Vp8DecoderFuzz, FrameIdMode) {
  ExpectSurvival(VID_CODEC_FRAME_ID_MODE, HandMadeFrames()[0].hex, 1);
}

// Four threads instead of one, with the same frames and seed as in the standard mode.
TEST(Vp8DecoderFuzz, RowThreads) { ExpectSurvival(VID_CODEC_STANDARD_MODE, kStandardFrame, 4); }

}  // namespace
}  // namespace OrvanRTC
