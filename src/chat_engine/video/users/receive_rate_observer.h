// Where the estimate of the incoming rate ends.
#ifndef CHAT_ENGINE_VIDEO_USERS_RECEIVE_RATE_OBSERVER_H_
#define CHAT_ENGINE_VIDEO_USERS_RECEIVE_RATE_OBSERVER_H_

#include <cstdint>
#include <vector>

#include "modules/remote_bitrate_estimator/remote_bitrate_estimator.h"

namespace OrvanRTC {

// In plain RTP the sender's host sets its rate, so nobody is told.
class ReceiveRateObserver final : public RemoteBitrateObserver {
 public:
  void OnReceiveBitrateChanged(const std::vector<uint32_t>&, uint32_t) override {}
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_USERS_RECEIVE_RATE_OBSERVER_H_
