// The decoder, fed with hand-made frames.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <numbers>
#include <vector>

#include "modules/audio_coding/codecs/hvxc/decoder_instance.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "modules/audio_coding/codecs/hvxc/tables.h"
#include "tests/modules/audio_coding/codecs/hvxc/reports_text.h"

namespace OrvanRTC {
namespace {

using Samples = std::vector<int16_t>;
using Payload = std::vector<uint8_t>;

struct FreeDecoder {
  void operator()(HvxcDecoderCell* cell) const { Hvxc_FreeDecoder(cell); }
};
using Decoder = std::unique_ptr<HvxcDecoderCell, FreeDecoder>;

// The cell is wrapped after both calls, and from then on the returned Decoder frees it.
Decoder MakeDecoder(int32_t bit_rate) {
  HvxcDecoderCell* cell = nullptr;
  EXPECT_EQ(0, Hvxc_CreateDecoder(&cell));
  EXPECT_EQ(0, Hvxc_DecoderInit(cell, bit_rate));
  return Decoder(cell);
}

// The payload has 5 bytes at 2000 bit/s and 10 at 4000, since there are 50 frames of 160 samples
// in a second of 8000.
Payload Packed(const HvxcFrameIndices& frame, int32_t bit_rate) {
  Payload payload(bit_rate / 400);
  pack_bits_fixed(frame, bit_rate == 4000 ? kHvxcRate4000 : kHvxcRate2000, payload.data());
  return payload;
}

template <size_t kSize>
int32_t Nearest(const float (&table)[kSize], float value) {
  // Orders table entries by their distance from the value, not by size, so min_element finds the
  // closest one. Of two equally close entries the first wins.
  const auto nearer = [&](float a, float b) { return std::abs(a - value) < std::abs(b - value); };
  return static_cast<int32_t>(std::min_element(table, table + kSize, nearer) - table);
}

// A voiced frame with the given pitch period in samples; the fields not set here stay 0. The index
// counts from a lag of 20, so lag 64, which is 125 Hz at 8000 samples a second, becomes 44. Its
// seven bits allow lags from 20 to 147.
HvxcFrameIndices Vowel(int lag, int vuv = 3) {
  HvxcFrameIndices frame = {};
  frame.vuv = vuv;
  frame.pitch = lag - 20;
  frame.envelope_gain = Nearest(kHvxcTables.envelope_gain_table, 150);
  return frame;
}

// An unvoiced frame, because vuv stays 0. The number varies the noise shapes of the two halves,
// within the 64 that six bits can name: number 1 gives 7 and 10.
HvxcFrameIndices Hiss(int number) {
  HvxcFrameIndices frame = {};
  for (int half = 0; half < 2; ++half) {
    frame.noise.shape[half] = (7 * number + 3 * half) % 64;
    frame.noise.gain[half] = 3;
  }
  return frame;
}

// -1 as the only sample stands for a refused payload.
Samples Decode(const Decoder& decoder, const Payload& payload) {
  int16_t output[kHvxcFrameSamples];
  // Starts at 5 so that the check for 0 proves a write, which is also expected when the payload is
  // refused.
  int16_t type = 5;
  const int32_t samples = Hvxc_Decode(decoder.get(), payload.data(),
                                      static_cast<int16_t>(payload.size()), output, &type);
  EXPECT_EQ(0, type);
  return samples == kHvxcFrameSamples ? Samples(output, output + samples) : Samples{-1};
}

// One decoder handles the whole run, so its state carries over from frame to frame as in a real
// stream. The callback gets the frame's number.
Samples DecodeAll(int32_t bit_rate, int frames, const std::function<HvxcFrameIndices(int)>& frame) {
  const Decoder decoder = MakeDecoder(bit_rate);
  Samples all;
  for (int i = 0; i < frames; ++i) {
    const Samples output = Decode(decoder, Packed(frame(i), bit_rate));
    all.insert(all.end(), output.begin(), output.end());
  }
  return all;
}

// The amplitude at a frequency, over the last half second.
double Amplitude(const Samples& samples, double frequency) {
  // Needs at least 4000 samples. Over that length the DFT bins are 2 Hz apart.
  constexpr int kLength = 4000;
  const int16_t* const end = samples.data() + samples.size() - kLength;
  double real = 0;
  double imaginary = 0;
  for (int n = 0; n < kLength; ++n) {
    // A Hann window with a mean of 1, so a sine on a bin comes back with its own amplitude. It
    // keeps strong harmonics from leaking into readings further away.
    const double window = 1 - std::cos(2 * std::numbers::pi * n / kLength);
    real += window * end[n] * std::cos(2 * std::numbers::pi * frequency * n / 8000);
    imaginary += window * end[n] * std::sin(2 * std::numbers::pi * frequency * n / 8000);
  }
  return 2 * std::hypot(real, imaginary) / kLength;
}

int LargestStep(const Samples& samples) {
  int largest = 0;
  // Leaves out the first ten frames, in which the decoder is still starting up.
  for (size_t i = 1600; i < samples.size(); ++i) {
    largest = std::max(largest, std::abs(samples[i] - samples[i - 1]));
  }
  return largest;
}

TEST(HvxcDecoderTest, SteadyFramesGiveASteadyTone) {
  for (int32_t bit_rate : {2000, 4000}) {
    for (int lag : {25, 40, 64, 101, 147}) {
      // 50 frames last one second, and Amplitude looks at the second half, when the tone has
      // settled.
      const Samples tone = DecodeAll(bit_rate, 50, [&](int) { return Vowel(lag); });
      const double pitch = 8000.0 / lag;
      // Lag 25 means 320 Hz, so harmonics 1 to 6 are checked, up to 1920 Hz. Lag 147 means about
      // 54 Hz, and its first harmonic is skipped.
      for (int harmonic = 1; harmonic * pitch < 2000; ++harmonic) {
        if (harmonic * pitch < 100) continue;  // the output filter takes it away
        const double peak = Amplitude(tone, harmonic * pitch);
        EXPECT_GT(peak, 5) << lag << " " << harmonic;
        // Nothing between the harmonics, and the peaks in their places.
        EXPECT_LT(Amplitude(tone, (harmonic + 0.5) * pitch), 0.03 * peak + 3)
            << lag << " " << harmonic;
        // For a steady sine, 2 Hz is one bin off, where the window's response falls to half. A
        // peak that was really 2 Hz away would read higher here than in its own place, so the
        // limit of 0.8 catches it.
        EXPECT_LT(Amplitude(tone, harmonic * pitch + 2), 0.8 * peak) << lag << " " << harmonic;
        EXPECT_LT(Amplitude(tone, harmonic * pitch - 2), 0.8 * peak) << lag << " " << harmonic;
      }
    }
  }
}

// The weaker the voicing, the more noise stands between the upper harmonics.
TEST(HvxcDecoderTest, VoicingClassesDifferInNoise) {
  // High enough for the first class to pass; it only sets the mark for the next.
  double previous = 1e9;
  for (int vuv : {1, 2, 3}) {
    const Samples tone = DecodeAll(2000, 100, [&](int) { return Vowel(64, vuv); });
    double noise = 0;
    for (int harmonic = 17; harmonic < 21; ++harmonic) {
      // Harmonics of lag 64 lie 125 Hz apart. Offsets from 30 to 95 keep at least 30 Hz from the
      // one below and the one above, so only noise is summed.
      for (int offset = 30; offset < 100; offset += 5) {
        noise += Amplitude(tone, harmonic * 125 + offset);
      }
    }
    EXPECT_LT(noise, 0.9 * previous) << vuv;
    previous = noise;
  }
}

TEST(HvxcDecoderTest, TransitionsLeaveNoSteps) {
  struct Case {
    const char* name;
    std::function<HvxcFrameIndices(int)> frame;
  };
  // The lag alternates between 40 and 80 frame by frame, or glides from 80 to 60 and back within
  // 40 frames. The other two switch between voiced and unvoiced frames, in runs of three or with
  // one vowel frame between two of hiss.
  const Case cases[] = {
      {"lag jumps", [](int i) { return Vowel(i % 2 == 0 ? 40 : 80); }},
      {"lag glides", [](int i) { return Vowel(60 + std::abs(i % 40 - 20)); }},
      {"vowel to hiss and back", [](int i) { return i % 6 < 3 ? Vowel(64) : Hiss(i); }},
      {"single vowel frames", [](int i) { return i % 3 == 0 ? Vowel(80) : Hiss(i); }},
  };
  for (int32_t bit_rate : {2000, 4000}) {
    // The steady vowel sets the scale: its own waveform has steps, and a transition may exceed the
    // largest by a fifth at most.
    const int steady = LargestStep(DecodeAll(bit_rate, 100, [](int) { return Vowel(80); }));
    for (const Case& c : cases) {
      EXPECT_LT(LargestStep(DecodeAll(bit_rate, 200, c.frame)), 1.2 * steady) << c.name;
    }
  }
}

// A hum through gliding formants has no clicks at the frames' borders.
TEST(HvxcPostfilterTest, FramesJoinSmoothly) {
  // The filter's memory is kept across all 50 frames, which is what lets them join.
  HvxcPostfilter filter = {};
  std::vector<float> output;
  for (int frame = 0; frame < 50; ++frame) {
    HvxcPostfilterSegment segments[8];
    for (int s = 0; s < 8; ++s) {
      // The count 8 * frame + s runs on over the border, so the formants glide evenly through it.
      // The hum's phase below goes on in the same way, and any break must come from the filter.
      const float glide = std::sin(0.1f * static_cast<float>(8 * frame + s));
      const float a[kHvxcOrder] = {-1.7f + 0.1f * glide, 0.9f};
      segments[s] = MakePostfilterSegment(a, -0.3f, 0.4f, 0.9f);
    }
    float samples[kHvxcFrameSamples];
    for (int n = 0; n < kHvxcFrameSamples; ++n) {
      samples[n] = 5000 * std::sin(0.1f * static_cast<float>(160 * frame + n));
    }
    RunPostfilter(segments, 8, 40, &filter, samples);
    output.insert(output.end(), samples, samples + kHvxcFrameSamples);
  }
  double at_borders = 0;
  double inside = 0;
  for (size_t n = 1600; n < output.size(); ++n) {
    // The second difference is small on a smooth curve and jumps at a click.
    const double bend = std::abs(output[n] - 2 * output[n - 1] + output[n - 2]);
    // The difference spans samples n - 2 to n, so it crosses a border just when n is the first or
    // second sample of a frame.
    double& largest = n % 160 < 2 ? at_borders : inside;
    largest = std::max(largest, bend);
  }
  EXPECT_LT(at_borders, 1.5 * inside);
}

TEST(HvxcDecoderTest, BadPayloadsChangeNothing) {
  ReportsText reports;
  const Payload good = Packed(Vowel(64), 4000);
  Payload longest = good;
  // 60 bytes are still accepted. The decoder must use the first ten and ignore the 0xff bytes
  // after them.
  longest.resize(60, 0xff);
  Payload too_long = good;
  too_long.resize(61);
  const Decoder decoder = MakeDecoder(4000);
  const Decoder untouched = MakeDecoder(4000);
  for (int i = 0; i < 5; ++i) {
    // Five bytes are half a frame at 4000 bit/s, so this decoder refuses them.
    EXPECT_EQ(Samples{-1}, Decode(decoder, {good.begin(), good.begin() + 5}));
    EXPECT_NE(std::string::npos, reports.Take().find("DecHvxcFrame: error reading bit stream"));
    EXPECT_EQ(Samples{-1}, Decode(decoder, too_long));
    EXPECT_EQ(Samples{-1}, Decode(decoder, {}));
    // The other decoder never saw the refused payloads. Equal output in every round shows that
    // they left no trace in the state.
    EXPECT_EQ(Decode(untouched, good), Decode(decoder, longest));
  }
}

TEST(HvxcDecoderTest, FirstHalfOfAFrameIsABaseFrame) {
  const Decoder whole = MakeDecoder(2000);
  const Decoder half = MakeDecoder(8000);  // unknown rates mean 2000
  const Decoder other = MakeDecoder(4000);
  bool same = true;
  for (int i = 0; i < 20; ++i) {
    const Payload frame = Packed(i % 7 < 4 ? Vowel(50 + i) : Hiss(i), 4000);
    // Gets all ten bytes but runs at 2000 bit/s, so the second half must have no effect.
    const Samples output = Decode(whole, frame);
    EXPECT_EQ(output, Decode(half, {frame.begin(), frame.begin() + 5}));
    // The decoder call stands left of && so that it runs for every frame. The other way round, it
    // would be skipped after the first difference and the decoder would fall behind.
    same = Decode(other, frame) == output && same;
  }
  // At 4000 bit/s the second half has to matter in at least one frame.
  EXPECT_FALSE(same);
}

TEST(HvxcDecoderTest, RefusesWhatItCannotDo) {
  HvxcDecoderCell empty = {nullptr};
  int16_t samples[kHvxcFrameSamples];
  int16_t type = 0;
  const uint8_t payload[10] = {};
  // Both a null cell and a cell without an instance have to be refused.
  for (HvxcDecoderCell* cell : {static_cast<HvxcDecoderCell*>(nullptr), &empty}) {
    EXPECT_EQ(-1, Hvxc_DecoderInit(cell, 2000));
    EXPECT_EQ(-1, Hvxc_Decode(cell, payload, 5, samples, &type));
  }
  EXPECT_EQ(0, Hvxc_FreeDecoder(nullptr));

  HvxcDecoderCell* cell = nullptr;
  ASSERT_EQ(0, Hvxc_CreateDecoder(&cell));
  const Decoder decoder(cell);
  EXPECT_EQ(-1, Hvxc_Decode(cell, payload, 5, samples, &type));  // not initialised

  struct Case {
    const char* name;
    HvxcDecoderConfig config;
    uint8_t header;
    int32_t expected;
  };
  // Each case initialises the same instance again. A header for 4000 bit/s is accepted with a rate
  // of 2000, which uses just the base layer of the stream.
  const Case cases[] = {
      {"2000 bit/s", {8000, 2000, 0, 1}, 0x00, 0},
      {"4000 bit/s", {8000, 4000, 0, 1}, 0x20, 0},
      {"base layer of 4000 bit/s", {8000, 2000, 0, 1}, 0x20, 0},
      {"variable rate", {8000, 2000, 0, 1}, 0x80, -1},
      {"3700 bit/s", {8000, 3700, 0, 1}, 0x40, -1},
      {"no data", {8000, 2000, 0, 1}, 0x60, -1},
      {"extension", {8000, 2000, 0, 1}, 0x10, -1},
      {"short delay", {8000, 2000, 0, 0}, 0x00, -1},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(c.expected, DecHvxcInit(cell->instance, c.config, c.header)) << c.name;
  }
}

TEST(HvxcDecoderTest, SpeedAndPitchAreIndependent) {
  struct Case {
    float speed, pitch_factor;
    // A call may give no frame or several: at speed 2 every second call gives none, and at 0.5
    // most give two.
    std::vector<int32_t> counts;  // output frames of the first calls
    double pitch;
  };
  // The last number is the expected pitch, 125 Hz for lag 64 times the pitch factor: 1.6 gives 200
  // and 0.8 gives 100. Speed must not change it.
  const Case cases[] = {
      {1.0f, 1.0f, {1, 1, 1, 1}, 125}, {0.5f, 1.0f, {1, 2, 2, 2}, 125},
      {2.0f, 1.0f, {1, 0, 1, 0}, 125}, {0.1f, 1.0f, {1, 4, 5, 5}, 125},
      {1.0f, 1.6f, {1, 1, 1, 1}, 200}, {0.7f, 0.8f, {1, 1, 1, 2}, 100},
  };
  ReportsText reports;
  const Payload payload = Packed(Vowel(64), 2000);
  for (const Case& c : cases) {
    const Decoder decoder = MakeDecoder(2000);
    Samples tone;
    for (int i = 0; i < 120; ++i) {
      int16_t output[kHvxcMaxOutputFrames * kHvxcFrameSamples];
      int32_t bits = 0;
      int32_t samples = 0;
      ASSERT_EQ(0, DecHvxcFrame(decoder->instance, payload.data(), 5, output, &bits, &samples,
                                c.speed, c.pitch_factor));
      EXPECT_EQ(40, bits);
      if (i < 4) {
        EXPECT_EQ(kHvxcFrameSamples * c.counts[i], samples) << c.speed << " " << i;
      }
      tone.insert(tone.end(), output, output + samples);
    }
    // Speeds below 0.2 count as 0.2, so 0.1 gives about 600 frames from 120 instead of 1200. That
    // case alone must bring the warning.
    EXPECT_NEAR(120 / std::max(c.speed, 0.2f), tone.size() / kHvxcFrameSamples, 5) << c.speed;
    // The third harmonic must stand out from a point 4 Hz higher, two bins away, where a steady
    // sine reads almost nothing.
    EXPECT_GT(Amplitude(tone, 3 * c.pitch), 5 * Amplitude(tone, 3 * c.pitch + 4)) << c.speed;
    const bool warned = reports.Take().find("speedFact below 0.2") != std::string::npos;
    EXPECT_EQ(c.speed < 0.2f, warned);
  }
}

// With every frame bad, the last good one goes on.
TEST(HvxcDecoderTest, BadFramesRepeatTheLastOne) {
  const Decoder decoder = MakeDecoder(2000);
  Samples tone;
  for (int i = 0; i < 60; ++i) {
    // From the tenth frame on, every frame is treated as bad, although its payload is well formed.
    if (i == 10) decoder->instance->core->error_test_share = 100;
    const Samples output = Decode(decoder, Packed(i < 10 ? Vowel(64) : Vowel(100), 2000));
    tone.insert(tone.end(), output.begin(), output.end());
  }
  // 250 Hz is the second harmonic of the repeated lag 64, and 240 Hz the third of lag 100, which
  // the bad frames carry. If those were decoded after all, 240 Hz would be the strong one.
  EXPECT_GT(Amplitude(tone, 250), 20 * Amplitude(tone, 240));
}

}  // namespace
}  // namespace OrvanRTC
