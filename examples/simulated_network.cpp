// The network's single loop: take what was sent, deliver what is due.
#include "simulated_network.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <random>
#include <thread>
#include <utility>

namespace {

using Clock = std::chrono::steady_clock;

size_t WireSize(const NetworkPacket& packet) {
  return offsetof(NetworkPacket, data) + packet.length;
}

// A sender may have two streams, of which each receiver gets the one it wishes. It changes with a
// key frame, so that a wish for a stream that is not sent leaves the present one.
class StreamChoice {
 public:
  bool Wants(uint32_t to, const NetworkPacket& packet) {
    if (packet.kind == PacketKind::kStreamWish) {
      streams_[{packet.from, packet.to}].wish = packet.video.stream;
    }
    if (packet.kind != PacketKind::kPicture) return true;
    Stream& stream = streams_[{to, packet.from}];
    if (packet.video.flags & kSingleStream) {  // also after there were two
      stream.present = 0;
      return true;
    }
    const bool begins = packet.video.frame_kind == 0 && packet.video.packet_index == 0;
    if (begins && packet.video.stream == stream.wish) stream.present = stream.wish;
    return packet.video.stream == stream.present;
  }

 private:
  static constexpr int kSingleStream = 1;
  struct Stream {
    int wish = 0, present = 0;
  };
  std::map<std::pair<uint32_t, uint32_t>, Stream> streams_;  // by receiver and sender
};

struct Delivery {
  int socket;
  std::shared_ptr<const NetworkPacket> packet;
};

// Delivers on a thread of its own, which may wait for room.
class WaitingSender {
 public:
  WaitingSender() : thread_([this] { Run(); }) {}
  ~WaitingSender() {
    Queue({-1, nullptr});
    thread_.join();
  }
  void Queue(Delivery delivery) {
    std::lock_guard<std::mutex> guard(lock_);
    queue_.push_back(std::move(delivery));
    ready_.notify_one();
  }

 private:
  void Run() {
    while (true) {
      std::unique_lock<std::mutex> guard(lock_);
      ready_.wait(guard, [this] { return !queue_.empty(); });
      const Delivery delivery = std::move(queue_.front());
      queue_.pop_front();
      guard.unlock();
      if (!delivery.packet) return;
      send(delivery.socket, delivery.packet.get(), WireSize(*delivery.packet), MSG_NOSIGNAL);
    }
  }

  std::mutex lock_;
  std::condition_variable ready_;
  std::deque<Delivery> queue_;
  std::thread thread_;
};

}  // namespace

HomeLines::HomeLines(std::vector<Way> ways, double call_seconds)
    : ways_(std::move(ways)), call_seconds_(call_seconds), lines_(ways_.size()) {}

double HomeLines::PartSeconds(size_t to) const {
  return call_seconds_ / static_cast<double>(ways_[to].rates.size());
}

std::optional<Clock::time_point> HomeLines::Pass(size_t to, size_t bytes) {
  constexpr size_t kHeaders = 28;  // IP and UDP
  constexpr std::chrono::milliseconds kQueue(300);
  const Clock::time_point now = Clock::now();
  const std::vector<int>& rates = ways_[to].rates;
  if (rates.empty()) return now;
  std::lock_guard<std::mutex> guard(lock_);
  if (begin_ == Clock::time_point()) begin_ = now;
  const double parts = std::chrono::duration<double>(now - begin_).count() / PartSeconds(to);
  const size_t part = std::min(static_cast<size_t>(parts), rates.size() - 1);
  Line& line = lines_[to];
  line.free = std::max(line.free, now);
  const auto wait = line.free - now;
  if (wait > kQueue) return {};
  line.free +=
      std::chrono::nanoseconds(8'000'000 * (bytes + kHeaders) / static_cast<size_t>(rates[part]));
  if (parts - static_cast<double>(part) >= 0.5) {
    line.parts[part].bytes += bytes + kHeaders;
    line.parts[part].packets += 1;
    line.parts[part].wait_ms += std::chrono::duration<double, std::milli>(wait).count();
  }
  return line.free;
}

