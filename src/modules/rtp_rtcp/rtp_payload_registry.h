// The payload types that a receiver accepts, with what it knows of RED, ULPFEC and RTX.
#ifndef MODULES_RTP_RTCP_RTP_PAYLOAD_REGISTRY_H_
#define MODULES_RTP_RTCP_RTP_PAYLOAD_REGISTRY_H_

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>

#include "modules/common_records.h"
#include "modules/rtp_rtcp/rtp_payload.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// In what audio and video payloads differ.
class RTPPayloadStrategy {
 public:
  static std::unique_ptr<RTPPayloadStrategy> Create(bool audio);

  virtual ~RTPPayloadStrategy() = default;
  virtual bool CodecsMustBeUnique() const = 0;
  virtual bool PayloadIsCompatible(const Payload& payload, uint32_t frequency, uint8_t channels,
                                   uint32_t rate) const = 0;
  virtual void UpdatePayloadRate(Payload* payload, uint32_t rate) const = 0;
  virtual Payload CreatePayload(const char* name, int8_t payload_type, uint32_t frequency,
                                uint8_t channels, uint32_t rate) const = 0;
};

// Callable from any thread.
class RTPPayloadRegistry {
 public:
  RTPPayloadRegistry(int32_t id, std::unique_ptr<RTPPayloadStrategy> strategy);

  int32_t RegisterReceivePayload(const char* name, int8_t payload_type, uint32_t frequency,
                                 uint8_t channels, uint32_t rate, bool* created_new);
  int32_t DeRegisterReceivePayload(int8_t payload_type);
  int32_t ReceivePayloadType(const char* name, uint32_t frequency, uint8_t channels, uint32_t rate,
                             int8_t* payload_type) const;
  bool GetTypeSpecificInfo(uint8_t payload_type, PayloadUnion* specific) const;
  bool PayloadTypeToPayload(uint8_t payload_type, Payload* payload) const;

  bool IsRedOrRtxPacket(const RTPHeader& header) const;
  bool IsRedPacket(const RTPHeader& header) const;
  bool IsRtxEnabled() const;

  // The type that a restored RTX packet gets back.
  void NoteMediaPayloadType(const RTPHeader& header);
  // True: the media type is the same as at the last call.
  bool ReportMediaPayloadType(uint8_t payload_type);
  void SetLastReceivedPayloadType(int8_t payload_type);

  // -1: none.
  int8_t red_payload_type() const;
  int8_t ulpfec_payload_type() const;
  int8_t last_received_payload_type() const;

  // Writes the media packet that an RTX packet carries. `length` comes back as the media packet's.
  // False: drop it; also when `restored` is too small.
  bool RestoreRtxPacket(std::span<uint8_t> restored, std::span<const uint8_t> packet,
                        size_t* length, uint32_t media_ssrc, const RTPHeader& header) const;

 private:
  bool IsRtxLocked(const RTPHeader& header) const;

  const Tracer trace_;
  const std::unique_ptr<RTPPayloadStrategy> strategy_;
  mutable std::mutex lock_;
  std::map<int8_t, Payload> payloads_;
  int8_t red_payload_type_ = -1;
  int8_t ulpfec_payload_type_ = -1;
  int8_t incoming_payload_type_ = -1;  // of the last packet that was not RTX
  int8_t last_received_payload_type_ = -1;
  int8_t last_received_media_payload_type_ = -1;
  bool rtx_ = false;
  int8_t rtx_payload_type_ = -1;
  uint32_t rtx_ssrc_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTP_PAYLOAD_REGISTRY_H_
