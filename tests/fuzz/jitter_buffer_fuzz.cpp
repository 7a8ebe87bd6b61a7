// Random packets and calls for the jitter buffer with every decoder there is.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <random>
#include <vector>

#include "fuzz_setting.h"
#include "modules/audio_coding/codecs/pcm16b/pcm16b.h"
#include "modules/audio_coding/jitter_buffer/jitter_buffer.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

// Plays a sender whose packets mostly follow in order but sometimes jump, mixed with playout and
// changes of settings; at the end of a round a clean tone has to be heard. Payload type, source,
// sequence number, timestamp and step carry over from packet to packet. The clock moves on in Play
// alone. Each round has its own object and its own seed, so a failing round can be repeated alone
// with the values in the trace.
class Fuzzer {
 public:
  explicit Fuzzer(uint64_t seed) : random_(seed) { StartOver(); }

  void SendPayload() {
    RTPHeader header;
    header.payloadType = payload_type_;
    // The new type is kept for the packets that follow, so a decoder gets more than one packet in
    // a row. The high bit set on the next line affects this header alone.
    if (OneIn(20)) header.payloadType = payload_type_ = AnyPayloadType();
    if (OneIn(20)) header.payloadType |= 0x80;
    if (OneIn(500)) ssrc_ = Below(2);
    header.ssrc = ssrc_;
    // Thirteen times in sixteen the number goes up by one. Otherwise it jumps anywhere, steps back
    // by 0 to 4, or stays, which makes a duplicate. It wraps at 16 bits.
    switch (Below(16)) {
      case 0:
        sequence_number_ = static_cast<uint16_t>(random_());
        break;
      case 1:
        sequence_number_ -= static_cast<uint16_t>(Below(5));
        break;
      case 2:
        break;
      default:
        ++sequence_number_;
    }
    switch (Below(24)) {
      case 0:
        timestamp_ = static_cast<uint32_t>(random_());
        break;
      case 1:
        timestamp_ -= Below(3000);
        break;
      case 2:
        timestamp_ += Below(50000);
        break;
      case 3:
        // The timestamp itself stays as it is this time; the new step applies from the next
        // ordinary packet on. Half of the steps are 1 to 3, the others 1 to 1500.
        step_ = 1 + Below(OneIn(2) ? 3 : 1500);
        break;
      default:
        timestamp_ += step_;
    }
    header.sequenceNumber = sequence_number_;
    header.timestamp = timestamp_;

    // Choosing a scale first makes tiny payloads common; an even draw from 0 to 9000 would hardly
    // ever give one.
    const int longest = std::array{4, 40, 700, 9000}[Below(4)];
    const int length = Below(longest + 1);
    // Memory for an empty payload too; whole words of random bits are faster.
    std::vector<uint8_t> payload(std::max(length, 1));
    for (size_t i = 0; i < payload.size(); i += 8) {
      const uint64_t bits = random_();
      // The last copy is cut to what is left: 10 bytes take 8 and then 2.
      std::memcpy(&payload[i], &bits, std::min<size_t>(8, payload.size() - i));
    }
    // Writing the first byte is allowed for length 0 too, as the vector has at least one element.
    // The high bit in a RED header says that another block follows.
    if (OneIn(4)) payload[0] = AnyPayloadType() | (OneIn(2) ? 0x80 : 0);  // a likely RED header
    if (OneIn(30)) {
      buffer_->InsertSyncPacket(header, timestamp_);
    } else {
      buffer_->InsertPacket(header, payload.data(), length, timestamp_ + Below(500));
    }
  }

  void Play() {
    // Mostly one block of 10 ms; a rare leap of up to 4999 ms makes waiting packets old at once.
    clock_.AdvanceMs(OneIn(200) ? Below(5000) : 10);
    const int room = OneIn(50) ? Below(3841) : 3840;
    std::vector<int16_t> output(room);  // of its own size, so that sanitizers see every overrun
    int samples = 0;
    int channels = 0;
    JitterBufferOutputType type;
    buffer_->GetAudio(room, output.data(), &samples, &channels, OneIn(9) ? nullptr : &type);
  }

