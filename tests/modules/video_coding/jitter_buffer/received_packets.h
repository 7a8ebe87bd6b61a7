// Packets as the RTP layer hands them over, with payloads that tell which packet they came in.
#ifndef TESTS_MODULES_VIDEO_CODING_JITTER_BUFFER_RECEIVED_PACKETS_H_
#define TESTS_MODULES_VIDEO_CODING_JITTER_BUFFER_RECEIVED_PACKETS_H_

#include <cstdint>
#include <vector>

#include "modules/common_records.h"

namespace OrvanRTC {

inline std::vector<uint8_t> NumberedPayload(uint16_t sequence_number, size_t bytes) {
  std::vector<uint8_t> payload(bytes);
  for (size_t i = 0; i < bytes; ++i) payload[i] = static_cast<uint8_t>(sequence_number * 31 + i);
  return payload;
}

struct ReceivedPacket {
  uint32_t timestamp = 0;
  uint16_t number = 0;
  bool first = false;
  bool last = false;
  FrameType type = kVideoFrameDelta;
  RtpVideoCodecType codec = kRtpVideoH264;
  VP8PacketInfo vp8 = {};
  bool single_nal_unit = false;
  size_t bytes = 100;

  std::vector<uint8_t> Payload() const { return NumberedPayload(number, bytes); }

  ReceivedRtpHeader Header() const {
    ReceivedRtpHeader header;
    header.header.payloadType = codec == kRtpVideoVP8 ? 100 : 127;
    header.header.timestamp = timestamp;
    header.header.sequenceNumber = number;
    header.header.markerBit = last;
    header.frame_type = type;
    header.video.codec = codec;
    header.video.isFirstPacket = first;
    header.video.vp8 = vp8;
    header.video.h264.singleNalUnit = single_nal_unit;
    return header;
  }
};

// The packets of one frame. Of VP8, only the first one can say that it is a key frame.
inline std::vector<ReceivedPacket> FrameOfPackets(ReceivedPacket first, int count) {
  std::vector<ReceivedPacket> packets;
  for (int i = 0; i < count; ++i) {
    ReceivedPacket packet = first;
    packet.number = static_cast<uint16_t>(first.number + i);
    packet.first = i == 0;
    packet.last = i == count - 1;
    if (i > 0 && first.codec == kRtpVideoVP8) packet.type = kVideoFrameDelta;
    packets.push_back(packet);
  }
  return packets;
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_JITTER_BUFFER_RECEIVED_PACKETS_H_
