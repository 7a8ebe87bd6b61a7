// Cuts encoded video frames into packets of equal size and adds Reed-Solomon parity packets.
#ifndef MODULES_VBFEC_ENCODER_FEC_RTP_ENCODER_H_
#define MODULES_VBFEC_ENCODER_FEC_RTP_ENCODER_H_

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "common_video/video_packet.h"
#include "modules/vbfec/encoder/fec_packet.h"

namespace OrvanRTC {

constexpr int kMaxFecLevel = 10;

// No packets for an empty frame and for one that needs more than 255. Level 0 is without parity, 1
// adds a parity packet for each data packet, 9 for each 20; others are limited to 0..10. A frame
// that has no room for its level's parity gets the next level that fits, or none. Packets that
// leave slowly are short, so that others pass between them.
PacketPlan PlanPackets(size_t frame_bytes, int fec_level, int32_t pace_kbps = 0);

// Used by one thread at a time.
class FecRtpEncoder {
 public:
  FecRtpEncoder();
  ~FecRtpEncoder();

  // The number of packets, data and parity together. The plan is for a frame of this size.
  int Encode(std::span<const uint8_t> frame, uint32_t timestamp, uint32_t frame_number,
             const PacketPlan& plan);
  int Encode(std::span<const uint8_t> frame, uint32_t timestamp, uint32_t frame_number,
             int fec_level) {
    return Encode(frame, timestamp, frame_number, PlanPackets(frame.size(), fec_level));
  }

  // Copies a packet of the last frame; `destination` has room for kMaxFecPacketSize. The packet's
  // length, the same for all of a frame, or 0 when there is no such packet.
  size_t GetPacket(std::span<uint8_t> destination, int index) const;

 private:
  const uint32_t ssrc_;
  uint32_t sequence_base_;
  int packet_count_ = 0;
  size_t packet_length_ = 0;
  const std::unique_ptr<uint8_t[]> packets_;  // kMaxFecPackets, kPacketStride bytes apart
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_ENCODER_FEC_RTP_ENCODER_H_
