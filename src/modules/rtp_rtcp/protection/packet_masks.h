// Which media packets each protection packet covers.
#ifndef MODULES_RTP_RTCP_PROTECTION_PACKET_MASKS_H_
#define MODULES_RTP_RTCP_PROTECTION_PACKET_MASKS_H_

#include <cstdint>
#include <vector>

#include "common_video/video_packet.h"

namespace OrvanRTC {

constexpr int kMaxMediaPackets = 48;
constexpr int kMaxMediaPacketsInBursts = 12;  // above, bursts are protected like single losses

// One row for each protection packet; the highest bit stands for the first media packet.
using PacketMask = std::vector<uint64_t>;
constexpr uint64_t MaskBit(int media_packet) { return uint64_t{1} << (63 - media_packet); }

// media_packets up to 48, fec_packets up to their number. Made once, then kept.
const PacketMask& GetPacketMask(FecMaskType type, int media_packets, int fec_packets);

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_PROTECTION_PACKET_MASKS_H_
