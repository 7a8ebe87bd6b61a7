// Hearing the last seconds again while the call goes on.
#include "modules/audio_coding/jitter_buffer/recap.h"

#include <gtest/gtest.h>

#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_coding/codecs/pcm16b/pcm16b.h"
#include "modules/audio_coding/jitter_buffer/decoder_database.h"
#include "modules/audio_coding/jitter_buffer/recap_chime.h"
#include "modules/audio_coding/jitter_buffer/recap_compressor.h"
#include "tests/modules/audio_coding/jitter_buffer/test_signals.h"

namespace OrvanRTC {
namespace {

constexpr uint8_t kSpeechType = 100;
constexpr uint8_t kRedType = 127;
constexpr uint8_t kNoiseType = 98;

class RecapTest : public testing::Test {
 protected:
  explicit RecapTest(int codec_type = kDecoderPCM16Bwb, int rate = 16000, int channels = 1)
      : rate_(rate), channels_(channels) {
    SplInit();
    decoders_.RegisterPayload(kSpeechType, codec_type);
    decoders_.RegisterPayload(kRedType, kDecoderRED);
    decoders_.RegisterPayload(kNoiseType, kDecoderCNGwb);
    recap_ = std::make_unique<Recap>(rate, 250, 4, decoders_);
  }

  void Insert(const std::vector<uint8_t>& payload, uint8_t payload_type, uint32_t timestamp) {
    RTPHeader header;
    header.payloadType = payload_type;
    header.timestamp = timestamp;
    header.ssrc = 5;
    recap_->InsertPacket(header, timestamp, payload.data(), static_cast<int>(payload.size()), 0);
  }

  // Interleaved samples as packets of 20 ms.
  void InsertSpeech(const std::vector<int16_t>& speech, uint32_t timestamp) {
    // Counts the samples of all channels, while the timestamp counts one channel: 320 and 320 at
    // 16 kHz mono, but 1920 and 960 at 48 kHz stereo. A tail shorter than one packet is not sent.
    const int length = rate_ / 50 * channels_;
    for (size_t i = 0; i + length <= speech.size(); i += length, timestamp += rate_ / 50) {
      std::vector<uint8_t> payload(2 * length);
      Pcm16b_Encode(&speech[i], length, payload.data());
      Insert(payload, kSpeechType, timestamp);
    }
  }

  // Plays until live audio comes through again; the live point moves on meanwhile.
  std::vector<int16_t> Replay(uint32_t live_timestamp, int* result = nullptr) {
    recap_->Start();
    std::vector<int16_t> replay;
    // 1000 blocks are 10 s of output, more than a history of 4 s needs, so a replay that does not
    // hand back to live audio fails instead of hanging.
    for (int block = 0; block < 1000; ++block) {
      recap_->set_playout_timestamp(live_timestamp);
      live_timestamp += rate_ / 100;
      std::vector<int16_t> output(3840, 12345);
      int length = 0;
      int channels = 0;
      const int status = recap_->GetAudio(3840, output.data(), &length, &channels);
      if (result != nullptr) *result = status;
      if (length == 0) {
        EXPECT_EQ(output[0], 12345);  // untouched
        return replay;
      }
      EXPECT_EQ(length, rate_ / 100);
      EXPECT_EQ(channels, channels_);
      replay.insert(replay.end(), output.begin(), output.begin() + length * channels);
    }
    ADD_FAILURE() << "the replay does not end";
    return replay;
  }

