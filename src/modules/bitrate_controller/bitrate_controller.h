// Estimates on the sending side what rate the path can carry, from the receivers' reports, and
// shares it out among the senders.
#ifndef MODULES_BITRATE_CONTROLLER_BITRATE_CONTROLLER_H_
#define MODULES_BITRATE_CONTROLLER_BITRATE_CONTROLLER_H_

#include <cstdint>
#include <memory>

#include "modules/rtp_rtcp/rtcp_records.h"
#include "system_wrappers/module.h"

namespace OrvanRTC {

class Clock;

class BitrateObserver {
 public:
  // No lock of the controller is held.
  virtual void OnNetworkChanged(uint32_t bitrate_bps, uint8_t fraction_lost,
                                uint32_t round_trip_ms) = 0;
  virtual ~BitrateObserver() = default;
};

// Callable from any thread.
class BitrateController : public Module {
 public:
  static std::unique_ptr<BitrateController> Create(Clock* clock, bool enforce_minimum_bitrate);

  // For one RTP module each; the controller must outlive it.
  virtual std::unique_ptr<RtcpBandwidthObserver> CreateRtcpBandwidthObserver() = 0;
  virtual bool AvailableBandwidth(uint32_t* bitrate_bps) const = 0;  // false: no estimate
  virtual void SetBitrateObserver(BitrateObserver* observer, uint32_t start_bps,
                                  uint32_t minimum_bps, uint32_t maximum_bps) = 0;
  // Returns when no call of the observer on another thread is in progress.
  virtual void RemoveBitrateObserver(BitrateObserver* observer) = 0;
  // These two change nothing.
  virtual void EnforceMinimumBitrate(bool enforce) = 0;
  virtual void SetReservedBitrate(uint32_t bitrate_bps) = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_BITRATE_CONTROLLER_BITRATE_CONTROLLER_H_
