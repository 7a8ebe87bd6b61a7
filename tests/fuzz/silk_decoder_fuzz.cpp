// Damaged and invented payloads for the SILK decoder, among good ones. A short run by default;
// FUZZ_PAYLOADS sets the number of payloads, FUZZ_SEED the beginning.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <random>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/silk/silk.h"

namespace OrvanRTC {
namespace {

using Payload = std::vector<uint8_t>;

unsigned Setting(const char* name, unsigned fallback) {
  const char* value = std::getenv(name);
  return value != nullptr ? static_cast<unsigned>(std::strtoul(value, nullptr, 10)) : fallback;
}

double CpuMicroseconds() {
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return 1e6 * static_cast<double>(time.tv_sec) + 1e-3 * static_cast<double>(time.tv_nsec);
}

// A voice-like buzz with pauses.
std::vector<Payload> GoodPayloads(int rate) {
  SilkEncoderInstance* encoder = nullptr;
  Silk_CreateEncoder(&encoder, rate, rate);
  const int frame = rate / 50;
  std::mt19937 random(1);
  std::vector<Payload> payloads;
  for (int f = 0; f < 200; ++f) {
    std::vector<int16_t> input(frame);
    for (int i = 0; i < frame; ++i) {
      const int pulse = (f * frame + i) % (rate / 120) * 40;
      input[i] = static_cast<int16_t>(f % 50 < 35 ? 6000 - 8 * pulse : 0) +
                 static_cast<int16_t>(random() % 64);
    }
    uint8_t payload[1024];
    int32_t primary_bytes = 0;
    const int bytes =
        Silk_Encode(encoder, input.data(), frame, sizeof(payload), &primary_bytes, payload);
    payloads.emplace_back(payload, payload + bytes);
  }
  Silk_Free(encoder);
  return payloads;
}

Payload Bad(const std::vector<Payload>& good, std::mt19937* random) {
  std::mt19937& r = *random;
  Payload payload = good[r() % good.size()];
  switch (r() % 4) {
    case 0:  // a few flipped bits
      for (int n = 1 + r() % 4; n > 0; --n) payload[r() % payload.size()] ^= 1 << r() % 8;
      break;
    case 1:  // cut short, or with something behind it
      payload.resize(r() % (2 * payload.size()), static_cast<uint8_t>(r()));
      break;
    case 2:  // a good start
      for (size_t i = r() % payload.size(); i < payload.size(); ++i) {
        payload[i] = static_cast<uint8_t>(r());
      }
      break;
    default:
      payload.resize(r() % 8 == 0 ? r() % 3001 : r() % 100);
      for (uint8_t& byte : payload) byte = static_cast<uint8_t>(r());
  }
  return payload;
}

TEST(SilkDecoderFuzz, SurvivesBadPayloadsAndPlaysOn) {
  const unsigned rounds = Setting("FUZZ_PAYLOADS", 20000);
  const unsigned seed = Setting("FUZZ_SEED", 1);
  for (int rate : {8000, 16000}) {
    const int frame = rate / 50;
    const std::vector<Payload> good = GoodPayloads(rate);
    std::mt19937 random(seed);
    std::vector<double> times;
    SilkDecoderInstance* decoder = nullptr;
    SilkDecoderInstance* untouched = nullptr;
    ASSERT_EQ(0, Silk_CreateDecoder(&decoder, rate));
    ASSERT_EQ(0, Silk_CreateDecoder(&untouched, rate));
    int16_t type;
    std::vector<int16_t> output(frame), expected(frame);
    for (unsigned round = 0; round < rounds; ++round) {
      const Payload payload = random() % 8 == 0 ? good[random() % 200] : Bad(good, &random);
      const double start = CpuMicroseconds();
      const int samples = random() % 16 == 0 ? Silk_DecodePlc(decoder, output.data(), 1)
                                             : Silk_Decode(decoder, payload.data(),
                                                           static_cast<int32_t>(payload.size()),
                                                           output.data(), &type);
      times.push_back(CpuMicroseconds() - start);
      ASSERT_TRUE(samples == -1 || samples == frame) << rate << ", round " << round;
    }
    // No kind of payload may hold the decoder up. The last hundredth belongs to the machine.
    std::sort(times.begin(), times.end());
    EXPECT_LT(times[times.size() * 99 / 100], 20 * times[times.size() / 2]);

    // What the bad ones left behind has gone after two seconds.
    double difference = 0;
    double energy = 0;
    for (int f = 0; f < 200; ++f) {
      const auto size = static_cast<int32_t>(good[f].size());
      ASSERT_EQ(frame, Silk_Decode(decoder, good[f].data(), size, output.data(), &type));
      ASSERT_EQ(frame, Silk_Decode(untouched, good[f].data(), size, expected.data(), &type));
      for (int i = 0; f >= 100 && i < frame; ++i) {
        difference += std::abs(output[i] - expected[i]);
        energy += std::abs(expected[i]);
      }
    }
    EXPECT_GT(energy, 0);
    EXPECT_LT(difference, 0.01 * energy);
    Silk_Free(decoder);
    Silk_Free(untouched);
  }
}

}  // namespace
}  // namespace OrvanRTC
