#include "chat_engine/video/receiving/rtp_receiving.h"

#include "common_video/video_packet.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kVideoFrequencyHz = 90000;

}  // namespace

RtpReceiving::RtpReceiving(int32_t engine_id, HostObject<ViEPayloadCallback>* data_callback,
                           HostObject<RtpRtcp>* rtp_rtcp)
    : trace_(kModuleVideoEngine, engine_id),
      data_callback_(data_callback),
      rtp_rtcp_(rtp_rtcp),
      parser_(RtpHeaderParser::Create()),
      registry_(engine_id, RTPPayloadStrategy::Create(false)),
      receiver_(RtpReceiver::CreateVideoReceiver(engine_id, Clock::SystemClock(), this, this,
                                                 &registry_)),
      statistics_(ReceiveStatistics::Create(Clock::SystemClock())),
      fec_receiver_(FecReceiver::Create(engine_id, this)) {}

void RtpReceiving::RegisterVideoRotation(uint8_t extension_id) {
  parser_->RegisterExtension(RTPExtensionType::VideoOrientation, extension_id);
}

bool RtpReceiving::SetReceivePayload(const VideoCodec& codec) {
  int8_t former_type = -1;
  if (registry_.ReceivePayloadType(codec.payload_name, kVideoFrequencyHz, 0, codec.max_bitrate,
                                   &former_type) == 0) {
    registry_.DeRegisterReceivePayload(former_type);
  }
  return receiver_->RegisterReceivePayload(codec.payload_name,
                                           static_cast<int8_t>(codec.payload_type),
                                           kVideoFrequencyHz, 0, codec.max_bitrate) == 0;
}

std::vector<uint32_t> RtpReceiving::CopyCsrcs() const {
  uint32_t csrcs[kRtpCsrcSize];
  const int32_t count = receiver_->CSRCs(csrcs);
  return {csrcs, csrcs + count};
}

int32_t RtpReceiving::ReceivePacket(uint32_t uid, std::span<const uint8_t> packet,
                                    uint32_t frame_number, int64_t arrival_ms) {
  RTPHeader header;
  if (!parser_->Parse(packet, &header)) {
    trace_.Debug("Incoming packet: Invalid RTP header");
    return -1;
  }
  header.ssrc = uid;
  header.payloadFrequency = kVideoFrequencyHz;

  std::lock_guard<std::mutex> guard(packet_lock_);
  uid_ = uid;
  last_frame_number_ = frame_number;
  const std::shared_ptr<StreamStatistics> statistics = statistics_->GetStatistics(uid);
  const bool in_order = statistics && statistics->IsInOrder(header.sequenceNumber);
  statistics_->IncomingPacket(header, packet.size(),
                              IsRetransmission(header, in_order, statistics.get()));
  registry_.NoteMediaPayloadType(header);
  return ProcessRtpPacket(packet, header, in_order, arrival_ms) ? 0 : -1;
}

// With RTX a packet out of order is only late: what is sent again comes under another SSRC.
bool RtpReceiving::IsRetransmission(const RTPHeader& header, bool in_order,
                                    const StreamStatistics* statistics) {
  if (in_order || !statistics || registry_.IsRtxEnabled()) return false;
  uint16_t minimum_rtt_ms = 0;
  rtp_rtcp_->Tell([&](RtpRtcp& module) {
    module.RTT(receiver_->SSRC(), nullptr, nullptr, &minimum_rtt_ms, nullptr);
  });
  return statistics->IsOldRetransmission(header, minimum_rtt_ms);
}

bool RtpReceiving::ProcessRtpPacket(std::span<const uint8_t> packet, const RTPHeader& header,
                                    bool in_order, int64_t arrival_ms) {
  if (registry_.IsRedOrRtxPacket(header)) return HandleEncapsulatedPacket(packet, header);
  PayloadUnion specific;
  if (header.headerLength > packet.size() ||
      !registry_.GetTypeSpecificInfo(header.payloadType, &specific)) {
    return false;
  }
  return receiver_->IncomingRtpPacket(header, packet.subspan(header.headerLength), specific,
                                      in_order, arrival_ms);
}

bool RtpReceiving::HandleEncapsulatedPacket(std::span<const uint8_t> packet,
                                            const RTPHeader& header) {
  if (registry_.IsRedPacket(header)) {
    if (fec_receiver_->AddReceivedRedPacket(header, packet, registry_.ulpfec_payload_type()) != 0) {
      trace_.Debug("Incoming RED packet error");
      return false;
    }
    return fec_receiver_->ProcessReceivedFec() == 0;
  }
  if (packet.size() < header.headerLength || packet.size() > restored_.size()) return false;
  if (restoring_) {
    trace_.Debug("Multiple RTX headers detected, dropping packet");
    return false;
  }
  size_t length = packet.size();
  if (!registry_.RestoreRtxPacket(restored_, packet, &length, receiver_->SSRC(), header)) {
    trace_.Debug("Incoming RTX packet: invalid RTP header");
    return false;
  }
  restoring_ = true;
  const bool taken = OnRecoveredPacket({restored_.data(), length});
  restoring_ = false;
  return taken;
}

int32_t RtpReceiving::OnPayloadData(std::span<const uint8_t> payload,
                                    const ReceivedRtpHeader& header) {
  const auto deliver = [&](const ReceivedRtpHeader& delivered) {
    return data_callback_->Call(-1, [&](ViEPayloadCallback& callback) {
      return callback.OnReceivePayload(uid_, payload, delivered, 0);
    });
  };
  if (header.video.codec != kRtpVideoH264) return deliver(header);
  ReceivedRtpHeader numbered = header;
  numbered.video.h264.frameNumber = last_frame_number_;
  return deliver(numbered);
}

// Comes from within ReceivePacket. The sender's own SSRC in it means nothing here: the user is
// known by its uid.
bool RtpReceiving::OnRecoveredPacket(std::span<const uint8_t> packet) {
  RTPHeader header;
  if (!parser_->Parse(packet, &header)) {
    trace_.Debug("IncomingPacket invalid RTP header");
    return false;
  }
  header.ssrc = uid_;
  header.payloadFrequency = kVideoFrequencyHz;
  return ProcessRtpPacket(packet, header, false, TickTime::NowMs());
}

void RtpReceiving::OnSsrcChanged(int32_t, uint32_t ssrc) {
  rtp_rtcp_->Tell([&](RtpRtcp& module) { module.SetRemoteSSRC(ssrc); });
}

void RtpReceiving::ResetStatistics(uint32_t ssrc) {
  if (const auto statistics = statistics_->GetStatistics(ssrc)) statistics->Reset();
}

}  // namespace OrvanRTC
