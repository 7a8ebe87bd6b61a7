/*
 * Feeds packets made by CraftPacket to the SILK decoder and checks status, output length, energy
 * and the state left behind. Most tests go through the Decoder helper, which calls the decoder for
 * one frame at a time and keeps its control structure between calls. That structure and the state
 * carry everything from one frame to the next, so the order of the Decode calls matters within
 * each test. The last test uses the instance interface of silk.h instead, which takes one payload
 * for each frame.
 */
#include "modules/audio_coding/codecs/silk/decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "crafted_packet.h"
#include "modules/audio_coding/codecs/silk/silk.h"

namespace OrvanRTC {
namespace {

struct Decoder {
  explicit Decoder(int api_Hz = 16000) {
    SilkDec_Init(state.get());
    control.api_Hz = api_Hz;
  }
  int Decode(const std::vector<uint8_t>& payload, bool lost = false) {
    // Room for 20 ms at 48 kHz, the highest output rate. The vector is cut to the reported number
    // of samples below, so its size tells what the decoder delivered.
    output.assign(960, 0);
    int16_t samples = 0;
    const int status = SilkDec_Decode(state.get(), &control, lost, payload.data(),
                                      static_cast<int>(payload.size()), output.data(), &samples);
    output.resize(samples);
    return status;
  }
  double Energy() const {
    double energy = 0;
    for (const double x : output) energy += x * x;
    return energy;
  }

  std::unique_ptr<SilkDecoderState> state = std::make_unique<SilkDecoderState>();
  SilkDecoderControl control{};
  std::vector<int16_t> output;
};

TEST(SilkDecoderTest, FramesOfOnePacketTakeOneCallEach) {
  Decoder decoder;
  const CraftedFrame more{.termination = 1};
  const CraftedFrame last;
  EXPECT_EQ(kSilkDecOk, decoder.Decode(CraftPacket(16, {last})));
  EXPECT_EQ(1, decoder.control.frames_per_packet);

  const std::vector<uint8_t> packet = CraftPacket(16, {more, last});
  EXPECT_EQ(kSilkDecOk, decoder.Decode(packet));
  EXPECT_EQ(1, decoder.control.more_frames);
  EXPECT_EQ(1, decoder.control.frames_per_packet);
  // The second frame comes from the packet the decoder still holds, so no payload is needed. The
  // number of frames per packet is known only now, which is why it was still 1 after the first
  // call.
  EXPECT_EQ(kSilkDecOk, decoder.Decode({}));
  EXPECT_EQ(0, decoder.control.more_frames);
  EXPECT_EQ(2, decoder.control.frames_per_packet);

  // Five at most, and none without bytes.
  EXPECT_EQ(kSilkDecOk, decoder.Decode(CraftPacket(16, {more})));
  // The frame announced another, but the packet has no bytes left for it.
  EXPECT_EQ(0, decoder.control.more_frames);
  const std::vector<uint8_t> long_packet = CraftPacket(16, std::vector<CraftedFrame>(6, more));
  for (int frame = 1; frame <= 5; ++frame) {
    EXPECT_EQ(kSilkDecOk, decoder.Decode(long_packet));
    // The packet holds six frames; after the fifth the decoder reports that nothing is left, so
    // the sixth is never asked for.
    EXPECT_EQ(frame < 5, decoder.control.more_frames);
  }
}

TEST(SilkDecoderTest, BadPayloadsAreConcealedAtTheOldRate) {
  std::vector<uint8_t> damaged = CraftPacket(12, {CraftedFrame{}});
  damaged.resize(damaged.size() / 2);
  std::vector<uint8_t> escapes(200, 0);
  {
    // A block that asks for more LSB levels than any encoder writes.
    SilkRangeCoder rc;
    SilkRc_EncInit(&rc);
    // The symbols must follow in the order in which the decoder reads them, each with the table it
    // will use, or it would stop at some other point than the pulse counts. Symbol 2 chooses 16
    // kHz, which the spectrum codebook below has to match.
    SilkRc_Encode(&rc, 2, kSilkSamplingRateCdf);
    SilkRc_Encode(&rc, 2, kSilkTypeOffsetCdf);
    SilkRc_Encode(&rc, 40, kSilkTables.gain_cdf[1]);
    for (int k = 0; k < 3; ++k) SilkRc_Encode(&rc, 4, kSilkTables.delta_gain_cdf);
    const SilkNlsfCodebook codebook = GetSilkNlsfCodebook(kSilkTables, 16, kSilkUnvoiced);
    for (int s = 0; s < codebook.stages; ++s) SilkRc_Encode(&rc, 0, codebook.cdfs[s]);
    SilkRc_Encode(&rc, 4, kSilkNlsfInterpolationCdf);
    SilkRc_Encode(&rc, 0, kSilkSeedCdf);
    SilkRc_Encode(&rc, 4, kSilkRateLevelCdf[1]);
    // The first count is coded with the table of rate level 4; after an escape the count is read
    // again from table 9, so this one block escapes 61 times in a row.
    SilkRc_Encode(&rc, kSilkPulseEscape, kSilkTables.pulse_count_cdf[4]);
    for (int n = 0; n < 60; ++n)
      SilkRc_Encode(&rc, kSilkPulseEscape, kSilkTables.pulse_count_cdf[9]);
    SilkRc_EncFinish(&rc);
    std::copy_n(rc.buffer, escapes.size(), escapes.begin());
  }
  const struct {
    const char* name;
    std::vector<uint8_t> payload;
    int status;
  } kCases[] = {{"cut short, announces 12 kHz", damaged, kSilkDecPayloadError},
                {"empty", {}, kSilkDecPayloadError},
                {"too many LSB levels", escapes, kSilkDecPayloadError},
                {"1025 bytes", std::vector<uint8_t>(1025, 0x55), kSilkDecPayloadTooLarge},
                {"3000 bytes", std::vector<uint8_t>(3000, 0x55), kSilkDecPayloadTooLarge}};
  const std::vector<uint8_t> good = CraftPacket(16, {CraftedFrame{}});
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.name);
    Decoder decoder;
    // Gives the concealment a signal to continue; without it there would be no energy to compare
    // with.
    for (int f = 0; f < 3; ++f) ASSERT_EQ(kSilkDecOk, decoder.Decode(good));
    const double before = decoder.Energy();
    ASSERT_GT(before, 0);
    EXPECT_EQ(row.status, decoder.Decode(row.payload));
    // The first payload announces 12 kHz, but a refused packet must not change the rate of the
    // running decoder.
    EXPECT_EQ(16, decoder.state->fs_kHz);
    EXPECT_EQ(1, decoder.state->loss_count);
    EXPECT_EQ(320u, decoder.output.size());
    // The replacement may be quieter than the last good frame by 30 dB at most, so plain silence
    // fails.
    EXPECT_GT(decoder.Energy(), before / 1000);
    EXPECT_EQ(kSilkDecOk, decoder.Decode(good));
    EXPECT_EQ(0, decoder.state->loss_count);
  }
}

