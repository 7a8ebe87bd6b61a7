// Hears what the receiving side estimates of the incoming rate and passes it on to the senders.
#ifndef CHAT_ENGINE_VIDEO_USERS_RECEIVE_RATE_OBSERVER_H_
#define CHAT_ENGINE_VIDEO_USERS_RECEIVE_RATE_OBSERVER_H_

#include <cstdint>
#include <mutex>
#include <vector>

#include "modules/remote_bitrate_estimator/remote_bitrate_estimator.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {

class RtpRtcp;

// The video engine registers no module, so the newest estimate is only kept.
class ReceiveRateObserver : public RemoteBitrateObserver {
 public:
  explicit ReceiveRateObserver(Clock* clock = Clock::SystemClock());

  // Modules are not owned. The first sender tells the estimate, without one the first receiver.
  void AddReceivingModule(RtpRtcp* module);
  void AddSendingModule(RtpRtcp* module);
  bool InUse() const;

  // At most every 200 ms, at once when the estimate fell by more than 3 %.
  void OnReceiveBitrateChanged(const std::vector<uint32_t>& ssrcs, uint32_t bitrate_bps) override;

 private:
  Clock* const clock_;
  mutable std::mutex lock_;
  int64_t last_report_ms_;
  uint32_t last_sent_bps_ = 0;
  uint32_t newest_bps_ = 0;
  std::vector<RtpRtcp*> receiving_modules_;
  std::vector<RtpRtcp*> sending_modules_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_USERS_RECEIVE_RATE_OBSERVER_H_
