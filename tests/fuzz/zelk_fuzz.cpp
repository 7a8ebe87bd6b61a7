// Damaged and invented payloads for the decoders of ZELK and DRIM, among good ones. A short run by
// default; FUZZ_PAYLOADS sets the number of payloads, FUZZ_SEED the beginning.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <random>
#include <vector>

#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/codecs/zelk/zelk.h"

namespace OrvanRTC {
namespace {

using Payload = std::vector<uint8_t>;
constexpr int kGood = 200;

unsigned long Setting(const char* name, unsigned long fallback) {
  const char* const value = std::getenv(name);
  return value ? std::strtoul(value, nullptr, 10) : fallback;
}

// A buzz over hiss that swells and fades.
std::vector<Payload> GoodPayloads(int api_Hz) {
  ZelkEncoderInstance* encoder = nullptr;
  Zelk_CreateEncoder(&encoder, api_Hz, api_Hz == 16000 ? 9600 : 18000, 0);
  std::minstd_rand random(1);
  std::vector<Payload> payloads(kGood, Payload(1300));
  int sample = 0;
  for (Payload& payload : payloads) {
    std::vector<int16_t> input(api_Hz / 50);
    for (int16_t& value : input) {
      const int loudness = std::abs(sample % api_Hz - api_Hz / 2) * 8000 / api_Hz;
      const bool pulse = ++sample % (api_Hz / 120) < api_Hz / 1000;
      value = static_cast<int16_t>((pulse ? loudness : 0) + static_cast<int>(random() % 400));
    }
    int16_t refresh = 0;
    payload.resize(Zelk_Encode(encoder, input.data(), api_Hz / 50, 1300, payload.data(), &refresh));
  }
  Zelk_FreeEncoder(encoder);
  return payloads;
}

// Up to 3000 bytes: random ones, or a good payload with flipped bits or a wrong length.
Payload Damage(Payload payload, std::minstd_rand& random) {
  const unsigned kind = random() % 4;
  if (kind == 0) {
    payload.resize(random() % (random() % 8 == 0 ? 3001 : 100));
    std::generate(payload.begin(), payload.end(), std::ref(random));
  } else if (kind == 1) {
    payload.resize(random() % 200, static_cast<uint8_t>(random()));
  } else {
    for (unsigned flips = 1 + random() % 5; flips > 0; --flips) {
      payload[random() % payload.size()] ^= static_cast<uint8_t>(1 << random() % 8);
    }
  }
  return payload;
}

double CpuMicroseconds() {
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return 1e6 * static_cast<double>(now.tv_sec) + 1e-3 * static_cast<double>(now.tv_nsec);
}

class ZelkFuzz : public testing::TestWithParam<int> {};

TEST_P(ZelkFuzz, SurvivesBadPayloadsAndPlaysOn) {
  const unsigned long rounds = Setting("FUZZ_PAYLOADS", 20000);
  std::minstd_rand random(static_cast<unsigned>(Setting("FUZZ_SEED", 1)));
  const int api_Hz = CodecSampleRateHz(GetParam());
  const int frame = api_Hz / 50;
  const std::vector<Payload> good = GoodPayloads(api_Hz);
  const std::unique_ptr<AudioDecoder> decoder = CreateAudioDecoder(GetParam());
  const std::unique_ptr<AudioDecoder> untouched = CreateAudioDecoder(GetParam());
  AudioDecoder::SpeechType type;
  std::vector<int16_t> output(frame), expected(frame);
  const auto decode = [&](AudioDecoder* which, const Payload& payload, std::vector<int16_t>* to) {
    return which->Decode(payload.data(), static_cast<int>(payload.size()), to->data(), &type);
  };

  std::vector<double> times;
  for (unsigned long round = 0; round < rounds; ++round) {
    Payload payload = good[random() % kGood];
    if (random() % 8 != 0) payload = Damage(std::move(payload), random);
    const double start = CpuMicroseconds();
    ASSERT_EQ(payload.empty() ? 0 : frame, decode(decoder.get(), payload, &output)) << round;
    times.push_back(CpuMicroseconds() - start);
  }
  // No kind of payload may hold the decoder up. The last thousandth belongs to the machine.
  std::sort(times.begin(), times.end());
  const double median = times[times.size() / 2];
  const double slow = times[times.size() * 999 / 1000];
  EXPECT_LT(slow, 20 * median);
  std::printf("median %.0f us, slow %.0f us, worst %.0f us\n", median, slow, times.back());

  // What the bad ones left behind has gone after two seconds.
  double difference = 0;
  double energy = 0;
  for (int f = 0; f < kGood; ++f) {
    ASSERT_EQ(frame, decode(decoder.get(), good[f], &output));
    ASSERT_EQ(frame, decode(untouched.get(), good[f], &expected));
    for (int i = 0; f >= kGood / 2 && i < frame; ++i) {
      difference += std::abs(output[i] - expected[i]);
      energy += std::abs(expected[i]);
    }
  }
  EXPECT_GT(energy, 0);
  EXPECT_LT(difference, 0.01 * energy);
}

INSTANTIATE_TEST_SUITE_P(, ZelkFuzz, testing::Values(kDecoderZELK, kDecoderDRIM));

}  // namespace
}  // namespace OrvanRTC