  const int rate_;
  const int channels_;
  DecoderDatabase decoders_;
  std::unique_ptr<Recap> recap_;
};

// Three seconds are 48000 samples, so the start 0xFFFFC000 wraps through zero after 16384 of them,
// and 0x7FFFC000 passes the point where a signed comparison changes sign. At 1.25 times the speed
// 38400 samples come out, give or take 100 ms.
TEST_F(RecapTest, PlaysFasterAtTheSamePitchWhateverTheTimestamps) {
  const std::vector<int16_t> vowel = Vowel(16000, 100, 3 * 16000);
  for (const uint32_t start : {0u, 5000u, 0xFFFFC000u, 0x7FFFC000u}) {
    SCOPED_TRACE(start);
    InsertSpeech(vowel, start);
    const std::vector<int16_t> replay = Replay(start + 3 * 16000);
    EXPECT_NEAR(static_cast<double>(replay.size()), 3 * 16000 * 0.8, 1600);
    // The chime sounds over the first 3200 samples and would hide the pulses, so the distances are
    // taken from sample 4000 on.
    const std::vector<int> distances =
        PulseDistances({replay.begin() + 4000, replay.end() - 800}, 100);
    int uneven = 0;
    // A joint may slip now and then, so one distance in fifty may be off by more than 5. Plain
    // faster playing without keeping the pitch would put nearly all pulses 80 apart and fail.
    for (const int distance : distances) uneven += std::abs(distance - 100) > 5 ? 1 : 0;
    EXPECT_LE(uneven, static_cast<int>(distances.size()) / 50);
    // It can be heard again until it is flushed.
    EXPECT_EQ(Replay(start + 3 * 16000), replay);
    recap_->Stop(true);
    EXPECT_TRUE(Replay(start + 3 * 16000).empty());
  }
}

// Audio runs from 0 to 10 s and the live point stands at 8 s, so the store holds 6 s to 10 s.
// Replaying those 4 s takes 3.2 s, in which the live point passes the last packet, so none of the
// stored audio is cut off.
TEST_F(RecapTest, EndsAtTheLivePointAndKeepsOnlyTheLastSeconds) {
  const std::vector<int16_t> vowel = Vowel(16000, 100, 10 * 16000);
  InsertSpeech(vowel, 1000);
  // Of the 4 s that are left, 2 were played live.
  const std::vector<int16_t> replay = Replay(1000 + 8 * 16000);
  // While they replay at 1.25 times the speed, live audio moves on to the end.
  EXPECT_NEAR(static_cast<double>(replay.size()), 4 * 16000 * 0.8, 1600);
  std::vector<uint8_t> slots(400);
  EXPECT_EQ(recap_->AvailabilityMap(slots.data()), 200);
  EXPECT_EQ(std::count(slots.begin(), slots.end(), 1), 200);
  recap_->Stop(true);
  recap_->AvailabilityMap(slots.data());
  EXPECT_EQ(std::count(slots.begin(), slots.end(), 1), 0);
}

TEST_F(RecapTest, AFullStoreLosesTheOldestOnly) {
  const std::vector<int16_t> speech(160, 1000);
  std::vector<uint8_t> payload(320);
  Pcm16b_Encode(speech.data(), 160, payload.data());
  uint32_t timestamp = 0;
  // Packets of 10 ms fill the 250 places after 2.5 s, and the last ten push out the ten oldest. If
  // the store were emptied instead, those ten alone would remain, 1600 samples, far under the
  // bound.
  for (int packet = 0; packet < 260; ++packet, timestamp += 160) {
    Insert(payload, kSpeechType, timestamp);
  }
  EXPECT_GT(Replay(timestamp).size(), 16000u);  // of 2.5 s, played faster
}

TEST_F(RecapTest, ChimesForTheFirstMoment) {
  InsertSpeech(std::vector<int16_t>(2 * 16000, 0), 0);
  const std::vector<int16_t> replay = Replay(2 * 16000);
  ASSERT_GT(replay.size(), 6400u);
  // The table has twice this rate, hence every second value. Over silent speech the chime comes
  // out unmixed, and after its 200 ms the output must be silent again.
  for (int i = 0; i < 3199; ++i) ASSERT_EQ(replay[i], kRecapChime[2 * i]);
  EXPECT_EQ(SplMaxAbsW16(&replay[3199], 3000), 0);
}

TEST_F(RecapTest, StoresOnlySpeechThatItCanDecode) {
  const std::vector<uint8_t> block(640, 7);
  Insert(block, kNoiseType, 0);
  Insert({}, kSpeechType, 320);
  Insert(std::vector<uint8_t>(2 * 5761), kSpeechType, 640);
  Insert(block, 55, 960);
  // Headers that run past the payload, or promise more than there is.
  Insert({0x80 | kSpeechType, 0, 0, 0}, kRedType, 1280);
  // The length field is the low ten bits, 3 * 256 + 255 = 1023 bytes, but after the closing header
  // only two are left.
  Insert({0x80 | kSpeechType, 0, 3, 255, kSpeechType, 1, 2}, kRedType, 1280);
  Insert({kRedType}, kRedType, 1280);
  Insert({0xD3}, kRedType, 1280);
  EXPECT_TRUE(Replay(16000).empty());

  // Two redundant blocks before the primary one.
  std::vector<uint8_t> red = {0x80 | kSpeechType, 0, 0, 20, 0x80 | kSpeechType, 0, 0, 10,
                              kSpeechType};
  // The redundant blocks have 20 + 10 bytes of 0x11, the primary one the 640 bytes of 20 ms. Past
  // the chime each sample must be near 0x2222 = 8738; redundant bytes taken for speech would give
  // 0x1111 = 4369.
  red.resize(red.size() + 30, 0x11);
  red.resize(red.size() + 640, 0x22);
  for (uint32_t i = 0; i < 50; ++i) Insert(red, kRedType, 2000 + 320 * i);
  const std::vector<int16_t> replay = Replay(2000 + 50 * 320);
  ASSERT_GT(replay.size(), 8000u);
  for (size_t i = 3200; i < replay.size(); ++i) ASSERT_NEAR(replay[i], 0x2222, 30);
}

TEST_F(RecapTest, ANewStreamStartsANewHistory) {
  // As a signed 32-bit difference, 100 lies before 0x70000000, so next to the old history the new
  // packets would look outdated. Insert sends SSRC 5, hence the direct calls with SSRC 6 below.
  InsertSpeech(Vowel(16000, 100, 16000), 0x70000000);
  RTPHeader header;
  header.payloadType = kSpeechType;
  header.ssrc = 6;
  const std::vector<uint8_t> payload(640, 1);
  for (uint32_t i = 0; i < 50; ++i) {
    recap_->InsertPacket(header, 100 + 320 * i, payload.data(), 640, 0);
  }
  EXPECT_GT(Replay(100 + 50 * 320).size(), 8000u);
}

class StereoRecapTest : public RecapTest {
 protected:
  StereoRecapTest() : RecapTest(kDecoderPCM16Bswb48kHz_2ch, 48000, 2) {}
};

TEST_F(StereoRecapTest, KeepsLeftAndRightApart) {
  std::vector<int16_t> stereo(2 * 48000);
  const std::vector<int16_t> vowel = Vowel(48000, 300, 48000);
  for (int i = 0; i < 48000; ++i) stereo[2 * i] = vowel[i];
  InsertSpeech(stereo, 0);
  // The longest payload there is, among the others.
  std::vector<uint8_t> longest(4 * 5760);
  Insert(longest, kSpeechType, 48000);
  const std::vector<int16_t> replay = Replay(48000 + 5760);
  ASSERT_GT(replay.size(), 60000u);
  // Odd indexes are the right channel, which got only zeros. The check starts after the chime,
  // 9600 samples per channel at 48 kHz.
  for (size_t i = 2 * 9600 + 1; i < replay.size(); i += 2) ASSERT_EQ(replay[i], 0) << i;
}

TEST(RecapCompressor, TakesMoreOfQuietInput) {
  for (const bool loud : {true, false}) {
    RecapCompressor compressor;
    compressor.Reset(16000, 1, 640);
    const std::vector<int16_t> input(640, loud ? 2000 : 100);
    std::vector<int16_t> output;
    for (int i = 0; i < 100; ++i) {
      // A true result means that more output is waiting; calls without input fetch it before the
      // next 640 samples go in.
      bool more = compressor.Process(input.data(), 640, &output);
      while (more) more = compressor.Process(nullptr, 0, &output);
    }
    EXPECT_NEAR(static_cast<double>(output.size()), 64000 * (loud ? 0.8 : 0.4), 1500);
  }
}

}  // namespace
}  // namespace OrvanRTC
