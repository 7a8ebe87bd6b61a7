// The codec as the audio coding module meets it.
#include "modules/audio_coding/codecs/zelk/zelk.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/silk/silk.h"
#include "modules/audio_coding/codecs/zelk/core_encoder.h"
#include "modules/audio_coding/codecs/zelk/filter_bank.h"
#include "tests/modules/audio_coding/sound_measures.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// Runs the codec through its public calls and judges the sound that comes back by its level and
// its likeness to what was sent. In the main test each payload goes to the matching decoder and,
// without its last four bytes, to a plain SILK decoder at half the rate. The other tests cover
// pauses, malformed payloads, a packet that announces two frames, and refused calls and settings.
// Encoders and decoders keep state from frame to frame, so frames must pass through an instance in
// order. One deleter serves all three instance types, each overload calling the matching free
// function.
struct FreeZelk {
  void operator()(ZelkEncoderInstance* encoder) const { Zelk_FreeEncoder(encoder); }
  void operator()(ZelkDecoderInstance* decoder) const { Zelk_FreeDecoder(decoder); }
  void operator()(SilkDecoderInstance* decoder) const { Silk_Free(decoder); }
};
using Encoder = std::unique_ptr<ZelkEncoderInstance, FreeZelk>;
using Decoder = std::unique_ptr<ZelkDecoderInstance, FreeZelk>;

// 16000 Hz gets 9600 bit/s and any other rate 18000, which is 24 and 45 bytes for a frame of 20
// ms. The caller owns the result.
Encoder CreateEncoder(int api_Hz, int low_cpu = 0) {
  ZelkEncoderInstance* encoder = nullptr;
  EXPECT_EQ(0, Zelk_CreateEncoder(&encoder, api_Hz, api_Hz == 16000 ? 9600 : 18000, low_cpu));
  return Encoder(encoder);
}

Decoder CreateDecoder(int api_Hz) {
  ZelkDecoderInstance* decoder = nullptr;
  EXPECT_EQ(0, Zelk_CreateDecoder(&decoder, api_Hz));
  return Decoder(decoder);
}

std::vector<int16_t> Minute(int api_Hz) {
  // The recording is loaded once and shared by the tests; only the resampling is repeated for each
  // call.
  static const std::vector<int16_t> speech = RecordedSpeech("fr", 60);
  return Resampled(speech, kRecordedSpeechRateHz, api_Hz);
}

// Mean absolute value, so a louder frame gives a proportionally larger number. The vector must not
// be empty, as the sum is divided by its size.
double Level(const std::vector<int16_t>& samples) {
  double sum = 0;
  for (int16_t sample : samples) sum += std::abs(sample);
  return sum / static_cast<double>(samples.size());
}

// The delay at which the beginnings of the two are most alike, and how much they are.
std::pair<int, double> BestMatch(const std::vector<int16_t>& sent,
                                 const std::vector<int16_t>& heard, int longest) {
  // The sent signal needs at least this many samples, and the heard one up to longest - 1 more,
  // since it is read at i + delay without a bounds check.
  constexpr size_t kSamples = 100000;
  std::pair<int, double> best = {-1, 0};
  for (int delay = 0; delay < longest; ++delay) {
    // The energies start at 1 so that silence gives a likeness of 0 instead of a division by zero.
    double product = 0, sent_energy = 1, heard_energy = 1;
    for (size_t i = 0; i < kSamples; ++i) {
      product += static_cast<double>(sent[i]) * heard[i + delay];
      sent_energy += static_cast<double>(sent[i]) * sent[i];
      heard_energy += static_cast<double>(heard[i + delay]) * heard[i + delay];
    }
    const double likeness = product / std::sqrt(sent_energy * heard_energy);
    // Only a positive likeness can win, and a tie keeps the shorter delay. If nothing correlates,
    // the delay stays -1.
    if (likeness > best.second) best = {delay, likeness};
  }
  return best;
}

