// Whole encoder runs: what arrives at the decoder, at which size, and when.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/silk/decoder.h"
#include "modules/audio_coding/codecs/silk/silk.h"
#include "modules/audio_coding/codecs/silk/silk_encoder.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

const std::vector<int16_t>& Minute() {
  static const std::vector<int16_t> speech = RecordedSpeech("fr", 60);
  return speech;
}

// Every second sample of a smoothed signal.
std::vector<int16_t> At8kHz(const std::vector<int16_t>& speech) {
  std::vector<int16_t> half;
  for (size_t i = 2; i + 2 < speech.size(); i += 2) {
    half.push_back(static_cast<int16_t>(
        (speech[i - 2] + 4 * speech[i - 1] + 6 * speech[i] + 4 * speech[i + 1] + speech[i + 2]) /
        16));
  }
  return half;
}

struct Encoder {
  explicit Encoder(int api_Hz = 16000, int bit_rate = 16000) {
    SilkEnc_Init(state.get(), &control);
    control = {api_Hz, api_Hz, api_Hz / 50, bit_rate, 0, 2, 0, 0};
  }

  // Returns the payload, empty when no packet was completed.
  std::vector<uint8_t> Encode(const int16_t* input, int samples) {
    std::vector<uint8_t> payload(budget);
    int32_t bytes = budget;
    status = SilkEnc_Encode(state.get(), control, input, samples, payload.data(), &bytes,
                            &primary_bytes);
    payload.resize(status == kSilkEncOk ? bytes : 0);
    return payload;
  }

  std::unique_ptr<SilkEncoderState> state = std::make_unique<SilkEncoderState>();
  SilkEncoderControl control;
  int32_t budget = 2048;
  int32_t primary_bytes = 0;
  int status = 0;
};

struct Decoder {
  explicit Decoder(int api_Hz = 16000) {
    SilkDec_Init(state.get());
    control.api_Hz = api_Hz;
  }

  std::vector<int16_t> Decode(const std::vector<uint8_t>& payload) {
    std::vector<int16_t> output(960);
    int16_t samples = 0;
    status = SilkDec_Decode(state.get(), &control, false, payload.data(),
                            static_cast<int>(payload.size()), output.data(), &samples);
    output.resize(samples);
    return output;
  }

  std::unique_ptr<SilkDecoderState> state = std::make_unique<SilkDecoderState>();
  SilkDecoderControl control{};
  int status = 0;
};

double Energy(const int16_t* x, int n) {
  double sum = 0;
  for (int i = 0; i < n; ++i) sum += static_cast<double>(x[i]) * x[i];
  return sum;
}

// The quantiser runs the decoder's prediction; one wrong bit anywhere parts the two for good.
TEST(SilkEncoderTest, DecoderRebuildsWhatTheQuantiserHeard) {
  for (int fs_kHz : {8, 12, 16}) {
    for (int complexity : {0, 1, 2}) {
      SCOPED_TRACE(std::to_string(fs_kHz) + " kHz, complexity " + std::to_string(complexity));
      Encoder encoder(16000, 1000 * fs_kHz);
      encoder.control.max_internal_Hz = 1000 * fs_kHz;
      encoder.control.complexity = complexity;
      Decoder decoder;
      for (size_t at = 0; at + 320 <= Minute().size(); at += 320) {
        decoder.Decode(encoder.Encode(&Minute()[at], 320));
        ASSERT_EQ(kSilkDecOk, decoder.status) << "at sample " << at;
        ASSERT_EQ(fs_kHz, decoder.state->fs_kHz);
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
      ASSERT_EQ(size, primary);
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
    EXPECT_NEAR(row.rate / 200, best_delay, 4);
    EXPECT_GT(best, 0.85 * std::sqrt(Energy(row.speech.data(), static_cast<int>(output.size())) *
                                     Energy(output.data(), static_cast<int>(output.size()))));
  }
}

// Rare spectra must not make the synthesis explode.
TEST(SilkEncoderTest, NoFrameGainsEnergy) {
  constexpr int kFrames = 200;
  const struct {
    const char* name;
    int16_t (*sample)(int);
  } kSignals[] = {
      {"silence", [](int) -> int16_t { return 0; }},
      {"square wave", [](int i) -> int16_t { return i / 40 % 2 == 0 ? 32767 : -32768; }},
      {"fast square wave", [](int i) -> int16_t { return i / 2 % 2 == 0 ? 32767 : -32768; }},
      {"clicks", [](int i) -> int16_t { return i % 3203 == 0 ? 32767 : 0; }},
      {"square wave with pauses", [](int i) -> int16_t {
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
        around = std::max({now, before, around / 40, 320.0 * 50});
        before = now;
        ASSERT_LE(Energy(output.data(), 320), 2 * around) << "frame " << f;
      }
    }
  }
}

TEST(SilkEncoderTest, InternalRateFollowsTheTargetRate) {
  // Speech with a pause every few seconds, and steps of the target rate.
  Encoder encoder(16000, 16000);
  Decoder decoder;
  std::vector<int> rates;
  double before = 0;
  double largest_step = 0;
  for (int frame = 0; frame < 3 * 3000; ++frame) {
    // 20 s at 16 kbit/s, 80 s at 9 kbit/s, then 80 s at 20 kbit/s.
    encoder.control.bit_rate = frame < 1000 ? 16000 : frame < 5000 ? 9000 : 20000;
    const std::vector<uint8_t> payload = encoder.Encode(&Minute()[frame % 2999 * 320], 320);
    const int fs_kHz = encoder.state->fs_kHz;
    const bool switched = !rates.empty() && rates.back() != fs_kHz;
    if (rates.empty() || switched) rates.push_back(fs_kHz);
    const std::vector<int16_t> output = decoder.Decode(payload);
    ASSERT_EQ(kSilkDecOk, decoder.status);
    ASSERT_EQ(320u, output.size());
    if (switched) largest_step = std::max(largest_step, std::abs(output[0] - before));
    before = output.back();
  }
  EXPECT_EQ((std::vector<int>{16, 12, 8, 12, 16}), rates);
  EXPECT_LT(largest_step, 200);  // switches happen in pauses
}

}  // namespace
}  // namespace OrvanRTC
