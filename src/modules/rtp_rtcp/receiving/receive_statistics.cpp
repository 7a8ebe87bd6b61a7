#include "modules/rtp_rtcp/receive_statistics.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <mutex>

#include "common/wrapping.h"
#include "modules/rtp_rtcp/rtp_utility.h"
#include "modules/rtp_rtcp/sending/bitrate.h"
#include "modules/rtp_rtcp/ssrc_map.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kRateUpdateIntervalMs = 1000;
constexpr int64_t kActiveMs = 8000;
constexpr int32_t kUsualReorderingThreshold = 50;
constexpr int32_t kLargestJitterStep = 450000;  // timestamp units; beyond it the sender has leapt

class StreamStatisticsImpl final : public StreamStatistics {
 public:
  explicit StreamStatisticsImpl(const Clock* clock) : clock_(clock), incoming_bitrate_(clock) {}

  void IncomingPacket(const RTPHeader& header, size_t bytes, bool retransmitted);
  void SetReorderingThreshold(int32_t packets) {
    std::lock_guard guard(lock_);
    reordering_threshold_ = packets;
  }
  void ProcessBitrate() { incoming_bitrate_.Process(); }

  bool ReportStatistics(RtpReceptionReport* statistics, bool reset) override;
  void DataCounters(uint32_t* bytes, uint32_t* packets) const override {
    std::lock_guard guard(lock_);
    if (bytes) *bytes = counters_.bytes;
    if (packets) *packets = counters_.retransmitted + counters_.in_order;
  }
  uint32_t ReceivedBitrate() const override { return incoming_bitrate_.InstantBitrate(); }
  void Reset() override {
    std::lock_guard guard(lock_);
    counters_ = {};
  }
  bool IsOldRetransmission(const RTPHeader& header, int32_t minimum_rtt_ms) const override;
  bool IsInOrder(uint16_t sequence_number) const override {
    std::lock_guard guard(lock_);
    return InOrder(sequence_number);
  }
  void LastReceiveNtp(uint32_t* seconds, uint32_t* fraction) const override {
    std::lock_guard guard(lock_);
    *seconds = last_receive_seconds_;
    *fraction = last_receive_fraction_;
  }

 private:
  struct LastReport {
    RtpReceptionReport statistics;
    uint32_t in_order = 0;
    uint32_t retransmitted = 0;
    uint16_t highest_sequence_number = 0;
  };
  struct Counters {
    uint32_t jitter_q4 = 0;  // sixteenths of a timestamp unit
    uint32_t maximum_jitter_q4 = 0;
    uint32_t cumulative_loss = 0;
    uint16_t first_sequence_number = 0;
    uint16_t highest_sequence_number = 0;
    uint16_t sequence_wraps = 0;
    bool first_packet = true;
    uint32_t bytes = 0;
    uint32_t retransmitted = 0;
    uint32_t in_order = 0;
    LastReport last_report;
  };

  bool InOrder(uint16_t sequence_number) const;
  void UpdateJitter(const RTPHeader& header, uint32_t seconds, uint32_t fraction);

  const Clock* const clock_;
  Bitrate incoming_bitrate_;
  mutable std::mutex lock_;  // guards what follows
  int32_t reordering_threshold_ = kUsualReorderingThreshold;
  int64_t last_receive_ms_ = 0;  // 0: nothing yet
  uint32_t last_receive_seconds_ = 0;
  uint32_t last_receive_fraction_ = 0;
  uint32_t last_timestamp_ = 0;
  Counters counters_;
};

bool StreamStatisticsImpl::InOrder(uint16_t sequence_number) const {
  if (last_receive_ms_ == 0) return true;
  const uint16_t highest = counters_.highest_sequence_number;
  if (IsNewerSequenceNumber(sequence_number, highest)) return true;
  // Far behind means that the sender has started anew.
  return !IsNewerSequenceNumber(sequence_number,
                                static_cast<uint16_t>(highest - reordering_threshold_));
}

