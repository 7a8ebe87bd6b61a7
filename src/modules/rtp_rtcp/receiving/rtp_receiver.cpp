#include "modules/rtp_rtcp/rtp_receiver.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <vector>

#include "modules/rtp_rtcp/receiving/video_payload.h"
#include "modules/rtp_rtcp/rtp_payload_registry.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

class RtpReceiverImpl final : public RtpReceiver {
 public:
  RtpReceiverImpl(int32_t id, const Clock* clock, RtpData* data, RtpFeedback* feedback,
                  RTPPayloadRegistry* registry)
      : trace_(kModuleRtpRtcp, id),
        id_(id),
        clock_(clock),
        data_(data),
        feedback_(feedback),
        registry_(registry) {
    trace_.Memory("%s created", "OrvanRTC::RtpReceiverImpl::RtpReceiverImpl");
  }

  ~RtpReceiverImpl() override {
    for (const uint32_t csrc : csrcs_) feedback_->OnCsrcChanged(id_, csrc, false);
    trace_.Memory("%s deleted", "OrvanRTC::RtpReceiverImpl::~RtpReceiverImpl");
  }

  int32_t RegisterReceivePayload(const char* name, int8_t payload_type, uint32_t frequency,
                                 uint8_t channels, uint32_t rate) override {
    bool created_new;
    const int32_t result = registry_->RegisterReceivePayload(name, payload_type, frequency,
                                                             channels, rate, &created_new);
    if (result != 0) {
      trace_.Error("%s failed to register payload",
                   "OrvanRTC::RtpReceiverImpl::RegisterReceivePayload");
    }
    return result;
  }
  int32_t DeRegisterReceivePayload(int8_t payload_type) override {
    return registry_->DeRegisterReceivePayload(payload_type);
  }

  bool IncomingRtpPacket(const RTPHeader& header, std::span<const uint8_t> payload,
                         const PayloadUnion& specific, bool in_order,
                         int64_t arrival_time_ms) override;

  int32_t Nack() const override { return Get(&RtpReceiverImpl::nack_method_); }
  void SetNack(int32_t method) override {
    std::lock_guard guard(lock_);
    nack_method_ = method;
  }
  uint32_t Timestamp() const override { return Get(&RtpReceiverImpl::last_timestamp_); }
  int32_t LastReceivedTimeMs() const override {
    return static_cast<int32_t>(Get(&RtpReceiverImpl::last_frame_time_ms_));
  }
  uint32_t SSRC() const override { return Get(&RtpReceiverImpl::ssrc_); }
  int32_t CSRCs(uint32_t csrcs[kRtpCsrcSize]) const override {
    std::lock_guard guard(lock_);
    std::copy(csrcs_.begin(), csrcs_.end(), csrcs);
    return static_cast<int32_t>(csrcs_.size());
  }
  int32_t Energy(uint8_t*) const override { return -1; }

 private:
  template <typename Value>
  Value Get(Value RtpReceiverImpl::*member) const {
    std::lock_guard guard(lock_);
    return this->*member;
  }

  void CheckSsrc(const RTPHeader& header);
  // False: the packet is of no known type.
  bool CheckPayloadType(const RTPHeader& header, uint8_t first_byte, PayloadUnion* specific);
  void CheckCsrcs(const RTPHeader& header);

  const Tracer trace_;
  const int32_t id_;
  const Clock* const clock_;
  RtpData* const data_;
  RtpFeedback* const feedback_;
  RTPPayloadRegistry* const registry_;

  mutable std::mutex lock_;  // guards what follows; not held while a callback runs
  uint32_t ssrc_ = 0;
  std::vector<uint32_t> csrcs_;
  uint32_t last_timestamp_ = 0;
  int64_t last_frame_time_ms_ = 0;
  int32_t nack_method_ = 0;
  PayloadUnion last_media_payload_;
};

bool RtpReceiverImpl::IncomingRtpPacket(const RTPHeader& header, std::span<const uint8_t> payload,
                                        const PayloadUnion& specific, bool in_order,
                                        int64_t arrival_time_ms) {
  if (payload.size() < header.paddingLength) {
    trace_.Error("%s invalid argument", "OrvanRTC::RtpReceiverImpl::IncomingRtpPacket");
    return false;
  }
  CheckSsrc(header);
  PayloadUnion known = specific;
  if (!CheckPayloadType(header, payload.empty() ? 0 : payload[0], &known)) {
    if (payload.empty()) return true;
    trace_.Warning("%s received invalid payloadtype",
                   "OrvanRTC::RtpReceiverImpl::IncomingRtpPacket");
    return false;
  }
  CheckCsrcs(header);

  ReceivedRtpHeader received;
  received.header = header;
  received.arrival_time_ms = arrival_time_ms;
  received.video.codec = known.video_codec;
  auto data = payload.first(payload.size() - header.paddingLength);
  if (!data.empty() && !ParseVideoPayload(known.video_codec, &data, &received)) return false;
  if (data_->OnPayloadData(data, received) != 0) return false;

  std::lock_guard guard(lock_);
  if (in_order && last_timestamp_ != header.timestamp) {
    last_timestamp_ = header.timestamp;
    last_frame_time_ms_ = clock_->NowMs();
  }
  return true;
}