TEST(SilkDecoderTest, DeliversAnyApiRate) {
  for (int fs_kHz : {8, 12, 16, 24}) {
    const std::vector<uint8_t> packet = CraftPacket(fs_kHz, {CraftedFrame{}});
    for (int api_Hz : {8000, 12000, 16000, 22050, 24000, 32000, 44100, 48000}) {
      Decoder decoder(api_Hz);
      EXPECT_EQ(kSilkDecOk, decoder.Decode(packet));
      // A frame lasts 20 ms, a fiftieth of a second: 22050 Hz gives 441 samples and 44100 Hz gives
      // 882.
      EXPECT_EQ(static_cast<size_t>(api_Hz / 50), decoder.output.size());
      EXPECT_EQ(api_Hz / 50, decoder.control.frame_size);
    }
    // One step outside the accepted range on either side.
    for (int api_Hz : {7999, 48001}) {
      Decoder decoder(api_Hz);
      EXPECT_EQ(kSilkDecIllegalApiRate, decoder.Decode(packet));
      // The frame has been counted although its output was refused.
      EXPECT_EQ(1, decoder.state->frames_in_packet);
    }
  }
}

TEST(SilkDecoderTest, RedundancyOffsetFollowsSpeechFrames) {
  Decoder decoder;
  const struct {
    // An announcement counts only in a frame with speech, so the first step leaves 0 and the last
    // keeps 2. An offset outlasts ten speech frames without a new announcement; the five pauses
    // after them don't count, and the eleventh speech frame clears it.
    int termination, vad_flag, repeats, offset;
  } kSteps[] = {{2, 0, 1, 0}, {2, 1, 1, 1}, {0, 1, 10, 1}, {0, 0, 5, 1},
                {0, 1, 1, 0}, {3, 1, 1, 2}, {2, 0, 1, 2}};
  for (const auto& step : kSteps) {
    for (int n = 0; n < step.repeats; ++n) {
      decoder.Decode(CraftPacket(
          16, {CraftedFrame{.vad_flag = step.vad_flag, .termination = step.termination}}));
    }
    EXPECT_EQ(step.offset, decoder.control.redundancy_offset) << &step - kSteps;
  }
}

