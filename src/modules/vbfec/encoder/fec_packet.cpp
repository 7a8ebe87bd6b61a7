/*
 * Takes a packet's 20 header bytes apart into a FecPacketInfo. The fields are read in the order in
 * which FecRtpEncoder::Encode writes them, so both have to change together.
 */
#include "modules/vbfec/encoder/fec_packet.h"

#include "common/byte_order.h"
#include "modules/vbfec/reports.h"

namespace OrvanRTC {

bool FEC_RTP_get_info(std::span<const uint8_t> packet, FecPacketInfo& info) {
  if (packet.data() == nullptr) {
    FecPrint("FEC_RTP_get_info's src is NULL!!!, Somehing is wrong!\n");
    return false;
  }
  BigEndianReader reader(packet);
  reader.Skip(1);  // version
  const uint8_t marker_and_type = reader.Read8();
  FecPacketInfo read;
  read.marker = (marker_and_type & 0x80) != 0;
  read.payload_type = marker_and_type & 0x7F;
  read.sequence_number = reader.Read16();
  read.timestamp = reader.Read32();
  read.ssrc = reader.Read32();
  read.frame_number = reader.Read32();
  read.n = reader.Read8();
  read.g = reader.Read8();
  read.index = reader.Read8();
  reader.Skip(1);  // reserved
  // One check is enough for all reads, because they go to a local copy and `info` is assigned only
  // after it.
  if (reader.Failed()) return false;
  info = read;
  return true;
}

}  // namespace OrvanRTC
