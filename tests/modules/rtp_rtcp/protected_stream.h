// VP8 frames as standard RTP with RED and ULPFEC, for whoever wants to lose some of the packets.
#ifndef TESTS_MODULES_RTP_RTCP_PROTECTED_STREAM_H_
#define TESTS_MODULES_RTP_RTCP_PROTECTED_STREAM_H_

#include <algorithm>
#include <cstdio>
#include <memory>
#include <random>
#include <vector>

#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "tests/modules/rtp_rtcp/noting_transport.h"

namespace OrvanRTC {

// Each frame leaves in ten media packets and five that protect them.
class ProtectedStream {
 public:
  static constexpr size_t kMediaPackets = 10;

  ProtectedStream() {
    RtpRtcpConfig configuration;
    configuration.outgoing_transport = &transport_;
    module_ = RtpRtcp::CreateRtpRtcp(std::move(configuration));
    VideoCodec codec;
    codec.payload_type = 100;
    snprintf(codec.payload_name, sizeof(codec.payload_name), "VP8");
    module_->RegisterSendPayload(codec);
    module_->SetGenericFECStatus(true, 116, 117);
    const FecProtectionParams half{128, false, 1, kFecMaskRandom};
    module_->SetFecParameters(&half, &half);
  }

  // The packets, media first, until the next call.
  const std::vector<SentPacket>& SendFrame() {
    frame_.resize(12100 + random_() % 1200);
    for (uint8_t& byte : frame_) byte = static_cast<uint8_t>(random_());
    transport_.packets.clear();
    module_->SendOutgoingData(kVideoFrameDelta, 100, timestamp_ += 3000, 0, frame_, nullptr,
                              nullptr, 1, 0);
    return transport_.packets;
  }
  const std::vector<SentPacket>& LastPackets() const { return transport_.packets; }
  const std::vector<uint8_t>& Frame() const { return frame_; }
  RtpRtcp& module() { return *module_; }

 private:
  std::minstd_rand random_;
  NotingTransport transport_;
  std::unique_ptr<RtpRtcp> module_;
  std::vector<uint8_t> frame_;
  uint32_t timestamp_ = 0;
};

// Whether every byte of the frame is in one of the payloads.
inline bool IsWhole(const std::vector<uint8_t>& frame,
                    const std::vector<std::vector<uint8_t>>& payloads) {
  std::vector<bool> covered(frame.size());
  for (const auto& payload : payloads) {
    const auto at = std::search(frame.begin(), frame.end(), payload.begin(), payload.end());
    if (at != frame.end())
      std::fill_n(covered.begin() + (at - frame.begin()), payload.size(), true);
  }
  return std::find(covered.begin(), covered.end(), false) == covered.end();
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_RTP_RTCP_PROTECTED_STREAM_H_
