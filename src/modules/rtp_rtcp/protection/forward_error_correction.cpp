/*
 * Makes ULPFEC protection packets out of a group of media packets and repairs lost ones with them.
 * GenerateFEC XORs the media packets that BuildMask assigns to each row and writes the covered
 * sequence numbers as a bit mask. DecodeFEC goes the opposite way: it links each protection packet
 * to the media packets it covers, and when exactly one is missing, Recover XORs the others out
 * again. fec_packet_list_ and the caller's recovered list describe the same stream and are reset
 * together.
 */
#include "modules/rtp_rtcp/protection/forward_error_correction.h"

#include <algorithm>
#include <cstdlib>

#include "common/byte_order.h"
#include "common/wrapping.h"

namespace OrvanRTC {
namespace {

constexpr size_t kFecHeaderLength = 10;
constexpr size_t kTransportOverhead = 28;
constexpr size_t kMaxStoredPackets = 48;  // of each kind
constexpr int kUsefulDistance = 96;       // between the numbers of protection packets
constexpr uint8_t kLongMaskBit = 0x40;

// What follows the header depends on the length of the mask.
struct MaskFormat {
  explicit MaskFormat(bool long_mask) : mask_length(long_mask ? 6 : 2) {}
  size_t PayloadOffset() const { return kFecHeaderLength + 2 + mask_length; }
  size_t mask_length;  // bytes
};

// The compiler makes wide steps of it, as nothing overlaps.
void XorInto(uint8_t* __restrict target, const uint8_t* __restrict source, size_t length) {
  for (size_t i = 0; i < length; ++i) target[i] ^= source[i];
}

uint16_t SequenceNumberOf(const ForwardErrorCorrection::Packet& packet) {
  return BigEndianReader(std::span(packet.data).subspan(2)).Read16();
}

// Adds a media packet to a protection packet, or takes it out again. The two layouts share bytes 0,
// 1 and 4 to 7; the length lies in 8 and 9 of the protection packet.
void XorMediaPacket(const ForwardErrorCorrection::Packet& media, size_t payload_offset,
                    ForwardErrorCorrection::Packet* fec) {
  uint8_t* const data = fec->data.data();
  XorInto(data, media.data.data(), 2);
  XorInto(data + 4, media.data.data() + 4, 4);
  // Would wrap around for a packet shorter than the RTP header, so GenerateFEC and DecodeFEC sort
  // those out beforehand. A packet of 112 bytes counts as 100.
  const size_t length = media.length - kRtpHeaderLength;
  data[8] ^= static_cast<uint8_t>(length >> 8);
  data[9] ^= static_cast<uint8_t>(length);
  // A received packet can be so long that its payload, moved from offset 12 to 14 or 18, would run
  // past the end of data.
  XorInto(data + payload_offset, media.data.data() + kRtpHeaderLength,
          std::min(length, fec->data.size() - payload_offset));
}

}  // namespace

std::shared_ptr<ForwardErrorCorrection::Packet> ForwardErrorCorrection::CopyPacket(
    std::span<const uint8_t> bytes) {
  if (bytes.size() > kMaxPacketLength) return nullptr;
  auto packet = std::make_shared<Packet>();
  packet->length = bytes.size();
  std::copy(bytes.begin(), bytes.end(), packet->data.begin());
  return packet;
}

// Rounds to the nearest whole packet: 10 media packets at factor 64 give 768 >> 8 = 3. One packet
// at factor 20 would round to 0 and gets 1. Up to factor 255 the result never exceeds the number
// of media packets, which is the limit of GetPacketMask.
int ForwardErrorCorrection::NumberOfFecPackets(int media_packets, int factor) {
  const int count = (media_packets * factor + 128) >> 8;
  return factor > 0 && count == 0 ? 1 : count;
}

int32_t ForwardErrorCorrection::GenerateFEC(std::span<const std::shared_ptr<Packet>> media_packets,
                                            int factor, int important_packets,
                                            bool unequal_protection, FecMaskType mask_type,
                                            std::vector<const Packet*>* fec_packets) {
  constexpr char kName[] = "OrvanRTC::ForwardErrorCorrection::GenerateFEC";
  const int media_count = static_cast<int>(media_packets.size());
  if (media_count == 0) {
    trace_.Error("%s media packet list is empty", kName);
    return -1;
  }
  if (!fec_packets->empty()) {
    trace_.Error("%s FEC packet list is not empty", kName);
    return -1;
  }
  if (media_count > kMaxMediaPackets) {
    trace_.Error("%s can only protect %d media packets per frame; %d requested", kName,
                 kMaxMediaPackets, media_count);
    return -1;
  }
  if (important_packets > media_count) {
    trace_.Error("Number of important packets (%d) greater than number of media packets (%d)",
                 important_packets, media_count);
    return -1;
  }
  if (important_packets < 0) {
    trace_.Error("Number of important packets (%d) less than zero", important_packets);
    return -1;
  }
  for (const auto& media : media_packets) {
    const int length = static_cast<int>(media->length);
    if (media->length < kRtpHeaderLength) {
      trace_.Error("%s media packet (%d bytes) is smaller than RTP header", kName, length);
      return -1;
    }
    if (media->length + kPacketOverhead + kTransportOverhead > kMaxPacketLength) {
      trace_.Error("%s media packet (%d bytes) with overhead is larger than MTU(%d)", kName, length,
                   static_cast<int>(kMaxPacketLength));
      return -1;
    }
  }
  const int fec_count = NumberOfFecPackets(media_count, factor);
  if (fec_count == 0) return 0;
  const PacketMask mask =
      BuildMask(media_count, fec_count, unequal_protection ? important_packets : 0, mask_type);

  // Sequence numbers may have gaps. A packet far behind the first one has no place in the mask.
  const uint16_t base = SequenceNumberOf(*media_packets.front());
  std::array<int, kMaxMediaPackets> columns = {};
  int last_column = 0;
  for (int i = 0; i < media_count; ++i) {
    // The cast makes the distance right across the wrap: 65534, 65535 and 1 get columns 0, 1 and
    // 3. A packet from before the first one gets a huge column and is left out like one far ahead.
    columns[i] = static_cast<uint16_t>(SequenceNumberOf(*media_packets[i]) - base);
    if (columns[i] < kMaxMediaPackets) last_column = std::max(last_column, columns[i]);
  }
  // One format serves the whole group; the short mask reaches only columns 0 to 15.
  const MaskFormat format(last_column >= 16);

  generated_fec_packets_.clear();
  generated_fec_packets_.reserve(mask.size());
  for (const uint64_t row : mask) {
    Packet fec;
    uint64_t covered = 0;
    for (int i = 0; i < media_count; ++i) {
      if (!(row & MaskBit(i)) || columns[i] >= kMaxMediaPackets) continue;
      covered |= MaskBit(columns[i]);
      XorMediaPacket(*media_packets[i], format.PayloadOffset(), &fec);
      // The longest covered packet decides. Shorter ones act as if padded with zeros, since data
      // starts zeroed: payloads of 100 and 200 bytes behind a short mask give 14 + 200 = 214.
      fec.length = std::max(fec.length,
                            format.PayloadOffset() + media_packets[i]->length - kRtpHeaderLength);
    }
    // A row whose packets all lie beyond the mask would protect nothing, so fewer packets than
    // fec_count may come out.
    if (covered == 0) continue;
    // Has to follow the XOR, which also mixed the RTP version into the top two bits. They are
    // cleared, and the second one then tells the receiver the length of the mask.
    fec.data[0] =
        static_cast<uint8_t>((fec.data[0] & 0x3F) | (format.mask_length == 6 ? kLongMaskBit : 0));
    BigEndianWriter(std::span(fec.data).subspan(2)).Write16(base);
    BigEndianWriter writer{std::span(fec.data).subspan(kFecHeaderLength)};
    writer.Write16(static_cast<uint16_t>(fec.length - format.PayloadOffset()));
    for (size_t i = 0; i < format.mask_length; ++i) {
      // Highest byte first, so that column 0 is the top bit on the wire: columns 0, 1 and 3 make
      // the first byte 0xD0.
      writer.Write8(static_cast<uint8_t>(covered >> (56 - 8 * i)));
    }
    generated_fec_packets_.push_back(fec);
  }
  // Only now, when generated_fec_packets_ no longer grows, are pointers into it handed out.
  for (const Packet& fec : generated_fec_packets_) fec_packets->push_back(&fec);
  return 0;
}

// With important packets, up to half of the rows protect those alone.
PacketMask ForwardErrorCorrection::BuildMask(int media_packets, int fec_packets,
                                             int important_packets, FecMaskType mask_type) {
  // The type follows from all packets, also for the rows of the important ones.
  const FecMaskType type = media_packets <= kMaxMediaPacketsInBursts ? mask_type : kFecMaskRandom;
  // With 10 media packets, 3 of them important, and 4 protection packets, min(3, 4 / 2) = 2 rows
  // cover the first 3 and the other 2 rows cover all 10. A single protection packet always covers
  // the whole group.
  const int important_rows = std::min(important_packets, fec_packets / 2);
  PacketMask mask;
  if (important_rows > 0) mask = GetPacketMask(type, important_packets, important_rows);
  const PacketMask& rest = GetPacketMask(type, media_packets, fec_packets - important_rows);
  mask.insert(mask.end(), rest.begin(), rest.end());
  return mask;
}

void ForwardErrorCorrection::DecodeFEC(std::vector<ReceivedPacket>* received,
                                       std::vector<RecoveredPacket>* recovered) {
  // A jump of more than 48 from the newest packet, such as from 1000 to 1049, counts as a new
  // start once the list is full. Old entries would otherwise be mixed with the new numbers.
  if (!received->empty() && recovered->size() >= kMaxStoredPackets &&
      std::abs(SequenceNumberDifference(received->front().sequence_number,
                                        recovered->back().sequence_number)) >
          static_cast<int>(kMaxStoredPackets)) {
    ResetState(recovered);
  }
  for (const ReceivedPacket& packet : *received) {
    if (packet.is_fec) {
      InsertFECPacket(packet, *recovered);
    } else if (packet.packet->length >= kRtpHeaderLength) {
      // Marked as returned, because the caller hands received packets to the owner itself.
      InsertRecovered({false, true, packet.sequence_number, packet.packet}, recovered);
    }
  }
  received->clear();

  // A repaired packet may be the one that another protection packet lacked: start again each time.
  for (auto fec = fec_packet_list_.begin(); fec != fec_packet_list_.end();) {
    const auto is_missing = [](const ProtectedPacket& one) { return !one.packet; };
    const auto end = fec->protected_packets.end();
    const auto missing = std::find_if(fec->protected_packets.begin(), end, is_missing);
    if (missing == end) {
      fec = fec_packet_list_.erase(fec);
    } else if (std::find_if(missing + 1, end, is_missing) != end) {
      ++fec;
    } else {
      const uint16_t sequence_number = missing->sequence_number;
      auto packet = Recover(*fec, sequence_number);
      // It goes even if the repair fails. Each restart thus follows a removal, so the loop comes
      // to an end.
      fec = fec_packet_list_.erase(fec);
      if (!packet) continue;
      InsertRecovered({true, false, sequence_number, std::move(packet)}, recovered);
      fec = fec_packet_list_.begin();
    }
  }
}

// Both lists must go: protection packets left behind would still refer to packets of the earlier
// numbers.
void ForwardErrorCorrection::ResetState(std::vector<RecoveredPacket>* recovered) {
  recovered->clear();
  fec_packet_list_.clear();
}

void ForwardErrorCorrection::InsertFECPacket(const ReceivedPacket& received,
                                             const std::vector<RecoveredPacket>& recovered) {
  const Packet& packet = *received.packet;
  const MaskFormat format(packet.data[0] & kLongMaskBit);
  if (packet.length < format.PayloadOffset()) return;
  BigEndianReader reader(packet.Bytes());
  reader.Skip(2);
  const uint16_t base = reader.Read16();
  reader.Skip(kFecHeaderLength - 4);
  const size_t protection_length = reader.Read16();
  // Recover relies on this limit: it copies at most protection_length bytes from the payload
  // offset, which therefore stay inside the packet.
  if (protection_length > packet.length - format.PayloadOffset() ||
      protection_length > kMaxPacketLength - kRtpHeaderLength) {
    return;
  }
  // Finds the first entry that is not older, which is either a duplicate or the place to insert:
  // 11 goes before 12 in a list of 10 and 12. The list must not change until the insertion below,
  // or position becomes invalid.
  const auto position =
      std::find_if(fec_packet_list_.begin(), fec_packet_list_.end(), [&](const FecPacket& one) {
        return !IsNewerSequenceNumber(received.sequence_number, one.sequence_number);
      });
  if (position != fec_packet_list_.end() && position->sequence_number == received.sequence_number) {
    return;
  }

  FecPacket fec{received.sequence_number, received.ssrc, received.packet, {}};
  const auto mask = reader.ReadBytes(format.mask_length);
  for (size_t i = 0; i < 8 * mask.size(); ++i) {
    if (!(mask[i / 8] >> (7 - i % 8) & 1)) continue;
    // Wraps like the sequence numbers do: base 65534 with bit 3 set stands for packet 1.
    const auto sequence_number = static_cast<uint16_t>(base + i);
    const auto known = std::find_if(
        recovered.begin(), recovered.end(),
        [=](const RecoveredPacket& one) { return one.sequence_number == sequence_number; });
    fec.protected_packets.push_back(
        {sequence_number, known == recovered.end() ? nullptr : known->packet});
  }
  if (fec.protected_packets.empty()) {
    trace_.Warning("FEC packet %u has an all-zero packet mask.", received.sequence_number);
    return;
  }
  fec_packet_list_.insert(position, std::move(fec));
  if (fec_packet_list_.size() <= kMaxStoredPackets) return;
  // Invented numbers far ahead go before the oldest, or nothing would be repaired until they are
  // reached.
  const auto distant = std::ranges::find_if(fec_packet_list_, [&](const FecPacket& one) {
    return std::abs(SequenceNumberDifference(one.sequence_number, received.sequence_number)) >
           kUsefulDistance;
  });
  fec_packet_list_.erase(distant == fec_packet_list_.end() ? fec_packet_list_.begin() : distant);
}

void ForwardErrorCorrection::InsertRecovered(RecoveredPacket packet,
                                             std::vector<RecoveredPacket>* recovered) {
  // Nearly always the newest: look from the back.
  auto position = recovered->end();
  while (position != recovered->begin() &&
         IsNewerSequenceNumber((position - 1)->sequence_number, packet.sequence_number)) {
    --position;
  }
  // The copy that came first stays, so a packet that arrives after its repair is not stored again.
  if (position != recovered->begin() && (position - 1)->sequence_number == packet.sequence_number) {
    return;
  }
  // Protection packets that came earlier get their link here, those that come later look it up in
  // InsertFECPacket. This must precede the move below, which empties packet.
  for (FecPacket& fec : fec_packet_list_) {
    for (ProtectedPacket& one : fec.protected_packets) {
      if (one.sequence_number == packet.sequence_number) one.packet = packet.packet;
    }
  }
  recovered->insert(position, std::move(packet));
  // The oldest go, unless their owner has yet to get them.
  while (recovered->size() > kMaxStoredPackets && recovered->front().returned) {
    recovered->erase(recovered->begin());
  }
}

// Null when the packet would be longer than any packet.
std::shared_ptr<ForwardErrorCorrection::Packet> ForwardErrorCorrection::Recover(
    const FecPacket& fec, uint16_t missing) {
  const size_t payload_offset = MaskFormat(fec.packet->data[0] & kLongMaskBit).PayloadOffset();
  const size_t protection_length =
      BigEndianReader(fec.packet->Bytes().subspan(kFecHeaderLength)).Read16();
  // Works on a copy. Once all packets present are taken out, the fields of the missing one remain:
  // lengths 100 and 60 were stored as 88, and 88 ^ 60 gives 100 back.
  Packet rest = *fec.packet;
  for (const ProtectedPacket& one : fec.protected_packets) {
    if (one.packet) XorMediaPacket(*one.packet, payload_offset, &rest);
  }
  BigEndianReader reader{std::span(rest.data).subspan(8)};
  const size_t length = reader.Read16() + kRtpHeaderLength;
  // Packets that do not belong together leave a random length; one beyond the protected bytes
  // cannot be right.
  if (length > kMaxPacketLength || length - kRtpHeaderLength > protection_length) return nullptr;

  auto packet = std::make_shared<Packet>();
  packet->length = length;
  std::copy_n(rest.data.begin(), 8, packet->data.begin());
  // The XOR holds only the low 6 bits of byte 0, so version 2 is put back. The sequence number and
  // SSRC were not protected either: the first follows from the mask, the second from the RED
  // packet that brought the protection.
  packet->data[0] = static_cast<uint8_t>((rest.data[0] & 0x3F) | 0x80);
  BigEndianWriter(std::span(packet->data).subspan(2)).Write16(missing);
  BigEndianWriter(std::span(packet->data).subspan(8)).Write32(fec.ssrc);
  std::copy_n(rest.data.begin() + static_cast<ptrdiff_t>(payload_offset), length - kRtpHeaderLength,
              packet->data.begin() + kRtpHeaderLength);
  return packet;
}

}  // namespace OrvanRTC
