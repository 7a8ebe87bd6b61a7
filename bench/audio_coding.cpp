// How much of one core the audio coding module takes, on a minute of recorded speech.
//
// Counters: real_time is the share of real time in percent; allocations are per 10 ms.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <vector>

#include "bench/allocations.h"
#include "common_audio/audio_frame.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "modules/audio_coding/band_extension/acm_bwe.h"
#include "modules/audio_coding/codecs/g722/g722.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// Each benchmark builds its codec object once, then hands Measure a callable that deals with one
// block of 160 samples. Measure walks the shared recording in order, so the codec's state carries
// over from block to block and from one pass to the next. Speech() loads the recording at its
// first call, which Measure makes before its clock starts.
const std::vector<int16_t>& Speech() {
  static const std::vector<int16_t> speech = RecordedSpeech("en", 60);
  return speech;
}

// Runs a minute of blocks of 10 ms through the work.
template <typename Work>
void Measure(benchmark::State& state, const Work& work) {
  // At 16 kHz a minute has 960000 samples, which gives 6000 blocks; a shorter rest at the end is
  // dropped.
  const int blocks = static_cast<int>(Speech().size()) / 160;
  std::chrono::duration<double> time{0};
  int64_t allocated = 0;
  for (auto _ : state) {
    // The counter belongs to the thread, so only what the work allocates on this thread counts.
    // Taking the difference around the loop leaves out the library's own allocations between
    // passes.
    const int64_t before = allocations;
    const auto start = std::chrono::steady_clock::now();
    for (int block = 0; block < blocks; ++block) work(block, &Speech()[160 * block]);
    time += std::chrono::steady_clock::now() - start;
    allocated += allocations - before;
  }
  const double all_blocks = static_cast<double>(blocks) * static_cast<double>(state.iterations());
  // If the 6000 blocks of one pass take 0.06 s, that is 0.06 s for 60 s of sound, or 0.1 percent.
  state.counters["real_time"] = 100 * time.count() / (all_blocks * 0.01);
  state.counters["allocations"] = static_cast<double>(allocated) / all_blocks;
}

G722Handle NewG722() {
  G722Instance* instance = nullptr;
  G722_Create(&instance);
  return G722Handle(instance);
}

void G722Encode(benchmark::State& state) {
  const G722Handle encoder = NewG722();
  // G.722 at 64 kbit/s makes one byte of two samples, so 160 samples fill 80 bytes.
  uint8_t bytes[80];
  Measure(state, [&](int, const int16_t* samples) {
    G722_Encode(encoder.get(), samples, 160, bytes);
    benchmark::DoNotOptimize(bytes);
  });
}

void G722Decode(benchmark::State& state) {
  const G722Handle encoder = NewG722();
  const G722Handle decoder = NewG722();
  std::vector<uint8_t> bytes(Speech().size() / 2);
  // The whole recording is encoded before Measure starts, so only decoding is timed. Block n then
  // begins at byte 80 * n.
  G722_Encode(encoder.get(), Speech().data(), static_cast<int>(Speech().size()), bytes.data());
  int16_t output[160];
  int16_t type;
  Measure(state, [&](int block, const int16_t*) {
    G722_Decode(decoder.get(), &bytes[80 * block], 80, output, &type);
    benchmark::DoNotOptimize(output);
  });
}

void BandExtension(benchmark::State& state) {
  AcmBwe bwe;
  int16_t upsampled[160];
  int16_t output[160];
  Measure(state, [&](int, const int16_t* samples) {
    int16_t narrow[80];
    for (int i = 0; i < 80; ++i) {
      // Halves the rate by averaging neighbours. The sum is formed as int, so 32767 + 32767
      // doesn't overflow before it is halved.
      narrow[i] = static_cast<int16_t>((samples[2 * i] + samples[2 * i + 1]) / 2);
    }
    bwe.Upsample(narrow, 80, upsampled);
    bwe.Process(upsampled, 160, output);
    benchmark::DoNotOptimize(output);
  });
}

class Sink : public AudioPacketizationCallback {
 public:
  // Marks the payload as used, so that the compiler can't drop the work behind it.
  int32_t SendData(int32_t, uint8_t, uint32_t, const uint8_t* payload, uint16_t,
                   const FragmentationHeader*) override {
    benchmark::DoNotOptimize(payload);
    return 0;
  }
};

// L16 at 16 kHz from captured frame to payload, with voice detection.
void SendL16(benchmark::State& state) {
  const std::unique_ptr<AudioCodingModule> module(AudioCodingModule::Create(1));
  CodecInst codec;
  AudioCodingModule::Codec(1, &codec);
  // 320 samples are 20 ms, so a packet spans two blocks.
  codec.pacsize = 320;
  Sink sink;
  module->RegisterSendCodec(codec);
  module->RegisterTransportCallback(&sink);
  module->SetVAD(false, true, 0);
  AudioFrame frame;
  frame.sample_rate_hz_ = 16000;
  frame.samples_per_channel_ = 160;
  Measure(state, [&](int, const int16_t* samples) {
    std::copy_n(samples, 160, frame.data_);
    module->Add10MsData(frame);
    module->Process();
    // The timestamp counts samples: 160 more for each block keeps the frames adjacent in time.
    frame.timestamp_ += 160;
  });
}

// One iteration is a whole pass through the minute, so the library's own time column is per minute
// of speech, unlike the counters.
BENCHMARK(G722Encode)->Unit(benchmark::kMillisecond);
BENCHMARK(G722Decode)->Unit(benchmark::kMillisecond);
BENCHMARK(BandExtension)->Unit(benchmark::kMillisecond);
BENCHMARK(SendL16)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
