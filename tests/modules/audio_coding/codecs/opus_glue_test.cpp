/*
 * Runs the Opus wrapper functions on 16 kHz mono audio: what they read from a payload's first
 * bytes, how long a concealed stretch lasts, how a repeated packet is decoded and which input is
 * refused. The fixture creates a fresh encoder and decoder for each test and leaves their release
 * to the two handles. Lengths are counted in samples, so 320 stands for 20 ms. Encoding, decoding
 * and creation report a refusal as -1, while the duration estimate answers 0.
 */
#include "modules/audio_coding/codecs/opus_glue/opus_glue.h"

#include <gtest/gtest.h>

#include <vector>

#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

constexpr int kFrame = 320;  // 20 ms

class OpusGlueTest : public testing::Test {
 protected:
  OpusGlueTest() {
    OpusEncInst* encoder = nullptr;
    OpusDecInst* decoder = nullptr;
    EXPECT_EQ(0, Opus_EncoderCreate(&encoder, 1, 0));
    EXPECT_EQ(0, Opus_DecoderCreate(&decoder, 1));
    encoder_.reset(encoder);
    decoder_.reset(decoder);
  }

  OpusEncHandle encoder_;
  OpusDecHandle decoder_;
  uint8_t payload_[1500];
  int16_t output_[5760];
  // Starts at a value that no test expects, so a check for 0 or 2 shows that the decoder has
  // written it.
  int16_t type_ = -1;
};

TEST_F(OpusGlueTest, TellsDurationAndRedundancyFromThePayload) {
  struct Case {
    const char* name;
    std::vector<uint8_t> payload;
    int duration;
    int fec_duration;
  };
  // The first byte holds the mode and frame length; its lower bits tell how many frames follow.
  const Case cases[] = {
      {"nothing", {}, 0, 0},
      {"speech 20 ms with a copy", {0x48, 0x40, 0}, 320, 320},
      {"speech 20 ms without", {0x48, 0x80, 0}, 320, 0},
      {"speech 60 ms with a copy", {0x58, 0x10, 0}, 960, 960},
      {"two frames of 60 ms", {0x59, 0x80, 0x80}, 1920, 0},
      {"three frames of 60 ms are too long", {0x5B, 3, 0, 0, 0}, 0, 0},
      {"music 2.5 ms", {0x80, 0x40, 0}, 40, 0},
      {"pause", {0x48}, 320, 0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const int length = static_cast<int>(c.payload.size());
    // Example: 0x59 announces two frames of 60 ms, 2 * 960 = 1920 samples, which is the 120 ms an
    // Opus packet may hold at most. Three such frames would make 2880, so the estimate is 0.
    EXPECT_EQ(c.duration, Opus_DurationEst(c.payload.data(), length));
    EXPECT_EQ(c.fec_duration, Opus_FecDurationEst(c.payload.data(), length));
    EXPECT_EQ(c.fec_duration > 0, Opus_PacketHasFec(c.payload.data(), length));
  }
}

TEST_F(OpusGlueTest, ConcealsAsMuchAsThePreviousPayloadHeld) {
  const std::vector<int16_t> speech = RecordedSpeech("en", 1);
  const int bytes = Opus_Encode(encoder_.get(), speech.data(), 2 * kFrame, 1500, payload_);
  ASSERT_GT(bytes, 1);
  EXPECT_EQ(2 * kFrame, Opus_Decode(decoder_.get(), payload_, bytes, output_, &type_));
  EXPECT_EQ(0, type_);
  // A null payload asks for concealment, whose length follows the 40 ms packet decoded just
  // before.
  EXPECT_EQ(2 * kFrame, Opus_Decode(decoder_.get(), nullptr, 0, output_, &type_));

  payload_[0] = 0x48;
  EXPECT_EQ(kFrame, Opus_Decode(decoder_.get(), payload_, 1, output_, &type_));
  EXPECT_EQ(2, type_);
  EXPECT_EQ(kFrame, Opus_Decode(decoder_.get(), nullptr, 0, output_, &type_));
  EXPECT_EQ(2, type_);  // the pause goes on
}

// A redundant payload repeats the packet before, which the decoder object must not take for a copy
// inside the packet.
TEST_F(OpusGlueTest, RepeatedPacketsAreDecodedWhole) {
  const std::vector<int16_t> speech = RecordedSpeech("en", 1);
  AudioDecoderOpus decoder(kDecoderOpus, 1);
  const int bytes = Opus_Encode(encoder_.get(), speech.data(), kFrame, 1500, payload_);
  ASSERT_GT(bytes, 1);
  AudioDecoder::SpeechType type;
  EXPECT_EQ(kFrame, decoder.DecodeRedundant(payload_, bytes, output_, &type));
}

TEST_F(OpusGlueTest, RefusesWhatTheLibraryCantDo) {
  int16_t samples[2881] = {};
  // 2880 samples are 180 ms, so this input is one sample longer than that.
  EXPECT_EQ(-1, Opus_Encode(encoder_.get(), samples, 2881, 1500, payload_));
  EXPECT_EQ(-1, Opus_Encode(encoder_.get(), samples, 480, 1500, payload_));  // 30 ms
  payload_[0] = 0x4B;  // announces frames that don't follow
  EXPECT_EQ(-1, Opus_Decode(decoder_.get(), payload_, 1, output_, &type_));
  OpusEncInst* none = nullptr;
  EXPECT_EQ(-1, Opus_EncoderCreate(&none, 1, 2));
  EXPECT_EQ(-1, Opus_EncoderCreate(&none, 3, 0));
  // Both refused creations leave the pointer null, so there is nothing to free.
  EXPECT_EQ(nullptr, none);
}

}  // namespace
}  // namespace OrvanRTC