// The longest lags reach to the beginning of the output history, at 12 kHz even behind it.
TEST(SilkDecoderTest, LongestLagsStayWithinTheState) {
  std::mt19937 random(1);
  Decoder decoder;
  for (int f = 0; f < 2000; ++f) {
    static constexpr int kRates[] = {8, 12, 16, 24};
    // The rate changes every 25 frames, so long lags also meet a history that was just reset or
    // converted for another rate.
    const int rate = f / 25 % 4;
    const int fs_kHz = kRates[rate];
    const bool lost = random() % 10 == 0;
    std::vector<uint8_t> packet = CraftPacket(
        fs_kHz, {CraftedFrame{.signal_type = static_cast<int>(random() % 3 == 0),
                              .gain_index = static_cast<int>(random() % 50),
                              .lag_index = 16 * fs_kHz - static_cast<int>(random() % 20),
                              .contour_index = fs_kHz == 8 ? 0 : 33,
                              .ltp_index = static_cast<int>(random() % 40),
                              .vad_flag = static_cast<int>(random() % 2)}});
    // About one packet in twenty gets a single flipped bit, which can turn any symbol after it
    // into another.
    if (random() % 20 == 0) packet[random() % packet.size()] ^= 1 << random() % 8;
    // A damaged packet may announce further frames. The decoder would then go on with that packet
    // and ignore the next one made here.
    decoder.state->more_frames = 0;
    decoder.Decode(packet, lost);
    // The length has to hold for good, damaged and lost frames alike, so the status is not looked
    // at.
    ASSERT_EQ(320u, decoder.output.size()) << f;
  }
}

// The jitter buffer hands over one frame a payload. Should a damaged one announce more, the next
// must still be read.
TEST(SilkDecoderTest, AnnouncedFramesDoNotSwallowTheNextPayload) {
  const std::vector<uint8_t> voiced = CraftPacket(16, {CraftedFrame{}});
  std::vector<uint8_t> announces = CraftPacket(16, {CraftedFrame{.termination = 1}});
  // The added bytes make room for the announced frame; without them the decoder would drop the
  // announcement for lack of data.
  announces.resize(announces.size() + 20);
  std::vector<int16_t> outputs[2];
  // The second run is the reference: both first payloads carry the same sound and differ in the
  // announcement, so the frames decoded next must be equal.
  for (int run = 0; run < 2; ++run) {
    SilkDecoderInstance* decoder = nullptr;
    ASSERT_EQ(0, Silk_CreateDecoder(&decoder, 16000));
    int16_t output[960];
    int16_t speech_type = -1;
    const std::vector<uint8_t>& first = run == 0 ? announces : voiced;
    EXPECT_EQ(320, Silk_Decode(decoder, first.data(), first.size(), output, &speech_type));
    EXPECT_EQ(0, speech_type);
    EXPECT_EQ(320, Silk_Decode(decoder, voiced.data(), voiced.size(), output, &speech_type));
    outputs[run].assign(output, output + 320);
    // 40000 and -25536 are the same 16-bit pattern. Both must be refused before anything is read,
    // as the buffer is far shorter.
    EXPECT_EQ(-1, Silk_Decode(decoder, voiced.data(), 40000, output, &speech_type));
    EXPECT_EQ(-1, Silk_Decode(decoder, voiced.data(), -25536, output, &speech_type));
    // Seven lost frames are asked for, yet one frame of 320 samples is what comes back.
    EXPECT_EQ(320, Silk_DecodePlc(decoder, output, 7));
    Silk_Free(decoder);
  }
  EXPECT_EQ(outputs[1], outputs[0]);
}

}  // namespace
}  // namespace OrvanRTC
