// What the jitter buffer reports about its stream.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_STATISTICS_RECORDS_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_STATISTICS_RECORDS_H_

#include <cstdint>

namespace OrvanRTC {

// Rates are Q14: 16384 is all of the audio. Frames are units of 20 ms.
struct JitterBufferNetworkStatistics {
  uint16_t current_buffer_size_ms = 0;
  uint16_t preferred_buffer_size_ms = 0;
  uint16_t jitter_peaks_found = 0;
  uint16_t packet_loss_rate = 0;
  uint16_t not_late_percent = 0;  // share of the received packets, 0 to 100
  uint16_t lost_redundant_frames = 0;
  uint16_t preemptive_rate = 0;
  uint16_t accelerate_rate = 0;
  int32_t clockdrift_ppm = 0;
  int32_t added_zero_samples = 0;
  uint16_t lost_frames = 0;
  uint16_t longest_loss_burst = 0;
  uint16_t distinct_sequence_numbers = 0;
  uint16_t accepted_packets = 0;
  uint16_t accepted_late_packets = 0;
  uint16_t decode_calls = 0;
  uint16_t productive_decode_calls = 0;
};

// The receive statistics of RFC 3550.
struct RtcpStatistics {
  uint8_t fraction_lost = 0;     // of 256
  uint32_t cumulative_lost = 0;  // at most 0xFFFFFF
  uint32_t extended_highest_sequence_number = 0;
  uint32_t jitter = 0;  // timestamp units
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_STATISTICS_RECORDS_H_
