/*
 * Sends speech and synthetic chords through the encoder and decoder and measures what comes back,
 * then tries rates, lengths and payloads that the codec must turn down or conceal. Instances come
 * from MakeEncoder and MakeDecoder, already set to a bit rate and owned by smart pointers. Encode
 * and Decode each keep one instance for a whole signal, because its state runs from frame to
 * frame. SignalToNoise then compares input and output with the codec's delay taken out, while
 * ControlValue looks into the coded bytes themselves.
 */
#include "g7221c/g7221c.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <set>
#include <vector>

#include "common_audio/resampler/push_resampler.h"
#include "g7221c/bit_stream.h"
#include "g7221c/code_tables.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// The pointer type picks the overload, so one deleter serves both kinds of instance. A unique_ptr
// doesn't call it for null.
struct Free {
  void operator()(G7221CEncoderInstance* encoder) const { G7221C_FreeEncoder(encoder); }
  void operator()(G7221CDecoderInstance* decoder) const { G7221C_FreeDecoder(decoder); }
};
using Encoder = std::unique_ptr<G7221CEncoderInstance, Free>;
using Decoder = std::unique_ptr<G7221CDecoderInstance, Free>;
using Samples = std::vector<int16_t>;
using Bytes = std::vector<uint8_t>;

// EXPECT rather than ASSERT, because ASSERT can't be used in a function that returns a value.
// Ownership passes to the smart pointer on return.
Encoder MakeEncoder(int bit_rate) {
  G7221CEncoderInstance* encoder = nullptr;
  EXPECT_EQ(0, G7221C_CreateEncoder(&encoder));
  EXPECT_EQ(0, G7221C_EncoderInit(encoder, bit_rate));
  return Encoder(encoder);
}

Decoder MakeDecoder(int bit_rate) {
  G7221CDecoderInstance* decoder = nullptr;
  EXPECT_EQ(0, G7221C_CreateDecoder(&decoder));
  // A successful start returns half the bytes of a frame: 60 at 48000, where a frame has 120.
  EXPECT_EQ(bit_rate / 800, G7221C_DecoderInit(decoder, bit_rate));
  return Decoder(decoder);
}

// Blocks of 160 samples become 320, and one resampler runs through them so that they join without
// seams. A rest shorter than 160 stays silent. Resampling adds nothing above the band of the
// recording, which is why Music is needed for the upper regions.
Samples Speech(int seconds) {
  const Samples narrow = RecordedSpeech("en", seconds);
  Samples wide(2 * narrow.size());
  PushResampler resampler;
  EXPECT_EQ(0, resampler.InitializeIfNeeded(kRecordedSpeechRateHz, 32000, 1));
  for (size_t at = 0; at + 160 <= narrow.size(); at += 160) {
    resampler.Resample(&narrow[at], 160, &wide[2 * at], 320);
  }
  return wide;
}

// Plucked chords with overtones up to the end of the band.
Samples Music(int seconds) {
  Samples music(32000 * seconds);
  for (size_t i = 0; i < music.size(); ++i) {
    // A new chord starts every 16000 samples, which is half a second.
    const double since_chord = static_cast<double>(i % 16000) / 32000;
    double sum = 0;
    for (double note : {220.0, 277.2, 329.6}) {
      // Chords climb through five pitches and start over: the third has the factor 1 + 2/8, so 220
      // Hz becomes 275 Hz.
      note *= 1 + static_cast<double>(i / 16000 % 5) / 8;
      for (int overtone = 1; overtone * note < 13000; ++overtone) {
        sum += std::exp(-since_chord * (2 + overtone)) / overtone *
               std::sin(2 * M_PI * overtone * note * static_cast<double>(i) / 32000);
      }
    }
    // Overtones that fall off as 1/n add up to less than 2 for a note, so three notes stay below
    // 24000 and the cast can't overflow.
    music[i] = static_cast<int16_t>(4000 * sum);
  }
  return music;
}

