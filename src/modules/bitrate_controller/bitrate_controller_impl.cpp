// The controller: one estimate, fed by reports and shared out among the senders.
#include <algorithm>
#include <mutex>
#include <span>
#include <vector>

#include "common/wrapping.h"
#include "modules/bitrate_controller/bitrate_controller.h"
#include "modules/bitrate_controller/send_side_bandwidth_estimation.h"
#include "modules/rtp_rtcp/ssrc_map.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kProcessIntervalMs = 25;

// Reports and the timer both go through Change, which alters the estimate under lock_ and calls
// the observers after releasing it. Where both locks are needed, telling_lock_ comes first; taking
// them the other way round could deadlock.
class BitrateControllerImpl final : public BitrateController {
 public:
  BitrateControllerImpl(const Clock* clock, bool enforce_minimum_bitrate)
      : clock_(clock),
        enforce_minimum_bitrate_(enforce_minimum_bitrate),
        last_process_ms_(clock->NowMs()) {}

  int32_t ChangeId(int32_t) override { return 0; }
  int32_t TimeUntilNextProcess() override {
    std::lock_guard guard(lock_);
    return static_cast<int32_t>(
        std::max<int64_t>(last_process_ms_ + kProcessIntervalMs - clock_->NowMs(), 0));
  }
  int32_t Process() override {
    // The check has let go of lock_ before Change takes it, which it must, as that mutex is not
    // recursive.
    if (TimeUntilNextProcess() > 0) return 0;
    const int64_t now_ms = clock_->NowMs();
    Change([=, this](SendSideBandwidthEstimation& estimation) {
      last_process_ms_ = now_ms;
      estimation.UpdateEstimate(static_cast<uint32_t>(now_ms));
    });
    return 0;
  }

  std::unique_ptr<RtcpBandwidthObserver> CreateRtcpBandwidthObserver() override;
  bool AvailableBandwidth(uint32_t* bitrate_bps) const override {
    std::lock_guard guard(lock_);
    const uint32_t bitrate = estimation_.CurrentEstimate().bitrate;
    // Zero stands for no estimate, and the caller's variable is left as it was.
    if (bitrate == 0) return false;
    *bitrate_bps = bitrate;
    return true;
  }
  void SetBitrateObserver(BitrateObserver* observer, uint32_t start_bps, uint32_t minimum_bps,
                          uint32_t maximum_bps) override;
  void RemoveBitrateObserver(BitrateObserver* observer) override;
  void EnforceMinimumBitrate(bool) override {}
  void SetReservedBitrate(uint32_t) override {}

  // Lets `change` work on the estimate and tells the observers what came of it.
  template <typename Function>
  void Change(Function change) {
    std::lock_guard telling(telling_lock_);
    std::vector<Allocation> allocations;
    SendSideBandwidthEstimation::Estimate estimate;
    {
      std::lock_guard guard(lock_);
      // Runs with lock_ held, so the function passed in must not call a method that takes it, such
      // as AvailableBandwidth.
      change(estimation_);
      estimate = estimation_.CurrentEstimate();
      // Nobody is told when rate, loss and round trip are all as before; a new loss value alone is
      // enough for a call.
      if (estimate == last_reported_) return;
      last_reported_ = estimate;
      allocations = Allocate(estimate.bitrate);
    }
    // The list is a local copy, so lock_ is free here and an observer can ask for
    // AvailableBandwidth.
    for (const Allocation& one : allocations) {
      one.observer->OnNetworkChanged(one.bitrate, estimate.fraction_loss, estimate.round_trip_ms);
    }
  }

 private:
  struct Observer {
    BitrateObserver* observer;
    uint32_t start;
    uint32_t minimum;
    uint32_t maximum;
  };
  struct Allocation {
    BitrateObserver* observer;
    uint32_t bitrate;
  };

  uint32_t Sum(uint32_t Observer::*member) const;
  std::vector<Allocation> Allocate(uint32_t bitrate);

  const Clock* const clock_;
  const bool enforce_minimum_bitrate_;
  // Held while observers are told, so that they hear of changes in order and one that is removed
  // hears of none; an observer may come back with a change.
  std::recursive_mutex telling_lock_;
  mutable std::mutex lock_;  // guards what follows
  int64_t last_process_ms_;
  SendSideBandwidthEstimation estimation_;
  SendSideBandwidthEstimation::Estimate last_reported_;
  std::vector<Observer> observers_;
};

uint32_t BitrateControllerImpl::Sum(uint32_t Observer::*member) const {
  // Added in 64 bits and then capped: 3000000000 and 2000000000 give 4294967295 instead of
  // wrapping to 705032704.
  uint64_t sum = 0;
  for (const Observer& one : observers_) sum += one.*member;
  return static_cast<uint32_t>(std::min<uint64_t>(sum, UINT32_MAX));
}

