// The estimator: one overuse detector for each stream, one rate control for all.
#include <algorithm>
#include <deque>
#include <map>
#include <mutex>

#include "modules/remote_bitrate_estimator/remote_bitrate_estimator.h"
#include "modules/remote_bitrate_estimator/remote_rate_control.h"
#include "system_wrappers/check.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kProcessIntervalMs = 1000;
// A stream silent for longer than this is forgotten at the next UpdateEstimate.
constexpr int64_t kStreamTimeoutMs = 2000;
constexpr size_t kMaxStreams = 256;  // a peer may invent as many as it likes

// The incoming rate over half a second.
class BitRateStats {
 public:
  void Update(uint32_t bytes, int64_t now_ms) {
    samples_.push_back({bytes, now_ms});
    bytes_ += bytes;
    DropOlderThan(now_ms - kWindowMs);
  }

  // Bytes times 16 for the window of 500 ms: 5000 bytes give 80000 bit/s. The sum is 64 bits wide
  // and the result is capped, so a burst can't wrap round to a low rate.
  uint32_t BitRate(int64_t now_ms) {
    DropOlderThan(now_ms - kWindowMs);
    return static_cast<uint32_t>(std::min<uint64_t>(bytes_ * 8 * 1000 / kWindowMs, UINT32_MAX));
  }

 private:
  static constexpr int64_t kWindowMs = 500;

  struct Sample {
    uint32_t bytes;
    int64_t time_ms;
  };

  void DropOlderThan(int64_t time_ms) {
    // Stops at the first sample that is young enough, so samples are expected in order of time.
    // One exactly 500 ms old still counts.
    while (!samples_.empty() && samples_.front().time_ms < time_ms) {
      bytes_ -= samples_.front().bytes;
      samples_.pop_front();
    }
  }

  std::deque<Sample> samples_;
  uint64_t bytes_ = 0;
};

// Packets feed the detector of their own stream and the common incoming rate. UpdateEstimate
// merges all detectors into one input for the rate control, either from Process about once a
// second or at once when a packet shows overuse. Both paths fill a Report under the lock and hand
// it to Tell after the lock is released. Arrival times and the clock are compared with each other,
// so they must share one origin.
class RemoteBitrateEstimatorSingleStream final : public RemoteBitrateEstimator {
 public:
  RemoteBitrateEstimatorSingleStream(RemoteBitrateObserver* observer, const Clock* clock)
      : observer_(observer), clock_(clock) {
    ENGINE_CHECK(observer_);
  }

  int32_t ChangeId(int32_t) override { return 0; }

  int32_t TimeUntilNextProcess() override {
    std::lock_guard guard(lock_);
    // Due at once before the first round; an overdue round gives a negative number.
    if (last_process_ms_ < 0) return 0;
    return static_cast<int32_t>(last_process_ms_ + kProcessIntervalMs - clock_->NowMs());
  }

  int32_t Process() override {
    // Asked before the lock is taken, since TimeUntilNextProcess takes it itself and one thread
    // can't lock a std::mutex twice.
    if (TimeUntilNextProcess() > 0) return 0;
    const int64_t now_ms = clock_->NowMs();
    Report report;
    {
      std::lock_guard guard(lock_);
      report = UpdateEstimate(now_ms);
      last_process_ms_ = now_ms;
    }
    Tell(report);
    return 0;
  }

  void OnRttUpdate(uint32_t round_trip_ms) override {
    std::lock_guard guard(lock_);
    remote_rate_.SetRtt(round_trip_ms);
  }

  void IncomingPacket(int64_t arrival_time_ms, int32_t payload_size,
                      const RTPHeader& header) override {
    const auto bytes = static_cast<uint32_t>(std::max(payload_size, 0));
    Report report;
    {
      std::lock_guard guard(lock_);
      // At the limit a new stream is dropped whole, its bytes uncounted, while known streams go
      // on.
      if (overuse_detectors_.size() >= kMaxStreams && !overuse_detectors_.contains(header.ssrc)) {
        return;
      }
      OveruseDetector& detector = overuse_detectors_[header.ssrc];
      incoming_bitrate_.Update(bytes, arrival_time_ms);
      const BandwidthUsage before = detector.State();
      // A negative offset is subtracted through unsigned wrap-around: timestamp 1000 with offset
      // -90 gives 910.
      detector.Update(bytes,
                      header.timestamp + static_cast<uint32_t>(header.transmissionTimeOffset),
                      arrival_time_ms);
      if (detector.State() != BandwidthUsage::kOverusing) return;
      // A fresh overuse is acted on at once, a lasting one only when TimeToReduceFurther agrees;
      // otherwise each packet would cut the rate again.
      if (before == BandwidthUsage::kOverusing &&
          !remote_rate_.TimeToReduceFurther(arrival_time_ms,
                                            incoming_bitrate_.BitRate(arrival_time_ms))) {
        return;
      }
      report = UpdateEstimate(arrival_time_ms);
    }
    Tell(report);
  }

