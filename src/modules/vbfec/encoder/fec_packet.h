// The packets in which a protected video frame travels: n data packets that cut the frame into
// equal chunks, then g parity packets, each behind a header of 20 bytes.
#ifndef MODULES_VBFEC_ENCODER_FEC_PACKET_H_
#define MODULES_VBFEC_ENCODER_FEC_PACKET_H_

#include <cstddef>
#include <cstdint>
#include <span>

namespace OrvanRTC {

constexpr size_t kFecHeaderSize = 20;
constexpr size_t kMaxFecPacketSize = 1384;  // of the packets made here; peers may send longer ones
constexpr int kMaxFecPackets = 255;         // of one frame, data and parity together

struct FecPacketInfo {
  uint32_t frame_number = 0;
  int n = 0;      // data packets
  int g = 0;      // parity packets
  int index = 0;  // 0 to n - 1 data, n to n + g - 1 parity
  uint32_t timestamp = 0;
  uint16_t sequence_number = 0;
  uint32_t ssrc = 0;
  bool marker = false;       // on a frame's first packet
  uint8_t payload_type = 0;  // the lowest two bits may carry the sender's orientation

  bool IsValid() const { return n >= g && index < n + g && n + g <= kMaxFecPackets; }
};

// False, and `info` stays as it is, when the packet is shorter than its header.
bool FEC_RTP_get_info(std::span<const uint8_t> packet, FecPacketInfo& info);

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_ENCODER_FEC_PACKET_H_
