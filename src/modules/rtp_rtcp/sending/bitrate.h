// Measures a bit rate from the sizes of packets.
#ifndef MODULES_RTP_RTCP_SENDING_BITRATE_H_
#define MODULES_RTP_RTCP_SENDING_BITRATE_H_

#include <array>
#include <cstdint>
#include <mutex>

namespace OrvanRTC {

class Clock;

// Callable from any thread. Without calls of Process the current rate stays 0.
class Bitrate {
 public:
  explicit Bitrate(const Clock* clock) : clock_(clock) {}

  void Update(uint32_t bytes);      // one packet
  void Process();                   // ends a period, when at least 100 ms have passed
  uint32_t CurrentBitrate() const;  // bit/s over the last ten periods
  uint32_t InstantBitrate() const;  // with what came since

 private:
  struct Period {
    int64_t bitrate = 0;
    int64_t length_ms = 0;
  };

  const Clock* const clock_;
  mutable std::mutex lock_;
  uint32_t bitrate_ = 0;
  uint32_t bytes_ = 0;  // since the last period's end
  int64_t last_update_ms_ = 0;
  std::array<Period, 10> periods_;
  uint32_t next_period_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_SENDING_BITRATE_H_
