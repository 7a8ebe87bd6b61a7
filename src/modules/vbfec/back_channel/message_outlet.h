// The way out for back-channel messages. This module knows no RTP: whoever can send registers here.
#ifndef MODULES_VBFEC_BACK_CHANNEL_MESSAGE_OUTLET_H_
#define MODULES_VBFEC_BACK_CHANNEL_MESSAGE_OUTLET_H_

#include <cstdint>
#include <span>

namespace OrvanRTC {

class BackChannelOutlet {
 public:
  // `destination` is a remote user's id; the bytes are a whole message. No lock of this module is
  // held. Called on any thread, also on several at once.
  virtual int32_t SendMessage(int32_t destination, std::span<const uint8_t> bytes) = 0;

 protected:
  ~BackChannelOutlet() = default;
};

// Keeps an outlet on the process-wide list while it lives; messages leave through the newest one.
// The outlet owns it, as its last member, so that it goes first.
class BackChannelOutletRegistration {
 public:
  explicit BackChannelOutletRegistration(BackChannelOutlet* outlet);
  // Waits for messages that other threads are sending through the outlet.
  ~BackChannelOutletRegistration();
  BackChannelOutletRegistration(const BackChannelOutletRegistration&) = delete;
  BackChannelOutletRegistration& operator=(const BackChannelOutletRegistration&) = delete;

 private:
  BackChannelOutlet* const outlet_;
};

// What the newest outlet answers; 0 without one.
int32_t SendThroughNewestOutlet(int32_t destination, std::span<const uint8_t> bytes);

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_BACK_CHANNEL_MESSAGE_OUTLET_H_