void RtpReceiverImpl::CheckSsrc(const RTPHeader& header) {
  const int8_t last_payload_type = registry_->last_received_payload_type();
  uint32_t old_ssrc;
  {
    std::lock_guard guard(lock_);
    old_ssrc = ssrc_;
    if (header.ssrc == old_ssrc && (old_ssrc != 0 || last_payload_type != -1)) return;
    last_timestamp_ = 0;
    last_frame_time_ms_ = 0;
  }
  feedback_->ResetStatistics(old_ssrc);
  // A new source of the same type needs a new decoder; of another type it gets one anyway.
  std::optional<Payload> payload;
  if (old_ssrc != 0 && header.payloadType == last_payload_type) {
    if (!registry_->PayloadTypeToPayload(header.payloadType, &payload.emplace())) return;
  }
  {
    std::lock_guard guard(lock_);
    ssrc_ = header.ssrc;
  }
  feedback_->OnSsrcChanged(id_, header.ssrc);
  if (payload && feedback_->InitializeDecoder(id_, static_cast<int8_t>(header.payloadType),
                                              payload->name, header.payloadFrequency, 1, 0) == -1) {
    trace_.Error("Failed to create decoder for payload type:%d", header.payloadType);
  }
}

bool RtpReceiverImpl::CheckPayloadType(const RTPHeader& header, uint8_t first_byte,
                                       PayloadUnion* specific) {
  const int8_t last_payload_type = registry_->last_received_payload_type();
  const int8_t red_payload_type = registry_->red_payload_type();
  auto payload_type = static_cast<int8_t>(header.payloadType);
  if (payload_type != last_payload_type && payload_type == red_payload_type) {
    payload_type = first_byte & 0x7F;
    if (payload_type == red_payload_type) return false;
  }
  if (payload_type == last_payload_type) {
    *specific = Get(&RtpReceiverImpl::last_media_payload_);
    return true;
  }

  Payload payload;
  if (!registry_->PayloadTypeToPayload(static_cast<uint8_t>(payload_type), &payload)) return false;
  registry_->SetLastReceivedPayloadType(payload_type);
  *specific = payload.specific;
  uint32_t ssrc;
  {
    std::lock_guard guard(lock_);
    last_media_payload_ = payload.specific;
    ssrc = ssrc_;
  }
  if (registry_->ReportMediaPayloadType(static_cast<uint8_t>(payload_type))) return true;
  if (feedback_->InitializeDecoder(id_, payload_type, payload.name, kVideoFrequency, 1, 0) == -1) {
    trace_.Error("Failed to create video decoder for payload type:%d", payload_type);
    return false;
  }
  feedback_->ResetStatistics(ssrc);
  return true;
}

void RtpReceiverImpl::CheckCsrcs(const RTPHeader& header) {
  const std::vector<uint32_t> now(header.csrcs, header.csrcs + header.numCSRCs);
  std::vector<uint32_t> before;
  {
    std::lock_guard guard(lock_);
    if (now == csrcs_) return;
    before = csrcs_;
    csrcs_ = now;
  }
  bool reported = false;
  const auto report = [&](const auto& from, const auto& missing_in, bool added) {
    for (const uint32_t csrc : from) {
      if (csrc == 0 || std::find(missing_in.begin(), missing_in.end(), csrc) != missing_in.end()) {
        continue;
      }
      feedback_->OnCsrcChanged(id_, csrc, added);
      reported = true;
    }
  };
  report(now, before, true);
  report(before, now, false);
  if (!reported && now.size() != before.size()) {
    feedback_->OnCsrcChanged(id_, 0, now.size() > before.size());
  }
}

}  // namespace

std::unique_ptr<RtpReceiver> RtpReceiver::CreateVideoReceiver(int32_t id, Clock* clock,
                                                              RtpData* data, RtpFeedback* feedback,
                                                              RTPPayloadRegistry* registry) {
  return std::make_unique<RtpReceiverImpl>(id, clock, data ? data : NullRtpData(),
                                           feedback ? feedback : NullRtpFeedback(), registry);
}

}  // namespace OrvanRTC
