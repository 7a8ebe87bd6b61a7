// Checks of received packets before anything looks into them.
#include "chat_engine/audio/che_network_impl.h"

#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kInvalidArgument = 8005;
constexpr int32_t kNotInitialised = 8026;
constexpr int32_t kInvalidPacket = 8032;

}  // namespace

ChENetworkImpl::ChENetworkImpl(ChEBaseImpl* base) : base_(*base) {
  Trace::Add(kTraceMemory, kModuleAudioEngine, base_.instance_id(), "ChENetworkImpl() - ctor");
}

ChENetworkImpl::~ChENetworkImpl() {
  Trace::Add(kTraceMemory, kModuleAudioEngine, base_.instance_id(), "~ChENetworkImpl() - dtor");
}

bool ChENetworkImpl::IsInitialized() {
  if (base_.statistics().Initialized()) return true;
  base_.statistics().SetLastError(kNotInitialised, kTraceError);
  return false;
}

int32_t ChENetworkImpl::SetExternalTransport(Transport* transport) {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, base_.instance_id(),
             "SetExternalTransport(transport=0x%llx)",
             static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(transport)));
  return base_.RegisterExternalTransport(transport);
}

int32_t ChENetworkImpl::DeRegisterExternalTransport() {
  Trace::Add(kTraceApiCall, kModuleAudioEngine, base_.instance_id(),
             "DeRegisterExternalTransport()");
  return base_.DeRegisterExternalTransport();
}

// The engine has no RTP receiver: good packets are dropped.
int32_t ChENetworkImpl::ReceivedRTPPacket(const void* data, uint32_t length) {
  if (!IsInitialized()) return -1;
  if (length < 12 || length > 1292) {
    base_.statistics().SetLastError(kInvalidPacket, kTraceError);
    ENGINE_LOG(kLogError) << "Invalid packet length: " << length;
    return -1;
  }
  if (!data) {
    base_.statistics().SetLastError(kInvalidArgument, kTraceError,
                                    "ReceivedRTPPacket() invalid data vector");
    return -1;
  }
  return 0;
}

int32_t ChENetworkImpl::ReceivedRTCPPacket(const void* data, uint32_t length) {
  if (!IsInitialized()) return -1;
  if (length <= 3) {
    base_.statistics().SetLastError(kInvalidPacket, kTraceError,
                                    "ReceivedRTCPPacket() invalid packet length");
    return -1;
  }
  if (!data) {
    base_.statistics().SetLastError(kInvalidArgument, kTraceError,
                                    "ReceivedRTCPPacket() invalid data vector");
    return -1;
  }
  base_.UpdatePlayoutTimestamp();
  return 0;
}

int32_t ChENetworkImpl::ReceivedRawPacket(uint32_t uid, const uint8_t* data, uint32_t length,
                                          uint8_t payload_type, uint32_t timestamp,
                                          uint16_t sequence_number) {
  if (!IsInitialized()) return -1;
  if (length < 3 || length > 65535) {
    base_.statistics().SetLastError(kInvalidPacket, kTraceError,
                                    "ReceivedRawPacket() invalid packet length");
    return -1;
  }
  if (!data) {
    base_.statistics().SetLastError(kInvalidArgument, kTraceError,
                                    "ReceivedRawPacket() invalid data vector");
    return -1;
  }
  return base_.ReceivePayload(uid, data, static_cast<int32_t>(length), payload_type, timestamp,
                              sequence_number);
}

}  // namespace OrvanRTC
