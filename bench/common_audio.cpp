// What 10 ms of sound cost in each routine, as a share of real time (one core).
#include <benchmark/benchmark.h>

#include <ctime>
#include <vector>

#include "common_audio/real_dft.h"
#include "common_audio/resampler/push_resampler.h"
#include "common_audio/resampler/resampler.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "common_audio/vad/vad.h"

namespace OrvanRTC {
namespace {

// Measures the sound routines one by one, each on 10 ms of input or on the work that falls due in
// that time. A benchmark prepares its buffers and states first, then creates a ShareOfRealTime,
// whose destructor reports the processor time used since. Set-up therefore belongs above that
// object, and whatever stands between it and the end of the function is counted. Noise supplies
// the input: the seed is fixed, so every run works on the same samples, and 16384 is subtracted to
// centre them around zero.
std::vector<int16_t> Noise(int length) {
  uint32_t seed = 1;
  std::vector<int16_t> noise(length);
  for (int16_t& sample : noise) sample = static_cast<int16_t>(SplRandUniform(&seed) - 16384);
  return noise;
}

// Stands before the measured loop, each round of which handles 10 ms of sound.
class ShareOfRealTime {
 public:
  explicit ShareOfRealTime(benchmark::State& state) : state_(state) {}
  // Reports when the benchmark returns. 100000 rounds stand for 1000 seconds of sound, so 2
  // seconds of processor time make 0.2 percent.
  ~ShareOfRealTime() {
    const double seconds = static_cast<double>(std::clock() - start_) / CLOCKS_PER_SEC;
    state_.counters["% of real time"] =
        100 * seconds / (0.01 * static_cast<double>(state_.iterations()));
  }