std::vector<HomeLines::Part> HomeLines::Use(size_t to) const {
  std::vector<Part> use;
  const std::vector<int>& rates = ways_[to].rates;
  for (size_t i = 0; i < rates.size(); ++i) {
    const auto& part = lines_[to].parts[i];
    use.push_back(
        {rates[i],
         100 * 8 * static_cast<double>(part.bytes) / 1000 / (PartSeconds(to) / 2) / rates[i],
         part.wait_ms / static_cast<double>(std::max<size_t>(1, part.packets))});
  }
  return use;
}

bool NetworkSocket::Send(const NetworkPacket& packet) const {
  return send(descriptor_, &packet, WireSize(packet), MSG_DONTWAIT | MSG_NOSIGNAL) > 0;
}

bool NetworkSocket::SendWaiting(const NetworkPacket& packet) const {
  return send(descriptor_, &packet, WireSize(packet), MSG_NOSIGNAL) > 0;
}

bool NetworkSocket::Receive(NetworkPacket* packet) const {
  return recv(descriptor_, packet, sizeof(*packet), 0) > 0;
}

void NetworkSocket::StopReceiving() const { shutdown(descriptor_, SHUT_RD); }

std::vector<int> RunNetwork(const std::vector<int>& sockets, const NetworkSettings& settings,
                            HomeLines* lines) {
  std::mt19937 random(settings.seed);
  std::multimap<Clock::time_point, Delivery> under_way;
  std::vector<int> lost_to(sockets.size());
  StreamChoice streams;
  std::vector<pollfd> open;
  for (int socket : sockets) open.push_back({socket, POLLIN, 0});
  const std::unique_ptr<WaitingSender> sender =
      settings.waits_for_room ? std::make_unique<WaitingSender>() : nullptr;
  while (!open.empty()) {
    int wait_ms = 100;
    if (!under_way.empty()) {
      const auto left = under_way.begin()->first - Clock::now();
      const auto left_ms = std::chrono::ceil<std::chrono::milliseconds>(left).count();
      wait_ms = static_cast<int>(std::clamp<long long>(left_ms, 0, 100));
    }
    poll(open.data(), open.size(), wait_ms);
    for (size_t i = open.size(); i-- > 0;) {
      if (!open[i].revents) continue;
      const auto packet = std::make_shared<NetworkPacket>();
      if (recv(open[i].fd, packet.get(), sizeof(NetworkPacket), MSG_DONTWAIT) <= 0) {
        open.erase(open.begin() + static_cast<ptrdiff_t>(i));
        continue;
      }
      for (size_t to = 0; to < sockets.size(); ++to) {
        if (sockets[to] == open[i].fd || (packet->to != 0 && packet->to != to + 1)) continue;
        if (!streams.Wants(static_cast<uint32_t>(to + 1), *packet)) continue;
        const double lost = std::uniform_real_distribution<>(0, 100)(random);
        const int jitter = std::uniform_int_distribution<>(0, lines->To(to).jitter_ms)(random);
        const auto passed = lines->Pass(to, packet->length);
        // Wishes go with the host's own messages, which arrive for certain.
        const bool is_wish = packet->kind == PacketKind::kStreamWish;
        if (!is_wish && (!passed || lost < lines->To(to).loss_percent)) {
          ++lost_to[to];
          continue;
        }
        const auto delay = std::chrono::milliseconds(settings.delay_ms + jitter);
        under_way.emplace(passed.value_or(Clock::now()) + delay, Delivery{sockets[to], packet});
      }
    }
    while (!under_way.empty() && under_way.begin()->first <= Clock::now()) {
      const Delivery& due = under_way.begin()->second;
      if (sender) {
        sender->Queue(due);
      } else {
        send(due.socket, due.packet.get(), WireSize(*due.packet), MSG_DONTWAIT | MSG_NOSIGNAL);
      }
      under_way.erase(under_way.begin());
    }
  }
  return lost_to;
}
