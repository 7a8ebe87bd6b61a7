/*
 * Checks the table that maps payload types to codecs and the scaler that relies on it. The table
 * creates its own decoders on request and drops them when another becomes active, while decoders
 * passed in from outside stay with their owner. The scaler looks up the codec of each payload type
 * and converts between the timestamps in the packets and those used inside. It keeps a reference
 * point from call to call, so the calls in its test build on each other.
 */
#include "modules/audio_coding/jitter_buffer/decoder_database.h"

#include <gtest/gtest.h>

#include "modules/audio_coding/codecs/pcm16b/pcm16b.h"
#include "modules/audio_coding/jitter_buffer/timestamp_scaler.h"

namespace OrvanRTC {
namespace {

TEST(DecoderDatabaseTest, RefusesWhatItCannotRegister) {
  DecoderDatabase codecs;
  AudioDecoderPcm16B decoder(kDecoderPCM16B);
  // An RTP payload type has 7 bits, so 127 is the highest.
  EXPECT_EQ(codecs.RegisterPayload(128, kDecoderPCMu), DecoderDatabase::kInvalidPayloadType);
  EXPECT_EQ(codecs.RegisterPayload(100, 5), DecoderDatabase::kUnsupportedCodec);
  EXPECT_EQ(codecs.RegisterPayload(100, kDecoderPCMu), DecoderDatabase::kOK);
  EXPECT_EQ(codecs.RegisterPayload(100, kDecoderPCMu), DecoderDatabase::kAlreadyRegistered);
  EXPECT_EQ(codecs.InsertExternal(101, kDecoderPCM16B, 44100, &decoder),
            DecoderDatabase::kBadSampleRate);
  EXPECT_EQ(codecs.InsertExternal(101, kDecoderPCM16B, 8000, nullptr),
            DecoderDatabase::kNullDecoder);
  // A refused insertion leaves no entry behind, so there is nothing to remove.
  EXPECT_EQ(codecs.Remove(101), DecoderDatabase::kNotFound);
  EXPECT_EQ(codecs.Size(), 1);
}

TEST(DecoderDatabaseTest, DecodersLiveWhileTheyAreActive) {
  DecoderDatabase codecs;
  AudioDecoderPcm16B external(kDecoderPCM16B);
  codecs.RegisterPayload(10, kDecoderPCM16Bwb);
  codecs.RegisterPayload(12, kDecoderPCM16Bwb);
  codecs.RegisterPayload(13, kDecoderRED);
  codecs.InsertExternal(11, kDecoderPCM16B, 8000, &external);
  AudioDecoder* const first = codecs.GetDecoder(10);
  ASSERT_NE(first, nullptr);
  // The decoder is created by the first request and then reused, which keeps its state between
  // packets.
  EXPECT_EQ(codecs.GetDecoder(10), first);
  EXPECT_EQ(codecs.GetDecoder(11), &external);
  // Redundancy only wraps other payloads and has no decoder of its own.
  EXPECT_EQ(codecs.GetDecoder(13), nullptr);
  // Types 10 and 12 carry the same codec; the lower one is returned.
  EXPECT_EQ(codecs.GetRtpPayloadType(kDecoderPCM16Bwb), 10);

  bool new_decoder = false;
  EXPECT_EQ(codecs.GetActiveDecoder(), nullptr);
  codecs.SetActiveDecoder(10, &new_decoder);
  EXPECT_TRUE(new_decoder);
  codecs.SetActiveDecoder(10, &new_decoder);
  EXPECT_FALSE(new_decoder);
  codecs.SetActiveDecoder(11, &new_decoder);
  EXPECT_TRUE(new_decoder);
  // Switching to 11 has released the decoder of 10, so the pointer in first must not be used from
  // here on.
  EXPECT_EQ(codecs.GetDecoderInfo(10)->decoder, nullptr);
  codecs.SetActiveDecoder(12, &new_decoder);
  // Switching away from an external decoder keeps it, as the table does not own it.
  EXPECT_EQ(codecs.GetDecoder(11), &external);
  codecs.Remove(12);
  EXPECT_EQ(codecs.GetActiveDecoder(), nullptr);
}

TEST(TimestampScalerTest, FollowsTheClockOfTheCodec) {
  DecoderDatabase codecs;
  codecs.RegisterPayload(9, kDecoderG722);
  codecs.RegisterPayload(98, kDecoderCNGwb);
  codecs.RegisterPayload(107, kDecoderPCM16Bwb);
  TimestampScaler scaler(codecs);
  // 80 below the wrap, so the steps that follow cross it.
  const uint32_t start = 0xFFFFFFB0;
  EXPECT_EQ(scaler.ToInternal(start, 9), start);
  // G.722 samples at 16 kHz but its RTP clock runs at 8 kHz, so each step counts double.
  EXPECT_EQ(scaler.ToInternal(start + 160, 9), start + 320);
  EXPECT_EQ(scaler.ToInternal(start + 320, 98), start + 640);  // noise keeps the ratio
  // Steps are halved on the way out: 20 past the last internal value become 10 past the last
  // external one, 320 + 10.
  EXPECT_EQ(scaler.ToExternal(start + 660), start + 330);
  // 240 behind the last packet becomes 480 behind: 640 - 480 = 160.
  EXPECT_EQ(scaler.ToInternal(start + 80, 9), start + 160);  // a late packet
  // Differences that no longer fit into 32 bits when they are doubled.
  EXPECT_EQ(scaler.ToInternal(start + 80 + 0x50000000, 9), start + 160 + 0xA0000000);
  // This codec's clock matches its sampling rate, so the timestamp passes unchanged.
  EXPECT_EQ(scaler.ToInternal(4711, 107), 4711u);
  scaler.Reset();
  // The reset forgets the reference point, and the first timestamp after it is taken over as it
  // is.
  EXPECT_EQ(scaler.ToInternal(5000, 9), 5000u);
}

}  // namespace
}  // namespace OrvanRTC
