/*
 * Keeps one send rate and moves it by the loss that receivers report. UpdateReceiverBlock gathers
 * loss until enough packets are counted and then runs UpdateEstimate, which can also be run by
 * itself as time passes. Each run first records the present rate in a history of the last second,
 * then raises, holds or cuts it, and finally fits it between the limits.
 */
#include "modules/bitrate_controller/send_side_bandwidth_estimation.h"

#include <algorithm>
#include <cmath>

#include "common/numbers.h"
#include "common/wrapping.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kFewestPacketsForLoss = 20;
constexpr int32_t kIncreaseWindowMs = 1000;
constexpr int32_t kDecreaseIntervalMs = 300;  // plus the round trip
constexpr uint8_t kLowLoss = 5;               // 2 %
constexpr uint8_t kHighLoss = 26;             // 10 %

// What a TCP connection would get on the same path.
uint32_t TcpFriendlyRate(uint16_t round_trip_ms, uint8_t fraction_loss) {
  // Either zero would make the divisor below zero; a result of 0 has no effect in UpdateEstimate.
  // 100 ms and a loss of 51 give about 43000 bit/s.
  if (round_trip_ms == 0 || fraction_loss == 0) return 0;
  constexpr double kPacketBytes = 1000;
  const double round_trip = round_trip_ms / 1000.0;
  const double loss = fraction_loss / 255.0;
  const double timeout = 4 * round_trip;
  const double bytes_per_second =
      kPacketBytes / (round_trip * std::sqrt(2 * loss / 3) +
                      timeout * 3 * std::sqrt(3 * loss / 8) * loss * (1 + 32 * loss * loss));
  return FloatTo<uint32_t>(8 * bytes_per_second);
}

}  // namespace

void SendSideBandwidthEstimation::SetBitrate(uint32_t bitrate) {
  bitrate_ = bitrate;
  // An old, lower entry would otherwise be the base of the next rise and pull the new rate down.
  minimum_history_.clear();
}

void SendSideBandwidthEstimation::SetLimits(uint32_t minimum, uint32_t maximum) {
  minimum_configured_ = minimum;
  maximum_configured_ = maximum;
}

void SendSideBandwidthEstimation::UpdateReceiverEstimate(uint32_t bitrate) {
  receiver_estimate_ = bitrate;
  bitrate_ = CapBitrate(bitrate_);
}

void SendSideBandwidthEstimation::UpdateReceiverBlock(uint8_t fraction_loss, uint16_t round_trip_ms,
                                                      int64_t packets, uint32_t now_ms) {
  last_round_trip_ms_ = round_trip_ms;
  if (packets > 0) {
    lost_packets_q8_ += fraction_loss * packets;
    expected_packets_ += packets;
    // Loss is averaged over enough packets: 10 at 51 have to wait, and 15 more at 0 give 510 / 25
    // = 20.
    if (expected_packets_ < kFewestPacketsForLoss) return;
    last_fraction_loss_ = static_cast<uint8_t>(lost_packets_q8_ / expected_packets_);
    lost_packets_q8_ = expected_packets_ = 0;
  }
  has_receiver_block_ = true;
  UpdateEstimate(now_ms);
}

void SendSideBandwidthEstimation::UpdateEstimate(uint32_t now_ms) {
  UpdateMinimumHistory(now_ms);
  if (has_receiver_block_) {
    if (last_fraction_loss_ <= kLowLoss) {
      // Rising from the last second's lowest rate keeps frequent calls from compounding: 100000
      // becomes about 109000 and stays there until that entry is 1000 ms old.
      bitrate_ = FloatTo<uint32_t>(minimum_history_.front().bitrate * 1.08 + 0.5 + 1000);
    } else if (last_fraction_loss_ > kHighLoss &&
               (!has_decreased_ || TimestampDifference(now_ms, last_decrease_ms_) >=
                                       kDecreaseIntervalMs + last_round_trip_ms_)) {
      has_decreased_ = true;
      last_decrease_ms_ = now_ms;
      // Takes off half the loss: 1000000 at 51 becomes 900390. The product can exceed 32 bits.
      bitrate_ = static_cast<uint32_t>(uint64_t{bitrate_} * (512u - last_fraction_loss_) / 512);
      bitrate_ = std::max(bitrate_, TcpFriendlyRate(last_round_trip_ms_, last_fraction_loss_));
    }
  }
  bitrate_ = CapBitrate(bitrate_);
}

void SendSideBandwidthEstimation::UpdateMinimumHistory(uint32_t now_ms) {
  while (!minimum_history_.empty() &&
         TimestampDifference(now_ms, minimum_history_.front().time_ms) >= kIncreaseWindowMs) {
    minimum_history_.pop_front();
  }
  // Entries no lower than the present rate can't be the minimum again: 300, 200, 250 leave 200,
  // 250.
  while (!minimum_history_.empty() && minimum_history_.back().bitrate >= bitrate_) {
    minimum_history_.pop_back();
  }
  minimum_history_.push_back({now_ms, bitrate_});
}

uint32_t SendSideBandwidthEstimation::CapBitrate(uint32_t bitrate) const {
  // The ceilings come first, so the configured minimum wins over them. A maximum of 0, as before
  // SetLimits, does not mean unlimited: it holds the rate at 0.
  if (receiver_estimate_ > 0) bitrate = std::min(bitrate, receiver_estimate_);
  bitrate = std::min(bitrate, maximum_configured_);
  if (bitrate >= minimum_configured_) return bitrate;
  ENGINE_LOG(kLogWarning) << "Estimated available bandwidth " << bitrate / 1000
                          << " kbps is below configured min bitrate " << minimum_configured_ / 1000
                          << " kbps.";
  return minimum_configured_;
}

}  // namespace OrvanRTC
