// The smoothed fill level of the jitter buffer.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_BUFFER_LEVEL_FILTER_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_BUFFER_LEVEL_FILTER_H_

namespace OrvanRTC {

class BufferLevelFilter {
 public:
  void Reset();
  // A higher target (in packets) is followed more slowly.
  void SetTargetBufferLevel(int target_buffer_level);
  void Update(int buffer_size_packets, int time_stretched_samples, int packet_length_samples);
  void AddToFilteredLevel(int amount_q8) { filtered_current_level_ += amount_q8; }
  int filtered_current_level() const { return filtered_current_level_; }  // packets, Q8

 private:
  int level_factor_ = 253;  // Q8
  int filtered_current_level_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_BUFFER_LEVEL_FILTER_H_
