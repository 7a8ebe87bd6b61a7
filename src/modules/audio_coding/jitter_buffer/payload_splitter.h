// Takes received payloads apart: redundant blocks, in-band redundancy, long blocks of samples.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_PAYLOAD_SPLITTER_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_PAYLOAD_SPLITTER_H_

#include <cstdint>
#include <vector>

#include "modules/audio_coding/jitter_buffer/packet.h"

namespace OrvanRTC {

class DecoderDatabase;

// One block of a RED payload (RFC 2198).
struct RedBlock {
  uint8_t payload_type;
  uint32_t timestamp_offset;  // how far behind the packet's timestamp
  int start;                  // bytes from the payload's begin
  int length;
  bool primary;
};

// Lists the blocks in their order, the primary one last. False when headers or data run past the
// payload's end; blocks then holds those that are complete.
bool ParseRed(const uint8_t* payload, int length, std::vector<RedBlock>* blocks);

class PayloadSplitter {
 public:
  enum Result {
    kOK = 0,
    kNoMemory = -1,
    kUnknownPayloadType = -3,
    kRedLengthMismatch = -4,
    kFecSplitError = -5,
  };

  // Replaces every packet by the blocks of its RED payload (RFC 2198), the primary one first. Of a
  // payload that ends too early the complete blocks stay, with kRedLengthMismatch.
  static int SplitRed(PacketList* packet_list);
  // Puts a redundant packet in front of every packet that carries a copy of the previous frame.
  static int SplitFec(PacketList* packet_list, DecoderDatabase* decoder_database);
  // Deletes blocks of a second speech codec; returns their number.
  static int CheckRedPayloads(PacketList* packet_list, const DecoderDatabase& decoder_database);
  // Cuts payloads of plain samples into pieces of 20 to 40 ms.
  static int SplitAudio(PacketList* packet_list, const DecoderDatabase& decoder_database);
  static int SplitBySamples(const Packet& packet, int bytes_per_ms, int timestamps_per_ms,
                            PacketList* new_packets);
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_PAYLOAD_SPLITTER_H_