Bytes Encode(const Samples& samples, int bit_rate) {
  const Encoder encoder = MakeEncoder(bit_rate);
  Bytes bytes;
  // Samples beyond the last whole frame of 640 are dropped.
  for (size_t at = 0; at + 640 <= samples.size(); at += 640) {
    uint8_t frame[kG7221CMaxFrameBytes];
    // Half a frame is collected and gives no bytes. The second half completes it and gives the
    // whole frame, 120 bytes at 48000.
    EXPECT_EQ(0, G7221C_Encode(encoder.get(), &samples[at], 320, frame));
    EXPECT_EQ(bit_rate / 400, G7221C_Encode(encoder.get(), &samples[at + 320], 320, frame));
    bytes.insert(bytes.end(), frame, frame + bit_rate / 400);
  }
  return bytes;
}

Samples Decode(const Bytes& bytes, int bit_rate) {
  const Decoder decoder = MakeDecoder(bit_rate);
  Samples samples;
  for (size_t at = 0; at < bytes.size(); at += bit_rate / 400) {
    int16_t frame[kG7221CFrameSamples];
    EXPECT_EQ(640, G7221C_Decode(decoder.get(), &bytes[at], bit_rate / 400, frame));
    samples.insert(samples.end(), frame, frame + kG7221CFrameSamples);
  }
  return samples;
}

// dB, with the output one frame late.
double SignalToNoise(const Samples& in, const Samples& out) {
  double signal = 0;
  double noise = 0;
  // Sample i of the input is compared with i + 640 of the output, so the last input frame is left
  // out.
  for (size_t i = 0; i + 640 < out.size(); ++i) {
    signal += in[i] * in[i];
    noise += std::pow(in[i] - out[i + 640], 2);
  }
  return 10 * std::log10(signal / noise);
}

int ControlValue(const uint8_t* frame) {
  uint16_t words[kMaxWords] = {};
  // 30 words are the smallest frame, that of 24000 bit/s. What is read here lies near the
  // beginning, so this is enough at the higher rates too. The low byte of a word comes first.
  for (int i = 0; i < 30; ++i)
    words[i] = static_cast<uint16_t>(frame[2 * i] | frame[2 * i + 1] << 8);
  G7221CBitReader reader(words, 480);
  reader.Bits(kFirstPowerBits);
  // The difference codes vary in length, so the control value can be found only by reading through
  // them in order.
  for (const PrefixCode& code : kDifferenceCodes) reader.Entry(code);
  return reader.Bits(kControlBits);
}

TEST(G7221C, SoundsBetterWithMoreBits) {
  for (const Samples& sound : {Speech(10), Music(10)}) {
    // The floor for the lowest rate. After that, each rate has to beat the one before it.
    double previous = 15;
    for (int bit_rate : {24000, 32000, 48000}) {
      const Bytes bytes = Encode(sound, bit_rate);
      // Ten seconds are 500 frames, at 24000 bit/s 60 bytes each, or 30000 bytes.
      EXPECT_EQ(10u * bit_rate / 8, bytes.size());
      std::set<int> controls;
      for (size_t at = 0; at < bytes.size(); at += bit_rate / 400) {
        controls.insert(ControlValue(&bytes[at]));
      }
      // A stream with one fixed control value would still decode, so the sound alone wouldn't show
      // that the encoder had stopped choosing.
      EXPECT_GT(controls.size(), 16u) << bit_rate;

      const Samples decoded = Decode(bytes, bit_rate);
      // The two lowest bits of the output are clear. The remainder is 0 for negative multiples of
      // 4 as well.
      EXPECT_TRUE(std::all_of(decoded.begin(), decoded.end(), [](int s) { return s % 4 == 0; }));
      const double ratio = SignalToNoise(sound, decoded);
      EXPECT_GT(ratio, previous) << bit_rate;
      previous = ratio;
    }
  }
}