 private:
  benchmark::State& state_;
  // Starts with the construction of the object, which is why it is declared last before the loop.
  const std::clock_t start_ = std::clock();  // of the processor, as others may keep it busy
};

void PushResamplerMono(benchmark::State& state) {
  const int in_hz = static_cast<int>(state.range(0)), out_hz = static_cast<int>(state.range(1));
  // A hundredth of the rate is 10 ms: 480 samples at 48000 Hz, 441 at 44100 Hz.
  const std::vector<int16_t> in = Noise(in_hz / 100);
  std::vector<int16_t> out(out_hz / 100);
  // Lives across the rounds, so the loop measures a running stream and not the start of one.
  PushResampler resampler;
  const ShareOfRealTime share(state);
  for (auto _ : state) {
    Resample(in.data(), in_hz / 100, 1, in_hz, out.data(), out_hz / 100, 1, out_hz, &resampler);
    // Makes the compiler assume that the output is read, so it can't drop the writes.
    benchmark::ClobberMemory();
  }
}
BENCHMARK(PushResamplerMono)->Args({48000, 16000})->Args({16000, 48000})->Args({44100, 48000});

void FixedPointResampler(benchmark::State& state) {
  const int in_hz = static_cast<int>(state.range(0)), out_hz = static_cast<int>(state.range(1));
  const std::vector<int16_t> in = Noise(in_hz / 100);
  std::vector<int16_t> out(out_hz / 100);
  Resampler resampler(in_hz, out_hz, kResamplerSynchronous);
  int length = 0;
  const ShareOfRealTime share(state);
  for (auto _ : state) {
    resampler.Push(in.data(), in_hz / 100, out.data(), out_hz / 100, &length);
    benchmark::ClobberMemory();
  }
}
// The last pair turns 220 samples into 160, a ratio of 11 to 8 where the others are whole numbers.
BENCHMARK(FixedPointResampler)->Args({48000, 16000})->Args({16000, 8000})->Args({22000, 16000});

void VoiceDetector(benchmark::State& state) {
  const int length = static_cast<int>(state.range(0)) / 100;
  // One second of noise, cut into 100 frames, so the detector does not get the same frame each
  // time.
  const std::vector<int16_t> noise = Noise(length * 100);
  VadInst* vad = nullptr;
  RtcVad_Create(&vad);
  RtcVad_Init(vad);
  int frame = 0;
  const ShareOfRealTime share(state);
  for (auto _ : state) {
    // The remainder is taken before the product: at 16000 Hz, frame 101 starts at sample 1 * 160.
    // The rate is length * 100 again.
    benchmark::DoNotOptimize(
        RtcVad_Process(vad, length * 100, &noise[frame++ % 100 * length], length));
  }
  RtcVad_Free(vad);
}
BENCHMARK(VoiceDetector)->Arg(8000)->Arg(16000)->Arg(48000);

void BandSplitAndJoin(benchmark::State& state) {
  const std::vector<int16_t> in = Noise(kSplQmfBlock);
  int16_t low[kSplQmfBlock / 2], high[kSplQmfBlock / 2], out[kSplQmfBlock];
  // Two states for splitting and two for joining. They start at zero and carry the filters from
  // block to block, so no two filters may share one.
  int32_t states[4][kSplQmfStateSize] = {};
  const ShareOfRealTime share(state);
  for (auto _ : state) {
    SplQmfAnalysis(in.data(), low, high, states[0], states[1]);
    SplQmfSynthesis(low, high, out, states[2], states[3]);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(BandSplitAndJoin);

// The sizes of the jitter buffer's searches, once every 10 ms.
void CrossCorrelation(benchmark::State& state) {
  SplInit();
  const std::vector<int16_t> in = Noise(400);
  int32_t lags[60];
  const ShareOfRealTime share(state);
  for (auto _ : state) {
    // 60 lags over 60 samples each, the second sequence moving on by one sample a lag; the
    // furthest sample read is 60 + 59 + 59 = 178.
    SplCrossCorrelation(lags, in.data(), in.data() + 60, 60, 60, 4, 1);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(CrossCorrelation);

void DotProduct(benchmark::State& state) {
  const std::vector<int16_t> in = Noise(480);
  const ShareOfRealTime share(state);
  for (auto _ : state) {
    // The result is a plain return value that nobody uses, so it has to be handed over or the call
    // might be removed.
    benchmark::DoNotOptimize(SplDotProductScaled(in.data(), in.data(), 480, 6));
  }
}
BENCHMARK(DotProduct);

void FilterMA(benchmark::State& state) {
  const std::vector<int16_t> in = Noise(490);
  const std::vector<int16_t> taps = Noise(9);
  std::vector<int16_t> out(480);
  const ShareOfRealTime share(state);
  for (auto _ : state) {
    // Nine taps reach eight samples back. Starting at 8, the first output reads from in[0] and the
    // last one ends at in[487], within the 490.
    SplFilterMAQ12(in.data() + 8, out.data(), taps.data(), 9, 480);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(FilterMA);

void FixedPointFft(benchmark::State& state) {
  SplInit();
  const std::vector<int16_t> in = Noise(256);
  // 256 real samples give 129 complex values from zero to half the rate, which are 258 numbers.
  int16_t spectrum[258], back[256];
  // The order is the power of two: 2 to the 8th is 256.
  SplRealFft* fft = SplRealFftCreate(8);
  const ShareOfRealTime share(state);
  for (auto _ : state) {
    SplRealFftForward(fft, in.data(), spectrum);
    SplRealFftInverse(fft, spectrum, back);
    benchmark::ClobberMemory();
  }
  SplRealFftFree(fft);
}
BENCHMARK(FixedPointFft);

void FloatDft(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  std::vector<float> data(n, 0.5f), w(n / 2);
  std::vector<int> ip(2 + n);
  const ShareOfRealTime share(state);
  for (auto _ : state) {
    RealDft(n, 1, data.data(), ip.data(), w.data());
    RealDft(n, -1, data.data(), ip.data(), w.data());
    // Forward and back together multiply by n / 2, which is 64 for 128 points. Without this the
    // values would grow by that factor every round until they overflow.
    for (float& value : data) value *= 2.0f / static_cast<float>(n);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(FloatDft)->Arg(128)->Arg(512);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
