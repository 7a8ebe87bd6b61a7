// How the packets of one sender's pictures arrive here, for whoever judges the way.
#ifndef CHAT_ENGINE_VIDEO_VIEWS_PACKET_ARRIVAL_H_
#define CHAT_ENGINE_VIDEO_VIEWS_PACKET_ARRIVAL_H_

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <limits>
#include <optional>
#include <utility>

#include "common/wrapping.h"

namespace OrvanRTC {

// Without a lock of its own.
class PacketArrival {
 public:
  struct Packet {
    int32_t stream = 0;
    uint16_t sequence_number = 0;  // in the stream
    int32_t index = 0;             // in its picture
    uint32_t timestamp = 0;        // 90 kHz, when the picture was taken
  };
  // queued_ms: how long a first picture waits on the way, as far as others have shown it.
  void OnPacket(const Packet& packet, int64_t now_ms, int64_t queued_ms = 0) {
    last_packet_ms_ = now_ms;
    NotePacket(packet, now_ms);
    // The others may have left later.
    if (packet.index > 0) return;
    const int64_t took_ms = TookMs(packet, now_ms);
    if (since_ms_ < 0 || std::abs(took_ms) > kOtherClockMs) {
      first_took_ = Took(packet, now_ms);
      since_ms_ = now_ms;
      base_ms_ = -queued_ms;
      base_before_ms_ = kNone;
      least_ms_.reset();
      return;  // all others are compared with this one
    }
    if (now_ms - since_ms_ > kBaseMs) {
      base_before_ms_ = std::exchange(base_ms_, took_ms);
      since_ms_ = now_ms;
    }
    base_ms_ = std::min(base_ms_, took_ms);
    least_ms_ = std::min(least_ms_.value_or(took_ms), took_ms);
  }

  // Behind the quickest picture.
  int64_t LateMs(const Packet& packet, int64_t now_ms) const {
    return since_ms_ < 0 ? 0 : TookMs(packet, now_ms) - std::min(base_ms_, base_before_ms_);
  }

  struct Figures {
    // Of the quickest picture: so long has everything waited on the way. None without a picture.
    std::optional<int64_t> queued_ms;
    // Of the last twenty or more packets, also of those that parity replaces; at first 0.
    int32_t missing_percent = 0;
    // The stream, lately.
    bool has_begun = false;
  };
  // Whose camera is off tells nothing of the way.
  bool IsSilent(int64_t now_ms) const { return now_ms - last_packet_ms_ > kSilentMs; }
  // He has come lately, or started anew.
  bool IsNew(int64_t now_ms) const {
    return base_before_ms_ == kNone && now_ms - since_ms_ < kNewMs;
  }
  // Since the last time.
  Figures Take(int64_t now_ms) {
    for (Expected& expected : expected_packets_) {
      if (now_ms - expected.since_ms > kLatestMs) Count(&expected);
    }
    Figures figures;
    if (least_ms_) {
      figures.queued_ms = *least_ms_ - std::min(base_ms_, base_before_ms_);
      figures.has_begun = now_ms - begun_ms_ < kBeginsMs;
    }
    least_ms_.reset();
    if (expected_ >= kEnoughPackets || (expected_ > 0 && now_ms - counted_ms_ >= kCountedMs)) {
      missing_percent_ = 100 * (expected_ - arrived_) / expected_;
      expected_ = arrived_ = 0;
      counted_ms_ = now_ms;
    }
    figures.missing_percent = missing_percent_;
    return figures;
  }

 private:
  static uint32_t Took(const Packet& packet, int64_t now_ms) {
    return static_cast<uint32_t>(now_ms * kTicksPerMs) - packet.timestamp;
  }
  int64_t TookMs(const Packet& packet, int64_t now_ms) const {
    return TimestampDifference(Took(packet, now_ms), first_took_) / kTicksPerMs;
  }

  struct Expected {
    int64_t since_ms = 0;  // when it or a later one came
    bool is_open = false;  // not counted yet
    bool has_come = false;
  };
  // Picture numbers don't tell what was lost: some pictures are never sent.
  void NotePacket(const Packet& packet, int64_t now_ms) {
    const auto size = static_cast<int32_t>(expected_packets_.size());
    int32_t ahead = SequenceNumberDifference(packet.sequence_number, newest_);
    // Each stream has numbers of its own; their times are of one clock.
    if (stream_ != packet.stream || std::abs(ahead) >= size) {
      if (std::exchange(stream_, packet.stream) != packet.stream) begun_ms_ = now_ms;
      expected_packets_ = {};
      expected_ = arrived_ = missing_percent_ = 0;
      ahead = 1;
    }
    for (; ahead > 0; --ahead) {
      Expected& expected = At(packet.sequence_number - ahead + 1);
      Count(&expected);
      expected = {now_ms, true, false};
      newest_ = packet.sequence_number;
    }
    At(packet.sequence_number).has_come = true;
  }
  Expected& At(int32_t sequence_number) {
    return expected_packets_[static_cast<size_t>(sequence_number) % expected_packets_.size()];
  }
  void Count(Expected* expected) {
    if (!std::exchange(expected->is_open, false)) return;
    ++expected_;
    arrived_ += expected->has_come;
  }

  static constexpr int64_t kSilentMs = 2000;
  static constexpr int64_t kLatestMs = 400;  // behind a later one
  static constexpr int32_t kEnoughPackets = 20;
  static constexpr int64_t kCountedMs = 1500;  // a flood's losses don't outlive it
  static constexpr int64_t kBeginsMs = 3000;   // by then it has its full rate
  static constexpr int64_t kNewMs = 5000;      // by then a full way has shown itself
  static constexpr int32_t kTicksPerMs = 90;
  static constexpr int64_t kBaseMs = 30000;        // clocks drift, and a way may become longer
  static constexpr int64_t kOtherClockMs = 60000;  // the sender has started anew
  static constexpr int64_t kNone = std::numeric_limits<int64_t>::max();

  int64_t last_packet_ms_ = 0;
  int32_t stream_ = -1;
  int64_t begun_ms_ = 0;                        // since when it comes
  std::array<Expected, 256> expected_packets_;  // by sequence number
  uint16_t newest_ = 0;                         // sequence number
  int32_t expected_ = 0, arrived_ = 0;          // packets
  int32_t missing_percent_ = 0;
  int64_t counted_ms_ = 0;  // when that was new

  // How long pictures took; only differences count.
  uint32_t first_took_ = 0;
  std::optional<int64_t> least_ms_;
  int64_t base_ms_ = kNone, base_before_ms_ = kNone;  // the least of 30 to 60 s
  int64_t since_ms_ = -1;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_VIEWS_PACKET_ARRIVAL_H_
