#include "modules/rtp_rtcp/rtp_payload_registry.h"

#include <algorithm>
#include <cstring>

#include "common/byte_order.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

class AudioStrategy final : public RTPPayloadStrategy {
  bool CodecsMustBeUnique() const override { return true; }
  bool PayloadIsCompatible(const Payload& payload, uint32_t frequency, uint8_t channels,
                           uint32_t rate) const override {
    const PayloadUnion& specific = payload.specific;
    return payload.audio && specific.frequency == frequency && specific.channels == channels &&
           (specific.rate == rate || specific.rate == 0 || rate == 0);
  }
  void UpdatePayloadRate(Payload* payload, uint32_t rate) const override {
    payload->specific.rate = rate;
  }
  Payload CreatePayload(const char* name, int8_t, uint32_t frequency, uint8_t channels,
                        uint32_t rate) const override {
    ENGINE_CHECK(frequency >= 1000);
    Payload payload;
    CopyPayloadName(name, payload.name);
    payload.audio = true;
    payload.specific = {.frequency = frequency, .channels = channels, .rate = rate};
    return payload;
  }
};

class VideoStrategy final : public RTPPayloadStrategy {
  bool CodecsMustBeUnique() const override { return false; }
  bool PayloadIsCompatible(const Payload& payload, uint32_t, uint8_t, uint32_t) const override {
    return !payload.audio;
  }
  void UpdatePayloadRate(Payload* payload, uint32_t rate) const override {
    payload->specific.rate = rate;
  }
  Payload CreatePayload(const char* name, int8_t, uint32_t, uint8_t, uint32_t rate) const override {
    Payload payload;
    CopyPayloadName(name, payload.name);
    payload.specific.rate = rate;
    payload.specific.video_codec =
        StringCompare(name, "ULPFEC", 6) ? kRtpVideoNone : VideoCodecFromName(name);
    return payload;
  }
};

bool SameName(const Payload& payload, const char* name) {
  return std::strlen(payload.name) == std::strlen(name) &&
         StringCompare(payload.name, name, kPayloadNameSize);
}

}  // namespace

std::unique_ptr<RTPPayloadStrategy> RTPPayloadStrategy::Create(bool audio) {
  if (audio) return std::make_unique<AudioStrategy>();
  return std::make_unique<VideoStrategy>();
}

RTPPayloadRegistry::RTPPayloadRegistry(int32_t id, std::unique_ptr<RTPPayloadStrategy> strategy)
    : trace_(kModuleRtpRtcp, id), strategy_(std::move(strategy)) {}

int32_t RTPPayloadRegistry::RegisterReceivePayload(const char* name, int8_t payload_type,
                                                   uint32_t frequency, uint8_t channels,
                                                   uint32_t rate, bool* created_new) {
  constexpr char kFunction[] = "OrvanRTC::RTPPayloadRegistry::RegisterReceivePayload";
  *created_new = false;
  // With the marker these look like RTCP.
  if (payload_type < 0 || payload_type == 64 || (payload_type >= 72 && payload_type <= 79)) {
    trace_.Error("%s invalid payloadtype:%d", kFunction, payload_type);
    return -1;
  }
  std::lock_guard guard(lock_);
  if (const auto known = payloads_.find(payload_type); known != payloads_.end()) {
    Payload& payload = known->second;
    if (SameName(payload, name) &&
        strategy_->PayloadIsCompatible(payload, frequency, channels, rate)) {
      strategy_->UpdatePayloadRate(&payload, rate);
      return 0;
    }
    if (!payload.audio) return 0;
    trace_.Error("%s invalid argument payload_type:%d already registered", kFunction, payload_type);
    return -1;
  }

  const bool is_red = StringCompare(name, "red", 3);
  const bool is_ulpfec = StringCompare(name, "ulp", 3);
  if (strategy_->CodecsMustBeUnique()) {
    const auto replaced = std::find_if(payloads_.begin(), payloads_.end(), [&](const auto& one) {
      const Payload& payload = one.second;
      if (!SameName(payload, name)) return false;
      return payload.audio ? strategy_->PayloadIsCompatible(payload, frequency, channels, rate)
                           : is_red;
    });
    if (replaced != payloads_.end()) payloads_.erase(replaced);
  }
  if (is_red || is_ulpfec) {
    (is_red ? red_payload_type_ : ulpfec_payload_type_) = payload_type;
    CopyPayloadName(name, payloads_[payload_type].name);
  } else {
    payloads_[payload_type] =
        strategy_->CreatePayload(name, payload_type, frequency, channels, rate);
    *created_new = true;
  }
  last_received_payload_type_ = last_received_media_payload_type_ = -1;
  return 0;
}

