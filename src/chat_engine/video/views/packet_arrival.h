// How one sender's pictures arrive here: what gets lost of them, and how long they wait on the way.
#ifndef CHAT_ENGINE_VIDEO_VIEWS_PACKET_ARRIVAL_H_
#define CHAT_ENGINE_VIDEO_VIEWS_PACKET_ARRIVAL_H_

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <limits>
#include <optional>
#include <utility>

#include "common/wrapping.h"

namespace OrvanRTC {

// Without a lock of its own. Times are in ms.
class PacketArrival {
 public:
  struct Packet {
    int32_t stream = 0;
    uint16_t sequence_number = 0;  // in the stream
    int32_t index = 0;             // in its picture
    uint32_t timestamp = 0;        // 90 kHz, when the picture was taken
    uint32_t ssrc = 0;             // another one for each stream, and when the sender begins anew
  };
  struct Count {
    int32_t expected = 0;
    int32_t arrived = 0;
  };

  // others_wait_ms: so long has a first picture waited, too.
  void OnPacket(const Packet& packet, int64_t now_ms, int64_t others_wait_ms = 0) {
    last_packet_ms_ = now_ms;
    CountPacket(packet);
    // Of a picture the first packet tells, as the others may have left later.
    if (packet.index == 0) MeasureWait(packet.timestamp, now_ms, others_wait_ms);
  }
  bool IsSilent(int64_t now_ms) const { return now_ms - last_packet_ms_ > kSilentMs; }

  bool IsSmall() const { return stream_ == 1; }
  void CountAnew() { stream_ = -1; }
  // Of the packets before the last call; until now they had time to come.
  Count TakeCount() {
    const Count count = earlier_;
    earlier_ = std::exchange(latest_, {});
    earlier_newest_ = newest_;
    return {count.expected, std::min(count.arrived, count.expected)};
  }
  // The least since the last call, more than the least of the last 5 to 10 s, or longer where few
  // pictures come; none: no picture.
  std::optional<int64_t> TakeWaitMs() {
    const std::optional<int64_t> took_ms = std::exchange(least_took_ms_, {});
    if (!took_ms) return {};
    return *took_ms - std::min(base_ms_, base_before_ms_);
  }

 private:
  static constexpr int64_t kSilentMs = 10000;
  static constexpr int32_t kOtherNumbers = 1000;   // the sender has begun anew
  static constexpr int64_t kOtherClockMs = 60000;  // the same
  // Where few pictures fit, the queue may stay full for long. That doesn't make the way longer.
  static constexpr int64_t kBaseMs = 5000, kLongestBaseMs = 20000;
  static constexpr int32_t kBasePictures = 30;
  static constexpr int64_t kNone = std::numeric_limits<int64_t>::max();
  static constexpr int32_t kTicksPerMs = 90;

  // Picture numbers don't tell what was lost: some pictures are never sent.
  void CountPacket(const Packet& packet) {
    const int32_t ahead = SequenceNumberDifference(packet.sequence_number, newest_);
    // Each has its own numbers.
    if (stream_ != packet.stream || ssrc_ != packet.ssrc || std::abs(ahead) > kOtherNumbers) {
      stream_ = packet.stream;
      ssrc_ = packet.ssrc;
      newest_ = packet.sequence_number;
      earlier_newest_ = static_cast<uint16_t>(newest_ - 1);
      earlier_ = {};
      latest_ = {1, 1};
      return;
    }
    if (ahead > 0) {
      latest_.expected += ahead;
      newest_ = packet.sequence_number;
    }
    const bool is_late = SequenceNumberDifference(packet.sequence_number, earlier_newest_) <= 0;
    ++(is_late ? earlier_ : latest_).arrived;
  }

  void MeasureWait(uint32_t timestamp, int64_t now_ms, int64_t others_wait_ms) {
    const uint32_t took = static_cast<uint32_t>(now_ms * kTicksPerMs) - timestamp;
    int64_t took_ms = TimestampDifference(took, first_took_) / kTicksPerMs;
    if (base_ms_ == kNone || std::abs(took_ms) > kOtherClockMs) {
      first_took_ = took;
      took_ms = 0;
      base_ms_ = -others_wait_ms;
      base_before_ms_ = kNone;
      base_since_ms_ = now_ms;
      base_pictures_ = 0;
    }
    ++base_pictures_;
    if (now_ms - base_since_ms_ > (base_pictures_ < kBasePictures ? kLongestBaseMs : kBaseMs)) {
      base_before_ms_ = std::exchange(base_ms_, took_ms);
      base_since_ms_ = now_ms;
      base_pictures_ = 0;
    }
    base_ms_ = std::min(base_ms_, took_ms);
    least_took_ms_ = std::min(least_took_ms_.value_or(took_ms), took_ms);
  }

  int64_t last_packet_ms_ = 0;
  int32_t stream_ = -1;
  uint32_t ssrc_ = 0;
  uint16_t newest_ = 0;          // sequence number
  uint16_t earlier_newest_ = 0;  // when last counted
  Count earlier_, latest_;       // up to that number, and behind it
  uint32_t first_took_ = 0;      // 90 kHz; only differences count, as each end has a clock
  std::optional<int64_t> least_took_ms_;
  int64_t base_ms_ = kNone, base_before_ms_ = kNone;
  int64_t base_since_ms_ = 0;
  int32_t base_pictures_ = 0;  // since then
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_VIEWS_PACKET_ARRIVAL_H_
