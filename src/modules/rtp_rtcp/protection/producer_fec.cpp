/*
 * Collects the media packets of one or more frames into a group and wraps the protection packets
 * made for it in RED. AddRtpPacketAndGenerateFec can close a group only at the end of a frame,
 * once it is large enough or has lasted enough frames. GetFecPacket must then be called until
 * nothing is left, since the next media packet is accepted only after that. BuildRedPacket wraps a
 * media packet and touches no state.
 */
#include "modules/rtp_rtcp/protection/producer_fec.h"

#include <algorithm>

#include "common/byte_order.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

constexpr size_t kREDForFECHeaderLength = 1;
constexpr int kHighProtectionRate = 80;     // above it, a group has several packets
constexpr int kMaximumExcessOverhead = 50;  // 1/256

}  // namespace

void ProducerFec::SetFecParameters(const FecProtectionParams& parameters,
                                   int first_partition_packets) {
  // The rate waits here until a new group begins, so that a group keeps one rate throughout.
  new_params_ = parameters;
  new_params_.fec_rate = std::clamp(parameters.fec_rate, 0, 255);
  num_first_partition_ = std::min(first_partition_packets, kMaxMediaPackets);
  minimum_media_packets_ = new_params_.fec_rate > kHighProtectionRate ? 4 : 1;
}

int32_t ProducerFec::AddRtpPacketAndGenerateFec(std::span<const uint8_t> packet,
                                                size_t header_length) {
  ENGINE_CHECK(!FecAvailable() && packet.size() >= header_length);
  if (media_packets_fec_.empty()) params_ = new_params_;
  if (media_packets_fec_.size() < kMaxMediaPackets) {
    auto copy = ForwardErrorCorrection::CopyPacket(packet);
    if (!copy) return -1;
    media_packets_fec_.push_back(std::move(copy));
    // Stored together with the packet, as GetFecPacket applies it to the last one in the group.
    header_length_ = header_length;
  }
  if (!(packet[1] & kMarkerBit)) return 0;
  ++frames_;
  if (frames_ < params_.max_fec_frames &&
      !(ExcessOverheadBelowMax() && MinimumMediaPacketsReached())) {
    return 0;
  }
  const int important_packets =
      std::min(num_first_partition_, static_cast<int>(media_packets_fec_.size()));
  const int32_t result =
      fec_.GenerateFEC(media_packets_fec_, params_.fec_rate, important_packets,
                       params_.use_uep_protection, params_.fec_mask_type, &fec_packets_);
  // Without protection packets, at rate 0 or after an error, no GetFecPacket call would end the
  // group.
  if (fec_packets_.empty()) StartNewGroup();
  return result;
}

// Rounding up to whole packets may cost more than was asked for; more frames together cost less.
bool ProducerFec::ExcessOverheadBelowMax() const {
  const int media_packets = static_cast<int>(media_packets_fec_.size());
  const int fec_packets =
      ForwardErrorCorrection::NumberOfFecPackets(media_packets, params_.fec_rate);
  // At rate 20 one protection packet for 3 media packets costs 85 - 20 = 65 too much, so the group
  // waits; for 4 it is 64 - 20 = 44, which will do.
  return 256 * fec_packets / media_packets - params_.fec_rate < kMaximumExcessOverhead;
}

bool ProducerFec::MinimumMediaPacketsReached() const {
  const size_t media_packets = media_packets_fec_.size();
  // Fewer than two packets per frame on average. With a minimum of 4, 5 packets in 3 frames
  // suffice, while 4 packets in 2 frames have to wait for a fifth.
  const bool small_frames = media_packets < 2 * static_cast<size_t>(frames_);
  return media_packets >= minimum_media_packets_ + (small_frames ? 0 : 1);
}

void ProducerFec::StartNewGroup() {
  media_packets_fec_.clear();
  fec_packets_.clear();
  next_fec_packet_ = 0;
  frames_ = 0;
}

std::vector<uint8_t> ProducerFec::GetFecPacket(int8_t red_payload_type, int8_t fec_payload_type,
                                               uint16_t sequence_number) {
  if (!FecAvailable()) return {};
  const auto fec = fec_packets_[next_fec_packet_++]->Bytes();
  const auto header = media_packets_fec_.back()->Bytes().first(header_length_);
  std::vector<uint8_t> red(header_length_ + kREDForFECHeaderLength + fec.size());
  BigEndianWriter writer(red);
  writer.WriteBytes(header);
  writer.Write8(static_cast<uint8_t>(fec_payload_type));
  writer.WriteBytes(fec);
  red[1] = static_cast<uint8_t>(red_payload_type);  // without the marker
  BigEndianWriter(std::span(red).subspan(2)).Write16(sequence_number);
  // Comes after the copying, because header and fec are views of packets that belong to the group.
  if (!FecAvailable()) StartNewGroup();
  return red;
}

std::vector<uint8_t> ProducerFec::BuildRedPacket(std::span<const uint8_t> packet,
                                                 size_t header_length, int8_t red_payload_type) {
  std::vector<uint8_t> red(packet.size() + kREDForFECHeaderLength);
  BigEndianWriter writer(red);
  writer.WriteBytes(packet.first(header_length));
  writer.Write8(packet[1] & 0x7F);
  writer.WriteBytes(packet.subspan(header_length));
  // The marker stays in the RTP header, while the media type moves into the RED header: 0xE0 with
  // RED type 100 gives 0xE4 here and 0x60 there.
  red[1] = static_cast<uint8_t>((packet[1] & kMarkerBit) | red_payload_type);
  return red;
}

}  // namespace OrvanRTC
