#include "modules/rtp_rtcp/sending/bitrate.h"

#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kShortestPeriodMs = 100;
constexpr int64_t kLongestPeriodMs = 10000;

}  // namespace

void Bitrate::Update(uint32_t bytes) {
  std::lock_guard guard(lock_);
  bytes_ += bytes;
}

void Bitrate::Process() {
  const int64_t now_ms = clock_->NowMs();
  std::lock_guard guard(lock_);
  const int64_t length_ms = now_ms - last_update_ms_;
  if (length_ms < kShortestPeriodMs) return;
  if (length_ms <= kLongestPeriodMs) {
    periods_[next_period_] = {8 * (int64_t{bytes_} * 1000 / length_ms), length_ms};
    next_period_ = (next_period_ + 1) % periods_.size();
    int64_t weighted = 0;
    int64_t total_ms = 0;
    for (const Period& period : periods_) {
      weighted += period.bitrate * period.length_ms;
      total_ms += period.length_ms;
    }
    bitrate_ = static_cast<uint32_t>(weighted / total_ms);
  }
  last_update_ms_ = now_ms;
  bytes_ = 0;
}

uint32_t Bitrate::CurrentBitrate() const {
  std::lock_guard guard(lock_);
  return bitrate_;
}

uint32_t Bitrate::InstantBitrate() const {
  const int64_t now_ms = clock_->NowMs();
  std::lock_guard guard(lock_);
  const int64_t since_ms = now_ms - last_update_ms_;
  if (since_ms > kLongestPeriodMs) return bitrate_;
  return static_cast<uint32_t>((int64_t{bitrate_} * 1000 + int64_t{bytes_} * 8000) /
                               (1000 + since_ms));
}

}  // namespace OrvanRTC