// Sizes, first bytes and delay; and a receiver that only knows SILK hears the lower half.
TEST(ZelkTest, SpeechArrivesWholeOrByHalf) {
  // The byte ranges for the two rates do not overlap, so the first byte alone tells a 16000 Hz
  // payload from a 32000 Hz one. Bytes are the mean per frame, and delay is in samples at the API
  // rate.
  const struct {
    int api_Hz, low_cpu, lowest_first_byte, highest_first_byte;
    double bytes;
    int delay;
  } kCases[] = {{16000, 0, 0x00, 0x3E, 24, 143},
                {16000, 1, 0x00, 0x3E, 24, 143},
                {32000, 0, 0x7C, 0xBB, 45, 223},
                {32000, 1, 0x7C, 0xBB, 45, 223}};
  for (const auto& row : kCases) {
    SCOPED_TRACE(std::to_string(row.api_Hz) + (row.low_cpu ? ", low CPU" : ""));
    const Encoder encoder = CreateEncoder(row.api_Hz, row.low_cpu);
    const Decoder decoder = CreateDecoder(row.api_Hz);
    SilkDecoderInstance* silk = nullptr;
    ASSERT_EQ(0, Silk_CreateDecoder(&silk, row.api_Hz / 2));
    const std::unique_ptr<SilkDecoderInstance, FreeZelk> silk_owner(silk);

    const std::vector<int16_t> speech = Minute(row.api_Hz);
    const int frame = row.api_Hz / 50;
    const size_t frames = speech.size() / frame;
    std::vector<int16_t> heard(frames * frame), lower_sent(heard.size() / 2),
        lower(heard.size() / 2);
    // The split carries filter history from one frame to the next, so it lives outside the loop.
    // It yields the lower half of the input as the reference for the SILK decoder; the upper half
    // is not used.
    ZelkQmfSplitState split = {};
    size_t bytes = 0;
    for (size_t f = 0; f < frames; ++f) {
      uint8_t payload[1300];
      int16_t refresh, type, high[kZelkMaxBandFrame];
      const int16_t* const input = &speech[f * frame];
      const int size = Zelk_Encode(encoder.get(), input, frame, sizeof(payload), payload, &refresh);
      // More than the four bytes of the upper band must be there, or the SILK decoder below would
      // get nothing to decode.
      ASSERT_GT(size, 4);
      ASSERT_GE(payload[0], row.lowest_first_byte);
      ASSERT_LE(payload[0], row.highest_first_byte);
      ASSERT_EQ(frame, Zelk_Decode(decoder.get(), payload, size, &heard[f * frame], &type));
      // The upper band's 32 bits are the last four bytes. Leaving them off gives the SILK decoder
      // only the core's part, which it plays at half the rate with half as many samples.
      ASSERT_EQ(frame / 2, Silk_Decode(silk, payload, size - 4, &lower[f * frame / 2], &type));
      ZelkQmfSplit(&split, input, frame, &lower_sent[f * frame / 2], high);
      bytes += size;
    }
    // A third either way is allowed, so 24 accepts 16 to 32 bytes and 45 accepts 30 to 60.
    EXPECT_NEAR(row.bytes, static_cast<double>(bytes) / frames, row.bytes / 3);
    const auto [delay, likeness] = BestMatch(speech, heard, frame);
    EXPECT_NEAR(row.delay, delay, 6);
    EXPECT_GT(likeness, 0.85);
    EXPECT_GT(BestMatch(lower_sent, lower, frame / 2).second, 0.85);
  }
}

TEST(ZelkTest, LongPausesAreSuppressedAndRefreshed) {
  for (int dtx : {0, 1}) {
    const Encoder encoder = CreateEncoder(16000);
    ASSERT_EQ(0, Zelk_SetDtx(encoder.get(), dtx));
    const std::vector<int16_t> silence(320);
    for (int frame = 1; frame <= 68; ++frame) {
      uint8_t payload[1300];
      // Starting at -1 makes the comparison below fail if the call leaves the flag unwritten.
      int16_t refresh = -1;
      const int bytes =
          Zelk_Encode(encoder.get(), silence.data(), 320, sizeof(payload), payload, &refresh);
      // Refreshes fall on frames 26, 47 and 68. The flag is expected with suppression off as well,
      // where it only marks the frame and every frame still has bytes.
      const bool refreshes = frame > 5 && (frame - 5) % 21 == 0;
      EXPECT_EQ(refreshes, refresh) << "frame " << frame;
      EXPECT_EQ(dtx == 0 || frame <= 5 || refreshes, bytes > 0) << "frame " << frame;
    }
  }
}

