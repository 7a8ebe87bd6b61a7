#include "modules/audio_coding/jitter_buffer/packet.h"

#include <algorithm>
#include <new>
#include <utility>

namespace OrvanRTC {
namespace {

bool Precedes(const Packet& a, const Packet& b) {
  if (a.header.timestamp != b.header.timestamp) {
    return IsOlderTimestamp(a.header.timestamp, b.header.timestamp);
  }
  if (a.header.sequenceNumber != b.header.sequenceNumber) {
    return static_cast<uint16_t>(b.header.sequenceNumber - a.header.sequenceNumber) < 0x7FFF;
  }
  if (b.sync_packet) return true;
  if (a.sync_packet) return false;
  return a.primary && !b.primary;
}

}  // namespace

bool Packet::SetPayload(const uint8_t* bytes, int length) {
  std::unique_ptr<uint8_t[]> copy(new (std::nothrow) uint8_t[std::max(length, 1)]);
  if (!copy) return false;
  std::copy_n(bytes, length, copy.get());
  payload = std::move(copy);
  payload_length = length;
  return true;
}

void InsertInOrder(PacketList* list, std::unique_ptr<Packet> packet) {
  // Most packets belong at the end.
  auto position = list->end();
  while (position != list->begin() && Precedes(*packet, **std::prev(position))) --position;
  list->insert(position, std::move(packet));
}

std::unique_ptr<Packet> TakeFirst(PacketList* list, int* discard_count) {
  if (discard_count) *discard_count = 0;
  if (list->empty()) return nullptr;
  std::unique_ptr<Packet> packet = std::move(list->front());
  list->pop_front();
  while (!list->empty() && list->front()->header.timestamp == packet->header.timestamp) {
    list->pop_front();
    if (discard_count) ++*discard_count;
  }
  return packet;
}

void DeleteOlderThan(PacketList* list, uint32_t timestamp_limit) {
  while (!list->empty() && IsOlderTimestamp(list->front()->header.timestamp, timestamp_limit)) {
    list->pop_front();
  }
}

}  // namespace OrvanRTC
