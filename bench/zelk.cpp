// How much of one core ZELK and DRIM take, on a minute of recorded speech.
#include <benchmark/benchmark.h>

#include <vector>

#include "bench/frame_times.h"
#include "modules/audio_coding/codecs/zelk/zelk.h"
#include "tests/modules/audio_coding/sound_measures.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// Codes the minute again and again, and reports one of the two halves.
void Run(benchmark::State& state, bool report_encoder) {
  const auto api_Hz = static_cast<int>(state.range(0));
  const auto low_cpu = static_cast<int>(state.range(1));
  // A frame is 20 ms: 320 samples at 16000 Hz and 640 at 32000, which just fills the output buffer
  // below.
  const int frame = api_Hz / 50;
  // Prepared once before the benchmark loop, so that resampling is not timed.
  const std::vector<int16_t> speech =
      Resampled(RecordedSpeech("fr", 60), kRecordedSpeechRateHz, api_Hz);
  FrameTimes encoding, decoding;
  for (auto _ : state) {
    // Every round starts with new codecs, so no state carries over from the end of the speech to
    // its beginning.
    ZelkEncoderInstance* encoder = nullptr;
    ZelkDecoderInstance* decoder = nullptr;
    Zelk_CreateEncoder(&encoder, api_Hz, api_Hz == 16000 ? 9600 : 18000, low_cpu);
    Zelk_CreateDecoder(&decoder, api_Hz);
    // A rest shorter than a frame is left out.
    for (size_t at = 0; at + frame <= speech.size(); at += frame) {
      uint8_t payload[1300];
      int16_t output[640];
      int16_t refresh, type;
      int bytes = 0;
      // Both halves run whichever is reported, since the decoder needs the payload just encoded.
      // Only the calls inside Measure are timed.
      encoding.Measure(
          [&] { bytes = Zelk_Encode(encoder, &speech[at], frame, 1300, payload, &refresh); });
      decoding.Measure([&] { Zelk_Decode(decoder, payload, bytes, output, &type); });
    }
    Zelk_FreeEncoder(encoder);
    Zelk_FreeDecoder(decoder);
  }
  (report_encoder ? encoding : decoding).Report(state);
}

void Encode(benchmark::State& state) { Run(state, true); }
void Decode(benchmark::State& state) { Run(state, false); }
BENCHMARK(Encode)->ArgNames({"Hz", "low_cpu"})->ArgsProduct({{16000, 32000}, {0, 1}});
// Run always reads a second argument, so decoding passes low_cpu too, with 0 only.
BENCHMARK(Decode)->ArgNames({"Hz", "low_cpu"})->ArgsProduct({{16000, 32000}, {0}});

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