  // The results of the queries are dropped; the calls just have to return. Each number is equally
  // likely, so the actions with two case labels come up twice as often as the others.
  void ChangeSomething() {
    int a;
    int b;
    uint32_t timestamp;
    std::vector<int> waiting_times;
    JitterBufferNetworkStatistics statistics;
    RtcpStatistics rtcp;
    std::array<uint8_t, 400> slots;
    const uint8_t payload_type = AnyPayloadType();
    switch (Below(20)) {
      case 0:
        buffer_->FlushBuffers();
        break;
      case 1:
        buffer_->SetPlayoutMode(static_cast<JitterBufferPlayoutMode>(Below(4)));
        break;
      case 2:
        buffer_->SetDtxMode(Below(3));
        break;
      case 3:
        buffer_->SetPacketTiming(Below(2000), Below(40), Below(4));
        break;
      case 4:
        buffer_->RemovePayloadType(payload_type);
        break;
      case 5:
      case 6:
        // StartOver gives decoder type t the payload type 20 + t, and the subtraction turns that
        // back: 25 is type 5. This also restores types that case 4 has removed.
        buffer_->RegisterPayloadType(payload_type - kFirstPayloadType, payload_type);
        break;
      case 7:
        OneIn(2) ? buffer_->EnableRecap() : buffer_->DisableRecap();
        break;
      case 8:
      case 9:
        buffer_->StartRecap();
        break;
      case 10:
        buffer_->StopRecap();
        break;
      case 11:
        buffer_->GetRecapAvailability(slots.data());
        break;
      case 12:
        OneIn(2) ? buffer_->EnableVad() : buffer_->DisableVad();
        break;
      case 13:
        // The two delays are drawn independently, so the minimum may be above the maximum.
        buffer_->SetMinimumDelay(Below(3000));
        buffer_->SetMaximumDelay(Below(3000));
        break;
      case 14:
        buffer_->SetNoiseGeneratorMode(Below(4));
        break;
      case 15:
        buffer_->SetExternalJitterInfo(Below(5000), OneIn(4));
        break;
      case 16:
        buffer_->NetworkStatistics(&statistics);
        buffer_->WaitingTimes(&waiting_times);
        break;
      case 17:
        buffer_->GetRtcpStatistics(&rtcp);
        break;
      case 18:
        buffer_->GetPlayoutTimestamp(&timestamp);
        buffer_->GetBufferedSpan(&a);
        break;
      case 19:
        buffer_->DecodedRtpInfo(&a, &timestamp);
        buffer_->GetExtractedSequenceRange(&a, &b);
        break;
    }
  }

  // A second of a loud tone must be heard, whatever came before.
  bool HearsGoodAudio() {
    // Outside the 20 to 61 of the decoder types and apart from 13, 98 and 99, so it replaces none
    // of the registrations made by StartOver.
    constexpr uint8_t kGood = 120;
    buffer_->RegisterPayloadType(kDecoderPCM16Bwb, kGood);
    // ChangeSomething may have left playout mode, minimum delay and recap in any state, so they
    // are put back before the tone.
    buffer_->SetPlayoutMode(kPlayoutOn);
    buffer_->SetMinimumDelay(0);
    buffer_->StopRecap();
    RTPHeader header;
    header.payloadType = kGood;
    // SendPayload uses sources 0 and 1. This gives 78 or 79 on the first call, so the tone arrives
    // as a new stream.
    header.ssrc = 77 + ++ssrc_;
    int loud_blocks = 0;
    for (int frame = 0; frame < 50; ++frame) {
      int16_t samples[320];
      // A square wave with a period of 40 samples. As 320 is a multiple of 40, it runs on without
      // a break from frame to frame.
      for (int i = 0; i < 320; ++i) samples[i] = (i + 320 * frame) % 40 < 20 ? 8000 : -8000;
      uint8_t payload[640];
      Pcm16b_Encode(samples, 320, payload);
      header.sequenceNumber = static_cast<uint16_t>(frame);
      header.timestamp = 320 * frame;
      buffer_->InsertPacket(header, payload, sizeof(payload), 320 * frame);
      for (int block = 0; block < 2; ++block) {
        int16_t output[3840] = {};
        int count = 0;
        int channels = 0;
        buffer_->GetAudio(3840, output, &count, &channels, nullptr);
        // A block counts as loud if more than 80 of its first 160 samples exceed 4000 in size,
        // half the amplitude of the tone.
        loud_blocks +=
            std::count_if(output, output + 160, [](int s) { return std::abs(s) > 4000; }) > 80;
      }
    }
    // There are 100 blocks, two for each of 50 frames. Nearly half may be lost to the changeover
    // from the hostile stream.
    return loud_blocks > 50;
  }

