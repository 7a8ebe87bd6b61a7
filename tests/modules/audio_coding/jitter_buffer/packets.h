// Packets as tests need them.
#ifndef TESTS_MODULES_AUDIO_CODING_JITTER_BUFFER_PACKETS_H_
#define TESTS_MODULES_AUDIO_CODING_JITTER_BUFFER_PACKETS_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/audio_coding/jitter_buffer/packet.h"

namespace OrvanRTC {

// Fields not set here keep the defaults of Packet, and tests that need a redundant or sync packet
// change them afterwards. The default payload is one zero byte; an empty vector gives length 0,
// possibly with a null data pointer.
inline std::unique_ptr<Packet> MakePacket(uint8_t payload_type, uint16_t sequence_number,
                                          uint32_t timestamp,
                                          const std::vector<uint8_t>& payload = {0}) {
  auto packet = std::make_unique<Packet>();
  packet->header.payloadType = payload_type;
  packet->header.sequenceNumber = sequence_number;
  packet->header.timestamp = timestamp;
  packet->SetPayload(payload.data(), static_cast<int>(payload.size()));
  return packet;
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_CODING_JITTER_BUFFER_PACKETS_H_