TEST(G7221C, RefusesWhatItCannotDo) {
  G7221CEncoderInstance* encoder = nullptr;
  G7221CDecoderInstance* decoder = nullptr;
  ASSERT_EQ(0, G7221C_CreateEncoder(&encoder));
  ASSERT_EQ(0, G7221C_CreateDecoder(&decoder));
  int16_t samples[1280] = {};
  uint8_t frame[kG7221CMaxFrameBytes] = {};
  // Both instances exist but have no bit rate yet.
  EXPECT_EQ(-1, G7221C_Encode(encoder, samples, 320, frame));
  EXPECT_EQ(-1, G7221C_Decode(decoder, frame, 120, samples));
  for (int bit_rate : {0, -24000, 23999, 64000, 96000}) {
    EXPECT_EQ(-1, G7221C_EncoderInit(encoder, bit_rate));
    EXPECT_GT(0, G7221C_DecoderInit(decoder, bit_rate));
  }
  // The refused rates above must not spoil the instance: a valid one still starts it.
  ASSERT_EQ(0, G7221C_EncoderInit(encoder, 32000));
  // 600 samples are kept. 41 more would pass 640 and are refused without losing the 600, as the 40
  // that follow complete the frame and give 32000 / 400 = 80 bytes.
  EXPECT_EQ(0, G7221C_Encode(encoder, samples, 600, frame));
  EXPECT_EQ(-1, G7221C_Encode(encoder, samples, 41, frame));
  EXPECT_EQ(-1, G7221C_Encode(encoder, samples, -1, frame));
  EXPECT_EQ(80, G7221C_Encode(encoder, samples, 40, frame));
  G7221C_FreeEncoder(encoder);
  G7221C_FreeDecoder(decoder);
  G7221C_FreeEncoder(nullptr);
  G7221C_FreeDecoder(nullptr);
}

// Root mean square of exactly 640 samples.
double Level(const int16_t* frame) {
  double energy = 0;
  for (int i = 0; i < 640; ++i) energy += frame[i] * frame[i];
  return std::sqrt(energy / 640);
}

// The damaged payload is played three times: the first repeats the last good sound, the second
// fades, the third is exactly zero. Good frames then have to bring the tone back.
TEST(G7221C, RepeatsADamagedFrameOnceThenFallsSilent) {
  Samples tone(32000);
  for (size_t i = 0; i < tone.size(); ++i) {
    tone[i] = static_cast<int16_t>(8000 * std::sin(0.1 * static_cast<double>(i)));
  }
  const Bytes good = Encode(tone, 48000);
  Bytes bits_at_the_end(good.begin(), good.begin() + 120);
  // Byte 118 is the low byte of the last word, so this flips the last bit of the frame. One wrong
  // bit there is enough to count as damage.
  bits_at_the_end[118] ^= 1;
  const struct {
    const char* name;
    Bytes payload;
  } cases[] = {
      {"a wrong bit in the filling", bits_at_the_end},
      {"half a frame", Bytes(good.begin(), good.begin() + 60)},
      {"nothing", {}},
      {"powers beyond all tables", Bytes(120, 0xFF)},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Decoder decoder = MakeDecoder(48000);
    int16_t output[640];
    // Ten good frames bring the decoder to a steady tone. A sine with peak 8000 has a level near
    // 5657, hence the 5000 below.
    for (int f = 0; f < 10; ++f) G7221C_Decode(decoder.get(), &good[120 * f], 120, output);
    const double level = Level(output);
    EXPECT_GT(level, 5000);
    // Damaged or not, a payload has to give a full frame of 640 samples.
    const auto play = [&](const Bytes& payload) {
      const int size = static_cast<int>(payload.size());
      EXPECT_EQ(640, G7221C_Decode(decoder.get(), payload.data(), size, output));
      return Level(output);
    };
    EXPECT_GT(play(c.payload), 0.3 * level);
    play(c.payload);  // fades out
    EXPECT_EQ(0, play(c.payload));
    // The first good frame overlaps with silence and is not yet at full level, so the level is
    // checked on the one after it.
    play(Bytes(good.begin() + 1200, good.begin() + 1320));
    // More than a frame: its beginning counts.
    EXPECT_NEAR(level, play(Bytes(good.begin() + 1320, good.begin() + 2000)), 0.1 * level);

    // With the old state gone there is nothing to repeat, so even the first lost frame is silent.
    ASSERT_EQ(60, G7221C_DecoderInit(decoder.get(), 48000));
    EXPECT_EQ(0, play({})) << "nothing of the old stream is left";
  }
}

}  // namespace
}  // namespace OrvanRTC
