// How much of one core the HVXC codec takes, at both bit rates.
//
// Counters, in processor time: core_percent is the share of real time; median_us and worst_us are
// per frame.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>
#include <vector>

#include "modules/audio_coding/codecs/hvxc/frame_format.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"

namespace OrvanRTC {
namespace {

constexpr int kFrames = 3000;  // a minute
using Payload = std::vector<uint8_t>;

// Other programs on the machine do not count.
double ThreadMicroseconds() {
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return 1e6 * static_cast<double>(time.tv_sec) + 1e-3 * static_cast<double>(time.tv_nsec);
}

class FrameTimes {
 public:
  template <typename Work>
  void Measure(const Work& work) {
    const double start = ThreadMicroseconds();
    work();
    microseconds_.push_back(ThreadMicroseconds() - start);
  }

  void Report(benchmark::State& state) {
    std::sort(microseconds_.begin(), microseconds_.end());
    double sum = 0;
    for (double time : microseconds_) sum += time;
    state.counters["core_percent"] = 100 * sum / static_cast<double>(microseconds_.size()) / 20000;
    state.counters["median_us"] = microseconds_[microseconds_.size() / 2];
    state.counters["worst_us"] = microseconds_.back();
  }

 private:
  std::vector<double> microseconds_;
};

// Syllables: vowels of changing pitch, with consonants between.
std::vector<Payload> Syllables(int32_t bit_rate) {
  std::vector<Payload> payloads(kFrames, Payload(bit_rate / 400));
  for (int i = 0; i < kFrames; ++i) {
    HvxcFrameIndices frame = {};
    frame.lsp[0] = i / 5 % 32;
    frame.vuv = i % 10 < 6 ? 1 + i / 10 % 3 : 0;
    frame.pitch = 30 + i / 10 % 60;
    frame.envelope_gain = 15;
    frame.noise.shape[0] = i % 64;
    frame.noise.gain[0] = i % 8;
    pack_bits_fixed(frame, bit_rate == 4000 ? kHvxcRate4000 : kHvxcRate2000, payloads[i].data());
  }
  return payloads;
}

void Decode(benchmark::State& state) {
  const int32_t bit_rate = static_cast<int32_t>(state.range(0));
  const std::vector<Payload> payloads = Syllables(bit_rate);
  FrameTimes times;
  for (auto _ : state) {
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