// Needs lock_ held. Up to the sum of the minimums, observers are served in the order they were
// added; above it, each starts from its minimum and gets a share of the rest.
std::vector<BitrateControllerImpl::Allocation> BitrateControllerImpl::Allocate(uint32_t bitrate) {
  std::vector<Allocation> allocations;
  if (observers_.empty()) return allocations;
  const uint32_t minimum = Sum(&Observer::minimum);
  if (bitrate <= minimum) {
    // With minimums of 100 and 100 and a rate of 120, the observers get 100 and 20. With
    // enforcement both get 100, and the estimate itself is set to 200.
    uint32_t rest = enforce_minimum_bitrate_ ? minimum : bitrate;
    estimation_.SetBitrate(rest);
    for (const Observer& one : observers_) {
      const uint32_t share = std::min(rest, one.minimum);
      allocations.push_back({one.observer, share});
      rest -= share;
    }
    return allocations;
  }
  // What one cannot use goes to those that can use more.
  std::vector<Observer> sorted = observers_;
  // Surplus is only handed forward, so those with the lowest maximum must come first.
  std::stable_sort(sorted.begin(), sorted.end(),
                   [](const Observer& a, const Observer& b) { return a.maximum < b.maximum; });
  uint64_t others = sorted.size();
  // Cannot wrap, as the rate is above the minimum here. Rate 400, minimums 100 and 100, maximums
  // 150 and 1000: the share is 100, the first would have 200 and is held at 150, its surplus of 50
  // raises the share to 150, and the second gets 250.
  uint64_t share = (bitrate - minimum) / others;
  for (const Observer& one : sorted) {
    --others;
    const uint64_t allowance = one.minimum + share;
    allocations.push_back(
        {one.observer, static_cast<uint32_t>(std::min<uint64_t>(allowance, one.maximum))});
    // After the last one nobody is left to take the surplus, and others would be a zero divisor.
    if (allowance > one.maximum && others > 0) share += (allowance - one.maximum) / others;
  }
  return allocations;
}

// Registers an observer or replaces its settings in place, so that none is listed twice. No
// observer is called from here; an altered rate goes out with the next Change.
void BitrateControllerImpl::SetBitrateObserver(BitrateObserver* observer, uint32_t start_bps,
                                               uint32_t minimum_bps, uint32_t maximum_bps) {
  std::lock_guard guard(lock_);
  const Observer wanted{observer, start_bps, minimum_bps, maximum_bps};
  const auto known = std::find_if(observers_.begin(), observers_.end(),
                                  [=](const Observer& one) { return one.observer == observer; });
  if (known != observers_.end()) {
    *known = wanted;
  } else {
    observers_.push_back(wanted);
  }
  // Only a sole observer's start rate sets the estimate; when there are others, it stays where it
  // is.
  if (observers_.size() == 1) estimation_.SetBitrate(start_bps);
  estimation_.SetLimits(Sum(&Observer::minimum), Sum(&Observer::maximum));
}

void BitrateControllerImpl::RemoveBitrateObserver(BitrateObserver* observer) {
  // Waits until a round of calls on another thread is over. A thread that is itself making the
  // calls gets through, as the lock is recursive.
  std::lock_guard telling(telling_lock_);
  std::lock_guard guard(lock_);
  std::erase_if(observers_, [=](const Observer& one) { return one.observer == observer; });
}

// Turns the report blocks of several sources into one loss value, weighted by the packets each
// source had since its last report. Its own lock is released before Change, so it is not held
// while observers are called.
class RtcpBandwidthObserverImpl final : public RtcpBandwidthObserver {
 public:
  explicit RtcpBandwidthObserverImpl(BitrateControllerImpl* owner) : owner_(owner) {}

  void OnReceivedEstimatedBitrate(uint32_t bitrate_bps) override {
    owner_->Change([=](SendSideBandwidthEstimation& estimation) {
      estimation.UpdateReceiverEstimate(bitrate_bps);
    });
  }

  void OnReceivedRtcpReceiverReport(std::span<const RtcpReportBlock> blocks, uint16_t round_trip_ms,
                                    int64_t now_ms) override {
    if (blocks.empty()) return;
    int64_t weighted_loss = 0;
    int64_t total = 0;
    {
      std::lock_guard guard(lock_);
      for (const RtcpReportBlock& block : blocks) {
        const uint32_t highest = block.extended_highest_sequence_number;
        // The first report on a source only gives the starting number and counts no packets.
        const uint32_t* const known = highest_sequence_numbers_.Find(block.source_ssrc);
        // A number that went back says nothing about packets.
        const int64_t packets = known ? std::max(TimestampDifference(highest, *known), 0) : 0;
        weighted_loss += packets * block.fraction_lost;
        total += packets;
        // Kept even when it went back, so that the next count starts from there.
        highest_sequence_numbers_.FindOrMake(block.source_ssrc) = highest;
      }
    }
    // Rounded to the nearest: 10 packets at 26 and 20 at 0 give (260 + 15) / 30 = 9. A weighted
    // mean of bytes is at most 255, so the cast below fits.
    const int64_t fraction = total == 0 ? 0 : (weighted_loss + total / 2) / total;
    // With a total of 0 the estimate keeps its last loss but still takes the round trip.
    owner_->Change([=](SendSideBandwidthEstimation& estimation) {
      estimation.UpdateReceiverBlock(static_cast<uint8_t>(fraction), round_trip_ms, total,
                                     static_cast<uint32_t>(now_ms));
    });
  }

 private:
  BitrateControllerImpl* const owner_;
  std::mutex lock_;
  SsrcMap<uint32_t> highest_sequence_numbers_;  // guarded by the lock
};

std::unique_ptr<RtcpBandwidthObserver> BitrateControllerImpl::CreateRtcpBandwidthObserver() {
  return std::make_unique<RtcpBandwidthObserverImpl>(this);
}

}  // namespace

std::unique_ptr<BitrateController> BitrateController::Create(Clock* clock,
                                                             bool enforce_minimum_bitrate) {
  return std::make_unique<BitrateControllerImpl>(clock, enforce_minimum_bitrate);
}

}  // namespace OrvanRTC
