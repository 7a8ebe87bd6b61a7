// A transport that keeps what it is given.
#ifndef TESTS_MODULES_RTP_RTCP_NOTING_TRANSPORT_H_
#define TESTS_MODULES_RTP_RTCP_NOTING_TRANSPORT_H_

#include <vector>

#include "modules/rtp_rtcp/transport.h"

namespace OrvanRTC {

// Copies what a sender hands over, so that a test can read the header bytes and the numbers passed
// beside them once the call has returned. RTP packets pile up in sending order until a test clears
// them, while of the RTCP messages just the latest stays. Both calls answer with the full length,
// as if everything had been sent.
struct SentPacket {
  std::vector<uint8_t> data;
  int32_t frame_type;
  int32_t frame_number;
  int32_t packet_count;
  int32_t packet_index;
  int32_t stream;
  int32_t pace_kbps;

  // Reads big-endian, so the bytes 0x12 0x34 give 0x1234. A packet too short for the field makes
  // at() throw.
  uint32_t Number(size_t offset, size_t bytes) const {
    uint32_t number = 0;
    for (size_t i = 0; i < bytes; ++i) number = number << 8 | data.at(offset + i);
    return number;
  }
  uint16_t SequenceNumber() const { return static_cast<uint16_t>(Number(2, 2)); }
  uint32_t Timestamp() const { return Number(4, 4); }
  uint32_t Ssrc() const { return Number(8, 4); }
  bool Marker() const { return data.at(1) & 0x80; }
  int PayloadType() const { return data.at(1) & 0x7F; }
};

struct NotingTransport : Transport {
  int32_t SendPacket(int32_t, void* data, int32_t length, int32_t frame_type, int32_t frame_number,
                     int32_t packet_count, int32_t packet_index, int32_t stream,
                     int32_t pace_kbps) override {
    const auto bytes = static_cast<const uint8_t*>(data);
    packets.push_back({{bytes, bytes + length},
                       frame_type,
                       frame_number,
                       packet_count,
                       packet_index,
                       stream,
                       pace_kbps});
    return length;
  }
  int32_t SendRTCPPacket(int32_t channel, const void* data, int32_t length) override {
    const auto bytes = static_cast<const uint8_t*>(data);
    // Replaces the message before it, so a test has to look before the next one comes.
    message.assign(bytes, bytes + length);
    message_channel = channel;
    return length;
  }

  std::vector<SentPacket> packets;
  std::vector<uint8_t> message;
  int32_t message_channel = 0;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_RTP_RTCP_NOTING_TRANSPORT_H_
