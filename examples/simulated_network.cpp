// The network's single loop: take what was sent, deliver what is due.
#include "simulated_network.h"

#include <errno.h>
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

// Leaves out the unused end of `data`. `length` must not exceed the size of that array.
size_t WireSize(const NetworkPacket& packet) {
  return offsetof(NetworkPacket, data) + packet.length;
}

// A sender may have two streams, of which each receiver gets the one it wishes. It changes with a
// key frame, so that a wish for a stream that is not sent leaves the present one.
class StreamChoice {
 public:
  // Asked once for each receiver of a packet, and it also keeps the state: wishes and departures
  // are noted here on their way through. Packets other than pictures pass.
  bool Wants(uint32_t to, const NetworkPacket& packet) {
    if (packet.kind == PacketKind::kStreamWish) {
      // Who wishes is the receiver of the stream, so `from` comes first in the key here, while
      // pictures are looked up by {to, from}.
      streams_[{packet.from, packet.to}].wish = packet.video.stream;
    }
    if (packet.kind == PacketKind::kLeft) {  // who comes back gets and sends the main one at first
      std::erase_if(streams_, [&](const auto& one) {
        return one.first.first == packet.from || one.first.second == packet.from;
      });
    }
    if (packet.kind != PacketKind::kPicture) return true;
    Stream& stream = streams_[{to, packet.from}];
    if (packet.video.flags & kSingleStream) {  // also after there were two
      // The wish stays, so once two streams are sent again, the next key frame of the wished one
      // switches back to it.
      stream.present = 0;
      return true;
    }
    // Only the first packet of a key frame can switch, so no receiver changes over in mid-frame.
    // With a wish for 1, stream 0 goes on until stream 1 begins a key frame; from then on stream 0
    // is held back.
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
    // The empty packet marks the end. It queues behind all others, so these are still sent before
    // the thread is joined.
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
      // Sending may block for long; with the lock still held, Queue would block the network's loop
      // as well.
      guard.unlock();
      if (!delivery.packet) return;
      // Waits while the receiver's socket is full, and all later deliveries wait with it.
      // MSG_NOSIGNAL turns a closed end into an error instead of a SIGPIPE.
      send(delivery.socket, delivery.packet.get(), WireSize(*delivery.packet), MSG_NOSIGNAL);
    }
  }

  std::mutex lock_;
  std::condition_variable ready_;
  std::deque<Delivery> queue_;
  // Declared last, because Run uses the members above as soon as the thread starts.
  std::thread thread_;
};

}  // namespace

HomeLines::HomeLines(std::vector<Way> ways, double call_seconds, std::function<double()> seconds)
    : ways_(std::move(ways)),
      call_seconds_(call_seconds),
      seconds_(std::move(seconds)),
      lines_(ways_.size()) {
  for (size_t i = 0; i < ways_.size(); ++i) lines_[i].loads.resize(ways_[i].size());
}

// The stretch before the first one that begins later; the ways must be sorted by `from`. With
// stretches from 0, 10 and 20 s, second 10 gives index 1. A time before the first stretch gives
// index 0.
size_t HomeLines::StretchAt(size_t to, double seconds) const {
  const auto next = std::ranges::upper_bound(ways_[to], seconds, {}, &Stretch::from);
  return static_cast<size_t>(std::max<ptrdiff_t>(next - ways_[to].begin(), 1)) - 1;
}

double HomeLines::EndOf(size_t to, size_t stretch) const {
  return stretch + 1 < ways_[to].size() ? ways_[to][stretch + 1].from : call_seconds_;
}

const Stretch& HomeLines::To(size_t user) const { return ways_[user][StretchAt(user, seconds_())]; }

// Keeps no real queue, only the time at which the line will have sent all it accepted. A packet's
// own time is added to that, and the result is when it has passed.
std::optional<Clock::time_point> HomeLines::Pass(size_t to, size_t bytes) {
  constexpr size_t kHeaders = 28;  // IP and UDP
  constexpr std::chrono::milliseconds kQueue(300);
  const Clock::time_point now = Clock::now();
  const double seconds = seconds_();
  const size_t at = StretchAt(to, seconds);
  const Stretch& stretch = ways_[to][at];
  const double end = EndOf(to, at);
  const Clock::time_point moves = stretch.stands_still
                                      ? now + std::chrono::duration_cast<Clock::duration>(
                                                  std::chrono::duration<double>(end - seconds))
                                      : now;
  // No limit means no queue and no entry in the loads, and the division by the rate below is
  // avoided.
  if (stretch.rate == 0) return moves;
  std::lock_guard<std::mutex> guard(lock_);
  Line& line = lines_[to];
  // An idle line starts from the present; time it did not use is not saved up for a later burst.
  line.free = std::max(line.free, moves);
  // Measured from `moves`, so a standstill itself does not fill the queue. A refused packet takes
  // no time on the line.
  if (line.free - moves > kQueue) return {};
  const double wait_ms = std::chrono::duration<double, std::milli>(line.free - now).count();
  // At 1000 kbit/s, 972 bytes and 28 of headers take 8,000,000 * 1000 / 1000 ns = 8 ms.
  line.free +=
      std::chrono::nanoseconds(8'000'000 * (bytes + kHeaders) / static_cast<size_t>(stretch.rate));
  if (seconds - stretch.from >= (end - stretch.from) / 2) {
    Load& load = line.loads[at];
    load.bytes += bytes + kHeaders;
    load.packets += 1;
    load.wait_ms += wait_ms;
  }
  return line.free;
}

