// Transports, and the entries for received packets.
#ifndef CHAT_ENGINE_AUDIO_CHE_NETWORK_H_
#define CHAT_ENGINE_AUDIO_CHE_NETWORK_H_

#include <cstdint>

#include "chat_engine/audio/audio_engine.h"
#include "chat_engine/audio/engine_callbacks.h"

namespace OrvanRTC {

// The abstract way for a caller to attach a transport to an engine and to hand in packets that it
// has received. Registering and deregistering come in pairs for the two transport types, and there
// are separate entries for RTP, RTCP and the engine's own format.
class ChENetwork : public CountedInterface {
 public:
  static ChENetwork* GetInterface(AudioEngine* engine);

  virtual int32_t SetExternalTransport(Transport* transport) = 0;
  virtual int32_t DeRegisterExternalTransport() = 0;
  // Takes a different type from SetExternalTransport and has its own deregistering call.
  virtual int32_t RegisterChETransport(ChETransport* transport) = 0;
  virtual int32_t DeRegisterChETransport() = 0;
  virtual int32_t ReceivedRTPPacket(const void* data, uint32_t length) = 0;
  virtual int32_t ReceivedRTCPPacket(const void* data, uint32_t length) = 0;
  // A packet of the engine's own payload format.
  virtual int32_t ReceivedRawPacket(uint32_t uid, const uint8_t* data, uint32_t length,
                                    uint8_t payload_type, uint32_t timestamp,
                                    uint16_t sequence_number) = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_NETWORK_H_
