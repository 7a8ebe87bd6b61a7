// Protecting and repairing key frames, which leave with as many parity packets as data packets,
// beside the textbook's code that works byte by byte. All data packets of a frame are lost.
//
// Counters: MB_per_s of the frame, core_percent for 15 such frames a second.
#include <benchmark/benchmark.h>

#include <cstdint>
#include <cstdlib>
#include <vector>

#include "modules/vbfec/decoder/frame_collector.h"
#include "modules/vbfec/encoder/fec_rtp_encoder.h"
#include "tests/modules/vbfec/reference_code.h"
#include "tools/cpu_time.h"

namespace OrvanRTC {
namespace {

// Compares the engine's protection of key frames with a plain reference code doing the same work.
// KeyFrame makes a frame and all its packets; the first half of them carry data, the second half
// parity. Protect encodes the frame again and again, while Repair gives a FrameCollector the
// parity half only and rebuilds the frame from it. The two ByteByByte versions go through the same
// packets column by column. All four report through Measure and share the sizes set in Sizes.
constexpr double kFramesPerSecond = 15;

struct KeyFrame {
  explicit KeyFrame(int64_t kilobytes) : bytes(1024 * kilobytes) {
    uint32_t seed = 1;
    // A small generator with a fixed seed: the same frame every time, with no runs of equal bytes
    // that might make the work easier.
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>((seed = seed * 69069 + 1) >> 24);
    const int count = encoder.Encode(bytes, 0, 1, 1);
    packets.resize(count, std::vector<uint8_t>(kMaxFecPacketSize));
    // Each buffer has the full size when GetPacket writes into it and is then cut to the length
    // returned.
    for (int i = 0; i < count; ++i) packets[i].resize(encoder.GetPacket(packets[i], i));
  }

  std::vector<uint8_t> bytes;
  FecRtpEncoder encoder;
  std::vector<std::vector<uint8_t>> packets;
};

template <typename Work>
void Measure(benchmark::State& state, const KeyFrame& frame, const Work& work) {
  const double start_us = CpuMicroseconds();
  for (auto _ : state) work();
  const double frame_us = (CpuMicroseconds() - start_us) / static_cast<double>(state.iterations());
  // Bytes per microsecond are the same number as millions of bytes per second: 39936 bytes in 100
  // microseconds are 399 MB/s.
  state.counters["MB_per_s"] = static_cast<double>(frame.bytes.size()) / frame_us;
  // 100 microseconds a frame, 15 times a second, are 0.15 percent.
  state.counters["core_percent"] = 100 * kFramesPerSecond * frame_us / 1e6;
}

void Protect(benchmark::State& state) {
  KeyFrame frame(state.range(0));
  Measure(state, frame, [&] { frame.encoder.Encode(frame.bytes, 0, 1, 1); });
}

void Repair(benchmark::State& state) {
  const KeyFrame frame(state.range(0));
  FrameCollector collector;
  // Starts in the middle, so not one data packet reaches the collector.
  for (size_t i = frame.packets.size() / 2; i < frame.packets.size(); ++i) {
    FecPacketInfo info;
    FEC_RTP_get_info(frame.packets[i], info);
    collector.Add(info, frame.packets[i], 100, true, 0);
  }
  collector.TakeNext(0);
  const auto received = collector.TakeNext(1000);  // the frames before it are given up
  std::vector<uint8_t> output(frame.packets.size() * kMaxFecPacketSize);
  // Collecting was done once above; only the repair and the joining are repeated.
  Measure(state, frame, [&] { JoinPackets(*received, output); });
  // Checked after the clock has stopped. A wrong result ends the program, so no speed is reported
  // for it. The output has room to spare, and only the frame's length is compared.
  if (!std::equal(frame.bytes.begin(), frame.bytes.end(), output.begin())) std::abort();
}

void ProtectByteByByte(benchmark::State& state) {
  const KeyFrame frame(state.range(0));
  const size_t n = frame.packets.size() / 2;
  const ReferenceCode code(static_cast<int>(n));
  Measure(state, frame, [&] {
    // A column is the byte at the same place in every packet and forms one code word. The header
    // is left out, and all packets must be as long as the first.
    for (size_t column = kFecHeaderSize; column < frame.packets[0].size(); ++column) {
      ReferenceCode::Word word = {};
      for (size_t k = 0; k < n; ++k) word[k] = frame.packets[k][column];
      code.Encode(word);
      benchmark::DoNotOptimize(word);
    }
  });
}

void RepairByteByByte(benchmark::State& state) {
  const KeyFrame frame(state.range(0));
  const size_t n = frame.packets.size() / 2;
  const ReferenceCode code(static_cast<int>(n));
  std::vector<int> erasures(n);
  // Places 0 to n - 1 are the data packets, all of them marked as lost.
  for (size_t k = 0; k < n; ++k) erasures[k] = static_cast<int>(k);
  Measure(state, frame, [&] {
    for (size_t column = kFecHeaderSize; column < frame.packets[0].size(); ++column) {
      ReferenceCode::Word word = {};
      // Parity sits at the end of the word: with n = 20 the first goes to kGaloisOrder - 20 and
      // the last to kGaloisOrder - 1. The data places stay zero.
      for (size_t i = 0; i < n; ++i) word[kGaloisOrder - n + i] = frame.packets[n + i][column];
      code.Decode(word, erasures);
      // One comparison a column, against the first data packet, so that its cost hardly shows in
      // the time.
      if (word[0] != frame.packets[0][column]) std::abort();
    }
  });
}

void Sizes(benchmark::internal::Benchmark* bench) {
  bench->ArgName("KB")->Arg(19)->Arg(39)->Arg(98)->Unit(benchmark::kMillisecond);
}
BENCHMARK(Protect)->Apply(Sizes);
BENCHMARK(ProtectByteByByte)->Apply(Sizes);
BENCHMARK(Repair)->Apply(Sizes);
BENCHMARK(RepairByteByByte)->Apply(Sizes);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