// Reads the loads without the lock, so no Pass may run at the same time.
std::vector<HomeLines::Part> HomeLines::Use(size_t to) const {
  std::vector<Part> use;
  for (size_t i = 0; i < ways_[to].size(); ++i) {
    const Stretch& stretch = ways_[to][i];
    const Load& load = lines_[to].loads[i];
    if (stretch.rate == 0 || stretch.stands_still) continue;
    const double half = (EndOf(to, i) - stretch.from) / 2;
    // 500,000 bytes in a half of 5 s are 800 kbit/s, which is 80 percent of a rate of 1000.
    // Without packets the wait is 0.
    use.push_back({stretch.rate,
                   100 * 8 * static_cast<double>(load.bytes) / 1000 / half / stretch.rate,
                   load.wait_ms / static_cast<double>(std::max<size_t>(1, load.packets))});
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
  constexpr int kPatienceMs = 100;
  while (!stopped_) {
    const ssize_t size = recv(descriptor_, packet, sizeof(*packet), MSG_DONTWAIT);
    // Nothing there yet is the one case that goes on waiting; an end of the connection or another
    // error answers false.
    if (size >= 0 || errno != EAGAIN) return size > 0;
    pollfd file = {descriptor_, POLLIN, 0};
    poll(&file, 1, kPatienceMs);
  }
  return false;
}

void NetworkSocket::StopReceiving() const {
  stopped_ = true;
  // A shutdown would act on the socket itself, also for processes that use it later. For these
  // only the flag is set, which Receive sees after at most one wait of 100 ms.
  if (!others_follow_) shutdown(descriptor_, SHUT_RD);
}

void NetworkSocket::Discard() const {
  char none;
  while (recv(descriptor_, &none, 1, MSG_DONTWAIT) > 0) {
  }
}

// Each round waits for packets or the next due time, takes at most one packet from each socket,
// then sends what is due. When the last socket has closed, packets still under way are dropped
// without being counted as lost.
std::vector<int> RunNetwork(const std::vector<int>& sockets, const NetworkSettings& settings,
                            HomeLines* lines) {
  std::mt19937 random(settings.seed);
  // Sorted by due time, so jitter alone can let a packet overtake an earlier one.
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
      // Rounded up: with 0.4 ms left, a wait of 0 would keep the loop spinning until the packet is
      // due.
      const auto left_ms = std::chrono::ceil<std::chrono::milliseconds>(left).count();
      wait_ms = static_cast<int>(std::clamp<long long>(left_ms, 0, 100));
    }
    poll(open.data(), open.size(), wait_ms);
    // Backwards, so that erasing an entry does not shift those still to be visited.
    for (size_t i = open.size(); i-- > 0;) {
      if (!open[i].revents) continue;
      const auto packet = std::make_shared<NetworkPacket>();
      if (recv(open[i].fd, packet.get(), sizeof(NetworkPacket), MSG_DONTWAIT) <= 0) {
        // Only the poll list shrinks. `sockets` stays whole, since a user's number is the index
        // there plus 1.
        open.erase(open.begin() + static_cast<ptrdiff_t>(i));
        continue;
      }
      for (size_t to = 0; to < sockets.size(); ++to) {
        if (sockets[to] == open[i].fd || (packet->to != 0 && packet->to != to + 1)) continue;
        if (!streams.Wants(static_cast<uint32_t>(to + 1), *packet)) continue;
        const Stretch& way = lines->To(to);
        // Both draws come before the fate is known, so a lost packet moves the random sequence on
        // just as one that arrives.
        const double lost = std::uniform_real_distribution<>(0, 100)(random);
        const int jitter = std::uniform_int_distribution<>(0, way.jitter_ms)(random);
        // Comes before the loss is decided, so a packet lost by chance has still used its time on
        // the line.
        const auto passed = lines->Pass(to, packet->length);
        // These are the host's own messages, which arrive for certain.
        const bool is_own =
            packet->kind == PacketKind::kStreamWish || packet->kind == PacketKind::kLeft;
        if (!is_own && (!passed || lost < way.loss_percent)) {
          ++lost_to[to];
          continue;
        }
        const auto delay = std::chrono::milliseconds(way.delay_ms + jitter);
        // Only the host's own messages get here without a time from Pass; they skip the full queue
        // but not the delay.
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
