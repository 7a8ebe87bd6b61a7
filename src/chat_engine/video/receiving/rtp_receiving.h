// One remote user's RTP packets in the standard mode: counted, unwrapped, repaired, and delivered
// as payloads.
#ifndef CHAT_ENGINE_VIDEO_RECEIVING_RTP_RECEIVING_H_
#define CHAT_ENGINE_VIDEO_RECEIVING_RTP_RECEIVING_H_

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "chat_engine/video/receiving/video_unpacker.h"
#include "common/host_object.h"
#include "modules/rtp_rtcp/fec_receiver.h"
#include "modules/rtp_rtcp/receive_statistics.h"
#include "modules/rtp_rtcp/rtp_callbacks.h"
#include "modules/rtp_rtcp/rtp_header_parser.h"
#include "modules/rtp_rtcp/rtp_payload_registry.h"
#include "modules/rtp_rtcp/rtp_receiver.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class RtpReceiving : private RtpData, private RtpFeedback {
 public:
  // Neither is owned.
  RtpReceiving(int32_t engine_id, HostObject<ViEPayloadCallback>* data_callback,
               HostObject<RtpRtcp>* rtp_rtcp);

  void RegisterVideoRotation(uint8_t extension_id);
  bool SetReceivePayload(const VideoCodec& codec);
  ReceiveStatistics* GetReceiveStatistics() { return statistics_.get(); }
  uint32_t RemoteSsrc() const { return receiver_->SSRC(); }
  std::vector<uint32_t> CopyCsrcs() const;

  // 0 or -1. Payloads are delivered with the uid as SSRC, whatever the packet says.
  int32_t ReceivePacket(uint32_t uid, std::span<const uint8_t> packet, uint32_t frame_number,
                        int64_t arrival_ms);

 private:
  int32_t OnPayloadData(std::span<const uint8_t> payload, const ReceivedRtpHeader& header) override;
  bool OnRecoveredPacket(std::span<const uint8_t> packet) override;

  int32_t InitializeDecoder(int32_t, int8_t, const char*, int32_t, uint8_t, uint32_t) override {
    return 0;  // the user's coding module chooses its decoder by itself
  }
  void OnSsrcChanged(int32_t id, uint32_t ssrc) override;
  void OnCsrcChanged(int32_t, uint32_t, bool) override {}
  void ResetStatistics(uint32_t ssrc) override;

  bool IsRetransmission(const RTPHeader& header, bool in_order, const StreamStatistics* statistics);
  bool ProcessRtpPacket(std::span<const uint8_t> packet, const RTPHeader& header, bool in_order,
                        int64_t arrival_ms);
  bool HandleEncapsulatedPacket(std::span<const uint8_t> packet, const RTPHeader& header);

  const Tracer trace_;
  HostObject<ViEPayloadCallback>* const data_callback_;
  HostObject<RtpRtcp>* const rtp_rtcp_;

  const std::unique_ptr<RtpHeaderParser> parser_;
  RTPPayloadRegistry registry_;
  const std::unique_ptr<RtpReceiver> receiver_;
  const std::unique_ptr<ReceiveStatistics> statistics_;
  const std::unique_ptr<FecReceiver> fec_receiver_;

  // One packet at a time, and held until its payload lies in the user's jitter buffer, which nobody
  // else's lock is needed for. Guards what follows.
  std::mutex packet_lock_;
  uint32_t uid_ = 0;
  uint32_t last_frame_number_ = 0;      // as the host's record says
  std::array<uint8_t, 1500> restored_;  // a media packet taken out of an RTX packet
  bool restoring_ = false;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_RECEIVING_RTP_RECEIVING_H_
