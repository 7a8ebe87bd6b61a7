// How the packets of one sender's pictures arrive here, for whoever judges the way.
#ifndef CHAT_ENGINE_VIDEO_VIEWS_PACKET_ARRIVAL_H_
#define CHAT_ENGINE_VIDEO_VIEWS_PACKET_ARRIVAL_H_

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <iterator>
#include <limits>
#include <optional>
#include <utility>

#include "common/wrapping.h"

namespace OrvanRTC {

// Without a lock of its own.
class PacketArrival {
 public:
  struct Packet {
    uint32_t picture = 0;  // its number
    int32_t index = 0, count = 0;
    uint32_t timestamp = 0;  // 90 kHz, when the picture was taken
  };
  void OnPacket(const Packet& packet, int64_t now_ms) {
    Picture& picture = pictures_[packet.picture % pictures_.size()];
    if (picture.number != packet.picture || newest_ == kNone) {
      // Those in between may be lost as a whole.
      const int64_t after = packet.picture - newest_;
      const int64_t skipped = after > 0 && after < std::ssize(pictures_) ? after - 1 : 0;
      for (int64_t i = skipped; i >= 0; --i) {
        const auto number = static_cast<uint32_t>(packet.picture - i);
        Picture& begun = pictures_[number % pictures_.size()];
        Count(&begun);
        begun = {number, packet.count, 0, now_ms};
      }
      newest_ = packet.picture;
    }
    ++picture.arrived;
    // The others may have left later.
    if (packet.index > 0) return;
    const uint32_t took = static_cast<uint32_t>(now_ms * kTicksPerMs) - packet.timestamp;
    int64_t took_ms = TimestampDifference(took, first_took_) / kTicksPerMs;
    if (since_ms_ < 0 || std::abs(took_ms) > kOtherClockMs) {
      first_took_ = took;
      since_ms_ = now_ms;
      base_ms_ = base_before_ms_ = kNone;
      least_ms_.reset();
      took_ms = 0;
    }
    if (now_ms - since_ms_ > kBaseMs) {
      base_before_ms_ = std::exchange(base_ms_, took_ms);
      since_ms_ = now_ms;
    }
    base_ms_ = std::min(base_ms_, took_ms);
    least_ms_ = std::min(least_ms_.value_or(took_ms), took_ms);
  }

  struct Figures {
    // Of the quickest picture: so long has everything waited on the way. None without a picture.
    std::optional<int64_t> queued_ms;
    // Of the last twenty or more packets, also of those that parity replaces; at first 0.
    int32_t missing_percent = 0;
  };
  // Since the last time.
  Figures Take(int64_t now_ms) {
    for (Picture& picture : pictures_) {
      if (now_ms - picture.since_ms > kLatestMs) Count(&picture);
    }
    Figures figures;
    if (least_ms_) figures.queued_ms = *least_ms_ - std::min(base_ms_, base_before_ms_);
    least_ms_.reset();
    if (expected_ >= kEnoughPackets) {
      missing_percent_ = 100 * (expected_ - arrived_) / expected_;
      expected_ = arrived_ = 0;
    }
    figures.missing_percent = missing_percent_;
    return figures;
  }

 private:
  struct Picture {
    uint32_t number = 0;
    int32_t packets = 0, arrived = 0;  // none: it is counted
    int64_t since_ms = 0;
  };
  void Count(Picture* picture) {
    expected_ += picture->packets;
    arrived_ += std::min(picture->arrived, picture->packets);
    picture->packets = 0;
  }

  static constexpr int64_t kLatestMs = 400;  // behind the first packet of its picture
  static constexpr int32_t kEnoughPackets = 20;
  static constexpr int32_t kTicksPerMs = 90;
  static constexpr int64_t kBaseMs = 30000;        // clocks drift, and a way may become longer
  static constexpr int64_t kOtherClockMs = 60000;  // the sender has started anew
  static constexpr int64_t kNone = std::numeric_limits<int64_t>::max();

  std::array<Picture, 32> pictures_;
  int64_t newest_ = kNone;              // its number
  int32_t expected_ = 0, arrived_ = 0;  // packets
  int32_t missing_percent_ = 0;

  // How long pictures took; only differences count.
  uint32_t first_took_ = 0;
  std::optional<int64_t> least_ms_;
  int64_t base_ms_ = kNone, base_before_ms_ = kNone;  // the least of 30 to 60 s
  int64_t since_ms_ = -1;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_VIEWS_PACKET_ARRIVAL_H_
