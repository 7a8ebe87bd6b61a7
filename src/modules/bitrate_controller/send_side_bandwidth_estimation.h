// The sender's estimate of the path: rises slowly while little gets lost, falls when much does.
#ifndef MODULES_BITRATE_CONTROLLER_SEND_SIDE_BANDWIDTH_ESTIMATION_H_
#define MODULES_BITRATE_CONTROLLER_SEND_SIDE_BANDWIDTH_ESTIMATION_H_

#include <cstdint>
#include <deque>

namespace OrvanRTC {

// Rates in bit/s; times are 32-bit ms, which wrap. Without a lock of its own.
class SendSideBandwidthEstimation {
 public:
  struct Estimate {
    uint32_t bitrate = 0;
    uint8_t fraction_loss = 0;  // loss x 256
    uint16_t round_trip_ms = 0;

    bool operator==(const Estimate&) const = default;
  };
  Estimate CurrentEstimate() const { return {bitrate_, last_fraction_loss_, last_round_trip_ms_}; }

  void SetBitrate(uint32_t bitrate);
  void SetLimits(uint32_t minimum, uint32_t maximum);

  void UpdateReceiverEstimate(uint32_t bitrate);  // 0: none
  void UpdateReceiverBlock(uint8_t fraction_loss, uint16_t round_trip_ms, int64_t packets,
                           uint32_t now_ms);
  void UpdateEstimate(uint32_t now_ms);

 private:
  struct PastRate {
    uint32_t time_ms;
    uint32_t bitrate;
  };

  void UpdateMinimumHistory(uint32_t now_ms);
  uint32_t CapBitrate(uint32_t bitrate) const;

  std::deque<PastRate> minimum_history_;  // rising; the first is the last second's lowest
  int64_t lost_packets_q8_ = 0;           // since the last loss update, as the next one
  int64_t expected_packets_ = 0;
  uint32_t bitrate_ = 0;
  uint32_t minimum_configured_ = 0;
  uint32_t maximum_configured_ = 0;
  bool has_receiver_block_ = false;
  uint8_t last_fraction_loss_ = 0;
  uint16_t last_round_trip_ms_ = 0;
  uint32_t receiver_estimate_ = 0;  // 0: none
  bool has_decreased_ = false;
  uint32_t last_decrease_ms_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_BITRATE_CONTROLLER_SEND_SIDE_BANDWIDTH_ESTIMATION_H_
