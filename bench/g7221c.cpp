// How much of one core the 14 kHz codec takes, on a minute of recorded speech at 48000 bit/s.
//
// Counter real_time is the share of real time in percent.
#include <benchmark/benchmark.h>

#include <cstdint>
#include <vector>

#include "common_audio/resampler/push_resampler.h"
#include "g7221c/g7221c.h"
#include "tools/cpu_time.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// Measures coding and decoding of one minute of speech and reports the processor time as a share
// of that minute. Speech loads the recording once and brings it to 32000 Hz, and Encode turns it
// into one run of payloads without gaps. EncodeMinute times Encode itself; DecodeMinute calls it
// once beforehand and times only the way back.
constexpr int kBitRate = 48000;
constexpr int kSeconds = 60;

const std::vector<int16_t>& Speech() {
  static const std::vector<int16_t> speech = [] {
    const std::vector<int16_t> narrow = RecordedSpeech("fr", kSeconds);
    std::vector<int16_t> wide(2 * narrow.size());
    PushResampler resampler;
    resampler.InitializeIfNeeded(kRecordedSpeechRateHz, 32000, 1);
    // Blocks of 160 samples become 320, which fits only while the recording has half of 32000 Hz.
    // A shorter rest at the end stays silent.
    for (size_t at = 0; at + 160 <= narrow.size(); at += 160) {
      resampler.Resample(&narrow[at], 160, &wide[2 * at], 320);
    }
    return wide;
  }();
  return speech;
}

std::vector<uint8_t> Encode() {
  G7221CEncoderInstance* encoder = nullptr;
  G7221C_CreateEncoder(&encoder);
  G7221C_EncoderInit(encoder, kBitRate);
  // 60 seconds at 48000 bit/s are 360000 bytes.
  std::vector<uint8_t> payloads(kSeconds * kBitRate / 8);
  size_t bytes = 0;
  for (size_t at = 0; at + 320 <= Speech().size(); at += 320) {
    // Moves on by the bytes returned, so a call that yields nothing yet leaves no gap.
    bytes += G7221C_Encode(encoder, &Speech()[at], 320, &payloads[bytes]);
  }
  G7221C_FreeEncoder(encoder);
  return payloads;
}

void ReportShareOfRealTime(double cpu_us, benchmark::State& state) {
  // Microseconds to percent: 600000 for each minute coded, times 1e-4, divided by 60, are 1
  // percent.
  state.counters["real_time"] =
      1e-4 * cpu_us / (kSeconds * static_cast<double>(state.iterations()));
}

void EncodeMinute(benchmark::State& state) {
  // Fills the static before the clock starts; otherwise loading and resampling would count as
  // coding.
  Speech();
  const double start = CpuMicroseconds();
  for (auto _ : state) benchmark::DoNotOptimize(Encode());
  ReportShareOfRealTime(CpuMicroseconds() - start, state);
}
BENCHMARK(EncodeMinute)->Unit(benchmark::kMillisecond);

void DecodeMinute(benchmark::State& state) {
  const std::vector<uint8_t> payloads = Encode();
  const double start = CpuMicroseconds();
  for (auto _ : state) {
    // A new decoder for each minute, so every round starts from the same state; creating it is
    // part of the time.
    G7221CDecoderInstance* decoder = nullptr;
    G7221C_CreateDecoder(&decoder);
    G7221C_DecoderInit(decoder, kBitRate);
    // 48000 / 400 = 120 bytes are 20 ms, one frame. The payloads carry no lengths, so this step is
    // all that separates them.
    for (size_t at = 0; at < payloads.size(); at += kBitRate / 400) {
      int16_t output[kG7221CFrameSamples];
      G7221C_Decode(decoder, &payloads[at], kBitRate / 400, output);
      benchmark::DoNotOptimize(output);
    }
    G7221C_FreeDecoder(decoder);
  }
  ReportShareOfRealTime(CpuMicroseconds() - start, state);
}
BENCHMARK(DecodeMinute)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
