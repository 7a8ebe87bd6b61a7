// How fast a stream arrives and whether its packets take longer and longer, measured over windows
// of about a second or 90 packets.
#ifndef MODULES_VBFEC_DECODER_BANDWIDTH_WINDOW_H_
#define MODULES_VBFEC_DECODER_BANDWIDTH_WINDOW_H_

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "modules/vbfec/encoder/fec_packet.h"

namespace OrvanRTC {

struct BandwidthFigures {
  uint32_t bandwidth_kbps = 0;
  // Percent of the media time by which the packets came faster; negative when they came slower.
  int32_t delay_indicator = 0;
  // By how much the way has become shorter since the stream began.
  int32_t accumulated_indicator_ms = 0;
};

class BandwidthWindow {
 public:
  // The next packet starts a new window.
  void Close() { running_ = false; }

  // Figures when the packet closes a window.
  std::optional<BandwidthFigures> OnPacket(int64_t now_ms, const FecPacketInfo& packet,
                                           size_t size);
  // Nothing waits on the way, nor do packets overtake each other.
  bool PassesAtOnce() const { return passes_at_once_; }

 private:
  // Up to ten readings of a clock that wraps.
  class Readings {
   public:
    void Clear() { count_ = 0; }
    bool IsFull() const { return count_ == values_.size(); }
    void Add(uint32_t value);  // in place of the oldest one when it is full
    uint32_t Average() const;

   private:
    std::array<uint32_t, 10> values_ = {};
    size_t count_ = 0;
    size_t newest_ = 0;
  };

  // How long packets wait for a queue. Of what they take only differences count.
  class Wait {
   public:
    void BeginStream(uint32_t took);
    void BeginWindow(uint32_t took);
    // Where packets overtake each other, jitter delays some of them, and a queue all.
    int32_t Add(uint32_t took, bool keeps_order);

   private:
    struct Range {
      uint32_t quickest = 0;
      uint32_t slowest = 0;
    };
    Range now_, before_;  // this window, and the one before
    std::array<uint32_t, 5> latest_ = {};
    size_t oldest_ = 0;
  };

  bool running_ = false;
  bool has_stream_ = false;
  uint32_t ssrc_ = 0;
  // Arrivals are in 90 kHz ticks, too.
  uint32_t first_arrival_ = 0;
  uint32_t first_timestamp_ = 0;
  uint32_t last_timestamp_ = 0;
  uint16_t first_sequence_number_ = 0;
  uint16_t last_sequence_number_ = 0;
  std::optional<uint32_t> overtaken_arrival_;  // of the last packet that came after a later one
  int64_t received_bytes_ = 0;                 // without the first packet
  Wait wait_;
  uint32_t least_ = 0;  // took a packet of the stream: a queue that stays is still one later
  bool passes_at_once_ = false;
  // When the first packet came out of the present queue, and the bytes until then.
  bool was_queued_ = false;
  uint32_t queue_arrival_ = 0;
  int64_t bytes_before_queue_ = 0;
  Readings latest_arrivals_;
  Readings latest_timestamps_;
  Readings first_arrivals_;  // of the stream
  Readings first_timestamps_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECODER_BANDWIDTH_WINDOW_H_
