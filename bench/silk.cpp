// How much of one core the SILK codec takes, on a minute of recorded speech.
#include <benchmark/benchmark.h>

#include <vector>

#include "bench/frame_times.h"
#include "modules/audio_coding/codecs/silk/silk.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// 20 ms at 16 kHz.
constexpr int kFrame = 320;
using Payload = std::vector<uint8_t>;

const std::vector<int16_t>& Speech() {
  static const std::vector<int16_t> speech = RecordedSpeech("fr", 60);
  return speech;
}

// Encodes the recording frame by frame with one encoder, so the payloads form a continuous stream
// and have to be decoded in this order. An incomplete last frame is left out.
std::vector<Payload> EncodeMinute(FrameTimes* times) {
  SilkEncoderInstance* encoder = nullptr;
  Silk_CreateEncoder(&encoder, 16000, 16000);
  std::vector<Payload> payloads;
  for (size_t at = 0; at + kFrame <= Speech().size(); at += kFrame) {
    uint8_t payload[1024];
    int32_t primary_bytes = 0;
    int bytes = 0;
    times->Measure([&] {
      bytes = Silk_Encode(encoder, &Speech()[at], kFrame, sizeof(payload), &primary_bytes, payload);
    });
    // The copy into a vector of the exact length is made after the measurement, so its allocation
    // does not count as encoding.
    payloads.emplace_back(payload, payload + bytes);
  }
  Silk_Free(encoder);
  return payloads;
}

void EncodeWideband(benchmark::State& state) {
  // Loads the recording outside the timed loop.
  Speech();
  FrameTimes times;
  for (auto _ : state) EncodeMinute(&times);
  times.Report(state);
}
BENCHMARK(EncodeWideband)->Unit(benchmark::kMillisecond);

// As many decoders in turn as the argument says, as in a large group.
void DecodeWideband(benchmark::State& state) {
  // The times of the encoder are kept apart and not reported.
  FrameTimes unused, times;
  const std::vector<Payload> payloads = EncodeMinute(&unused);
  for (auto _ : state) {
    std::vector<SilkDecoderInstance*> decoders(state.range(0));
    // The reference lets the call store each new decoder in the vector itself.
    for (SilkDecoderInstance*& decoder : decoders) Silk_CreateDecoder(&decoder, 16000);
    for (const Payload& payload : payloads) {
      // One measurement covers the same payload in all decoders. With an argument of 50, each time
      // is thus that of 50 decoded frames, not of one.
      times.Measure([&] {
        for (SilkDecoderInstance* decoder : decoders) {
          int16_t output[kFrame];
          int16_t type = 0;
          Silk_Decode(decoder, payload.data(), static_cast<int32_t>(payload.size()), output, &type);
          benchmark::DoNotOptimize(output);
        }
      });
    }
    for (SilkDecoderInstance* decoder : decoders) Silk_Free(decoder);
  }
  times.Report(state);
}
BENCHMARK(DecodeWideband)->Arg(1)->Arg(50)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
