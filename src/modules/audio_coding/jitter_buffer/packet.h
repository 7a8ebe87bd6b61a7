// One received payload on its way through the jitter buffer.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_PACKET_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_PACKET_H_

#include <cstdint>
#include <list>
#include <memory>

#include "common/wrapping.h"
#include "modules/common_records.h"

namespace OrvanRTC {

struct Packet {
  RTPHeader header;  // the timestamp becomes an internal one after scaling
  std::unique_ptr<uint8_t[]> payload;
  int payload_length = 0;  // bytes
  bool primary = true;     // false for a redundant copy
  int waiting_time = 0;    // 10 ms ticks in the buffer
  int64_t arrival_ms = 0;
  bool sync_packet = false;

  // False, with the packet unchanged, when there is no memory.
  bool SetPayload(const uint8_t* bytes, int length);
};

// Oldest first. The list owns its packets.
using PacketList = std::list<std::unique_ptr<Packet>>;

// Order and lateness cut the circle of timestamps one step earlier than IsNewerTimestamp does.
constexpr bool IsOlderTimestamp(uint32_t timestamp, uint32_t limit) {
  return timestamp != limit && static_cast<uint32_t>(limit - timestamp) < 0x7FFFFFFF;
}
constexpr bool IsLate(uint32_t timestamp, uint32_t limit) {
  return static_cast<uint32_t>(timestamp - limit) >= 0x7FFFFFFF;
}

// What all stores of packets do with their lists.

// Primary packets go before redundant ones of the same time, placeholders behind both.
void InsertInOrder(PacketList* list, std::unique_ptr<Packet> packet);
// Null for an empty list. Packets that share the timestamp are deleted and counted.
std::unique_ptr<Packet> TakeFirst(PacketList* list, int* discard_count);
void DeleteOlderThan(PacketList* list, uint32_t timestamp_limit);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_PACKET_H_