TEST(ZelkTest, PayloadsThatAreNoFrameAreConcealed) {
  const std::vector<int16_t> speech = Minute(32000);
  const Encoder encoder = CreateEncoder(32000);
  const Decoder decoder = CreateDecoder(32000);
  std::vector<uint8_t> payload(1300);
  std::vector<int16_t> output(640);
  int16_t refresh, type;
  for (int length : {1, 4, 1255, 3000, 100000}) {
    SCOPED_TRACE(length);
    double before = 0;
    // Each bad length follows 60 good frames, so concealment has recent speech to continue and the
    // level of the last good frame is the yardstick.
    for (int f = 0; f < 60; ++f) {
      const int bytes =
          Zelk_Encode(encoder.get(), &speech[f * 640], 640, 1300, payload.data(), &refresh);
      ASSERT_EQ(640, Zelk_Decode(decoder.get(), payload.data(), bytes, output.data(), &type));
      before = Level(output);
    }
    const std::vector<uint8_t> bad(length, 0x55);
    ASSERT_EQ(640, Zelk_Decode(decoder.get(), bad.data(), length, output.data(), &type));
    // Both bounds matter: the concealed frame must neither drop out nor burst, so it stays between
    // a quarter and twice the level before it.
    EXPECT_GT(Level(output), before / 4);
    EXPECT_LT(Level(output), before * 2);
  }
  std::fill(output.begin(), output.end(), 1234);
  // A length of 0 is not concealed as a loss: it returns no samples and must leave the output as
  // it was, which the filler value shows.
  EXPECT_EQ(0, Zelk_Decode(decoder.get(), payload.data(), 0, output.data(), &type));
  EXPECT_EQ(640, std::count(output.begin(), output.end(), 1234));
}

// A payload is one frame. One that announces another must not take the place of the next payload.
TEST(ZelkTest, UnfinishedPacketHoldsNothingUp) {
  std::vector<int16_t> noise(640), output(640);
  std::minstd_rand random(1);
  for (int16_t& sample : noise) sample = static_cast<int16_t>(random() % 20000 - 10000);
  auto core = std::make_unique<ZelkCoreEncoderState>();
  ZelkEncoderControl control;
  ZelkEnc_Init(core.get(), &control);
  // 640 samples at 16000 Hz are 40 ms, that is two frames of 20 ms, which the core encoder is
  // driven directly to produce.
  control = {{16000, 16000, 640, 16000, 0, 2, 0, 0}, 1};  // two frames a packet
  uint8_t loud[1300], quiet[1300];
  int16_t refresh, type;
  // Goes in as the room for the payload and comes back as its size.
  int32_t bytes = 1250;
  ASSERT_EQ(kSilkEncOk,
            ZelkEnc_Encode(core.get(), control, noise.data(), 640, loud, &bytes, &refresh));

  const Decoder decoder = CreateDecoder(32000);
  ASSERT_EQ(640, Zelk_Decode(decoder.get(), loud, bytes + 4, output.data(), &type));
  const double loud_level = Level(output);
  // Makes sure the noise was really decoded, as the comparison at the end would mean little
  // against a silent first frame.
  EXPECT_GT(loud_level, 500);
  const std::vector<int16_t> silence(640);
  // The temporary encoder lives until the end of this statement, long enough for the one call.
  const int quiet_bytes =
      Zelk_Encode(CreateEncoder(32000).get(), silence.data(), 640, 1300, quiet, &refresh);
  ASSERT_EQ(640, Zelk_Decode(decoder.get(), quiet, quiet_bytes, output.data(), &type));
  // If the second frame of the loud packet were played in place of this payload, the level would
  // stay near that of the noise.
  EXPECT_LT(Level(output), 0.3 * loud_level);
}

