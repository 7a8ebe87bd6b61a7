/*
 * Runs encoder wrappers on blocks of 10 ms and checks the packets, timestamps and types that come
 * out. Sender takes a codec from the table, sets packet size and DTX and initialises the encoder,
 * which has to happen before blocks go in and packets come out. Some tests fill each block with
 * one value, so that the bytes show which audio was kept; others feed speech and silence, or only
 * ask for voice detection and bit rates.
 */
#include "modules/audio_coding/send/generic_codec.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "modules/audio_coding/send/codec_database.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// One encoder wrapper that is fed with blocks of 10 ms.
class Sender {
 public:
  Sender(int codec_id, int packet_samples, bool dtx = false) {
    ACMCodecDB::Codec(codec_id, &params_.codec_inst);
    params_.codec_inst.pacsize = packet_samples;
    params_.enable_dtx = dtx;
    wrapper_ = ACMCodecDB::CreateCodecInstance(params_.codec_inst);
    // InitEncoder gets the address of params_ and may change it: asking for DTX turns voice
    // detection on as well, which settled() then shows.
    EXPECT_EQ(0, wrapper_->InitEncoder(&params_, true));
  }

  // A block of equal samples, so that a payload shows where it came from.
  int Add(uint32_t timestamp, int16_t value) {
    return AddBlock(timestamp, std::vector<int16_t>(BlockSamples() * Channels(), value).data());
  }
  int AddBlock(uint32_t timestamp, const int16_t* samples) {
    return wrapper_->Add10MsData(timestamp, samples, BlockSamples(), Channels());
  }

  struct Packet {
    int length;
    uint32_t timestamp;
    AudioEncodingType type;
    std::vector<uint8_t> bytes;
  };
  Packet Encode() {
    Packet packet;
    packet.bytes.resize(kMaxPayloadBytes);
    packet.length = wrapper_->Encode(packet.bytes.data(), &packet.timestamp, &packet.type);
    // The length is 0 while no packet is full; then, or with a negative result, no bytes are left.
    packet.bytes.resize(std::max(0, packet.length));
    return packet;
  }

  int BlockSamples() const { return params_.codec_inst.plfreq / 100; }
  int Channels() const { return params_.codec_inst.channels; }
  ACMGenericCodec& wrapper() { return *wrapper_; }
  const ACMCodecParams& settled() const { return params_; }

 private:
  ACMCodecParams params_;
  std::unique_ptr<ACMGenericCodec> wrapper_;
};

int FirstSample(const Sender::Packet& packet) {
  return static_cast<int16_t>(packet.bytes[0] << 8 | packet.bytes[1]);
}

TEST(GenericCodecTest, FullStoreLosesTheOldestAudio) {
  Sender sender(0, 80);
  for (int i = 0; i < 96; ++i) ASSERT_EQ(0, sender.Add(80 * i, i));
  // 96 blocks of 80 samples fit. Block 96 pushes out block 0 and block 97 pushes out block 1, and
  // the negative result is the number of samples lost, so the packets below start at timestamp
  // 160.
  EXPECT_EQ(-80, sender.Add(80 * 96, 96));
  EXPECT_EQ(-80, sender.Add(80 * 97, 97));
  for (int i = 2; i < 98; ++i) {
    const Sender::Packet packet = sender.Encode();
    ASSERT_EQ(160, packet.length);
    ASSERT_EQ(80u * i, packet.timestamp);
    ASSERT_EQ(i, FirstSample(packet));
  }
  EXPECT_EQ(0, sender.Encode().length);
}

TEST(GenericCodecTest, RepeatedTimestampReplacesTheBlock) {
  Sender sender(1, 320);
  sender.Add(1000, 1);
  sender.Add(1160, 2);
  sender.Add(1160, 3);
  sender.Add(1320, 4);
  const Sender::Packet packet = sender.Encode();
  EXPECT_EQ(1000u, packet.timestamp);
  EXPECT_EQ(640, packet.length);
  // The packet holds the blocks of 1000 and 1160. Byte 321 is the low byte of sample 160, the
  // first of the second block, and shows the 3 that replaced the 2.
  EXPECT_EQ(3, packet.bytes[321]);
  EXPECT_EQ(160, sender.wrapper().SamplesLeftToEncode());
  EXPECT_EQ(1320u, sender.wrapper().EarliestTimestamp());
}

TEST(GenericCodecTest, G722CountsTimeAt8Khz) {
  Sender mono(3, 320);
  mono.Add(1000, 0);
  mono.Add(1160, 0);
  const Sender::Packet packet = mono.Encode();
  // G.722 samples at 16 kHz but its RTP clock runs at 8 kHz, so 1000 becomes 500. 20 ms at 64
  // kbit/s are 160 bytes, and a second channel doubles them.
  EXPECT_EQ(500u, packet.timestamp);
  EXPECT_EQ(160, packet.length);

  Sender stereo(4, 320);
  stereo.Add(1000, 0);
  stereo.Add(1160, 0);
  EXPECT_EQ(320, stereo.Encode().length);
}

