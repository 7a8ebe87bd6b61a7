// A run of bad payloads through a decoder object.
#ifndef TESTS_FUZZ_DECODER_FUZZ_H_
#define TESTS_FUZZ_DECODER_FUZZ_H_

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <random>
#include <vector>

#include "modules/audio_coding/codecs/audio_decoder.h"
#include "tests/fuzz/damaged.h"
#include "tests/fuzz/fuzz_setting.h"
#include "tests/modules/audio_coding/sound_measures.h"
#include "tools/cpu_time.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {

// Four seconds of speech, as `encode` makes payloads of its frames.
template <typename Encode>
std::vector<Payload> CodedSpeech(int rate_Hz, int frame_samples, const Encode& encode) {
  const std::vector<int16_t> speech =
      Resampled(RecordedSpeech("fr", 4), kRecordedSpeechRateHz, rate_Hz);
  std::vector<Payload> payloads;
  for (size_t at = 0; at + frame_samples <= speech.size(); at += frame_samples) {
    Payload payload(2000);
    payload.resize(encode(&speech[at], payload.data()));
    payloads.push_back(payload);
  }
  return payloads;
}

// Damaged and invented payloads among good ones. None may stop the decoder or hold it up, and good
// ones afterwards sound as in a decoder that never met the others. `answer` says which result of
// Decode is right for a payload.
template <typename Answer>
void ExpectDecoderSurvives(int codec_type, const std::vector<Payload>& good, int frame_samples,
                           const Answer& answer) {
  const std::unique_ptr<AudioDecoder> decoder = CreateAudioDecoder(codec_type);
  const std::unique_ptr<AudioDecoder> untouched = CreateAudioDecoder(codec_type);
  ASSERT_EQ(0, decoder->Init());
  ASSERT_EQ(0, untouched->Init());
  std::vector<int16_t> output(frame_samples), expected(frame_samples);
  const auto decode = [](AudioDecoder* which, const Payload& payload, int16_t* to) {
    AudioDecoder::SpeechType type;
    return which->Decode(payload.data(), static_cast<int>(payload.size()), to, &type);
  };

  std::mt19937 random(static_cast<uint32_t>(FuzzSetting("FUZZ_SEED", 1)));
  const uint64_t rounds = FuzzSetting("FUZZ_PAYLOADS", 20000);
  std::vector<double> times;
  for (uint64_t round = 0; round < rounds; ++round) {
    if (decoder->HasPlc() && random() % 16 == 0) decoder->DecodePlc(1, output.data());
    Payload payload = good[random() % good.size()];
    if (random() % 8 != 0) payload = Damaged(std::move(payload), random);
    const double start = CpuMicroseconds();
    const int samples = decode(decoder.get(), payload, output.data());
    times.push_back(CpuMicroseconds() - start);
    ASSERT_TRUE(answer(payload, samples)) << samples << " samples in round " << round;
  }
  // The last hundredth belongs to the machine.
  std::sort(times.begin(), times.end());
  const double median = times[times.size() / 2];
  EXPECT_LT(times[times.size() * 99 / 100], 20 * median);
  std::printf("median %.0f us, worst %.0f us\n", median, times.back());

  double difference = 0;
  double energy = 0;
  for (size_t f = 0; f < good.size(); ++f) {
    ASSERT_EQ(frame_samples, decode(decoder.get(), good[f], output.data()));
    ASSERT_EQ(frame_samples, decode(untouched.get(), good[f], expected.data()));
    if (f < good.size() / 2) continue;  // time to forget
    for (int i = 0; i < frame_samples; ++i) {
      const double error = output[i] - expected[i];
      difference += error * error;
      energy += static_cast<double>(expected[i]) * expected[i];
    }
  }
  EXPECT_GT(energy, 0);
  EXPECT_LT(difference, 0.001 * energy);
  std::printf("difference %.2g of the energy\n", difference / energy);
}

}  // namespace OrvanRTC

#endif  // TESTS_FUZZ_DECODER_FUZZ_H_
