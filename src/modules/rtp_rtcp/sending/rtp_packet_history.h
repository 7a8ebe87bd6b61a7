// Sent packets, kept for retransmission and for the pacer.
#ifndef MODULES_RTP_RTCP_SENDING_RTP_PACKET_HISTORY_H_
#define MODULES_RTP_RTCP_SENDING_RTP_PACKET_HISTORY_H_

#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>
#include <span>
#include <vector>

#include "common_video/video_packet.h"

namespace OrvanRTC {

class Clock;

enum StorageClass : int32_t {
  kDontStore = 0,
  kDontRetransmit = 1,  // stored for the pacer alone
  kAllowRetransmission = 2,
};

// What the transport learns of a packet besides its bytes. The defaults stand for a packet that
// belongs to no numbered frame.
struct FramePosition {
  int32_t frame_type = kVideoFrameKey;
  int32_t frame_number = -1;
  int32_t packet_count = 0;
  int32_t packet_index = 0;
  int32_t stream = 0;
  int32_t pace_kbps = 0;
};

// Off until SetStorePacketsStatus. Callable from any thread.
class RtpPacketHistory {
 public:
  static constexpr size_t kLongestPacket = 1372;

  explicit RtpPacketHistory(const Clock* clock) : clock_(clock) {}

  void SetStorePacketsStatus(bool enable, uint16_t number);  // off: forgets every packet
  bool StorePackets() const;

  enum class PutResult { kStored, kNotStored, kRefused };
  PutResult PutPacket(std::span<const uint8_t> packet, int64_t capture_time_ms,
                      StorageClass storage, const FramePosition& position);

  struct Packet {
    size_t length;  // 0: it was sent again less than the given time ago
    int64_t capture_time_ms;
    StorageClass storage;
    FramePosition position;  // without count and index
  };
  // Copies a packet, which stays here. False: there is none, or no room for it.
  bool GetPacket(uint16_t sequence_number, int64_t minimum_elapsed_ms, std::span<uint8_t> buffer,
                 Packet* packet);

  int32_t ReplaceHeader(std::span<const uint8_t> header, uint16_t sequence_number);
  void MarkResent(uint16_t sequence_number);

 private:
  struct StoredPacket {
    std::vector<uint8_t> data;
    uint16_t sequence_number;
    int64_t resend_time_ms;  // 0: never
    Packet packet;
  };
  StoredPacket* Find(uint16_t sequence_number);

  const Clock* const clock_;
  mutable std::mutex lock_;
  bool store_ = false;
  bool warned_full_ = false;
  size_t capacity_ = 150;
  std::deque<StoredPacket> packets_;  // the oldest first
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_SENDING_RTP_PACKET_HISTORY_H_
