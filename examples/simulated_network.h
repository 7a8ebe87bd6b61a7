// A network between processes: packets are delayed, jittered, reordered and lost, the same way in
// every run with the same seed.
#ifndef EXAMPLES_SIMULATED_NETWORK_H_
#define EXAMPLES_SIMULATED_NETWORK_H_

#include <cstdint>
#include <vector>

struct NetworkPacket {
  uint32_t from;
  uint32_t timestamp;
  uint16_t sequence_number;
  uint8_t payload_type;
  uint32_t length;
  uint8_t data[4000];
};

struct NetworkSettings {
  int delay_ms = 20;
  int jitter_ms = 0;        // up to this much more, drawn for each packet
  double loss_percent = 0;  // of the packets on each way
  uint32_t seed = 1;
};

// One end of a connection to the network; used by one user's process.
class NetworkSocket {
 public:
  explicit NetworkSocket(int descriptor) : descriptor_(descriptor) {}
  bool Send(const NetworkPacket& packet) const;
  // False when nothing came in time.
  bool Receive(NetworkPacket* packet, int timeout_ms) const;

 private:
  int descriptor_;
};

// Carries packets from each socket to all others until every user has closed its end. Answers how
// many were lost on the way to each.
std::vector<int> RunNetwork(const std::vector<int>& sockets, const NetworkSettings& settings);

#endif  // EXAMPLES_SIMULATED_NETWORK_H_
