// The store of received audio payloads, in the order in which they are decoded.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_PACKET_BUFFER_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_PACKET_BUFFER_H_

#include <cstdint>
#include <memory>

#include "modules/audio_coding/jitter_buffer/packet.h"

namespace OrvanRTC {

class DecoderDatabase;

class PacketBuffer {
 public:
  enum Result {
    kOK = 0,
    kFlushed = 1,
    kNotFound = 2,
    kBufferEmpty = 3,
    kInvalidPacket = 4,
    kInvalidPointer = 5,
  };

  explicit PacketBuffer(int max_number_of_packets)
      : max_number_of_packets_(max_number_of_packets) {}

  void Flush() { buffer_.clear(); }
  bool Empty() const { return buffer_.empty(); }

  // A full buffer is emptied first (kFlushed).
  int InsertPacket(std::unique_ptr<Packet> packet);
  // Inserts all packets, and flushes when the speech or the comfort-noise codec changes. Both
  // payload types are updated; DecoderDatabase::kNoPayloadType stands for none.
  int InsertPacketList(PacketList* packet_list, const DecoderDatabase& decoder_database,
                       uint8_t* current_rtp_payload_type, uint8_t* current_cng_rtp_payload_type);

  int NextTimestamp(uint32_t* next_timestamp) const;
  int TimestampSpan(uint32_t* newest, uint32_t* oldest) const;
  int NextHigherTimestamp(uint32_t timestamp, uint32_t* next_timestamp) const;
  // Null when empty.
  const RTPHeader* NextRtpHeader() const;
  const RTPHeader* NewestRtpHeader() const;

  // Also deletes packets that share the timestamp, and counts them.
  std::unique_ptr<Packet> GetNextPacket(int* discard_count);

  // Reads along the buffer without taking packets out; each call moves on by step.
  std::unique_ptr<Packet> CopyPacketAtCursor(uint32_t step);
  void ResetCursor();

  int DiscardNextPacket();
  int DiscardOldPackets(uint32_t timestamp_limit);
  void DiscardArrivedBefore(int64_t limit_ms);

  int NumPacketsInBuffer() const { return static_cast<int>(buffer_.size()); }
  int NumSamplesInBuffer(DecoderDatabase* decoder_database, int last_decoded_length) const;
  void IncrementWaitingTimes(int increment);
  void BufferStat(int* num_packets, int* max_num_packets) const;

 private:
  const int max_number_of_packets_;
  PacketList buffer_;
  uint32_t cursor_timestamp_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_PACKET_BUFFER_H_
