// Standard RTP with RED and ULPFEC: VP8 frames of ten packets are sent with five that protect them,
// every tenth packet gets lost, the rest is received and repaired.
//
// Counters: us_per_packet of media, core_percent at 1,000 media packets a second.
#include <benchmark/benchmark.h>

#include "tests/modules/rtp_rtcp/protected_stream.h"
#include "tests/modules/rtp_rtcp/receive_side.h"
#include "tools/cpu_time.h"

namespace OrvanRTC {
namespace {

void SendLoseAndRepair(benchmark::State& state) {
  ProtectedStream stream;
  size_t delivered = 0;
  ReceiveSide receive_side([&](std::span<const uint8_t>, const ReceivedRtpHeader&) {
    ++delivered;
    return 0;
  });
  size_t packet_number = 0;
  const double start_us = CpuMicroseconds();
  for (auto _ : state) {
    for (const SentPacket& packet : stream.SendFrame()) {
      if (++packet_number % 10 != 0) receive_side.Receive(packet.data);
    }
  }
  const double media_packets =
      static_cast<double>(state.iterations() * ProtectedStream::kMediaPackets);
  const double packet_us = (CpuMicroseconds() - start_us) / media_packets;
  state.counters["us_per_packet"] = packet_us;
  state.counters["core_percent"] = 100 * 1000 * packet_us / 1e6;
  state.counters["delivered_percent"] = 100 * static_cast<double>(delivered) / media_packets;
}
BENCHMARK(SendLoseAndRepair);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