void StreamStatisticsImpl::IncomingPacket(const RTPHeader& header, size_t bytes,
                                          bool retransmitted) {
  incoming_bitrate_.Update(static_cast<uint32_t>(bytes));
  std::lock_guard guard(lock_);
  Counters& counters = counters_;
  counters.bytes += static_cast<uint32_t>(bytes);
  if (!counters.first_packet && !InOrder(header.sequenceNumber)) {
    ++(retransmitted ? counters.retransmitted : counters.in_order);
    return;
  }

  uint32_t seconds, fraction;
  clock_->NowNtp(seconds, fraction);
  ++counters.in_order;
  if (counters.first_packet) {
    counters.first_packet = false;
    counters.first_sequence_number = header.sequenceNumber;
  } else {
    if (header.sequenceNumber < counters.highest_sequence_number) ++counters.sequence_wraps;
    if (header.timestamp != last_timestamp_ && counters.in_order > 1) {
      UpdateJitter(header, seconds, fraction);
    }
  }
  last_timestamp_ = header.timestamp;
  counters.highest_sequence_number = header.sequenceNumber;
  last_receive_seconds_ = seconds;
  last_receive_fraction_ = fraction;
  last_receive_ms_ = std::max<int64_t>(clock_->NowMs(), 1);
}

void StreamStatisticsImpl::UpdateJitter(const RTPHeader& header, uint32_t seconds,
                                        uint32_t fraction) {
  const auto frequency = static_cast<uint32_t>(header.payloadFrequency);
  const uint32_t arrival = ConvertNtpTimeToRtp(seconds, fraction, frequency);
  const uint32_t last_arrival =
      ConvertNtpTimeToRtp(last_receive_seconds_, last_receive_fraction_, frequency);
  const int64_t difference = std::abs(
      int64_t{TimestampDifference(arrival - last_arrival, header.timestamp - last_timestamp_)});
  if (difference >= kLargestJitterStep) return;
  const int32_t jitter = static_cast<int32_t>(counters_.jitter_q4);
  const int32_t change = static_cast<int32_t>(difference << 4) - jitter;
  counters_.jitter_q4 = static_cast<uint32_t>(jitter + ((change + 8) >> 4));
}

bool StreamStatisticsImpl::ReportStatistics(RtpReceptionReport* statistics, bool reset) {
  std::lock_guard guard(lock_);
  Counters& counters = counters_;
  LastReport& last = counters.last_report;
  if (counters.first_sequence_number == 0 && counters.bytes == 0) return false;
  if (!reset) {
    if (last.in_order == 0) return false;
    *statistics = last.statistics;
    return true;
  }
  if (last.in_order == 0) {
    last.highest_sequence_number = static_cast<uint16_t>(counters.first_sequence_number - 1);
  }
  const int16_t progress =
      SequenceNumberDifference(counters.highest_sequence_number, last.highest_sequence_number);
  const uint32_t expected = progress > 0 ? static_cast<uint32_t>(progress) : 0;
  const uint32_t received =
      counters.in_order - last.in_order + counters.retransmitted - last.retransmitted;
  const uint32_t missing = expected > received ? expected - received : 0;
  counters.cumulative_loss += missing;
  counters.maximum_jitter_q4 = std::max(counters.maximum_jitter_q4, counters.jitter_q4);
  last = {{static_cast<uint8_t>(expected ? 255 * missing / expected : 0), counters.cumulative_loss,
           uint32_t{counters.sequence_wraps} << 16 | counters.highest_sequence_number,
           counters.jitter_q4 >> 4, counters.maximum_jitter_q4 >> 4},
          counters.in_order,
          counters.retransmitted,
          counters.highest_sequence_number};
  *statistics = last.statistics;
  return true;
}

