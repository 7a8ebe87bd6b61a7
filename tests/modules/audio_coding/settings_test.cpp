/*
 * Checks the answers of the module's settings and the choice of the receiving codec through the
 * public interface alone. The first test makes a chain of calls on one module and compares their
 * results afterwards, so a setting accepted early decides what is refused later. The second feeds
 * numbered packets and follows which codec the module reports as payload types are registered,
 * taken away and replaced. In both tests the order of the calls is part of what is checked.
 */
#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "common_audio/audio_frame.h"
#include "modules/audio_coding/audio_coding_module.h"

namespace OrvanRTC {
namespace {

class SettingsTest : public testing::Test {
 protected:
  // A negative payload type keeps the one from the codec list, for instance 108 for codec 1.
  static CodecInst Codec(int id, int payload_type = -1) {
    CodecInst codec;
    EXPECT_EQ(0, AudioCodingModule::Codec(id, &codec));
    if (payload_type >= 0) codec.pltype = payload_type;
    return codec;
  }
  int32_t Receive(int payload_type) {
    const std::vector<uint8_t> payload(320, 1);
    // Counts refused packets too, so sequence number and timestamp keep rising together, by 1 and
    // 320, whatever the module answers.
    ++number_;
    return module_->IncomingPayload(payload.data(), 320, static_cast<uint8_t>(payload_type),
                                    320u * number_, number_);
  }

  std::unique_ptr<AudioCodingModule> module_{AudioCodingModule::Create(1)};
  uint16_t number_ = 0;
};

// The limits are tried from both sides where that matters, such as 500 and 501 for the list of
// missing packets. Zero is outside the range of the ZELK rate and still accepted, as the codec's
// own choice.
TEST_F(SettingsTest, AnswerAsDocumented) {
  AudioCodingModule& m = *module_;
  struct Case {
    const char* name;
    // Filled while the array is built, not in the loop below.
    int32_t result;
    int32_t expected;
  };
  // A braced list is evaluated from first to last, so the rows are a sequence: moving or adding
  // one can change the answers after it. SetCodecFEC(true) is accepted before there is a codec and
  // blocks SetREDStatus(true); registering L16, which has no such redundancy, clears the way. The
  // row with the comma turns RED off first, so that its -1 comes from L16 and not from the ban on
  // having both.
  const Case cases[] = {
      {"ZELK rate too low", m.SetZelkBitRate(7999), -1},
      {"ZELK rate too high", m.SetZelkBitRate(40001), -1},
      {"ZELK rate", m.SetZelkBitRate(40000), 0},
      {"ZELK rate of the codec", m.SetZelkBitRate(0), 0},
      {"minimum delay", m.SetMinimumPlayoutDelay(9999), 0},
      {"minimum delay at the limit", m.SetMinimumPlayoutDelay(10000), -1},
      {"maximum delay", m.SetMaximumPlayoutDelay(-1), -1},
      {"routing", m.SetAudioRouting(4), 0},
      {"unknown routing", m.SetAudioRouting(5), -1},
      {"negative jitter", m.SetExternalJitterInfo(-1, false), -1},
      {"empty list of missing packets", m.EnableNack(0), -1},
      {"longest list", m.EnableNack(500), 0},
      {"longer list", m.EnableNack(501), -1},
      {"initial delay", m.SetInitialPlayoutDelay(10001), -1},
      {"no replay yet", m.StartRecap(), 1},
      {"no send codec yet", m.SendFrequency(), -1},
      {"no codec yet", m.SetVAD(true, false, 1), 0},
      {"unknown mode", m.SetVAD(true, true, 4), -1},
      {"redundancy of a codec to come", m.SetCodecFEC(true), 0},
      {"one kind of redundancy", m.SetREDStatus(true), -1},
      {"a codec", m.RegisterSendCodec(Codec(1)), 0},
      {"again, which shows that it has none", m.RegisterSendCodec(Codec(1)), 0},
      {"redundancy", m.SetREDStatus(true), 0},
      {"not both", m.SetCodecFEC(true), -1},
      {"L16", m.RegisterSendCodec(Codec(1)), 0},
      {"comfort noise only takes a type", m.RegisterSendCodec(Codec(12, 100)), 0},
      {"still L16", m.SendFrequency(), 16000},
      {"L16 has no redundancy of its own", (m.SetREDStatus(false), m.SetCodecFEC(true)), -1},
      {"not Opus", m.SetOpusMaxBandwidth(8000), -1},
      {"second stream of another rate", m.RegisterSecondarySendCodec(Codec(0)), -1},
      {"second stream", m.RegisterSecondarySendCodec(Codec(1, 96)), 0},
      {"no pauses with two streams", m.SetVAD(true, true, 0), -1},
      {"stereo ends the second stream only with its rate", m.RegisterSendCodec(Codec(4)), 0},
      {"no pauses in stereo", m.SetVAD(true, true, 0), -1},
  };
  for (const Case& c : cases) EXPECT_EQ(c.expected, c.result) << c.name;

  // Both start as true, so a call that left them untouched would fail the check. They must be
  // false because the last SetVAD was refused.
  bool dtx = true;
  bool vad = true;
  int32_t mode = -1;
  EXPECT_EQ(0, m.VAD(&dtx, &vad, &mode));
  EXPECT_FALSE(dtx || vad);
}

TEST_F(SettingsTest, ReceiveCodecFollowsTheSpeech) {
  CodecInst codec;
  ASSERT_EQ(0, module_->RegisterReceiveCodec(Codec(1)));
  // Registering isn't enough: a codec is reported once a packet of its type has arrived.
  EXPECT_EQ(-1, module_->ReceiveCodec(&codec));
  EXPECT_EQ(-1, Receive(110));
  EXPECT_EQ(0, Receive(108));
  EXPECT_EQ(0, Receive(98));  // comfort noise changes nothing
  ASSERT_EQ(0, module_->ReceiveCodec(&codec));
  EXPECT_EQ(108, codec.pltype);
  // 108 with the top bit set is 236. The answer may be above zero here, so only negative values
  // fail.
  EXPECT_LE(0, Receive(108 | 0x80));  // a redundant copy

  // The type is taken: the codec is gone, and packets are refused.
  EXPECT_EQ(-1, module_->RegisterReceiveCodec(Codec(1, 127)));
  EXPECT_EQ(-1, module_->ReceiveCodec(&codec));
  EXPECT_EQ(-1, Receive(108));
  // A free type brings the codec back; reception then goes by 90.
  ASSERT_EQ(0, module_->RegisterReceiveCodec(Codec(1, 90)));
  EXPECT_EQ(0, Receive(90));
  ASSERT_EQ(0, module_->ReceiveCodec(&codec));
  EXPECT_EQ(90, codec.pltype);

  ASSERT_EQ(0, module_->RegisterReceiveCodec(Codec(4)));
  EXPECT_EQ(0, Receive(119));
  EXPECT_EQ(0, Receive(98));  // there is no comfort noise in stereo: dropped
  int32_t packets = 0;
  EXPECT_EQ(0, module_->BufferedPackets(&packets));
  // Taken after one comfort noise packet was dropped. The second must leave the count as it is,
  // which shows that the answer 0 doesn't mean the packet was stored.
  const int32_t before = packets;
  EXPECT_EQ(0, Receive(98));
  EXPECT_EQ(0, module_->BufferedPackets(&packets));
  EXPECT_EQ(before, packets);
}

}  // namespace
}  // namespace OrvanRTC
