/*
 * Takes RED packets apart and hands the media packets in them, and those it can repair, to an
 * RtpData owner. AddReceivedRedPacket parses without the lock and queues the blocks only if all of
 * them are good. ProcessReceivedFec runs the queue through ForwardErrorCorrection, then offers the
 * received packets first and the repaired ones after them. One mutex guards the queue, the decoder
 * and the recovered packets between the two.
 */
#include "modules/rtp_rtcp/fec_receiver.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "common/byte_order.h"
#include "modules/rtp_rtcp/protection/forward_error_correction.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

using Packet = ForwardErrorCorrection::Packet;
using ReceivedPacket = ForwardErrorCorrection::ReceivedPacket;

constexpr uint8_t kFurtherBlockBit = 0x80;  // of a RED header

uint8_t PayloadTypeOf(const Packet& packet) { return packet.data[1] & 0x7F; }

class FecReceiverImpl final : public FecReceiver {
 public:
  FecReceiverImpl(int32_t id, RtpData* data) : trace_(kModuleRtpRtcp, id), data_(data), fec_(id) {}

  int32_t AddReceivedRedPacket(const RTPHeader& header, std::span<const uint8_t> packet,
                               int8_t ulpfec_payload_type) override;
  int32_t ProcessReceivedFec() override;

 private:
  // The media packet that was in a RED packet; null when it is too long or RED itself.
  static std::shared_ptr<Packet> Unwrap(const RTPHeader& header, std::span<const uint8_t> red,
                                        uint8_t payload_type, std::span<const uint8_t> block);

  const Tracer trace_;
  RtpData* const data_;
  std::mutex lock_;  // guards what follows; not held while the owner gets a packet
  ForwardErrorCorrection fec_;
  // From the last RED packet that was stored; a repaired packet that carries this type is not
  // offered.
  uint8_t red_payload_type_ = 0;
  std::vector<ReceivedPacket> received_packet_list_;
  std::vector<ForwardErrorCorrection::RecoveredPacket> recovered_packet_list_;
};

// Puts the block behind the RTP header of the RED packet, then replaces the RED type in byte 1 and
// keeps the marker: 0xE4 (marker, type 100) with a block of type 96 becomes 0xE0.
std::shared_ptr<Packet> FecReceiverImpl::Unwrap(const RTPHeader& header,
                                                std::span<const uint8_t> red, uint8_t payload_type,
                                                std::span<const uint8_t> block) {
  if (payload_type == header.payloadType || header.headerLength + block.size() > kMaxPacketLength) {
    return nullptr;
  }
  auto packet = std::make_shared<Packet>();
  BigEndianWriter writer(packet->data);
  writer.WriteBytes(red.first(header.headerLength));
  writer.WriteBytes(block);
  packet->length = writer.Position();
  packet->data[1] = static_cast<uint8_t>((red[1] & kMarkerBit) | payload_type);
  return packet;
}

int32_t FecReceiverImpl::AddReceivedRedPacket(const RTPHeader& header,
                                              std::span<const uint8_t> packet,
                                              int8_t ulpfec_payload_type) {
  if (packet.size() <= header.headerLength) return -1;
  BigEndianReader reader(packet.subspan(header.headerLength));
  const uint8_t block_header = reader.Read8();
  const uint8_t payload_type = block_header & 0x7F;
  size_t block_length = 0;
  if (block_header & kFurtherBlockBit) {
    const uint32_t offset_and_length = reader.Read24();
    if (reader.Failed()) return -1;
    // The upper 14 bits are a timestamp offset, the lower 10 the block length. Offset 0 and 100
    // bytes read as 0x000064; any other offset is refused.
    if (offset_and_length >> 10 != 0) {
      trace_.Warning("Corrupt payload found in %s",
                     "OrvanRTC::FecReceiverImpl::AddReceivedRedPacket");
      return -1;
    }
    block_length = offset_and_length & 0x3FF;
    // The next byte is the header of the second block; its top bit would announce a third one.
    const bool three_blocks = reader.Remaining() > 0 &&
                              packet[header.headerLength + reader.Position()] & kFurtherBlockBit;
    if (three_blocks || block_length > reader.Remaining()) return -1;
  }

  // The owner may have put the user's id into the header record.
  const uint32_t ssrc = BigEndianReader(packet.subspan(8)).Read32();
  const auto fec_packet = [&](std::span<const uint8_t> bytes) {
    return ReceivedPacket{header.sequenceNumber, ssrc, true,
                          ForwardErrorCorrection::CopyPacket(bytes)};
  };
  std::vector<ReceivedPacket> received;
  if (block_length > 0) {
    // A media packet, then protection behind a header of its own.
    reader.Skip(1);
    const auto block = reader.ReadBytes(block_length);
    // Remaining() above still counted the header byte just skipped, so a length that passed there
    // can be one byte too long here.
    if (reader.Failed()) return -1;
    received.push_back(
        {header.sequenceNumber, 0, false, Unwrap(header, packet, payload_type, block)});
    received.push_back(fec_packet(reader.ReadBytes(reader.Remaining())));
  } else {
    const auto block = reader.ReadBytes(reader.Remaining());
    if (ulpfec_payload_type >= 0 && payload_type == ulpfec_payload_type) {
      if (block.empty()) return 0;
      received.push_back(fec_packet(block));
    } else {
      received.push_back(
          {header.sequenceNumber, 0, false, Unwrap(header, packet, payload_type, block)});
    }
  }
  // Checked before the lock is taken: one bad block drops the whole packet, and the queue never
  // holds a null.
  for (const ReceivedPacket& one : received) {
    if (!one.packet) return -1;
  }

  std::lock_guard guard(lock_);
  red_payload_type_ = header.payloadType;
  for (ReceivedPacket& one : received) received_packet_list_.push_back(std::move(one));
  return 0;
}

int32_t FecReceiverImpl::ProcessReceivedFec() {
  // Collected first, then offered once, whatever the owner makes of them: one packet that it
  // refuses must not hold up those behind it.
  std::vector<std::shared_ptr<Packet>> offered;
  {
    std::lock_guard guard(lock_);
    // DecodeFEC empties the queue, so the received media packets are picked up first. The shared
    // pointers keep them alive when the lists change.
    for (const ReceivedPacket& one : received_packet_list_) {
      if (!one.is_fec) offered.push_back(one.packet);
    }
    fec_.DecodeFEC(&received_packet_list_, &recovered_packet_list_);
    for (auto& one : recovered_packet_list_) {
      // Received packets enter this list as returned, so only repaired ones get past here. Even a
      // packet that is then held back gets the mark, as InsertRecovered drops old entries only
      // once they have it.
      if (one.returned) continue;
      one.returned = true;
      if (PayloadTypeOf(*one.packet) != red_payload_type_) offered.push_back(one.packet);
    }
  }
  int32_t result = 0;
  for (const auto& packet : offered) {
    if (!data_->OnRecoveredPacket(packet->Bytes())) result = -1;
  }
  return result;
}

}  // namespace

std::unique_ptr<FecReceiver> FecReceiver::Create(int32_t id, RtpData* data) {
  // A null owner is replaced here, so that data_ can be used without a check.
  return std::make_unique<FecReceiverImpl>(id, data ? data : NullRtpData());
}

}  // namespace OrvanRTC