  void StartOver() {
    JitterBuffer::Config config;
    config.sample_rate_hz = std::array{8000, 16000, 32000, 48000}[Below(4)];
    config.background_noise_mode = Below(3);
    buffer_ = JitterBuffer::Create(config, &clock_);
    buffer_->SetMaximumDelay(0);
    for (int type = 0; type <= kLastDecoderType; ++type) {
      buffer_->RegisterPayloadType(type, static_cast<uint8_t>(kFirstPayloadType + type));
    }
    // What empty payloads become.
    buffer_->RegisterPayloadType(kDecoderCNGnb, 13);
    buffer_->RegisterPayloadType(kDecoderCNGwb, 98);
    buffer_->RegisterPayloadType(kDecoderCNGswb32kHz, 99);
    if (OneIn(2)) buffer_->EnableVad();
    if (OneIn(2)) buffer_->EnableRecap();
    payload_type_ = AnyPayloadType();
  }

  // A limit below 1 counts as 1 and gives 0, so there is no division by zero.
  int Below(int limit) { return static_cast<int>(random_() % std::max(limit, 1)); }
  bool OneIn(int n) { return Below(n) == 0; }

 private:
  static constexpr int kFirstPayloadType = 20;
  static constexpr int kLastDecoderType = 41;

  uint8_t AnyPayloadType() {
    return static_cast<uint8_t>(kFirstPayloadType + Below(kLastDecoderType + 1));
  }

  std::mt19937_64 random_;
  // The buffer holds a pointer to the clock. Being declared before it, the clock is destroyed
  // after it.
  SettableClock clock_;
  std::unique_ptr<JitterBuffer> buffer_;
  uint8_t payload_type_ = 0;
  uint16_t sequence_number_ = 0;
  uint32_t timestamp_ = 0;
  uint32_t step_ = 320;
  uint32_t ssrc_ = 0;
};

TEST(JitterBufferFuzz, SurvivesAnythingAndGoesOn) {
  const uint64_t payloads = FuzzSetting("FUZZ_PAYLOADS", 20000);
  const uint64_t seed = FuzzSetting("FUZZ_SEED", 1);
  constexpr int kRound = 500;
  // Rounds are always whole: 20000 payloads make 40 rounds and 1 payload makes one. That is why
  // the trace can name FUZZ_PAYLOADS=1.
  for (uint64_t round = 0; round * kRound < payloads; ++round) {
    SCOPED_TRACE(testing::Message() << "FUZZ_SEED=" << seed + round << " FUZZ_PAYLOADS=1");
    Fuzzer fuzzer(seed + round);
    for (int i = 0; i < kRound; ++i) {
      fuzzer.SendPayload();
      // Between 0 and 3 blocks per packet, so the buffer both fills up and runs dry.
      for (int blocks = fuzzer.Below(4); blocks > 0; --blocks) fuzzer.Play();
      if (fuzzer.OneIn(15)) fuzzer.ChangeSomething();
    }
    ASSERT_TRUE(fuzzer.HearsGoodAudio());
  }
}

}  // namespace
}  // namespace OrvanRTC
