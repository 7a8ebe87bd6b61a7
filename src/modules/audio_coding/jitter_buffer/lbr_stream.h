// Copies of the stream at a low bit rate, kept aside until a packet of the stream itself is
// missing. No encoder here makes them, but peers may send them.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_LBR_STREAM_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_LBR_STREAM_H_

#include <cstdint>
#include <memory>

#include "modules/audio_coding/jitter_buffer/packet.h"

namespace OrvanRTC {

// Results are those of PacketBuffer.
class LbrStream {
 public:
  explicit LbrStream(int max_number_of_packets) : max_number_of_packets_(max_number_of_packets) {}

  void Flush() { buffer_.clear(); }
  bool Empty() const { return buffer_.empty(); }
  // A second packet for the same timestamp is dropped.
  int InsertPacket(std::unique_ptr<Packet> packet);
  int InsertPacketList(PacketList* packet_list);
  const RTPHeader* NextRtpHeader() const;
  std::unique_ptr<Packet> GetNextPacket(int* discard_count);
  int DiscardNextPacket();
  int DiscardOldPackets(uint32_t timestamp_limit);
  void IncrementWaitingTimes(int increment);

 private:
  const int max_number_of_packets_;
  PacketList buffer_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_LBR_STREAM_H_
