// How much of one core the HVXC codec takes, at both bit rates.
#include <benchmark/benchmark.h>

#include <vector>

#include "bench/frame_times.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "tests/modules/audio_coding/sound_measures.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

using Payload = std::vector<uint8_t>;

// The first call loads and resamples the recording; later calls return the same vector, so
// references into it stay valid until the program ends.
const std::vector<int16_t>& Speech() {
  static const std::vector<int16_t> speech =
      Resampled(RecordedSpeech("fr", 60), kRecordedSpeechRateHz, 8000);
  return speech;
}

// Runs one new encoder over the recording and returns a payload for each frame, which Decode takes
// as its input. Samples at the end that do not fill a frame are left out.
std::vector<Payload> EncodeMinute(int32_t bit_rate, FrameTimes* times) {
  HvxcEncoderCell* encoder = nullptr;
  Hvxc_CreateEncoder(&encoder);
  Hvxc_EncoderInit(encoder, bit_rate);
  std::vector<Payload> payloads;
  for (size_t at = 0; at + kHvxcFrameSamples <= Speech().size(); at += kHvxcFrameSamples) {
    Payload payload(kHvxcMaxFrameBytes);
    times->Measure([&] {
      // The payload starts at the maximum size to give the encoder room, and is then cut to the
      // length it returns.
      payload.resize(Hvxc_Encode(encoder, &Speech()[at], kHvxcFrameSamples, kHvxcMaxFrameBytes,
                                 payload.data()));
    });
    payloads.push_back(payload);
  }
  Hvxc_FreeEncoder(encoder);
  return payloads;
}

void Encode(benchmark::State& state) {
  // Loads the speech before the loop, so that the first iteration does not include it.
  Speech();
  FrameTimes times;
  for (auto _ : state) EncodeMinute(static_cast<int32_t>(state.range(0)), &times);
  times.Report(state);
}
BENCHMARK(Encode)->Arg(2000)->Arg(4000)->Unit(benchmark::kMillisecond);

void Decode(benchmark::State& state) {
  const int32_t bit_rate = static_cast<int32_t>(state.range(0));
  FrameTimes unused, times;
  // The encoder's times go into a separate object, so that the report covers decoding alone.
  const std::vector<Payload> payloads = EncodeMinute(bit_rate, &unused);
  for (auto _ : state) {
    // Each pass starts with a fresh decoder, because the payloads begin again at the first frame.
    HvxcDecoderCell* decoder = nullptr;
    Hvxc_CreateDecoder(&decoder);
    Hvxc_DecoderInit(decoder, bit_rate);
    for (const Payload& payload : payloads) {
      times.Measure([&] {
        int16_t output[kHvxcFrameSamples];
        int16_t type = 0;
        Hvxc_Decode(decoder, payload.data(), static_cast<int16_t>(payload.size()), output, &type);
        benchmark::DoNotOptimize(output);
      });
    }
    Hvxc_FreeDecoder(decoder);
  }
  times.Report(state);
}
BENCHMARK(Decode)->Arg(2000)->Arg(4000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
