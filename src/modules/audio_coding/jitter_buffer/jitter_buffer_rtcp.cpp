/*
 * Turns the numbers and times of arriving packets into loss and jitter figures. Update keeps the
 * highest sequence number, its wraps and a running jitter; GetStatistics compares the span of
 * numbers since the base with the packets counted. Init comes first, as it sets that base.
 */
#include "modules/audio_coding/jitter_buffer/jitter_buffer_rtcp.h"

#include <algorithm>
#include <cstdlib>

namespace OrvanRTC {

void JitterBufferRtcp::Init(uint16_t start_sequence_number) {
  *this = JitterBufferRtcp();
  max_seq_no_ = start_sequence_number;
  base_seq_no_ = start_sequence_number;
}

void JitterBufferRtcp::Update(uint16_t sequence_number, uint32_t timestamp,
                              uint32_t receive_timestamp) {
  ++received_packets_;
  // A late packet counts as received but leaves the maximum alone. From 65535 to 2 is a step of 3
  // to a smaller number, which counts one wrap.
  if (static_cast<int16_t>(sequence_number - max_seq_no_) >= 0) {
    if (sequence_number < max_seq_no_) ++cycles_;
    max_seq_no_ = sequence_number;
  }
  const uint32_t transit = timestamp - receive_timestamp;
  if (received_packets_ > 1) {
    const int64_t difference = std::abs(int64_t{static_cast<int32_t>(transit - transit_)});
    // From 0, a difference of 160 gives 160 in Q4, reported as 10.
    jitter_ += (difference * 16 - jitter_ + 8) >> 4;
  }
  transit_ = transit;
}

void JitterBufferRtcp::GetStatistics(bool no_reset, RtcpStatistics* stats) {
  stats->extended_highest_sequence_number = (uint32_t{cycles_} << 16) + max_seq_no_;
  const uint32_t expected = stats->extended_highest_sequence_number - base_seq_no_ + 1;
  stats->cumulative_lost = 0;
  if (received_packets_ > 0 && expected > received_packets_) {
    stats->cumulative_lost = std::min<uint32_t>(expected - received_packets_, 0xFFFFFF);
  }

  const uint32_t expected_since = expected - expected_prior_;
  const uint32_t received_since = received_packets_ - received_packets_prior_;
  if (!no_reset) {
    expected_prior_ = expected;
    received_packets_prior_ = received_packets_;
  }
  stats->fraction_lost = 0;
  if (received_packets_ > 0 && expected_since > received_since) {
    const uint64_t lost = expected_since - received_since;
    // 5 lost of 20 give 64; a total loss would give 256, too much for a byte.
    stats->fraction_lost =
        static_cast<uint8_t>(std::min<uint64_t>(255, lost * 256 / expected_since));
  }
  stats->jitter = static_cast<uint32_t>(jitter_ >> 4);
}

}  // namespace OrvanRTC
