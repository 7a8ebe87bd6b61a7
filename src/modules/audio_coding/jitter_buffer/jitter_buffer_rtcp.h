// The receive statistics of RFC 3550.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_JITTER_BUFFER_RTCP_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_JITTER_BUFFER_RTCP_H_

#include <cstdint>

#include "modules/audio_coding/jitter_buffer/statistics_records.h"

namespace OrvanRTC {

class JitterBufferRtcp {
 public:
  void Init(uint16_t start_sequence_number);
  void Update(uint16_t sequence_number, uint32_t timestamp, uint32_t receive_timestamp);
  // Loss counts from the last call without no_reset.
  void GetStatistics(bool no_reset, RtcpStatistics* stats);

 private:
  uint16_t cycles_ = 0;
  uint16_t max_seq_no_ = 0;
  uint16_t base_seq_no_ = 0;
  uint32_t received_packets_ = 0;
  uint32_t received_packets_prior_ = 0;
  uint32_t expected_prior_ = 0;
  int64_t jitter_ = 0;  // Q4
  uint32_t transit_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_JITTER_BUFFER_RTCP_H_
