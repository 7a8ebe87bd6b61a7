// Walks through a received compound RTCP packet and hands out one item after the other.
#ifndef MODULES_RTP_RTCP_RTCP_RTCP_PACKET_PARSER_H_
#define MODULES_RTP_RTCP_RTCP_RTCP_PACKET_PARSER_H_

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "common/byte_order.h"
#include "modules/rtp_rtcp/rtcp_records.h"

namespace OrvanRTC::RTCPUtility {

enum class PacketKind {
  kNotValid,  // the walk is over
  kRr,
  kSr,
  kReportBlock,
  kSdes,
  kSdesChunk,  // with a CNAME; others are passed over
  kBye,
  kIj,
  kIjItem,
  kNack,
  kNackItem,
  kPli,
  kRpsi,
  kSli,
  kSliItem,
  kPsfbApp,
  kRemb,
  kRembItem,
  kTmmbr,
  kTmmbrItem,
  kTmmbn,
  kTmmbnItem,
  kFir,
  kFirItem,
  kSrRequest,
  kXrVoipMetrics,
  kApp,
  kAppItem,
};

// The fields that the present kind has; others keep what an earlier item left.
struct Packet {
  uint32_t sender_ssrc = 0;
  uint32_t media_ssrc = 0;
  uint32_t ssrc = 0;  // that an item is about
  RtcpSenderInfo sender_info;
  RtcpReportBlock report_block;
  uint8_t report_block_count = 0;
  char cname[256] = {};
  uint32_t jitter = 0;
  uint16_t nack_packet_id = 0;
  uint16_t nack_bitmask = 0;
  uint8_t rpsi_payload_type = 0;
  uint16_t rpsi_valid_bits = 0;  // at least 8
  std::span<const uint8_t> rpsi_bits;  // empty until the message's item was read
  uint16_t sli_first_macroblock = 0;
  uint16_t sli_macroblocks = 0;
  uint8_t sli_picture_id = 0;
  uint32_t remb_bitrate_bps = 0;
  std::vector<uint32_t> remb_ssrcs;
  TmmbrEntry tmmbr;
  uint8_t fir_sequence_number = 0;
  RtcpVoipMetrics voip_metrics;
  uint8_t app_sub_type = 0;
  uint32_t app_name = 0;
  std::span<const uint8_t> app_data;
};

// Reads nothing behind the packet, whatever it announces. The data must outlive the parser.
class RtcpPacketParser {
 public:
  // Otherwise a packet has to begin with a report.
  RtcpPacketParser(std::span<const uint8_t> data, bool reduced_size_allowed);

  bool IsValid() const { return valid_; }
  PacketKind Begin();
  PacketKind Iterate();
  PacketKind PacketType() const { return kind_; }
  const Packet& CurrentPacket() const { return packet_; }
  size_t LengthLeft() const { return data_.size() - cursor_; }  // to the end of everything

 private:
  enum class State {
    kTopLevel,
    kReportBlock,
    kSdesChunk,
    kBye,
    kIj,
    kNack,
    kTmmbr,
    kTmmbn,
    kSli,
    kRpsi,
    kFir,
    kPsfbApp,
    kRemb,
    kApp,
  };

  PacketKind ParseTopLevel();
  PacketKind ParseItem();
  PacketKind ParseReport(bool sender_report);
  PacketKind ParseFeedback(uint8_t packet_type, uint8_t format);
  PacketKind ParseXr();
  PacketKind ParseSdesChunk();
  PacketKind ParseTmmbr(PacketKind kind);
  PacketKind ParseRpsi();
  PacketKind ParseRemb();

  void EndBlock();
  size_t BlockLeft() const { return block_end_ - cursor_; }
  BigEndianReader Block() const { return BigEndianReader(data_.subspan(cursor_, BlockLeft())); }

  const std::span<const uint8_t> data_;
  bool valid_ = false;
  size_t cursor_ = 0;
  size_t block_end_ = 0;  // of the present RTCP packet
  State state_ = State::kTopLevel;
  uint8_t remaining_count_ = 0;  // items still expected
  PacketKind kind_ = PacketKind::kNotValid;
  Packet packet_;
};

}  // namespace OrvanRTC::RTCPUtility

#endif  // MODULES_RTP_RTCP_RTCP_RTCP_PACKET_PARSER_H_
