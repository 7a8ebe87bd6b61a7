// Whole encoder runs: what arrives at the decoder, at which size, and when.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/silk/silk.h"
#include "tests/modules/audio_coding/codecs/silk/encoder_fixture.h"

namespace OrvanRTC {
namespace {

// Every second sample of a smoothed signal.
std::vector<int16_t> At8kHz(const std::vector<int16_t>& speech) {
  std::vector<int16_t> half;
  // The weights 1, 4, 6, 4, 1 add up to 16, so the level stays, and they cancel the highest
  // frequency, which would otherwise fold back when every other sample is dropped. Two neighbours
  // are needed on each side, hence the bounds.
  for (size_t i = 2; i + 2 < speech.size(); i += 2) {
    half.push_back(static_cast<int16_t>(
        (speech[i - 2] + 4 * speech[i - 1] + 6 * speech[i] + 4 * speech[i + 1] + speech[i + 2]) /
        16));
  }
  return half;
}

double Energy(const int16_t* x, int n) {
  double sum = 0;
  // Summed in double, because the squares of a few loud samples already exceed 32 bits.
  for (int i = 0; i < n; ++i) sum += static_cast<double>(x[i]) * x[i];
  return sum;
}

// The quantiser runs the decoder's prediction; one wrong bit anywhere parts the two for good.
TEST(SilkEncoderTest, DecoderRebuildsWhatTheQuantiserHeard) {
  for (int fs_kHz : {8, 12, 16}) {
    for (int complexity : {0, 1, 2}) {
      SCOPED_TRACE(std::to_string(fs_kHz) + " kHz, complexity " + std::to_string(complexity));
      Encoder encoder(16000, 1000 * fs_kHz);
      // The internal rate is capped here and the bit rate chosen to go with it; the check on the
      // decoder's rate below proves that the encoder really ran at fs_kHz.
      encoder.control.max_internal_Hz = 1000 * fs_kHz;
      encoder.control.complexity = complexity;
      Decoder decoder;
      for (size_t at = 0; at + 320 <= Minute().size(); at += 320) {
        decoder.Decode(encoder.Encode(&Minute()[at], 320));
        ASSERT_EQ(kSilkDecOk, decoder.status) << "at sample " << at;
        ASSERT_EQ(fs_kHz, decoder.state->fs_kHz);
        // Compared sample by sample and after every frame, so that the first difference is
        // reported and not a later consequence of it.
        ASSERT_TRUE(std::equal(encoder.state->nsq.output, encoder.state->nsq.output + 20 * fs_kHz,
                               decoder.state->output))
            << "at sample " << at;
      }
    }
  }
}

// Sizes, first bytes and delay of the codec's two rows.
TEST(SilkEncoderTest, SpeechArrivesAtItsSizeAndDelay) {
  const struct {
    int rate;
    std::vector<int16_t> speech;
    int lowest_first_byte, highest_first_byte;
    // The bit rate equals the sampling rate, so 16000 bit/s make 16000 / 50 / 8 = 40 bytes a frame
    // and 8000 bit/s make 20.
    double bytes;
  } kCases[] = {{16000, Minute(), 0x7C, 0xBB, 40}, {8000, At8kHz(Minute()), 0x00, 0x3E, 20}};
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.rate);
    SilkEncoderInstance* encoder = nullptr;
    SilkDecoderInstance* decoder = nullptr;
    ASSERT_EQ(0, Silk_CreateEncoder(&encoder, row.rate, row.rate));
    ASSERT_EQ(0, Silk_CreateDecoder(&decoder, row.rate));
    const int frame = row.rate / 50;
    const size_t frames = row.speech.size() / frame;
    std::vector<int16_t> output(frames * frame);
    size_t bytes = 0;
    for (size_t f = 0; f < frames; ++f) {
      uint8_t payload[2048];
      int32_t primary = 0;
      int16_t type = -1;
      const int size =
          Silk_Encode(encoder, &row.speech[f * frame], frame, sizeof(payload), &primary, payload);
      ASSERT_GT(size, 0);
      // Without redundancy the whole payload belongs to the current frame.
      ASSERT_EQ(size, primary);
      // The internal sampling rate is the first symbol of a packet, so the first byte shows which
      // one was chosen.
      ASSERT_GE(payload[0], row.lowest_first_byte);
      ASSERT_LE(payload[0], row.highest_first_byte);
      ASSERT_EQ(frame, Silk_Decode(decoder, payload, size, &output[f * frame], &type));
      bytes += size;
    }
    Silk_Free(encoder);
    Silk_Free(decoder);
    EXPECT_NEAR(row.bytes, static_cast<double>(bytes) / frames, row.bytes / 3);

    int best_delay = -1;
    double best = 0;
    // Finds the delay by trying each shift below one frame and keeping the one where input and
    // output agree best. The inner loop ends one frame early, so that i + delay stays inside the
    // output.
    for (int delay = 0; delay < frame; ++delay) {
      double correlation = 0;
      for (size_t i = 0; i + frame < output.size(); ++i) {
        correlation += static_cast<double>(row.speech[i]) * output[i + delay];
      }
      if (correlation > best) {
        best = correlation;
        best_delay = delay;
      }
    }
    // 5 ms: 80 samples at 16 kHz, 40 at 8 kHz.
    EXPECT_NEAR(row.rate / 200, best_delay, 4);
    // Dividing by the root of both energies makes 1 a perfect match, whatever the level.
    EXPECT_GT(best, 0.8 * std::sqrt(Energy(row.speech.data(), static_cast<int>(output.size())) *
                                    Energy(output.data(), static_cast<int>(output.size()))));
  }
}