int32_t RTPPayloadRegistry::DeRegisterReceivePayload(int8_t payload_type) {
  std::lock_guard guard(lock_);
  if (payloads_.erase(payload_type) == 1) return 0;
  trace_.Error("%s failed to find payload_type:%d",
               "OrvanRTC::RTPPayloadRegistry::DeRegisterReceivePayload", payload_type);
  return -1;
}

int32_t RTPPayloadRegistry::ReceivePayloadType(const char* name, uint32_t frequency,
                                               uint8_t channels, uint32_t rate,
                                               int8_t* payload_type) const {
  if (!payload_type) {
    trace_.Error("%s invalid argument", "OrvanRTC::RTPPayloadRegistry::ReceivePayloadType");
    return -1;
  }
  std::lock_guard guard(lock_);
  for (const auto& [type, payload] : payloads_) {
    if (!SameName(payload, name)) continue;
    const PayloadUnion& specific = payload.specific;
    if (payload.audio && (specific.frequency != frequency || specific.channels != channels ||
                          (rate != 0 && specific.rate != rate))) {
      continue;
    }
    *payload_type = type;
    return 0;
  }
  return -1;
}

bool RTPPayloadRegistry::GetTypeSpecificInfo(uint8_t payload_type, PayloadUnion* specific) const {
  Payload payload;
  if (!PayloadTypeToPayload(payload_type, &payload)) return false;
  *specific = payload.specific;
  return true;
}

bool RTPPayloadRegistry::PayloadTypeToPayload(uint8_t payload_type, Payload* payload) const {
  std::lock_guard guard(lock_);
  const auto known = payloads_.find(static_cast<int8_t>(payload_type));
  if (known == payloads_.end()) return false;
  *payload = known->second;
  return true;
}

bool RTPPayloadRegistry::IsRedOrRtxPacket(const RTPHeader& header) const {
  std::lock_guard guard(lock_);
  return header.payloadType == red_payload_type_ || IsRtxLocked(header);
}

bool RTPPayloadRegistry::IsRedPacket(const RTPHeader& header) const {
  std::lock_guard guard(lock_);
  return header.payloadType == red_payload_type_;
}

bool RTPPayloadRegistry::IsRtxLocked(const RTPHeader& header) const {
  return rtx_ && header.ssrc == rtx_ssrc_;
}

bool RTPPayloadRegistry::IsRtxEnabled() const {
  std::lock_guard guard(lock_);
  return rtx_;
}

void RTPPayloadRegistry::NoteMediaPayloadType(const RTPHeader& header) {
  std::lock_guard guard(lock_);
  if (!IsRtxLocked(header)) incoming_payload_type_ = static_cast<int8_t>(header.payloadType);
}

bool RTPPayloadRegistry::ReportMediaPayloadType(uint8_t payload_type) {
  std::lock_guard guard(lock_);
  if (last_received_media_payload_type_ == payload_type) return true;
  last_received_media_payload_type_ = static_cast<int8_t>(payload_type);
  return false;
}

void RTPPayloadRegistry::SetLastReceivedPayloadType(int8_t payload_type) {
  std::lock_guard guard(lock_);
  last_received_payload_type_ = payload_type;
}

int8_t RTPPayloadRegistry::red_payload_type() const {
  std::lock_guard guard(lock_);
  return red_payload_type_;
}

int8_t RTPPayloadRegistry::ulpfec_payload_type() const {
  std::lock_guard guard(lock_);
  return ulpfec_payload_type_;
}

int8_t RTPPayloadRegistry::last_received_payload_type() const {
  std::lock_guard guard(lock_);
  return last_received_payload_type_;
}

bool RTPPayloadRegistry::RestoreRtxPacket(std::span<uint8_t> restored,
                                          std::span<const uint8_t> packet, size_t* length,
                                          uint32_t media_ssrc, const RTPHeader& header) const {
  BigEndianReader reader(packet);
  const auto header_bytes = reader.ReadBytes(header.headerLength);
  const uint16_t sequence_number = reader.Read16();
  const auto payload = reader.ReadBytes(reader.Remaining());
  BigEndianWriter writer(restored);
  writer.WriteBytes(header_bytes);
  writer.WriteBytes(payload);
  if (reader.Failed() || writer.Failed()) return false;
  *length = writer.Position();
  BigEndianWriter{restored.subspan(2)}.Write16(sequence_number);
  BigEndianWriter{restored.subspan(8)}.Write32(media_ssrc);

  std::lock_guard guard(lock_);
  if (rtx_payload_type_ == -1) return true;
  if (header.payloadType != rtx_payload_type_ || incoming_payload_type_ == -1) {
    trace_.Warning("Incorrect RTX configuration, dropping packet.");
    return false;
  }
  restored[1] = static_cast<uint8_t>(incoming_payload_type_ | (header.markerBit ? kMarkerBit : 0));
  return true;
}

}  // namespace OrvanRTC
