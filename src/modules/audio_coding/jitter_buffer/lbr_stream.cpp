/*
 * Keeps a bounded list of packets with at most one for each timestamp. Single packets and whole
 * lists enter through the same check for room and duplicates, and leave from the front or by age.
 */
#include "modules/audio_coding/jitter_buffer/lbr_stream.h"

#include <algorithm>
#include <utility>

#include "modules/audio_coding/jitter_buffer/packet_buffer.h"

namespace OrvanRTC {

int LbrStream::InsertPacket(std::unique_ptr<Packet> packet) {
  if (!packet || !packet->payload) return PacketBuffer::kInvalidPacket;
  int result = PacketBuffer::kOK;
  // Room is made before the duplicate check, by dropping the whole content, and kFlushed reports
  // that loss even though the new packet is then stored.
  if (static_cast<int>(buffer_.size()) >= max_number_of_packets_) {
    Flush();
    result = PacketBuffer::kFlushed;
  }
  const uint32_t timestamp = packet->header.timestamp;
  const bool known = std::any_of(buffer_.begin(), buffer_.end(), [timestamp](const auto& stored) {
    return stored->header.timestamp == timestamp;
  });
  if (!known) InsertInOrder(&buffer_, std::move(packet));
  return result;
}

int LbrStream::InsertPacketList(PacketList* packet_list) {
  int result = PacketBuffer::kOK;
  // The caller's list ends up empty either way: a flush is remembered and insertion goes on, while
  // another error drops the rest.
  while (!packet_list->empty()) {
    const int inserted = InsertPacket(std::move(packet_list->front()));
    packet_list->pop_front();
    if (inserted == PacketBuffer::kFlushed) {
      result = inserted;
    } else if (inserted != PacketBuffer::kOK) {
      packet_list->clear();
      return inserted;
    }
  }
  return result;
}

// Points into the stored packet, so it is valid only until that packet is removed.
const RTPHeader* LbrStream::NextRtpHeader() const {
  return Empty() ? nullptr : &buffer_.front()->header;
}

std::unique_ptr<Packet> LbrStream::GetNextPacket(int* discard_count) {
  return TakeFirst(&buffer_, discard_count);
}

int LbrStream::DiscardNextPacket() {
  if (Empty()) return PacketBuffer::kBufferEmpty;
  buffer_.pop_front();
  return PacketBuffer::kOK;
}

int LbrStream::DiscardOldPackets(uint32_t timestamp_limit) {
  DeleteOlderThan(&buffer_, timestamp_limit);
  return PacketBuffer::kOK;
}

void LbrStream::IncrementWaitingTimes(int increment) {
  for (auto& packet : buffer_) packet->waiting_time += increment;
}

}  // namespace OrvanRTC