bool StreamStatisticsImpl::IsOldRetransmission(const RTPHeader& header,
                                               int32_t minimum_rtt_ms) const {
  std::lock_guard guard(lock_);
  const int32_t frequency_khz = header.payloadFrequency / 1000;
  if (InOrder(header.sequenceNumber) || frequency_khz <= 0) return false;
  const int64_t elapsed_ms = clock_->NowMs() - last_receive_ms_;
  const int64_t timestamp_ms =
      TimestampDifference(header.timestamp, last_timestamp_) / frequency_khz;
  int64_t longest_delay_ms;
  if (minimum_rtt_ms != 0) {
    longest_delay_ms = minimum_rtt_ms / 3 + 1;
  } else {
    // Two standard deviations of the jitter.
    const float deviation = std::sqrt(static_cast<float>(counters_.jitter_q4 >> 4));
    longest_delay_ms = std::max<int64_t>(
        static_cast<int64_t>(2 * deviation / static_cast<float>(frequency_khz)), 1);
  }
  return elapsed_ms > timestamp_ms + longest_delay_ms;
}

class ReceiveStatisticsImpl final : public ReceiveStatistics {
 public:
  explicit ReceiveStatisticsImpl(const Clock* clock) : clock_(clock) {}

  int32_t ChangeId(int32_t) override { return 0; }
  int32_t TimeUntilNextProcess() override {
    std::lock_guard guard(lock_);
    return static_cast<int32_t>(
        std::max<int64_t>(kRateUpdateIntervalMs - (clock_->NowMs() - last_rate_update_ms_), 0));
  }
  int32_t Process() override {
    std::lock_guard guard(lock_);
    for (auto& [ssrc, entry] : streams_.Entries()) entry.value->ProcessBitrate();
    last_rate_update_ms_ = clock_->NowMs();
    return 0;
  }

  void IncomingPacket(const RTPHeader& header, size_t bytes, bool retransmitted) override {
    std::shared_ptr<StreamStatisticsImpl> stream;
    {
      std::lock_guard guard(lock_);
      auto& known = streams_.FindOrMake(header.ssrc);
      if (!known) {
        known = std::make_shared<StreamStatisticsImpl>(clock_);
        known->SetReorderingThreshold(reordering_threshold_);
      }
      stream = known;
    }
    stream->IncomingPacket(header, bytes, retransmitted);
  }

  std::map<uint32_t, std::shared_ptr<StreamStatistics>> ActiveStatistics() const override {
    const int64_t now_ms = clock_->NowNtpMs();
    std::map<uint32_t, std::shared_ptr<StreamStatistics>> active;
    std::lock_guard guard(lock_);
    for (const auto& [ssrc, entry] : streams_.Entries()) {
      uint32_t seconds, fraction;
      entry.value->LastReceiveNtp(&seconds, &fraction);
      if (now_ms - Clock::NtpToMs(seconds, fraction) < kActiveMs) active[ssrc] = entry.value;
    }
    return active;
  }

  std::shared_ptr<StreamStatistics> GetStatistics(uint32_t ssrc) const override {
    std::lock_guard guard(lock_);
    const auto* const stream = streams_.Find(ssrc);
    return stream ? *stream : nullptr;
  }

  void SetReorderingThreshold(int32_t packets) override {
    std::lock_guard guard(lock_);
    reordering_threshold_ = packets;
    for (auto& [ssrc, entry] : streams_.Entries()) entry.value->SetReorderingThreshold(packets);
  }

 private:
  const Clock* const clock_;
  mutable std::mutex lock_;  // guards what follows; taken before a stream's own
  int64_t last_rate_update_ms_ = 0;
  int32_t reordering_threshold_ = kUsualReorderingThreshold;
  SsrcMap<std::shared_ptr<StreamStatisticsImpl>> streams_;
};

}  // namespace

std::unique_ptr<ReceiveStatistics> ReceiveStatistics::Create(Clock* clock) {
  return std::make_unique<ReceiveStatisticsImpl>(clock);
}

}  // namespace OrvanRTC
