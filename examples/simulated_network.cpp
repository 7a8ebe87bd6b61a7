// The network's single loop: take what was sent, deliver what is due.
#include "simulated_network.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <map>
#include <random>

namespace {

using Clock = std::chrono::steady_clock;

size_t WireSize(const NetworkPacket& packet) {
  return offsetof(NetworkPacket, data) + packet.length;
}

struct Delivery {
  int socket;
  NetworkPacket packet;
};

}  // namespace

bool NetworkSocket::Send(const NetworkPacket& packet) const {
  return send(descriptor_, &packet, WireSize(packet), MSG_DONTWAIT | MSG_NOSIGNAL) > 0;
}

bool NetworkSocket::Receive(NetworkPacket* packet, int timeout_ms) const {
  pollfd waiting = {descriptor_, POLLIN, 0};
  return poll(&waiting, 1, timeout_ms) > 0 &&
         recv(descriptor_, packet, sizeof(*packet), MSG_DONTWAIT) > 0;
}

std::vector<int> RunNetwork(const std::vector<int>& sockets, const NetworkSettings& settings) {
  std::mt19937 random(settings.seed);
  std::multimap<Clock::time_point, Delivery> under_way;
  std::vector<int> lost_to(sockets.size());
  std::vector<pollfd> open;
  for (int socket : sockets) open.push_back({socket, POLLIN, 0});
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
      Delivery delivery;
      if (recv(open[i].fd, &delivery.packet, sizeof(delivery.packet), MSG_DONTWAIT) <= 0) {
        open.erase(open.begin() + static_cast<ptrdiff_t>(i));
        continue;
      }
      for (size_t to = 0; to < sockets.size(); ++to) {
        if (sockets[to] == open[i].fd) continue;
        const double lost = std::uniform_real_distribution<>(0, 100)(random);
        const int jitter = std::uniform_int_distribution<>(0, settings.jitter_ms)(random);
        if (lost < settings.loss_percent) {
          ++lost_to[to];
          continue;
        }
        delivery.socket = sockets[to];
        const auto delay = std::chrono::milliseconds(settings.delay_ms + jitter);
        under_way.emplace(Clock::now() + delay, delivery);
      }
    }
    while (!under_way.empty() && under_way.begin()->first <= Clock::now()) {
      const Delivery& due = under_way.begin()->second;
      send(due.socket, &due.packet, WireSize(due.packet), MSG_DONTWAIT | MSG_NOSIGNAL);
      under_way.erase(under_way.begin());
    }
  }
  return lost_to;
}
