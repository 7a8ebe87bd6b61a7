// The receiving parts of the RTP module, joined as the video engine joins them.
#ifndef TESTS_MODULES_RTP_RTCP_RECEIVE_SIDE_H_
#define TESTS_MODULES_RTP_RTCP_RECEIVE_SIDE_H_

#include <functional>
#include <memory>
#include <span>

#include "modules/rtp_rtcp/fec_receiver.h"
#include "modules/rtp_rtcp/receive_statistics.h"
#include "modules/rtp_rtcp/rtp_header_parser.h"
#include "modules/rtp_rtcp/rtp_payload_registry.h"
#include "modules/rtp_rtcp/rtp_receiver.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {

// Takes a raw RTP packet through header parsing, statistics and the payload registry, then into
// either the FEC receiver or the video receiver, and hands the resulting payload to the callback
// given at construction. The object passes itself to both receivers as their RtpData, so payloads
// and recovered packets come back as calls on it, and a recovered packet takes the same last step
// as one from the network. Since these parts are given its address, it must stay in place while
// they live.
class ReceiveSide final : public RtpData {
 public:
  using Deliver = std::function<int32_t(std::span<const uint8_t>, const ReceivedRtpHeader&)>;

  explicit ReceiveSide(Deliver deliver) : deliver_(std::move(deliver)) {
    for (const auto& [name, type] :
         {std::pair{"VP8", 100}, {"H264", 127}, {"red", 116}, {"ulpfec", 117}}) {
      receiver->RegisterReceivePayload(name, static_cast<int8_t>(type), 90000, 0, 0);
    }
  }

  bool Receive(std::span<const uint8_t> packet) {
    RTPHeader header;
    if (!parser->Parse(packet, &header)) return false;
    header.payloadFrequency = 90000;
    // Order is judged before IncomingPacket counts this packet, as afterwards its own number would
    // already be part of the statistics. The first packet of a source finds no statistics, so both
    // flags are false for it.
    const auto known = statistics->GetStatistics(header.ssrc);
    const bool in_order = known && known->IsInOrder(header.sequenceNumber);
    const bool again = known && !in_order && known->IsOldRetransmission(header, 0);
    statistics->IncomingPacket(header, packet.size(), again);
    registry.NoteMediaPayloadType(header);
    return Process(packet, header, in_order);
  }

  int32_t OnPayloadData(std::span<const uint8_t> payload,
                        const ReceivedRtpHeader& header) override {
    return deliver_(payload, header);
  }
  bool OnRecoveredPacket(std::span<const uint8_t> packet) override {
    RTPHeader header;
    if (!parser->Parse(packet, &header)) return false;
    header.payloadFrequency = 90000;
    // A recovered packet is passed on as not in order and leaves the statistics alone, since it
    // did not arrive by itself.
    return Process(packet, header, false);
  }

  // Declared ahead of the receiver and the statistics, which take its address: it is built before
  // them and destroyed after them.
  SettableClock clock{1000000};
  RTPPayloadRegistry registry{0, RTPPayloadStrategy::Create(false)};
  std::unique_ptr<RtpHeaderParser> parser = RtpHeaderParser::Create();
  std::unique_ptr<RtpReceiver> receiver =
      RtpReceiver::CreateVideoReceiver(0, &clock, this, nullptr, &registry);
  std::unique_ptr<ReceiveStatistics> statistics = ReceiveStatistics::Create(&clock);
  std::unique_ptr<FecReceiver> fec_receiver = FecReceiver::Create(0, this);

 private:
  bool Process(std::span<const uint8_t> packet, const RTPHeader& header, bool in_order) {
    if (registry.IsRedPacket(header)) {
      // Storing comes first, and if it fails ProcessReceivedFec is not called.
      return fec_receiver->AddReceivedRedPacket(header, packet, registry.ulpfec_payload_type()) ==
                 0 &&
             fec_receiver->ProcessReceivedFec() == 0;
    }
    PayloadUnion specific;
    return registry.GetTypeSpecificInfo(header.payloadType, &specific) &&
           receiver->IncomingRtpPacket(header, packet.subspan(header.headerLength), specific,
                                       in_order, clock.NowMs());
  }

  const Deliver deliver_;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_RTP_RTCP_RECEIVE_SIDE_H_
