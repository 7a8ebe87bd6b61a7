// Packets that are nearly right, in any order and in every mode of the receiver, while its clock
// runs. After each attack a clean stream has to come through within two seconds.
#include <gtest/gtest.h>

#include <random>

#include "common/wrapping.h"
#include "modules/video_coding/main/receiving/video_receiver.h"
#include "tests/fuzz/fuzz_setting.h"
#include "tests/modules/video_coding/jitter_buffer/received_packets.h"
#include "tests/modules/video_coding/receiving/scripted_decoder.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kInterval = 6000;  // 15 pictures a second
constexpr int64_t kIntervalMs = 66;
constexpr int kKeyFrameInterval = 12;
constexpr int kPacketsPerAttack = 2000;

// Keeps a clean stream in stream_ and sends altered copies of its current packet. Timestamps and
// numbers of the attack thus stay mostly near the place where the clean stream goes on later.
class ReceiverUnderAttack : public VCMPacketRequestCallback {
 public:
  // The seed settles everything that varies, from the codec to each packet, so the same seed
  // repeats the same run.
  explicit ReceiverUnderAttack(uint64_t seed) : random_(seed) {
    // Also of the copy that may take its place.
    decoder_.note = [this](const ScriptedDecoder& decoder) {
      last_decoded_ = decoder.past.back().timestamp;
    };
    receiver_.InitializeReceiver();
    for (int32_t index = 0; index < 2; ++index) {
      VideoCodec codec;
      VideoCodingModule::GetCodec(index, &codec);
      receiver_.RegisterReceiveCodec(&codec, 1, false);
      // Both codecs share one scripted decoder, so last_decoded_ follows the stream whichever
      // codec is drawn.
      receiver_.RegisterExternalDecoder(&decoder_, codec.payload_type, Chance(2));
    }
    receiver_.RegisterPacketRequestCallback(this);
    receiver_.SetMinReceiverDelay(200);
    stream_.codec = Chance(2) ? kRtpVideoVP8 : kRtpVideoH264;
    // Random starts also bring streams whose timestamp or 16-bit number wraps around during the
    // run.
    stream_.timestamp = static_cast<uint32_t>(random_());
    stream_.number = static_cast<uint16_t>(random_());
  }

  // Requested packets are never sent again, so the receiver has to get past every gap by itself.
  int32_t ResendPackets(std::span<const uint16_t>) override { return 0; }

  void Attack() {
    receiver_.SetNackSettings(250, 450, Below(3) * 100);
    receiver_.SetReceiverRobustnessMode(Below(5), Below(3));
    for (int i = 0; i < kPacketsPerAttack; ++i) {
      if (Chance(20)) Advance();
      ReceivedPacket packet = stream_;
      // From 4 behind to 5 ahead of the stream's number, modulo 65,536.
      packet.number = static_cast<uint16_t>(packet.number + Below(10) - 4);
      if (Chance(50)) packet.number = static_cast<uint16_t>(random_());
      // Up to two pictures back or ahead. A negative factor wraps as unsigned, which comes to a
      // subtraction modulo 2^32.
      packet.timestamp += kInterval * static_cast<uint32_t>(Below(5) - 2);
      if (Chance(100)) packet.timestamp += 0x80000000u;
      if (Chance(200)) packet.timestamp = static_cast<uint32_t>(random_());
      if (Chance(200)) packet.timestamp = 0;
      packet.first = Chance(3);
      packet.last = Chance(3);
      packet.type = Chance(8) ? kVideoFrameKey : static_cast<FrameType>(Chance(8) ? Below(8) : 4);
      packet.single_nal_unit = Chance(4);
      // One packet in a thousand may have up to 69,999 bytes; of the others a fifth are empty and
      // the rest stay below 1,500.
      packet.bytes = static_cast<size_t>(Chance(1000) ? Below(70000) : Chance(5) ? 0 : Below(1500));
      packet.vp8.pictureId =
          static_cast<int16_t>(Chance(3) ? -1 : stream_.vp8.pictureId + Below(3));
      if (Chance(4)) packet.vp8.temporalIdx = static_cast<uint8_t>(Below(4));
      if (Chance(4)) packet.vp8.tl0PicIdx = static_cast<int16_t>(Below(256));
      Receive(packet);
      if (Chance(4)) Decode();
      if (Chance(50)) receiver_.ResetDecoder();
      // One time in ten the decoder answers with a value from -2 to 1, otherwise with 0.
      decoder_.answer = Chance(10) ? Below(4) - 2 : 0;
    }
    // The clean stream is to be measured with a decoder that reports no errors.
    decoder_.answer = 0;
  }

