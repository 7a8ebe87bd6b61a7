// Damaged and invented payloads for the decoder objects of the 14 kHz codec, among good ones. A
// short run by default; FUZZ_PAYLOADS sets the number of payloads, FUZZ_SEED the beginning.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <ctime>
#include <random>
#include <vector>

#include "g7221c/g7221c.h"
#include "modules/audio_coding/codecs/audio_decoder.h"

namespace OrvanRTC {
namespace {

using Payload = std::vector<uint8_t>;

unsigned Setting(const char* name, unsigned otherwise) {
  const char* value = std::getenv(name);
  return value != nullptr ? static_cast<unsigned>(std::strtoul(value, nullptr, 10)) : otherwise;
}

double CpuMicroseconds() {
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return 1e6 * static_cast<double>(time.tv_sec) + 1e-3 * static_cast<double>(time.tv_nsec);
}

// Tones that come and go over a little noise.
std::vector<Payload> GoodPayloads(int bit_rate) {
  G7221CEncoderInstance* encoder = nullptr;
  G7221C_CreateEncoder(&encoder);
  G7221C_EncoderInit(encoder, bit_rate);
  std::mt19937 random(1);
  std::vector<Payload> payloads;
  for (int f = 0; f < 100; ++f) {
    int16_t input[kG7221CFrameSamples];
    for (int i = 0; i < kG7221CFrameSamples; ++i) {
      const double phase = (f * kG7221CFrameSamples + i) * (0.05 + 0.02 * (f / 10));
      input[i] = static_cast<int16_t>((f % 10 < 7 ? 9000 : 0) * std::sin(phase) + random() % 100);
    }
    uint8_t frame[kG7221CMaxFrameBytes];
    const int bytes = G7221C_Encode(encoder, input, kG7221CFrameSamples, frame);
    payloads.emplace_back(frame, frame + bytes);
  }
  G7221C_FreeEncoder(encoder);
  return payloads;
}

Payload Bad(const std::vector<Payload>& good, std::mt19937& random) {
  Payload payload = good[random() % good.size()];
  switch (random() % 4) {
    case 0:  // a few flipped bits
      for (int n = 1 + random() % 4; n > 0; --n) {
        payload[random() % payload.size()] ^= 1 << random() % 8;
      }
      break;
    case 1:  // cut short, or with something behind it
      payload.resize(random() % (2 * payload.size()), static_cast<uint8_t>(random()));
      break;
    case 2:  // a good start
      for (size_t i = random() % payload.size(); i < payload.size(); ++i) {
        payload[i] = static_cast<uint8_t>(random());
      }
      break;
    default:
      payload.resize(random() % 8 == 0 ? random() % 3001 : random() % 130);
      for (uint8_t& byte : payload) byte = static_cast<uint8_t>(random());
  }
  return payload;
}

TEST(G7221CFuzz, SurvivesBadPayloadsAndPlaysOn) {
  const unsigned rounds = Setting("FUZZ_PAYLOADS", 20000);
  const unsigned seed = Setting("FUZZ_SEED", 1);
  const struct {
    int type, bit_rate;
  } codecs[] = {{kDecoderG7221C_24, 24000}, {kDecoderG7221C_32, 32000}, {kDecoderG7221C_48, 48000}};
  for (const auto& codec : codecs) {
    const std::vector<Payload> good = GoodPayloads(codec.bit_rate);
    const auto decoder = CreateAudioDecoder(codec.type);
    const auto untouched = CreateAudioDecoder(codec.type);
    ASSERT_EQ(0, decoder->Init());
    ASSERT_EQ(0, untouched->Init());
    std::mt19937 random(seed);
    AudioDecoder::SpeechType type;
    std::vector<int16_t> output(kG7221CFrameSamples), expected(kG7221CFrameSamples);
    std::vector<double> times;
    for (unsigned round = 0; round < rounds; ++round) {
      const Payload payload = random() % 8 == 0 ? good[random() % good.size()] : Bad(good, random);
      const int size = static_cast<int>(payload.size());
      const double start = CpuMicroseconds();
      ASSERT_EQ(kG7221CFrameSamples, decoder->Decode(payload.data(), size, output.data(), &type));
      times.push_back(CpuMicroseconds() - start);
    }
    // No kind of payload may hold the decoder up. The last hundredth belongs to the machine.
    std::sort(times.begin(), times.end());
    EXPECT_LT(times[times.size() * 99 / 100], 20 * times[times.size() / 2]);

    // Nothing bad is left behind after two frames but the signs of the noise.
    double difference = 0;
    double energy = 0;
    for (size_t f = 0; f < good.size(); ++f) {
      const int size = static_cast<int>(good[f].size());
      decoder->Decode(good[f].data(), size, output.data(), &type);
      untouched->Decode(good[f].data(), size, expected.data(), &type);
      for (int i = 0; f >= 2 && i < kG7221CFrameSamples; ++i) {
        difference += std::pow(output[i] - expected[i], 2);
        energy += std::pow(expected[i], 2);
      }
    }
    EXPECT_LT(difference, 0.01 * energy);
  }
}

}  // namespace
}  // namespace OrvanRTC
