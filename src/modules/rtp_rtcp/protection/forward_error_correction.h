// ULPFEC: protection packets that are the XOR of several media packets, and the repair with them.
#ifndef MODULES_RTP_RTCP_PROTECTION_FORWARD_ERROR_CORRECTION_H_
#define MODULES_RTP_RTCP_PROTECTION_FORWARD_ERROR_CORRECTION_H_

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common_video/video_packet.h"
#include "modules/rtp_rtcp/protection/packet_masks.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Without a lock of its own. One object either generates or decodes.
class ForwardErrorCorrection {
 public:
  static constexpr size_t kPacketOverhead = 18;  // bytes before the protected payload, at most

  struct Packet {
    std::span<const uint8_t> Bytes() const { return std::span(data).first(length); }

    size_t length = 0;
    std::array<uint8_t, kMaxPacketLength> data = {};
  };
  // Null when it is longer than a packet can be.
  static std::shared_ptr<Packet> CopyPacket(std::span<const uint8_t> bytes);

  struct ReceivedPacket {
    uint16_t sequence_number = 0;
    uint32_t ssrc = 0;  // of a protection packet
    bool is_fec = false;
    std::shared_ptr<Packet> packet;  // a media packet, or what follows the RED header
  };
  struct RecoveredPacket {
    bool was_recovered;  // repaired here
    bool returned;       // the owner has it already
    uint16_t sequence_number;
    std::shared_ptr<Packet> packet;
  };

  explicit ForwardErrorCorrection(int32_t id) : trace_(kModuleRtpRtcp, id) {}

  // factor: protection packets per media packet in 1/256, up to 255; at least one packet comes of
  // it unless it is 0. The important packets are the first ones. The results stay valid until the
  // next call.
  int32_t GenerateFEC(std::span<const std::shared_ptr<Packet>> media_packets, int factor,
                      int important_packets, bool unequal_protection, FecMaskType mask_type,
                      std::vector<const Packet*>* fec_packets);
  static int NumberOfFecPackets(int media_packets, int factor);

  // Consumes what was received. The recovered packets are the caller's to keep between calls, in
  // order, with those received among them.
  void DecodeFEC(std::vector<ReceivedPacket>* received, std::vector<RecoveredPacket>* recovered);
  void ResetState(std::vector<RecoveredPacket>* recovered);

 private:
  struct ProtectedPacket {
    uint16_t sequence_number;
    std::shared_ptr<Packet> packet;  // null while it is missing
  };
  struct FecPacket {
    uint16_t sequence_number;
    uint32_t ssrc;
    std::shared_ptr<Packet> packet;
    std::vector<ProtectedPacket> protected_packets;
  };

  static PacketMask BuildMask(int media_packets, int fec_packets, int important_packets,
                              FecMaskType mask_type);
  void InsertFECPacket(const ReceivedPacket& received,
                       const std::vector<RecoveredPacket>& recovered);
  void InsertRecovered(RecoveredPacket packet, std::vector<RecoveredPacket>* recovered);
  static std::shared_ptr<Packet> Recover(const FecPacket& fec, uint16_t missing);

  const Tracer trace_;
  std::vector<Packet> generated_fec_packets_;
  std::vector<FecPacket> fec_packet_list_;  // in order
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_PROTECTION_FORWARD_ERROR_CORRECTION_H_
