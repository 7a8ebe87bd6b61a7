// How much of one core ZELK and DRIM take, on a minute of recorded speech.
//
// Counters: real_time is the share of real time in percent; worst_us is the slowest frame.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

#include "modules/audio_coding/codecs/silk/resampler.h"
#include "modules/audio_coding/codecs/zelk/zelk.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

std::vector<int16_t> Minute(int api_Hz) {
  const std::vector<int16_t> speech = RecordedSpeech("fr", 60);
  if (api_Hz == kRecordedSpeechRateHz) return speech;
  std::vector<int16_t> faster(2 * speech.size());
  SilkResamplerState resampler;
  SilkResamplerInit(&resampler, kRecordedSpeechRateHz, api_Hz);
  SilkResample(&resampler, faster.data(), speech.data(), static_cast<int>(speech.size()));
  return faster;
}

// Codes the minute again and again, and measures one of the two halves.
void Run(benchmark::State& state, bool measure_encoder) {
  using Clock = std::chrono::steady_clock;
  const auto api_Hz = static_cast<int>(state.range(0));
  const auto low_cpu = static_cast<int>(state.range(1));
  const int frame = api_Hz / 50;
  const std::vector<int16_t> speech = Minute(api_Hz);
  double total_us = 0;
  double worst_us = 0;
  double frames = 0;
  for (auto _ : state) {
    ZelkEncoderInstance* encoder = nullptr;
    ZelkDecoderInstance* decoder = nullptr;
    Zelk_CreateEncoder(&encoder, api_Hz, api_Hz == 16000 ? 9600 : 18000, low_cpu);
    Zelk_CreateDecoder(&decoder, api_Hz);
    for (size_t at = 0; at + frame <= speech.size(); at += frame, ++frames) {
      uint8_t payload[1300];
      int16_t output[640];
      int16_t refresh, type;
      const auto start = Clock::now();
      const int bytes = Zelk_Encode(encoder, &speech[at], frame, 1300, payload, &refresh);
      const auto middle = Clock::now();
      Zelk_Decode(decoder, payload, bytes, output, &type);
      const std::chrono::duration<double, std::micro> time =
          measure_encoder ? middle - start : Clock::now() - middle;
      total_us += time.count();
      worst_us = std::max(worst_us, time.count());
    }
    Zelk_FreeEncoder(encoder);
    Zelk_FreeDecoder(decoder);
  }
  state.counters["real_time"] = 100 * total_us / frames / 20000;
  state.counters["worst_us"] = worst_us;
}

void Encode(benchmark::State& state) { Run(state, true); }
void Decode(benchmark::State& state) { Run(state, false); }
BENCHMARK(Encode)->ArgNames({"Hz", "low_cpu"})->ArgsProduct({{16000, 32000}, {0, 1}});
BENCHMARK(Decode)->ArgNames({"Hz", "low_cpu"})->ArgsProduct({{16000, 32000}, {0}});

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