TEST(ZelkTest, WrongCallsAreRefused) {
  ZelkEncoderInstance* encoder = nullptr;
  ZelkDecoderInstance* decoder = nullptr;
  for (int api_Hz : {0, 8000, 48000, -16000}) {
    EXPECT_EQ(-1, Zelk_CreateEncoder(&encoder, api_Hz, 9600, 0));
    EXPECT_EQ(-1, Zelk_CreateDecoder(&decoder, api_Hz));
    EXPECT_EQ(nullptr, encoder);
    EXPECT_EQ(nullptr, decoder);
  }
  // The refusal of mode 4 is also reported on standard output, so the text is captured and
  // compared exactly.
  testing::internal::CaptureStdout();
  EXPECT_EQ(-1, Zelk_CreateEncoder(&encoder, ZelkEncoderConfig{4, 9600, 16000, 0}));
  EXPECT_EQ("Error in setting coding mode! It must be 0, 1, 2 or 3.\n",
            testing::internal::GetCapturedStdout());
  int16_t refresh, type;
  EXPECT_EQ(-1, Zelk_Encode(nullptr, nullptr, 320, 1300, nullptr, &refresh));
  EXPECT_EQ(-1, Zelk_EncoderControl(nullptr, kZelkSetDtx, 1));
  // Decoding without an instance gives 0 samples, not the -1 that the encoder's calls return.
  EXPECT_EQ(0, Zelk_Decode(nullptr, nullptr, 10, nullptr, &type));

  // Settings: id, value, whether it is accepted and whether a frame can be coded with it.
  const struct {
    // A setting can be refused at once, which leaves the encoder usable, or be accepted and make
    // the next Encode fail, as complexity 3 does. Bit rates of -5 and 100000 are accepted and
    // still code a frame.
    int32_t id, value;
    bool accepted, encodes;
  } kCases[] = {{kZelkSetMaxInternalRate, 0, true, true},
                {kZelkSetCoreBitRate, -5, true, true},
                {kZelkSetCoreBitRate, 100000, true, true},
                {kZelkSetComplexity, 1, true, true},
                {kZelkSetComplexity, 3, true, false},
                {kZelkSetLossPercent, 101, true, false},
                {kZelkSetCoreApiRate, 11025, true, false},
                {kZelkSetFirstFrame, 1, true, true},
                {kZelkSetPacketMs, 20, true, true},
                {kZelkSetPacketMs, 40, false, true},
                {kZelkSetEnvelopeOrder, 8, true, true},
                {kZelkSetEnvelopeOrder, 16, false, true},
                {kZelkSetFrameLength, 640, false, true},
                {kZelkSetBandLength, 100000, false, true},
                {kZelkSetSubframeLength, 40, true, true},
                {kZelkSetSubframeLength, -1, false, true},
                {0, 1, false, true},
                {15, 1, false, true}};
  const std::vector<int16_t> speech = Minute(16000);
  for (const auto& row : kCases) {
    SCOPED_TRACE("setting " + std::to_string(row.id) + " to " + std::to_string(row.value));
    // A new encoder for each row keeps one setting from affecting the next.
    const Encoder own = CreateEncoder(16000);
    EXPECT_EQ(row.accepted ? 0 : -1, Zelk_EncoderControl(own.get(), row.id, row.value));
    std::vector<uint8_t> payload(1300, 0xAA);
    const int bytes = Zelk_Encode(own.get(), speech.data(), 320, 1300, payload.data(), &refresh);
    EXPECT_EQ(row.encodes, bytes > 4);
    if (!row.encodes) {
      EXPECT_EQ(-1, bytes);
      // A failed call must not touch the buffer, so all 1300 filler bytes have to survive.
      EXPECT_EQ(1300, std::count(payload.begin(), payload.end(), 0xAA));
    }
  }

  const Encoder own = CreateEncoder(16000);
  uint8_t payload[10] = {};
  // 160 samples are half of the 320 that a frame has at 16000 Hz.
  EXPECT_EQ(-1, Zelk_Encode(own.get(), speech.data(), 160, 1300, payload, &refresh));
  EXPECT_EQ(-1, Zelk_Encode(own.get(), speech.data(), 320, sizeof(payload), payload, &refresh));
  // Covers both refusals above, the short frame and the buffer of 10 bytes: neither may leave a
  // partial payload behind.
  EXPECT_EQ(0, std::count_if(payload, payload + 10, [](uint8_t byte) { return byte != 0; }));
}

}  // namespace
}  // namespace OrvanRTC