  // How long a clean stream of small frames needs until one of them is decoded; at most 5 s.
  int64_t MsUntilClean() {
    receiver_.SetReceiverRobustnessMode(0, 0);
    const int64_t start_ms = clock_.NowMs();
    // Frames of the attack may lie a little ahead of the stream.
    const uint32_t clean = stream_.timestamp + 4 * kInterval;
    while (clock_.NowMs() - start_ms < 5000) {
      Advance();
      for (const ReceivedPacket& packet : FrameOfPackets(stream_, 2)) Receive(packet);
      Decode();
      // Unsigned differences accept a decoded timestamp only from clean up to the stream's present
      // one, even across a wrap. With clean at 24000 and the stream at 30000, 30000 gives 6000 <=
      // 6000 and passes, while a leftover 12000 wraps to a huge number. At least five pictures, or
      // 330 ms, are therefore needed.
      if (IsNewerTimestamp(stream_.timestamp, clean) &&
          last_decoded_ - clean <= stream_.timestamp - clean) {
        break;
      }
    }
    // Without success the loop ends at 5016 ms, well above the limit of the test.
    return clock_.NowMs() - start_ms;
  }

 private:
  int Below(int limit) { return static_cast<int>(random_() % static_cast<uint64_t>(limit)); }
  bool Chance(int one_in) { return Below(one_in) == 0; }

  void Advance() {
    clock_.AdvanceMs(kIntervalMs);
    stream_.timestamp += kInterval;
    // Each picture of the clean stream takes two packets.
    stream_.number += 2;
    stream_.vp8.pictureId = static_cast<int16_t>((stream_.vp8.pictureId + 1) & 0x7FFF);
    stream_.type =
        stream_.vp8.pictureId % kKeyFrameInterval == 0 ? kVideoFrameKey : kVideoFrameDelta;
  }
  void Receive(const ReceivedPacket& packet) {
    receiver_.IncomingPacket(packet.Payload(), packet.Header());
  }
  void Decode() {
    receiver_.Process();
    receiver_.DecodeDualFrame(0);
    // Empties the receiver. Decoder errors do not end the loop, only the answer that no frame is
    // ready.
    while (receiver_.Decode(0) != kVcmFrameNotReady) {
    }
  }

  std::mt19937_64 random_;
  SettableClock clock_{100000};
  ScriptedDecoder decoder_;
  uint32_t last_decoded_ = 0;
  ReceivedPacket stream_;
  // Uses clock_, so it is declared after it. Being last, it is also destroyed first, while clock
  // and decoder still exist.
  VideoReceiver receiver_{1, &clock_};
};

TEST(VideoReceiverFuzz, CleanStreamComesThroughAfterEveryAttack) {
  const uint64_t seed = FuzzSetting("FUZZ_SEED", 1);
  const uint64_t attacks = FuzzSetting("FUZZ_PAYLOADS", 30 * kPacketsPerAttack) / kPacketsPerAttack;
  for (uint64_t i = 0; i < attacks; ++i) {
    // A failure prints the seed of its own run, and FUZZ_SEED set to it makes that run the first.
    SCOPED_TRACE(seed + i);
    ReceiverUnderAttack receiver(seed + i);
    // The rounds share one receiver, so later attacks meet what earlier ones left behind.
    for (int round = 0; round < 3; ++round) {
      receiver.Attack();
      ASSERT_LE(receiver.MsUntilClean(), 2000) << "in round " << round;
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
