// A network between processes: packets are delayed, jittered, reordered and lost, the same way in
// every run with the same seed.
#ifndef EXAMPLES_SIMULATED_NETWORK_H_
#define EXAMPLES_SIMULATED_NETWORK_H_

#include <chat_engine/video_engine.h>

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <vector>

enum class PacketKind : uint8_t {
  kVoice,
  kPicture,
  kMessage,
  kStreamWish,  // the sender wants the stream that is named in `video`
  kLeft,        // the sender is gone
};

struct NetworkPacket {
  PacketKind kind = PacketKind::kVoice;
  uint32_t from = 0;
  uint32_t to = 0;  // 0: all others
  // Of voice.
  uint32_t timestamp = 0;
  uint16_t sequence_number = 0;
  uint8_t payload_type = 0;
  // Of video: what the engine gave with the packet and wants back with it. The pointer in it means
  // nothing on the other side.
  OrvanRTC::VideoPacketInfo video{};
  uint32_t length = 0;
  uint8_t data[4000];
};

// How the way to a user is from some moment of the call on.
struct Stretch {
  double from = 0;          // s
  int rate = 0;             // kbit/s; 0: no limit
  double loss_percent = 0;  // of the packets
  int delay_ms = 20;
  int jitter_ms = 0;          // up to this much more, drawn for each packet
  bool stands_still = false;  // what comes waits for the next stretch
};
using Way = std::vector<Stretch>;  // the first one begins with the call; not empty

// The ways to the users, as narrow as a home line: what does not fit waits up to 300 ms, then it is
// lost. Any thread may use them.
class HomeLines {
 public:
  // seconds: how long the call has lasted, 0 before its begin.
  HomeLines(std::vector<Way> ways, double call_seconds, std::function<double()> seconds);

  const Stretch& To(size_t user) const;  // as the way is now

  // When a packet that comes now has passed the way to a user, or nothing when it is lost.
  std::optional<std::chrono::steady_clock::time_point> Pass(size_t to, size_t bytes);

  // Of the later half of each stretch with a limit, when the engines have had time to find it.
  struct Part {
    int rate;
    double used_percent;
    double wait_ms;  // in the queue, on average
  };
  std::vector<Part> Use(size_t to) const;  // when nobody sends any more

 private:
  struct Load {
    size_t bytes = 0, packets = 0;
    double wait_ms = 0;
  };
  struct Line {
    std::chrono::steady_clock::time_point free;  // when all has passed
    std::vector<Load> loads;                     // of the stretches
  };

  size_t StretchAt(size_t to, double seconds) const;
  double EndOf(size_t to, size_t stretch) const;

  std::mutex lock_;
  const std::vector<Way> ways_;
  const double call_seconds_;
  const std::function<double()> seconds_;
  std::vector<Line> lines_;
};

struct NetworkSettings {
  uint32_t seed = 1;
  // A socket takes some 90 packets at once. What finds no room is lost, or waits on a thread that
  // only sends.
  bool waits_for_room = false;
};

// One end of a connection to the network; used by one user's process.
class NetworkSocket {
 public:
  // Other processes may use it later.
  explicit NetworkSocket(int descriptor, bool others_follow = false)
      : descriptor_(descriptor), others_follow_(others_follow) {}
  bool Send(const NetworkPacket& packet) const;         // false, and it is lost, without room
  bool SendWaiting(const NetworkPacket& packet) const;  // false when the network is gone
  bool Receive(NetworkPacket* packet) const;            // waits; false after StopReceiving
  void StopReceiving() const;
  void Discard() const;  // what waits to be received

 private:
  const int descriptor_;
  const bool others_follow_;
  mutable std::atomic<bool> stopped_{false};
};

// Carries packets from each socket to all others, or to the one they name, until every user has
// closed its end. The first socket is user 1's. Answers how many were lost on the way to each.
std::vector<int> RunNetwork(const std::vector<int>& sockets, const NetworkSettings& settings,
                            HomeLines* lines);

#endif  // EXAMPLES_SIMULATED_NETWORK_H_