  void RemoveStream(uint32_t ssrc) override {
    std::lock_guard guard(lock_);
    overuse_detectors_.erase(ssrc);
  }

  bool LatestEstimate(std::vector<uint32_t>* ssrcs, uint32_t* bitrate_bps) const override {
    std::lock_guard guard(lock_);
    // If the last stream was removed while the estimate was valid, the answer is true with an
    // empty list and rate 0 until the next UpdateEstimate resets the rate control.
    if (!remote_rate_.ValidEstimate()) return false;
    *ssrcs = Ssrcs();
    *bitrate_bps = ssrcs->empty() ? 0 : remote_rate_.LatestEstimate();
    return true;
  }

  bool GetStatistics() const override { return false; }

 private:
  struct Report {
    std::vector<uint32_t> ssrcs;  // empty: nothing to tell
    uint32_t bitrate_bps = 0;
  };

  Report UpdateEstimate(int64_t now_ms) {
    std::erase_if(overuse_detectors_, [=](const auto& one) {
      const int64_t last_ms = one.second.LastPacketTime();
      return last_ms >= 0 && now_ms - last_ms > kStreamTimeoutMs;
    });
    // Without streams the rate control starts afresh. This return also keeps the division below
    // from being by zero.
    if (overuse_detectors_.empty()) {
      remote_rate_.Reset();
      return {};
    }
    RateControlInput input{BandwidthUsage::kNormal, incoming_bitrate_.BitRate(now_ms), 0};
    for (const auto& [ssrc, detector] : overuse_detectors_) {
      // The largest enumerator wins, so the order of BandwidthUsage decides which state speaks for
      // all streams.
      input.usage = std::max(input.usage, detector.State());
      input.noise_variance += detector.NoiseVariance();
    }
    input.noise_variance /= static_cast<double>(overuse_detectors_.size());
    // Update must come first, as UpdateBandwidthEstimate acts only on fresh input. The region
    // returned is the one from before this round's change.
    const RateControlRegion region = remote_rate_.Update(input, now_ms);
    const uint32_t bitrate_bps = remote_rate_.UpdateBandwidthEstimate(now_ms);
    // Near a rate that was too much before, less is needed to be sure.
    const double threshold = region == RateControlRegion::kMaximumUnknown
                                 ? OveruseDetector::kInitialThreshold
                                 : OveruseDetector::kInitialThreshold / 2;
    for (auto& [ssrc, detector] : overuse_detectors_) detector.SetThreshold(threshold);
    if (!remote_rate_.ValidEstimate()) return {};
    return {Ssrcs(), bitrate_bps};
  }

  void Tell(const Report& report) {
    if (!report.ssrcs.empty()) observer_->OnReceiveBitrateChanged(report.ssrcs, report.bitrate_bps);
  }

  std::vector<uint32_t> Ssrcs() const {
    std::vector<uint32_t> ssrcs;
    for (const auto& [ssrc, detector] : overuse_detectors_) ssrcs.push_back(ssrc);
    return ssrcs;
  }

  RemoteBitrateObserver* const observer_;
  const Clock* const clock_;
  mutable std::mutex lock_;  // guards what follows; not held while the observer is told
  std::map<uint32_t, OveruseDetector> overuse_detectors_;
  BitRateStats incoming_bitrate_;
  RemoteRateControl remote_rate_;
  int64_t last_process_ms_ = -1;
};

}  // namespace

std::unique_ptr<RemoteBitrateEstimator> RemoteBitrateEstimatorFactory::Create(
    RemoteBitrateObserver* observer, Clock* clock, int32_t, uint32_t) {
  return std::make_unique<RemoteBitrateEstimatorSingleStream>(observer, clock);
}

}  // namespace OrvanRTC
