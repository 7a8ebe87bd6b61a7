/*
 * Passes the estimated incoming bitrate on to one RTP module as REMB data, at most every 200 ms
 * unless the estimate drops sharply. One lock guards the module lists and the report state; the
 * module is picked under it and called after its release.
 */
#include "chat_engine/video/users/receive_rate_observer.h"

#include <utility>

#include "modules/rtp_rtcp/rtp_rtcp.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kReportIntervalMs = 200;

}  // namespace

ReceiveRateObserver::ReceiveRateObserver(Clock* clock)
    : clock_(clock), last_report_ms_(clock->NowMs()) {}

void ReceiveRateObserver::AddReceivingModule(RtpRtcp* module) {
  std::lock_guard<std::mutex> guard(lock_);
  receiving_modules_.push_back(module);
}

void ReceiveRateObserver::AddSendingModule(RtpRtcp* module) {
  std::lock_guard<std::mutex> guard(lock_);
  sending_modules_.push_back(module);
}

bool ReceiveRateObserver::InUse() const {
  std::lock_guard<std::mutex> guard(lock_);
  return !receiving_modules_.empty() || !sending_modules_.empty();
}

void ReceiveRateObserver::OnReceiveBitrateChanged(const std::vector<uint32_t>& ssrcs,
                                                  uint32_t bitrate_bps) {
  RtpRtcp* teller = nullptr;
  {
    std::lock_guard<std::mutex> guard(lock_);
    const int64_t now_ms = clock_->NowMs();
    const uint32_t former_bps = std::exchange(newest_bps_, bitrate_bps);
    // Backdates the last report when the estimate falls by more than 3 % of the rate last sent, so
    // the check below passes: after 1000000, 960000 goes out at once and 980000 waits.
    if (last_sent_bps_ > 0 &&
        int64_t{last_sent_bps_} - former_bps + bitrate_bps < int64_t{last_sent_bps_} * 97 / 100) {
      last_report_ms_ = now_ms - kReportIntervalMs;
    }
    if (now_ms - last_report_ms_ < kReportIntervalMs) return;
    // The interval starts anew even if nothing can be sent below.
    last_report_ms_ = now_ms;
    if (ssrcs.empty() || receiving_modules_.empty()) return;
    last_sent_bps_ = bitrate_bps;
    teller = sending_modules_.empty() ? receiving_modules_.front() : sending_modules_.front();
  }
  teller->SetREMBData(bitrate_bps, ssrcs);
}

}  // namespace OrvanRTC