// Rare spectra must not make the synthesis explode.
TEST(SilkEncoderTest, NoFrameGainsEnergy) {
  constexpr int kFrames = 200;
  // At 16 kHz the square waves have periods of 80 and 4 samples, 200 Hz and 4 kHz. The clicks come
  // every 3203 samples, ten frames and 3 samples, so they fall on a new place in the frame each
  // time.
  const struct {
    const char* name;
    int16_t (*sample)(int);
  } kSignals[] = {
      {"silence", [](int) -> int16_t { return 0; }},
      {"square wave", [](int i) -> int16_t { return i / 40 % 2 == 0 ? 32767 : -32768; }},
      {"fast square wave", [](int i) -> int16_t { return i / 2 % 2 == 0 ? 32767 : -32768; }},
      {"clicks", [](int i) -> int16_t { return i % 3203 == 0 ? 32767 : 0; }},
      {"square wave with pauses", [](int i) -> int16_t {
         // Silence and a tone with a period of 46 samples take turns every 4800 samples, 300 ms.
         return i / 4800 % 2 == 0 ? 0 : i / 23 % 2 == 0 ? 32767 : -32768;
       }}};
  for (const auto& signal : kSignals) {
    for (int complexity : {0, 2}) {
      SCOPED_TRACE(std::string(signal.name) + ", complexity " + std::to_string(complexity));
      std::vector<int16_t> input(kFrames * 320);
      for (size_t i = 0; i < input.size(); ++i) input[i] = signal.sample(static_cast<int>(i));
      Encoder encoder;
      encoder.control.complexity = complexity;
      Decoder decoder;
      double before = 0;
      double around = 0;
      for (int f = 0; f < kFrames; ++f) {
        const std::vector<int16_t> output = decoder.Decode(encoder.Encode(&input[f * 320], 320));
        // The output is 5 ms late, and its level falls by 16 dB a frame, to a few steps.
        const double now = Energy(&input[f * 320], 320);
        // Input of the previous frame counts because of the delay. Dividing by 40 is the fall of
        // 16 dB, and the floor allows a mean square of 50, about 7 steps. After a loud frame, the
        // first silent one may thus still be as loud, the second a fortieth of it.
        around = std::max({now, before, around / 40, 320.0 * 50});
        before = now;
        ASSERT_LE(Energy(output.data(), 320), 2 * around) << "frame " << f;
      }
    }
  }
}

// Speech whose target rate steps down and up again.
TEST(SilkEncoderTest, InternalRateFollowsTheTargetRateInPauses) {
  Encoder encoder;
  Decoder decoder;
  std::vector<int> rates;
  int before = 0;
  for (int frame = 0; frame < 9000; ++frame) {
    // 20 s at the first rate, 80 s at the low one and 80 s at the high one, long enough for
    // several pauses in each.
    encoder.control.bit_rate = frame < 1000 ? 16000 : frame < 5000 ? 9000 : 20000;
    const std::vector<int16_t> output =
        decoder.Decode(encoder.Encode(&Minute()[frame % 2999 * 320], 320));
    ASSERT_EQ(kSilkDecOk, decoder.status);
    ASSERT_EQ(320u, output.size());
    const int fs_kHz = encoder.state->fs_kHz;
    // Notes changes only, so the list ends up as the path taken. The first frame counts as a
    // change from silence.
    if (rates.empty() || rates.back() != fs_kHz) {
      rates.push_back(fs_kHz);
      EXPECT_LT(std::abs(output[0] - before), 200) << "a step at frame " << frame;
    }
    before = output.back();
  }
  // The rate moves one step at a time and passes through 12 kHz both ways.
  EXPECT_EQ((std::vector<int>{16, 12, 8, 12, 16}), rates);
}

// The signal that waits in the encoder must be at the new rate as well. To the encoder, a lasting
// tone is background, in which it may switch.
TEST(SilkEncoderTest, BufferedSignalKeepsItsPitchWhenTheInternalRateChanges) {
  constexpr double kAmplitude = 2000;
  // The value is in Hz, a period of 40 samples at the input rate.
  constexpr double kHz = 400;
  Encoder encoder;
  std::vector<int> rates{16};
  for (int frame = 0; frame < 6000; ++frame) {
    int16_t tone[320];
    for (int i = 0; i < 320; ++i) {
      tone[i] =
          static_cast<int16_t>(kAmplitude * std::sin(2 * M_PI * kHz * (320 * frame + i) / 16000));
    }
    encoder.control.bit_rate = frame < 1000 ? 16000 : frame < 5000 ? 9000 : 20000;
    encoder.Encode(tone, 320);
    const int fs_kHz = encoder.state->fs_kHz;
    if (rates.back() == fs_kHz) continue;
    rates.push_back(fs_kHz);
    // The frame coded last stands first; its first 5 ms are what was carried over.
    const float* x = encoder.state->analysis;
    double bend = 0;
    for (int i = 1; i < 4 * fs_kHz; ++i) {
      // The second difference of a sine with amplitude A and step w peaks near A * w * w. At 12
      // kHz that is 2000 * 0.209 * 0.209 = 88, but samples left at 16 kHz would give 49, so a
      // buffer that was not converted shows.
      bend = std::max(bend, std::abs(static_cast<double>(x[i + 1]) - 2 * x[i] + x[i - 1]));
    }
    const double w = 2 * M_PI * kHz / (1000 * fs_kHz);
    EXPECT_NEAR(kAmplitude * w * w, bend, 0.15 * kAmplitude * w * w) << fs_kHz << " kHz";
  }
  EXPECT_EQ((std::vector<int>{16, 12, 8, 12, 16}), rates);
}

}  // namespace
}  // namespace OrvanRTC
