// Estimates on the receiving side what rate the path can carry, from arrival times alone.
#ifndef MODULES_REMOTE_BITRATE_ESTIMATOR_REMOTE_BITRATE_ESTIMATOR_H_
#define MODULES_REMOTE_BITRATE_ESTIMATOR_REMOTE_BITRATE_ESTIMATOR_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/common_records.h"
#include "system_wrappers/module.h"

namespace OrvanRTC {

class Clock;

class RemoteBitrateObserver {
 public:
  // No lock of the estimator is held.
  virtual void OnReceiveBitrateChanged(const std::vector<uint32_t>& ssrcs,
                                       uint32_t bitrate_bps) = 0;
  virtual ~RemoteBitrateObserver() = default;
};

// Callable from any thread.
class RemoteBitrateEstimator : public Module {
 public:
  virtual void OnRttUpdate(uint32_t round_trip_ms) = 0;
  virtual void IncomingPacket(int64_t arrival_time_ms, int32_t payload_size,
                              const RTPHeader& header) = 0;
  virtual void RemoveStream(uint32_t ssrc) = 0;
  // False: no valid estimate yet.
  virtual bool LatestEstimate(std::vector<uint32_t>* ssrcs, uint32_t* bitrate_bps) const = 0;
  virtual bool GetStatistics() const = 0;  // there are none: false
};

class RemoteBitrateEstimatorFactory {
 public:
  // The last two arguments change nothing. The observer must outlive the estimator.
  static std::unique_ptr<RemoteBitrateEstimator> Create(RemoteBitrateObserver* observer,
                                                        Clock* clock, int32_t control_type,
                                                        uint32_t minimum_bitrate_bps);
};

}  // namespace OrvanRTC

#endif  // MODULES_REMOTE_BITRATE_ESTIMATOR_REMOTE_BITRATE_ESTIMATOR_H_
