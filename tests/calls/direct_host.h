// The host of an engine whose packets go straight to another engine in the same process.
#ifndef TESTS_CALLS_DIRECT_HOST_H_
#define TESTS_CALLS_DIRECT_HOST_H_

#include <chat_engine/chat_engine.h>

#include <atomic>

namespace OrvanRTC {

class DirectHost final : public HostAudioTransport, public HostEventHandler {
 public:
  int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t,
                          uint32_t timestamp, uint16_t sequence_number) override {
    AudioFacade* const to = receiver;
    if (!to) return 0;
    return to->receivePacket(1, data, length, payload_type, timestamp, sequence_number);
  }

  std::atomic<AudioFacade*> receiver = nullptr;  // null: nobody listens
};

}  // namespace OrvanRTC

#endif  // TESTS_CALLS_DIRECT_HOST_H_
