// Counts, order, loss and jitter of received RTP streams.
#ifndef MODULES_RTP_RTCP_RECEIVE_STATISTICS_H_
#define MODULES_RTP_RTCP_RECEIVE_STATISTICS_H_

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>

#include "modules/common_records.h"
#include "system_wrappers/module.h"

namespace OrvanRTC {

class Clock;

struct RtpReceptionReport {
  uint8_t fraction_lost = 0;  // 255 is everything
  uint32_t cumulative_lost = 0;
  uint32_t extended_highest_sequence_number = 0;
  uint32_t jitter = 0;  // timestamp units
  uint32_t maximum_jitter = 0;
};

// One SSRC's; callable from any thread.
class StreamStatistics {
 public:
  virtual ~StreamStatistics() = default;
  // With reset a new report is made from what came since the last one; without, the last one is
  // repeated. False: there is none.
  virtual bool ReportStatistics(RtpReceptionReport* statistics, bool reset) = 0;
  virtual void DataCounters(uint32_t* bytes, uint32_t* packets) const = 0;  // null is allowed
  virtual uint32_t ReceivedBitrate() const = 0;                             // bit/s
  virtual void Reset() = 0;
  virtual bool IsOldRetransmission(const RTPHeader& header, int32_t minimum_rtt_ms) const = 0;
  virtual bool IsInOrder(uint16_t sequence_number) const = 0;
  virtual void LastReceiveNtp(uint32_t* seconds, uint32_t* fraction) const = 0;
};

// Keeps the newest 256 SSRCs. Who holds a stream's statistics may go on using them after that.
class ReceiveStatistics : public Module {
 public:
  static std::unique_ptr<ReceiveStatistics> Create(Clock* clock);

  virtual void IncomingPacket(const RTPHeader& header, size_t bytes, bool retransmitted) = 0;
  // Those heard of within the last 8 s.
  virtual std::map<uint32_t, std::shared_ptr<StreamStatistics>> ActiveStatistics() const = 0;
  virtual std::shared_ptr<StreamStatistics> GetStatistics(uint32_t ssrc) const = 0;  // or null
  virtual void SetReorderingThreshold(int32_t packets) = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RECEIVE_STATISTICS_H_
