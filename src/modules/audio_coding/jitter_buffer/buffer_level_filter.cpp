/*
 * Smooths the number of buffered packets with a recursive filter in Q8, whose memory depends on
 * the target level, and corrects the result at once for samples that time stretching took out or
 * put in.
 */
#include "modules/audio_coding/jitter_buffer/buffer_level_filter.h"

#include <algorithm>
#include <cstdint>

namespace OrvanRTC {

void BufferLevelFilter::Reset() {
  filtered_current_level_ = 0;
  level_factor_ = 253;
}

void BufferLevelFilter::SetTargetBufferLevel(int target_buffer_level) {
  if (target_buffer_level <= 1) {
    level_factor_ = 251;
  } else if (target_buffer_level <= 3) {
    level_factor_ = 252;
  } else if (target_buffer_level <= 7) {
    level_factor_ = 253;
  } else {
    level_factor_ = 254;
  }
}

void BufferLevelFilter::Update(int buffer_size_packets, int time_stretched_samples,
                               int packet_length_samples) {
  // At factor 253, a level of 1024 (4 packets) and 6 buffered packets give 1012 + 18 = 1030.
  const int64_t smoothed = int64_t{level_factor_} * filtered_current_level_ >> 8;
  int64_t level = smoothed + int64_t{256 - level_factor_} * buffer_size_packets;
  if (time_stretched_samples != 0 && packet_length_samples > 0) {
    // 160 stretched samples with 320-sample packets take off 128, half a packet; a negative count
    // adds.
    level -= int64_t{time_stretched_samples} * 256 / packet_length_samples;
    level = std::max<int64_t>(level, 0);
  }
  // Far above any target, and safe to calculate with.
  filtered_current_level_ = static_cast<int>(std::min<int64_t>(level, 1 << 28));
}

}  // namespace OrvanRTC
