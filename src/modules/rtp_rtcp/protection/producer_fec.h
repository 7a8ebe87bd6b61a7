// Collects the media packets of one or more frames, makes protection packets for them, and wraps
// both kinds in RED.
#ifndef MODULES_RTP_RTCP_PROTECTION_PRODUCER_FEC_H_
#define MODULES_RTP_RTCP_PROTECTION_PRODUCER_FEC_H_

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common_video/video_packet.h"
#include "modules/rtp_rtcp/protection/forward_error_correction.h"

namespace OrvanRTC {

// Used by one thread at a time.
class ProducerFec {
 public:
  explicit ProducerFec(int32_t id) : fec_(id) {}

  // For the next group of frames. The first partition's packets may get more protection.
  void SetFecParameters(const FecProtectionParams& parameters, int first_partition_packets);

  // A whole RTP packet with its marker. Every protection packet that comes of it has to be taken
  // before the next call.
  int32_t AddRtpPacketAndGenerateFec(std::span<const uint8_t> packet, size_t header_length);
  bool FecAvailable() const { return next_fec_packet_ < fec_packets_.size(); }
  // Empty when there is none.
  std::vector<uint8_t> GetFecPacket(int8_t red_payload_type, int8_t fec_payload_type,
                                    uint16_t sequence_number);

  static std::vector<uint8_t> BuildRedPacket(std::span<const uint8_t> packet, size_t header_length,
                                             int8_t red_payload_type);

 private:
  bool ExcessOverheadBelowMax() const;
  bool MinimumMediaPacketsReached() const;
  void StartNewGroup();

  ForwardErrorCorrection fec_;
  std::vector<std::shared_ptr<ForwardErrorCorrection::Packet>> media_packets_fec_;
  std::vector<const ForwardErrorCorrection::Packet*> fec_packets_;
  size_t next_fec_packet_ = 0;
  size_t header_length_ = 0;  // of the last media packet
  int frames_ = 0;            // complete ones in this group
  int num_first_partition_ = 0;
  size_t minimum_media_packets_ = 1;
  FecProtectionParams params_;
  FecProtectionParams new_params_;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_PROTECTION_PRODUCER_FEC_H_
