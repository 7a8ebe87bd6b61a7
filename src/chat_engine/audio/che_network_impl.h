// The network interface over the engine base.
#ifndef CHAT_ENGINE_AUDIO_CHE_NETWORK_IMPL_H_
#define CHAT_ENGINE_AUDIO_CHE_NETWORK_IMPL_H_

#include "chat_engine/audio/che_base_impl.h"
#include "chat_engine/audio/che_network.h"

namespace OrvanRTC {

// Implements the network interface on top of one engine base, which does the registering and takes
// the raw packets. The object keeps no state besides its reference to that base.
class ChENetworkImpl : public ChENetwork {
 public:
  int32_t SetExternalTransport(Transport* transport) override;
  int32_t DeRegisterExternalTransport() override;
  // Goes straight to the base, without the trace that SetExternalTransport writes.
  int32_t RegisterChETransport(ChETransport* transport) override {
    return base_.RegisterChETransport(transport);
  }
  int32_t DeRegisterChETransport() override { return base_.DeRegisterChETransport(); }
  int32_t ReceivedRTPPacket(const void* data, uint32_t length) override;
  int32_t ReceivedRTCPPacket(const void* data, uint32_t length) override;
  int32_t ReceivedRawPacket(uint32_t uid, const uint8_t* data, uint32_t length,
                            uint8_t payload_type, uint32_t timestamp,
                            uint16_t sequence_number) override;

 protected:
  // base must not be null: the constructor dereferences it.
  explicit ChENetworkImpl(ChEBaseImpl* base);
  ~ChENetworkImpl() override;

 private:
  // Not owned. It must live longer than this object, whose destructor still reports through it.
  ChEBaseImpl& base_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_NETWORK_IMPL_H_
