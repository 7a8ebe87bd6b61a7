// Checks of received packets before anything looks into them.
#include "chat_engine/audio/che_network_impl.h"

#include "system_wrappers/log_message.h"

namespace OrvanRTC {

// Screens what a transport hands in and passes accepted work on to the engine base. The packet
// methods share one order of checks, and the first failure ends the call: engine initialised,
// length in range, data not null. After them an RTP packet is dropped, an RTCP packet updates the
// playout timestamp and a raw packet goes on to ReceivePayload.
ChENetworkImpl::ChENetworkImpl(ChEBaseImpl* base) : base_(*base) {
  base_.report().Memory("ChENetworkImpl() - ctor");
}

ChENetworkImpl::~ChENetworkImpl() { base_.report().Memory("~ChENetworkImpl() - dtor"); }

int32_t ChENetworkImpl::SetExternalTransport(Transport* transport) {
  // Casting through uintptr_t makes the pointer fit %llx whatever its width.
  base_.report().ApiCall("SetExternalTransport(transport=0x%llx)",
                         static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(transport)));
  return base_.RegisterExternalTransport(transport);
}

int32_t ChENetworkImpl::DeRegisterExternalTransport() {
  base_.report().ApiCall("DeRegisterExternalTransport()");
  return base_.DeRegisterExternalTransport();
}

// The engine has no RTP receiver: good packets are dropped.
int32_t ChENetworkImpl::ReceivedRTPPacket(const void* data, uint32_t length) {
  if (!base_.report().RequireInitialized()) return -1;
  // RTP's fixed header takes 12 bytes, so anything shorter cannot be a packet. At the other end
  // 1292 passes and 1293 is refused.
  if (length < 12 || length > 1292) {
    base_.report().Fail(kInvalidPacket);
    ENGINE_LOG(kLogError) << "Invalid packet length: " << length;
    return -1;
  }
  if (!data) {
    return base_.report().Fail(kInvalidArgument, "ReceivedRTPPacket() invalid data vector");
  }
  return 0;
}

int32_t ChENetworkImpl::ReceivedRTCPPacket(const void* data, uint32_t length) {
  if (!base_.report().RequireInitialized()) return -1;
  // RTCP's common header takes four bytes, so 4 is the shortest length let through.
  if (length <= 3) {
    return base_.report().Fail(kInvalidPacket, "ReceivedRTCPPacket() invalid packet length");
  }
  if (!data) {
    return base_.report().Fail(kInvalidArgument, "ReceivedRTCPPacket() invalid data vector");
  }
  // The packet's bytes are not read here; its arrival alone sets this off.
  base_.UpdatePlayoutTimestamp();
  return 0;
}

int32_t ChENetworkImpl::ReceivedRawPacket(uint32_t uid, const uint8_t* data, uint32_t length,
                                          uint8_t payload_type, uint32_t timestamp,
                                          uint16_t sequence_number) {
  if (!base_.report().RequireInitialized()) return -1;
  if (length < 3 || length > 65535) {
    return base_.report().Fail(kInvalidPacket, "ReceivedRawPacket() invalid packet length");
  }
  if (!data) {
    return base_.report().Fail(kInvalidArgument, "ReceivedRawPacket() invalid data vector");
  }
  // The length is at most 65535 by now, so the cast to a signed number cannot change it.
  return base_.ReceivePayload(uid, data, static_cast<int32_t>(length), payload_type, timestamp,
                              sequence_number);
}

}  // namespace OrvanRTC
