// Turns back-channel messages into bytes, and received bytes into a call of the handler of their
// type.
#ifndef MODULES_VBFEC_BACK_CHANNEL_BACK_CHANNEL_DISPATCHER_H_
#define MODULES_VBFEC_BACK_CHANNEL_BACK_CHANNEL_DISPATCHER_H_

#include <array>
#include <cstdint>
#include <mutex>
#include <span>

#include "modules/vbfec/back_channel/messages.h"

namespace OrvanRTC {

class BackChannelHandler {
 public:
  virtual void OnMessage(const BackChannelMessage& message) = 0;

 protected:
  ~BackChannelHandler() = default;
};

class BackChannelDispatcher {
 public:
  // Replaces an earlier handler of the type. Handlers outlive the dispatcher.
  int32_t RegisterHandler(uint8_t type, BackChannelHandler* handler);

  // 0, whatever the transport does; -1 for a payload that is too long.
  int32_t Send(int32_t destination, const BackChannelMessage& message);

  // 0, or -1 for anything that is no message or has no handler.
  int32_t OnReceivedData(std::span<const uint8_t> data);

 private:
  std::mutex lock_;  // never held while a handler or the outlet works
  std::array<BackChannelHandler*, 128> handlers_ = {};
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_BACK_CHANNEL_BACK_CHANNEL_DISPATCHER_H_