// Speech, then silence, in packets of several lengths: what leaves, and that no time gets lost.
TEST(GenericCodecTest, PausesBecomeComfortNoise) {
  struct Case {
    int packet_samples;
    int pause_samples;  // that one empty frame stands for: the packet's first detection block
  };
  const std::vector<int16_t> speech = RecordedSpeech("en", 3);
  for (const Case& c : {Case{160, 160}, Case{320, 320}, Case{480, 480}, Case{640, 320}}) {
    SCOPED_TRACE(c.packet_samples);
    Sender sender(1, c.packet_samples, true);
    EXPECT_TRUE(sender.settled().enable_vad);  // comes with DTX
    uint32_t speech_samples = 0;
    uint32_t speech_end = 0;
    uint32_t previous = 0;
    std::vector<uint32_t> noise;
    for (uint32_t at = 0; at < 96000; at += 160) {
      std::vector<int16_t> block(160);
      if (at + 160 <= speech.size()) std::copy_n(&speech[at], 160, block.begin());
      ASSERT_EQ(0, sender.AddBlock(at, block.data()));
      const Sender::Packet packet = sender.Encode();
      if (packet.length == 0) continue;
      if (packet.type == kActiveNormalEncoded) {
        ASSERT_EQ(2 * c.packet_samples, packet.length);
        speech_samples += c.packet_samples;
        speech_end = packet.timestamp + c.packet_samples;
        // Speech starts the list again, so that in the end it holds only the noise frames of the
        // final pause.
        noise.clear();
      } else if (packet.type == kDtxWb) {
        ASSERT_EQ(9, packet.length);
        noise.push_back(packet.timestamp);
      } else {
        ASSERT_EQ(kNotEncoded, packet.type);
        ASSERT_EQ(1, packet.length);
        // Checked from 4 s on, well inside the pause, where the step from the previous packet is
        // the time that one empty frame stands for.
        if (at > 64000) {
          ASSERT_EQ(c.pause_samples, static_cast<int>(packet.timestamp - previous));
        }
      }
      previous = packet.timestamp;
    }
    EXPECT_GT(speech_samples, 16000u);
    EXPECT_LT(speech_end, 48000u + 8000);
    ASSERT_GT(noise.size(), 20u);
    // The first interval is left out, so size - 2 steps lie between noise[1] and the last frame.
    // 1600 samples at 16 kHz are the 100 ms.
    EXPECT_NEAR(1600, (noise.back() - noise[1]) / (noise.size() - 2), 80);  // one in 100 ms
  }
}

TEST(GenericCodecTest, SettlesVoiceDetectionByCodec) {
  struct Case {
    const char* name;
    int codec_id;
    int packet_samples;
    bool ask_dtx, ask_vad;
    bool dtx, vad;
  };
  const Case cases[] = {
      {"DTX brings voice detection", 1, 320, true, false, true, true},
      {"detection alone", 1, 320, false, true, false, true},
      {"Opus has neither", 8, 320, true, true, false, false},
      {"nor has stereo", 4, 320, true, true, false, false},
      {"no comfort noise at 48 kHz", 10, 960, true, false, false, false},
      {"but detection", 10, 960, true, true, false, true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    Sender sender(c.codec_id, c.packet_samples);
    bool dtx = c.ask_dtx;
    bool vad = c.ask_vad;
    int32_t mode = 0;
    // The flags go in as wishes and come back as what the codec will do. At 48 kHz the wish for
    // DTX is dropped, and with it the detection it would have brought, unless that was asked for
    // itself.
    EXPECT_EQ(0, sender.wrapper().SetVAD(&dtx, &vad, &mode));
    EXPECT_EQ(c.dtx, dtx);
    EXPECT_EQ(c.vad, vad);
  }
}

TEST(GenericCodecTest, BitRatesAreTheCodecsOwn) {
  struct Case {
    int codec_id;
    int rate;
    int result;
  };
  // L16 at 16 kHz has one rate, 16000 * 16 = 256000, while Opus takes a range with both ends, 6000
  // and 510000, included.
  const Case cases[] = {{1, 256000, 0}, {1, 255999, -1}, {8, 6000, 0},
                        {8, 510000, 0}, {8, 510001, -1}, {8, 5999, -1}};
  for (const Case& c : cases) {
    Sender sender(c.codec_id, 320);
    EXPECT_EQ(c.result, sender.wrapper().SetBitRate(c.rate)) << c.codec_id << ' ' << c.rate;
  }
}

}  // namespace
}  // namespace OrvanRTC
